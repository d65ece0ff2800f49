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
import { createRoadPose, poseAt, type RoadPose } from './roads/road-pose';
import type { CoachRoadRouter, MatchedRoutePath } from './roads/router';
import {
  type DueBus,
  estimateCoachDistancesAlongRoute,
  estimateDistanceAfter,
  findLikeliestPosition,
  findNextStop,
  MAX_BAY_OFFSET_M,
} from './route-position';

/** A part of a bus route, laid on the scene's roads. */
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
  drawnAheadM: number;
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
   * Distance along the path at which the coach was last reported standing, or `NEVER_HALTED`. Undefined for a coach
   * that has just appeared.
   */
  distanceOfLastHalt: number | undefined;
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
const MAX_AIRPORT_STOP_DISTANCE_M = 1000;
const OTHER_SUBROUTE_COST_M = 15;
/**
 * Maximum difference between the drawn and the reported position that a coach corrects by driving. A larger difference
 * means that the coach was placed wrongly, because its route uses the same road twice.
 */
const MAX_CORRECTION_BY_DRIVING_M = 600;
const MAX_SPEED_MPS = 60 / 3.6;
/**
 * Reports come late when a coach departs from a stop. A coach that lags more than `minLagM` behind its estimated
 * position therefore drives at least at `minSpeed`, in m/s.
 */
const CATCH_UP = { minLagM: 30, minSpeed: 50 / 3.6 };
const STANDING_MPS = 0.1;
/** The `distanceOfLastHalt` of a coach that has been driving in all its reports. */
const NEVER_HALTED = -Infinity;
/**
 * If a coach would have to drive more slowly than this to reach its stop at the due time, the due time belongs to a
 * later coach.
 */
const MIN_CRUISE_MPS = 1;
/** Smaller corrections of a drawn position are made gradually. With a larger one, the coach jumps. */
const MAX_GRADUAL_CORRECTION_M = 50;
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

/** Whether a path belongs to a vehicle's route, or to another variant of that route. */
function canBeRouteOf({ direction, route_uid, subroute_uid }: BusVehicle, path: CoachPath): boolean {
  if (path.direction !== direction) return false;
  const isSameVariant = subroute_uid !== '' && path.subroute_uid === subroute_uid;
  const isSameRoute = route_uid !== '' && path.route_uid === route_uid;
  return isSameVariant || isSameRoute;
}

/** A reported vehicle with its position in the scene, and the direction in which it faces. */
type LocatedVehicle = BusVehicle & { point: PlanPoint; facing: PlanPoint | undefined };
/** `distance` is measured along the path from its start. */
type RoutePosition = { path: CoachPath; distance: number };

/** Returns the most likely position of a vehicle on its route. Undefined if no path of the route is near. */
function findPositionOnRoute(
  vehicle: LocatedVehicle,
  dueBuses: readonly DueBus[],
  paths: readonly CoachPath[],
  previous: PreparedCoach | undefined,
): RoutePosition | undefined {
  const { point, facing, subroute_uid, observed_at } = vehicle;
  function estimateDistancesAlong(path: CoachPath): number[] {
    const sinceLastReportS = previous ? observed_at - previous.observed_at : Infinity;
    if (previous?.path?.key === path.key && !isUnusableAge(sinceLastReportS))
      return [estimateDistanceAfter(previous.offset, sinceLastReportS)];
    return estimateCoachDistancesAlongRoute(path.points, dueBuses, observed_at);
  }
  let likeliest: RoutePosition | undefined;
  let lowestCost = Infinity;
  for (const path of paths) {
    if (!canBeRouteOf(vehicle, path)) continue;
    const position = findLikeliestPosition(path.points, point, facing, estimateDistancesAlong(path));
    const cost = position.cost + (path.subroute_uid === subroute_uid ? 0 : OTHER_SUBROUTE_COST_M);
    if (cost >= lowestCost) continue;
    likeliest = { path, distance: position.distance };
    lowestCost = cost;
  }
  return likeliest;
}

/** How a coach continues after its report. */
type Drive = Pick<PreparedCoach, 'path' | 'offset' | 'stopDistance' | 'cruiseSpeed' | 'distanceOfLastHalt'>;
/** For a coach that is not on its route. */
const NO_DRIVE: Drive = {
  path: undefined,
  offset: 0,
  stopDistance: 0,
  cruiseSpeed: 0,
  distanceOfLastHalt: undefined,
};

/**
 * Plans how a coach continues from its reported `position`. `previous` is the same coach at its previous report, or
 * undefined if it was not on this path at that time.
 */
function planDrive(
  vehicle: BusVehicle,
  { path, distance }: RoutePosition,
  dueBuses: readonly DueBus[],
  previous: PreparedCoach | undefined,
): Drive {
  const distanceOfLastHalt = findDistanceOfLastHalt(vehicle, distance, previous);
  const nextStop = findNextStop(path.points, distance, dueBuses, distanceOfLastHalt);
  return {
    path,
    offset: distance,
    stopDistance: Math.min(path.length, nextStop.distance),
    cruiseSpeed: estimateCruiseSpeed(vehicle, nextStop.distance - distance, nextStop.dueAt - vehicle.observed_at),
    distanceOfLastHalt,
  };
}

function findDistanceOfLastHalt(
  vehicle: BusVehicle,
  reportedDistance: number,
  previous: PreparedCoach | undefined,
): number | undefined {
  const isStanding = reportedSpeed(vehicle) === 0;
  if (isStanding) return reportedDistance;
  const hasJustAppeared = previous === undefined;
  return hasJustAppeared ? undefined : (previous.distanceOfLastHalt ?? NEVER_HALTED);
}

/**
 * Matches a vehicle's report to the roads. Returns undefined if the vehicle is outside the scene. `previous` is the
 * same coach as created from its last report. If possible, it drives on to the new position instead of jumping there.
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
    isOnPreviousPath &&
    canDriveToReportedPosition(position.distance - previous.offset, vehicle.observed_at - previous.observed_at);
  const previousOnPath = isOnPreviousPath ? previous : undefined;
  const drive = position ? planDrive(vehicle, position, dueBuses, previousOnPath) : NO_DRIVE;
  return {
    ...addMissingTexts(vehicle, dueBuses),
    ...drive,
    point,
    roadPosition,
    motionGeneration: roads.routesVersion,
    motion: canKeepMotion ? previous.motion : undefined,
    queuedBehind: previous?.queuedBehind,
    speedLimit: canKeepMotion ? previous.speedLimit : undefined,
    pose: Object.assign(new Vector3(), { yaw: 0, pitch: 0, state: 'parked' as const, age: 0, drawnAheadM: 0 }),
    poseAhead: createRoadPose(),
  };
}

/**
 * Whether the drawn coach can drive on to the newly reported position, `aheadM` after the previous one, instead of
 * jumping there. After `MAX_EXTRAPOLATION_S` without a report it must jump: the drawn coach has braked meanwhile, and
 * the real one may be far ahead.
 */
function canDriveToReportedPosition(aheadM: number, sinceLastReportS: number): boolean {
  const maxAheadM = Math.max(MAX_CORRECTION_BY_DRIVING_M, MAX_SPEED_MPS * sinceLastReportS);
  const isNear = aheadM > -MAX_CORRECTION_BY_DRIVING_M && aheadM < maxAheadM;
  return isNear && sinceLastReportS < MAX_EXTRAPOLATION_S;
}

/**
 * Returns the nearest of the airport's bus stops. Undefined if all are more than 1 km away: no coach is shown there.
 */
export function findNearestAirportStop(airportStops: Polyline, x: number, z: number): PlanPoint | undefined {
  let nearest: PlanPoint | undefined;
  let min = MAX_AIRPORT_STOP_DISTANCE_M ** 2;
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
export function estimateDistance(coach: PreparedCoach, time: number): number {
  const { offset: reportedDistance, observed_at, cruiseSpeed, stopDistance } = coach;
  const drivingS = MathUtils.clamp(time - observed_at, 0, MAX_EXTRAPOLATION_S);
  return Math.min(stopDistance, reportedDistance + cruiseSpeed * drivingS);
}

type MotionTarget = GuidedMotionTarget & { speed: number };
const reusedTarget: MotionTarget = { distance: 0, speed: 0, now: 0 };
const reusedRoadPose = createRoadPose();

/** Returns the path on which a coach is drawn, and its distance there. */
export const drawnPositionOnPath = ({ motion, pose }: PreparedCoach) =>
  motion && { pathKey: motion.key, distance: motion.distance + pose.drawnAheadM };

/**
 * Keeps a coach at its drawn position after its motion was corrected by some metres. The difference then shrinks
 * gradually, so that the coach neither jumps nor reverses. After a large correction, the coach jumps.
 */
export function keepDrawnPosition(
  { motion, pose }: PreparedCoach,
  previousPosition: ReturnType<typeof drawnPositionOnPath>,
): void {
  const isOnSamePath = motion && previousPosition?.pathKey === motion.key;
  const aheadM = isOnSamePath ? previousPosition.distance - motion.distance : 0;
  pose.drawnAheadM = Math.abs(aheadM) < MAX_GRADUAL_CORRECTION_M ? aheadM : 0;
}

/** Discards a coach's motion. The next step starts again from its last report. */
export function resetMotion(coach: PreparedCoach): void {
  coach.motion = coach.speedLimit = undefined;
}

function easeDrawnPositionToMotion(pose: CoachPose, speed: number, dt: number): void {
  const maxCorrectionMps = guidedMotionProfiles.bus.correctionSpeed;
  const maxSlowdownMps = Math.min(maxCorrectionMps, speed); // so that the coach never reverses
  pose.drawnAheadM -= MathUtils.clamp(pose.drawnAheadM, -maxCorrectionMps * dt, maxSlowdownMps * dt);
}

/**
 * Moves a coach along its path by `dt` seconds. A coach whose `motion` is undefined is placed where it should be
 * according to its last report.
 */
function moveAlongPath(coach: PreparedCoach, path: CoachPath, now: number, dt: number): void {
  const { pose } = coach;
  coach.motion = stepWithRunningStart(coach.motion, findTarget(coach, path, now), dt, guidedMotionProfiles.bus);
  if (dt > 0 && pose.drawnAheadM !== 0) easeDrawnPositionToMotion(pose, coach.motion.speed, dt);
}

/**
 * Returns where a coach should be according to its last report, and its maximum speed on the way to that position. All
 * calls return the same object.
 */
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
  const isReportOld = pose.age >= MAX_EXTRAPOLATION_S;
  if (isReportOld) return 'waiting';
  if (!path || !motion) return 'parked';
  const isAtPathEnd = motion.distance <= 0 || motion.distance >= path.length;
  if (isAtPathEnd) return 'waiting';
  if (motion.correcting) return 'correcting';
  const wasReportedStanding = cruiseSpeed === 0;
  if (wasReportedStanding) return 'standing';
  const isAtStopOrInQueue = motion.speed < STANDING_MPS;
  if (isAtStopOrInQueue) return 'waiting';
  const towardsX = airportStop[0] - road.x;
  const towardsZ = airportStop[1] - road.z;
  const cosine = (road.dx * towardsX + road.dz * towardsZ) / Math.sqrt(towardsX ** 2 + towardsZ ** 2);
  if (cosine > MIN_TOWARDS_COSINE) return 'arriving';
  return cosine < -MIN_TOWARDS_COSINE ? 'leaving' : 'driving';
}

/** Whether a coach's last report is recent, and from within 1 km of one of the airport's stops. */
function hasRecentReportNearAirport(
  { observed_at, point }: PreparedCoach,
  airportStops: Polyline,
  now: number,
): boolean {
  const age = now - observed_at;
  return (
    !Number.isNaN(age) && !isUnusableAge(age) && findNearestAirportStop(airportStops, point[0], point[1]) !== undefined
  );
}

/**
 * Moves a coach by `dt` seconds. Returns its new pose, or undefined while the coach is not visible. The pose is
 * `coach.pose`, which the next call changes.
 */
export function advanceCoach(
  coach: PreparedCoach,
  airportStops: Polyline,
  now: number,
  dt: number,
): CoachPose | undefined {
  if (!hasRecentReportNearAirport(coach, airportStops, now)) {
    resetMotion(coach);
    return undefined;
  }
  if (coach.path) moveAlongPath(coach, coach.path, now, dt);
  return updateCoachPose(coach, airportStops, now);
}

/**
 * Returns a coach's present pose without moving the coach on. Only a coach that is not on its path yet, or whose last
 * report is too old, is first placed or reset by `advanceCoach`.
 */
export function coachPoseAt(coach: PreparedCoach, airportStops: Polyline, now: number): CoachPose | undefined {
  const mustBePlacedOnPath = coach.path !== undefined && coach.motion?.key !== coach.path.key;
  const mustBeReset = !hasRecentReportNearAirport(coach, airportStops, now);
  if (mustBePlacedOnPath || mustBeReset) return advanceCoach(coach, airportStops, now, 0);
  return updateCoachPose(coach, airportStops, now);
}

/**
 * Updates a coach's pose from its position on its path, or on the nearest road if it has no path. Returns undefined if
 * none of the airport's stops is within 1 km.
 */
export function updateCoachPose(coach: PreparedCoach, airportStops: Polyline, now: number): CoachPose | undefined {
  const { path, motion, pose, poseAhead } = coach;
  let roadPose = coach.roadPosition;
  if (path && motion) {
    roadPose = poseAt(path.points, path.elevations, motion.distance + pose.drawnAheadM, reusedRoadPose);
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
