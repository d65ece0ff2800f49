import { Vector3 } from 'three';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { distance, type PlanPoint } from '../../core/plan';
import { orientedBoxesOverlap, serviceFootprint } from '../routing/boxes';
import { createFleetRouteSearch } from '../routing/fleet-route-search';
import type { AircraftPaths } from '../routing/known-ways';
import { type Clock, createRoundRobin, type MoveTest } from '../routing/search';
import { createWayOutSearch } from '../routing/way-out-search';
import { copyBaggageTrainState } from '../vehicles/baggage-train';
import { createTestWhileTrainStraightens } from '../vehicles/bent-train';
import { copyGroundPose, groundPoseOf } from '../vehicles/motion';
import { createCrossings } from './crossings';
import {
  createReturnRoute,
  DRIVE,
  driveUnit,
  type FleetUnit,
  type FleetUnitState,
  isUnderWay,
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
  canPoint?(point: PlanPoint, unit: FleetUnit): boolean;
  /** Returns a version of everything near a point. The version changes when something there has moved. */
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
  const nextSearching = createRoundRobin<FleetUnit>(({ search }) => search?.status === 'pending');
  const nextSearchingInAircraftPath = createRoundRobin<FleetUnit>(
    ({ search, isLeavingAircraftPath }) => isLeavingAircraftPath === true && search?.status === 'pending',
  );
  const crossings = createCrossings({ aircraftPaths, now });
  const { isInPath: isInAircraftPath, metresToEdgeOfAircraftPath } = crossings;
  const meetings = createMeetings({ units, now, canMove, isInAircraftPath, metresToEdgeOfAircraftPath });
  const distanceFromBay = ({ object, home }: FleetUnit) => distance(groundPoseOf(object).point, home.point);

  function sendTo(unit: FleetUnit, target: GroundPose, state: FleetUnitState): void {
    const leavesBay = unit.state === 'standby' && distanceFromBay(unit) <= AT_BAY_M.leaving;
    const turnsBackOnWayHome = unit.state === 'returning' && state === 'inbound';
    if (leavesBay) {
      unit.history = [];
      recordHistory(unit);
    } else if (turnsBackOnWayHome) {
      // A vehicle drives home along its recorded path, so that path must begin at the vehicle's bay. The rest of the
      // way home, reversed, leads from the bay to here.
      const restOfWayHome = unit.route?.slice(unit.routeIndex);
      const pathFromBayToHere = restOfWayHome?.reverse();
      unit.history = pathFromBayToHere;
    }
    if (!isUnderWay(unit)) unit.movedAt = now();
    unit.target = copyGroundPose(target);
    unit.state = state;
    unit.stateAt = unit.retryAt = now();
    resetDriving(unit);
  }

  /** Clears a vehicle's route, and what is stored about obstacles on it, before a new journey. */
  function resetDriving(unit: FleetUnit): void {
    unit.route = unit.search = null;
    unit.stuckPoint = unit.savedReturn = unit.resumedIndex = unit.cachedReturn = unit.goalVersion = undefined;
    unit.givingWay = unit.hasGivenWay = unit.isLeavingAircraftPath = unit.nextPathsCheckAt = undefined;
    unit.blocked = unit.speed = unit.failures = 0;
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

  function returnHome(unit: FleetUnit): void {
    const isDrawnByJobModel = unit.actor !== unit.object;
    if (isDrawnByJobModel) restoreOwnModel(unit);
    // After a pushback, the aircraft stands on the tug's recorded path home.
    const metresFromWhereWorkBegan = distance(groundPoseOf(unit.object).point, unit.target.point);
    const hasPushedAircraft = unit.kind === 'tug' && unit.state === 'working' && metresFromWhereWorkBegan > PUSHED_M;
    if (hasPushedAircraft) unit.history = undefined;
    recordCurrentPose(unit);
    detachJobModel(unit);
    sendTo(unit, unit.home, 'returning');
    const recordedWayHome = createReturnRoute(unit);
    unit.route = recordedWayHome;
    unit.routeIndex = 1;
    const isOnRecordedWayHome = recordedWayHome !== null;
    unit.cachedReturn = isOnRecordedWayHome;
    unit.history = undefined;
  }

  function endJourney(unit: FleetUnit, state: 'standby' | 'stored'): void {
    unit.state = state;
    unit.stateAt = now();
    unit.reference = unit.profile = unit.search = null;
    unit.history = undefined;
  }

  // ── Routes ──

  function updateRoute(unit: FleetUnit): void {
    if (unit.state === 'exiting' && !unit.route && now() - unit.stateAt > PORTAL_S.maxWithoutRoute) {
      giveUpHidingPlaces(unit);
      return;
    }
    if (unit.isLeavingAircraftPath) {
      // Whether an aircraft is now coming to the place where this route ends.
      const endsInPath = crossings.endsInPath(unit);
      if (unit.blocked < STUCK_S.onRoute && !endsInPath) return;
      if (endsInPath) unit.searchedWayOutAt = undefined;
      unit.route = null;
      unit.isLeavingAircraftPath = undefined;
      unit.blocked = 0;
    }
    const isStopped = !unit.route || unit.blocked > STUCK_S.inTheWay || mustStopForAircraft(unit, unit.route);
    if (isStopped) {
      if (unit.route && unit.speed > 0) return; // the vehicle brakes first
      if (crossings.standsInPath(unit)) {
        if (!crossings.canReverseOut(unit) && searchWayOutOfAircraftPath(unit)) return;
        if (meetings.changeDirectionInAircraftPath(unit) || searchWayOutOfAircraftPath(unit)) return;
      }
    }
    const mustStillWaitAside = meetings.waitAsideOrResume(unit);
    if (mustStillWaitAside) return;
    if (!unit.route) resumeSavedRouteIfFree(unit);
    if (!unit.route && !unit.search && now() >= unit.retryAt) startSearch(unit);
    if (unit.search?.status === 'blocked') handleFailedSearch(unit);
    if (unit.route && unit.blocked >= (unit.cachedReturn ? STUCK_S.retracing : STUCK_S.onRoute)) {
      if (isInAircraftPath(unit.route[unit.routeIndex], unit)) {
        unit.blocked = 0; // the vehicle is not blocked, it only waits until an aircraft has passed
        return;
      }
      if (meetings.stopDrivingBack(unit) || (unit.cachedReturn && meetings.settleWhoGivesWay(unit))) return;
      abandonBlockedRoute(unit, unit.route);
    }
  }

  function resumeSavedRouteIfFree(unit: FleetUnit): void {
    const { savedReturn } = unit;
    if (!savedReturn) return;
    const { route, index, cachedReturn } = savedReturn;
    if (!canMove(route[index].point, route[index].yaw, unit, false)) return;
    unit.route = route;
    unit.routeIndex = unit.resumedIndex = index;
    unit.cachedReturn = cachedReturn;
    unit.search = null;
    unit.savedReturn = undefined;
  }

  function abandonBlockedRoute(unit: FleetUnit, route: RoutePoint[]): void {
    const { point } = groundPoseOf(unit.object);
    if (unit.stuckPoint && distance(unit.stuckPoint, point) < SAME_PLACE_M) unit.failures = (unit.failures ?? 0) + 1;
    unit.stuckPoint = point;
    // Vehicles on their recorded path home, and all baggage trains, continue on the same route when the obstacle has
    // gone. All other vehicles search for a new path.
    const keepsRoute = unit.cachedReturn || unit.kind === 'baggage';
    const isStoppedAgainAtSamePoint = unit.resumedIndex === unit.routeIndex;
    if (keepsRoute && !isStoppedAgainAtSamePoint)
      unit.savedReturn = { route, index: unit.routeIndex, cachedReturn: unit.cachedReturn };
    unit.route = unit.search = null;
    unit.cachedReturn = unit.goalVersion = undefined;
    unit.blocked = 0;
    unit.retryAt = now() + RETRY_S.stuck;
  }

  /**
   * Creates the test of whether a searched path may lead through a pose. The path must not lead through the bay of
   * another vehicle, because that vehicle may come home meanwhile. If the searching vehicle stands in the path of an
   * aircraft, it must also get out of that path in time.
   */
  function createSearchTest(unit: FleetUnit): MoveTest {
    const start = groundPoseOf(unit.object);
    const outline = serviceFootprint(start.point, start.yaw, unit.kind);
    const baysToAvoid = units
      .filter((other) => other !== unit)
      .map(({ home }) => serviceFootprint(home.point, home.yaw, home.kind))
      .filter((bay) => !orientedBoxesOverlap(bay, outline));
    const isInPathOnlyAtStart = isInAircraftPath(start, unit) && !isInAircraftPath(start, unit, START_DELAY_S);
    const isFreeForTractor = isPointFree && ((point: PlanPoint) => isPointFree(point, unit));
    const canDriveWhileTrainIsBent = createTestWhileTrainStraightens(unit.object, isFreeForTractor);
    return (point, yaw) => {
      const isFreeForBentTrain = canDriveWhileTrainIsBent(point, yaw);
      const needsUsualTest = isFreeForBentTrain === undefined;
      if (!needsUsualTest) return isFreeForBentTrain;
      serviceFootprint(point, yaw, unit.kind, BAY_ROOM_M, outline);
      for (const bay of baysToAvoid) if (orientedBoxesOverlap(bay, outline)) return false;
      if (isInPathOnlyAtStart) {
        const arrivesAfterS = distance(start.point, point) / DRIVE.speedMps + START_DELAY_S;
        if (isInAircraftPath({ point, yaw }, unit, arrivesAfterS)) return false;
      }
      return canMove(point, yaw, unit, true);
    };
  }

  /**
   * Whether a vehicle may search for a path out of an aircraft's way. It must wait for a while after each such search.
   * Baggage trains never search for one, because they can only get home on their recorded path.
   */
  const maySearchWayOut = ({ kind, searchedWayOutAt = -Infinity }: FleetUnit) =>
    kind !== 'baggage' && now() >= searchedWayOutAt + RETRY_S.blocked;
  function mustStopForAircraft(unit: FleetUnit, route: readonly RoutePoint[]): boolean {
    const canLeavePathOnNewRoute = maySearchWayOut(unit);
    return crossings.mustStopForAircraft(unit, route, canLeavePathOnNewRoute);
  }

  /** Begins a search for the shortest path out of an aircraft's path. Returns false if the vehicle may not search now. */
  function searchWayOutOfAircraftPath(unit: FleetUnit): boolean {
    const { object, kind, reference } = unit;
    if (!aircraftPaths || !maySearchWayOut(unit)) return false;
    unit.search = createWayOutSearch({
      aircraftPaths,
      object,
      kind,
      ownAircraft: reference,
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

  function startSearch(unit: FleetUnit): void {
    const versionNearVehicle = getObstacleVersion(groundPoseOf(unit.object).point);
    const versionNearTarget = getObstacleVersion(unit.target.point);
    const obstacleVersion = versionNearVehicle + versionNearTarget;
    const { goalVersion: obstacleVersionAtFailure } = unit;
    const isUnchangedSinceFailure = obstacleVersion === obstacleVersionAtFailure;
    if (isUnchangedSinceFailure && now() < unit.retryAt + RETRY_S.evenIfUnchanged) return;
    unit.searchVersion = obstacleVersion;
    unit.searchStarted = now();
    unit.search = createFleetRouteSearch({
      ...groundPoseOf(unit.object),
      target: unit.target,
      kind: unit.kind,
      canMove: createSearchTest(unit),
      canPoint: isPointFree && ((point) => isPointFree(point, unit)),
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
    // The next search starts when an obstacle has moved since this search began, or after a longer wait.
    const obstacleVersionAtStart = unit.searchVersion;
    unit.goalVersion = obstacleVersionAtStart;
    unit.retryAt = now() + RETRY_S.blocked;
  }

  /**
   * Continues the search of one vehicle. Vehicles in the path of an aircraft come first. All others take turns. Returns
   * the number of iterations used.
   */
  function advanceSearch(budget: number): number {
    const unit = budget > 0 ? (nextSearchingInAircraftPath(units) ?? nextSearching(units)) : undefined;
    if (!unit?.search) return 0;
    if (unit.search.step(budget) === 'blocked') handleFailedSearch(unit);
    else if (unit.search.path) {
      recordCurrentPose(unit);
      unit.route = shapeRouteSpeeds(unit.search.path);
      unit.routeIndex = 1;
      unit.search = null;
      // The saved route continues at the place that the vehicle is now leaving, so it is of no use any more.
      unit.savedReturn = unit.resumedIndex = undefined;
    }
    return budget;
  }

  /**
   * Whether the route is blocked a few metres ahead. The vehicle then slows down, so that it can follow a walking
   * person without stopping again and again.
   */
  function isWayAheadBlocked(unit: FleetUnit, route: readonly RoutePoint[]): boolean {
    if (now() < (unit.checksAheadAt ?? 0)) return unit.isWayAheadBlocked === true;
    unit.checksAheadAt = now() + LOOK_AHEAD.everyS;
    const { point: from } = groundPoseOf(unit.object);
    const poseAhead = route.find(
      ({ point }, index) => index >= unit.routeIndex && distance(from, point) >= LOOK_AHEAD.m,
    );
    const { point, yaw } = poseAhead ?? route[route.length - 1];
    const isStrict = false;
    // For a baggage train only the front is tested, because the carts will follow on a different curve.
    unit.isWayAheadBlocked =
      unit.kind === 'baggage' ? isPointFree?.(point, unit) === false : !canMove(point, yaw, unit, isStrict);
    return unit.isWayAheadBlocked;
  }

  function drive(unit: FleetUnit, dt: number): void {
    const { route } = unit;
    if (!route || !isUnderWay(unit) || meetings.isAnotherVehicleDrivingAround(unit)) return;
    if (unit.routeIndex < route.length) {
      const isStopping = mustStopForAircraft(unit, route);
      let maxMps = 0;
      if (!isStopping) maxMps = isWayAheadBlocked(unit, route) ? LOOK_AHEAD.speedMps : DRIVE.speedMps;
      if (!isStopping || unit.speed > 0) driveUnit(unit, route, dt, canMove, maxMps);
      if (unit.speed > 0) unit.movedAt = now();
    } else stopAtEndOfRoute(unit);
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
    else Object.assign(unit, { state: 'at-portal', portalAt: now(), visibilityAt: undefined, hiddenSince: undefined });
  }

  // ── Portals ──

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
      .find(({ point, yaw }) => canMove(point, yaw, unit, true));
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
    updateRoute,
    advanceSearch,
    drive,
    sendToHidingPlaceIfSpare,
    storeOnceHidden,
  };
}

/** Hides the second model of a vehicle, which was drawn at the aircraft during the job. */
export function detachJobModel(unit: FleetUnit): void {
  const jobModel = unit.source;
  if (!jobModel) return;
  jobModel.visible = false;
  delete jobModel.userData.serviceFleetId;
  unit.source = null;
}
