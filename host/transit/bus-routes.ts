import type { AirportCode } from '../../app/src/core/capabilities';
import { type BusLine, busLines, busLinesNear } from '../../data/bus/lines';
import { Refusal } from '../world/responses/api-request';
import { DEMONSTRATION } from '../world/responses/labels';

const CITY_LISTS: Partial<Record<AirportCode, string>> = {
  RCTP: '桃園市公車站序',
  RCKH: '高雄市公車站序與線形',
  RCMQ: '臺中市市區公車站牌資料',
};

const routeFieldsOf = ({ routeId, id, direction, name, origin, destination }: BusLine) => ({
  route_uid: routeId,
  subroute_uid: id,
  direction,
  route: name,
  origin,
  destination,
});

export const createBusRoutesResponse = (icao: AirportCode) => ({
  schema_version: 1,
  airport: icao,
  source: DEMONSTRATION.routes,
  routes: busLinesNear(icao)
    .map(routeFieldsOf)
    .sort(
      (left, right) =>
        left.route.localeCompare(right.route, 'en', { numeric: true }) || left.direction - right.direction,
    ),
});

/**
 * Returns all stops of a bus line in their order. If a line serves two airports, the data has one record for each
 * airport, and this joins their stops.
 */
const stopsOf = ({ id, direction }: BusLine) =>
  busLines()
    .filter((line) => line.id === id && line.direction === direction)
    .flatMap(({ stops }) => stops)
    .sort((left, right) => left.sequence - right.sequence);

/**
 * Returns the stops and the path of a bus line. The page calls the path official, so paths that this project has
 * calculated are left out.
 */
export function createBusRouteResponse(icao: AirportCode, query: URLSearchParams) {
  const line = busLinesNear(icao).find(
    ({ routeId, id, direction }) =>
      routeId === query.get('route_uid') &&
      id === query.get('subroute_uid') &&
      String(direction) === query.get('direction'),
  );
  if (!line) throw new Refusal('unknown route');
  const { shape, date } = line;
  const stops = stopsOf(line);
  // for some lines, the data has only the stops at the airport
  const stopsOutsideAirport = stops.filter(({ atAirport }) => !atAirport);
  const hasAllStops = stopsOutsideAirport.length > 0;
  return {
    schema_version: 1,
    airport: icao,
    ...routeFieldsOf(line),
    source: `TDX 運輸資料流通服務 · ${hasAllStops ? CITY_LISTS[icao] : '機場各站的停靠路線'} · ${DEMONSTRATION.routes}`,
    fetched_at: date,
    navigation: false,
    scope: stopsOutsideAirport.some(({ position }) => position) ? 'full_route' : 'airport_stops',
    can_draw_full_route: shape !== undefined,
    shape_status: shape ? 'available' : 'unavailable',
    sequence_status: hasAllStops ? 'available' : 'partial',
    geometry: shape ? { type: 'LineString', coordinates: shape } : null,
    stops: stops.map(({ name, sequence, position }) => ({
      stop_uid: `${line.id}-${line.direction}-${sequence}`,
      name,
      sequence,
      longitude: position?.[0],
      latitude: position?.[1],
    })),
  };
}
