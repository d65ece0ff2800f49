import { asRecord, type Fields, isArrayWithLength, isFiniteNumber, text } from '../../core/readers';
import { isValidCoordinate } from '../../flights/geo-helpers';
import { type RouteSection, type RouteStop, routeGeometrySections } from './sections';

/** An airport's bus routes, as /api/transit/bus-routes and /api/transit/bus-route answer them. */

const MAX_STOPS = 1000;

export type BusRouteKey = { route_uid: string; subroute_uid: string; direction: 0 | 1 };
export type BusRouteList = (BusRouteKey & { label: string })[];

/** No sections unless the whole official line is known; only the stops that can be drawn. */
export type BusRoute = Fields & { sections: RouteSection[]; stops: RouteStop[] };

/** Of two entries with one key the later one stands in the place of the earlier. */
export function readBusRouteList(body: unknown, airport: string): BusRouteList {
  const answer = asRecord(body);
  if (answer.airport !== airport) throw new Error('機場資料不符。');
  const byKey = new Map<string, BusRouteList[number]>();
  for (const entry of Array.isArray(answer.routes) ? answer.routes : []) {
    const { route_uid, subroute_uid, direction, route, origin, destination } = asRecord(entry);
    if (typeof route_uid !== 'string' || typeof subroute_uid !== 'string') continue;
    if (direction !== 0 && direction !== 1) continue;
    const label = `${text(route) || route_uid} · ${text(origin) || '起站'} → ${text(destination) || '終站'}`;
    byKey.set([route_uid, subroute_uid, direction].join('|'), { route_uid, subroute_uid, direction, label });
  }
  return [...byKey.values()];
}

/** Throws the sentence of the first rule that the answer breaks. */
export function validateBusRoute(body: unknown, request: BusRouteKey & { airport: string }): BusRoute {
  const answer = asRecord(body);
  const isAsked =
    answer.schema_version === 1 &&
    (['airport', 'route_uid', 'subroute_uid', 'direction'] as const).every((key) => answer[key] === request[key]) &&
    typeof answer.source === 'string' &&
    answer.source.startsWith('TDX ') &&
    answer.navigation === false;
  if (!isAsked) throw new Error('公車路線與所選方向不符。');
  if (!isArrayWithLength(answer.stops, 0, MAX_STOPS)) throw new Error('公車站序格式不符。');

  let previous = -Infinity;
  const stops = answer.stops.map((stop) => {
    const { stop_uid: id, name, sequence } = asRecord(stop);
    if (typeof id !== 'string' || text(name) === undefined || !isFiniteNumber(sequence) || sequence <= previous)
      throw new Error('公車站序不完整。');
    previous = sequence;
    return { ...asRecord(stop), id, name } as RouteStop;
  });
  const hasLine =
    answer.can_draw_full_route === true &&
    answer.scope === 'full_route' &&
    answer.shape_status === 'available' &&
    answer.sequence_status === 'available' &&
    Boolean(answer.geometry);
  const sections = hasLine ? routeGeometrySections(answer.geometry) : [];
  return { ...answer, fetched_at: text(answer.fetched_at), sections, stops: stops.filter(isValidCoordinate) };
}
