import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { distance, type PlanPoint } from '../../core/plan';
import { yawTowards } from '../vehicles/motion';
import { type AircraftExtent, type AircraftReference, aircraftPoseOf, distanceToAircraft } from './aircraft-clearance';
import { createOrientedBox, orientedBoxesOverlap, serviceFootprint } from './boxes';
import { createEscapeSearch } from './escape-search';
import type { Clock, PathSearch, SearchStatus } from './search';
import { createSteeringSearch } from './steering-search';

/** The crew of a pushback. Their paths are planned in this order. */
export const DISPATCH_ROLES = ['tug', 'marshal', 'wing'] as const;
export type DispatchRole = (typeof DISPATCH_ROLES)[number];

/**
 * The path on which a crew member leaves an aircraft after its pushback. `stations` lead to a place where the crew
 * member no longer blocks the aircraft. `exitRoute` leads on from there.
 */
type DispatchRoute = { stations: GroundPose[]; exitRoute: GroundPose[] };

export type DispatchRouting = {
  starts: Record<DispatchRole, GroundPose>;
  routes: Partial<Record<DispatchRole, DispatchRoute>>;
  status: SearchStatus;
  readonly failed: boolean;
  readonly progress: {
    index: number;
    kind: DispatchRole | undefined;
    jobs: { kind: DispatchRole; status: SearchStatus; expanded: number }[];
  };
  /** Continues the searches. Returns the number of iterations used. */
  step(iterations?: number): number;
};

type DispatchRoutingOptions = {
  starts: Record<DispatchRole, GroundPose>;
  reference: AircraftReference;
  profile: AircraftExtent;
  /**
   * A point beside the taxiway, such as the aircraft's stand. If it is given, the crew also leaves the lane on which
   * the aircraft will taxi.
   */
  pointBesideLane?: PlanPoint;
  /** Whether the crew member `kind` can be at a pose. Crew members that leave earlier must be ignored. */
  canMove(point: PlanPoint, yaw: number, kind: DispatchRole): boolean;
  clock?: Clock;
};

const EXTENT_M = { tug: 2.5, marshal: 0.4, wing: 0.4 } satisfies Record<DispatchRole, number>;
/**
 * The crew should leave the lane on which the aircraft will taxi. For each metre that a point lies inside this lane,
 * its rating is reduced by `weight` metres.
 */
const TAXI_LANE = { besideWingM: 3, weight: 3 };
/**
 * Searches for the path of a crew member, tried in this order. `taxiLaneExit` says where the path must leave the lane
 * on which the aircraft will taxi. `limit` is the maximum number of nodes in the search.
 */
const ATTEMPTS = [
  { taxiLaneExit: 'past tail or wing tip', limit: 600 },
  { taxiLaneExit: 'past wing tip', limit: 1500 },
  { taxiLaneExit: 'not required', limit: undefined },
] as const;
const OUT_OF_THE_WAY = { alongM: 15, clearM: 12 };

const scratchBox = createOrientedBox();

/** Plans the paths on which the tug, the marshaller and the wing walker leave an aircraft, one after the other. */
export function createDispatchRouting({
  starts,
  reference,
  profile,
  pointBesideLane,
  canMove,
  clock,
}: DispatchRoutingOptions): DispatchRouting {
  const searches: PathSearch[] = [];
  const firstAttempt = pointBesideLane ? 0 : ATTEMPTS.length - 1;
  let index = 0;
  let attempt = firstAttempt;

  /**
   * Creates a function that rates points for a search: by their distance to the aircraft, minus a penalty inside the
   * taxi lane.
   */
  function createPointRating(kind: DispatchRole): (point: PlanPoint) => number {
    const { taxiLaneExit } = ATTEMPTS[attempt];
    const distanceFromAircraft = (point: PlanPoint) => distanceToAircraft(point, reference, profile) - EXTENT_M[kind];
    if (taxiLaneExit === 'not required') return distanceFromAircraft;
    const mayPassTail = taxiLaneExit === 'past tail or wing tip';
    const metresInsideTaxiLane = createMetresLeftInTaxiLane(reference, profile, pointBesideLane!, mayPassTail);
    if (!metresInsideTaxiLane) return distanceFromAircraft;
    return (point) => distanceFromAircraft(point) - TAXI_LANE.weight * metresInsideTaxiLane(point);
  }

  function startSearch(kind: DispatchRole): PathSearch {
    // The marshaller stands at the last station until the aircraft may taxi, so the next paths must lead around that
    // place.
    const marshalStation = routing.routes.marshal?.stations.at(-1);
    const marshalBox = marshalStation && serviceFootprint(marshalStation.point, marshalStation.yaw, 'marshal');
    const touchesMarshal = (point: PlanPoint, yaw: number) =>
      marshalBox !== undefined &&
      orientedBoxesOverlap(serviceFootprint(point, yaw, kind, undefined, scratchBox), marshalBox);
    return (kind === 'tug' ? createSteeringSearch : createEscapeSearch)({
      ...starts[kind],
      canMove: (point, yaw) => !touchesMarshal(point, yaw) && canMove(point, yaw, kind),
      clearance: createPointRating(kind),
      limit: ATTEMPTS[attempt].limit,
      clock,
    });
  }

  /** Splits a path at the first point where the crew member no longer blocks the aircraft. */
  function splitWhereClearOfAircraft(kind: DispatchRole, found: readonly GroundPose[]): DispatchRoute {
    // People turn on the spot before they walk. So the first pose of their path faces the second point.
    const isOnFoot = kind !== 'tug' && found.length > 1;
    const yaw = isOnFoot ? yawTowards(found[0].point, found[1].point) : starts[kind].yaw;
    const path = [{ ...found[0], yaw }, ...found.slice(1)];
    const ratePoint = createPointRating(kind);
    let metres = 0;
    let splitIndex = 0;
    const isClear = () => metres >= OUT_OF_THE_WAY.alongM && ratePoint(path[splitIndex].point) >= OUT_OF_THE_WAY.clearM;
    while (splitIndex < path.length - 1 && !isClear()) {
      splitIndex++;
      metres += distance(path[splitIndex - 1].point, path[splitIndex].point);
    }
    const stations = path.slice(0, splitIndex + 1).map((pose, index) => {
      const keepsYaw = kind === 'tug' || index === 0;
      return keepsYaw ? pose : { ...pose, yaw: yawTowards(path[index - 1].point, pose.point) };
    });
    return { stations, exitRoute: [stations[splitIndex], ...path.slice(splitIndex + 1)] };
  }

  const routing: DispatchRouting = {
    starts,
    routes: {},
    status: 'pending',
    get failed() {
      return routing.status === 'blocked';
    },
    get progress() {
      const jobs = searches.map(({ status, expanded }, at) => ({ kind: DISPATCH_ROLES[at], status, expanded }));
      return { index, kind: DISPATCH_ROLES[index], jobs };
    },
    step(iterations = 12) {
      if (routing.status !== 'pending') return 0;
      const kind = DISPATCH_ROLES[index];
      const search = (searches[index] ??= startSearch(kind));
      if (search.step(iterations) === 'pending') return iterations;
      const route = search.path && splitWhereClearOfAircraft(kind, search.path);
      if (route) {
        routing.routes[kind] = route;
        attempt = firstAttempt;
        if (++index === DISPATCH_ROLES.length) routing.status = 'ready';
      } else if (++attempt < ATTEMPTS.length) searches[index] = startSearch(kind);
      else routing.status = 'blocked';
      return iterations;
    },
  };
  return routing;
}

/**
 * Creates a function that returns how many metres a point lies inside the lane on which an aircraft will taxi. The crew
 * leaves the lane past one wing tip, on the side of `pointBesideLane`. With `mayPassTail`, it may also leave past the
 * tail.
 */
function createMetresLeftInTaxiLane(
  reference: AircraftReference,
  { length, span }: AircraftExtent,
  pointBesideLane: PlanPoint,
  mayPassTail: boolean,
) {
  const aircraft = aircraftPoseOf(reference);
  if (!aircraft) return undefined;
  const [x, z] = aircraft.point;
  const [cos, sin] = [Math.cos(aircraft.yaw), Math.sin(aircraft.yaw)];
  const rightOfAircraft = (point: PlanPoint) => (point[0] - x) * sin + (point[1] - z) * cos;
  const exitSide = Math.sign(rightOfAircraft(pointBesideLane)) || 1;
  return (point: PlanPoint): number => {
    const metresUntilPastTail = (point[0] - x) * cos - (point[1] - z) * sin + length / 2;
    const metresUntilPastWingTip = span / 2 + TAXI_LANE.besideWingM - exitSide * rightOfAircraft(point);
    return Math.max(0, mayPassTail ? Math.min(metresUntilPastTail, metresUntilPastWingTip) : metresUntilPastWingTip);
  };
}
