import { isFiniteNumber } from '../../../core/readers';
import type { TransitItinerary } from '../../../journeys/transit/responses';
import {
  currentLegOf,
  findAwaitedRideIndex,
  findNextRideIndex,
  type GuidedLeg,
  isOffline,
  legsOf,
  type RailTrip,
} from './trip';

/** Calculates when the traveller arrives at the destination. All times are Unix seconds. */

const MIN_REMAINING_S = 60; // if the train is overdue, the card says that it arrives in a minute
const MAX_OVERDUE_S = 1800;

const totalTravelS = (legs: readonly GuidedLeg[]): number =>
  legs.reduce((total, { travel_seconds }) => total + (travel_seconds ?? 0), 0);

/** When the traveller reaches the destination at the earliest and at the latest. Both may be the same time. */
type ArrivalWindow = { earliestAt: number; latestAt: number };

/** Returns undefined if the plan contains no arrival time. */
function plannedArrivalOf(itinerary: TransitItinerary): ArrivalWindow | undefined {
  const { estimated_arrival_at: arrivalAt, estimated_arrival_window: arrivalWindow } = itinerary;
  if (isFiniteNumber(arrivalAt)) return { earliestAt: arrivalAt, latestAt: arrivalAt };
  const arrivals = (arrivalWindow ?? []).filter(isFiniteNumber);
  return arrivals.length ? { earliestAt: arrivals[0]!, latestAt: arrivals.at(-1)! } : undefined;
}

/**
 * Returns the planned departure of a ride. If the plan does not contain the ride's arrival, the departure is counted
 * back from the planned arrival at the destination.
 */
function plannedDepartureOf(trip: RailTrip, rideIndex: number, plannedTripArrivalAt: number): number {
  const ride = legsOf(trip)[rideIndex]!;
  const rideArrivalAt = ride.estimated_arrival_at;
  if (isFiniteNumber(rideArrivalAt)) return rideArrivalAt - (ride.travel_seconds ?? 0);
  const travelToDestinationS = totalTravelS(legsOf(trip).slice(rideIndex));
  return plannedTripArrivalAt - travelToDestinationS;
}

/**
 * Whether the departures have been loaded or, because the phone is online, will soon be. The list may still contain no
 * suitable train.
 */
function areDeparturesAvailable(trip: RailTrip): boolean {
  const hasLoadedDepartures = Boolean(currentLegOf(trip).timingMeta);
  return hasLoadedDepartures || !isOffline(trip);
}

/**
 * Returns when the next train departs if the traveller reaches the station too late for the planned one. If the loaded
 * departures contain no later train, returns the time at which they reach the station, because metro trains are
 * frequent. Undefined if no departures can be loaded.
 */
function estimateDepartureAfterMissedTrain(
  trip: RailTrip,
  ride: GuidedLeg,
  reachesStationAt: number,
): number | undefined {
  const departures = ride.next_departures ?? [];
  const nextDeparture = departures.find((departure) => departure?.departure_at >= reachesStationAt);
  if (nextDeparture) return nextDeparture.departure_at;
  return areDeparturesAvailable(trip) ? reachesStationAt : undefined;
}

/**
 * Returns when a ride departs. After the traveller has boarded, this is the time at which they did. Before, it is the
 * planned departure or, if they will miss that one, the next. Undefined if the next departure is unknown.
 */
function expectedDepartureOf(
  trip: RailTrip,
  rideIndex: number,
  plannedDepartureAt: number,
  now: number,
): number | undefined {
  const ride = legsOf(trip)[rideIndex]!;
  if (ride.boardedAt !== undefined) return ride.boardedAt;
  const legsToStation = legsOf(trip).slice(trip.legIndex, rideIndex);
  const reachesStationAt = now + totalTravelS(legsToStation);
  const catchesPlannedTrain = reachesStationAt <= plannedDepartureAt;
  return catchesPlannedTrain ? plannedDepartureAt : estimateDepartureAfterMissedTrain(trip, ride, reachesStationAt);
}

function findLastBoardedRideIndex(trip: RailTrip): number | undefined {
  const rideIndex = legsOf(trip).findLastIndex(({ boardedAt }) => boardedAt !== undefined);
  return rideIndex < 0 ? undefined : rideIndex;
}

/** Returns how many seconds later than planned the trip ends if the ride `rideIndex` begins `departureDelayS` late. */
function arrivalDelayOf(trip: RailTrip, rideIndex: number, departureDelayS: number): number {
  const hasConnectionToCatch = findNextRideIndex(trip, rideIndex) !== undefined;
  // An early arrival at the connection does not help: the traveller only waits longer for the next train.
  return hasConnectionToCatch ? Math.max(0, departureDelayS) : departureDelayS;
}

/**
 * Returns the earliest arrival that is still possible: the current leg ends in a minute, and the later legs take as
 * long as planned.
 */
function earliestPossibleArrivalOf(trip: RailTrip, now: number): number {
  const laterLegs = legsOf(trip).slice(trip.legIndex + 1);
  return now + MIN_REMAINING_S + totalTravelS(laterLegs);
}

/** Returns when the traveller will arrive at the destination, or the reason why that is unknown. */
export function expectedTripArrival(trip: RailTrip, now: number): ArrivalWindow | 'notInPlan' | 'departureUnknown' {
  const plannedArrival = plannedArrivalOf(trip.state.context.itinerary);
  if (!plannedArrival) return 'notInPlan';
  // The trip's delay is that of the next ride or, once the traveller is on board, of the current one.
  const rideIndex = findAwaitedRideIndex(trip) ?? findLastBoardedRideIndex(trip);
  if (rideIndex === undefined) return plannedArrival;

  const plannedDepartureAt = plannedDepartureOf(trip, rideIndex, plannedArrival.earliestAt);
  const departureAt = expectedDepartureOf(trip, rideIndex, plannedDepartureAt, now);
  if (departureAt === undefined) return 'departureUnknown';

  const delayS = arrivalDelayOf(trip, rideIndex, departureAt - plannedDepartureAt);
  const earliestAt = plannedArrival.earliestAt + delayS;
  const latestAt = plannedArrival.latestAt + delayS;
  const isOverdue = latestAt <= now;
  if (!isOverdue) return { earliestAt, latestAt };
  const earliestPossibleAt = earliestPossibleArrivalOf(trip, now);
  return { earliestAt: earliestPossibleAt, latestAt: earliestPossibleAt };
}

/** Whether the traveller should have reached the destination more than half an hour ago. */
export function shouldHaveArrivedLongAgo(trip: RailTrip, now: number): boolean {
  const lastRideIndex = findLastBoardedRideIndex(trip);
  if (trip.state.phase !== 'walking' || lastRideIndex === undefined) return false;
  const remainingLegs = legsOf(trip).slice(lastRideIndex);
  const expectedArrivalAt = remainingLegs[0]!.boardedAt! + totalTravelS(remainingLegs);
  return now > expectedArrivalAt + MAX_OVERDUE_S;
}
