import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { distance, type PlanPoint } from '../../core/plan';
import { copyGroundPose, metresAheadOf, metresRightOf, yawTowards } from '../vehicles/motion';
import { type AircraftExtent, type AircraftReference, aircraftPoseOf, distanceToAircraft } from './aircraft-clearance';
import { createOrientedBox, DEFAULT_MARGIN_M, orientedBoxesOverlap, serviceFootprint } from './boxes';
import { createEscapeSearch } from './escape-search';
import type { Clock, PathSearch, SearchStatus } from './search';
import { createSteeringSearch } from './steering-search';

/**
 * The crew of a pushback, in the order in which they leave the aircraft. Their paths are planned in this order, too.
 */
const DISPATCH_ROLES = ['tug', 'marshal', 'wing'] as const;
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
   * A point beside the lane on which the aircraft will taxi, such as its stand. The crew leaves the lane on this side.
   * Without this point, the crew may stay in the lane.
   */
  pointBesideLane?: PlanPoint;
  /**
   * Whether a pose is free for the crew member with this role. Must ignore the crew members that come earlier in
   * `DISPATCH_ROLES`, because they will be gone by then.
   */
  canMove(point: PlanPoint, yaw: number, role: DispatchRole): boolean;
  clock?: Clock;
};

const EXTENT_M = { tug: 2.5, marshal: 0.4, wing: 0.4 } satisfies Record<DispatchRole, number>;
/**
 * The lane on which the aircraft will taxi is as wide as its wings, plus `besideWingM` on each side. The search prefers
 * points far from the aircraft. To make it leave the lane, a point inside counts as nearer to the aircraft: by `weight`
 * times its distance from the edge of the lane.
 */
const TAXI_LANE = { besideWingM: 3, weight: 3 };
/**
 * The attempts to find a path for a crew member, in this order. Each demands less than the one before. `taxiLaneExit`
 * says where the path must leave the lane on which the aircraft will taxi. `limit` is the maximum number of nodes in
 * the search.
 */
const ATTEMPTS = [
  { taxiLaneExit: 'past tail or wing tip', limit: 600 },
  { taxiLaneExit: 'past wing tip', limit: 1500 },
  { taxiLaneExit: 'not required', limit: undefined },
] as const;
type Attempt = (typeof ATTEMPTS)[number];
/**
 * A crew member is out of the aircraft's way when it has moved at least `alongM` metres on its path, and is at least
 * `clearM` metres from the aircraft.
 */
const CLEAR_OF_AIRCRAFT = { alongM: 15, clearM: 12 };

const scratchBox = createOrientedBox();

/** The lane on which an aircraft will taxi. It begins at the tail of the aircraft, and leads straight ahead. */
type TaxiLane = {
  aircraft: GroundPose;
  aircraftLengthM: number;
  halfWidthM: number;
  /** The side of the aircraft on which the crew leaves the lane. */
  exitSide: 'left' | 'right';
  /** Whether the crew may also leave the lane at its beginning, behind the aircraft's tail. */
  canExitBehindTail: boolean;
};

/** Plans, one after the other, the paths on which the tug, the marshaller and the wing walker leave an aircraft. */
export function createDispatchRouting({
  starts,
  reference: aircraft,
  profile,
  pointBesideLane,
  canMove,
  clock,
}: DispatchRoutingOptions): DispatchRouting {
  const searches: PathSearch[] = [];
  const attempts = pointBesideLane ? ATTEMPTS : ATTEMPTS.slice(-1);
  let roleIndex = 0;
  let attemptIndex = 0;

  /**
   * Creates a function that returns how far a crew member at a point is from the aircraft, in metres. Subtracts a
   * penalty inside the lane on which the aircraft will taxi. Searches prefer points with a high result.
   */
  function createClearanceFunction(role: DispatchRole, attempt: Attempt): (point: PlanPoint) => number {
    const lane = taxiLaneThatCrewMustLeave(attempt);
    return (point) => {
      const metresToAircraft = distanceToAircraft(point, aircraft, profile) - EXTENT_M[role];
      const penaltyInLane = lane ? TAXI_LANE.weight * metresToLeaveLane(lane, point) : 0;
      return metresToAircraft - penaltyInLane;
    };
  }

  /**
   * Returns the lane on which the aircraft will taxi, if this attempt requires the crew to leave it. Otherwise null.
   */
  function taxiLaneThatCrewMustLeave({ taxiLaneExit }: Attempt): TaxiLane | null {
    if (taxiLaneExit === 'not required' || !pointBesideLane) return null;
    const pose = aircraftPoseOf(aircraft);
    if (!pose) return null;
    return {
      aircraft: copyGroundPose(pose),
      aircraftLengthM: profile.length,
      halfWidthM: profile.span / 2 + TAXI_LANE.besideWingM,
      exitSide: metresRightOf(pose, pointBesideLane) < 0 ? 'left' : 'right',
      canExitBehindTail: taxiLaneExit === 'past tail or wing tip',
    };
  }

  function startSearch(role: DispatchRole, attempt: Attempt): PathSearch {
    // The marshaller stands at the last station until the aircraft may taxi, so the next paths must lead around that
    // place.
    const marshalStation = routing.routes.marshal?.stations.at(-1);
    const marshalBox = marshalStation && serviceFootprint(marshalStation.point, marshalStation.yaw, 'marshal');
    const touchesMarshal = (point: PlanPoint, yaw: number) => {
      if (!marshalBox) return false;
      const box = serviceFootprint(point, yaw, role, DEFAULT_MARGIN_M, scratchBox);
      return orientedBoxesOverlap(box, marshalBox);
    };
    const createSearch = role === 'tug' ? createSteeringSearch : createEscapeSearch;
    return createSearch({
      ...starts[role],
      canMove: (point, yaw) => !touchesMarshal(point, yaw) && canMove(point, yaw, role),
      clearance: createClearanceFunction(role, attempt),
      limit: attempt.limit,
      clock,
    });
  }

  /** Splits a path at the first pose at which the crew member no longer blocks the aircraft. */
  function splitWhereClearOfAircraft(role: DispatchRole, path: readonly GroundPose[]): DispatchRoute {
    const splitIndex = findFirstIndexClearOfAircraft(role, path);
    const pathToClearPlace = path.slice(0, splitIndex + 1);
    // The poses of people only need a direction up to here. On the exit route, people turn to the next point by
    // themselves.
    const stations = role === 'tug' ? pathToClearPlace : faceWalkingDirection(pathToClearPlace, starts[role].yaw);
    const exitRoute = [stations[splitIndex], ...path.slice(splitIndex + 1)];
    return { stations, exitRoute };
  }

  /**
   * Returns the index of the first pose at which the crew member no longer blocks the aircraft, or of the last pose if
   * there is none.
   */
  function findFirstIndexClearOfAircraft(role: DispatchRole, path: readonly GroundPose[]): number {
    const clearanceM = createClearanceFunction(role, attempts[attemptIndex]);
    let metres = 0;
    for (let index = 1; index < path.length; index++) {
      metres += distance(path[index - 1].point, path[index].point);
      const isClear = metres >= CLEAR_OF_AIRCRAFT.alongM && clearanceM(path[index].point) >= CLEAR_OF_AIRCRAFT.clearM;
      if (isClear) return index;
    }
    return path.length - 1;
  }

  function goToNextRole(): void {
    roleIndex++;
    attemptIndex = 0;
    if (roleIndex === DISPATCH_ROLES.length) routing.status = 'ready';
  }

  /** Repeats the search for a role, with the smaller demands of the next attempt. */
  function startNextAttempt(role: DispatchRole): void {
    attemptIndex++;
    const isLastAttemptOver = attemptIndex === attempts.length;
    if (isLastAttemptOver) routing.status = 'blocked';
    else searches[roleIndex] = startSearch(role, attempts[attemptIndex]);
  }

  const routing: DispatchRouting = {
    starts,
    routes: {},
    status: 'pending',
    get failed() {
      return routing.status === 'blocked';
    },
    get progress() {
      const jobs = searches.map(({ status, expanded }, index) => ({ kind: DISPATCH_ROLES[index], status, expanded }));
      return { index: roleIndex, kind: DISPATCH_ROLES[roleIndex], jobs };
    },
    step(iterations = 12) {
      if (routing.status !== 'pending') return 0;
      const role = DISPATCH_ROLES[roleIndex];
      if (!searches[roleIndex]) searches[roleIndex] = startSearch(role, attempts[attemptIndex]);
      const search = searches[roleIndex];
      const status = search.step(iterations);
      if (status === 'ready') {
        routing.routes[role] = splitWhereClearOfAircraft(role, search.path!);
        goToNextRole();
      }
      if (status === 'blocked') startNextAttempt(role);
      return iterations;
    },
  };
  return routing;
}

/** Returns how many metres a crew member at a point must still move to be out of a lane. 0 outside the lane. */
function metresToLeaveLane(lane: TaxiLane, point: PlanPoint): number {
  const metresRight = metresRightOf(lane.aircraft, point);
  const metresTowardsExitSide = lane.exitSide === 'right' ? metresRight : -metresRight;
  const metresToPassWingTip = Math.max(0, lane.halfWidthM - metresTowardsExitSide);
  if (!lane.canExitBehindTail) return metresToPassWingTip;
  const metresToPassTail = Math.max(0, metresAheadOf(lane.aircraft, point) + lane.aircraftLengthM / 2);
  return Math.min(metresToPassWingTip, metresToPassTail); // the crew only needs to pass one of them
}

/**
 * Returns the path with the walking direction at each pose. If the path has only one pose, the direction is `startYaw`.
 */
function faceWalkingDirection(path: readonly GroundPose[], startYaw: number): GroundPose[] {
  const firstYaw = path.length > 1 ? yawTowards(path[0].point, path[1].point) : startYaw;
  return path.map((pose, index) => ({
    ...pose,
    yaw: index === 0 ? firstYaw : yawTowards(path[index - 1].point, pose.point),
  }));
}
