// Planned departures begin at a stand. If the position reports of an aircraft stop during its pushback, this file lets
// the aircraft continue on such a plan from where it is.

import { MathUtils } from 'three';
import { createDepartureMotion, type DepartureMotion } from '../../../aircraft/motion/ground/departure-motion';
import { buildDepartureSegments, type DepartureSegment } from '../../../aircraft/motion/ground/departure-segments';
import type { RouteStation } from '../../../aircraft/motion/ground/planner';
import type { LocatedStation } from '../../../aircraft/motion/ground/taxi-motion';
import { isNumber, KMH_PER_MPS, wrapAngle } from '../../../aircraft/motion/motion-units';
import type { Footprint } from '../../../aircraft/placement/footprints';
import { distance, type PlanPoint, shareAtNearestPoint } from '../../../core/plan';
import { offsetPose } from '../../vehicles/motion';
import { NO_FOOTPRINTS } from '../layout/stand-layout';
import type { KaohsiungDeparturePlan, KaohsiungDepartureRoutes } from '../routes/departure-routes';
import { CLEARANCE_STEP_M } from '../routes/type-planners';
import {
  type GroundState,
  isAtGroundHeight,
  isScenePoint,
  MAX_SPEED_MPS,
  type ObservedGroundEligibility,
  observedGroundLimits,
  observedGroundModels,
  STANDING_KMH,
} from './observed-ground';
import { isMarkedAsEstimate } from './preparation-queue';

/** Limits for the curves on which aircraft join a planned pushback, in metres and radians. */
const pushbackJoinPolicy = Object.freeze({
  maxOffset: 12,
  maxHeadingDifference: Math.PI / 3,
  /**
   * How far ahead a curve may join the pushback path, in metres from the point of the path that is nearest to the
   * aircraft. Tried in this order.
   */
  joinAhead: [12, 24, 36, 48],
  /**
   * Distance of the curve's control points from its ends, as a share of the distance between the ends. Tried in this
   * order.
   */
  handleRatios: [1 / 3, 1 / 2],
  maxChord: 60,
  maxLength: 80,
  maxCurvature: 0.04,
  maxSamples: 4096,
  curveStep: 0.05,
  clearanceStep: CLEARANCE_STEP_M,
});

type DepartureGeometry = Pick<KaohsiungDepartureRoutes, 'locate' | 'clear' | 'serviceClear'>;

type JoinedDeparture = Pick<
  KaohsiungDeparturePlan,
  'model' | 'standRef' | 'gate' | 'positionKind' | 'atcClearance' | 'officialHold'
> & {
  mode: 'departure';
  plan: KaohsiungDeparturePlan;
  sampler: DepartureMotion;
  initialDistance?: number;
  initialSpeed?: number;
  connection?: {
    length: number;
    joinDistance: number;
    offset: number;
    attempts: number;
    policy: typeof pushbackJoinPolicy;
  };
};

/** Minimum distance between the ends of a curve. */
const MIN_CHORD_M = 6;
/** Limits for the distance of a curve's control points from its ends. */
const HANDLE_M = { min: 4, max: 12 };
/**
 * An aircraft that stands beside the pushback path joins it on a curve. At least this much of the path must remain:
 * `besideAircraft` after the path's nearest point to the aircraft, and `afterCurve` after the end of the curve.
 */
const MIN_REMAINING_M = { besideAircraft: 12, afterCurve: 3 };
const TESTED_BEYOND_CURVE_M = 1;
const STOPPING = { brakeMps2: 0.8, marginM: 3 };
const ON_PATH = { offsetM: 1e-6, yaw: 1e-6, distanceM: 1e-5 };
/** Two stations of a route that are nearer to each other than this count as the same point. */
const SAME_POINT_M = 1e-8;
const SPEED_TOLERANCE_MPS = 1e-8;
const STEP_TOLERANCE_M = 1e-6;
/** Where the derivative of a curve is shorter than this, the curve has no clear direction. */
const MIN_DIRECTION = 1e-6;

export const pointOf = ({ position }: Pick<GroundState, 'position'>): PlanPoint => [position[0], position[2]];
const turnBetween = (from: number, to: number): number => Math.abs(wrapAngle(to - from));

const canBePushed = ({ ground, position, yaw, speed }: GroundState): boolean =>
  ground &&
  isScenePoint(position) &&
  isAtGroundHeight(position) &&
  isNumber(yaw) &&
  speed >= 0 &&
  speed <= observedGroundLimits.pushbackMaxSpeedKmh;

/** Whether an aircraft can join this plan in the middle of the planned pushback. */
const canBeJoinedDuringPushback = (plan: KaohsiungDeparturePlan): boolean =>
  observedGroundModels.includes(plan.model) &&
  isMarkedAsEstimate(plan) &&
  plan.segments[0].kind === 'pushback' &&
  plan.segments[1].kind === 'taxi';

/** A point of a route, `distance` metres from its start. `offset` is its distance from the aircraft. */
type PointOnRoute = { distance: number; pose: LocatedStation; offset: number };

/** For each section of a route, from one station to the next, returns the point that is nearest to an aircraft. */
function nearestPointsOfSections(
  route: Pick<DepartureSegment, 'stations'>,
  aircraft: PlanPoint,
  { locate }: DepartureGeometry,
): PointOnRoute[] {
  const { stations } = route;
  const nearestPoints: PointOnRoute[] = [];
  for (let index = 1; index < stations.length; index++) {
    const from = stations[index - 1];
    const to = stations[index];
    if (distance(from.point, to.point) === 0) continue;
    const shareOfSection = shareAtNearestPoint(from.point, to.point, ...aircraft);
    const metresAlongRoute = from.distance + (to.distance - from.distance) * shareOfSection;
    const pose = locate(route, metresAlongRoute);
    nearestPoints.push({ distance: metresAlongRoute, pose, offset: distance(aircraft, pose.point) });
  }
  return nearestPoints;
}

function nearestRoutePoint(
  route: Pick<DepartureSegment, 'stations'>,
  aircraft: PlanPoint,
  geometry: DepartureGeometry,
): PointOnRoute | null {
  let nearest: PointOnRoute | null = null;
  for (const candidate of nearestPointsOfSections(route, aircraft, geometry)) {
    if (!nearest || candidate.offset < nearest.offset) nearest = candidate;
  }
  return nearest;
}

/**
 * Returns the point of a pushback path at which an aircraft stands exactly. Null if the aircraft does not stand on the
 * path, or if the path leads past it twice.
 */
function findAircraftOnPath(
  pushback: DepartureSegment,
  aircraft: GroundState,
  geometry: DepartureGeometry,
): PointOnRoute | null {
  const matches = nearestPointsOfSections(pushback, pointOf(aircraft), geometry).filter(
    ({ distance: metresFromStart, pose, offset }) =>
      metresFromStart > 0 &&
      metresFromStart < pushback.length &&
      offset <= ON_PATH.offsetM &&
      turnBetween(aircraft.yaw, pose.yaw) <= ON_PATH.yaw,
  );
  if (!matches.length) return null;
  // Two matches are normal where two sections meet. Only if they are far apart, the path passes the aircraft twice.
  const firstMatch = matches[0];
  const lastMatch = matches[matches.length - 1];
  const passesAircraftTwice = lastMatch.distance - firstMatch.distance > ON_PATH.distanceM;
  return passesAircraftTwice ? null : firstMatch;
}

/** Whether an aircraft touches nothing on its pushback path between `fromM` and `toM` metres from the start. */
function isPushClear(
  { model, segments: [pushback] }: KaohsiungDeparturePlan,
  { fromM, toM }: { fromM: number; toM: number },
  { locate, clear }: DepartureGeometry,
  occupied: readonly Footprint[],
): boolean {
  const endM = Math.min(pushback.length, toM);
  const isClearAt = (metres: number) => {
    const { point, yaw } = locate(pushback, metres);
    return clear(model, point, yaw, occupied);
  };
  for (let metres = fromM; metres < endM; metres += pushbackJoinPolicy.clearanceStep) {
    if (!isClearAt(metres)) return false;
  }
  return isClearAt(endM);
}

/**
 * Returns the departure of an aircraft that joins a plan `startM` metres along the pushback, at a speed of `speedMps`.
 */
function createDepartureStartingAt(
  plan: KaohsiungDeparturePlan,
  geometry: DepartureGeometry,
  startM: number,
  speedMps: number,
): JoinedDeparture {
  return {
    mode: 'departure',
    model: plan.model,
    standRef: plan.standRef,
    gate: plan.gate,
    positionKind: plan.positionKind,
    atcClearance: plan.atcClearance,
    officialHold: plan.officialHold,
    plan,
    sampler: createDepartureMotion(plan, geometry, { distance: startM, speed: speedMps }),
  };
}

/** Lets an aircraft that stands exactly on a planned pushback path continue on it. */
export function joinPushbackInPlace(
  movement: ObservedGroundEligibility,
  {
    departures,
    standRef,
    occupied = NO_FOOTPRINTS,
  }: {
    departures: DepartureGeometry & { route(model: string, standRef: string): KaohsiungDeparturePlan | null };
    standRef: string;
    occupied?: readonly Footprint[];
  },
): JoinedDeparture | null {
  if (!movement.eligible || movement.mode !== 'departure') return null;
  const { model, sourceState: reported, modelStartState: start = reported } = movement;
  const wasPushed =
    reported.ground && reported.speed > STANDING_KMH && reported.speed <= observedGroundLimits.pushbackMaxSpeedKmh;
  if (!wasPushed || !canBePushed(start)) return null;
  const plan = departures.route(model, standRef);
  if (plan?.model !== model || plan.standRef !== standRef || !canBeJoinedDuringPushback(plan)) return null;

  const joint = findAircraftOnPath(plan.segments[0], start, departures);
  if (!joint) return null;
  const { distance: startM, pose } = joint;
  const speedMps = start.speed / KMH_PER_MPS;
  if (speedMps > pose.limit + SPEED_TOLERANCE_MPS || !departures.clear(model, pointOf(start), pose.yaw, occupied))
    return null;
  const stoppingDistanceM = speedMps ** 2 / (2 * STOPPING.brakeMps2) + STOPPING.marginM;
  if (!isPushClear(plan, { fromM: startM, toM: startM + stoppingDistanceM }, departures, occupied)) return null;
  return {
    ...createDepartureStartingAt(plan, departures, startM, speedMps),
    initialDistance: startM,
    initialSpeed: speedMps,
  };
}

/** The start, the two control points and the end of a cubic Bézier curve. */
type BezierCurve = readonly [PlanPoint, PlanPoint, PlanPoint, PlanPoint];

/** Returns a point of a curve. `t` is 0 at the start and 1 at the end. */
function pointOnCurve([start, afterStart, beforeEnd, end]: BezierCurve, t: number): PlanPoint {
  const s = 1 - t;
  const coordinateOn = (axis: 0 | 1) =>
    s ** 3 * start[axis] + 3 * s * s * t * afterStart[axis] + 3 * s * t * t * beforeEnd[axis] + t ** 3 * end[axis];
  return [coordinateOn(0), coordinateOn(1)];
}

/** Returns the derivative of a curve: a vector in the direction in which the curve leads at `t`. */
function directionOfCurve([start, afterStart, beforeEnd, end]: BezierCurve, t: number): PlanPoint {
  const s = 1 - t;
  const derivativeOn = (axis: 0 | 1) =>
    3 *
    (s * s * (afterStart[axis] - start[axis]) +
      2 * s * t * (beforeEnd[axis] - afterStart[axis]) +
      t * t * (end[axis] - beforeEnd[axis]));
  return [derivativeOn(0), derivativeOn(1)];
}

/**
 * Returns a curve on which an aircraft can reverse to a pose. Null if the curve would be too tight or too long.
 * `handleRatio` is one of the `handleRatios` above.
 */
function buildPushbackConnector(
  state: GroundState,
  target: LocatedStation,
  handleRatio: number,
): RouteStation[] | null {
  const start = pointOf(state);
  const straightDistanceM = distance(start, target.point);
  if (straightDistanceM < MIN_CHORD_M || straightDistanceM > pushbackJoinPolicy.maxChord) return null;
  const controlPointDistanceM = MathUtils.clamp(straightDistanceM * handleRatio, HANDLE_M.min, HANDLE_M.max);
  const behindStart = offsetPose({ point: start, yaw: state.yaw }, -controlPointDistanceM).point;
  const aheadOfTarget = offsetPose(target, controlPointDistanceM).point;
  return stationsOnCurve([start, behindStart, aheadOfTarget, target.point], state.yaw, target.yaw);
}

/**
 * Returns closely spaced poses of an aircraft that reverses along a curve, as stations of a route. Null if the curve is
 * too tight or too long.
 */
function stationsOnCurve(curve: BezierCurve, startYaw: number, endYaw: number): RouteStation[] | null {
  const [start, afterStart, beforeEnd, end] = curve;
  const longestSide = Math.max(distance(start, afterStart), distance(afterStart, beforeEnd), distance(beforeEnd, end));
  // The derivative of a cubic Bézier curve is at most three times as long as the longest side of its control polygon.
  // With this many steps, stations are thus at most `curveStep` apart.
  const maxDerivative = 3 * longestSide;
  const steps = Math.ceil(maxDerivative / pushbackJoinPolicy.curveStep);
  if (steps > pushbackJoinPolicy.maxSamples) return null;

  const limit = MAX_SPEED_MPS.pushback;
  let previous: RouteStation = { point: start, yaw: startYaw, distance: 0, limit };
  const stations = [previous];
  for (let step = 1; step <= steps; step++) {
    const [dx, dz] = directionOfCurve(curve, step / steps);
    if (Math.hypot(dx, dz) < MIN_DIRECTION) return null;
    const yawInReverse = Math.atan2(dz, -dx); // the aircraft faces backwards along the curve
    const point = pointOnCurve(curve, step / steps);
    const station: RouteStation = {
      point,
      yaw: step === steps ? endYaw : yawInReverse,
      distance: previous.distance + distance(previous.point, point),
      limit,
    };
    if (station.distance > pushbackJoinPolicy.maxLength || !canReverseBetween(previous, station)) return null;
    stations.push(station);
    previous = station;
  }
  return stations;
}

/** Whether the curve between two successive stations is gentle enough for an aircraft that reverses. */
function canReverseBetween(from: RouteStation, to: RouteStation): boolean {
  const { curveStep, maxCurvature } = pushbackJoinPolicy;
  const stepM = distance(from.point, to.point);
  const isStepValid = stepM >= SAME_POINT_M && stepM <= curveStep + STEP_TOLERANCE_M;
  const curvature = turnBetween(from.yaw, to.yaw) / stepM;
  return isStepValid && curvature <= maxCurvature;
}

/** Returns a copy of the plan in which `newStart` replaces the first `replacedM` metres of the pushback. */
function replacePushbackStart(
  plan: KaohsiungDeparturePlan,
  newStart: readonly RouteStation[],
  replacedM: number,
  speedLimitWhereTheyMeet: number,
) {
  const [pushback, taxi] = plan.segments;
  const stations = newStart.map((station) => ({ ...station }));
  const lastStation = () => stations[stations.length - 1];
  const appendStations = (nextStations: readonly RouteStation[]) => {
    for (const station of nextStations) {
      const stepM = distance(lastStation().point, station.point);
      const isSamePoint = stepM < SAME_POINT_M;
      if (!isSamePoint) stations.push({ ...station, distance: lastStation().distance + stepM });
    }
  };

  // The new start and the rest of the pushback share the station where they meet. It gets the lower speed limit.
  lastStation().limit = Math.min(MAX_SPEED_MPS.pushback, speedLimitWhereTheyMeet);
  const restOfPushback = pushback.stations.filter(({ distance }) => distance > replacedM + SAME_POINT_M);
  appendStations(restOfPushback);
  const pushLength = lastStation().distance;

  lastStation().limit = taxi.stations[0].limit; // the pushback and the taxi route share this station
  appendStations(taxi.stations.slice(1));
  const length = lastStation().distance;

  const { segments } = buildDepartureSegments({ stations, pushLength, length });
  return segments && { ...plan, segments, stations, pushLength, length };
}

/**
 * Lets an aircraft that stands beside a planned pushback path continue on it. The aircraft first reverses along a short
 * curve that joins the path.
 */
export function joinPushbackByCurve({
  plan,
  state,
  geometry,
  occupied = NO_FOOTPRINTS,
}: {
  plan: KaohsiungDeparturePlan;
  state: GroundState;
  geometry: DepartureGeometry;
  occupied?: readonly Footprint[];
}): JoinedDeparture | null {
  if (!canBeJoinedDuringPushback(plan) || !canBePushed(state)) return null;
  const policy = pushbackJoinPolicy;
  const [pushback] = plan.segments;
  const nearest = nearestRoutePoint(pushback, pointOf(state), geometry);
  if (!nearest || nearest.offset > policy.maxOffset) return null;
  if (nearest.distance >= pushback.length - MIN_REMAINING_M.besideAircraft) return null;
  if (turnBetween(state.yaw, nearest.pose.yaw) > policy.maxHeadingDifference) return null;
  if (!geometry.clear(plan.model, pointOf(state), state.yaw, occupied)) return null;

  const speedMps = state.speed / KMH_PER_MPS;
  const curvesToTry = policy.joinAhead.flatMap((ahead) =>
    policy.handleRatios.map((handleRatio) => ({ ahead, handleRatio })),
  );
  for (const [index, { ahead, handleRatio }] of curvesToTry.entries()) {
    const joinDistance = nearest.distance + ahead;
    if (joinDistance >= pushback.length - MIN_REMAINING_M.afterCurve) continue;
    const target = geometry.locate(pushback, joinDistance);
    const curve = buildPushbackConnector(state, target, handleRatio);
    if (!curve) continue;
    const joinedPlan = replacePushbackStart(plan, curve, joinDistance, target.limit);
    if (!joinedPlan) continue;
    const isTooFast = geometry.locate(joinedPlan.segments[0], 0).limit < speedMps - SPEED_TOLERANCE_MPS;
    if (isTooFast) continue;
    const { distance: curveLength } = curve[curve.length - 1];
    if (!isPushClear(joinedPlan, { fromM: 0, toM: curveLength + TESTED_BEYOND_CURVE_M }, geometry, occupied)) continue;
    return {
      ...createDepartureStartingAt({ ...joinedPlan, initialSpeed: speedMps }, geometry, 0, speedMps),
      connection: { length: curveLength, joinDistance, offset: nearest.offset, attempts: index + 1, policy },
    };
  }
  return null;
}
