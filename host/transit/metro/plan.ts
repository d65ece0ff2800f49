import type { TransitItinerary, TransitPlan } from '../../../app/src/journeys/transit/responses';
import { airportMetroStations } from '../../../app/src/journeys/transit/stations';
import { Refusal } from '../../world/responses/api-request';
import { MINUTE } from '../../world/taipei';
import { rememberOffers } from '../offered';
import { changeSecondsAt, railChanges } from '../planner/changes';
import type { Way } from '../planner/search';
import { railDays } from '../planner/services';
import { findWays, ridesOf } from '../planner/ways';
import { askedStation, headOf, type Metro, publicId } from './catalog';
import { headwayAt, timingOf } from './departures';
import { railLeg, transferLeg } from './legs';

const MAX_RIDES = 5;
const MAX_ITINERARIES = 4;

/** Returns routes between two metro stations that start now. */
export function planAnswer(metro: Metro, query: URLSearchParams, seconds: number): TransitPlan {
  const mode = query.get('mode');
  if (mode !== 'to' && mode !== 'from') throw new Refusal('unknown mode');
  const [origin, destination] = ['origin', 'destination'].map((key) => askedStation(metro, query, key));
  if (origin === destination) throw new Refusal('origin and destination are the same station');
  const airportStations = airportMetroStations[metro.airport];
  if (mode === 'to' && !airportStations.includes(destination))
    throw new Refusal("the destination is not the airport's station");

  const itineraries = findWays({
    daysBetween: (from, to) => railDays(metro.systems, from, to),
    changes: railChanges(),
    origins: new Map([[origin, 0]]),
    goals: new Map([[destination, 0]]),
    changesAtEnds: true,
    start: seconds,
    maxRides: MAX_RIDES,
    isOffered: () => true,
  })
    .slice(0, MAX_ITINERARIES)
    .map((way) => itineraryOf(way, seconds));
  rememberOffers(itineraries);

  const isFromAirport = airportStations.includes(origin);
  return {
    ...headOf(metro),
    mode,
    origin: publicId(origin),
    destination: publicId(destination),
    origin_is_airport: isFromAirport,
    context_kind: mode === 'from' && !isFromAirport ? 'current_leg' : undefined,
    itineraries,
    ...timingOf(seconds, 'reference'),
  };
}

function itineraryOf(way: Way, seconds: number): TransitItinerary {
  let uncertainS = 0;
  const legs = way.steps.map((step, index) => {
    if (step.change) return transferLeg(step.change);
    const { vehicle, from } = step.ride;
    const before = way.steps[index - 1];
    const ready = before ? before.arrival + (before.ride ? changeSecondsAt(vehicle.calls[from].station) : 0) : seconds;
    const leg = railLeg(step, step.ride, ready, seconds);
    // After a line without a timetable, no exact times can be given.
    const headway = vehicle.train?.pattern && headwayAt(vehicle.train.pattern, step.departure);
    if (headway) uncertainS += headway.max_minutes * MINUTE;
    return uncertainS ? { ...leg, estimated_departure_at: undefined, estimated_arrival_at: undefined } : leg;
  });
  return {
    id: legs.map(({ id }) => id).join('|'),
    legs,
    transfers: Math.max(ridesOf(way).length - 1, 0),
    ...(uncertainS
      ? { estimated_arrival_window: [way.arrival, way.arrival + uncertainS] }
      : { estimated_arrival_at: way.arrival }),
  };
}
