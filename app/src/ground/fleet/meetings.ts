import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { distance, type PlanPoint } from '../../core/plan';
import { groundPoseOf } from '../vehicles/motion';
import {
  type FleetUnit,
  isUnderWay,
  MARGIN,
  type RecordedPose,
  type RoutePoint,
  restartBlockedTime,
  type SavedRoute,
  shapeRouteSpeeds,
  type UnitMoveTest,
} from './fleet-unit';

// Decides what happens when two vehicles block each other on their ways home: one of them drives back, and waits until
// the other one has passed. Vehicles also drive back to get out of the path of an aircraft.

/**
 * Set while a vehicle drives back along its route, and then waits until another vehicle or an aircraft has passed.
 * Afterwards the vehicle continues on `route`, towards the point `resumeIndex`.
 */
export type GivingWay = {
  route: RoutePoint[];
  resumeIndex: number;
  cachedReturn?: boolean;
  /** The next point of the route when the vehicle turned back. The vehicle continues when this point is free. */
  turnBackPoint: RoutePoint;
  /** When the vehicle continues even if `turnBackPoint` is not free. */
  waitsUntil: number;
  isForAircraft: boolean;
};

const MEETS_M = 30;
const DRIVES_BACK_M = { fromVehicle: 20, fromAircraft: 40 };
/** A vehicle that drives back out of the path of an aircraft stops this far outside it. */
const CLEAR_M = 5;
const MAX_WAIT_S = 60;
const SAME_M = 1e-6;

export function createMeetings({
  units,
  now,
  canMove,
  isInAircraftPath,
  metresToEdgeOfAircraftPath,
}: {
  units: readonly FleetUnit[];
  now(): number;
  canMove: UnitMoveTest;
  /** Whether an aircraft will roll over a place. */
  isInAircraftPath(place: GroundPose, unit: FleetUnit): boolean;
  /** Distance that a vehicle must drive from a point to be out of the paths of all aircraft, in metres. */
  metresToEdgeOfAircraftPath(point: PlanPoint, unit: FleetUnit): number;
}) {
  const areNear = (one: FleetUnit, other: FleetUnit): boolean =>
    distance(groundPoseOf(one.object).point, groundPoseOf(other.object).point) < MEETS_M;

  /**
   * Makes a blocked vehicle drive back for another one that has stopped nearby, because they probably block each other.
   * If the other one is already making room, this one waits. Returns false if there is no such vehicle, or if this one
   * cannot drive back, or has already done so on this journey.
   */
  function letStoppedVehiclePass(unit: FleetUnit): boolean {
    if (!unit.route || unit.hasDrivenBackForVehicle) return false;
    const hasStopped = ({ blocked, givingWay }: FleetUnit) => blocked > 0 || givingWay !== undefined;
    const stoppedVehicle = units.find(
      (other) => other !== unit && isUnderWay(other) && hasStopped(other) && areNear(unit, other),
    );
    if (!stoppedVehicle) return false;
    const isOtherMakingRoom = stoppedVehicle.givingWay !== undefined;
    if (isOtherMakingRoom) {
      restartBlockedTime(unit);
      return true;
    }
    unit.hasDrivenBackForVehicle = true;
    return driveBackFor(unit, 'vehicle');
  }

  /**
   * Gets a vehicle out of the path of an aircraft on its own route. The vehicle reverses, or drives forwards again if
   * it was reversing already. Returns false if it cannot reverse.
   */
  function reverseOrResumeRoute(unit: FleetUnit): boolean {
    const { givingWay } = unit;
    const hasTurnedBack = givingWay !== undefined;
    if (!hasTurnedBack) return driveBackFor(unit, 'aircraft');
    stopDrivingBack(unit);
    resumeRoute(unit, givingWay);
    return true;
  }

  /**
   * Makes a vehicle reverse along its route, so that an aircraft or another vehicle can pass. Returns false if it
   * cannot reverse.
   */
  function driveBackFor(unit: FleetUnit, passing: 'aircraft' | 'vehicle'): boolean {
    const interruptedRoute = currentOrSavedRoute(unit);
    if (unit.givingWay || !interruptedRoute) return false;
    const isForAircraft = passing === 'aircraft';
    const wayBack = isForAircraft
      ? findWayBackFromAircraft(unit, interruptedRoute)
      : findWayBack(unit, interruptedRoute, DRIVES_BACK_M.fromVehicle);
    const pointsDrivenBack = wayBack.length - 1; // the first pose is the one where the vehicle stands
    if (pointsDrivenBack < 1) return false;
    const { route, index, cachedReturn: isRetracing } = interruptedRoute;
    const endOfWayBackIndex = index - pointsDrivenBack;
    const hasJustArrived = index === route.length;
    unit.givingWay = {
      route,
      resumeIndex: endOfWayBackIndex + 1,
      cachedReturn: isRetracing,
      turnBackPoint: hasJustArrived ? route[index - 1] : route[index],
      waitsUntil: now() + MAX_WAIT_S,
      isForAircraft,
    };
    unit.route = shapeRouteSpeeds(wayBack);
    unit.routeIndex = 1;
    unit.cachedReturn = !isRetracing;
    unit.search = null;
    unit.savedReturn = undefined;
    unit.blocked = 0;
    return true;
  }

  /** Returns the poses of a vehicle that drives back along its route for `maxM` metres, beginning where it stands. */
  function findWayBack(unit: FleetUnit, interruptedRoute: SavedRoute, maxM: number): RecordedPose[] {
    const wayBack: RecordedPose[] = [groundPoseOf(unit.object)];
    let metres = 0;
    for (let index = interruptedRoute.index - 1; index >= 0 && metres < maxM; index--) {
      const pose = poseOnWayBack(unit, interruptedRoute, index);
      if (!pose) break;
      metres += distance(wayBack[wayBack.length - 1].point, pose.point);
      wayBack.push(pose);
    }
    return wayBack;
  }

  /**
   * Returns the poses of a vehicle that drives back out of the path of an aircraft. They end CLEAR_M outside that path,
   * or earlier if the way back enters the path again. Returns an empty list if the vehicle would only get deeper into
   * the path.
   */
  function findWayBackFromAircraft(unit: FleetUnit, interruptedRoute: SavedRoute): RecordedPose[] {
    const wayBack = findWayBack(unit, interruptedRoute, DRIVES_BACK_M.fromAircraft);
    const firstOutside = wayBack.findIndex((pose) => !isInAircraftPath(pose, unit));
    const staysInPath = firstOutside === -1;
    if (staysInPath) return getsCloserToEdge(unit, wayBack) ? wayBack : [];

    const metresFromPrevious = (index: number) =>
      index === 0 ? 0 : distance(wayBack[index - 1].point, wayBack[index].point);
    let end = firstOutside;
    let metresOutside = metresFromPrevious(firstOutside);
    while (metresOutside < CLEAR_M && end + 1 < wayBack.length && !isInAircraftPath(wayBack[end + 1], unit)) {
      end++;
      metresOutside += metresFromPrevious(end);
    }
    return wayBack.slice(0, end + 1);
  }

  /** Whether a way back ends closer to the edge of the aircraft's path than it begins. */
  function getsCloserToEdge(unit: FleetUnit, wayBack: readonly RecordedPose[]): boolean {
    const start = wayBack[0].point;
    const end = wayBack[wayBack.length - 1].point;
    return metresToEdgeOfAircraftPath(end, unit) < metresToEdgeOfAircraftPath(start, unit);
  }

  /** Stops a vehicle that is driving back, and lets it wait there. Returns false if it was not driving back. */
  function stopDrivingBack(unit: FleetUnit): boolean {
    const { givingWay } = unit;
    if (!givingWay || !unit.route) return false;
    // `resumeIndex` was set as if the vehicle would reverse the whole way. It stops earlier, so it must continue
    // towards the point that it has passed last. Example: it was to reverse from point 9 to point 6, and to continue
    // towards point 7. If it stops between the points 8 and 7, it has not reached two points, and continues
    // towards point 8.
    const endOfWayBackIndex = givingWay.resumeIndex - 1;
    const pointsNotReached = unit.route.length - unit.routeIndex;
    const lastPassedIndex = endOfWayBackIndex + pointsNotReached;
    givingWay.resumeIndex = lastPassedIndex;
    unit.route = null;
    unit.speed = 0;
    unit.blocked = 0;
    return true;
  }

  /** Returns true while a vehicle that has driven back must wait. After that, gives it its original route again. */
  function waitAsideOrResume(unit: FleetUnit): boolean {
    const { givingWay } = unit;
    const isStillDrivingBack = unit.route !== null;
    if (!givingWay || isStillDrivingBack) return false;
    const { turnBackPoint, waitsUntil } = givingWay;
    const isTurnBackPointFree =
      canMove(turnBackPoint.point, turnBackPoint.yaw, unit, MARGIN.wide) && !isInAircraftPath(turnBackPoint, unit);
    const mustStillWait = !isTurnBackPointFree && now() < waitsUntil;
    if (!mustStillWait) resumeRoute(unit, givingWay);
    return mustStillWait;
  }

  function resumeRoute(unit: FleetUnit, { route, resumeIndex, cachedReturn }: GivingWay): void {
    unit.route = route;
    unit.routeIndex = resumeIndex;
    unit.cachedReturn = cachedReturn;
    unit.givingWay = undefined;
  }

  /**
   * Whether a blocked vehicle must stand still, because another vehicle is driving around it, or is searching for a
   * path around it. If the blocked vehicle moved, it would get in the way of the other one.
   */
  function mustLetOthersDriveAround(unit: FleetUnit): boolean {
    const { cachedReturn: isRetracing, blocked: blockedS } = unit;
    if (!isRetracing || blockedS === 0) return false;
    return units.some((other) => isDrivingAroundObstacle(other) && areNear(unit, other));
  }

  return {
    letStoppedVehiclePass,
    reverseOrResumeRoute,
    stopDrivingBack,
    waitAsideOrResume,
    mustLetOthersDriveAround,
  };
}

/**
 * Returns the route on which a vehicle drives or, if it has none, the one on which an obstacle stopped it. Undefined if
 * there is neither.
 */
const currentOrSavedRoute = ({ route, routeIndex, cachedReturn, savedReturn }: FleetUnit): SavedRoute | undefined =>
  route ? { route, index: routeIndex, cachedReturn } : savedReturn;

/**
 * Whether a vehicle that got stuck now follows another route, or searches for one, and is still near the place where it
 * got stuck.
 */
function isDrivingAroundObstacle(unit: FleetUnit): boolean {
  const { stuckPoint, cachedReturn: isRetracing, search, route } = unit;
  if (!stuckPoint || isRetracing || !isUnderWay(unit)) return false;
  const hasNewPath = search !== null || route !== null;
  return hasNewPath && distance(stuckPoint, groundPoseOf(unit.object).point) < MEETS_M;
}

/**
 * Returns the pose that a vehicle takes at a point of its route when it drives back. A baggage train also needs the
 * poses of its carts there. These are only known where they were recorded. Undefined if they were not.
 */
function poseOnWayBack(
  { kind, history: recordedPath }: FleetUnit,
  { route, cachedReturn: isRetracing }: SavedRoute,
  index: number,
): RecordedPose | undefined {
  const routePoint = route[index];
  const includesCarts = isRetracing === true; // such a route was made from the recorded path
  const needsCarts = kind === 'baggage' && !includesCarts;
  if (!needsCarts) return routePoint;
  return recordedPath?.findLast(({ point }) => distance(point, routePoint.point) < SAME_M);
}
