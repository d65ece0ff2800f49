import type { TransitItinerary, TransitPlan } from '../../../app/src/journeys/transit/responses';
import { airportMetroStations } from '../../../app/src/journeys/transit/stations';
import { Refusal } from '../../world/responses/api-request';
import { MINUTE } from '../../world/taipei';
import { rememberOffers } from '../offered';
import { changeSecondsAt, railChanges } from '../planner/changes';
import { findRoutes, ridesOf } from '../planner/routes';
import type { Route } from '../planner/search';
import { railServiceDays } from '../planner/services';
import { commonFieldsOf, type MetroCatalog, readStation, toPublicId } from './catalog';
import { createTimingFields, headwayAt } from './departures';
import { createRailLeg, createTransferLeg } from './legs';

const MAX_RIDES = 5;
const MAX_ITINERARIES = 4;

/** Returns routes between two metro stations, for a departure now. */
export function createPlanResponse(metro: MetroCatalog, query: URLSearchParams, seconds: number): TransitPlan {
  const mode = query.get('mode');
  if (mode !== 'to' && mode !== 'from') throw new Refusal('unknown mode');
  const [origin, destination] = ['origin', 'destination'].map((key) => readStation(metro, query, key));
  if (origin === destination) throw new Refusal('origin and destination are the same station');
  const airportStations = airportMetroStations[metro.airport];
  if (mode === 'to' && !airportStations.includes(destination))
    throw new Refusal("the destination is not the airport's station");

  const itineraries = findRoutes({
    daysBetween: (from, to) => railServiceDays(metro.systems, from, to),
    changes: railChanges(),
    origins: new Map([[origin, 0]]),
    goals: new Map([[destination, 0]]),
    mayStartOrEndWithChange: true,
    start: seconds,
    maxRides: MAX_RIDES,
    isOffered: () => true,
  })
    .slice(0, MAX_ITINERARIES)
    .map((way) => createItinerary(way, seconds));
  rememberOffers(itineraries);

  const isFromAirport = airportStations.includes(origin);
  return {
    ...commonFieldsOf(metro),
    mode,
    origin: toPublicId(origin),
    destination: toPublicId(destination),
    origin_is_airport: isFromAirport,
    context_kind: mode === 'from' && !isFromAirport ? 'current_leg' : undefined,
    itineraries,
    ...createTimingFields(seconds, 'reference'),
  };
}

function createItinerary(route: Route, seconds: number): TransitItinerary {
  let uncertaintyS = 0;
  const legs = route.steps.map((step, index) => {
    if (step.change) return createTransferLeg(step.change);
    const { vehicle, from } = step.ride;
    const previousStep = route.steps[index - 1];
    const readyAt = previousStep
      ? previousStep.arrival + (previousStep.ride ? changeSecondsAt(vehicle.calls[from].station) : 0)
      : seconds;
    const leg = createRailLeg(step, step.ride, readyAt, seconds);
    // If a line has no timetable, its trains may be later by the longest interval between them. The times of all later
    // legs are then uncertain, too.
    const headway = vehicle.train?.pattern && headwayAt(vehicle.train.pattern, step.departure);
    if (headway) uncertaintyS += headway.max_minutes * MINUTE;
    return uncertaintyS ? { ...leg, estimated_departure_at: undefined, estimated_arrival_at: undefined } : leg;
  });
  return {
    id: legs.map(({ id }) => id).join('|'),
    legs,
    transfers: Math.max(ridesOf(route).length - 1, 0),
    ...(uncertaintyS
      ? { estimated_arrival_window: [route.arrival, route.arrival + uncertaintyS] }
      : { estimated_arrival_at: route.arrival }),
  };
}
