import { Vector3 } from 'three';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { distance, type PlanPoint } from '../../core/plan';
import { createOrientedBox, orientedBoxesOverlap, serviceFootprint } from '../routing/boxes';
import { createFleetRouteSearch } from '../routing/fleet-route-search';
import type { AircraftPaths } from '../routing/known-ways';
import { type Clock, createRoundRobin, type MoveTest } from '../routing/search';
import { createWayOutSearch } from '../routing/way-out-search';
import { copyBaggageTrainState, resetBaggageTrain } from '../vehicles/baggage-train';
import { applyGroundPose, copyGroundPose, groundPoseOf } from '../vehicles/motion';
import { createCrossings } from './crossings';
import {
  allowForBentTrain,
  createReturnRoute,
  DRIVE,
  driveUnit,
  type FleetUnit,
  type FleetUnitState,
  isUnderWay,
  MARGIN,
  type RoutePoint,
  recordCurrentPose,
  recordHistory,
  shapeRouteSpeeds,
  type UnitMoveTest,
} from './fleet-unit';
import { createMeetings } from './meetings';
import type { FleetPortal } from './sites';

export type JourneyOptions = {
  units: readonly FleetUnit[];
  portals: readonly FleetPortal[];
  /** Seconds on the fleet's clock. */
  now(): number;
  canMove: UnitMoveTest;
  /** Whether a small part of a vehicle fits at a point. Faster than `canMove`. */
  canPoint?(point: PlanPoint, unit: FleetUnit): boolean;
  /** Returns a text that changes whenever something near the point has moved. */
  getObstacleVersion(about: PlanPoint): string;
  /** Predicts where aircraft will roll next. */
  aircraftPaths?: AircraftPaths;
  isOccluded(unit: FleetUnit, portal: FleetPortal): boolean;
  clock?: Clock;
};

const AT_BAY_M = { leaving: 0.5, exactly: 0.02 };
const SAME_PLACE_M = 1;
const BAY_ROOM_M = 0.8;
const PUSHED_M = 20;
const START_DELAY_S = 2; // estimated time until a vehicle has found its path and is up to speed
const STUCK_S = { inTheWay: 0.3, onRoute: 1, retracing: 10 };
const RETRY_S = { stuck: 0.5, blocked: 5, evenIfUnchanged: 15, portal: 30 };
const LOOK_AHEAD = { m: 8, everyS: 0.5, speedMps: 1 };
const PORTAL_S = { maxWithoutRoute: 30, checkEvery: 0.2, storeAfter: 0.15, giveUpAfter: 2 };

/** State of a vehicle at the beginning of a journey. It has no route yet, and has forgotten all earlier obstacles. */
const BEFORE_JOURNEY = {
  route: null,
  search: null,
  speed: 0,
  cachedReturn: undefined,
  // obstacles that stopped the vehicle
  blocked: 0,
  failures: 0,
  stuckPoint: undefined,
  savedReturn: undefined,
  lastResumedIndex: undefined,
  goalVersion: undefined,
  // vehicles and aircraft that had to pass
  givingWay: undefined,
  hasGivenWay: undefined,
  isLeavingAircraftPath: undefined,
  nextPathsCheckAt: undefined,
} satisfies Partial<FleetUnit>;

const place = new Vector3();
const forward = new Vector3();

/** Drives the fleet's vehicles to aircraft, back to their bays, and to hiding places under boarding bridges. */
export function createFleetJourneys({
  units,
  portals,
  now,
  canMove,
  canPoint: isPointFree,
  getObstacleVersion,
  aircraftPaths,
  isOccluded,
  clock,
}: JourneyOptions) {
  const nextUnitWithSearch = createRoundRobin<FleetUnit>(({ search }) => search?.status === 'pending');
  const nextUnitLeavingAircraftPath = createRoundRobin<FleetUnit>(
    ({ search, isLeavingAircraftPath }) => isLeavingAircraftPath === true && search?.status === 'pending',
  );
  const crossings = createCrossings({ aircraftPaths, now });
  const { isInAircraftPath, metresToEdgeOfAircraftPath } = crossings;
  const meetings = createMeetings({ units, now, canMove, isInAircraftPath, metresToEdgeOfAircraftPath });
  const distanceFromBay = ({ object, home }: FleetUnit) => distance(groundPoseOf(object).point, home.point);

  // ── Journeys ──

  function sendTo(unit: FleetUnit, target: GroundPose, nextState: FleetUnitState): void {
    const leavesBay = unit.state === 'standby' && distanceFromBay(unit) <= AT_BAY_M.leaving;
    const turnsBackOnWayHome = unit.state === 'returning' && nextState === 'inbound';
    if (leavesBay) {
      unit.history = [];
      recordHistory(unit);
    } else if (turnsBackOnWayHome) {
      // A vehicle drives home along its recorded path, so that path must begin at the vehicle's bay. The rest of the
      // way home, reversed, leads from the bay to here.
      unit.history = unit.route?.slice(unit.routeIndex).reverse();
    }
    if (!isUnderWay(unit)) unit.movedAt = now();
    startState(unit, nextState, target);
  }

  function startState(unit: FleetUnit, state: FleetUnitState, target: GroundPose): void {
    Object.assign(unit, BEFORE_JOURNEY);
    unit.state = state;
    unit.stateAt = now();
    unit.retryAt = now();
    unit.target = copyGroundPose(target);
  }

  /**
   * Shows the fleet's own model of a vehicle again after a job. During the job, the vehicle is drawn by a second model
   * (`source`).
   */
  function restoreOwnModel(unit: FleetUnit): void {
    const { object, actor } = unit;
    actor.getWorldPosition(place);
    forward.setFromMatrixColumn(actor.matrixWorld, 0);
    object.position.copy(object.parent!.worldToLocal(place)).setY(0);
    object.rotation.y = Math.atan2(-forward.z, forward.x);
    copyBaggageTrainState(actor, object);
    object.visible = true;
    unit.actor = object;
  }

  /** Sends a vehicle back to its bay, on its recorded path if possible. */
  function returnHome(unit: FleetUnit): void {
    const isDrawnByJobModel = unit.actor !== unit.object;
    if (isDrawnByJobModel) restoreOwnModel(unit);
    const recordedWayHome = takeRecordedWayHome(unit);
    detachJobModel(unit);
    sendTo(unit, unit.home, 'returning');
    unit.route = recordedWayHome;
    unit.routeIndex = 1;
    unit.cachedReturn = recordedWayHome !== null;
  }

  /** Ends the recording of a vehicle's path, and returns the path as a route home. Null if it cannot be used. */
  function takeRecordedWayHome(unit: FleetUnit): RoutePoint[] | null {
    recordCurrentPose(unit);
    const metresFromWhereWorkBegan = distance(groundPoseOf(unit.object).point, unit.target.point);
    const hasPushedAircraft = unit.kind === 'tug' && unit.state === 'working' && metresFromWhereWorkBegan > PUSHED_M;
    const isAircraftOnRecordedPath = hasPushedAircraft;
    const route = isAircraftOnRecordedPath ? null : createReturnRoute(unit);
    unit.history = undefined;
    return route;
  }

  function endJourney(unit: FleetUnit, state: 'standby' | 'stored'): void {
    unit.state = state;
    unit.stateAt = now();
    unit.reference = unit.profile = unit.search = null;
    unit.history = undefined;
  }

  /** Moves a vehicle to its bay at once. It appears there when the bay is free. */
  function placeInBay(unit: FleetUnit): void {
    unit.actor = unit.object;
    detachJobModel(unit);
    applyGroundPose(unit.object, unit.home);
    resetBaggageTrain(unit.object);
    startState(unit, 'unplaced', unit.home);
    unit.reference = unit.profile = null;
    unit.history = unit.portal = undefined;
  }

  // ── Routes ──

  /** Decides how a vehicle continues: on its route, on a new one, or out of the way of an aircraft or vehicle. */
  function updateRoute(unit: FleetUnit): void {
    if (unit.state === 'exiting' && !unit.route && now() - unit.stateAt > PORTAL_S.maxWithoutRoute) {
      giveUpHidingPlaces(unit);
      return;
    }
    if (unit.isLeavingAircraftPath) {
      const isAircraftComingToEndOfRoute = crossings.endsInReportedAircraftPath(unit);
      const isWayOutGood = !isAircraftComingToEndOfRoute && unit.blocked < STUCK_S.onRoute;
      if (isWayOutGood) return;
      if (isAircraftComingToEndOfRoute) unit.searchedWayOutAt = undefined; // the next search must not wait
      unit.route = null;
      unit.isLeavingAircraftPath = undefined;
      unit.blocked = 0;
    }
    const isStopped = !unit.route || unit.blocked > STUCK_S.inTheWay || crossings.mustStopForAircraft(unit, unit.route);
    const isStillBraking = isStopped && unit.route !== null && unit.speed > 0;
    if (isStillBraking) return;
    if (isStopped && crossings.standsInAircraftPath(unit) && getOutOfAircraftPath(unit)) return;
    const mustStillWaitAside = meetings.waitAsideOrResume(unit);
    if (mustStillWaitAside) return;
    if (!unit.route) findRoute(unit);
    const maxBlockedS = unit.cachedReturn ? STUCK_S.retracing : STUCK_S.onRoute;
    if (unit.route && unit.blocked >= maxBlockedS) handleBlockedRoute(unit, unit.route);
  }

  /** Makes a vehicle leave the path of an aircraft, backwards if that is quick enough. Returns false if it cannot. */
  function getOutOfAircraftPath(unit: FleetUnit): boolean {
    const canReverseInTime = crossings.canReverseOut(unit);
    if (canReverseInTime && meetings.changeDirectionInAircraftPath(unit)) return true;
    if (searchWayOutOfAircraftPath(unit)) return true;
    return meetings.changeDirectionInAircraftPath(unit); // reversing is late, but better than standing still
  }

  /** Lets a vehicle continue on its saved route, or search for a path to its target. */
  function findRoute(unit: FleetUnit): void {
    resumeSavedRouteIfFree(unit);
    if (unit.route) return;
    if (!unit.search && now() >= unit.retryAt) startSearchIfWorthwhile(unit);
    if (unit.search?.status === 'blocked') handleFailedSearch(unit);
  }

  function handleBlockedRoute(unit: FleetUnit, route: RoutePoint[]): void {
    const isWaitingForAircraft = isInAircraftPath(route[unit.routeIndex], unit);
    if (isWaitingForAircraft) {
      unit.blocked = 0;
      return;
    }
    if (meetings.stopDrivingBack(unit)) return;
    if (unit.cachedReturn && meetings.solveBlockage(unit)) return;
    countFailureAtSamePlace(unit);
    abandonRoute(unit, route);
  }

  function abandonRoute(unit: FleetUnit, route: RoutePoint[]): void {
    if (shouldTryRouteAgain(unit))
      unit.savedReturn = { route, index: unit.routeIndex, cachedReturn: unit.cachedReturn };
    unit.route = unit.search = null;
    unit.cachedReturn = unit.goalVersion = undefined;
    unit.blocked = 0;
    unit.retryAt = now() + RETRY_S.stuck;
  }

  function countFailureAtSamePlace(unit: FleetUnit): void {
    const { point } = groundPoseOf(unit.object);
    const isStuckHereAgain = unit.stuckPoint !== undefined && distance(unit.stuckPoint, point) < SAME_PLACE_M;
    if (isStuckHereAgain) unit.failures = (unit.failures ?? 0) + 1;
    unit.stuckPoint = point;
  }

  /**
   * Whether a blocked vehicle should continue on the same route when the obstacle has gone. All other vehicles search
   * for a new path.
   */
  function shouldTryRouteAgain({ kind, cachedReturn, routeIndex, lastResumedIndex }: FleetUnit): boolean {
    const isRouteHardToReplace = cachedReturn || kind === 'baggage';
    const hasTriedAgainAtSamePoint = lastResumedIndex === routeIndex;
    return isRouteHardToReplace && !hasTriedAgainAtSamePoint;
  }

  function resumeSavedRouteIfFree(unit: FleetUnit): void {
    const { savedReturn } = unit;
    if (!savedReturn) return;
    const { route, index, cachedReturn } = savedReturn;
    if (!canMove(route[index].point, route[index].yaw, unit, MARGIN.usual)) return;
    unit.route = route;
    unit.routeIndex = unit.lastResumedIndex = index;
    unit.cachedReturn = cachedReturn;
    unit.search = null;
    unit.savedReturn = undefined;
  }

  // ── Searches ──

  /** Returns `canPoint` for one vehicle. Undefined if the owner of the fleet has no such test. */
  const createPointTest = (unit: FleetUnit) => isPointFree && ((point: PlanPoint) => isPointFree(point, unit));

  /** Creates the test that a path search applies to each pose. */
  function createSearchTest(unit: FleetUnit): MoveTest {
    const isClearOfBays = createBayTest(unit);
    const isReachedBeforeAircraft = createAircraftPathTest(unit);
    const isFree: MoveTest = (point, yaw) =>
      isClearOfBays(point, yaw) && isReachedBeforeAircraft(point, yaw) && canMove(point, yaw, unit, MARGIN.wide);
    return allowForBentTrain(unit.object, createPointTest(unit), isFree);
  }

  /** Rejects poses in the bays of other vehicles, because these may come home meanwhile. */
  function createBayTest(unit: FleetUnit): MoveTest {
    const { point: start, yaw: startYaw } = groundPoseOf(unit.object);
    const ownFootprint = serviceFootprint(start, startYaw, unit.kind);
    const baysToAvoid = units
      .filter((other) => other !== unit)
      .map(({ home }) => serviceFootprint(home.point, home.yaw, home.kind))
      .filter((bay) => !orientedBoxesOverlap(bay, ownFootprint));
    const footprint = createOrientedBox();
    return (point, yaw) => {
      serviceFootprint(point, yaw, unit.kind, BAY_ROOM_M, footprint);
      for (const bay of baysToAvoid) if (orientedBoxesOverlap(bay, footprint)) return false;
      return true;
    };
  }

  /**
   * If a vehicle stands in the path of an aircraft, rejects poses that the aircraft reaches before the vehicle. If the
   * aircraft comes too soon for that, accepts all poses.
   */
  function createAircraftPathTest(unit: FleetUnit): MoveTest {
    const start = groundPoseOf(unit.object);
    const hasTimeToLeave = isInAircraftPath(start, unit) && !isInAircraftPath(start, unit, START_DELAY_S);
    if (!hasTimeToLeave) return () => true;
    return (point, yaw) => {
      const arrivesAfterS = distance(start.point, point) / DRIVE.speedMps + START_DELAY_S;
      return !isInAircraftPath({ point, yaw }, unit, arrivesAfterS);
    };
  }

  /**
   * Begins a search for the shortest path out of an aircraft's path. Returns false if the vehicle may not search now.
   */
  function searchWayOutOfAircraftPath(unit: FleetUnit): boolean {
    if (!aircraftPaths || !crossings.maySearchWayOut(unit)) return false;
    unit.search = createWayOutSearch({
      aircraftPaths,
      object: unit.object,
      kind: unit.kind,
      ownAircraft: unit.reference,
      speedMps: DRIVE.speedMps,
      canMove: createSearchTest(unit),
      mayStillBeInPathWhenAircraftArrives: true,
      clock,
    });
    unit.route = null;
    unit.givingWay = unit.savedReturn = unit.cachedReturn = undefined;
    unit.blocked = unit.speed = 0;
    unit.isLeavingAircraftPath = true;
    unit.searchedWayOutAt = now();
    return true;
  }

  /** Begins a search for a path to the vehicle's target, unless the search would only fail again. */
  function startSearchIfWorthwhile(unit: FleetUnit): void {
    const start = groundPoseOf(unit.object);
    const obstacleVersion = getObstacleVersion(start.point) + getObstacleVersion(unit.target.point);
    const { goalVersion: obstacleVersionAtLastFailure } = unit;
    const haveObstaclesMoved = obstacleVersion !== obstacleVersionAtLastFailure;
    if (!haveObstaclesMoved && now() < unit.retryAt + RETRY_S.evenIfUnchanged) return;
    unit.searchVersion = obstacleVersion;
    unit.searchStarted = now();
    unit.search = createFleetRouteSearch({
      ...start,
      target: unit.target,
      kind: unit.kind,
      canMove: createSearchTest(unit),
      canPoint: createPointTest(unit),
      clock,
    });
  }

  function handleFailedSearch(unit: FleetUnit): void {
    unit.search = null;
    if (unit.isLeavingAircraftPath) {
      unit.isLeavingAircraftPath = undefined;
      return;
    }
    unit.failures = (unit.failures ?? 0) + 1;
    // The next search starts after RETRY_S.blocked if an obstacle has moved since this one began, and otherwise only
    // after another RETRY_S.evenIfUnchanged.
    unit.goalVersion = unit.searchVersion;
    unit.retryAt = now() + RETRY_S.blocked;
  }

  /**
   * Continues the search of one vehicle. Vehicles in the path of an aircraft come first. All others take turns. Returns
   * the number of iterations that the search was allowed to use, or 0 if no vehicle is searching.
   */
  function advanceSearch(maxIterations: number): number {
    if (maxIterations <= 0) return 0;
    const unit = nextUnitLeavingAircraftPath(units) ?? nextUnitWithSearch(units);
    if (!unit?.search) return 0;
    const { search } = unit;
    const status = search.step(maxIterations);
    if (status === 'blocked') handleFailedSearch(unit);
    if (status === 'ready') followFoundPath(unit, search.path!);
    return maxIterations;
  }

  function followFoundPath(unit: FleetUnit, path: readonly GroundPose[]): void {
    recordCurrentPose(unit);
    unit.route = shapeRouteSpeeds(path);
    unit.routeIndex = 1;
    unit.search = null;
    // The saved route continues at the place that the vehicle is now leaving, so it is of no use any more.
    unit.savedReturn = unit.lastResumedIndex = undefined;
  }

  // ── Driving ──

  /**
   * Whether the route is blocked a few metres ahead. The vehicle then slows down, so that it can follow a walking
   * person without stopping again and again.
   */
  function isWayAheadBlocked(unit: FleetUnit, route: readonly RoutePoint[]): boolean {
    if (now() >= (unit.checksAheadAt ?? 0)) {
      unit.checksAheadAt = now() + LOOK_AHEAD.everyS;
      unit.isWayAheadBlocked = !isFreeAt(poseAhead(unit, route), unit);
    }
    return unit.isWayAheadBlocked === true;
  }

  /** Returns the first point of the route that is LOOK_AHEAD.m away, or the end of the route. */
  function poseAhead({ object, routeIndex }: FleetUnit, route: readonly RoutePoint[]): GroundPose {
    const { point: from } = groundPoseOf(object);
    const isAhead = ({ point }: GroundPose, index: number) =>
      index >= routeIndex && distance(from, point) >= LOOK_AHEAD.m;
    return route.find(isAhead) ?? route[route.length - 1];
  }

  function isFreeAt({ point, yaw }: GroundPose, unit: FleetUnit): boolean {
    // For a baggage train only the front is tested, because the carts will follow on a different curve.
    if (unit.kind === 'baggage') return isPointFree?.(point, unit) ?? true;
    return canMove(point, yaw, unit, MARGIN.usual);
  }

  function drive(unit: FleetUnit, dt: number): void {
    const { route } = unit;
    if (!route || !isUnderWay(unit) || meetings.mustLetOthersDriveAround(unit)) return;
    if (unit.routeIndex >= route.length) {
      stopAtEndOfRoute(unit);
      return;
    }
    if (!crossings.mustStopForAircraft(unit, route)) {
      const maxMps = isWayAheadBlocked(unit, route) ? LOOK_AHEAD.speedMps : DRIVE.speedMps;
      driveUnit(unit, route, dt, canMove, maxMps);
    } else if (unit.speed > 0) driveUnit(unit, route, dt, canMove, 0); // the vehicle brakes
    if (unit.speed > 0) unit.movedAt = now();
  }

  function stopAtEndOfRoute(unit: FleetUnit): void {
    unit.route = null;
    unit.speed = 0;
    if (unit.givingWay) return;
    if (unit.isLeavingAircraftPath) {
      unit.isLeavingAircraftPath = undefined;
      return;
    }
    if (unit.state === 'returning') endJourney(unit, 'standby');
    else if (unit.state === 'inbound') unit.state = 'arrived';
    else if (unit.state === 'exiting') waitAtHidingPlace(unit);
  }

  // ── Hiding places (portals) ──

  function waitAtHidingPlace(unit: FleetUnit): void {
    unit.state = 'at-portal';
    unit.portalAt = now();
    unit.visibilityAt = undefined;
    unit.hiddenSince = undefined;
  }

  function giveUpHidingPlaces(unit: FleetUnit): void {
    unit.portal = undefined;
    unit.portalRetryAt = Infinity;
    if (distanceFromBay(unit) <= AT_BAY_M.exactly) endJourney(unit, 'standby');
    else returnHome(unit);
  }

  /**
   * Sends a vehicle that has done a job to a hiding place under a boarding bridge. Another vehicle of its kind must be
   * waiting in the same zone.
   */
  function sendToHidingPlaceIfSpare(unit: FleetUnit): void {
    const { kind, home, used: jobCount, portalRetryAt: nextAttemptAt = 0 } = unit;
    if (portals.length === 0 || kind === 'patrol' || jobCount === 0 || now() < nextAttemptAt) return;
    const hasSubstitute = units.some(
      (other) => other !== unit && other.state === 'standby' && other.kind === kind && other.home.zone === home.zone,
    );
    if (!hasSubstitute) return;
    unit.portal = portals
      .filter((portal) => portal.kind === kind && portal.zone === home.zone)
      .sort((a, b) => distance(a.point, home.point) - distance(b.point, home.point))
      .find(({ point, yaw }) => canMove(point, yaw, unit, MARGIN.wide));
    if (unit.portal) sendTo(unit, unit.portal, 'exiting');
    else unit.portalRetryAt = now() + RETRY_S.portal;
  }

  /**
   * Removes a vehicle from the apron when the boarding bridge hides it from the camera. A vehicle that stays in sight
   * for too long drives home instead.
   */
  function storeOnceHidden(unit: FleetUnit): void {
    const { visibilityAt: nextCheckAt = 0, portalAt: arrivedAt } = unit;
    if (now() < nextCheckAt) return;
    unit.visibilityAt = now() + PORTAL_S.checkEvery;
    const isHidden = isOccluded(unit, unit.portal!);
    unit.hiddenSince = isHidden ? (unit.hiddenSince ?? now()) : undefined;
    if (unit.hiddenSince !== undefined) {
      if (now() - unit.hiddenSince >= PORTAL_S.storeAfter) endJourney(unit, 'stored');
    } else if (now() - arrivedAt! > PORTAL_S.giveUpAfter) giveUpHidingPlaces(unit);
  }

  return {
    sendTo,
    returnHome,
    placeInBay,
    updateRoute,
    advanceSearch,
    drive,
    sendToHidingPlaceIfSpare,
    storeOnceHidden,
  };
}

/** Hides the model that was drawn at the aircraft during the job, and separates the vehicle from it. */
export function detachJobModel(unit: FleetUnit): void {
  const jobModel = unit.source;
  if (!jobModel) return;
  jobModel.visible = false;
  delete jobModel.userData.serviceFleetId;
  unit.source = null;
}
