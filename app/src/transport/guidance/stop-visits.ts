import { AT_STOP_RADIUS_M, distanceBetweenM, type MappedRide } from './planned-way';
import { maxWalkM, type Position } from './recent-movement';

/**
 * When the traveller may have been at the two stops of a ride. The exact times are unknown, because the phone sends
 * positions only from time to time.
 */
export type StopVisits = {
  /**
   * Latest time at which the traveller may have been at the boarding stop. Undefined if they were never seen near it.
   */
  mayBeAtBoardingStopUntil?: number;
  /**
   * Earliest time at which the traveller may have got off at the exit stop. Undefined if they can't have got there yet.
   */
  earliestExitAt?: number;
};

export const NEAR_STOP_RADIUS_M = 250; // distance between the platforms of a big station and its entrances
const MIN_DURATION_RATIO = 0.8; // shortest assumed duration of a ride, as a share of the planned one
/**
 * After a gap between the positions, it is unknown how long the traveller has already been at the exit stop. At most
 * this long is assumed.
 */
const MAX_UNOBSERVED_STAY_MS = 25_000;

export const isNearBoardingStop = ({ boardingStop }: MappedRide, { point }: Position): boolean =>
  distanceBetweenM(boardingStop, point) < NEAR_STOP_RADIUS_M;

/**
 * Returns the earliest time at which the vehicle can have brought the traveller to the exit stop, if they were on board
 * at the previous position.
 */
function earliestArrivalAtExitStop(ride: MappedRide, previous: Position, latest: Position): number {
  const remainingRideM = Math.max(0, distanceBetweenM(previous.point, ride.exitStop) - AT_STOP_RADIUS_M);
  const minRemainingMs = MIN_DURATION_RATIO * ride.plannedMsFor(remainingRideM);
  const estimatedArrivalAt = previous.at + minRemainingMs;
  // The vehicle may have been faster than estimated, so that it has already arrived at the time of the latest position.
  return Math.min(estimatedArrivalAt, latest.at);
}

/**
 * Whether the traveller may have got off at the exit stop between two positions. For this, they must have had enough
 * time to walk from the stop to the latest position.
 */
function mayHaveGotOffBetween(ride: MappedRide, previous: Position, latest: Position): boolean {
  const maxWalkFromStopM = maxWalkM(latest.at - earliestArrivalAtExitStop(ride, previous, latest));
  return distanceBetweenM(latest.point, ride.exitStop) <= AT_STOP_RADIUS_M + maxWalkFromStopM;
}

/** Returns the updated stop visits after the traveller has moved from the previous to the latest position. */
export function updateStopVisits(
  visits: StopVisits,
  ride: MappedRide,
  previous: Position,
  latest: Position,
): StopVisits {
  const wasNearBoardingStop = isNearBoardingStop(ride, previous);
  const mayHaveGotOff = mayHaveGotOffBetween(ride, previous, latest);
  return {
    // The traveller may have left the boarding stop only just before the latest position.
    mayBeAtBoardingStopUntil: wasNearBoardingStop ? latest.at : visits.mayBeAtBoardingStopUntil,
    // The traveller may have got off right after the previous position.
    earliestExitAt: mayHaveGotOff ? previous.at : visits.earliestExitAt,
  };
}

/**
 * Estimates when the traveller arrived at the latest position, if they may have got off at the exit stop since the
 * previous one. Otherwise returns undefined.
 */
export function estimateArrivalAtPoint(ride: MappedRide, previous: Position, latest: Position): number | undefined {
  if (!mayHaveGotOffBetween(ride, previous, latest)) return undefined;
  return Math.max(earliestArrivalAtExitStop(ride, previous, latest), latest.at - MAX_UNOBSERVED_STAY_MS);
}
