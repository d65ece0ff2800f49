import { SCENE_CAPABILITIES } from '../../../app/src/scene/capabilities';
import type { AirportSceneData } from '../../../app/src/scene/scene-data';
import { FRAMES } from '../../frames';
import { TAOYUAN_CORE } from '../../lib/core-bounds';
import { insideRing } from '../../lib/plan';
import { readAprons, runwayFeatures } from '../airfield';
import { readGrounds } from '../grounds';
import { readBuildings } from '../mapped-buildings';
import { readRoads } from '../mapped-roads';
import { buildingFeatures } from '../named-buildings';
import { taoyuanBuildings } from './buildings';
import { placeTaoyuanGates } from './gates';
import { taoyuanTaxiways } from './taxiways';

const ICAO = 'RCTP';

export function buildTaoyuanData(): AirportSceneData {
  const grounds = readGrounds(ICAO);
  const buildings = readBuildings(ICAO).filter(({ center }) => insideRing(center, grounds));
  const taxiways = taoyuanTaxiways();
  const gates = placeTaoyuanGates(taxiways);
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
    features: [...runwayFeatures(ICAO), ...buildingFeatures(buildings, taoyuanBuildings), ...gates.features],
    taxiways,
    aprons: readAprons(ICAO, (ring) => ring[0][1] < 1200),
    stands: gates.stands,
    bridges: gates.bridges,
    roads: readRoads(ICAO, TAOYUAN_CORE),
    parking: [],
    landcover: [],
    context: [],
    sources: [],
  };
}
