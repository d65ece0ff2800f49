import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { distance, type PlanPoint } from '../../core/plan';
import { groundPoseOf } from '../vehicles/motion';
import {
  type FleetUnit,
  isUnderWay,
  MARGIN,
  type RecordedPose,
  type RoutePoint,
  type SavedRoute,
  shapeRouteSpeeds,
  type UnitMoveTest,
} from './fleet-unit';

// Decides what happens when two vehicles block each other on their ways home: one of them drives back, and waits until
// the other has passed. Vehicles also drive back to get out of the path of an aircraft.

/**
 * The interrupted route of a vehicle that drives back, and then waits until another vehicle or an aircraft has passed.
 * The vehicle turned back on its way to `turnBackPoint`. When that point is free, the vehicle continues.
 */
export type GivingWay = SavedRoute & { turnBackPoint: RoutePoint; waitsUntil: number; isForAircraft: boolean };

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
   * Solves a blockage between two vehicles that are on their ways home: one of them must drive back. Returns false if
   * no other vehicle is blocked nearby, or if this vehicle has already driven back on this journey.
   */
  function solveBlockage(unit: FleetUnit): boolean {
    if (!unit.route || unit.hasGivenWay) return false;
    const stoppedVehicle = units.find(
      (other) => other !== unit && isUnderWay(other) && (other.blocked > 0 || other.givingWay) && areNear(unit, other),
    );
    if (!stoppedVehicle) return false;
    if (stoppedVehicle.givingWay) {
      unit.blocked = 0; // this vehicle waits, because the other one is already making room
      return true;
    }
    unit.hasGivenWay = true;
    return driveBack(unit, 'vehicle');
  }

  /**
   * Makes a vehicle in the path of an aircraft change its direction: it drives back along its route, or forwards again
   * if it was driving back. Returns false if it cannot drive back.
   */
  function changeDirectionInAircraftPath(unit: FleetUnit): boolean {
    const { givingWay } = unit;
    if (!givingWay) return driveBack(unit, 'aircraft');
    stopDrivingBack(unit);
    resumeRoute(unit, givingWay);
    return true;
  }

  /**
   * Makes a vehicle reverse along its route, or along the one on which an obstacle stopped it. Returns false if it
   * cannot.
   */
  function driveBack(unit: FleetUnit, givesWayTo: 'aircraft' | 'vehicle'): boolean {
    const interruptedRoute = unit.route
      ? { route: unit.route, index: unit.routeIndex, cachedReturn: unit.cachedReturn }
      : unit.savedReturn;
    if (unit.givingWay || !interruptedRoute) return false;
    const isForAircraft = givesWayTo === 'aircraft';
    const wayBack = isForAircraft
      ? findWayBackFromAircraft(unit, interruptedRoute)
      : findWayBack(unit, interruptedRoute, DRIVES_BACK_M.fromVehicle);
    const pointsDrivenBack = wayBack.length - 1; // the first pose is the one where the vehicle stands
    if (pointsDrivenBack < 1) return false;
    const { route, index } = interruptedRoute;
    const endOfWayBackIndex = index - pointsDrivenBack;
    const hasJustArrived = index === route.length;
    unit.givingWay = {
      ...interruptedRoute,
      index: endOfWayBackIndex + 1,
      turnBackPoint: hasJustArrived ? route[index - 1] : route[index],
      waitsUntil: now() + MAX_WAIT_S,
      isForAircraft,
    };
    unit.route = shapeRouteSpeeds(wayBack);
    unit.routeIndex = 1;
    unit.cachedReturn = !interruptedRoute.cachedReturn;
    unit.search = null;
    unit.savedReturn = undefined;
    unit.blocked = 0;
    return true;
  }

  /** Returns the poses of a vehicle that drives back along its route for `maxM` metres, beginning where it stands. */
  function findWayBack(unit: FleetUnit, { route, index, cachedReturn }: SavedRoute, maxM: number): RecordedPose[] {
    const wayBack: RecordedPose[] = [groundPoseOf(unit.object)];
    let metres = 0;
    for (let previous = index - 1; previous >= 0 && metres < maxM; previous--) {
      const pose = cachedReturn ? route[previous] : recordedPoseAt(unit, route[previous]);
      if (!pose) break;
      metres += distance(wayBack[wayBack.length - 1].point, pose.point);
      wayBack.push(pose);
    }
    return wayBack;
  }

  /**
   * Returns the poses of a vehicle that drives back out of the path of an aircraft. They end soon after the edge of
   * that path, because the route may enter the path again farther back. Returns an empty list if the vehicle would only
   * get deeper into the path.
   */
  function findWayBackFromAircraft(unit: FleetUnit, interruptedRoute: SavedRoute): RecordedPose[] {
    const wayBack = findWayBack(unit, interruptedRoute, DRIVES_BACK_M.fromAircraft);
    let metresOutsidePath = 0;
    for (let index = 1; index < wayBack.length; index++) {
      const isOutsidePath = !isInAircraftPath(wayBack[index], unit);
      if (metresOutsidePath > 0 && !isOutsidePath) return wayBack.slice(0, index);
      if (isOutsidePath) metresOutsidePath += distance(wayBack[index - 1].point, wayBack[index].point);
      if (metresOutsidePath >= CLEAR_M) return wayBack.slice(0, index + 1);
    }
    const metresToEdgeFrom = ({ point }: GroundPose) => metresToEdgeOfAircraftPath(point, unit);
    const getsCloserToEdge = metresToEdgeFrom(wayBack[wayBack.length - 1]) < metresToEdgeFrom(wayBack[0]);
    return metresOutsidePath > 0 || getsCloserToEdge ? wayBack : [];
  }

  /** Stops a vehicle that is driving back, and lets it wait there. Returns false if it was not driving back. */
  function stopDrivingBack(unit: FleetUnit): boolean {
    const { givingWay } = unit;
    if (!givingWay || !unit.route) return false;
    const endOfWayBackIndex = givingWay.index - 1;
    const pointsNotReached = unit.route.length - unit.routeIndex;
    const lastPassedIndex = endOfWayBackIndex + pointsNotReached;
    givingWay.index = lastPassedIndex;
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

  function resumeRoute(unit: FleetUnit, { route, index, cachedReturn }: GivingWay): void {
    unit.route = route;
    unit.routeIndex = index;
    unit.cachedReturn = cachedReturn;
    unit.givingWay = undefined;
  }

  /**
   * Whether a blocked vehicle must stand still, because another vehicle is driving around it, or is searching for a
   * path around it. If it moved, it would block that path.
   */
  function mustLetOthersDriveAround(unit: FleetUnit): boolean {
    const isBlockedOnRecordedPath = unit.cachedReturn && unit.blocked > 0;
    if (!isBlockedOnRecordedPath) return false;
    return units.some((other) => isDrivingAroundObstacle(other) && areNear(unit, other));
  }

  return {
    solveBlockage,
    changeDirectionInAircraftPath,
    stopDrivingBack,
    waitAsideOrResume,
    mustLetOthersDriveAround,
  };
}

/** Whether a vehicle got stuck, has left its route or searches for another one, and is still near the obstacle. */
function isDrivingAroundObstacle(unit: FleetUnit): boolean {
  const { stuckPoint, cachedReturn: isOnRecordedPath, search, route } = unit;
  if (!stuckPoint || isOnRecordedPath || !isUnderWay(unit)) return false;
  const hasNewPath = search !== null || route !== null;
  return hasNewPath && distance(stuckPoint, groundPoseOf(unit.object).point) < MEETS_M;
}

/**
 * Returns the pose that a vehicle takes at a point of its route when it drives back. For a baggage train, the pose must
 * be a recorded one, because only those include the carts.
 */
function recordedPoseAt({ kind, history }: FleetUnit, place: RoutePoint): RecordedPose | undefined {
  return kind === 'baggage' ? history?.findLast(({ point }) => distance(point, place.point) < SAME_M) : place;
}
