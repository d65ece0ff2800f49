import {
  buildDepartureSegments,
  type DepartureFault,
  type DeparturePlan,
  type DepartureSegment,
  type DepartureSegments,
} from '../../../aircraft/motion/ground/departure-segments';
import type { DepartureRoute, RouteStation } from '../../../aircraft/motion/ground/planner';
import { type DispatchActorState, serviceActorFootprint } from '../../../aircraft/motion/ground/pushback-crew';
import { runToEnd } from '../../../aircraft/motion/ground/route-search';
import { locateOnRoute } from '../../../aircraft/motion/ground/route-stations';
import type { Footprint } from '../../../aircraft/placement/footprints';
import type { PlanPoint } from '../../../core/plan';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import { observedGroundModels } from '../hand-over/observed-ground';
import { type KaohsiungStandFit, type KaohsiungStandLayout, NO_FOOTPRINTS } from '../layout/stand-layout';
import type { KaohsiungArrivalRoutes, SourceNode } from './arrival-routes';
import { kaohsiungDepartureStands } from './stand-joins';
import {
  CLEARANCE_STEP_M,
  createPlannersByAircraftType,
  createStandLookup,
  kaohsiungTaxiwaysFor,
} from './type-planners';

/**
 * A departure from a stand to a holding point. The holding point is estimated, and air traffic control has not cleared
 * the aircraft.
 */
export type KaohsiungDeparturePlan = DeparturePlan & {
  standRef: string;
  gate: null;
  positionKind: 'model_estimated';
  estimatedConnection: true;
  officialHold: false;
  atcClearance: false;
  layout: KaohsiungStandFit;
  sourceReference: PlanPoint;
  hold: { point: PlanPoint; yaw: number; kind: 'model_estimated_outside_runway_exclusion'; sourceNodes: SourceNode[] };
  initialSpeed: number;
};

type DepartureRefusal =
  | DepartureFault
  | 'unreviewed-model'
  | 'unknown-reference-coordinate'
  | 'no-estimated-model-stop'
  | 'initial-physical-clearance-or-occupancy'
  | 'shared-planner-no-usable-route'
  | 'dense-physical-clearance'
  | 'endpoint-physical-clearance'
  | 'hold-not-original-source-node';

type DeparturePlanResult = {
  plan: KaohsiungDeparturePlan | null;
  reason: DepartureRefusal | null;
  detail: { station?: number | null; segment?: string; distance?: number; point?: PlanPoint } | null;
};
/** What the planner reports at each pause: the step that it has just finished, or the one that it begins next. */
type PlanningPhase = { phase: string; segment?: string; distance?: number };
export type SlicedDeparturePlan = Generator<PlanningPhase, DeparturePlanResult>;

export type KaohsiungDepartureRoutes = ReturnType<typeof createKaohsiungDepartureRoutes>;

const MIN_LENGTH_M = { push: 12, taxi: 50 };
const SAME_NODE_M = 1e-6;

const refuse = (
  reason: DepartureRefusal | null,
  detail: DeparturePlanResult['detail'] = null,
): DeparturePlanResult => ({
  plan: null,
  reason,
  detail,
});

const isLongEnough = ({ pushLength, length }: DepartureRoute): boolean =>
  pushLength > MIN_LENGTH_M.push && length > pushLength + MIN_LENGTH_M.taxi;

/** Joins the stations of the pushback and of the taxi route into one list, with distances from the stand. */
const stationsOfSegments = ([pushback, taxi]: DepartureSegments): RouteStation[] => [
  ...pushback.stations,
  ...taxi.stations.map((station) => ({ ...station, distance: pushback.length + station.distance })),
];

/** Plans pushbacks and taxi routes from Kaohsiung's stands to a holding point. */
export function createKaohsiungDepartureRoutes({
  data,
  layout,
  approaches: { clear: isClear },
}: {
  data: AirportSceneData;
  layout: KaohsiungStandLayout;
  approaches: Pick<KaohsiungArrivalRoutes, 'clear'>;
}) {
  const plannerFor = createPlannersByAircraftType(data, isClear, { staticPreparation: true });
  const { available, availableRefs } = createStandLookup(kaohsiungDepartureStands);

  function* planInSlices(model: string, standRef: string, occupied = NO_FOOTPRINTS): SlicedDeparturePlan {
    if (!observedGroundModels.includes(model)) return refuse('unreviewed-model');
    const stand = layout.stands.find(({ ref }) => ref === standRef);
    if (!stand) return refuse('unknown-reference-coordinate');

    yield { phase: 'docking' };
    const pose = layout.docking(model, stand)?.pose;
    if (!pose) return refuse('no-estimated-model-stop');
    if (!isClear(model, pose.center, pose.yaw, occupied)) return refuse('initial-physical-clearance-or-occupancy');

    yield { phase: 'shared-planner' };
    const route = yield* plannerFor(model).departureRouteSteps(pose, model);
    if (!route || !isLongEnough(route)) return refuse('shared-planner-no-usable-route');

    yield { phase: 'envelope-review' };
    const { segments, reason, station } = buildDepartureSegments(route);
    if (!segments) return refuse(reason, { station });
    for (const segment of segments) {
      const refusal = yield* findCollisionInSlices(model, segment, occupied);
      if (refusal) return refusal;
    }

    const [, taxi] = segments;
    const { point, yaw } = taxi.stations.at(-1)!; // the holding point
    const sourceNodes = nodesAt(model, point);
    if (!sourceNodes.length) return refuse('hold-not-original-source-node');
    const plan: KaohsiungDeparturePlan = {
      ...route,
      model,
      standRef,
      gate: null,
      positionKind: 'model_estimated',
      estimatedConnection: true,
      officialHold: false,
      atcClearance: false,
      layout: pose,
      sourceReference: [...stand.center],
      stations: stationsOfSegments(segments),
      segments,
      hold: { point, yaw, kind: 'model_estimated_outside_runway_exclusion', sourceNodes },
      initialSpeed: 0,
    };
    return { plan, reason: null, detail: null };
  }

  /** Tests an aircraft at each point of a segment. Returns a refusal if it touches something, and otherwise null. */
  function* findCollisionInSlices(
    model: string,
    segment: DepartureSegment,
    occupied: readonly Footprint[],
  ): Generator<PlanningPhase, DeparturePlanResult | null> {
    const { kind, stations } = segment;
    for (let distance = 0; distance < segment.length; distance += CLEARANCE_STEP_M) {
      const { point, yaw } = locateOnRoute(segment, distance);
      if (!isClear(model, point, yaw, occupied)) {
        return refuse('dense-physical-clearance', { segment: kind, distance, point });
      }
      yield { phase: 'dense-clearance', segment: kind, distance };
    }
    const { point, yaw } = stations.at(-1)!;
    const isEndClear = isClear(model, point, yaw, occupied);
    return isEndClear ? null : refuse('endpoint-physical-clearance', { segment: kind, point });
  }

  /** Returns the taxiway nodes that lie at a point. */
  function nodesAt(model: string, [x, z]: PlanPoint): SourceNode[] {
    return kaohsiungTaxiwaysFor(data, model)
      .flatMap(({ id, points }) => points.map((point, index) => ({ taxiway: String(id), index, point })))
      .filter(({ point }) => Math.abs(point[0] - x) <= SAME_NODE_M && Math.abs(point[1] - z) <= SAME_NODE_M);
  }

  return {
    /**
     * Plans a departure in one go, not in time slices, even if `kaohsiungDepartureStands` does not list this aircraft
     * type and stand. Returns the plan, or why there is none.
     */
    candidate: (model: string, standRef: string, occupied = NO_FOOTPRINTS): DeparturePlanResult =>
      runToEnd(planInSlices(model, standRef, occupied)),
    /**
     * Plans a departure in one go, not in time slices. Returns null if there is no plan, or if
     * `kaohsiungDepartureStands` does not list this aircraft type and stand.
     */
    route: (model: string, standRef: string, occupied = NO_FOOTPRINTS): KaohsiungDeparturePlan | null =>
      available(model, standRef) ? runToEnd(planInSlices(model, standRef, occupied)).plan : null,
    /**
     * Starts to plan a departure in time slices. Returns null if `kaohsiungDepartureStands` does not list this aircraft
     * type and stand.
     */
    routeSteps: (model: string, standRef: string): SlicedDeparturePlan | null =>
      available(model, standRef) ? planInSlices(model, standRef) : null,
    available,
    availableRefs,
    clear: isClear,
    /** Whether a vehicle or person of the pushback crew touches nothing. */
    serviceClear: (actor: DispatchActorState, occupied: readonly Footprint[]) =>
      layout.clear(serviceActorFootprint(actor), occupied),
    locate: locateOnRoute,
  };
}
