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

// Decides what happens when two vehicles block each other on their ways home: one of them drives back, and waits until
// the other one has passed. Vehicles also drive back to get out of the path of an aircraft.

/** Set while a vehicle drives back along its route, and then waits until another vehicle or an aircraft has passed. */
export type Retreat = {
  /** The route on which the vehicle continues afterwards. */
  interruptedRoute: RouteProgress;
  /** The next point of the route when the vehicle turned back. The vehicle continues when this point is free. */
  pointToBecomeFree: RoutePoint;
  /** When the vehicle continues even if `pointToBecomeFree` is not free. */
  waitsUntil: number;
  isForAircraft: boolean;
};

/** Two vehicles that have stopped this close to each other probably block each other. */
const NEAR_M = 30;
const DRIVES_BACK_M = { fromVehicle: 20, fromAircraft: 40 };
/** A vehicle that drives back out of the path of an aircraft stops this far outside it. */
const CLEAR_M = 5;
const MAX_WAIT_S = 60;
const SAME_M = 1e-6;

type MeetingOptions = {
  units: readonly FleetUnit[];
  now(): number;
  canMove: UnitMoveTest;
  /** Whether an aircraft will roll over a place. */
  isInAircraftPath(place: GroundPose, unit: FleetUnit): boolean;
  /** Distance that a vehicle must drive from a point to be out of the paths of all aircraft, in metres. */
  metresToEdgeOfAircraftPath(point: PlanPoint, unit: FleetUnit): number;
};

export function createMeetings({ units, now, canMove, isInAircraftPath, metresToEdgeOfAircraftPath }: MeetingOptions) {
  /**
   * Solves the problem that a blocked vehicle and another one nearby block each other. The blocked vehicle drives back,
   * or waits if the other one is already making room. Returns false if no other vehicle has stopped nearby, or if the
   * blocked one cannot drive back. Each vehicle drives back only once on a journey.
   */
  function tryResolvingDeadlock(blockedUnit: FleetUnit): boolean {
    if (blockedUnit.hasRetreatedForVehicle) return false;
    const otherUnit = units.find((unit) => unit !== blockedUnit && isHeldUp(unit) && areNear(unit, blockedUnit));
    if (!otherUnit) return false;
    const isOtherMakingRoom = otherUnit.retreat !== undefined;
    if (isOtherMakingRoom) {
      restartBlockedTimer(blockedUnit);
      return true;
    }
    blockedUnit.hasRetreatedForVehicle = true;
    return tryRetreating(blockedUnit, 'vehicle');
  }

  /**
   * Makes a vehicle reverse along its route, so that an aircraft or another vehicle can pass. Returns false if the
   * vehicle cannot reverse, or if it has already done so.
   */
  function tryRetreating(unit: FleetUnit, passing: 'aircraft' | 'vehicle'): boolean {
    const interruptedRoute = currentRouteOf(unit) ?? unit.savedReturn;
    if (unit.retreat || !interruptedRoute) return false;
    const isForAircraft = passing === 'aircraft';
    const retreatPath = isForAircraft
      ? findRetreatPathFromAircraft(unit, interruptedRoute)
      : findRetreatPath(unit, interruptedRoute, DRIVES_BACK_M.fromVehicle);
    const canReverse = retreatPath.length >= 2; // the first pose is the one where the vehicle stands
    if (!canReverse) return false;
    const { resumeIndex } = retreatPath[retreatPath.length - 1];
    unit.retreat = createRetreat(interruptedRoute, resumeIndex!, isForAircraft);
    const isRetracingPath = !interruptedRoute.isRetracingPath; // the vehicle turns back
    setRoute(unit, { route: shapeRouteSpeeds(retreatPath), index: 1, isRetracingPath });
    unit.search = null;
    unit.savedReturn = undefined;
    unit.blocked = 0;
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

  /** Returns the poses of a vehicle that drives back along its route for `maxM` metres, beginning where it stands. */
  function findRetreatPath(unit: FleetUnit, interruptedRoute: RouteProgress, maxM: number): RecordedPose[] {
    const retreatPath: RecordedPose[] = [groundPoseOf(unit.object)];
    let metres = 0;
    for (let index = interruptedRoute.index - 1; index >= 0 && metres < maxM; index--) {
      const pose = retreatPoseAt(unit, interruptedRoute, index);
      if (!pose) break;
      metres += distance(retreatPath[retreatPath.length - 1].point, pose.point);
      retreatPath.push({ ...pose, resumeIndex: index + 1 });
    }
    return retreatPath;
  }

  /**
   * Returns the poses of a vehicle that drives back out of the path of an aircraft. Returns an empty list if the
   * vehicle would only get deeper into that path.
   */
  function findRetreatPathFromAircraft(unit: FleetUnit, interruptedRoute: RouteProgress): RecordedPose[] {
    const retreatPath = findRetreatPath(unit, interruptedRoute, DRIVES_BACK_M.fromAircraft);
    const firstOutsideIndex = retreatPath.findIndex((pose) => !isInAircraftPath(pose, unit));
    const staysInPath = firstOutsideIndex === -1;
    if (staysInPath) return getsCloserToEdge(unit, retreatPath) ? retreatPath : [];
    const endIndex = findIndexWellOutsideAircraftPath(unit, retreatPath, firstOutsideIndex);
    return retreatPath.slice(0, endIndex + 1);
  }

  /**
   * Returns the index of the pose at which a vehicle has driven CLEAR_M metres out of an aircraft's path. If the way
   * back ends or enters the path again before that, returns the last index outside the path.
   */
  function findIndexWellOutsideAircraftPath(
    unit: FleetUnit,
    retreatPath: readonly RecordedPose[],
    firstOutsideIndex: number,
  ): number {
    const lastInside = retreatPath[Math.max(0, firstOutsideIndex - 1)];
    let index = firstOutsideIndex;
    let metresOutside = distance(lastInside.point, retreatPath[index].point);
    while (metresOutside < CLEAR_M) {
      const next = retreatPath[index + 1];
      if (!next || isInAircraftPath(next, unit)) break;
      metresOutside += distance(retreatPath[index].point, next.point);
      index++;
    }
    return index;
  }

  /** Whether a way back ends closer to the edge of the aircraft's path than it begins. */
  function getsCloserToEdge(unit: FleetUnit, retreatPath: readonly RecordedPose[]): boolean {
    const start = retreatPath[0].point;
    const end = retreatPath[retreatPath.length - 1].point;
    return metresToEdgeOfAircraftPath(end, unit) < metresToEdgeOfAircraftPath(start, unit);
  }

  /** Whether a vehicle that has driven back must still wait there for the others to pass. */
  function mustStillWait(unit: FleetUnit, { pointToBecomeFree, waitsUntil }: Retreat): boolean {
    const isTurnBackPointFree =
      canMove(pointToBecomeFree.point, pointToBecomeFree.yaw, unit, MARGIN.wide) &&
      !isInAircraftPath(pointToBecomeFree, unit);
    return !isTurnBackPointFree && now() < waitsUntil;
  }

  /**
   * Whether a blocked vehicle must stand still, because another vehicle is driving around it, or is searching for a
   * path around it. If the blocked vehicle moved, it would get in the way of the other one.
   */
  function mustLetOthersDriveAround(unit: FleetUnit): boolean {
    const isBlocked = unit.blocked > 0;
    if (!isRetracingPath(unit) || !isBlocked) return false;
    return units.some((other) => isFindingWayAroundObstacle(other) && areNear(unit, other));
  }

  return { tryResolvingDeadlock, tryRetreating, mustStillWait, mustLetOthersDriveAround };
}

/** Stops a vehicle that is driving back for others, before it has reached the end of its way back. */
export function stopRetreating(unit: FleetUnit, retreatPath: readonly RoutePoint[], retreat: Retreat): void {
  const nextPose = retreatPath[unit.routeIndex];
  retreat.interruptedRoute.index = nextPose.resumeIndex!;
  unit.route = null;
  unit.speed = 0;
  unit.blocked = 0;
}

/** Lets a vehicle that has driven back for others continue on the route that it interrupted. */
export function resumeInterruptedRoute(unit: FleetUnit, { interruptedRoute }: Retreat): void {
  setRoute(unit, interruptedRoute);
  unit.retreat = undefined;
}

const areNear = (one: FleetUnit, other: FleetUnit): boolean =>
  distance(groundPoseOf(one.object).point, groundPoseOf(other.object).point) < NEAR_M;

/** Whether a vehicle on its way cannot continue, because it is blocked or lets others pass. */
function isHeldUp(unit: FleetUnit): boolean {
  const isBlocked = unit.blocked > 0;
  const isLettingOthersPass = unit.retreat !== undefined;
  return isUnderWay(unit) && (isBlocked || isLettingOthersPass);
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
 * Returns the pose that a vehicle takes at a point of its route when it drives back. A baggage train also needs the
 * poses of its carts there. Returns undefined if these were not recorded.
 */
function retreatPoseAt(
  { kind, history: recordedPath }: FleetUnit,
  { route }: RouteProgress,
  index: number,
): RecordedPose | undefined {
  const routePoint = route[index];
  const lacksCartPoses = kind === 'baggage' && !routePoint.train;
  if (!lacksCartPoses) return routePoint;
  return recordedPath?.findLast(({ point }) => distance(point, routePoint.point) < SAME_M);
}
