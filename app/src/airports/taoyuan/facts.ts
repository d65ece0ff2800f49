import type { AirportFacts, AirportPage } from '../facts';

export const facts: AirportFacts = {
  cacheableSceneFiles: ['/static/data/taoyuan-surroundings.json'],
  reviewName: 'taoyuan',
  hasContextView: true,
  roads: { bridge: 8, pavement: 0.1, own: 'beside' },
  boardingBridges: { cabin: 'round' },
  nightSky: 0.23,
  hasPavedGuides: true,
  traffic: { parksAtGates: true, hasGroundRegistry: true, restartsTracks: true, linksToPositions: true },
  simplifiesOutskirts: true,
  hasAmbience: true,
};

export const page: AirportPage = {
  name: '桃園國際機場',
  lat: 25.077,
  lon: 121.232,
  scenarioCaption: '第三航廈顯示方式',
  boardingPolicy: '官方狀態＋30／10 分鐘提醒',
  metro: { name: '機場捷運', list: '場景中的列車', hasExpress: true },
};
