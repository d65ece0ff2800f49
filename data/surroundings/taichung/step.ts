import { gzipSync } from 'node:zlib';
import { TAICHUNG_FRAME } from '../../../app/src/airports/taichung/frame';
import type { TaichungSurroundingsData } from '../../../app/src/airports/taichung/surroundings/data';
import type { AirportSceneData } from '../../../app/src/scene/contracts/scene-data';
import { buildTaxiways } from '../../airports/taichung/named-taxiways';
import { buildTaichungData } from '../../airports/taichung/taichung';
import { cityRecordPath, readAddresses, readCityLand } from '../../lib/city-map';
import { sourceLinks } from '../../lib/credits';
import { importedDataFiles } from '../../lib/imported-files';
import { unionPolygons } from '../../lib/offset';
import { type DataStep, toAsciiJson } from '../../lib/steps';
import { toLandPatch } from '../land-use';
import { fitStreetsBetweenHouses } from '../street-room';
import { planBuildings } from './buildings';
import { CORE_BOUNDS, NEAR_BOUNDS } from './extent';
import { planFrontage } from './frontage';
import { buildGround } from './ground';
import { buildLandcover, buildWaters } from './land';
import { type MappedRoad, readSurroundingRoads } from './roads';
import { prepareStreet } from './street-roads';

const CREDITED = [cityRecordPath('RCMQ', 'roads.pack'), cityRecordPath('RCMQ', 'doors.pack'), 'terrain/rcmq-60m.pack'];

/** Makes the surroundings of Taichung's airport, and the pavements on which its flights taxi. */
export const taichungSurroundingsStep: DataStep = {
  name: 'taichung-surroundings',
  inputs: [
    ...[
      'frame.ts',
      'bridges',
      'forecourt',
      'frontage',
      'terminals/appearance.ts',
      'surroundings/data.ts',
      'surroundings/mesh-cells.ts',
    ].map((part) => `app/src/airports/taichung/${part}`),
    'app/src/home/runways/geometry.ts',
    ...importedDataFiles('data/surroundings/taichung/step.ts'),
    'data/surroundings',
    'data/records/city/rcmq',
    'data/records/map/rcmq',
    'data/records/island',
    'data/records/terrain',
  ],
  run(output) {
    const surroundings = buildTaichungSurroundingsData(buildTaichungData().data);
    output.note(`${surroundings.buildings.length} buildings, ${surroundings.roads.length} roads`);
    output.writeStaticFile('airports/RCMQ/surroundings.json.gz', gzipSync(toAsciiJson(surroundings)));
  },
};

export function buildTaichungSurroundingsData(airport: AirportSceneData): TaichungSurroundingsData {
  const grounds = airport.meta.airport_boundary.points;
  const land = readCityLand('RCMQ').map(toLandPatch);
  const addresses = readAddresses('RCMQ');
  const street = prepareStreet(readSurroundingRoads(grounds));
  const { roads, houses } = street;
  const { landside, occupiedAreas } = planFrontage(street);
  const { nearWater, ...waters } = buildWaters(grounds, occupiedAreas);
  // Whether a road belongs to the street in front of the terminals, whose surfaces `planFrontage` has already planned.
  const isDetailedRoad = ({ id }: MappedRoad) => landside.detail_road_ids.includes(id);
  const otherRoads = roads.filter((road) => !isDetailedRoad(road));
  const planned = planBuildings(airport, {
    houses,
    land,
    addresses,
    roads,
    occupiedAreas: [...nearWater, ...occupiedAreas],
  });
  return {
    meta: {
      airport: 'RCMQ',
      ...TAICHUNG_FRAME,
      traffic_eligible: false,
      terrain_accepted: false,
      core_bounds: CORE_BOUNDS,
      bounds: NEAR_BOUNDS,
    },
    ...buildGround(),
    landcover: buildLandcover(land, addresses, grounds),
    ...waters,
    ...planned,
    roads: [...roads.filter(isDetailedRoad), ...fitStreetsBetweenHouses(otherRoads, planned.buildings)],
    landside,
    aprons: unionPolygons(airport.aprons.map(({ points }) => [points])),
    taxiways: buildTaxiways(airport.taxiways),
    sources: sourceLinks(...CREDITED),
  };
}
