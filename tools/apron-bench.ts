import type { PlanPoint } from '../app/src/core/plan';
import { distanceToAircraft } from '../app/src/ground/routing/aircraft-clearance';
import { createEscapeSearch } from '../app/src/ground/routing/escape-search';
import { createFleetRouteSearch } from '../app/src/ground/routing/fleet-route-search';
import { createPavementMap } from '../app/src/ground/routing/pavement-map';
import type { MoveTest, PathSearch } from '../app/src/ground/routing/search';
import { createSteeringSearch } from '../app/src/ground/routing/steering-search';
import { createPlacementTest, STRICT } from '../app/src/ground/services/placement-rules';
import { serviceSpotsOf } from '../app/src/ground/services/service-spots';
// The import needs the ending ".js". Without it, Node would take "taoyuan-apron.node" for a native add-on.
import { openTaoyuanApron } from '../app/src/ground/taoyuan-apron.node.js';
import type { ServiceVehicleKind } from '../app/src/ground/vehicles/kinds';
import { groundPoseOf, offsetPose } from '../app/src/ground/vehicles/motion';

const SERVED_GATE = 'C6';
const ROUNDS = 3; // only the last round is reported, because the first ones also compile the code

/**
 * Measures how long Taoyuan's pavement map takes to build, and the slowest step of each path search while the largest
 * possible aircraft stand at all gates.
 */
export function benchApron(): [title: string, value: string][] {
  const { data, pavement, gates, sites, parkAt } = openTaoyuanApron();
  const aircraft = gates.map((gate) => ({ object: parkAt(gate) }));
  const servedAircraft = aircraft[gates.findIndex(({ ref }) => ref === SERVED_GATE)].object;
  const { profile } = servedAircraft.userData;
  const canPlace = createPlacementTest({
    pavement,
    supports: sites.supports,
    aircraft,
    actors: [],
    isPresent: () => false,
    leaving: () => new Set(),
  });
  const createMoveTest =
    (kind: ServiceVehicleKind): MoveTest =>
    (point, yaw) =>
      canPlace(point, yaw, kind, null, servedAircraft, STRICT);
  const clearance = (point: PlanPoint) => distanceToAircraft(point, servedAircraft, profile);
  const serviceSpots = serviceSpotsOf(profile);
  const truckPose = offsetPose(groundPoseOf(servedAircraft), ...serviceSpots.fleet.fuel[0], Math.PI);
  const bay = sites.bays.find(({ kind, zone }) => kind === 'fuel' && zone === SERVED_GATE[0])!;

  const searches: Record<string, () => PathSearch> = {
    steering: () => createSteeringSearch({ ...truckPose, canMove: createMoveTest('fuel'), clearance }),
    escape: () =>
      createEscapeSearch({
        ...offsetPose(groundPoseOf(servedAircraft), ...serviceSpots.wing[0]),
        canMove: createMoveTest('wing'),
        clearance,
      }),
    'fleet route': () =>
      createFleetRouteSearch({
        ...bay,
        target: truckPose,
        canMove: createMoveTest('fuel'),
        canPoint: (point) => createMoveTest('marshal')(point, 0),
      }),
  };
  const slowestSteps = Object.entries(searches).map(
    ([name, start]) => `${name} ${measureLastRound(() => slowestStepMs(start()))} ms`,
  );
  return [
    ['pavement map', `${measureLastRound(() => measureMs(() => createPavementMap(data)))} ms`],
    ['slowest search step', slowestSteps.join(', ')],
  ];
}

function measureMs(task: () => unknown): number {
  const start = performance.now();
  task();
  return performance.now() - start;
}

function slowestStepMs(search: PathSearch): number {
  let slowest = 0;
  while (search.status === 'pending') slowest = Math.max(slowest, measureMs(search.step));
  return slowest;
}

const measureLastRound = (measure: () => number): string => Array.from({ length: ROUNDS }, measure).at(-1)!.toFixed(1);
