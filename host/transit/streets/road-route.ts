/*
 * Answers a request for a route on foot or by taxi between two points near the same airport. The
 * checks run from the request's form to its geography, and each failure throws a `Refusal`; only
 * then are the streets searched. The search works in the airport's flat plan coordinates, and the
 * result is converted back to longitude and latitude for the page. A walker who asks for maneuvers
 * also gets a list of turns that refer to points of the geometry by index.
 */
import type { AirportCode } from '../../../app/src/core/capabilities';
import type { GeoPoint } from '../../../app/src/core/geo-frame';
import { polylineLength } from '../../../app/src/core/plan';
import { asRecord } from '../../../app/src/core/readers';
import { haversineMeters } from '../../../app/src/flights/geo-helpers';
import { unprojectorOf } from '../../../data/frames';
import { cityRecordPath } from '../../../data/lib/city-map';
import { sourceDateOf } from '../../../data/lib/credits';
import { memoize } from '../../../data/lib/once';
import { roundLonLat } from '../../../data/rail/lon-lat';
import { STREETS_REACH_M, streetsOf } from '../../../data/streets/streets';
import { seedOf } from '../../world/random';
import { Refusal } from '../../world/responses/api-request';
import { DEMONSTRATION } from '../../world/responses/labels';
import { COVERED_AIRPORTS, findNearbyAirport, findStreetPoints, type RoadMode, streetSearchOf } from './coverage';
import { findTurns } from './turns';

const MANEUVER_SCHEMA = 'walking-maneuvers-v1';
const MAX_WALK_M = 8000; // measured in a straight line
/**
 * Marks requests that are well formed but have no route to offer. Their reasons are short codes
 * instead of sentences.
 */
const UNPROCESSABLE_STATUS = 422;

const mapDateOf = memoize((icao: AirportCode) => sourceDateOf(`${cityRecordPath(icao, 'roads')}.pack`));

/**
 * Reports the same airports and radius that `findNearbyAirport` applies, so a client can tell
 * beforehand which points will be refused.
 */
export const roadCapabilities = () => ({
  schema_version: 1,
  modes: ['walking', 'taxi'],
  maneuver_schema: MANEUVER_SCHEMA,
  coverage: { airports: COVERED_AIRPORTS, radius_m: STREETS_REACH_M },
  source: DEMONSTRATION.routes,
});

function readPoint(value: unknown): GeoPoint {
  const { latitude, longitude } = asRecord(value);
  const areNumbers = typeof latitude === 'number' && typeof longitude === 'number';
  // Numbers in text form are refused, not converted. The limits themselves, 90 and 180, are
  // allowed.
  if (!areNumbers || Math.abs(latitude) > 90 || Math.abs(longitude) > 180)
    throw new Refusal('origin and destination need a latitude and a longitude');
  // Copies just the two coordinates, because the response repeats the points and should not carry
  // other fields of the request.
  return { latitude, longitude };
}

/**
 * Returns nothing useful if an end has no street within reach or the search finds no way; the
 * caller treats both as `no_route`.
 */
function findStreetRoute(icao: AirportCode, mode: RoadMode, origin: GeoPoint, destination: GeoPoint) {
  const startPoints = findStreetPoints(icao, mode, origin);
  const endPoints = findStreetPoints(icao, mode, destination);
  if (!startPoints.length || !endPoints.length) return null;
  // The search takes a list of destinations, each with its possible end points. There is one
  // destination here, so the first result is the route.
  const [route] = streetSearchOf(icao)[mode].findRoutes(startPoints, [endPoints]);
  return route;
}

/** Returns a route on foot or by taxi. It uses the mapped streets around an airport. */
export function createRoadRouteResponse(body: unknown) {
  const request = asRecord(body);
  const { mode } = request;
  if (mode !== 'walking' && mode !== 'taxi') throw new Refusal('unknown mode');
  const origin = readPoint(request.origin);
  const destination = readPoint(request.destination);
  const straightM = haversineMeters(origin, destination);
  if (!straightM) throw new Refusal('origin and destination are the same place');
  const icao = findNearbyAirport(origin);
  const destinationIcao = findNearbyAirport(destination);
  if (!icao || !destinationIcao) throw new Refusal('outside_coverage', UNPROCESSABLE_STATUS);
  const isTooFarToWalk = mode === 'walking' && straightM > MAX_WALK_M;
  // Each airport has its own street map, so a route cannot lead from one to another. The limit on
  // length applies to walkers alone.
  if (icao !== destinationIcao || isTooFarToWalk) throw new Refusal('too_far', UNPROCESSABLE_STATUS);

  const streetRoute = findStreetRoute(icao, mode, origin, destination);
  const metres = streetRoute ? Math.round(polylineLength(streetRoute.points)) : 0;
  // Two different places can meet the streets at the same spot. A route of 0.4 m, for example,
  // rounds to 0 and is refused as well.
  if (!streetRoute || !metres) throw new Refusal('no_route', UNPROCESSABLE_STATUS);

  const toMap = unprojectorOf(icao);
  // Keeps one coordinate for each route point, in the same order. The indices from `findTurns`
  // depend on this.
  const coordinates = streetRoute.points.map((point) => roundLonLat(toMap(point)));
  const route = {
    schema_version: 1,
    status: 'ok',
    mode,
    traffic: false,
    navigation: false,
    coverage: { airport: icao, radius_m: STREETS_REACH_M },
    source: `${DEMONSTRATION.routes} · © OpenStreetMap 貢獻者（${mapDateOf(icao)}）`,
    origin,
    destination,
    distance_m: metres,
    duration_seconds: Math.round(streetRoute.seconds),
    geometry: { type: 'LineString', coordinates },
  };
  // Only the boolean `true` asks for maneuvers; a text such as "true" gets the plain route.
  if (mode !== 'walking' || request.include_maneuvers !== true) return route;

  // `findTurns` leaves out the ends of the route, so the arrival is added here. The list of
  // maneuvers is thus never empty: with three turns, the arrival becomes `m4`.
  const arrival = { pointIndex: coordinates.length - 1, kind: 'arrive' };
  const turns = [...findTurns(streetsOf(icao), streetRoute), arrival];
  return {
    ...route,
    navigation: true,
    maneuver_schema: MANEUVER_SCHEMA,
    route_revision: `${icao}-${seedOf(String(coordinates)).toString(36)}`,
    maneuvers: turns.map(({ pointIndex, kind }, index) => ({ id: `m${index + 1}`, kind, geometry_index: pointIndex })),
  };
}
