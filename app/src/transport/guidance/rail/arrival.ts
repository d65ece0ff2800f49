import { isFiniteNumber } from '../../../core/readers';
import type { TransitItinerary } from '../../../journeys/transit/responses';
import { findAwaitedRideIndex, findNextRideIndex, type GuidedLeg, legsOf, type RailTrip } from './trip';

/** Calculates when the traveller arrives at the destination. All times are Unix seconds. */

const MIN_REMAINING_S = 60; // if the train is overdue, the card says that it arrives in a minute
const MAX_OVERDUE_S = 1800;

const totalTravelS = (legs: readonly GuidedLeg[]): number =>
  legs.reduce((total, { travel_seconds }) => total + (travel_seconds ?? 0), 0);

/** Returns the planned arrival time, or the earliest and the latest one. Empty if the plan contains none. */
function plannedTripArrivals(itinerary: TransitItinerary): number[] {
  const { estimated_arrival_at: arrivalAt, estimated_arrival_window: arrivalWindow } = itinerary;
  if (isFiniteNumber(arrivalAt)) return [arrivalAt];
  return (arrivalWindow ?? []).filter(isFiniteNumber);
}

function plannedDepartureOf(trip: RailTrip, rideIndex: number, plannedTripArrivalAt: number): number {
  const ride = legsOf(trip)[rideIndex]!;
  const rideArrivalAt = ride.estimated_arrival_at;
  if (isFiniteNumber(rideArrivalAt)) return rideArrivalAt - (ride.travel_seconds ?? 0);
  const travelToDestinationS = totalTravelS(legsOf(trip).slice(rideIndex));
  return plannedTripArrivalAt - travelToDestinationS;
}

/**
 * Returns when the traveller will leave on a ride that they have not boarded yet. This is the planned departure or, if
 * they can't reach the station in time, the next one. Returns null if that one is unknown.
 */
function expectedDepartureOf(
  trip: RailTrip,
  rideIndex: number,
  plannedDepartureAt: number,
  now: number,
  isOffline: boolean,
): number | null {
  const legsToStation = legsOf(trip).slice(trip.legIndex, rideIndex);
  const reachesStationAt = now + totalTravelS(legsToStation);
  const reachesPlannedTrain = reachesStationAt <= plannedDepartureAt;
  if (reachesPlannedTrain) return plannedDepartureAt;

  const departures = legsOf(trip)[rideIndex]!.next_departures ?? [];
  const nextDeparture = departures.find((departure) => departure?.departure_at >= reachesStationAt);
  if (nextDeparture) return nextDeparture.departure_at;
  if (isOffline) return null;
  return reachesStationAt; // metro trains are frequent, so one is assumed to leave at once
}

function findLastBoardedRideIndex(trip: RailTrip): number | undefined {
  const rideIndex = legsOf(trip).findLastIndex(({ boardedAt }) => boardedAt !== undefined);
  return rideIndex < 0 ? undefined : rideIndex;
}

/**
 * Returns how much later than planned the traveller will arrive, in seconds. Negative if they will be early, null if the
 * next departure is unknown.
 */
function arrivalDelayOf(
  trip: RailTrip,
  rideIndex: number,
  plannedDepartureAt: number,
  now: number,
  isOffline: boolean,
): number | null {
  const departureAt =
    legsOf(trip)[rideIndex]!.boardedAt ?? expectedDepartureOf(trip, rideIndex, plannedDepartureAt, now, isOffline);
  if (departureAt === null) return null;
  const departureDelayS = departureAt - plannedDepartureAt;
  // An early train only helps on the last ride. Before other rides, the traveller just waits longer for the next train.
  const mustWaitForNextRide = findNextRideIndex(trip) !== undefined;
  return mustWaitForNextRide ? Math.max(0, departureDelayS) : departureDelayS;
}

function earliestPossibleArrival(trip: RailTrip, now: number): number {
  const laterLegs = legsOf(trip).slice(trip.legIndex + 1);
  return now + MIN_REMAINING_S + totalTravelS(laterLegs);
}

/**
 * Returns when the traveller will arrive at the destination: one time, or the earliest and the latest one. Empty if the
 * plan contains no arrival time, and null if the next departure is unknown.
 */
export function expectedTripArrivals(trip: RailTrip, now: number, isOffline: boolean): number[] | null {
  const plannedArrivals = plannedTripArrivals(trip.state.context.itinerary);
  const rideIndex = findAwaitedRideIndex(trip) ?? findLastBoardedRideIndex(trip);
  if (!plannedArrivals.length || rideIndex === undefined) return plannedArrivals;

  const plannedDepartureAt = plannedDepartureOf(trip, rideIndex, plannedArrivals[0]!);
  const delayS = arrivalDelayOf(trip, rideIndex, plannedDepartureAt, now, isOffline);
  if (delayS === null) return null;
  const arrivals = plannedArrivals.map((plannedAt) => plannedAt + delayS);
  const isOverdue = arrivals.at(-1)! <= now;
  return isOverdue ? [earliestPossibleArrival(trip, now)] : arrivals;
}

/** Whether the traveller should have reached the destination more than half an hour ago. */
export function hasArrivedLongAgo(trip: RailTrip, now: number): boolean {
  const lastRideIndex = findLastBoardedRideIndex(trip);
  if (trip.state.phase !== 'walking' || lastRideIndex === undefined) return false;
  const remainingLegs = legsOf(trip).slice(lastRideIndex);
  const expectedArrivalAt = remainingLegs[0]!.boardedAt! + totalTravelS(remainingLegs);
  return now > expectedArrivalAt + MAX_OVERDUE_S;
}
