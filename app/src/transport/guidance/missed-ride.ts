import { FIX_AGE_MS } from '../../core/geo-frame';
import { distanceBetweenM, type MappedRide } from './planned-way';
import { maxWalkM, type Position } from './recent-movement';
import { isNearBoardingStop, STATION_RADIUS_M, type StopVisits } from './stop-visits';

/** Checks whether the traveller may have boarded a vehicle that has departed, before positions prove it. */

const MAX_UNDETECTED_RIDE_MS = 240_000; // positions prove even a slow ride within this time
const MAX_DELAY_MS = 600_000; // assumed maximum delay of a vehicle at the stop where the traveller gets off

/**
 * Whether the traveller may have boarded while the phone sends no positions, for example in an underground station. On
 * buses, phones usually have a signal. So for a bus, the traveller must also have been seen at the stop.
 */
function mayHaveBoardedWithoutSignal(
  ride: MappedRide,
  last: Position,
  { atBoardingStopUntil }: StopVisits,
  now: number,
): boolean {
  const hasSignal = now - last.at <= FIX_AGE_MS.max;
  if (hasSignal) return false;
  const wasSeenAtStop = atBoardingStopUntil !== undefined;
  if (ride.isBus && !wasSeenAtStop) return false;
  // The last position must be within walking distance of the stop. Otherwise the traveller has gone elsewhere.
  const walkingSince = wasSeenAtStop ? atBoardingStopUntil : last.at;
  const maxDistanceFromStopM = STATION_RADIUS_M + maxWalkM(now - walkingSince);
  return distanceBetweenM(ride.boardingStop, last.point) < maxDistanceFromStopM;
}

/** Whether the traveller has just left the boarding stop. They may be in a slow vehicle, which is detected late. */
function hasJustLeftBoardingStop(
  ride: MappedRide,
  last: Position,
  { atBoardingStopUntil }: StopVisits,
  now: number,
): boolean {
  if (atBoardingStopUntil === undefined || isNearBoardingStop(ride, last)) return false;
  return now - atBoardingStopUntil < MAX_UNDETECTED_RIDE_MS;
}

/** Whether the traveller may be on board of the vehicle that left the boarding stop at `departedAt`. */
export function mayBeOnDepartedVehicle(
  ride: MappedRide,
  last: Position,
  visits: StopVisits,
  departedAt: number,
  now: number,
): boolean {
  if (mayHaveBoardedWithoutSignal(ride, last, visits, now)) return true;
  const isRideOver = now - departedAt > ride.durationMs + MAX_DELAY_MS;
  return !isRideOver && hasJustLeftBoardingStop(ride, last, visits, now);
}
