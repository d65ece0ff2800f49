/*
 * Describes Songshan airport to the rest of the app as plain data: which providers and scenarios
 * it offers, how its roads, bridges and traffic are treated, and which texts its page shows.
 */
import { DEFAULT_CAPABILITIES, type SceneCapabilities } from '../../core/capabilities';
import type { AirportFacts, AirportPage } from '../facts';

// biome-ignore format: one long list of way numbers
const MOTORWAYS = new Set([
  '1532900613', '1532900614', '252398627', '252494895', '291325256', '302246988', '324294383', '324318755', '339483436',
  '454315057', '48769251', '48769274', '49074699', '49074700', '49074715', '49074716', '49134091', '49134093', '49134094',
  '49134095', '49134103', '49134111', '49134112', '49134114', '49134115', '49134120', '49134121', '49134122', '49134131',
  '49164245', '49164260', '49164261', '49164262', '49164263', '49164273', '49164288', '857513613',
]);

/**
 * The defaults are spread first, so the entries below replace them. Lists such as `ready` are
 * replaced as a whole, not merged.
 */
export const capabilities: SceneCapabilities = {
  ...DEFAULT_CAPABILITIES,
  airport: 'RCSS',
  scene_builder: 'songshan',
  metro_provider: 'wenhu',
  schedule_provider: 'songshan',
  ready: ['scene', 'schedule', 'traffic', 'weather', 'metro', 'export', 'announcements', 'ground'],
  scenarios: ['current', 'planned'],
  default_scenario: 'current',
  model_export: 'songshan-airport.glb',
};

/**
 * Motorways are looked up by way number as a string; a numeric id would not be found in the set.
 * The road heights 8 and 0.04 equal those that roads.test.ts expects at the top and foot of a
 * ramp.
 */
export const facts: AirportFacts = {
  cacheableSceneFiles: ['/static/data/taipei-rail.json'],
  reviewName: 'RCSS',
  roads: { bridgeHeight: 8, pavementHeight: 0.04, rampsFallEvenly: true, ownRoads: 'only', motorways: MOTORWAYS },
  boardingBridges: { cabin: 'rectangular', wheels: 0x515a61 },
  nightSkyBrightness: 0.45, // bright, because the sky reflects the light of the city around the airport
  traffic: {
    standNumbersDifferFromGates: true,
    boardsByScheduledTime: true,
    restartsTracks: true,
    linksToPositionSource: true,
  },
};

/**
 * The position is in degrees. The texts are shown as written, so the 30 minutes in
 * `boardingPolicy` must be kept in step with the announcements by hand.
 */
export const page: AirportPage = {
  name: '臺北松山機場',
  city: '松山',
  iata: 'TSA',
  lat: 25.06972222222222,
  lon: 121.5525,
  islandLabel: [465, 55],
  searchHint: '搜尋航班、航廈或臺北捷運…',
  scenarioCaption: '機場與城市規劃',
  boardingPolicy: '起飛前30分鐘開始登機廣播',
  lightingNote: '車站與車廂照明依當地時間切換，非實際燈具遙測。',
  metro: { name: '臺北捷運與機場捷運', listTitle: '到站位置推估' },
};
