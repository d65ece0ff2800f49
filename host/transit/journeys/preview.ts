import type { GeoPoint } from '../../../app/src/core/geo-frame';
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
import { HOUR, isoTimeAt, MINUTE } from '../../world/taipei';
import { rememberOfferedRoute } from '../offered';
import { busServiceDays } from '../planner/bus-trips';
import type { Place } from '../planner/places';
import { findRoutes, routeKeyOf } from '../planner/routes';
import { railAndBusTransfers } from '../planner/transfers';
import { railServiceDays } from '../planner/vehicles';
import { COVERED_AIRPORTS } from '../streets/coverage';
import { createLegs, createWalkLeg } from './legs';
import { findWalk, findWalksFromStopsToTerminal, findWalksToStops, type Walk } from './walks';

const VALID_S = 170;
// Largest values that a request can choose. They are also the defaults.
const LIMITS = { max_alternatives: 3, max_walk_m: 5000, max_transfers: 4 };
// Rides and a route on foot are offered together only if they arrive within this time of each other.
const MAX_DELAY_S = 15 * MINUTE;
const SHORT_WALK_S = 10 * MINUTE; // if the whole way can be walked in this time, no rides are offered
// Passengers with luggage prefer fewer transfers and shorter walks. So when routes are compared, each ride counts as if
// the passengers arrived `perRideS` later, and each second of walking as if they arrived `perWalkingSecondS` later.
const PENALTIES = { perRideS: 6 * MINUTE, perWalkingSecondS: 0.7 };
const MAX_AHEAD_S = 366 * 24 * HOUR;
const MAX_NAME_LENGTH = 240;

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
    const isValid = typeof value === 'number' && value >= 0;
    return isValid ? Math.min(value, LIMITS[key]) : LIMITS[key];
  };
  const { allowed_modes } = preferences;
  const allowedModes: readonly unknown[] = Array.isArray(allowed_modes) ? allowed_modes : journeyRideModes;
  return {
    allowedModes,
    maxAlternatives: readLimit('max_alternatives'),
    maxWalkM: readLimit('max_walk_m'),
    maxTransfers: readLimit('max_transfers'),
  };
}

/** Returns routes from a place to an airport's terminal: on foot, by bus, metro and train. */
export function createJourneyResponse(body: unknown, now: number): JourneyPreview & { source: string; notice: string } {
  if (!isValidJourneyRequest(body)) throw new Refusal('invalid journey request');
  const request = body as JourneyRequest;
  const requestedAt = Date.parse(request.departure_time) / 1000;
  if (requestedAt > now + MAX_AHEAD_S) throw new Refusal('the departure lies more than a year ahead');
  const { request_id, airport, origin, destination, departure_time } = request;
  const start = Math.max(Math.ceil(requestedAt), now);
  const alternatives = findJourneyRoutes(request, start).map(({ key, legs }) => {
    const routeHash = seedOf(JSON.stringify([origin, destination, key])).toString(36);
    return createAlternative(`${airport}-${routeHash}`, legs, requestedAt);
  });
  for (const [index, alternative] of alternatives.entries())
    rememberOfferedRoute(`${request_id}:${index}`, alternative);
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
    server_time: isoTimeAt(now),
    expires_at: isoTimeAt(now + VALID_S),
    source: DEMONSTRATION.routes,
    notice: `列車依 ${timetableDate()} 的時刻表；公車班距、車程與步行時間為估計。`,
    alternatives,
  };
}

/** A route from the door to the terminal. `key` is the same for two routes with the same rides. */
type JourneyRoute = { key: string; isOnFoot: boolean; arrival: number; legs: JourneyLeg[] };

/** Returns the routes that are worth offering, the best one first. */
function findJourneyRoutes(request: JourneyRequest, start: number): JourneyRoute[] {
  const { maxAlternatives, maxWalkM } = readPreferences(request);
  const origin = createPlace(request.origin);
  const terminal = createPlace(request.destination);
  const walk = findWalk(origin, terminal, maxWalkM);
  const walkRoutes = walk ? [createWalkRoute(origin, terminal, start, walk)] : [];
  if (walk && walk.seconds < SHORT_WALK_S) return walkRoutes.slice(0, maxAlternatives);

  // with a ride, passengers should not have to walk farther than without one
  const maxWalkWithRidesM = walk ? Math.min(walk.metres, maxWalkM) : maxWalkM;
  const rideRoutes = findRideRoutes(request, origin, terminal, start).filter(
    ({ legs }) => sumWalkingMetres(legs) <= maxWalkWithRidesM,
  );
  const bestFirst = [...rideRoutes, ...walkRoutes].sort(
    (left, right) => arrivalWithPenalties(left) - arrivalWithPenalties(right),
  );
  return removeWalkOrRidesIfMuchSlower(bestFirst).slice(0, maxAlternatives);
}

/** Removes the route on foot if rides are much faster, and the rides if the route on foot is much faster. */
function removeWalkOrRidesIfMuchSlower(bestFirst: readonly JourneyRoute[]): JourneyRoute[] {
  const best = bestFirst[0];
  return bestFirst.filter(({ isOnFoot, arrival }) => {
    const isMuchSlower = arrival > best.arrival + MAX_DELAY_S;
    return isOnFoot === best.isOnFoot || !isMuchSlower;
  });
}

const createPlace = ({ latitude, longitude, label }: GeoPoint & { label?: unknown }): Place => ({
  name: String(label ?? '').slice(0, MAX_NAME_LENGTH),
  latitude,
  longitude,
});

const createWalkRoute = (origin: Place, terminal: Place, start: number, walk: Walk): JourneyRoute => ({
  key: 'walk',
  isOnFoot: true,
  arrival: start + walk.seconds,
  legs: [createWalkLeg(origin, terminal, start, walk)],
});

function findRideRoutes(request: JourneyRequest, origin: Place, terminal: Place, start: number): JourneyRoute[] {
  const { allowedModes, maxWalkM, maxTransfers } = readPreferences(request);
  const walksToStops = findWalksToStops(origin, maxWalkM);
  const walksToTerminal = findWalksFromStopsToTerminal(request.airport, terminal);
  const routes = findRoutes({
    daysBetween: (from, to) => [...railServiceDays(RAIL_SYSTEMS, from, to), ...busServiceDays(from, to)],
    transfers: railAndBusTransfers(),
    origins: secondsByStop(walksToStops),
    goals: secondsByStop(walksToTerminal),
    mayStartOrEndWithTransfer: false, // `origins` and `goals` already hold the walks at both ends
    start,
    maxRides: Math.floor(maxTransfers) + 1,
    isAllowed: ({ mode }) => allowedModes.includes(mode),
  });
  return routes.map((route) => {
    const walkToFirstStop = walksToStops.get(route.firstStop)!;
    const walkToTerminal = walksToTerminal.get(route.lastStop)!;
    const legs = createLegs(route, { origin, walkToFirstStop, terminal, walkToTerminal }, start);
    return { key: routeKeyOf(route), isOnFoot: false, arrival: route.arrival, legs };
  });
}

const secondsByStop = (walks: ReadonlyMap<string, Walk>): Map<string, number> =>
  new Map([...walks].map(([stop, { seconds }]) => [stop, seconds]));

/** Returns the value by which routes are compared: the arrival time, plus penalties for rides and for walking. */
function arrivalWithPenalties({ arrival, legs }: JourneyRoute): number {
  const ridesPenaltyS = PENALTIES.perRideS * countRides(legs);
  const walkingPenaltyS = PENALTIES.perWalkingSecondS * sumSeconds(legs.filter(isWalking));
  return arrival + ridesPenaltyS + walkingPenaltyS;
}

const isWalking = ({ mode }: JourneyLeg): boolean => mode === 'walk' || mode === 'transfer';
const isWaiting = ({ mode }: JourneyLeg): boolean => mode === 'wait';

const sumSeconds = (legs: readonly JourneyLeg[]): number => legs.reduce((sum, leg) => sum + leg.duration_seconds, 0);

const countRides = (legs: readonly JourneyLeg[]): number =>
  legs.filter(({ mode }) => (journeyRideModes as readonly string[]).includes(mode)).length;

const sumWalkingMetres = (legs: readonly JourneyLeg[]): number =>
  legs.filter(isWalking).reduce((sum, leg) => sum + (leg.distance_m ?? 0), 0);

function createAlternative(id: string, legs: readonly JourneyLeg[], requestedAt: number): JourneyAlternative {
  const arrival = legs[legs.length - 1].scheduled_arrival_at;
  return {
    id,
    eligible_for_requested_departure: true,
    manual_guidance_only: true,
    gps_progress_enabled: false,
    summary: {
      walk_seconds: sumSeconds(legs.filter(isWalking)),
      wait_seconds: sumSeconds(legs.filter(isWaiting)),
      transfer_count: Math.max(countRides(legs) - 1, 0),
      timing_basis: 'schedule_reference',
      effective_departure_at: legs[0].scheduled_departure_at,
      arrival_at: arrival,
      duration_seconds: Math.round(Date.parse(arrival) / 1000 - requestedAt),
    },
    legs,
  };
}
