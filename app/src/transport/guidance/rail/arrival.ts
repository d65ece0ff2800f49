import { isFiniteNumber } from '../../../core/readers';
import type { TransitItinerary } from '../../../journeys/transit/responses';
import { awaitedRideIndex, type GuidedLeg, legsOf, nextRideIndex, type RailTrip } from './trip';

/** When the whole trip ends. Times are Unix seconds. */

const MIN_LEFT_S = 60; // a late train is always about to arrive
const FORGOTTEN_S = 1800;

const travelOf = (legs: readonly GuidedLeg[]): number =>
  legs.reduce((total, { travel_seconds }) => total + (travel_seconds ?? 0), 0);

const plannedArrivals = ({ estimated_arrival_at: at, estimated_arrival_window: window }: TransitItinerary): number[] =>
  (isFiniteNumber(at) ? [at] : [...(window ?? [])]).filter(isFiniteNumber);

/** A line without a timetable names no time for its rides; theirs is counted back from the end. */
function plannedDeparture(legs: readonly GuidedLeg[], index: number, arrival: number): number {
  const { estimated_arrival_at: at, travel_seconds: run = 0 } = legs[index]!;
  return isFiniteNumber(at) ? at - run : arrival - travelOf(legs.slice(index));
}

/** The planned train while it can be reached, else the next one; with neither known, the first that may come. */
function expectedDeparture(
  trip: RailTrip,
  index: number,
  planned: number,
  now: number,
  isOffline: boolean,
): number | null {
  const legs = legsOf(trip);
  const ready = now + travelOf(legs.slice(trip.legIndex, index));
  if (ready <= planned) return planned;
  const next = legs[index]!.next_departures?.find((one) => one?.departure_at >= ready)?.departure_at;
  return next ?? (isOffline ? null : ready);
}

/**
 * As planned until the ride's train has left; from then on by the train that was taken, or by the next one.
 * None while neither is known, and an empty list for a plan without times.
 */
export function arrivalTimes(trip: RailTrip, now: number, isOffline: boolean): number[] | null {
  const [legs, arrivals] = [legsOf(trip), plannedArrivals(trip.state.context.itinerary)];
  const awaited = awaitedRideIndex(trip);
  const taken = legs.findLastIndex(({ boardedAt }, index) => index <= trip.legIndex && boardedAt !== undefined);
  const index = awaited < 0 || trip.state.phase === 'riding' ? taken : awaited;
  if (!arrivals.length || index < 0) return arrivals;

  const planned = plannedDeparture(legs, index, arrivals[0]!);
  const departure = index === taken ? legs[index]!.boardedAt! : expectedDeparture(trip, index, planned, now, isOffline);
  if (departure === null) return null;
  // Who leaves early still waits for the train after the change.
  const later = Math.max(departure - planned, nextRideIndex(trip) < 0 ? -Infinity : 0);
  const times = arrivals.map((time) => time + later);
  return times.at(-1)! > now ? times : [now + MIN_LEFT_S + travelOf(legs.slice(trip.legIndex + 1))];
}

/** Who left the last train half an hour ago has arrived, and only forgot to say so. */
export function hasLongArrived(trip: RailTrip, now: number): boolean {
  const legs = legsOf(trip);
  const last = legs.findLastIndex(({ boardedAt }) => boardedAt !== undefined);
  const boardedAt = legs[last]?.boardedAt ?? now;
  return trip.state.phase === 'walking' && now > boardedAt + travelOf(legs.slice(last)) + FORGOTTEN_S;
}
