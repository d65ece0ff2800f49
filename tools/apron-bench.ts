import type { PlanPoint } from '../app/src/core/plan';
import { distanceToAircraft } from '../app/src/ground/routing/aircraft-clearance';
import { createEscapeSearch } from '../app/src/ground/routing/escape-search';
import { createFleetRouteSearch } from '../app/src/ground/routing/fleet-route-search';
import { createPavementMap } from '../app/src/ground/routing/pavement-map';
import type { MoveTest, PathSearch } from '../app/src/ground/routing/search';
import { createSteeringSearch } from '../app/src/ground/routing/steering-search';
import { createPlacementTest, STRICT } from '../app/src/ground/services/placement-rules';
import { serviceSpotsOf } from '../app/src/ground/services/service-spots';
import { openTaoyuanApron } from '../app/src/ground/taoyuan-apron.node.js'; // without an ending, Node looks for an add-on
import type { ServiceVehicleKind } from '../app/src/ground/vehicles/kinds';
import { groundPoseOf, offsetPose } from '../app/src/ground/vehicles/motion';

const GATE = 'C6';
const ROUNDS = 3; // only the last one is reported, when the code has been compiled

/**
 * Measures how long Taoyuan's pavement map takes to build, and the slowest step of each path search while the largest
 * possible aircraft stand at all gates.
 */
export function apronRows(): [title: string, value: string][] {
  const { data, pavement, gates, sites, parkAt } = openTaoyuanApron();
  const aircraft = gates.map((gate) => ({ object: parkAt(gate) }));
  const own = aircraft[gates.findIndex(({ ref }) => ref === GATE)].object;
  const { profile } = own.userData;
  const canPlace = createPlacementTest({
    pavement,
    supports: sites.supports,
    aircraft,
    actors: [],
    isPresent: () => false,
    leaving: () => new Set(),
  });
  const testFor =
    (kind: ServiceVehicleKind): MoveTest =>
    (point, yaw) =>
      canPlace(point, yaw, kind, null, own, STRICT);
  const clearance = (point: PlanPoint) => distanceToAircraft(point, own, profile);
  const spots = serviceSpotsOf(profile);
  const truck = offsetPose(groundPoseOf(own), ...spots.fleet.fuel[0], Math.PI);
  const bay = sites.bays.find(({ kind, zone }) => kind === 'fuel' && zone === GATE[0])!;

  const searches: Record<string, () => PathSearch> = {
    steering: () => createSteeringSearch({ ...truck, canMove: testFor('fuel'), clearance }),
    escape: () =>
      createEscapeSearch({ ...offsetPose(groundPoseOf(own), ...spots.wing[0]), canMove: testFor('wing'), clearance }),
    'fleet route': () =>
      createFleetRouteSearch({
        ...bay,
        target: truck,
        canMove: testFor('fuel'),
        canPoint: (point) => testFor('marshal')(point, 0),
      }),
  };
  const steps = Object.entries(searches).map(([name, start]) => `${name} ${warm(() => slowestStep(start()))} ms`);
  return [
    ['pavement map', `${warm(() => timeOf(() => createPavementMap(data)))} ms`],
    ['slowest search step', steps.join(', ')],
  ];
}

function timeOf(work: () => unknown): number {
  const start = performance.now();
  work();
  return performance.now() - start;
}

function slowestStep(search: PathSearch): number {
  let slowest = 0;
  while (search.status === 'pending') slowest = Math.max(slowest, timeOf(search.step));
  return slowest;
}

const warm = (measure: () => number): string => Array.from({ length: ROUNDS }, measure).at(-1)!.toFixed(1);
