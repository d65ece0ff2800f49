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
import { COVERED_AIRPORTS, findNearbyAirport, findStreetEnds, streetSearchOf } from './coverage';
import { findTurns } from './turns';

const MANEUVER_SCHEMA = 'walking-maneuvers-v1';
const MAX_WALK_M = 8000; // measured in a straight line
const UNPROCESSABLE_STATUS = 422;

const mapDateOf = memoize((icao: AirportCode) => sourceDateOf(`${cityRecordPath(icao, 'roads')}.pack`));

export const roadCapabilities = () => ({
  schema_version: 1,
  modes: ['walking', 'taxi'],
  maneuver_schema: MANEUVER_SCHEMA,
  coverage: { airports: COVERED_AIRPORTS, radius_m: STREETS_REACH_M },
  source: DEMONSTRATION.routes,
});

function readPoint(value: unknown): GeoPoint {
  const { latitude, longitude } = asRecord(value);
  if (
    typeof latitude !== 'number' ||
    typeof longitude !== 'number' ||
    Math.abs(latitude) > 90 ||
    Math.abs(longitude) > 180
  ) {
    throw new Refusal('origin and destination need a latitude and a longitude');
  }
  return { latitude, longitude };
}

/** Returns a route on foot or by taxi. It uses the mapped streets around an airport. */
export function createRoadRouteResponse(body: unknown) {
  const request = asRecord(body);
  const { mode } = request;
  if (mode !== 'walking' && mode !== 'taxi') throw new Refusal('unknown mode');
  const [origin, destination] = [readPoint(request.origin), readPoint(request.destination)];
  const straightM = haversineMeters(origin, destination);
  if (!straightM) throw new Refusal('origin and destination are the same place');
  const [icao, otherEnd] = [findNearbyAirport(origin), findNearbyAirport(destination)];
  if (!icao || !otherEnd) throw new Refusal('outside_coverage', UNPROCESSABLE_STATUS);
  if (icao !== otherEnd || (mode === 'walking' && straightM > MAX_WALK_M))
    throw new Refusal('too_far', UNPROCESSABLE_STATUS);

  const [starts, goals] = [origin, destination].map((point) => findStreetEnds(icao, mode, point));
  const [streetRoute] = goals.length ? streetSearchOf(icao)[mode].findRoutes(starts, [goals]) : [];
  const metres = streetRoute ? Math.round(polylineLength(streetRoute.points)) : 0;
  if (!streetRoute || !metres) throw new Refusal('no_route', UNPROCESSABLE_STATUS);

  const toMap = unprojectorOf(icao);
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
  if (mode !== 'walking' || request.include_maneuvers !== true) return route;

  const turns = [...findTurns(streetsOf(icao), streetRoute), { at: coordinates.length - 1, kind: 'arrive' }];
  return {
    ...route,
    navigation: true,
    maneuver_schema: MANEUVER_SCHEMA,
    route_revision: `${icao}-${seedOf(String(coordinates)).toString(36)}`,
    maneuvers: turns.map(({ at, kind }, index) => ({ id: `m${index + 1}`, kind, geometry_index: at })),
  };
}
