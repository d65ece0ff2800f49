import { createAircraftPose, POSE_GROUND_Y } from '../../../aircraft/motion/aircraft-pose';
import type { StandRoute } from '../../../aircraft/motion/ground/planner';
import { locateOnRoute, yawOfDirection } from '../../../aircraft/motion/ground/route-stations';
import type { Footprint } from '../../../aircraft/placement/footprints';
import { aircraftFamilyOf } from '../../../aircraft/types/families';
import type { PlanPoint } from '../../../core/plan';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import type { SceneModel } from '../../../scene/contracts/scene-model';
import type { GroundState } from '../hand-over/observed-ground';
import { createKaohsiungPoseClearance } from '../layout/pose-clearance';
import {
  type KaohsiungStand,
  type KaohsiungStandFit,
  type KaohsiungStandLayout,
  NO_FOOTPRINTS,
} from '../layout/stand-layout';
import { kaohsiungExtraStandJoins, kaohsiungStandJoins, type StandJoin } from './stand-joins';
import { CLEARANCE_STEP_M, createPlannersByAircraftType, createStandLookup } from './type-planners';

/** A node of the airport's taxiways. */
export type SourceNode = Pick<StandJoin, 'taxiway' | 'index' | 'point'>;

type KaohsiungArrivalRoute = StandRoute & {
  standRef: string;
  model: string;
  gate: null;
  positionKind: 'model_estimated';
  sourceState: GroundState;
  /** Where the route begins on a taxiway. Only set for routes of the parking preview. */
  sourceStart?: SourceNode;
  estimatedConnection?: true;
};

export type KaohsiungArrivalRoutes = ReturnType<typeof createKaohsiungArrivalRoutes>;

const MIN_LENGTH_M = 50;
/** Where a taxi route to a stand can begin, for each aircraft type and stand. */
const ROUTE_STARTS = [...kaohsiungExtraStandJoins, ...kaohsiungStandJoins];

/**
 * Plans taxi routes to Kaohsiung's stands. Each route is tested over its whole length for collisions, with the size of
 * the aircraft that will use it.
 */
export function createKaohsiungArrivalRoutes({
  data,
  layout,
  model: sceneModel,
}: {
  data: AirportSceneData;
  layout: KaohsiungStandLayout;
  model: Pick<SceneModel, 'groups'>;
}) {
  const { paved, clear: isClear } = createKaohsiungPoseClearance({ layout, model: sceneModel });
  const plannerFor = createPlannersByAircraftType(data, isClear);

  /** Whether an aircraft touches nothing on its whole route, and in its parking position. */
  function isRouteClear(
    model: string,
    route: StandRoute,
    parkedPose: KaohsiungStandFit,
    occupied: readonly Footprint[],
  ) {
    for (let distance = 0; distance < route.length; distance += CLEARANCE_STEP_M) {
      const { point, yaw } = locateOnRoute(route, distance);
      if (!isClear(model, point, yaw, occupied)) return false;
    }
    return isClear(model, parkedPose.center, parkedPose.yaw, occupied);
  }

  function planArrival(
    model: string,
    stand: KaohsiungStand,
    start: GroundState,
    occupied = NO_FOOTPRINTS,
  ): KaohsiungArrivalRoute | null {
    if (aircraftFamilyOf(model) === 'Unknown' || !start.ground) return null;
    const parkedPose = layout.docking(model, stand, occupied)?.pose;
    if (!parkedPose) return null;
    const route = plannerFor(model).estimatedRoute(model, { ...createAircraftPose(), ...start }, parkedPose);
    if (!route || route.length < MIN_LENGTH_M || !isRouteClear(model, route, parkedPose, occupied)) return null;
    const sourceState: GroundState = { ...start, position: [...start.position] };
    return { ...route, standRef: stand.ref, model, gate: null, positionKind: 'model_estimated', sourceState };
  }

  /**
   * Plans a taxi route for the parking preview. The route begins on the taxiway, where `ROUTE_STARTS` says for this
   * aircraft type and stand.
   */
  function planDemoArrival(model: string, standRef: string, occupied = NO_FOOTPRINTS): KaohsiungArrivalRoute | null {
    const stand = layout.stands.find(({ ref }) => ref === standRef);
    const startNode = ROUTE_STARTS.find((start) => start.model === model && start.stand === standRef);
    const startPose = startNode && startPoseOnTaxiway(data, startNode);
    if (!stand || !startPose) return null;
    const arrival = planArrival(model, stand, startPose, occupied);
    if (!arrival) return null;
    const { taxiway, index, point } = startNode;
    return { ...arrival, sourceStart: { taxiway, index, point: [...point] }, estimatedConnection: true };
  }

  return {
    paved,
    clear: isClear,
    route: planArrival,
    demonstration: planDemoArrival,
    locate: locateOnRoute,
    ...createStandLookup(ROUTE_STARTS),
  };
}

const isSamePoint = ([x, z]: PlanPoint, other: PlanPoint): boolean => x === other[0] && z === other[1];

/**
 * Returns the pose on the taxiway at which the route to a stand begins. Null if the taxiway has changed in the map data
 * since `routeStart` was written.
 */
export function startPoseOnTaxiway(
  { taxiways }: Pick<AirportSceneData, 'taxiways'>,
  routeStart: StandJoin,
): GroundState | null {
  const nodes = taxiways.find(({ id }) => id === routeStart.taxiway)?.points;
  const node = nodes?.[routeStart.index];
  const nextNode = nodes?.[routeStart.next];
  if (!node || !nextNode) return null;
  const hasNodeMoved = !isSamePoint(node, routeStart.point);
  const hasNextNodeMoved = routeStart.nextPoint !== undefined && !isSamePoint(nextNode, routeStart.nextPoint);
  const hasTaxiwayChanged = hasNodeMoved || hasNextNodeMoved;
  if (hasTaxiwayChanged) return null;
  const [x, z] = node;
  const yawToNext = yawOfDirection([nextNode[0] - x, nextNode[1] - z]);
  const yaw = routeStart.reverse ? yawToNext + Math.PI : yawToNext;
  return { position: [x, POSE_GROUND_Y, z], yaw, speed: 0, ground: true };
}
