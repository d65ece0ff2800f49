import { AT_STOP_RADIUS_M, distanceBetweenM, type FlatPoint, type MappedRide } from './planned-way';
import {
  isTooSlowForVehicle,
  MIN_EVIDENCE_MS,
  MIN_GAP_MS,
  type Movement,
  maxWalkM,
  type Position,
} from './recent-movement';
import type { StopVisits } from './stop-visits';

/** Checks whether the traveller is on a certain ride, has got off, or has not boarded after all. */

const MAX_ROUTE_DISTANCE_M = 60; // a traveller farther away from the vehicle's route is not on the vehicle
/** Shortest time that a ride takes. If the traveller boarded a vehicle less than this ago, they are still on it. */
const MIN_PREVIOUS_RIDE_MS = MIN_GAP_MS;
/**
 * The traveller counts as riding only if at least this share of their movement is progress along the route. The share
 * is low, because the vehicle may take a detour to its next stop.
 */
const MIN_PROGRESS_RATIO = 0.3;

const isOnRoute = (ride: MappedRide, { point, accuracyM }: Position): boolean =>
  ride.minDistanceFromRouteM(point) < MAX_ROUTE_DISTANCE_M + accuracyM;

/**
 * Whether the traveller is still on the vehicle's route and can't have reached the exit stop yet. While this is true,
 * they can't change to another ride.
 */
export function isOnWayToExitStop(ride: MappedRide, latest: Position, { earliestExitAt }: StopVisits): boolean {
  const mayHaveReachedExitStop = earliestExitAt !== undefined;
  return !mayHaveReachedExitStop && isOnRoute(ride, latest);
}

// ── Moving along the ride ──

/**
 * Whether the traveller has moved forward along the ride's route since `fromPoint`, apart from small detours.
 * `progressM` is how far they have advanced along the route.
 */
function isMovingForward(progressM: number, fromPoint: FlatPoint, latest: Position): boolean {
  const minProgressM = MIN_PROGRESS_RATIO * distanceBetweenM(fromPoint, latest.point) - latest.accuracyM;
  return progressM > minProgressM;
}

/** Whether the traveller has moved along the ride from a point to their latest position. */
export function hasMovedAlongRide(ride: MappedRide, fromPoint: FlatPoint, latest: Position): boolean {
  const distanceAlongRideM = (point: FlatPoint) => Math.max(0, ride.distanceAlongRouteM(point));
  const progressM = distanceAlongRideM(latest.point) - distanceAlongRideM(fromPoint);
  return isOnRoute(ride, latest) && isMovingForward(progressM, fromPoint, latest);
}

/**
 * Whether the traveller has departed on the ride that they were waiting for. Near the boarding stop, it may be unknown
 * in which direction the route leads. There, each movement away from the stop counts as progress.
 */
export function hasDepartedOnRide(ride: MappedRide, fromPoint: FlatPoint, latest: Position): boolean {
  if (!ride.isRouteDirectionUnknownAt(latest.point)) return hasMovedAlongRide(ride, fromPoint, latest);
  const distanceFromStopM = (point: FlatPoint) => distanceBetweenM(ride.boardingStop, point);
  const progressM = distanceFromStopM(latest.point) - distanceFromStopM(fromPoint);
  return isOnRoute(ride, latest) && isMovingForward(progressM, fromPoint, latest);
}

/**
 * Whether the traveller may have come to the ride's boarding stop by another vehicle, and then departed on this ride.
 * `boardingPosition` is where they boarded the first vehicle.
 */
function mayHaveChangedToRide(ride: MappedRide, boardingPosition: Position, latest: Position): boolean {
  const hadTimeForPreviousRide = latest.at - boardingPosition.at > MIN_PREVIOUS_RIDE_MS;
  const wasBeforeBoardingStop = ride.distanceAlongRouteM(boardingPosition.point) <= 0;
  const hasLeftBoardingStop = distanceBetweenM(ride.boardingStop, latest.point) > AT_STOP_RADIUS_M + latest.accuracyM;
  return hadTimeForPreviousRide && wasBeforeBoardingStop && hasLeftBoardingStop;
}

/**
 * Like `hasMovedAlongRide`, for a ride that comes after the one that the guidance displays. If the traveller may have
 * taken another vehicle to the boarding stop of the later ride, only their movement from that stop counts.
 */
export function hasMovedAlongLaterRide(laterRide: MappedRide, boardingPosition: Position, latest: Position): boolean {
  const mayHaveChangedVehicle = mayHaveChangedToRide(laterRide, boardingPosition, latest);
  const startPoint = mayHaveChangedVehicle ? laterRide.boardingStop : boardingPosition.point;
  return hasMovedAlongRide(laterRide, startPoint, latest);
}

// ── Not on board ──

/**
 * Whether the traveller did not get off at the exit stop after all: they are on the vehicle's route, and farther from
 * the stop than they can have walked since `earliestExitAt`.
 */
function hasStayedInVehicle(ride: MappedRide, latest: Position, earliestExitAt: number): boolean {
  const maxDistanceOnFootM = AT_STOP_RADIUS_M + maxWalkM(latest.at - earliestExitAt);
  const isTooFarToWalk = distanceBetweenM(ride.exitStop, latest.point) >= maxDistanceOnFootM;
  return isTooFarToWalk && isOnRoute(ride, latest);
}

/** Whether the traveller has got off at the exit stop. */
export function hasGotOff(ride: MappedRide, movement: Movement, { earliestExitAt }: StopVisits): boolean {
  const { latest } = movement;
  if (earliestExitAt === undefined || hasStayedInVehicle(ride, latest, earliestExitAt)) return false;
  // In the vehicle, the traveller keeps coming nearer to the exit stop. Once they stop doing so, they have got off.
  const distanceToExitM = ({ point }: Position) => distanceBetweenM(ride.exitStop, point);
  const progressTowardsExitM = (from: Position) => distanceToExitM(from) - distanceToExitM(latest);
  return isTooSlowForVehicle(movement, progressTowardsExitM);
}

/** Whether the traveller has been at the boarding stop for longer than a vehicle waits there. */
function hasStayedAtBoardingStop({ boardingStop }: MappedRide, movement: Movement): boolean {
  const distanceFromStopM = ({ point }: Position) => distanceBetweenM(boardingStop, point);
  const progressAwayFromStopM = (from: Position) => distanceFromStopM(movement.latest) - distanceFromStopM(from);
  return isTooSlowForVehicle(movement, progressAwayFromStopM);
}

/** Whether the traveller has been away from the vehicle's route for so long that it can't be due to GPS errors. */
function hasBeenAwayFromRoute(ride: MappedRide, { latest, earlier }: Movement): boolean {
  const positions = [...earlier, latest];
  const lastOnRoute = positions.findLast((position) => isOnRoute(ride, position));
  const awaySince = lastOnRoute ? lastOnRoute.at : positions[0]!.at;
  return latest.at - awaySince > MIN_EVIDENCE_MS.usual;
}

/** Whether the traveller is so far from the vehicle's route, and for so long, that they can't be in the vehicle. */
function hasLeftRoute(ride: MappedRide, movement: Movement): boolean {
  if (!ride.isRouteKnown || !hasBeenAwayFromRoute(ride, movement)) return false;
  const isBeforeBoardingStop = ride.distanceAlongRouteM(movement.latest.point) < 0;
  if (isBeforeBoardingStop) return true;
  const noProgress = () => 0; // a traveller away from the route makes no progress along it
  return isTooSlowForVehicle(movement, noProgress);
}

/** Whether the traveller has not boarded the vehicle after all, although the guidance displays them on board. */
export function hasNotBoarded(ride: MappedRide, movement: Movement, { earliestExitAt }: StopVisits): boolean {
  const isAtBoardingStop = distanceBetweenM(ride.boardingStop, movement.latest.point) < AT_STOP_RADIUS_M;
  if (isAtBoardingStop) return hasStayedAtBoardingStop(ride, movement);
  // If the traveller has been near the exit stop, they probably did board. `hasGotOff` detects when they get off.
  const hasBeenNearExitStop = earliestExitAt !== undefined;
  return !hasBeenNearExitStop && hasLeftRoute(ride, movement);
}
