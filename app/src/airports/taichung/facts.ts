/*
 * Holds the constant settings of this airport: which features it offers, facts for loading and
 * drawing its scene, and the texts of its page.
 */
import { DEFAULT_CAPABILITIES, type SceneCapabilities } from '../../core/capabilities';
import type { AirportFacts, AirportPage } from '../facts';

/**
 * The defaults are spread first, so the entries after them win and a capability not listed here
 * keeps its default. `scenarios` may only name what the model's `scenario` function accepts, which
 * is 'current'; it throws for other names.
 */
export const capabilities: SceneCapabilities = {
  ...DEFAULT_CAPABILITIES,
  airport: 'RCMQ',
  scene_builder: 'taichung',
  metro_provider: null,
  schedule_provider: null,
  ready: ['scene', 'weather', 'flight-board', 'received-airframes', 'display-schedule'],
  scenarios: ['current'],
  default_scenario: 'current',
  model_export: null,
  landing_simulation: false,
  received_display: true,
  retain_last_seen: false,
  timetable_simulation: true,
};

export const facts: AirportFacts = {
  cacheableSceneFiles: ['/static/airports/RCMQ/surroundings.json.gz', '/static/airports/RCMQ/transport-guide.json'],
  reviewName: 'RCMQ',
  roads: { bridgeHeight: 5, pavementHeight: 0.1, ownRoads: 'replaced' },
  boardingBridges: { cabin: 'rectangular' },
  nightSkyBrightness: 0.45,
  traffic: {},
  hasBusGuide: true,
  runwayFacts: [
    ['標線與邊燈', '外觀示意・尺寸與燈位估計'],
    ['中心線燈／接地區燈', 'AIP 列為未設置'],
  ],
};

export const page: AirportPage = {
  name: '臺中國際機場',
  city: '臺中',
  iata: 'RMQ',
  lat: 24.265,
  lon: 120.62083333333332,
  islandLabel: [195, 300],
  sources:
    '班表主要使用交通部 TDX 航班資訊；如切換機場官網備援，班表會標示實際來源。航機位置來自 ADS-B 觀測，高度為示意。依低空航向與位置銜接起降及機坪滑行推估，另有班表補位；非實際機位確認。登機通知暫不提供。',
  scenarioCaption: '場景顯示方式',
  boardingPolicy: '暫不提供登機廣播',
  metro: { name: '捷運', listTitle: '場景中的列車' },
};
