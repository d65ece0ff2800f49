import { isFiniteNumber } from '../../../core/readers';
import type { TransitItinerary } from '../../../journeys/transit/responses';
import { awaitedRideIndex, type GuidedLeg, legsOf, nextRideIndex, type RailTrip } from './trip';

/** Calculates when the whole trip ends. All times are Unix seconds. */

const MIN_REMAINING_S = 60; // an overdue train is shown as arriving in a minute, never in the past
const MAX_OVERDUE_S = 1800;

const totalTravelS = (legs: readonly GuidedLeg[]): number =>
  legs.reduce((total, { travel_seconds }) => total + (travel_seconds ?? 0), 0);

const plannedArrivalTimes = ({
  estimated_arrival_at: at,
  estimated_arrival_window: window,
}: TransitItinerary): number[] => (isFiniteNumber(at) ? [at] : [...(window ?? [])]).filter(isFiniteNumber);

/**
 * Returns a leg's planned departure. If the leg has no timetable, subtracts the remaining travel times from the trip's
 * planned arrival.
 */
function plannedDepartureAt(legs: readonly GuidedLeg[], index: number, tripArrivalAt: number): number {
  const { estimated_arrival_at: legArrivalAt, travel_seconds: travelS = 0 } = legs[index]!;
  return isFiniteNumber(legArrivalAt) ? legArrivalAt - travelS : tripArrivalAt - totalTravelS(legs.slice(index));
}

/**
 * Returns the planned departure if the traveller can still catch it, otherwise the next known one. If none is known,
 * assumes that a train leaves as soon as the traveller reaches the station. Offline, returns null instead.
 */
function expectedDepartureAt(
  trip: RailTrip,
  rideIndex: number,
  plannedAt: number,
  now: number,
  isOffline: boolean,
): number | null {
  const legs = legsOf(trip);
  const earliestBoardingAt = now + totalTravelS(legs.slice(trip.legIndex, rideIndex));
  if (earliestBoardingAt <= plannedAt) return plannedAt;
  const nextDepartureAt = legs[rideIndex]!.next_departures?.find(
    (departure) => departure?.departure_at >= earliestBoardingAt,
  )?.departure_at;
  return nextDepartureAt ?? (isOffline ? null : earliestBoardingAt);
}

/** Index of the ride that the traveller waits for or has boarded last. Returns -1 if there is none. */
function findCurrentRideIndex(trip: RailTrip): number {
  const awaitedIndex = awaitedRideIndex(trip);
  if (awaitedIndex >= 0) return awaitedIndex;
  return legsOf(trip).findLastIndex(({ boardedAt }, index) => index <= trip.legIndex && boardedAt !== undefined);
}

/**
 * How much later than planned the ride leaves or has left, in seconds. Negative if it is early, null if its departure
 * is unknown.
 */
function departureDelayOf(
  trip: RailTrip,
  rideIndex: number,
  plannedTripArrivalAt: number,
  now: number,
  isOffline: boolean,
): number | null {
  const legs = legsOf(trip);
  const plannedAt = plannedDepartureAt(legs, rideIndex, plannedTripArrivalAt);
  const boardedAt = rideIndex <= trip.legIndex ? legs[rideIndex]!.boardedAt : undefined;
  const departureAt = boardedAt ?? expectedDepartureAt(trip, rideIndex, plannedAt, now, isOffline);
  return departureAt === null ? null : departureAt - plannedAt;
}

/**
 * Returns when the traveller arrives at the destination: the planned times plus the delay of the current ride. Returns
 * null if its departure is unknown, and an empty list if the plan has no times.
 */
export function expectedTripArrivalTimes(trip: RailTrip, now: number, isOffline: boolean): number[] | null {
  const plannedArrivals = plannedArrivalTimes(trip.state.context.itinerary);
  const rideIndex = findCurrentRideIndex(trip);
  if (!plannedArrivals.length || rideIndex < 0) return plannedArrivals;

  const departureDelayS = departureDelayOf(trip, rideIndex, plannedArrivals[0]!, now, isOffline);
  if (departureDelayS === null) return null;
  const isLastRide = nextRideIndex(trip) < 0;
  // If another ride follows, leaving early does not help: the traveller only waits longer for the next train, which
  // leaves as planned.
  const arrivalDelayS = isLastRide ? departureDelayS : Math.max(0, departureDelayS);
  const arrivals = plannedArrivals.map((plannedS) => plannedS + arrivalDelayS);
  const isArrivalInFuture = arrivals.at(-1)! > now;
  if (isArrivalInFuture) return arrivals;
  const laterLegs = legsOf(trip).slice(trip.legIndex + 1);
  return [now + MIN_REMAINING_S + totalTravelS(laterLegs)];
}

/** Whether the traveller must have arrived over half an hour ago, without having ended the guidance. */
export function hasArrivedLongAgo(trip: RailTrip, now: number): boolean {
  const legs = legsOf(trip);
  const lastBoardedIndex = legs.findLastIndex(({ boardedAt }) => boardedAt !== undefined);
  const boardedAt = legs[lastBoardedIndex]?.boardedAt ?? now;
  const expectedArrivalAt = boardedAt + totalTravelS(legs.slice(lastBoardedIndex));
  return trip.state.phase === 'walking' && now > expectedArrivalAt + MAX_OVERDUE_S;
}
