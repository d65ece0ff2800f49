import { asRecord } from '../../../app/src/core/readers';
import {
  type JourneyAlternative,
  type JourneyCapabilities,
  type JourneyLeg,
  type JourneyPreview,
  type JourneyRequest,
  journeyRideModes,
} from '../../../app/src/journeys/routes/journey-responses';
import { isValidJourneyRequest } from '../../../app/src/runtime/requests/request-rules';
import { RAIL_SYSTEMS } from '../../../data/rail/network';
import { timetableDate } from '../../../data/rail/timetable/published';
import { seedOf } from '../../world/random';
import { Refusal } from '../../world/responses/api-request';
import { DEMONSTRATION } from '../../world/responses/labels';
import { HOUR, isoSecond, MINUTE } from '../../world/taipei';
import { rememberOffers } from '../offered';
import { busServiceDays } from '../planner/bus-trips';
import { railAndBusChanges } from '../planner/changes';
import type { Place } from '../planner/places';
import { findRoutes, routeKeyOf } from '../planner/routes';
import { railServiceDays } from '../planner/services';
import { COVERED_AIRPORTS } from '../streets/coverage';
import { createLegs, createWalkLeg } from './legs';
import { findWalk, findWalksToStops, findWalksToTerminal, type Walk } from './walks';

const VALID_S = 170;
// Largest values that a request can choose. They are also the defaults.
const LIMITS = { max_alternatives: 3, max_walk_m: 5000, max_transfers: 4 };
// a route on foot is offered if it arrives at most this much later than the best ride
const MAX_WALK_DELAY_S = 15 * MINUTE;
const SHORT_WALK_S = 10 * MINUTE; // if the whole way can be walked in this time, no rides are offered
// Used to compare routes: each ride counts as `rideS` more travelling time, and each walk as longer by the share
// `walkShare`. Passengers with luggage prefer fewer changes and shorter walks.
const PENALTIES = { rideS: 6 * MINUTE, walkShare: 0.7 };
const MAX_AHEAD_S = 366 * 24 * HOUR;

export const journeyCapabilities = (): JourneyCapabilities & { source: string } => ({
  schema_version: 2,
  provider_verified: true,
  provider_enabled: true,
  journeys_preview: true,
  airports: COVERED_AIRPORTS,
  source: DEMONSTRATION.routes,
});

function readPreferences(request: JourneyRequest) {
  const preferences = asRecord(request.preferences);
  const readLimit = (key: keyof typeof LIMITS) => {
    const value = preferences[key];
    return typeof value === 'number' && value >= 0 ? Math.min(value, LIMITS[key]) : LIMITS[key];
  };
  const modes: readonly unknown[] = Array.isArray(preferences.allowed_modes)
    ? preferences.allowed_modes
    : journeyRideModes;
  return {
    modes,
    alternatives: readLimit('max_alternatives'),
    walkM: readLimit('max_walk_m'),
    transfers: readLimit('max_transfers'),
  };
}

/** Returns routes from a place to an airport's terminal: on foot, by bus, metro and train. */
export function createJourneyResponse(
  body: unknown,
  seconds: number,
): JourneyPreview & { source: string; notice: string } {
  if (!isValidJourneyRequest(body)) throw new Refusal('invalid journey request');
  const request = body as JourneyRequest;
  const requestedAt = Date.parse(request.departure_time) / 1000;
  if (requestedAt > seconds + MAX_AHEAD_S) throw new Refusal('the departure lies more than a year ahead');
  const alternatives = findAlternatives(request, Math.max(Math.ceil(requestedAt), seconds)).map(({ course, legs }) =>
    createAlternative(
      `${request.airport}-${seedOf(JSON.stringify([request.origin, request.destination, course])).toString(36)}`,
      legs,
      requestedAt,
    ),
  );
  rememberOffers(alternatives, (_, index) => `${request.request_id}:${index}`);
  const { request_id, airport, origin, destination, departure_time } = request;
  return {
    schema_version: 2,
    request_id,
    airport,
    origin,
    destination,
    departure_time,
    navigation: false,
    gps_progress_enabled: false,
    realtime: false,
    status: alternatives.length ? 'available' : 'unavailable',
    server_time: isoSecond(seconds),
    expires_at: isoSecond(seconds + VALID_S),
    source: DEMONSTRATION.routes,
    notice: `列車依 ${timetableDate()} 的時刻表；公車班距、車程與步行時間為估計。`,
    alternatives,
  };
}

function findAlternatives(request: JourneyRequest, start: number): { course: string; legs: JourneyLeg[] }[] {
  const { modes, alternatives, walkM, transfers: maxTransfers } = readPreferences(request);
  const [origin, terminal] = [request.origin, request.destination].map(
    ({ latitude, longitude, label }): Place => ({ name: String(label ?? '').slice(0, 240), latitude, longitude }),
  );
  const walk = findWalk(origin, terminal, walkM);
  const walkRoute = walk
    ? [{ course: 'walk', arrival: start + walk.seconds, legs: [createWalkLeg(origin, terminal, start, walk)] }]
    : [];
  if (walk && walk.seconds < SHORT_WALK_S) return walkRoute.slice(0, alternatives);

  const [accesses, egresses] = [findWalksToStops(origin, walkM), findWalksToTerminal(request.airport, terminal)];
  const secondsOf = (walks: Map<string, Walk>) => new Map([...walks].map(([stop, { seconds }]) => [stop, seconds]));
  const rideRoutes = findRoutes({
    daysBetween: (from, to) => [...railServiceDays(RAIL_SYSTEMS, from, to), ...busServiceDays(from, to)],
    changes: railAndBusChanges(),
    origins: secondsOf(accesses),
    goals: secondsOf(egresses),
    mayStartOrEndWithChange: false, // `origins` and `goals` already hold the walks at both ends
    start,
    maxRides: Math.floor(maxTransfers) + 1,
    isOffered: ({ mode }) => modes.includes(mode),
  })
    .map((route) => {
      const [access, egress] = [accesses.get(route.firstStop), egresses.get(route.lastStop)] as Walk[];
      return {
        course: routeKeyOf(route),
        arrival: route.arrival,
        legs: createLegs(route, { origin, access, terminal, egress }, start),
      };
    })
    .filter(({ legs }) => sumWalkingMetres(legs) <= Math.min(walkM, walk?.metres ?? Infinity));

  const all = [...rideRoutes, ...walkRoute].sort(
    (left, right) => arrivalWithPenalties(left) - arrivalWithPenalties(right),
  );
  const isUseful = ({ course, arrival }: (typeof all)[number]) =>
    arrival <= all[0].arrival + MAX_WALK_DELAY_S || (course !== 'walk' && all[0].course !== 'walk');
  return all.filter(isUseful).slice(0, alternatives);
}

function arrivalWithPenalties({ arrival, legs }: { arrival: number; legs: readonly JourneyLeg[] }): number {
  return arrival + PENALTIES.rideS * countRides(legs) + PENALTIES.walkShare * sumSeconds(legs, 'walk', 'transfer');
}

const sumSeconds = (legs: readonly JourneyLeg[], ...modes: string[]): number =>
  legs.filter(({ mode }) => modes.includes(mode)).reduce((sum, leg) => sum + leg.duration_seconds, 0);

const countRides = (legs: readonly JourneyLeg[]): number =>
  legs.filter(({ mode }) => (journeyRideModes as readonly string[]).includes(mode)).length;

const sumWalkingMetres = (legs: readonly JourneyLeg[]): number =>
  legs.reduce((sum, leg) => sum + (leg.distance_m ?? 0), 0);

function createAlternative(id: string, legs: readonly JourneyLeg[], requestedAt: number): JourneyAlternative {
  const arrival = legs[legs.length - 1].scheduled_arrival_at;
  return {
    id,
    eligible_for_requested_departure: true,
    manual_guidance_only: true,
    gps_progress_enabled: false,
    summary: {
      walk_seconds: sumSeconds(legs, 'walk', 'transfer'),
      wait_seconds: sumSeconds(legs, 'wait'),
      transfer_count: Math.max(countRides(legs) - 1, 0),
      timing_basis: 'schedule_reference',
      effective_departure_at: legs[0].scheduled_departure_at,
      arrival_at: arrival,
      duration_seconds: Math.round(Date.parse(arrival) / 1000 - requestedAt),
    },
    legs,
  };
}
