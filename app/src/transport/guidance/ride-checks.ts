import { distanceBetweenM, type FlatPoint, type MappedRide, STOP_RADIUS_M } from './planned-way';
import {
  hasFallenBehindVehicle,
  MIN_EVIDENCE_MS,
  MIN_GAP_MS,
  type Movement,
  maxWalkM,
  type Position,
} from './recent-movement';
import type { StopVisits } from './stop-visits';

/** Checks whether the traveller is on a certain ride, has got off, or has not boarded after all. */

const MAX_ROUTE_DISTANCE_M = 60; // a traveller farther away from the vehicle's route is not on the vehicle
/** Shortest time that a ride takes. If less has passed, the traveller can't have changed vehicles. */
const MIN_PREVIOUS_RIDE_MS = MIN_GAP_MS;
/** The vehicle may take a detour to its next stop. At least this share of the movement must still lead forward. */
const MIN_PROGRESS_RATIO = 0.3;

const isOnRoute = (ride: MappedRide, { point, accuracyM }: Position): boolean =>
  ride.minDistanceFromRouteM(point) < MAX_ROUTE_DISTANCE_M + accuracyM;

/**
 * Whether the traveller is still on the vehicle's route and can't have reached the exit stop yet. Until then, they
 * can't change to another ride.
 */
export const isOnWayToExitStop = (ride: MappedRide, latest: Position, { mayHaveGotOffSince }: StopVisits): boolean =>
  mayHaveGotOffSince === undefined && isOnRoute(ride, latest);

// ── Moving along the ride ──

/**
 * Whether enough of the traveller's movement from `fromPoint` leads forward on the ride. `progressM` is the part that
 * does, in metres.
 */
function hasEnoughProgress(progressM: number, fromPoint: FlatPoint, latest: Position): boolean {
  const minProgressM = MIN_PROGRESS_RATIO * distanceBetweenM(fromPoint, latest.point) - latest.accuracyM;
  return progressM > minProgressM;
}

/** Whether the traveller has moved along the ride from a point to their latest position. */
export function hasMovedAlongRide(ride: MappedRide, fromPoint: FlatPoint, latest: Position): boolean {
  const startM = Math.max(0, ride.distanceAlongRouteM(fromPoint));
  const reachedM = Math.max(0, ride.distanceAlongRouteM(latest.point));
  return isOnRoute(ride, latest) && hasEnoughProgress(reachedM - startM, fromPoint, latest);
}

/**
 * Like `hasMovedAlongRide`, for the ride that the traveller awaits. Near the boarding stop, the direction of the
 * vehicle may be unknown. There, each movement away from the stop counts.
 */
export function hasDepartedOnRide(ride: MappedRide, fromPoint: FlatPoint, latest: Position): boolean {
  if (!ride.isDirectionUnknownAt(latest.point)) return hasMovedAlongRide(ride, fromPoint, latest);
  const startM = distanceBetweenM(ride.boardingStop, fromPoint);
  const reachedM = distanceBetweenM(ride.boardingStop, latest.point);
  return isOnRoute(ride, latest) && hasEnoughProgress(reachedM - startM, fromPoint, latest);
}

/**
 * Whether the traveller may have come to the ride's boarding stop by another vehicle, and then departed on this ride.
 */
function mayHaveChangedToRide(ride: MappedRide, from: Position, latest: Position): boolean {
  const hadTimeForPreviousRide = latest.at - from.at > MIN_PREVIOUS_RIDE_MS;
  const wasBeforeBoardingStop = ride.distanceAlongRouteM(from.point) <= 0;
  const hasLeftBoardingStop = distanceBetweenM(ride.boardingStop, latest.point) > STOP_RADIUS_M + latest.accuracyM;
  return hadTimeForPreviousRide && wasBeforeBoardingStop && hasLeftBoardingStop;
}

/**
 * Like `hasMovedAlongRide`, for a ride after the displayed one. If the traveller may have come to its boarding stop by
 * another vehicle, only their movement from that stop counts.
 */
export function hasMovedAlongLaterRide(laterRide: MappedRide, from: Position, latest: Position): boolean {
  const startPoint = mayHaveChangedToRide(laterRide, from, latest) ? laterRide.boardingStop : from.point;
  return hasMovedAlongRide(laterRide, startPoint, latest);
}

// ── Not on board ──

/**
 * Whether the traveller has stayed in the vehicle at the exit stop: they are still on its route, and too far from the
 * stop to have walked there.
 */
function hasStayedInVehicle(ride: MappedRide, latest: Position, mayHaveGotOffSince: number): boolean {
  const maxDistanceOnFootM = STOP_RADIUS_M + maxWalkM(latest.at - mayHaveGotOffSince);
  const isTooFarToWalk = distanceBetweenM(ride.exitStop, latest.point) >= maxDistanceOnFootM;
  return isTooFarToWalk && isOnRoute(ride, latest);
}

/** Whether the traveller has got off at the exit stop. */
export function hasGotOff(ride: MappedRide, movement: Movement, { mayHaveGotOffSince }: StopVisits): boolean {
  const { latest } = movement;
  if (mayHaveGotOffSince === undefined || hasStayedInVehicle(ride, latest, mayHaveGotOffSince)) return false;
  // In the vehicle, the traveller keeps coming nearer to the exit stop. Once they stop doing so, they have got off.
  const distanceFromExitM = ({ point }: Position) => distanceBetweenM(ride.exitStop, point);
  const approachToExitM = (from: Position) => distanceFromExitM(from) - distanceFromExitM(latest);
  return hasFallenBehindVehicle(movement, approachToExitM);
}

/** Whether the traveller has been at the boarding stop for longer than a vehicle waits there. */
function hasStayedAtBoardingStop({ boardingStop }: MappedRide, movement: Movement): boolean {
  const distanceFromStopM = ({ point }: Position) => distanceBetweenM(boardingStop, point);
  const wayFromStopM = (from: Position) => distanceFromStopM(movement.latest) - distanceFromStopM(from);
  return hasFallenBehindVehicle(movement, wayFromStopM);
}

/** Whether the traveller has been away from the vehicle's route for so long that it can't be due to GPS errors. */
function isAwayFromRoute(ride: MappedRide, { latest, earlier }: Movement): boolean {
  const positions = [...earlier, latest];
  const lastOnRoute = positions.findLast((position) => isOnRoute(ride, position));
  const awaySince = lastOnRoute ? lastOnRoute.at : positions[0]!.at;
  return latest.at - awaySince > MIN_EVIDENCE_MS.usual;
}

/** Whether the traveller is so far from the vehicle's route, and for so long, that they can't be in the vehicle. */
function hasLeftRoute(ride: MappedRide, movement: Movement): boolean {
  if (!ride.isRouteKnown || !isAwayFromRoute(ride, movement)) return false;
  const isBeforeBoardingStop = ride.distanceAlongRouteM(movement.latest.point) < 0;
  if (isBeforeBoardingStop) return true;
  const progressOnRouteM = () => 0; // away from the route, no movement counts as progress
  const isOnFootLongerThanVehiclesWait = hasFallenBehindVehicle(movement, progressOnRouteM);
  return isOnFootLongerThanVehiclesWait;
}

/** Whether the traveller has not boarded the vehicle after all, although the guidance displays them on board. */
export function isWronglyShownOnBoard(
  ride: MappedRide,
  movement: Movement,
  { mayHaveGotOffSince }: StopVisits,
): boolean {
  const isAtBoardingStop = distanceBetweenM(ride.boardingStop, movement.latest.point) < STOP_RADIUS_M;
  if (isAtBoardingStop) return hasStayedAtBoardingStop(ride, movement);
  // Positions near the exit stop mean that the traveller was probably on board. `hasGotOff` detects the exit.
  const mayHaveGotOff = mayHaveGotOffSince !== undefined;
  if (mayHaveGotOff) return false;
  return hasLeftRoute(ride, movement);
}
