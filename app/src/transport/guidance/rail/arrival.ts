import { isFiniteNumber } from '../../../core/readers';
import type { TransitItinerary } from '../../../journeys/transit/responses';
import { awaitedRideIndex, type GuidedLeg, legsOf, nextRideIndex, type RailTrip } from './trip';

/** Calculates when the traveller arrives at the destination. All times are Unix seconds. */

const MIN_REMAINING_S = 60; // if the train is overdue, the card says that it arrives in a minute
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
 * Returns when the traveller's train will probably leave. This is the planned departure or, if the traveller can't
 * reach the station in time, the next known departure. If no departure is known, a train is assumed to leave when the
 * traveller arrives at the station. Returns null if the device is offline and no departure is known.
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

/**
 * Returns the index of the ride that the traveller waits for, or else of the last one that they have boarded. Returns
 * -1 if there is none.
 */
function findCurrentRideIndex(trip: RailTrip): number {
  const awaitedIndex = awaitedRideIndex(trip);
  if (awaitedIndex >= 0) return awaitedIndex;
  return legsOf(trip).findLastIndex(({ boardedAt }, index) => index <= trip.legIndex && boardedAt !== undefined);
}

/**
 * Returns the delay of a ride's departure in seconds. Negative if the train is early, null if its departure is unknown.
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
 * Returns the planned arrival times at the destination, corrected by the delay of the current ride. Returns null if
 * that delay is unknown, and an empty list if the plan contains no arrival time.
 */
export function expectedTripArrivalTimes(trip: RailTrip, now: number, isOffline: boolean): number[] | null {
  const plannedArrivals = plannedArrivalTimes(trip.state.context.itinerary);
  const rideIndex = findCurrentRideIndex(trip);
  if (!plannedArrivals.length || rideIndex < 0) return plannedArrivals;

  const departureDelayS = departureDelayOf(trip, rideIndex, plannedArrivals[0]!, now, isOffline);
  if (departureDelayS === null) return null;
  const mustWaitForNextRide = nextRideIndex(trip) >= 0;
  // An early train only helps on the last ride. Before other rides, the traveller just waits longer for the next train.
  const arrivalDelayS = mustWaitForNextRide ? Math.max(0, departureDelayS) : departureDelayS;
  const arrivals = plannedArrivals.map((plannedS) => plannedS + arrivalDelayS);
  const isArrivalInFuture = arrivals.at(-1)! > now;
  if (isArrivalInFuture) return arrivals;
  const laterLegs = legsOf(trip).slice(trip.legIndex + 1);
  return [now + MIN_REMAINING_S + totalTravelS(laterLegs)];
}

/** Whether the traveller should have reached the destination more than half an hour ago. */
export function hasArrivedLongAgo(trip: RailTrip, now: number): boolean {
  const legs = legsOf(trip);
  const lastBoardedIndex = legs.findLastIndex(({ boardedAt }) => boardedAt !== undefined);
  const boardedAt = legs[lastBoardedIndex]?.boardedAt ?? now;
  const expectedArrivalAt = boardedAt + totalTravelS(legs.slice(lastBoardedIndex));
  return trip.state.phase === 'walking' && now > expectedArrivalAt + MAX_OVERDUE_S;
}
