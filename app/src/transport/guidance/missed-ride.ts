import { FIX_AGE_MS } from '../../core/geo-frame';
import { distanceBetweenM, type MappedRide } from './planned-way';
import { maxWalkM, type Position } from './recent-movement';
import { isNearBoardingStop, NEAR_STOP_RADIUS_M, type StopVisits } from './stop-visits';

/**
 * Estimates whether the traveller may be on a vehicle that has already departed, while there are too few positions to
 * be sure.
 */

// For this long after the departure, the traveller may be in a vehicle although their positions do not show it yet.
const MAX_UNDETECTED_RIDE_MS = 240_000;
// Maximum delay of a vehicle at the stop where the traveller gets off. After that, they can't be on board any more.
const MAX_DELAY_MS = 600_000;

/** Whether the traveller may have boarded while the phone sends no positions, for example in an underground station. */
function mayHaveBoardedWithoutSignal(
  ride: MappedRide,
  last: Position,
  { mayBeAtBoardingStopUntil }: StopVisits,
  now: number,
): boolean {
  const hasSignal = now - last.at <= FIX_AGE_MS.max;
  if (hasSignal) return false;
  const distanceToStopM = distanceBetweenM(ride.boardingStop, last.point);
  const wasSeenAtStop = mayBeAtBoardingStopUntil !== undefined;
  if (wasSeenAtStop) {
    // False if the last position is too far away to have walked there. The traveller was then already in a vehicle, and
    // the guidance detects such a ride from the positions.
    return distanceToStopM < NEAR_STOP_RADIUS_M + maxWalkM(now - mayBeAtBoardingStopUntil);
  }
  const isGpsAvailableAtStop = ride.isBus; // bus stops are outdoors, so the phone would have sent a position there
  const canHaveWalkedToStop = distanceToStopM < NEAR_STOP_RADIUS_M + maxWalkM(now - last.at);
  return !isGpsAvailableAtStop && canHaveWalkedToStop;
}

/**
 * Whether the traveller left the boarding stop so recently that they may be in a slow vehicle that the guidance has not
 * detected yet.
 */
function hasJustLeftBoardingStop(
  ride: MappedRide,
  last: Position,
  { mayBeAtBoardingStopUntil }: StopVisits,
  now: number,
): boolean {
  if (mayBeAtBoardingStopUntil === undefined || isNearBoardingStop(ride, last)) return false;
  return now - mayBeAtBoardingStopUntil < MAX_UNDETECTED_RIDE_MS;
}

/** Whether the traveller may be on board the vehicle that left the boarding stop at `vehicleDepartedAt`. */
export function mayBeOnDepartedVehicle(
  ride: MappedRide,
  last: Position,
  visits: StopVisits,
  vehicleDepartedAt: number,
  now: number,
): boolean {
  if (mayHaveBoardedWithoutSignal(ride, last, visits, now)) return true;
  const isRideOver = now - vehicleDepartedAt > ride.durationMs + MAX_DELAY_MS;
  return !isRideOver && hasJustLeftBoardingStop(ride, last, visits, now);
}
