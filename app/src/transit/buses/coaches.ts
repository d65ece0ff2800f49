import { MathUtils, Vector3 } from 'three';
import type { GeoPoint } from '../../core/geo-frame';
import type { PlanPoint, Polyline } from '../../core/plan';
import {
  type GuidedMotionState,
  type GuidedMotionTarget,
  guidedMotionProfiles,
  maxApproachSpeed,
  stepWithRunningStart,
} from '../kit/guided-motion';
import { isUnusableAge } from './arrivals';
import type { BusArrivalReport, BusVehicle, RouteIdentity } from './network';
import {
  type DueBus,
  estimateDistanceAfter,
  findLikeliestPassage,
  findNextStop,
  MAX_BAY_OFFSET_M,
  possibleDistancesFromDueTimes,
} from './passages';
import { createRoadPose, poseAt, type RoadPose } from './roads/road-pose';
import type { CoachRoadRouter, MatchedRoutePath } from './roads/router';

export type CoachPath = MatchedRoutePath<RouteIdentity> & { key: string; length: number };

export const COACH_STATES = {
  waiting: '位置推估停等 · 等候更新',
  correcting: '位置推估 · 漸進校正',
  arriving: '進站 · 路線模擬',
  leaving: '離站 · 路線模擬',
  driving: '行駛 · 路線模擬',
  standing: '停留回報',
  parked: 'GPS 對齊道路 · 無路線',
} as const;

/** Pose with which a coach is drawn. */
export type CoachPose = Vector3 & {
  yaw: number;
  pitch: number;
  state: keyof typeof COACH_STATES;
  /** Age of the coach's report, seconds. */
  age: number;
  /** How far ahead of `motion` the coach is drawn, metres. Shrinks to 0, so that a correction is not seen as a jump. */
  visualOffsetM: number;
};

/** A vehicle's report, matched to the scene's roads. */
export type PreparedCoach = BusVehicle & {
  point: PlanPoint;
  path: CoachPath | undefined;
  /** Distance of the reported position along the path. */
  offset: number;
  /** Distance along the path at which the coach waits for its next report: its next stop, or the end of the path. */
  stopDistance: number;
  /** Speed at which the coach continues after its report, m/s. */
  cruiseSpeed: number;
  /**
   * Distance along the path at which the coach was last reported standing, or `NEVER_STANDING`. Undefined for a new
   * coach.
   */
  lastStandingDistance: number | undefined;
  /** Pose on the nearest road, for a coach without a path. */
  roadPosition: RoadPose | undefined;
  /** Version of the routes to which the coach was matched. After a change of the routes, it must be matched again. */
  motionGeneration: number;
  motion: GuidedMotionState | undefined;
  /** Id of the coach ahead in the queue. */
  queuedBehind: string | undefined;
  /** Speed that keeps the distance to the coach ahead, m/s. */
  speedLimit: number | undefined;
  pose: CoachPose;
  /**
   * Pose `LOOKAHEAD_M` farther along the path. Lets coaches on another road notice that this one is about to enter it.
   */
  poseAhead: RoadPose;
};

export type CoachRoads = {
  router: CoachRoadRouter;
  paths: readonly CoachPath[];
  /** Version of the routes. Increases whenever they change. */
  routesVersion: number;
  project(place: GeoPoint): PlanPoint | null;
};

export const LOOKAHEAD_M = 12;
/** How long a coach continues after its last report before it brakes. */
export const MAX_EXTRAPOLATION_S = 180;
const MAX_ANCHOR_DISTANCE_M = 1000;
const OTHER_SUBROUTE_COST_M = 15;
/**
 * Maximum difference between the drawn and the reported position that a coach corrects by driving. A larger difference
 * means that the coach was placed wrongly, because its route uses the same road twice.
 */
const MAX_DRIVEN_CORRECTION_M = 600;
const MAX_SPEED_MPS = 60 / 3.6;
/**
 * Reports come late when a coach departs from a stop. A coach that lags more than `minLagM` behind its estimated
 * position therefore drives at least at `minSpeed`, in m/s.
 */
const CATCH_UP = { minLagM: 30, minSpeed: 50 / 3.6 };
const STANDING_MPS = 0.1;
/** The `lastStandingDistance` of a coach that has been driving in all its reports. */
const NEVER_STANDING = -Infinity;
/**
 * If a coach would have to drive more slowly than this to reach its stop at the due time, the due time belongs to a
 * later coach.
 */
const MIN_CRUISE_MPS = 1;
/** Maximum correction of a drawn position that is made smoothly. After a larger one, the coach jumps. */
const MAX_VISUAL_OFFSET_M = 50;
const PLAUSIBLE_KMH = { above: 1, below: 110 };
const HEADING_PROBE_DEG = 0.0001;
const MIN_TOWARDS_COSINE = 0.35; // the direction of travel is less than 70° off the direction to the stop
const ABOVE_ROAD_M = 0.025;

/** Fills in texts that a vehicle's report lacks, if all arrival reports for its route agree on them. */
function addMissingTexts(vehicle: BusVehicle, reports: readonly BusArrivalReport[]): BusVehicle {
  const fields = ['operator', 'origin', 'destination'] as const;
  const [first, ...others] = reports;
  const areAllEqual = others.every((other) => fields.every((field) => other[field] === first[field]));
  if (!first || !areAllEqual) return vehicle;
  return { ...vehicle, ...Object.fromEntries(fields.map((field) => [field, vehicle[field] || first[field]])) };
}

function headingVector(
  { heading, latitude, longitude }: BusVehicle,
  point: PlanPoint,
  { project }: CoachRoads,
): PlanPoint | undefined {
  if (!(heading >= 0 && heading < 360)) return undefined;
  const headingRad = MathUtils.degToRad(heading);
  const ahead = project({
    latitude: latitude + Math.cos(headingRad) * HEADING_PROBE_DEG,
    longitude: longitude + (Math.sin(headingRad) * HEADING_PROBE_DEG) / Math.cos(MathUtils.degToRad(latitude)),
  });
  return ahead ? [ahead[0] - point[0], ahead[1] - point[1]] : undefined;
}

/** Whether an arrival report is about a vehicle's route and direction. Compares the variants of the route if it can. */
function isOnSameRoute(report: BusArrivalReport, vehicle: BusVehicle): boolean {
  const id = vehicle.subroute_uid ? 'subroute_uid' : 'route_uid';
  return report.direction === vehicle.direction && report[id] === vehicle[id];
}

/** Whether a piece belongs to a vehicle's route, or to another variant of that route. */
function canBeRouteOf({ direction, route_uid, subroute_uid }: BusVehicle, piece: CoachPath): boolean {
  if (piece.direction !== direction) return false;
  const isSameVariant = subroute_uid !== '' && piece.subroute_uid === subroute_uid;
  const isSameRoute = route_uid !== '' && piece.route_uid === route_uid;
  return isSameVariant || isSameRoute;
}

/** A reported vehicle with its position in the scene, and the direction in which it faces. */
type LocatedVehicle = BusVehicle & { point: PlanPoint; facing: PlanPoint | undefined };
/** `offset` is a distance along `path`. */
type RoutePosition = { path: CoachPath; offset: number };

/** Returns the most likely position of a vehicle on its route. Undefined if no piece of the route is near. */
function findPositionOnRoute(
  vehicle: LocatedVehicle,
  dueBuses: readonly DueBus[],
  pieces: readonly CoachPath[],
  previous: PreparedCoach | undefined,
): RoutePosition | undefined {
  const { point, facing, subroute_uid, observed_at } = vehicle;
  function expectedDistances(path: CoachPath): number[] {
    const sinceLastReportS = previous ? observed_at - previous.observed_at : Infinity;
    if (previous?.path?.key === path.key && !isUnusableAge(sinceLastReportS))
      return [estimateDistanceAfter(previous.offset, sinceLastReportS)];
    return possibleDistancesFromDueTimes(path.points, dueBuses, observed_at);
  }
  let best: RoutePosition | undefined;
  let lowestCost = Infinity;
  for (const path of pieces) {
    if (!canBeRouteOf(vehicle, path)) continue;
    const passage = findLikeliestPassage(path.points, point, facing, expectedDistances(path));
    const cost = passage.cost + (path.subroute_uid === subroute_uid ? 0 : OTHER_SUBROUTE_COST_M);
    if (cost >= lowestCost) continue;
    best = { path, offset: passage.along };
    lowestCost = cost;
  }
  return best;
}

/** How a coach continues after its report. */
type Drive = Pick<PreparedCoach, 'path' | 'offset' | 'stopDistance' | 'cruiseSpeed' | 'lastStandingDistance'>;
/** For a coach that is not on its route. */
const NO_DRIVE: Drive = {
  path: undefined,
  offset: 0,
  stopDistance: 0,
  cruiseSpeed: 0,
  lastStandingDistance: undefined,
};

/**
 * Plans how a coach continues from its reported position. `previous` is its record on the same path, or undefined for a
 * new coach.
 */
function planDrive(
  vehicle: BusVehicle,
  { path, offset }: RoutePosition,
  dueBuses: readonly DueBus[],
  previous: PreparedCoach | undefined,
): Drive {
  let lastStandingDistance: number | undefined;
  if (reportedSpeed(vehicle) === 0) lastStandingDistance = offset;
  else if (previous) lastStandingDistance = previous.lastStandingDistance ?? NEVER_STANDING;
  const nextStop = findNextStop(path.points, offset, dueBuses, lastStandingDistance);
  return {
    path,
    offset,
    stopDistance: Math.min(path.length, nextStop.along),
    cruiseSpeed: estimateCruiseSpeed(vehicle, nextStop.along - offset, nextStop.dueAt - vehicle.observed_at),
    lastStandingDistance,
  };
}

/**
 * Matches a vehicle's report to the roads. Returns undefined if the vehicle is outside the scene. With its `previous`
 * record, a coach keeps driving and corrects its position gradually.
 */
export function prepareCoachVehicle(
  vehicle: BusVehicle,
  services: readonly DueBus[],
  roads: CoachRoads,
  previous?: PreparedCoach,
): PreparedCoach | undefined {
  const point = roads.project(vehicle);
  if (!point) return undefined;
  const dueBuses = services.filter((report) => isOnSameRoute(report, vehicle));
  const facing = headingVector(vehicle, point, roads);
  const position = findPositionOnRoute({ ...vehicle, point, facing }, dueBuses, roads.paths, previous);
  const roadPosition = position ? undefined : roads.router.place(point, facing);
  const isOnPreviousPath = position !== undefined && previous?.path?.key === position.path.key;
  const canKeepMotion =
    isOnPreviousPath && canDriveToReport(position.offset - previous.offset, vehicle.observed_at - previous.observed_at);
  const recordOnPath = isOnPreviousPath ? previous : undefined;
  const drive = position ? planDrive(vehicle, position, dueBuses, recordOnPath) : NO_DRIVE;
  return {
    ...addMissingTexts(vehicle, dueBuses),
    ...drive,
    point,
    roadPosition,
    motionGeneration: roads.routesVersion,
    motion: canKeepMotion ? previous.motion : undefined,
    queuedBehind: previous?.queuedBehind,
    speedLimit: canKeepMotion ? previous.speedLimit : undefined,
    pose: Object.assign(new Vector3(), { yaw: 0, pitch: 0, state: 'parked' as const, age: 0, visualOffsetM: 0 }),
    poseAhead: createRoadPose(),
  };
}

/**
 * Whether a coach can drive from its drawn position to the newly reported one. After more than `MAX_EXTRAPOLATION_S`
 * without a report it cannot, because it has stopped and would never catch up.
 */
const canDriveToReport = (distanceM: number, sinceLastReportS: number): boolean =>
  sinceLastReportS < MAX_EXTRAPOLATION_S &&
  distanceM > -MAX_DRIVEN_CORRECTION_M &&
  distanceM < Math.max(MAX_DRIVEN_CORRECTION_M, MAX_SPEED_MPS * sinceLastReportS);

/** Returns the nearest of the points around which coaches are shown. Undefined if all are more than 1 km away. */
export function findNearestAirportStop(airportStops: Polyline, x: number, z: number): PlanPoint | undefined {
  let nearest: PlanPoint | undefined;
  let min = MAX_ANCHOR_DISTANCE_M ** 2;
  for (let i = 0; i < airportStops.length; i++) {
    const squared = (airportStops[i][0] - x) ** 2 + (airportStops[i][1] - z) ** 2;
    if (squared > min) continue;
    min = squared;
    nearest = airportStops[i];
  }
  return nearest;
}

const reportedSpeed = ({ speed_kmh }: BusVehicle): number =>
  speed_kmh > PLAUSIBLE_KMH.above && speed_kmh < PLAUSIBLE_KMH.below ? speed_kmh / 3.6 : 0;

/**
 * Returns the reported speed, or a lower one if the coach would reach its next stop before it is due there. Only the
 * due time reflects traffic lights and queues on the way. The coach's bay may lie beyond the stop's position, which
 * makes the way longer.
 */
function estimateCruiseSpeed(vehicle: BusVehicle, toStopM: number, dueInS: number): number {
  const speed = reportedSpeed(vehicle);
  const toFarthestBayM = toStopM + MAX_BAY_OFFSET_M;
  const speedToArriveWhenDue = toFarthestBayM / dueInS;
  const isDueTimePlausible = speedToArriveWhenDue > MIN_CRUISE_MPS;
  return isDueTimePlausible ? Math.min(speed, speedToArriveWhenDue) : speed;
}

/** Returns how far along its path a coach should be at `time` according to its last report. */
export const estimateDistance = (coach: PreparedCoach, time: number): number =>
  Math.min(
    coach.stopDistance,
    coach.offset + coach.cruiseSpeed * MathUtils.clamp(time - coach.observed_at, 0, MAX_EXTRAPOLATION_S),
  );

type MotionTarget = GuidedMotionTarget & { speed: number };
const reusedTarget: MotionTarget = { distance: 0, speed: 0, now: 0 };
const pathPose = createRoadPose();

/** Returns the path on which a coach is drawn, and its distance there. */
export const drawnPositionOnPath = ({ motion, pose }: PreparedCoach) =>
  motion && { pathKey: motion.key, distance: motion.distance + pose.visualOffsetM };

/**
 * Keeps a coach at its drawn position after its motion was corrected by some metres. The difference then shrinks
 * gradually, so that the coach neither jumps nor reverses. After a large correction, the coach jumps.
 */
export function keepDrawnPosition(
  { motion, pose }: PreparedCoach,
  previousPosition: ReturnType<typeof drawnPositionOnPath>,
): void {
  const isOnSamePath = motion && previousPosition?.pathKey === motion.key;
  const offsetM = isOnSamePath ? previousPosition.distance - motion.distance : 0;
  pose.visualOffsetM = Math.abs(offsetM) < MAX_VISUAL_OFFSET_M ? offsetM : 0;
}

/** Discards a coach's motion. The next step starts again from its last report. */
export function resetMotion(coach: PreparedCoach): void {
  coach.motion = coach.speedLimit = undefined;
}

function reduceVisualOffset(pose: CoachPose, speed: number, dt: number): void {
  const maxCatchUpMps = guidedMotionProfiles.bus.correctionSpeed;
  const maxFallBackMps = Math.min(maxCatchUpMps, speed); // so that the coach never reverses
  pose.visualOffsetM -= MathUtils.clamp(pose.visualOffsetM, -maxCatchUpMps * dt, maxFallBackMps * dt);
}

/** Moves a coach along its path by `dt` seconds. With 0, a coach without motion is placed by its last report. */
function moveAlongPath(coach: PreparedCoach, path: CoachPath, now: number, dt: number): void {
  const { pose } = coach;
  coach.motion = stepWithRunningStart(coach.motion, findTarget(coach, path, now), dt, guidedMotionProfiles.bus);
  if (dt > 0 && pose.visualOffsetM !== 0) reduceVisualOffset(pose, coach.motion.speed, dt);
}

/** Returns where a coach should be by its last report, and how fast it may drive there. The record is reused. */
function findTarget(coach: PreparedCoach, path: CoachPath, now: number): MotionTarget {
  const target = reusedTarget;
  const { motion, stopDistance, cruiseSpeed, speedLimit = Infinity, observed_at } = coach;
  const expectedDistance = estimateDistance(coach, now);
  const currentDistance = motion?.distance ?? expectedDistance;
  const isLate = expectedDistance - currentDistance > CATCH_UP.minLagM;
  const wasReportedStanding = cruiseSpeed === 0;
  const nextStopDistance = wasReportedStanding ? expectedDistance : stopDistance;
  const maxSpeedBeforeStop = maxApproachSpeed(nextStopDistance - currentDistance, guidedMotionProfiles.bus);
  target.distance = expectedDistance;
  target.speed = isLate ? Math.max(cruiseSpeed, CATCH_UP.minSpeed) : cruiseSpeed;
  target.speedLimit = Math.min(speedLimit, maxSpeedBeforeStop);
  target.active = now - observed_at < MAX_EXTRAPOLATION_S;
  target.key = path.key;
  target.now = now;
  target.end = path.length;
  return target;
}

function describeState(
  { path, motion, pose, cruiseSpeed }: PreparedCoach,
  road: RoadPose,
  airportStop: PlanPoint,
): CoachPose['state'] {
  if (pose.age >= MAX_EXTRAPOLATION_S) return 'waiting';
  if (!path || !motion) return 'parked';
  if (motion.distance <= 0 || motion.distance >= path.length) return 'waiting';
  if (motion.correcting) return 'correcting';
  if (cruiseSpeed === 0) return 'standing';
  if (motion.speed < STANDING_MPS) return 'waiting'; // at its stop, or in a queue
  const towardsX = airportStop[0] - road.x;
  const towardsZ = airportStop[1] - road.z;
  const cosine = (road.dx * towardsX + road.dz * towardsZ) / Math.sqrt(towardsX ** 2 + towardsZ ** 2);
  if (cosine > MIN_TOWARDS_COSINE) return 'arriving';
  return cosine < -MIN_TOWARDS_COSINE ? 'leaving' : 'driving';
}

/** Whether a coach's last report is recent, and from a place where coaches are shown. */
function hasUsableReport({ observed_at, point }: PreparedCoach, airportStops: Polyline, now: number): boolean {
  const age = now - observed_at;
  return (
    !Number.isNaN(age) && !isUnusableAge(age) && findNearestAirportStop(airportStops, point[0], point[1]) !== undefined
  );
}

/**
 * Moves a coach by `dt` seconds. Returns its new pose, which is the coach's own record, or undefined while the coach is
 * not visible.
 */
export function advanceCoach(
  coach: PreparedCoach,
  airportStops: Polyline,
  now: number,
  dt: number,
): CoachPose | undefined {
  if (!hasUsableReport(coach, airportStops, now)) {
    resetMotion(coach);
    return undefined;
  }
  if (coach.path) moveAlongPath(coach, coach.path, now, dt);
  return updateCoachPose(coach, airportStops, now);
}

/**
 * Returns a coach's present pose without moving it. `advanceCoach` first places a coach that has no motion on its path
 * yet, and resets one whose report is too old.
 */
export function coachPoseAt(coach: PreparedCoach, airportStops: Polyline, now: number): CoachPose | undefined {
  const isPlaced = coach.path === undefined || coach.motion?.key === coach.path.key;
  const canStay = isPlaced && hasUsableReport(coach, airportStops, now);
  return canStay ? updateCoachPose(coach, airportStops, now) : advanceCoach(coach, airportStops, now, 0);
}

/**
 * Writes a coach's pose from its position on its path, or on the nearest road. Returns undefined if no anchor is near.
 * The pavement under a path is not checked, because paths lie on roads everywhere.
 */
export function updateCoachPose(coach: PreparedCoach, airportStops: Polyline, now: number): CoachPose | undefined {
  const { path, motion, pose, poseAhead } = coach;
  let roadPose = coach.roadPosition;
  if (path && motion) {
    roadPose = poseAt(path.points, path.elevations, motion.distance + pose.visualOffsetM, pathPose);
    poseAt(path.points, path.elevations, motion.distance + LOOKAHEAD_M, poseAhead);
  }
  const airportStop = roadPose && findNearestAirportStop(airportStops, roadPose.x, roadPose.z);
  if (!roadPose || !airportStop) return undefined;
  pose.set(roadPose.x, roadPose.y + ABOVE_ROAD_M, roadPose.z);
  pose.yaw = Math.atan2(roadPose.dx, roadPose.dz);
  pose.pitch = -Math.atan(roadPose.slope);
  pose.age = now - coach.observed_at;
  pose.state = describeState(coach, roadPose, airportStop);
  return pose;
}
