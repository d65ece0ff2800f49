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
import type { Clock, MoveTest, PathSearch, SearchStatus } from '../routing/search';
import { createWayOutSearch } from '../routing/way-out-search';
import { canDriveClearOfAircraft, createRouteWalker } from '../routing/way-through';
import { moveBaggageTrain, serviceClearance } from '../vehicles/baggage-train';
import { createMoveTestForBentTrain } from '../vehicles/bent-train';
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
import { isAircraftSureToReach } from './crossings';
import { ignoreCartsWhileTrainIsBent, MARGIN } from './fleet-unit';
import { canStraightenTrainByReversing, createPathHandling, type LeavingState, recordDrivenPath } from './ways-out';

/** A vehicle or person that is leaving an aircraft. All times are in seconds since it began to leave. */
export type WithdrawalRecord = LeavingState & {
  source: Object3D;
  /** The model that moves: `source` or a copy of it. */
  object: Object3D;
  fade: MaterialFade;
  /** The aircraft that the vehicle or person served, and now leaves. */
  reference: AircraftReference;
  profile: AircraftExtent;
  /** Whether `source` itself moves, because it will be used again for another aircraft. */
  reuseSource: boolean;
  onComplete?(): void;
  person: boolean;
  kind: ServiceVehicleKind;
  /** Distance between the reference point of the model and its farthest end, metres. */
  extent: number;
  /** The point to which a person without a route walks. */
  target: PlanPoint;
  /** The gear of a vehicle without a route: 1 forwards, −1 in reverse. */
  direction: number;
  yaw: number;
  speed: number;
  /** Time since the vehicle or person began to leave. */
  travel: number;
  /** Time for which the vehicle or person has been fading. */
  fadeTime: number;
  motion: CrewMotion;
  opacity: number;
  /** Time for which an obstacle has been in the way. */
  blockedTime: number;
  /** When the next search for a path may begin. */
  retryAt: number;
  route: readonly GroundPose[] | null;
  routeIndex: number;
  /** Whether a vehicle has reached the end of its route, far enough from the aircraft to fade there. */
  routeComplete: boolean;
  search: PathSearch | null;
  routingStatus?: SearchStatus;
  routingExpanded?: number;
  /** Result of `getSituationVersion` when the current search began. */
  searchVersion?: string;
  /**
   * Result of `getSituationVersion` when the last failed search began. While the result is still the same, a new search
   * would fail again.
   */
  failedVersion?: string;
};

export type WithdrawalRules = {
  /**
   * Whether a vehicle or person can be at a pose. With `strict`, which searches use, the margins are wider, and a
   * baggage train is tested as one straight box.
   */
  canMove(point: PlanPoint, yaw: number, mover: WithdrawalRecord, strict?: boolean): boolean;
  /**
   * Quick first test for path searches: whether even a person would have room at a point. If not, `canMove` would
   * return false there, too.
   */
  canPoint?(point: PlanPoint, mover: WithdrawalRecord): boolean;
  /**
   * Like `canMove`, but for poses that are reached only later, where the present position of the carts does not matter.
   * A baggage train is tested as if it were straight.
   */
  canPass?: WithdrawalRules['canMove'];
  /**
   * Predicts where aircraft will roll. Vehicles and people must keep off these paths, because real aircraft do not stop
   * for them.
   */
  aircraftPaths?: AircraftPaths;
  /** Returns a text that changes whenever something near the point has moved. Failed searches are then repeated. */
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
/** Crew members that move less than this in a step count as standing. */
const MOVED_M = 1e-5;

const here = createGroundPose();
const next = createGroundPose();
const measured = createGroundPose();

const clearanceAt = (point: PlanPoint, { reference, profile, extent }: WithdrawalRecord): number =>
  distanceToAircraft(point, reference, profile) - extent;

/** Distance in metres between a vehicle or person and the aircraft that it leaves. */
export const withdrawalClearance = (mover: WithdrawalRecord): number =>
  mover.kind === 'baggage'
    ? serviceClearance(mover.object, 'baggage', mover.reference, mover.profile)
    : clearanceAt(groundPoseOf(mover.object, measured).point, mover);

/**
 * Creates `walk` and `drive`, which move a person or a vehicle by one short step. Their parameter `mayFadeOut` says
 * whether it is far enough from its aircraft to fade.
 */
export function createWithdrawalMoves(rules: WithdrawalRules) {
  const { canMove, canPoint: isPointFree, canPass = () => true } = rules;
  const { aircraftPaths, getObstacleVersion, reroute: isReroutingEnabled, clock } = rules;
  const { mustWaitForObstacle, resumeKnownPath, reverseUntilStraight } = createPathHandling({ canMove, canPass });

  // ── The paths of aircraft ──

  /**
   * Returns the aircraft whose path a vehicle or person may cross. Vehicles may cross the path of the aircraft that
   * they served, because it does not depart before they are out of its way. People must keep off every path: after a
   * pushback, the crew still stands ahead of the aircraft when it taxies off.
   */
  const aircraftToIgnore = ({ person: isPerson, reference: servedAircraft }: WithdrawalRecord) =>
    isPerson ? null : servedAircraft;

  const isInAircraftPath = (place: GroundPose, mover: WithdrawalRecord, withinS?: number): boolean =>
    aircraftPaths?.isInPath(place, mover.kind, aircraftToIgnore(mover), withinS) ?? false;

  /** Whether an aircraft will certainly roll over the place where a vehicle stands. */
  const isAircraftSureToReachVehicle = ({ object, kind, reference: servedAircraft }: WithdrawalRecord): boolean =>
    isAircraftSureToReach(groundPoseOf(object, here), aircraftPaths, kind, servedAircraft);

  const metresToEdgeOfAircraftPath = (point: PlanPoint, mover: WithdrawalRecord): number =>
    aircraftPaths?.distanceOutOfPath(point, mover.kind, aircraftToIgnore(mover)) ?? 0;

  /**
   * Updates the fields `isInAircraftPath` and `isLeavingAircraftPath`. Returns 'entered' if the vehicle or person was
   * outside the paths of all aircraft at the last call, and is now inside one.
   */
  function updateAircraftPathState(mover: WithdrawalRecord): 'outside' | 'entered' | 'inside' {
    const wasInPath = mover.isInAircraftPath;
    mover.isInAircraftPath = isInAircraftPath(groundPoseOf(mover.object, here), mover);
    if (mover.isInAircraftPath) return wasInPath ? 'inside' : 'entered';
    mover.isLeavingAircraftPath = false;
    return 'outside';
  }

  /** Whether a vehicle or person has a route that it can follow without getting in the way of an aircraft. */
  function hasRouteClearOfAircraft(mover: WithdrawalRecord): boolean {
    if (!mover.route) return false;
    const { speedMps } = mover.person ? WALK : DRIVE;
    const poseAfterMetres = createRouteWalker(groundPoseOf(mover.object), mover.route, mover.routeIndex);
    const isInPath = (place: GroundPose, withinS?: number) => isInAircraftPath(place, mover, withinS);
    return canDriveClearOfAircraft(poseAfterMetres, { isInPath, speedMps });
  }

  // ── People ──

  function walk(person: WithdrawalRecord, dt: number, mayFadeOut: boolean): void {
    searchWalkOutOfAircraftPathIfNeeded(person, dt);
    const goal = advanceToNextWalkingPoint(person, mayFadeOut);
    stepTowards(person, goal, dt);
    person.speed = person.motion.speed;
    const isNeededByNextAircraft = person.reuseSource; // so this crew member must get away in any case
    const maySearchPath = isReroutingEnabled || isNeededByNextAircraft;
    if (maySearchPath && isStuck(person)) {
      if (person.isInAircraftPath) searchWalkOutOfAircraftPath(person);
      else searchWalkAwayFromAircraft(person);
    }
    animateCrewFigure(person.object, person.motion, person.travel);
  }

  /** Searches for another path when a person is in the path of an aircraft, and will not get out of it in time. */
  function searchWalkOutOfAircraftPathIfNeeded(person: WithdrawalRecord, dt: number): void {
    const location = updateAircraftPathState(person);
    if (location === 'outside') return;
    const isCheckDue = location === 'entered' || (!person.search && isNewSecond(person, dt));
    if (!isCheckDue) return;
    const isRouteGood = person.isLeavingAircraftPath
      ? leadsTowardsEdgeOfAircraftPath(person)
      : hasRouteClearOfAircraft(person);
    if (!isRouteGood) searchWalkOutOfAircraftPath(person);
  }

  /**
   * Whether a person's route leads towards the edge of the aircraft's path. The person then stays on that route,
   * because turning to another one would cost time.
   */
  function leadsTowardsEdgeOfAircraftPath(person: WithdrawalRecord): boolean {
    const end = person.route?.at(-1);
    if (!end) return false;
    return metresToEdgeOfAircraftPath(end.point, person) < metresToEdgeOfAircraftPath(person.motion.point, person);
  }

  /**
   * Turns a person to a point, and then lets the person walk there. The person stands still if something is in the way.
   */
  function stepTowards(person: WithdrawalRecord, goal: PlanPoint, dt: number): void {
    const { motion } = person;
    const metresToGoal = distance(motion.point, goal);
    const hasArrived = metresToGoal <= ON_FOOT.arrivedM;
    const heading = hasArrived ? motion.yaw : yawTowards(motion.point, goal);
    const yaw = turnTowards(motion.yaw, heading, WALK.turnRadS * dt);
    const isFacingGoal = Math.abs(wrapAngle(heading - yaw)) < ON_FOOT.facesRad;
    const isWalking = !hasArrived && isFacingGoal;
    const speed = isWalking ? Math.min(WALK.speedMps, motion.speed + WALK.accelerationMps2 * dt) : 0;
    const stepM = Math.min(metresToGoal, speed * dt);
    copyGroundPose(motion, next).yaw = heading;
    offsetPose(next, stepM, 0, yaw - heading, next);

    const mustLetAircraftPass = !person.isInAircraftPath && isInAircraftPath(next, person);
    const isBlocked = !mustLetAircraftPass && !canMove(next.point, yaw, person);
    if (isBlocked) person.blockedTime += dt;
    if (mustLetAircraftPass || isBlocked) {
      motion.speed = motion.walkingSpeed = 0;
      return;
    }
    copyGroundPose(next, motion);
    applyGroundPose(person.object, next);
    person.yaw = yaw;
    motion.speed = speed;
    motion.walkingSpeed = stepM / dt;
    motion.distance += stepM;
    if (stepM > MOVED_M) person.blockedTime = 0;
  }

  /** Searches for the way out of an aircraft's path. The person walks on during the search. */
  function searchWalkOutOfAircraftPath(person: WithdrawalRecord): void {
    person.isLeavingAircraftPath = true;
    // The search ends where the clearance is ESCAPE_DISTANCE_M. This function returns that at the edge of the path.
    startWalkSearch(person, (point) => ESCAPE_DISTANCE_M - metresToEdgeOfAircraftPath(point, person));
  }

  /** Searches for the way from the aircraft that a person has served. The person stands still during the search. */
  function searchWalkAwayFromAircraft(person: WithdrawalRecord): void {
    person.isLeavingAircraftPath = false;
    person.route = null;
    startWalkSearch(person, (point) => clearanceAt(point, person));
  }

  function startWalkSearch(person: WithdrawalRecord, clearance: (point: PlanPoint) => number): void {
    person.blockedTime = 0;
    person.retryAt = person.travel + RETRY_S;
    person.search = createEscapeSearch({
      point: person.motion.point,
      canMove: (point, yaw) => canMove(point, yaw, person, MARGIN.wide),
      clearance,
      clock,
    });
  }

  // ── Vehicles ──

  function drive(vehicle: WithdrawalRecord, dt: number, mayFadeOut: boolean): void {
    if (vehicle.isReversing) {
      const isStraight = reverseUntilStraight(vehicle, dt);
      if (isStraight) searchWayAwayFromAircraft(vehicle);
      return;
    }
    searchWayOutOfAircraftPathIfNeeded(vehicle, dt);
    if (mustStayInAircraftPath(vehicle)) {
      vehicle.speed = 0;
      return;
    }
    resumeKnownPath(vehicle);
    const isAtEndOfRoute = vehicle.route !== null && vehicle.routeIndex >= vehicle.route.length;
    if (isAtEndOfRoute) {
      endRoute(vehicle, mayFadeOut);
      return;
    }
    if (!mayFadeOut) vehicle.routeComplete = false;
    const mustStandStill = vehicle.routeComplete || vehicle.search !== null;
    if (!mustStandStill) driveOn(vehicle, dt);
  }

  /**
   * Whether a vehicle that has found no way out of an aircraft's path must stand still. Usually it must, because the
   * aircraft may stop or turn off before it gets there. But if the aircraft's reports already show that it rolls over
   * this place, the vehicle drives straight on.
   */
  function mustStayInAircraftPath(vehicle: WithdrawalRecord): boolean {
    const hasFoundNoWayOut = vehicle.isLeavingAircraftPath && !vehicle.route && !vehicle.search;
    return hasFoundNoWayOut && !isAircraftSureToReachVehicle(vehicle);
  }

  /** Stops a vehicle at the end of its route. It stays there if it is far enough from the aircraft to fade. */
  function endRoute(vehicle: WithdrawalRecord, mayFadeOut: boolean): void {
    vehicle.route = null;
    vehicle.knownPath = null;
    vehicle.retryAt = vehicle.travel;
    vehicle.speed = 0;
    const staysHereToFade = mayFadeOut; // otherwise it drives straight on
    vehicle.routeComplete = staysHereToFade;
  }

  /** Accelerates or brakes a vehicle, and moves it. If the vehicle is blocked for too long, it gets another route. */
  function driveOn(vehicle: WithdrawalRecord, dt: number): void {
    const maxMps = mustStop(vehicle, dt) ? 0 : DRIVE.speedMps;
    const slowestMps = Math.max(0, vehicle.speed - DRIVE.brakingMps2 * dt);
    vehicle.speed = Math.max(slowestMps, Math.min(maxMps, vehicle.speed + DRIVE.accelerationMps2 * dt));
    if (vehicle.speed === 0) return;
    const isBlocked = !moveAlongRoute(vehicle, vehicle.speed * dt);
    if (!isBlocked) return;
    vehicle.speed = 0;
    vehicle.blockedTime += dt;
    if (isReroutingEnabled && isStuck(vehicle)) replaceBlockedRoute(vehicle);
  }

  /** Searches for another path when a vehicle is in the path of an aircraft, and will not get out of it in time. */
  function searchWayOutOfAircraftPathIfNeeded(vehicle: WithdrawalRecord, dt: number): void {
    const location = updateAircraftPathState(vehicle);
    if (location === 'outside') return;
    const isFirstCheck = location === 'entered';
    // A planned route is checked again every second, because the aircraft's predicted path changes, and the route may
    // then lead right in front of the aircraft.
    const mustCheckPlannedRoute = !vehicle.isLeavingAircraftPath && isNewSecond(vehicle, dt);
    const mayRepeatFailedSearch = !vehicle.route && !vehicle.search && vehicle.travel >= vehicle.retryAt;
    const isCheckDue = isFirstCheck || mustCheckPlannedRoute || mayRepeatFailedSearch;
    if (isCheckDue && !hasRouteClearOfAircraft(vehicle)) searchWayOutOfAircraftPath(vehicle);
  }

  /**
   * Whether a vehicle must stop before the path of an aircraft, or before another obstacle. It stops some metres before
   * the aircraft's path, because the next position report may shift that path a little.
   */
  function mustStop(vehicle: WithdrawalRecord, dt: number): boolean {
    if (isNewSecond(vehicle, dt)) {
      const mayEnterAircraftPath = !vehicle.isInAircraftPath && vehicle.route !== null;
      vehicle.waitsForAircraft = mayEnterAircraftPath && !hasRouteClearOfAircraft(vehicle);
    }
    if (vehicle.isInAircraftPath) return false; // the vehicle must not stop there
    return vehicle.waitsForAircraft || mustWaitForObstacle(vehicle, dt);
  }

  /** Moves a vehicle along its route, or straight on if it has none. Returns false if something is in the way. */
  function moveAlongRoute(vehicle: WithdrawalRecord, metres: number): boolean {
    const { route, object } = vehicle;
    let metresToDrive = metres;
    while (metresToDrive > 0) {
      const goal = route?.[vehicle.routeIndex];
      const isAtEndOfRoute = route !== null && !goal;
      if (isAtEndOfRoute) break;
      groundPoseOf(object, here);
      const metresToGoal = goal ? distance(here.point, goal.point) : Infinity;
      const reachesGoal = metresToGoal <= metresToDrive;
      if (goal) lerpGroundPose(here, goal, reachesGoal ? 1 : metresToDrive / metresToGoal, next);
      else offsetPose(here, vehicle.direction * metresToDrive, 0, 0, next);

      const mustLetAircraftPass = !vehicle.isInAircraftPath && isInAircraftPath(next, vehicle);
      if (mustLetAircraftPass) {
        vehicle.speed = 0;
        break;
      }
      const { point, yaw } = next;
      if (!canMove(point, yaw, vehicle)) return false;
      const needsWideMargin = isReroutingEnabled && !route;
      if (needsWideMargin && !canMove(point, yaw, vehicle, MARGIN.wide)) return false;
      const haveCartsFollowed = moveBaggageTrain(object, point, yaw);
      if (!haveCartsFollowed) return false;
      applyGroundPose(object, next);
      vehicle.yaw = yaw;
      vehicle.blockedTime = 0;
      vehicle.movedAt = vehicle.travel;
      if (reachesGoal) vehicle.routeIndex++;
      if (reachesGoal || !route) recordDrivenPath(vehicle);
      metresToDrive -= metresToGoal;
    }
    return true;
  }

  /** Searches for another path, or first reverses a baggage train that is too bent to drive on. */
  function replaceBlockedRoute(vehicle: WithdrawalRecord): void {
    const { route, routeIndex, knownPath } = vehicle;
    const isOnSearchedRoute = route !== null && route !== knownPath?.route;
    const isAtStartOfRoute = routeIndex === 1;
    // The search assumes a straight baggage train. A bent one may not even manage the first metres of the path.
    const isProbablyTooBent = isOnSearchedRoute && isAtStartOfRoute && canStraightenTrainByReversing(vehicle);
    if (isProbablyTooBent) {
      vehicle.isReversing = true;
      vehicle.route = null;
      vehicle.blockedTime = 0;
    } else searchWayAwayFromAircraft(vehicle);
  }

  // ── Searches of vehicles ──

  /** Returns `isPointFree` with the vehicle filled in, as path searches need it. Undefined if there is no such test. */
  function createPointTest(vehicle: WithdrawalRecord): ((point: PlanPoint) => boolean) | undefined {
    return isPointFree && ((point) => isPointFree(point, vehicle));
  }

  /** Whether a path search may use a pose. */
  function canSearchThrough(point: PlanPoint, yaw: number, vehicle: WithdrawalRecord): boolean {
    const hasRoomForSearch = canMove(point, yaw, vehicle, MARGIN.wide);
    if (!hasRoomForSearch) return false;
    // With the usual margin, `canMove` calculates the positions of a train's carts from where they are now. For a pose
    // far away, the result would be wrong.
    const canOnlyTestNextPose = vehicle.kind === 'baggage';
    if (canOnlyTestNextPose) return true;
    // `canMove` is less strict with a vehicle that is already closer to an obstacle than the margin. With the wide
    // margin, more vehicles are. While the vehicle drives, the usual margin counts, and the same pose could stop it.
    return canMove(point, yaw, vehicle, MARGIN.usual);
  }

  function searchWayOutOfAircraftPath(vehicle: WithdrawalRecord): void {
    if (!aircraftPaths) return;
    const { object, kind, reference, direction } = vehicle;
    // If the aircraft will come in any case, a way out that takes too long is better than none.
    const acceptsLateExit = isAircraftSureToReachVehicle(vehicle);
    const canMoveWhileTrainIsBent = createMoveTestForBentTrain(object, createPointTest(vehicle));
    vehicle.isLeavingAircraftPath = true;
    vehicle.route = null;
    vehicle.searchVersion = undefined;
    vehicle.search = createWayOutSearch({
      aircraftPaths,
      object,
      kind,
      ownAircraft: reference,
      speedMps: DRIVE.speedMps,
      direction,
      canMoveWhileTrainIsBent,
      canMove: (point, yaw) => canSearchThrough(point, yaw, vehicle),
      mayStillBeInPathWhenAircraftArrives: acceptsLateExit,
      clock,
    });
  }

  /**
   * Searches for a path on which a vehicle can leave its aircraft. After a failure, the search is repeated when
   * something nearby has moved, or after a minute.
   */
  function searchWayAwayFromAircraft(vehicle: WithdrawalRecord): void {
    const { travel: elapsedS, retryAt, failedVersion } = vehicle;
    const situationVersion = getSituationVersion(vehicle);
    const wouldFailAgain = situationVersion === failedVersion && elapsedS < retryAt + EVEN_IF_UNCHANGED_S;
    if (wouldFailAgain) return;
    rememberPlaceOnKnownPath(vehicle);
    vehicle.route = null;
    vehicle.blockedTime = 0;
    vehicle.searchVersion = situationVersion;
    vehicle.search = createSearchAwayFromAircraft(vehicle);
  }

  function createSearchAwayFromAircraft(vehicle: WithdrawalRecord): PathSearch {
    const start = groundPoseOf(vehicle.object);
    const isPointFreeForVehicle = createPointTest(vehicle);
    const isFreeAtPresentYaw = (point: PlanPoint) => canMove(point, start.yaw, vehicle, MARGIN.wide);
    const isPoseFree: MoveTest = (point, yaw) => canSearchThrough(point, yaw, vehicle);
    const mayTurnInReverse = vehicle.kind !== 'baggage';
    return createExitSearch({
      ...start,
      canPoint: isPointFreeForVehicle ?? isFreeAtPresentYaw,
      direction: vehicle.direction,
      reverseTurns: mayTurnInReverse,
      canMove: ignoreCartsWhileTrainIsBent(vehicle.object, isPointFreeForVehicle, isPoseFree),
      clearance: (point) => clearanceAt(point, vehicle),
      clock,
    });
  }

  /** Returns a text that changes when an obstacle, the aircraft or the vehicle itself has moved. */
  function getSituationVersion({ object, reference }: WithdrawalRecord): string {
    const pose = groundPoseOf(object);
    const aircraftPose = aircraftPoseOf(reference);
    return [getObstacleVersion(pose.point), describeRoughly(aircraftPose), describeRoughly(pose)].join('|');
  }

  return { walk, drive };
}

const describeRoughly = (pose: GroundPose | null): string =>
  pose ? `${pose.point.map(Math.round)}|${pose.yaw.toFixed(2)}` : '';

/** Saves how far a vehicle has got on its known path, so that it can continue there after a detour. */
function rememberPlaceOnKnownPath({ knownPath, route, routeIndex }: WithdrawalRecord): void {
  if (knownPath && knownPath.route === route) knownPath.index = routeIndex;
}

/** Returns true once a second. Used for checks that are too slow for every step. */
const isNewSecond = ({ travel: elapsedS }: WithdrawalRecord, dt: number): boolean =>
  Math.floor(elapsedS) !== Math.floor(elapsedS - dt);

/** Whether a vehicle or person needs another path. */
const isStuck = ({ search, blockedTime, travel, retryAt }: WithdrawalRecord): boolean =>
  !search && blockedTime >= STUCK_S && travel >= retryAt;

/**
 * Returns the point to which a person walks now. When the person has reached a point of the route, continues with the
 * next one. A person at the end of the route stands still, and needs another path.
 */
function advanceToNextWalkingPoint(person: WithdrawalRecord, mayFadeOut: boolean): PlanPoint {
  const { motion, route, search, target } = person;
  const isWaitingForRoute = search !== null && !route;
  const mustStandStill = mayFadeOut || isWaitingForRoute;
  if (mustStandStill) return motion.point;
  if (!route) return target;
  while (person.routeIndex < route.length && hasReached(route[person.routeIndex], motion)) person.routeIndex++;
  if (person.routeIndex < route.length) return route[person.routeIndex].point;
  person.route = null;
  requestNewPath(person);
  return motion.point;
}

/** Makes `isStuck` true for a person as soon as a new search is allowed. */
function requestNewPath(person: WithdrawalRecord): void {
  person.blockedTime = STUCK_S;
}

const hasReached = (pose: GroundPose, { point }: CrewMotion): boolean => distance(point, pose.point) < ON_FOOT.passedM;
