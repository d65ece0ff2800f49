import { SCENE_CAPABILITIES } from '../../../app/src/scene/capabilities';
import type { AirportSceneData } from '../../../app/src/scene/scene-data';
import { FRAMES } from '../../frames';
import { TAOYUAN_CORE } from '../../lib/core-bounds';
import { insideRing } from '../../lib/plan';
import { readAprons, readTaxiways, runwayFeatures } from '../airfield';
import { readGrounds } from '../grounds';
import { readBuildings } from '../mapped-buildings';
import { readRoads } from '../mapped-roads';
import { buildingFeatures } from '../named-buildings';
import { taoyuanBuildings } from './buildings';

const ICAO = 'RCTP';

export function buildTaoyuanData(): AirportSceneData {
  const grounds = readGrounds(ICAO);
  const buildings = readBuildings(ICAO).filter(({ center }) => insideRing(center, grounds));
  return {
    meta: {
      icao: ICAO,
      name: '臺灣桃園國際機場',
      short_name: '桃園機場',
      note: '機場平面依 2021 年 10 月開放地圖；停機位、空橋與建築高度為估計。',
      ...FRAMES[ICAO],
      bounds: [...TAOYUAN_CORE],
      airport_boundary: { points: grounds },
    },
    capabilities: SCENE_CAPABILITIES[ICAO],
    features: [...runwayFeatures(ICAO), ...buildingFeatures(buildings, taoyuanBuildings)],
    taxiways: readTaxiways(ICAO, { width: 23, keep: ({ points }) => points[0][1] < 1200 }),
    aprons: readAprons(ICAO, (ring) => ring[0][1] < 1200),
    stands: [],
    bridges: [],
    roads: readRoads(ICAO, TAOYUAN_CORE),
    parking: [],
    landcover: [],
    context: [],
    sources: [],
  };
}
