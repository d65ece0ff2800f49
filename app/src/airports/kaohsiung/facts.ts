import type { AirportFacts, AirportPage } from '../facts';

export const facts: AirportFacts = {
  cacheableSceneFiles: [
    '/static/data/kaohsiung-city.json',
    '/static/data/kaohsiung-city-elevation.json',
    '/static/data/kaohsiung-horizon.json',
    '/static/data/kaohsiung-timetable.json',
    '/static/data/kaohsiung-ground-cycle.json',
  ],
  reviewName: 'RCKH',
  roads: { bridge: 8, pavement: 0.1, own: 'replaced', streetLampsCount: true },
  boardingBridges: { cabin: 'rectangular', wheels: 0xd5ae3e },
  nightSky: 0.23,
  traffic: { hasGroundRegistry: true },
};

export const page: AirportPage = {
  name: '高雄國際機場',
  lat: 22.576944444444443,
  lon: 120.35027777777778,
  scenarioCaption: '場景顯示方式',
  boardingPolicy: '官方狀態＋30／10 分鐘提醒',
  metro: { name: '高雄捷運', list: '場景中的列車' },
};
