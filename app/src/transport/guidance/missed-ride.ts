import { FIX_AGE_MS } from '../../core/geo-frame';
import { distanceBetweenM, type MappedRide } from './planned-way';
import { maxWalkM, type Position } from './recent-movement';
import { isNearBoardingStop, STATION_RADIUS_M, type StopVisits } from './stop-visits';

/** Checks whether the traveller may be on a ride whose vehicle has departed, although positions have not shown it yet. */

const MAX_UNDETECTED_RIDE_MS = 240_000; // even slow rides are detected within this time
const MAX_RIDE_DELAY_MS = 600_000; // a slow vehicle is at most this late at its exit stop

/**
 * Whether the traveller may be on board because the phone sends no positions, as in underground trains. Buses have
 * reception, so for a bus the traveller must have been seen at the stop.
 */
function mayRideWithoutPositions(ride: MappedRide, last: Position, { atBoardingStopUntil }: StopVisits, now: number) {
  const isPhoneSilent = now - last.at > FIX_AGE_MS.max;
  if (!isPhoneSilent) return false;
  const wasNeverAtStop = atBoardingStopUntil === undefined;
  if (wasNeverAtStop && ride.isBus) return false;
  // The last position must be within walking distance of the stop. Otherwise the traveller has gone elsewhere.
  const walkingSince = atBoardingStopUntil ?? last.at;
  const maxDistanceFromStopM = STATION_RADIUS_M + maxWalkM(now - walkingSince);
  return distanceBetweenM(ride.boardingStop, last.point) < maxDistanceFromStopM;
}

/** Whether the traveller has just left the boarding stop. They may be in a slow vehicle, which is detected late. */
function hasJustLeftBoardingStop(ride: MappedRide, last: Position, { atBoardingStopUntil }: StopVisits, now: number) {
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
  if (mayRideWithoutPositions(ride, last, visits, now)) return true;
  const maxRideMs = ride.plannedMs(ride.lengthM) + MAX_RIDE_DELAY_MS;
  const isRideOver = now - departedAt > maxRideMs;
  return !isRideOver && hasJustLeftBoardingStop(ride, last, visits, now);
}
