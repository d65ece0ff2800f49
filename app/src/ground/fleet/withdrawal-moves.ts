import type { Object3D } from 'three';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { turnTowards, wrapAngle } from '../../aircraft/motion/motion-units';
import { distance, type PlanPoint } from '../../core/plan';
import {
  type AircraftExtent,
  type AircraftReference,
  aircraftPoseOf,
  distanceToAircraft,
} from '../routing/aircraft-clearance';
import { createEscapeSearch, ESCAPE_DISTANCE_M } from '../routing/escape-search';
import { createExitSearch } from '../routing/exit-search';
import type { AircraftPaths } from '../routing/known-ways';
import type { Clock, PathSearch, SearchStatus } from '../routing/search';
import { createWayOutSearch } from '../routing/way-out-search';
import { canDriveClearOfAircraft, createRouteWalker } from '../routing/way-through';
import { moveBaggageTrain, serviceClearance } from '../vehicles/baggage-train';
import { createTestWhileTrainStraightens } from '../vehicles/bent-train';
import { animateCrewFigure } from '../vehicles/crew-figure';
import type { ServiceVehicleKind } from '../vehicles/kinds';
import type { MaterialFade } from '../vehicles/material-fade';
import {
  applyGroundPose,
  type CrewMotion,
  copyGroundPose,
  createGroundPose,
  groundPoseOf,
  lerpGroundPose,
  offsetPose,
  WALK,
  yawTowards,
} from '../vehicles/motion';
import { canStraightenInReverse, createPathHandling, recordTrack, type WithdrawalProgress } from './ways-out';

/** A vehicle or person that is leaving an aircraft. All times are in seconds since it began to leave. */
export type WithdrawalRecord = WithdrawalProgress & {
  source: Object3D;
  /** The model that moves: `source` or a copy of it. */
  object: Object3D;
  fade: MaterialFade;
  reference: AircraftReference;
  profile: AircraftExtent;
  reuseSource: boolean;
  onComplete?(): void;
  person: boolean;
  kind: ServiceVehicleKind;
  extent: number;
  /** The point to which a person without a route walks. */
  target: PlanPoint;
  /** The gear of a vehicle without a route: 1 forwards, −1 in reverse. */
  direction: number;
  yaw: number;
  speed: number;
  travel: number;
  fadeTime: number;
  motion: CrewMotion;
  opacity: number;
  blockedTime: number;
  retryAt: number;
  route: readonly GroundPose[] | null;
  routeIndex: number;
  routeComplete: boolean;
  search: PathSearch | null;
  routingStatus?: SearchStatus;
  routingExpanded?: number;
  /**
   * Versions of the obstacles nearby: `searchVersion` from the start of the current search, `failedVersion` from the
   * start of the last failed one. While the version is the same, no obstacle has moved.
   */
  searchVersion?: string;
  failedVersion?: string;
};

export type WithdrawalRules = {
  /**
   * Whether a vehicle or person can be at a pose. With `strict`, which searches use, the margins are wider, and a
   * baggage train is tested as one straight box.
   */
  canMove(point: PlanPoint, yaw: number, record: WithdrawalRecord, strict?: boolean): boolean;
  canPoint?(point: PlanPoint, record: WithdrawalRecord): boolean;
  /** Whether a vehicle or person will fit at a pose farther ahead. A baggage train is tested as if it were straight. */
  canPass?: WithdrawalRules['canMove'];
  /**
   * Predicts where aircraft will roll. Vehicles and people must keep off these paths, because real aircraft do not stop
   * for them.
   */
  aircraftPaths?: AircraftPaths;
  /** Returns a version of everything near a point. Failed searches are repeated when the version has changed. */
  getObstacleVersion(about: PlanPoint): string;
  /** Whether blocked vehicles and people search for another path. */
  reroute: boolean;
  clock: Clock | undefined;
};

export const CLEAR_M = 100;
export const RETRY_S = 5;
const EVEN_IF_UNCHANGED_S = 60;
const STUCK_S = 0.4;
const DRIVE = { speedMps: 1.8, accelerationMps2: 1.2, brakingMps2: 2.4 };
const ON_FOOT = { passedM: 0.08, arrivedM: 0.01, facesRad: 0.025 };

const here = createGroundPose();
const next = createGroundPose();
const measured = createGroundPose();

const clearanceAt = (point: PlanPoint, { reference, profile, extent }: WithdrawalRecord): number =>
  distanceToAircraft(point, reference, profile) - extent;

/** Distance in metres between a vehicle or person and the aircraft that it leaves. */
export const withdrawalClearance = (record: WithdrawalRecord): number =>
  record.kind === 'baggage'
    ? serviceClearance(record.object, 'baggage', record.reference, record.profile)
    : clearanceAt(groundPoseOf(record.object, measured).point, record);

/**
 * Creates `walk` and `drive`, which move a person or a vehicle by one short step. Their parameter `mayFadeOut` says
 * whether it is far enough from its aircraft to fade.
 */
export function createWithdrawalMoves(rules: WithdrawalRules) {
  const { canMove, canPoint: isPointFree, canPass = () => true } = rules;
  const { aircraftPaths, getObstacleVersion, reroute, clock } = rules;
  const { mustWait, resumeKnownPath, reverseOut } = createPathHandling({ canMove, canPass });

  /**
   * Vehicles ignore the path of the aircraft that they leave. People do not, because the aircraft taxies faster than
   * they walk.
   */
  const aircraftWhosePathIsIgnored = ({ person, reference }: WithdrawalRecord) => (person ? null : reference);
  const isInAircraftPath = (place: GroundPose, record: WithdrawalRecord, withinS?: number, surely?: boolean): boolean =>
    aircraftPaths?.isInPath(place, record.kind, aircraftWhosePathIsIgnored(record), withinS, surely) ?? false;
  /**
   * Whether an aircraft will certainly roll over a vehicle. Aircraft are drawn later than they are reported, so the next
   * part of their path is known. Predicted positions do not count.
   */
  const isInReportedAircraftPath = (record: WithdrawalRecord): boolean =>
    isInAircraftPath(groundPoseOf(record.object, here), record, Infinity, true);
  /** Returns true once a second. Used for checks that are too slow for every step. */
  const isNewSecond = ({ travel }: WithdrawalRecord, dt: number) => Math.floor(travel) !== Math.floor(travel - dt);

  function walk(record: WithdrawalRecord, dt: number, mayFadeOut: boolean): void {
    const { motion, object } = record;
    const isInPathNow = isInAircraftPath(motion, record);
    const isCheckDue = !record.isInAircraftPath || (!record.search && isNewSecond(record, dt));
    record.isInAircraftPath = isInPathNow;
    record.isLeavingAircraftPath &&= isInPathNow;
    if (isInPathNow && isCheckDue) {
      const isRouteGood = record.isLeavingAircraftPath
        ? leadsTowardsEdgeOfAircraftPath(record)
        : leavesPathInTime(record);
      if (!isRouteGood) searchPathOnFoot(record);
    }
    const goal = nextWalkingPoint(record, mayFadeOut);
    const remaining = distance(motion.point, goal);
    const isAway = remaining > ON_FOOT.arrivedM;
    const heading = isAway ? yawTowards(motion.point, goal) : motion.yaw;
    const yaw = turnTowards(motion.yaw, heading, WALK.turnRadS * dt);
    const isWalking = isAway && Math.abs(wrapAngle(heading - yaw)) < ON_FOOT.facesRad;
    const speed = isWalking ? Math.min(WALK.speedMps, motion.speed + WALK.accelerationMps2 * dt) : 0;
    const covered = Math.min(remaining, speed * dt);
    copyGroundPose(motion, next).yaw = heading;
    offsetPose(next, covered, 0, yaw - heading, next);
    if (!isInPathNow && isInAircraftPath(next, record)) {
      motion.speed = motion.walkingSpeed = 0; // the person lets an aircraft pass
    } else if (canMove(next.point, yaw, record)) {
      copyGroundPose(next, motion);
      applyGroundPose(object, next);
      record.yaw = yaw;
      motion.speed = speed;
      motion.walkingSpeed = covered / dt;
      motion.distance += covered;
      if (covered > 1e-5) record.blockedTime = 0;
    } else {
      motion.speed = motion.walkingSpeed = 0;
      record.blockedTime += dt;
    }
    record.speed = motion.speed;
    if ((reroute || record.reuseSource) && isStuck(record)) searchPathOnFoot(record);
    animateCrewFigure(object, motion, record.travel);
  }

  const metresToEdgeOfAircraftPath = (point: PlanPoint, record: WithdrawalRecord): number =>
    aircraftPaths?.distanceOutOfPath(point, record.kind, aircraftWhosePathIsIgnored(record)) ?? 0;

  /**
   * Whether a person's route leads towards the edge of the aircraft's path. The person then stays on that route,
   * because turning to another one would cost time.
   */
  function leadsTowardsEdgeOfAircraftPath(record: WithdrawalRecord): boolean {
    const end = record.route?.at(-1);
    return (
      end !== undefined &&
      metresToEdgeOfAircraftPath(end.point, record) < metresToEdgeOfAircraftPath(record.motion.point, record)
    );
  }

  /**
   * Searches for a path on which a person can walk out of an aircraft's path, or away from the aircraft that the person
   * has served.
   */
  function searchPathOnFoot(record: WithdrawalRecord): void {
    record.isLeavingAircraftPath = record.isInAircraftPath;
    if (!record.isInAircraftPath) record.route = null; // in an aircraft's path, the person keeps walking during the search
    record.blockedTime = 0;
    record.retryAt = record.travel + RETRY_S;
    // The search ends where `clearance` is ESCAPE_DISTANCE_M. `clearanceFromPath` has this value at the edge of the
    // aircraft's path.
    const clearanceFromPath = (point: PlanPoint) => ESCAPE_DISTANCE_M - metresToEdgeOfAircraftPath(point, record);
    const clearanceFromAircraft = (point: PlanPoint) => clearanceAt(point, record);
    record.search = createEscapeSearch({
      point: record.motion.point,
      canMove: (point, yaw) => canMove(point, yaw, record, true),
      clearance: record.isInAircraftPath ? clearanceFromPath : clearanceFromAircraft,
      clock,
    });
  }

  function drive(record: WithdrawalRecord, dt: number, mayFadeOut: boolean): void {
    if (record.isReversing) {
      if (reverseOut(record, dt)) searchWayAwayFromAircraft(record);
      return;
    }
    const isInPathNow = isInAircraftPath(groundPoseOf(record.object, here), record);
    const isLost = !record.route && !record.search && record.travel >= record.retryAt;
    // The check is repeated every second, because the vehicle's planned route may lead right in front of the aircraft.
    const isCheckDue = !record.isInAircraftPath || (!record.isLeavingAircraftPath && isNewSecond(record, dt));
    record.isLeavingAircraftPath &&= isInPathNow;
    if (isInPathNow && (isCheckDue || isLost) && !leavesPathInTime(record)) searchWayOutOfAircraftPath(record);
    record.isInAircraftPath = isInPathNow;
    // The vehicle has found no path that leads out in time. It stays where it is, because the aircraft may still stop
    // before it.
    if (record.isLeavingAircraftPath && !record.route && !record.search && !isInReportedAircraftPath(record)) {
      record.speed = 0;
      return;
    }
    resumeKnownPath(record);
    const { route } = record;
    if (route && record.routeIndex >= route.length) {
      record.route = record.knownPath = null;
      record.retryAt = record.travel;
      record.routeComplete = mayFadeOut;
      record.speed = 0;
      return;
    }
    record.routeComplete &&= mayFadeOut;
    if (record.routeComplete || record.search) return;
    // The vehicle stops some metres before the path of an aircraft, because the next position report may shift that
    // path a little.
    if (isNewSecond(record, dt))
      record.waitsForAircraft = !record.isInAircraftPath && route !== null && !leavesPathInTime(record);
    const limit = !record.isInAircraftPath && (record.waitsForAircraft || mustWait(record, dt)) ? 0 : DRIVE.speedMps;
    const slowest = Math.max(0, record.speed - DRIVE.brakingMps2 * dt);
    record.speed = Math.max(slowest, Math.min(limit, record.speed + DRIVE.accelerationMps2 * dt));
    if (record.speed === 0 || moveAlongRoute(record, record.speed * dt)) return;
    record.speed = 0;
    record.blockedTime += dt;
    if (!reroute || !isStuck(record)) return;
    // The search assumes a straight baggage train. This train is bent, and could not even drive the first metres of the
    // path.
    const leadsNowhere = route && route !== record.knownPath?.route && record.routeIndex === 1;
    if (leadsNowhere && canStraightenInReverse(record))
      Object.assign(record, { isReversing: true, route: null, blockedTime: 0 });
    else searchWayAwayFromAircraft(record);
  }

  /** Moves a vehicle along its route. Returns false if something is in the way. */
  function moveAlongRoute(record: WithdrawalRecord, metres: number): boolean {
    const { route, object } = record;
    for (let left = metres; left > 0; ) {
      groundPoseOf(object, here);
      const goal = route?.[record.routeIndex];
      if (route && !goal) break;
      const remaining = goal ? distance(here.point, goal.point) : Infinity;
      if (goal) lerpGroundPose(here, goal, remaining <= left ? 1 : left / remaining, next);
      else offsetPose(here, record.direction * left, 0, 0, next);
      if (!record.isInAircraftPath && isInAircraftPath(next, record)) {
        record.speed = 0; // the vehicle waits until an aircraft has passed
        break;
      }
      const { point, yaw } = next;
      const isAdmitted =
        canMove(point, yaw, record) && (route !== null || !reroute || canMove(point, yaw, record, true));
      if (!isAdmitted || !moveBaggageTrain(object, point, yaw)) return false;
      applyGroundPose(object, next);
      record.yaw = yaw;
      record.blockedTime = 0;
      record.movedAt = record.travel;
      if (remaining <= left) record.routeIndex++;
      if (remaining <= left || !route) recordTrack(record);
      left -= remaining;
    }
    return true;
  }

  /** Whether the vehicle's route leads out of an aircraft's path before the aircraft comes. */
  const leavesPathInTime = (record: WithdrawalRecord): boolean =>
    record.route !== null &&
    canDriveClearOfAircraft(createRouteWalker(groundPoseOf(record.object), record.route, record.routeIndex), {
      isInPath: (place, withinS) => isInAircraftPath(place, record, withinS),
      speedMps: (record.person ? WALK : DRIVE).speedMps,
    });

  /**
   * Whether a searched path may lead through a pose. Both the strict and the usual test must allow it. A baggage train
   * only needs the strict test, because the usual one would move its carts there in a single step.
   */
  function canRouteThrough(point: PlanPoint, yaw: number, record: WithdrawalRecord): boolean {
    const isStrict = true;
    if (!canMove(point, yaw, record, isStrict)) return false;
    const isBaggageTrain = record.kind === 'baggage';
    return isBaggageTrain || canMove(point, yaw, record, !isStrict);
  }

  /**
   * Creates the test for the first metres of a path, on which a bent baggage train becomes straight. The test returns
   * undefined farther on, and for all other vehicles.
   */
  const createBentTrainTest = (record: WithdrawalRecord) =>
    createTestWhileTrainStraightens(record.object, isPointFree && ((point) => isPointFree(point, record)));

  function searchWayOutOfAircraftPath(record: WithdrawalRecord): void {
    if (!aircraftPaths) return;
    const { object, kind, reference, direction } = record;
    record.isLeavingAircraftPath = true;
    record.route = null;
    record.searchVersion = undefined;
    record.search = createWayOutSearch({
      aircraftPaths,
      object,
      kind,
      ownAircraft: reference,
      speedMps: DRIVE.speedMps,
      direction,
      canMoveWhileTrainIsBent: createBentTrainTest(record),
      canMove: (point, yaw) => canRouteThrough(point, yaw, record),
      mayStillBeInPathWhenAircraftArrives: isInReportedAircraftPath(record),
      clock,
    });
  }

  /**
   * Searches for a path on which a vehicle can leave its aircraft. After a failure, the search is repeated when
   * something nearby has moved, or after a minute.
   */
  function searchWayAwayFromAircraft(record: WithdrawalRecord): void {
    const pose = groundPoseOf(record.object);
    const obstacleVersion = [
      getObstacleVersion(pose.point),
      describeRoughly(aircraftPoseOf(record.reference)),
      describeRoughly(pose),
    ].join('|');
    const { failedVersion: obstacleVersionAtFailure } = record;
    const isUnchangedSinceFailure = obstacleVersion === obstacleVersionAtFailure;
    if (isUnchangedSinceFailure && record.travel < record.retryAt + EVEN_IF_UNCHANGED_S) return;
    rememberPlaceOnKnownPath(record);
    record.route = null;
    record.blockedTime = 0;
    record.searchVersion = obstacleVersion;
    const canDriveWhileTrainIsBent = createBentTrainTest(record);
    record.search = createExitSearch({
      ...pose,
      canPoint: (point) => (isPointFree ? isPointFree(point, record) : canMove(point, pose.yaw, record, true)),
      direction: record.direction,
      reverseTurns: record.kind !== 'baggage',
      canMove: (point, yaw) => canDriveWhileTrainIsBent(point, yaw) ?? canRouteThrough(point, yaw, record),
      clearance: (point) => clearanceAt(point, record),
      clock,
    });
  }

  return { walk, drive };
}

function rememberPlaceOnKnownPath({ knownPath, route, routeIndex }: WithdrawalRecord): void {
  if (knownPath && knownPath.route === route) knownPath.index = routeIndex;
}

const isStuck = ({ search, blockedTime, travel, retryAt }: WithdrawalRecord): boolean =>
  !search && blockedTime >= STUCK_S && travel >= retryAt;

const describeRoughly = (pose: GroundPose | null): string =>
  pose ? `${pose.point.map(Math.round)}|${pose.yaw.toFixed(2)}` : '';

/**
 * Returns the point to which a person walks now. Advances `routeIndex` when the person has reached a point of the
 * route.
 */
function nextWalkingPoint(record: WithdrawalRecord, mayFadeOut: boolean): PlanPoint {
  const { motion, route, search, target } = record;
  const isWaitingForRoute = search !== null && !route;
  if (mayFadeOut || isWaitingForRoute) return motion.point;
  if (!route) return target;
  while (record.routeIndex < route.length && hasReached(route[record.routeIndex], motion)) record.routeIndex++;
  if (record.routeIndex < route.length) return route[record.routeIndex].point;
  record.route = null;
  requestNewSearch(record);
  return motion.point;
}

const hasReached = (pose: GroundPose, { point }: CrewMotion): boolean => distance(point, pose.point) < ON_FOOT.passedM;

/** Marks a person as blocked, so that a new search begins at once. */
function requestNewSearch(record: WithdrawalRecord): void {
  record.blockedTime = STUCK_S;
}
