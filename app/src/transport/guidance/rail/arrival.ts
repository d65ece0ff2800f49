import { isFiniteNumber } from '../../../core/shape';
import type { TransitItinerary } from '../../../journeys/transit/answers';
import { awaitedRideIndex, type GuidedLeg, legsOf, nextRideIndex, type RailTrip } from './trip';

/** When the whole trip ends. Times are Unix seconds. */

const LEAST_LEFT_S = 60; // a late train is always about to arrive

const travelOf = (legs: readonly GuidedLeg[]): number =>
  legs.reduce((total, { travel_seconds }) => total + (travel_seconds ?? 0), 0);

const plannedArrivals = ({ estimated_arrival_at: at, estimated_arrival_window: window }: TransitItinerary): number[] =>
  (isFiniteNumber(at) ? [at] : [...(window ?? [])]).filter(isFiniteNumber);

/** A line without a timetable names no time for its rides; theirs is counted back from the end. */
function plannedDeparture(legs: readonly GuidedLeg[], index: number, arrival: number): number {
  const { estimated_arrival_at: at, travel_seconds: run = 0 } = legs[index]!;
  return isFiniteNumber(at) ? at - run : arrival - travelOf(legs.slice(index));
}

/**
 * As planned until the ride's train has left; from then on by the train that was taken, or by the next one.
 * None while neither is known, and an empty list for a plan without times.
 */
export function arrivalTimes(trip: RailTrip, now: number, nextTrainAt: number | null): number[] | null {
  const [legs, arrivals] = [legsOf(trip), plannedArrivals(trip.state.context.itinerary)];
  const awaited = awaitedRideIndex(trip);
  const taken = legs.findLastIndex(({ boardedAt }, index) => index <= trip.legIndex && boardedAt !== undefined);
  const index = awaited < 0 || trip.state.phase === 'riding' ? taken : awaited;
  if (!arrivals.length || index < 0) return arrivals;

  const planned = plannedDeparture(legs, index, arrivals[0]!);
  const departure = index === taken ? legs[index]!.boardedAt! : now <= planned ? planned : nextTrainAt;
  if (departure === null) return null;
  // Who leaves early still waits for the train after the change.
  const later = Math.max(departure - planned, nextRideIndex(trip) < 0 ? -Infinity : 0);
  const times = arrivals.map((time) => time + later);
  return times.at(-1)! > now ? times : [now + LEAST_LEFT_S + travelOf(legs.slice(trip.legIndex + 1))];
}
