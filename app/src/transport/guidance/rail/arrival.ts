import { isFiniteNumber } from '../../../core/readers';
import type { TransitItinerary } from '../../../journeys/transit/responses';
import { findAwaitedRideIndex, findNextRideIndex, type GuidedLeg, legsOf, type RailTrip } from './trip';

/** Calculates when the traveller arrives at the destination. All times are Unix seconds. */

const MIN_REMAINING_S = 60; // if the train is overdue, the card says that it arrives in a minute
const MAX_OVERDUE_S = 1800;

const totalTravelS = (legs: readonly GuidedLeg[]): number =>
  legs.reduce((total, { travel_seconds }) => total + (travel_seconds ?? 0), 0);

/** When the traveller reaches the destination at the earliest and at the latest. Both may be the same time. */
export type ArrivalWindow = { earliestAt: number; latestAt: number };

/** Returns undefined if the plan contains no arrival time. */
function plannedArrivalOf(itinerary: TransitItinerary): ArrivalWindow | undefined {
  const { estimated_arrival_at: arrivalAt, estimated_arrival_window: arrivalWindow } = itinerary;
  if (isFiniteNumber(arrivalAt)) return { earliestAt: arrivalAt, latestAt: arrivalAt };
  const arrivals = (arrivalWindow ?? []).filter(isFiniteNumber);
  return arrivals.length ? { earliestAt: arrivals[0]!, latestAt: arrivals.at(-1)! } : undefined;
}

function plannedDepartureOf(trip: RailTrip, rideIndex: number, plannedTripArrivalAt: number): number {
  const ride = legsOf(trip)[rideIndex]!;
  const rideArrivalAt = ride.estimated_arrival_at;
  if (isFiniteNumber(rideArrivalAt)) return rideArrivalAt - (ride.travel_seconds ?? 0);
  const travelToDestinationS = totalTravelS(legsOf(trip).slice(rideIndex));
  return plannedTripArrivalAt - travelToDestinationS;
}

/** Returns when the traveller reaches the boarding station of a ride if they go there without a break. */
function arrivalAtStation(trip: RailTrip, rideIndex: number, now: number): number {
  const legsToStation = legsOf(trip).slice(trip.legIndex, rideIndex);
  return now + totalTravelS(legsToStation);
}

/** Returns the first known departure that a traveller can catch who is at the station from `atStationAt` on. */
function findDepartureToCatch(ride: GuidedLeg, plannedDepartureAt: number, atStationAt: number): number | undefined {
  if (atStationAt <= plannedDepartureAt) return plannedDepartureAt;
  const departures = ride.next_departures ?? [];
  return departures.find((departure) => departure?.departure_at >= atStationAt)?.departure_at;
}

function findLastBoardedRideIndex(trip: RailTrip): number | undefined {
  const rideIndex = legsOf(trip).findLastIndex(({ boardedAt }) => boardedAt !== undefined);
  return rideIndex < 0 ? undefined : rideIndex;
}

/** Returns how many seconds later than planned the trip ends if the ride `rideIndex` begins `departureDelayS` late. */
function arrivalDelayOf(trip: RailTrip, rideIndex: number, departureDelayS: number): number {
  const isLastRide = findNextRideIndex(trip, rideIndex) === undefined;
  // An early train only helps on the last ride. After other rides, the traveller just waits longer for the next train.
  return isLastRide ? departureDelayS : Math.max(0, departureDelayS);
}

function earliestPossibleArrival(trip: RailTrip, now: number): number {
  const laterLegs = legsOf(trip).slice(trip.legIndex + 1);
  return now + MIN_REMAINING_S + totalTravelS(laterLegs);
}

/**
 * Returns when the traveller will arrive at the destination. "unplanned" means that the plan contains no arrival time,
 * and "unknown" that the next departure is unknown. If `canAssumeDeparture` is true, a train is then assumed to leave as
 * soon as the traveller is at the station.
 */
export function expectedTripArrival(
  trip: RailTrip,
  now: number,
  canAssumeDeparture: boolean,
): ArrivalWindow | 'unplanned' | 'unknown' {
  const plannedArrival = plannedArrivalOf(trip.state.context.itinerary);
  if (!plannedArrival) return 'unplanned';
  const rideIndex = findAwaitedRideIndex(trip) ?? findLastBoardedRideIndex(trip);
  if (rideIndex === undefined) return plannedArrival;

  const ride = legsOf(trip)[rideIndex]!;
  const plannedDepartureAt = plannedDepartureOf(trip, rideIndex, plannedArrival.earliestAt);
  const atStationAt = arrivalAtStation(trip, rideIndex, now);
  const knownDepartureAt = ride.boardedAt ?? findDepartureToCatch(ride, plannedDepartureAt, atStationAt);
  if (knownDepartureAt === undefined && !canAssumeDeparture) return 'unknown';

  const departureDelayS = (knownDepartureAt ?? atStationAt) - plannedDepartureAt;
  const delayS = arrivalDelayOf(trip, rideIndex, departureDelayS);
  const latestAt = plannedArrival.latestAt + delayS;
  if (latestAt > now) return { earliestAt: plannedArrival.earliestAt + delayS, latestAt };

  const arrivalAt = earliestPossibleArrival(trip, now);
  return { earliestAt: arrivalAt, latestAt: arrivalAt };
}

/** Whether the traveller should have reached the destination more than half an hour ago. */
export function hasArrivedLongAgo(trip: RailTrip, now: number): boolean {
  const lastRideIndex = findLastBoardedRideIndex(trip);
  if (trip.state.phase !== 'walking' || lastRideIndex === undefined) return false;
  const remainingLegs = legsOf(trip).slice(lastRideIndex);
  const expectedArrivalAt = remainingLegs[0]!.boardedAt! + totalTravelS(remainingLegs);
  return now > expectedArrivalAt + MAX_OVERDUE_S;
}
