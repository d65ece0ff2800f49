import { distanceBetweenM, type FlatPoint, type MappedRide, STOP_RADIUS_M } from './planned-way';
import {
  findPositionsOnFoot,
  isBehindSlowestVehicle,
  MIN_EVIDENCE_MS,
  MIN_GAP_MS,
  type Movement,
  maxWalkM,
  type Position,
} from './recent-movement';
import type { StopVisits } from './stop-visits';

/** Checks whether the traveller is on a certain ride, has got off, or is not on board after all. */

const MAX_ROUTE_DISTANCE_M = 60; // a traveller farther away from the vehicle's route is not on the vehicle
/**
 * A passenger may move at an angle to the planned route. At least this share of the distance must lead along the route.
 */
const MIN_PROGRESS_RATIO = 0.3;

const isOnRoute = (ride: MappedRide, { point, accuracyM }: Position): boolean =>
  ride.distanceFromRouteM(point) < MAX_ROUTE_DISTANCE_M + accuracyM;

/** Whether the traveller is in the vehicle on its way to the exit stop. They can't change to another ride there. */
export const isBetweenStops = (ride: MappedRide, latest: Position, { reachedExitStopAfter }: StopVisits): boolean =>
  reachedExitStopAfter === undefined && isOnRoute(ride, latest);

// ── Moving along the ride ──

/** Whether a movement that brought the traveller `progressM` metres forward on the ride led along it, not across it. */
function isMostlyForward(progressM: number, fromPoint: FlatPoint, latest: Position): boolean {
  const minProgressM = MIN_PROGRESS_RATIO * distanceBetweenM(fromPoint, latest.point) - latest.accuracyM;
  return progressM > minProgressM;
}

/** Whether the traveller has moved along the ride from a point to their latest position. */
export function hasMovedAlongRide(ride: MappedRide, fromPoint: FlatPoint, latest: Position): boolean {
  const startM = Math.max(0, ride.distanceAlongRouteM(fromPoint));
  const reachedM = Math.max(0, ride.distanceAlongRouteM(latest.point));
  return isOnRoute(ride, latest) && isMostlyForward(reachedM - startM, fromPoint, latest);
}

/** Like `hasMovedAlongRide`, for the ride that the traveller awaits. Its vehicle may first drive in any direction. */
export function hasDepartedOnRide(ride: MappedRide, fromPoint: FlatPoint, latest: Position): boolean {
  if (!ride.isDirectionUnknownAt(latest.point)) return hasMovedAlongRide(ride, fromPoint, latest);
  const startM = distanceBetweenM(ride.boardingStop, fromPoint);
  const reachedM = distanceBetweenM(ride.boardingStop, latest.point);
  return isOnRoute(ride, latest) && isMostlyForward(reachedM - startM, fromPoint, latest);
}

/**
 * Like `hasMovedAlongRide`, for a ride after the displayed one. The traveller may have taken the displayed ride first, so
 * only their way from the boarding stop counts.
 */
export function hasMovedAlongLaterRide(ride: MappedRide, from: Position, latest: Position): boolean {
  const hadTimeForEarlierRide = latest.at - from.at > MIN_GAP_MS;
  const wasBeforeBoardingStop = ride.distanceAlongRouteM(from.point) <= 0;
  const hasLeftBoardingStop = distanceBetweenM(ride.boardingStop, latest.point) > STOP_RADIUS_M + latest.accuracyM;
  const hasBoardedSince = hadTimeForEarlierRide && wasBeforeBoardingStop && hasLeftBoardingStop;
  const rideStart = hasBoardedSince ? ride.boardingStop : from.point;
  return hasMovedAlongRide(ride, rideStart, latest);
}

// ── Not on board ──

/** Whether the traveller has got off at the exit stop. */
export function hasGotOff(ride: MappedRide, movement: Movement, { reachedExitStopAfter }: StopVisits): boolean {
  if (reachedExitStopAfter === undefined) return false;
  const { latest } = movement;
  const distanceFromExitM = ({ point }: Position) => distanceBetweenM(ride.exitStop, point);
  const maxDistanceOnFootM = STOP_RADIUS_M + maxWalkM(latest.at - reachedExitStopAfter);
  const isStillInVehicle = isOnRoute(ride, latest) && distanceFromExitM(latest) >= maxDistanceOnFootM;
  if (isStillInVehicle) return false;
  return findPositionsOnFoot(movement).some((from) => {
    const progressM = distanceFromExitM(from) - distanceFromExitM(latest);
    return isBehindSlowestVehicle(from, latest, progressM);
  });
}

/** Whether the traveller, who is at the boarding stop, has stayed there for longer than any vehicle. */
function hasStayedAtBoardingStop({ boardingStop }: MappedRide, movement: Movement): boolean {
  const { latest } = movement;
  const distanceFromStopM = ({ point }: Position) => distanceBetweenM(boardingStop, point);
  return findPositionsOnFoot(movement).some((from) => {
    const progressM = distanceFromStopM(latest) - distanceFromStopM(from);
    return isBehindSlowestVehicle(from, latest, progressM);
  });
}

/** Whether the traveller has been away from the vehicle's route for so long that it can't be a GPS error. */
function isAwayFromRoute(ride: MappedRide, { latest, earlier }: Movement): boolean {
  const positions = [...earlier, latest];
  const lastOnRoute = positions.findLast((position) => isOnRoute(ride, position));
  const awaySince = lastOnRoute ? lastOnRoute.at : positions[0]!.at;
  return latest.at - awaySince > MIN_EVIDENCE_MS.usual;
}

/** Whether the traveller is so far from the vehicle's route, and for so long, that they can't be in the vehicle. */
function hasLeftRoute(ride: MappedRide, movement: Movement): boolean {
  if (!ride.isRouteKnown || !isAwayFromRoute(ride, movement)) return false;
  const { latest } = movement;
  const isBeforeBoardingStop = ride.distanceAlongRouteM(latest.point) < 0;
  if (isBeforeBoardingStop) return true;
  const progressM = 0; // movement away from the vehicle's route is no progress
  return findPositionsOnFoot(movement).some((from) => isBehindSlowestVehicle(from, latest, progressM));
}

/** Whether the traveller is not in the vehicle, although the guidance displays them on board. */
export function isOutsideVehicle(ride: MappedRide, movement: Movement, { reachedExitStopAfter }: StopVisits): boolean {
  const isAtBoardingStop = distanceBetweenM(ride.boardingStop, movement.latest.point) < STOP_RADIUS_M;
  if (isAtBoardingStop) return hasStayedAtBoardingStop(ride, movement);
  const mayHaveReachedExitStop = reachedExitStopAfter !== undefined;
  return !mayHaveReachedExitStop && hasLeftRoute(ride, movement);
}
