import { distanceBetweenM, type MappedRide, STOP_RADIUS_M } from './planned-way';
import { maxWalkM, type Position } from './recent-movement';

/**
 * When the traveller may have been at the boarding stop and at the exit stop of a ride. The phone sends positions only
 * from time to time, so these are the latest and the earliest possible times.
 */
export type StopVisits = {
  /** The traveller may have been at the boarding stop until this time. Undefined if they were never seen near it. */
  atBoardingStopUntil?: number;
  /** The traveller may have got off at the exit stop after this time. Undefined if they can't have got there yet. */
  mayHaveGotOffSince?: number;
};

export const STATION_RADIUS_M = 250; // distance between the platforms of a big station and its entrances
const MIN_DURATION_RATIO = 0.8; // shortest duration of a ride, as a share of the planned one
/**
 * If the traveller may have got off while the phone sent no positions, they are assumed to have been at the exit stop
 * for at most this long when the next position arrives.
 */
const MAX_UNOBSERVED_STAY_MS = 25_000;

export const isNearBoardingStop = ({ boardingStop }: MappedRide, { point }: Position): boolean =>
  distanceBetweenM(boardingStop, point) < STATION_RADIUS_M;

/**
 * Returns the earliest time at which the traveller may have got off at the exit stop, if they were on board at the
 * previous position. Undefined if they can't have walked from the stop to the latest position since then.
 */
function findEarliestExitAt(ride: MappedRide, previous: Position, latest: Position): number | undefined {
  const remainingRideM = Math.max(0, distanceBetweenM(previous.point, ride.exitStop) - STOP_RADIUS_M);
  const remainingRideMs = MIN_DURATION_RATIO * ride.plannedMsFor(remainingRideM);
  // If the vehicle was even faster than that, the traveller may have got off just now.
  const earliestExitAt = Math.min(previous.at + remainingRideMs, latest.at);
  const maxDistanceOnFootM = STOP_RADIUS_M + maxWalkM(latest.at - earliestExitAt);
  const canHaveWalkedFromStop = distanceBetweenM(latest.point, ride.exitStop) <= maxDistanceOnFootM;
  return canHaveWalkedFromStop ? earliestExitAt : undefined;
}

/** Updates the visits with the traveller's movement from the previous to the latest position. */
export function updateStopVisits(
  visits: StopVisits,
  ride: MappedRide,
  previous: Position,
  latest: Position,
): StopVisits {
  const wasNearBoardingStop = isNearBoardingStop(ride, previous);
  const mayHaveGotOff = findEarliestExitAt(ride, previous, latest) !== undefined;
  return {
    atBoardingStopUntil: wasNearBoardingStop ? latest.at : visits.atBoardingStopUntil,
    mayHaveGotOffSince: mayHaveGotOff ? previous.at : visits.mayHaveGotOffSince,
  };
}

/**
 * Returns the time at which the traveller is assumed to have reached their latest position. It is earlier than the time
 * of the measurement if they may have got off there while the phone sent no positions.
 */
export function estimatePointReachedAt(ride: MappedRide, previous: Position, latest: Position): number {
  const earliestExitAt = findEarliestExitAt(ride, previous, latest) ?? latest.at;
  return Math.max(earliestExitAt, latest.at - MAX_UNOBSERVED_STAY_MS);
}
