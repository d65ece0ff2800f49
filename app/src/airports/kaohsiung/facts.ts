/*
 * Declares the constants that set Kaohsiung apart from other airports: what its scene offers, how
 * it is built and what its page shows. There is no logic here, and the three objects don't refer
 * to each other.
 */
import { DEFAULT_CAPABILITIES, type SceneCapabilities } from '../../core/capabilities';
import { EXTERNAL_PAGES } from '../../core/sources';
import type { AirportFacts, AirportPage } from '../facts';

export const capabilities: SceneCapabilities = {
  ...DEFAULT_CAPABILITIES,
  airport: 'RCKH',
  scene_builder: 'kaohsiung',
  metro_provider: 'kaohsiung',
  schedule_provider: 'kaohsiung',
  ready: ['scene', 'schedule', 'traffic', 'weather', 'metro', 'export', 'observed-ground', 'announcements', 'ground'],
  scenarios: ['current'],
  default_scenario: 'current',
  model_export: 'kaohsiung-airport.glb',
  source_links: [
    { title: '高雄國際機場航班查詢', url: EXTERNAL_PAGES.kaohsiungFlights },
    { title: '高雄國際機場航班開放資料（備援）', url: EXTERNAL_PAGES.kaohsiungOpenData },
  ],
};

export const facts: AirportFacts = {
  cacheableSceneFiles: [
    '/static/data/kaohsiung-city.json',
    '/static/data/kaohsiung-city-elevation.json',
    '/static/data/kaohsiung-horizon.json',
    '/static/data/kaohsiung-timetable.json',
    '/static/data/kaohsiung-ground-cycle.json',
  ],
  reviewName: 'RCKH',
  roads: { bridgeHeight: 8, pavementHeight: 0.1, ownRoads: 'replaced', streetLampsLightMotorways: true },
  boardingBridges: { cabin: 'rectangular', wheels: 0xd5ae3e },
  nightSkyBrightness: 0.23,
  traffic: { hasOccupancyRegistry: true },
};

export const page: AirportPage = {
  name: '高雄國際機場',
  city: '高雄',
  iata: 'KHH',
  lat: 22.576944444444443,
  lon: 120.35027777777778,
  islandLabel: [175, 640],
  scenarioCaption: '場景顯示方式',
  boardingPolicy: '官方狀態＋30／10 分鐘提醒',
  metro: { name: '高雄捷運', listTitle: '場景中的列車' },
};
