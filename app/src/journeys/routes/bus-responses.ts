import { asRecord, type Fields, isArrayWithLength, isFiniteNumber, text } from '../../core/readers';
import { isValidCoordinate } from '../../flights/geo-helpers';
import { type RouteSection, type RouteStop, routeGeometrySections } from './sections';

// This module reads the bus routes of an airport, from /api/transit/bus-routes and /api/transit/bus-route.

const MAX_STOPS = 1000;

export type BusRouteKey = { route_uid: string; subroute_uid: string; direction: 0 | 1 };
export type BusRouteList = (BusRouteKey & { label: string })[];

/**
 * A bus route for the map. `sections` is empty unless the complete official line is known, and `stops` only has those
 * with a position.
 */
export type BusRoute = Fields & { sections: RouteSection[]; stops: RouteStop[] };

/** Reads the list of bus routes. Later entries replace earlier ones with the same key. */
export function readBusRouteList(body: unknown, airport: string): BusRouteList {
  const response = asRecord(body);
  if (response.airport !== airport) throw new Error('機場資料不符。');
  const byKey = new Map<string, BusRouteList[number]>();
  for (const entry of Array.isArray(response.routes) ? response.routes : []) {
    const { route_uid, subroute_uid, direction, route, origin, destination } = asRecord(entry);
    if (typeof route_uid !== 'string' || typeof subroute_uid !== 'string') continue;
    if (direction !== 0 && direction !== 1) continue;
    const label = `${text(route) || route_uid} · ${text(origin) || '起站'} → ${text(destination) || '終站'}`;
    byKey.set([route_uid, subroute_uid, direction].join('|'), { route_uid, subroute_uid, direction, label });
  }
  return [...byKey.values()];
}

/** Checks the response for one bus route. Throws an error with a text for the user if it is invalid. */
export function validateBusRoute(body: unknown, request: BusRouteKey & { airport: string }): BusRoute {
  const response = asRecord(body);
  const matchesRequest =
    response.schema_version === 1 &&
    (['airport', 'route_uid', 'subroute_uid', 'direction'] as const).every((key) => response[key] === request[key]) &&
    typeof response.source === 'string' &&
    response.source.startsWith('TDX ') &&
    response.navigation === false;
  if (!matchesRequest) throw new Error('公車路線與所選方向不符。');
  if (!isArrayWithLength(response.stops, 0, MAX_STOPS)) throw new Error('公車站序格式不符。');

  let previousSequence = -Infinity;
  const stops = response.stops.map((stop) => {
    const { stop_uid: id, name, sequence } = asRecord(stop);
    if (typeof id !== 'string' || text(name) === undefined || !isFiniteNumber(sequence) || sequence <= previousSequence)
      throw new Error('公車站序不完整。');
    previousSequence = sequence;
    return { ...asRecord(stop), id, name } as RouteStop;
  });
  const hasLine =
    response.can_draw_full_route === true &&
    response.scope === 'full_route' &&
    response.shape_status === 'available' &&
    response.sequence_status === 'available' &&
    Boolean(response.geometry);
  const sections = hasLine ? routeGeometrySections(response.geometry) : [];
  return { ...response, fetched_at: text(response.fetched_at), sections, stops: stops.filter(isValidCoordinate) };
}
