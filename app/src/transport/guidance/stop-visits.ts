import { distanceBetweenM, type MappedRide, STOP_RADIUS_M } from './planned-way';
import { maxWalkM, type Position } from './recent-movement';

/** When the traveller may have been at the two stops of a ride, also while the phone sent no positions. */
export type StopVisits = {
  /** The traveller may have been at the boarding stop until this time. Undefined if they were never seen near it. */
  atBoardingStopUntil?: number;
  /** The traveller may have reached the exit stop after this time. Undefined if they can't have got there yet. */
  reachedExitStopAfter?: number;
};

export const STATION_RADIUS_M = 250; // distance between the platforms of a big station and its entrances
const MIN_DURATION_RATIO = 0.8; // shortest duration of a ride, as a share of the planned one
/**
 * While no positions arrive, the traveller may have got off and stayed at the exit stop. They are assumed to have stayed
 * there for at most this long.
 */
const MAX_UNOBSERVED_STAY_MS = 25_000;

export const isNearBoardingStop = ({ boardingStop }: MappedRide, { point }: Position): boolean =>
  distanceBetweenM(boardingStop, point) < STATION_RADIUS_M;

/**
 * Returns the earliest time at which the traveller may have got off at the exit stop. Undefined if they can't have been
 * there between the two positions.
 */
function findEarliestExitAt(ride: MappedRide, previous: Position, latest: Position): number | undefined {
  const remainingRideM = Math.max(0, distanceBetweenM(previous.point, ride.exitStop) - STOP_RADIUS_M);
  const minRideMs = MIN_DURATION_RATIO * ride.plannedMs(remainingRideM);
  const expectedExitAt = previous.at + minRideMs;
  const exitAt = Math.min(expectedExitAt, latest.at); // a traveller who is already there was faster
  const maxDistanceFromStopM = STOP_RADIUS_M + maxWalkM(latest.at - exitAt);
  const canHaveGotOff = distanceBetweenM(latest.point, ride.exitStop) <= maxDistanceFromStopM;
  return canHaveGotOff ? exitAt : undefined;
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
    reachedExitStopAfter: mayHaveGotOff ? previous.at : visits.reachedExitStopAfter,
  };
}

/**
 * Returns since when the traveller is assumed to be at their latest position. That is before the position was measured
 * if they may have got off there while the phone sent no positions.
 */
export function estimateArrivedAt(ride: MappedRide, previous: Position, latest: Position): number {
  const earliestExitAt = findEarliestExitAt(ride, previous, latest) ?? latest.at;
  return Math.max(earliestExitAt, latest.at - MAX_UNOBSERVED_STAY_MS);
}
