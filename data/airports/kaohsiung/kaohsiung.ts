/*
 * Describes the airport as a plan, has `buildAirport` turn it into scene data, and adds what this
 * airport's 3D model needs beyond that. The ids of the plan's buildings tie the pieces together,
 * as the details of the terminals are looked up by them. `buildKaohsiungData` then encloses the
 * bridges, brings in roads, car parks and water, and returns the scene data with the occupied
 * stands.
 */
import type { KaohsiungFeature, KaohsiungSceneData } from '../../../app/src/airports/kaohsiung/scene-data';
import { kaohsiungSurroundingsData } from '../../../app/src/airports/kaohsiung/surroundings/surroundings-table';
import type { PlanPoint } from '../../../app/src/core/plan';
import { fitStreetsBetweenHouses } from '../../surroundings/street-room';
import { type AirportPlan, type BuiltAirport, buildAirport } from '../build-airport';
import { selectBuildingsBlockingRoads } from '../named-buildings';
import { createBridgesFeature, createBridgeVisualDetails, encloseBoardingBridge } from './bridges';
import { kaohsiungParking, parkingFeatures } from './car-parks';
import { createDepartureRoadFeature } from './departure-road';
import { DOMESTIC_TERMINAL } from './domestic-terminal';
import { MODEL_WINDOW } from './extent';
import { addFacilityDetails, furtherFacilities } from './facilities';
import { INTERNATIONAL_TERMINAL, TERMINAL_REVISIONS } from './international-terminal';
import { isLandside, readAirportRoads, toSceneRoad } from './roads';
import { DOMESTIC_GATES, kaohsiungStands } from './stands';
import { kaohsiungReferencedTaxiways, kaohsiungTaxiways } from './taxiways';
import { readAirportWater } from './water';

/**
 * `range` is a function declaration, so it can be called above its definition. Both ends count:
 * '21' to '32' are twelve gates, each served by the stand of the same number.
 */
const CONTACT = { INTERNATIONAL: range(21, 32), DOMESTIC: DOMESTIC_GATES };

// Between the apron and the end of the taxiway onto which aircraft are pushed back from stand 32. The map has grass
// here.
// biome-ignore format: one outline
const BEHIND_STAND_32: PlanPoint[] = [[-1279, 530], [-1240, 530], [-1242, 578], [-1280, 578]];

const TERMINALS: Record<string, Partial<KaohsiungFeature>> = { INT: INTERNATIONAL_TERMINAL, DOM: DOMESTIC_TERMINAL };

const plan: AirportPlan = {
  icao: 'RCKH',
  name: '高雄國際機場',
  shortName: '高雄機場',
  note: '機場平面依 2021 年 10 月 OpenStreetMap；停機位、空橋、登機門對應與多數建築高度為估計。',
  taxiways: kaohsiungTaxiways,
  aprons: [BEHIND_STAND_32],
  referencedTaxiways: kaohsiungReferencedTaxiways,
  runways: { 'RWY-09-27': { thresholdsFromEndsM: [160, 450] } }, // 525 and 1477 ft
  buildings: [
    { at: [-1011, 620], id: 'INT', kind: 'terminal', name: '國際航廈' },
    { at: [-555, 667], id: 'DOM', kind: 'terminal', name: '國內航廈' },
    { at: [-849, -494], id: 'FACILITY-526614961', kind: 'tower', name: '小港機場新塔台', height: 60 },
    { at: [-1394, 467], id: 'FACILITY-350949403', kind: 'facility', name: '飛機維修棚廠', height: 14 },
    { at: [51, 369], id: 'FACILITY-350949405', kind: 'facility', name: '直升機庫', height: 10 },
    { at: [145, 315], id: 'FACILITY-526614742', kind: 'facility', name: '機場消防隊', height: 8 },
    { at: [227, 316], id: 'FACILITY-526614743', kind: 'facility', name: '機場消防隊', height: 8 },
    { at: [-19, 354], id: 'FACILITY-527699045', kind: 'facility', name: '辦公建物', height: 8 },
    { at: [-1253, 609], id: 'PARKING-OSM-119613280', kind: 'parking', name: '立體停車場', height: 14 },
  ],
  // An entry in `TERMINALS` wins over the facility details where both set a key. For other
  // buildings the lookup gives undefined, and spreading that adds nothing.
  addDetails: (building) => ({ ...addFacilityDetails(building), ...TERMINALS[building.id] }),
  listFurtherFeatures: () => [createDepartureRoadFeature(), ...furtherFacilities, ...parkingFeatures],
  stands: () => kaohsiungStands,
  gates: [
    ...CONTACT.INTERNATIONAL.map((ref) => ({ ref, terminal: '國際航廈', stands: [ref] })),
    ...CONTACT.DOMESTIC.map((ref) => ({ ref, terminal: '國內航廈', stands: [ref] })),
  ],
};

/**
 * Includes both ends: 21 and 23 give '21', '22' and '23'. The array is empty if `last` is below
 * `first`.
 */
function range(first: number, last: number): string[] {
  return Array.from({ length: last - first + 1 }, (_, index) => String(first + index));
}

export function buildKaohsiungData(): BuiltAirport & { data: KaohsiungSceneData } {
  const { data, occupiedStands } = buildAirport(plan);
  // The enclosed bridges replace the plain ones. The feature and the visual details below are made
  // from this same list, so that the three agree.
  const bridges = data.bridges.map(encloseBoardingBridge);
  // The same test splits the roads here and in the next line, so a road ends up in exactly one of
  // the two lists.
  const landside = readAirportRoads().filter(isLandside);
  const streets = readAirportRoads().filter((road) => !isLandside(road));
  // `data` is spread first, so the keys after it replace the general ones. Landside roads go in
  // without fitting, while the streets are fitted between houses. Some of those houses come from
  // the app's table of surroundings, so a change to that table can alter the roads here.
  const site: KaohsiungSceneData = {
    ...data,
    meta: { ...data.meta, bounds: MODEL_WINDOW },
    features: [...data.features, createBridgesFeature(bridges)],
    bridges,
    roads: [
      ...landside.map(toSceneRoad),
      ...fitStreetsBetweenHouses(streets.map(toSceneRoad), [
        ...kaohsiungSurroundingsData.buildings,
        ...selectBuildingsBlockingRoads(data.features),
      ]),
    ],
    parking: [...kaohsiungParking],
    context: [], // the buildings around the airport are in the page's code
    waterSurface: readAirportWater(),
    bridge_visual_details: createBridgeVisualDetails(bridges),
    ...TERMINAL_REVISIONS,
    domestic_integration_audit: {
      status: 'visual-estimate',
      note: 'Road ids, car parks and the domestic terminal fit the landside layout of the page; nothing is surveyed',
    },
  };
  return { data: site, occupiedStands };
}
