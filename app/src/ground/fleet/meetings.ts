import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { distance, type PlanPoint } from '../../core/plan';
import { groundPoseOf } from '../vehicles/motion';
import {
  currentRouteOf,
  type FleetUnit,
  isRetracingPath,
  isUnderWay,
  MARGIN,
  type RecordedPose,
  type RoutePoint,
  type RouteProgress,
  restartBlockedTimer,
  setRoute,
  shapeRouteSpeeds,
  type UnitMoveTest,
} from './fleet-unit';

// Decides what happens when two vehicles block each other on their ways home: one of them retreats, so that the other
// one can pass. Vehicles also retreat to get out of the path of an aircraft.

/**
 * The retreat of a vehicle: it drives back along its route, waits until another vehicle or an aircraft has passed, and
 * then continues on the interrupted route.
 */
export type Retreat = {
  interruptedRoute: RouteProgress;
  /**
   * The route point to which the vehicle was driving when it turned back. As soon as this point is free, the vehicle
   * continues on the interrupted route.
   */
  pointToBecomeFree: RoutePoint;
  /** When the vehicle continues even if `pointToBecomeFree` is not free. */
  waitsUntil: number;
  isForAircraft: boolean;
};

/**
 * Two vehicles that have stopped this close to each other probably block each other. Also used for detours: a vehicle
 * counts as driving around an obstacle while it is this close to the place where it got stuck.
 */
const NEAR_M = 30;
/** Maximum length of a retreat. */
const MAX_RETREAT_M = { fromVehicle: 20, fromAircraft: 40 };
/** A vehicle that retreats out of the path of an aircraft stops this far outside it. */
const OUTSIDE_AIRCRAFT_PATH_M = 5;
const MAX_WAIT_S = 60;
/** Points that are closer together than this are the same one. */
const SAME_POINT_M = 1e-6;

type MeetingOptions = {
  units: readonly FleetUnit[];
  now(): number;
  canMove: UnitMoveTest;
  /** Whether an aircraft will roll over a place. */
  isInAircraftPath(place: GroundPose, unit: FleetUnit): boolean;
  /** Distance that a vehicle must drive from a point to be out of the paths of all aircraft, in metres. */
  metresToLeaveAircraftPath(point: PlanPoint, unit: FleetUnit): number;
};

export function createMeetings({ units, now, canMove, isInAircraftPath, metresToLeaveAircraftPath }: MeetingOptions) {
  /**
   * Solves the problem that a blocked vehicle and another one nearby block each other. The blocked vehicle retreats, or
   * waits if the other one is already retreating. Returns false if no other vehicle has stopped nearby, or if the
   * blocked one cannot retreat. Each vehicle does this only once on a journey.
   */
  function tryResolvingDeadlock(blockedUnit: FleetUnit): boolean {
    if (blockedUnit.hasRetreatedForVehicle) return false;
    const otherUnit = units.find((unit) => unit !== blockedUnit && isHeldUp(unit) && areNear(unit, blockedUnit));
    if (!otherUnit) return false;
    const isOtherRetreating = otherUnit.retreat !== undefined;
    if (isOtherRetreating) {
      restartBlockedTimer(blockedUnit);
      return true;
    }
    blockedUnit.hasRetreatedForVehicle = true;
    return tryRetreating(blockedUnit, 'vehicle');
  }

  /**
   * Makes a vehicle drive back along its route, so that an aircraft or another vehicle can pass. Returns false if the
   * vehicle cannot drive back, or if it is already retreating.
   */
  function tryRetreating(unit: FleetUnit, passing: 'aircraft' | 'vehicle'): boolean {
    const { savedReturn: routeToRetry } = unit;
    const interruptedRoute = currentRouteOf(unit) ?? routeToRetry;
    if (unit.retreat || !interruptedRoute) return false;
    const isForAircraft = passing === 'aircraft';
    const retreatPath = isForAircraft
      ? findRetreatPathFromAircraft(unit, interruptedRoute)
      : findRetreatPath(unit, interruptedRoute, MAX_RETREAT_M.fromVehicle);
    const canDriveBack = retreatPath.length >= 2; // the first pose is the one where the vehicle stands
    if (!canDriveBack) return false;
    const { resumeIndex } = retreatPath[retreatPath.length - 1];
    unit.retreat = createRetreat(interruptedRoute, resumeIndex!, isForAircraft);
    // A vehicle that turns back on a new route retraces its path. One that already did so drives away from home again.
    const wasRetracingPath = interruptedRoute.isRetracingPath;
    setRoute(unit, { route: shapeRouteSpeeds(retreatPath), index: 1, isRetracingPath: !wasRetracingPath });
    unit.search = null;
    unit.savedReturn = undefined;
    restartBlockedTimer(unit);
    return true;
  }

  function createRetreat(interruptedRoute: RouteProgress, resumeIndex: number, isForAircraft: boolean): Retreat {
    const { route, index: nextIndex } = interruptedRoute;
    const lastIndex = route.length - 1;
    return {
      interruptedRoute: { ...interruptedRoute, index: resumeIndex },
      pointToBecomeFree: route[Math.min(nextIndex, lastIndex)], // a vehicle that has just arrived has no next point
      waitsUntil: now() + MAX_WAIT_S,
      isForAircraft,
    };
  }

  /**
   * Returns the path of a vehicle that drives back along its route for up to `maxM` metres. It begins at the vehicle.
   */
  function findRetreatPath(unit: FleetUnit, interruptedRoute: RouteProgress, maxM: number): RecordedPose[] {
    const retreatPath: RecordedPose[] = [groundPoseOf(unit.object)];
    let metres = 0;
    for (let index = interruptedRoute.index - 1; index >= 0 && metres < maxM; index--) {
      const pose = findRetreatPose(unit, interruptedRoute.route[index]);
      if (!pose) break;
      metres += distance(retreatPath[retreatPath.length - 1].point, pose.point);
      retreatPath.push({ ...pose, resumeIndex: index + 1 });
    }
    return retreatPath;
  }

  /**
   * Returns the path on which a vehicle drives back along its route, out of the path of an aircraft. Returns an empty
   * list if the vehicle would only get deeper into the aircraft's path.
   */
  function findRetreatPathFromAircraft(unit: FleetUnit, interruptedRoute: RouteProgress): RecordedPose[] {
    const retreatPath = findRetreatPath(unit, interruptedRoute, MAX_RETREAT_M.fromAircraft);
    const firstOutsideIndex = retreatPath.findIndex((pose) => !isInAircraftPath(pose, unit));
    const staysInAircraftPath = firstOutsideIndex === -1;
    if (staysInAircraftPath) return getsCloserToEdgeOfAircraftPath(unit, retreatPath) ? retreatPath : [];
    const endIndex = findIndexWellOutsideAircraftPath(unit, retreatPath, firstOutsideIndex);
    return retreatPath.slice(0, endIndex + 1);
  }

  /**
   * Returns the index of the pose at which a retreating vehicle is OUTSIDE_AIRCRAFT_PATH_M metres outside an aircraft's
   * path. If the retreat ends or enters the aircraft's path again before that, returns the last index outside it.
   */
  function findIndexWellOutsideAircraftPath(
    unit: FleetUnit,
    retreatPath: readonly RecordedPose[],
    firstOutsideIndex: number,
  ): number {
    const lastInside = retreatPath[Math.max(0, firstOutsideIndex - 1)];
    let index = firstOutsideIndex;
    let metresOutside = distance(lastInside.point, retreatPath[index].point);
    while (metresOutside < OUTSIDE_AIRCRAFT_PATH_M) {
      const next = retreatPath[index + 1];
      if (!next || isInAircraftPath(next, unit)) break;
      metresOutside += distance(retreatPath[index].point, next.point);
      index++;
    }
    return index;
  }

  /** Whether a vehicle is closer to the edge of an aircraft's path at the end of its retreat than at the beginning. */
  function getsCloserToEdgeOfAircraftPath(unit: FleetUnit, retreatPath: readonly RecordedPose[]): boolean {
    const start = retreatPath[0].point;
    const end = retreatPath[retreatPath.length - 1].point;
    return metresToLeaveAircraftPath(end, unit) < metresToLeaveAircraftPath(start, unit);
  }

  /** Whether a vehicle at the end of its retreat must still wait for the others to pass. */
  function mustStillWait(unit: FleetUnit, { pointToBecomeFree, waitsUntil }: Retreat): boolean {
    const isPointFree =
      canMove(pointToBecomeFree.point, pointToBecomeFree.yaw, unit, MARGIN.wide) &&
      !isInAircraftPath(pointToBecomeFree, unit);
    return !isPointFree && now() < waitsUntil;
  }

  /**
   * Whether a blocked vehicle that retraces its path must stand still, because another vehicle is driving around it, or
   * is searching for a path around it. If the blocked vehicle moved, it would get in the way of the other one.
   */
  function mustLetOthersDriveAround(unit: FleetUnit): boolean {
    const isBlocked = unit.blocked > 0;
    if (!isRetracingPath(unit) || !isBlocked) return false;
    return units.some((other) => isFindingWayAroundObstacle(other) && areNear(unit, other));
  }

  return { tryResolvingDeadlock, tryRetreating, mustStillWait, mustLetOthersDriveAround };
}

/**
 * Stops a retreating vehicle before the end of its way back. The vehicle waits there for the others to pass, and then
 * continues on the interrupted route.
 */
export function stopDrivingBack(unit: FleetUnit, retreatPath: readonly RoutePoint[], retreat: Retreat): void {
  const nextPose = retreatPath[unit.routeIndex];
  retreat.interruptedRoute.index = nextPose.resumeIndex!;
  unit.route = null;
  unit.speed = 0;
  restartBlockedTimer(unit);
}

/** Ends a vehicle's retreat: the vehicle continues on the route that it interrupted. */
export function resumeInterruptedRoute(unit: FleetUnit, { interruptedRoute }: Retreat): void {
  setRoute(unit, interruptedRoute);
  unit.retreat = undefined;
}

const areNear = (one: FleetUnit, other: FleetUnit): boolean =>
  distance(groundPoseOf(one.object).point, groundPoseOf(other.object).point) < NEAR_M;

/** Whether a vehicle on its way cannot continue, because it is blocked or retreating. */
function isHeldUp(unit: FleetUnit): boolean {
  const isBlocked = unit.blocked > 0;
  const isRetreating = unit.retreat !== undefined;
  return isUnderWay(unit) && (isBlocked || isRetreating);
}

/**
 * Whether a vehicle that got stuck now follows another route, or searches for one, and is still near the place where it
 * got stuck.
 */
function isFindingWayAroundObstacle(unit: FleetUnit): boolean {
  const { stuckPoint, search, route } = unit;
  if (!stuckPoint || isRetracingPath(unit) || !isUnderWay(unit)) return false;
  const hasOrSeeksNewRoute = route !== null || search !== null;
  return hasOrSeeksNewRoute && distance(stuckPoint, groundPoseOf(unit.object).point) < NEAR_M;
}

/**
 * Returns the pose of a retreating vehicle at a point of its route. A baggage train can only drive back to a pose for
 * which the poses of its carts are known. Returns undefined if these were not recorded.
 */
function findRetreatPose({ kind, history: recordedPath }: FleetUnit, routePoint: RoutePoint): RecordedPose | undefined {
  const lacksCartPoses = kind === 'baggage' && !routePoint.train;
  if (!lacksCartPoses) return routePoint;
  return recordedPath?.findLast(({ point }) => distance(point, routePoint.point) < SAME_POINT_M);
}
