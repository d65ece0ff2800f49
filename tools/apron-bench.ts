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

const SERVED_GATE = { ref: 'C6', zone: 'C' };
const WARM_UP_ROUNDS = 2; // not reported, because they also compile the code

/** Measures how long Taoyuan's pavement map takes to build, and the slowest step of each path search. */
export function benchApron(): [title: string, value: string][] {
  const apron = openTaoyuanApron();
  const slowestSteps = Object.entries(preparePathSearches(apron)).map(
    ([name, startSearch]) => `${name} ${measureAfterWarmUp(() => measureSlowestStepMs(startSearch()))} ms`,
  );
  return [
    ['pavement map', `${measureAfterWarmUp(() => measureMs(() => createPavementMap(apron.data)))} ms`],
    ['slowest search step', slowestSteps.join(', ')],
  ];
}

/**
 * Parks the largest possible aircraft at all gates. Returns functions that each start a path search for a service
 * vehicle or a crew member at `SERVED_GATE`.
 */
function preparePathSearches({ pavement, gates, sites, parkAt }: ReturnType<typeof openTaoyuanApron>) {
  const aircraft = gates.map((gate) => ({ object: parkAt(gate) }));
  const servedAircraft = aircraft[gates.findIndex(({ ref }) => ref === SERVED_GATE.ref)].object;
  const { profile } = servedAircraft.userData;
  const isPlaceFree = createPlacementTest({
    pavement,
    bridgeSupports: sites.supports,
    aircraft,
    actors: [],
    isPresent: () => false,
    getLeavingActors: () => new Set(),
  });
  const createMoveTest =
    (kind: ServiceVehicleKind): MoveTest =>
    (point, yaw) =>
      isPlaceFree(point, yaw, kind, null, servedAircraft, STRICT);
  const canFuelTruckMove = createMoveTest('fuel');
  const isFreeForPerson = createMoveTest('marshal');
  const distanceToServedAircraft = (point: PlanPoint) => distanceToAircraft(point, servedAircraft, profile);

  const { fleet: vehicleSpots, wing: wingWalkerSpots } = serviceSpotsOf(profile);
  const aircraftPose = groundPoseOf(servedAircraft);
  const fuelTruckPose = offsetPose(aircraftPose, ...vehicleSpots.fuel[0], Math.PI);
  const wingWalkerPose = offsetPose(aircraftPose, ...wingWalkerSpots[0]);
  const fuelTruckBay = sites.bays.find(({ kind, zone }) => kind === 'fuel' && zone === SERVED_GATE.zone)!;

  return {
    'fuel truck arrives': () =>
      createFleetRouteSearch({
        ...fuelTruckBay,
        target: fuelTruckPose,
        canMove: canFuelTruckMove,
        canPoint: (point) => isFreeForPerson(point, 0), // a quick first test, before the truck is tested there
      }),
    'fuel truck leaves': () =>
      createSteeringSearch({ ...fuelTruckPose, canMove: canFuelTruckMove, clearance: distanceToServedAircraft }),
    'wing walker leaves': () =>
      createEscapeSearch({ ...wingWalkerPose, canMove: createMoveTest('wing'), clearance: distanceToServedAircraft }),
  } satisfies Record<string, () => PathSearch>;
}

function measureMs(task: () => unknown): number {
  const start = performance.now();
  task();
  return performance.now() - start;
}

function measureSlowestStepMs(search: PathSearch): number {
  let slowestMs = 0;
  while (search.status === 'pending') slowestMs = Math.max(slowestMs, measureMs(search.step));
  return slowestMs;
}

function measureAfterWarmUp(measure: () => number): string {
  for (let round = 0; round < WARM_UP_ROUNDS; round++) measure();
  return measure().toFixed(1);
}
