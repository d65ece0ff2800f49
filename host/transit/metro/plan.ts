/*
 * Answers a request for a metro route. The query is checked first, then the planner searches from
 * the current time, and the first few routes become itineraries of rail and transfer legs. Each
 * itinerary is also remembered under its id, so that it can be found again later. Lines that
 * publish only intervals make times uncertain, and this carries over to the legs that follow and
 * to the arrival.
 */
import type { TransitItinerary, TransitLeg, TransitPlan } from '../../../app/src/journeys/transit/responses';
import { airportMetroStations } from '../../../app/src/journeys/transit/stations';
import { Refusal } from '../../world/responses/api-request';
import { MINUTE } from '../../world/taipei';
import { rememberOfferedRoute } from '../offered';
import { findRoutes, ridesOf } from '../planner/routes';
import type { Ride, Route, Step } from '../planner/search';
import { railTransfers, sameStopTransferS } from '../planner/transfers';
import { railServiceDays } from '../planner/vehicles';
import { commonResponseFields, type MetroCatalog, readStationId, toIdInApp } from './catalog';
import { createTimingFields, headwayAt } from './departures';
import { createRailLeg, createTransferLeg, type RailLeg } from './legs';

const MAX_RIDES = 5;
const MAX_ITINERARIES = 4;

/** Returns routes between two metro stations, for a departure now. */
export function createPlanResponse(metro: MetroCatalog, query: URLSearchParams, now: number): TransitPlan {
  const mode = query.get('mode');
  if (mode !== 'to' && mode !== 'from') throw new Refusal('unknown mode');
  const origin = readStationId(metro, query, 'origin');
  const destination = readStationId(metro, query, 'destination');
  if (origin === destination) throw new Refusal('origin and destination are the same station');
  const airportStations = airportMetroStations[metro.airport];
  // Only `to` is checked against the airport's stations. With `from`, the origin may be elsewhere,
  // and the response then marks the trip as `current_leg`.
  if (mode === 'to' && !airportStations.includes(destination))
    throw new Refusal("the destination is not the airport's station");

  const routes = findRoutes({
    daysBetween: (from, to) => railServiceDays(metro.systems, from, to),
    transfers: railTransfers(),
    origins: new Map([[origin, 0]]),
    goals: new Map([[destination, 0]]),
    mayStartOrEndWithTransfer: true,
    start: now,
    maxRides: MAX_RIDES,
    isAllowed: () => true,
  });
  const itineraries = routes.slice(0, MAX_ITINERARIES).map((route) => createItinerary(route, now));
  // Runs after the cut to the maximum, so that only itineraries in the response are remembered.
  for (const itinerary of itineraries) rememberOfferedRoute(itinerary.id, itinerary);

  const isFromAirport = airportStations.includes(origin);
  return {
    ...commonResponseFields(metro),
    mode,
    origin: toIdInApp(origin),
    destination: toIdInApp(destination),
    origin_is_airport: isFromAirport,
    context_kind: mode === 'from' && !isFromAirport ? 'current_leg' : undefined,
    itineraries,
    ...createTimingFields(now, 'reference'),
  };
}

function createItinerary(route: Route, now: number): TransitItinerary {
  const legs: TransitLeg[] = [];
  let previousStep: Step | undefined;
  let uncertaintyS = 0; // how much later than planned the passenger may be
  for (const step of route.steps) {
    if (step.transfer) {
      legs.push(createTransferLeg(step.transfer));
    } else {
      const { ride, departure } = step;
      const boardingStation = ride.vehicle.stops[ride.from].station;
      const stationArrival = previousStep?.arrival ?? now;
      // Changing trains within a station takes time only directly after another ride. After a
      // transfer step, the walk is already part of its arrival, and at the start there is no
      // change.
      const transferS = previousStep?.ride ? sameStopTransferS(boardingStation) : 0;
      const leg = createRailLeg(step, ride, stationArrival + transferS, now);
      // Added before the leg is stored, so that the uncertain ride itself loses its exact times
      // too. The sum never shrinks: later legs stay without times even on lines with a timetable.
      uncertaintyS += maxDelayS(ride, departure);
      legs.push(uncertaintyS ? withoutEstimatedTimes(leg) : leg);
    }
    previousStep = step;
  }
  // A longest interval of 4 minutes on one ride gives a window from the planned arrival to 240 s
  // later. A route on foot alone has no rides, and `Math.max` keeps its transfers at 0 instead of
  // -1.
  return {
    id: legs.map(({ id }) => id).join('|'),
    legs,
    transfers: Math.max(ridesOf(route).length - 1, 0),
    ...(uncertaintyS
      ? { estimated_arrival_window: [route.arrival, route.arrival + uncertaintyS] }
      : { estimated_arrival_at: route.arrival }),
  };
}

/**
 * Returns how much later than planned a train may depart. If a line has no timetable, this is the longest interval
 * between two trains. Otherwise it is 0.
 */
function maxDelayS({ vehicle }: Ride, departure: number): number {
  // The interval is looked up for the time of departure, not for now, since it can change during
  // the day.
  const headway = vehicle.train?.pattern && headwayAt(vehicle.train.pattern, departure);
  return headway ? headway.max_minutes * MINUTE : 0;
}

/**
 * `travel_seconds` remains, so the leg still tells how long the ride takes.
 */
const withoutEstimatedTimes = (leg: RailLeg): RailLeg => ({
  ...leg,
  estimated_departure_at: undefined,
  estimated_arrival_at: undefined,
});
