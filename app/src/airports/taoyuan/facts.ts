/*
 * Holds the fixed settings and texts for Taoyuan as three separate constants: what the scene
 * offers, how it is drawn and run, and what the page shows. Nothing is computed here, apart from
 * laying the capabilities over shared defaults.
 */
import { DEFAULT_CAPABILITIES, type SceneCapabilities } from '../../core/capabilities';
import { EXTERNAL_PAGES } from '../../core/sources';
import type { AirportFacts, AirportPage } from '../facts';

/**
 * The defaults are spread first, so the fields below win and those not named here keep their
 * default. `default_scenario` has to be one of `scenarios`.
 */
export const capabilities: SceneCapabilities = {
  ...DEFAULT_CAPABILITIES,
  airport: 'RCTP',
  scene_builder: 'taoyuan',
  metro_provider: 'taoyuan',
  schedule_provider: 'taoyuan',
  ready: ['scene', 'schedule', 'traffic', 'weather', 'metro', 'apm', 'export', 'announcements', 'ground'],
  scenarios: ['current', 'planned'],
  default_scenario: 'planned',
  apm: true,
  model_export: 'taoyuan-airport.glb',
  source_links: [{ title: '桃園捷運即時列車', url: EXTERNAL_PAGES.airportMetro, date: '每 20 秒擷取；位置估算' }],
};

export const facts: AirportFacts = {
  cacheableSceneFiles: ['/static/data/taoyuan-surroundings.json'],
  reviewName: 'taoyuan',
  hasContextView: true,
  roads: { bridgeHeight: 8, pavementHeight: 0.1, ownRoads: 'beside' },
  boardingBridges: { cabin: 'round' },
  nightSkyBrightness: 0.23,
  hasPavedGuides: true,
  traffic: { parksAtGates: true, hasOccupancyRegistry: true, restartsTracks: true, linksToPositionSource: true },
  simplifiesDistantBuildings: true,
  hasAmbience: true,
};

/**
 * The texts here are shown as they stand, in Chinese.
 */
export const page: AirportPage = {
  name: '桃園國際機場',
  city: '桃園',
  iata: 'TPE',
  lat: 25.077,
  lon: 121.232,
  islandLabel: [220, 75],
  scenarioCaption: '第三航廈顯示方式',
  boardingPolicy: '官方狀態＋30／10 分鐘提醒',
  metro: { name: '機場捷運', listTitle: '場景中的列車', hasExpressTrains: true },
};
