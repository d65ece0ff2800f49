import type { BusLine, BusLineStop } from '../bus/lines';
import { metresBetween, roundLonLat } from '../rail/lon-lat';
import type { Subject } from './importer';
import { BUS_AUTHORITIES } from './origins';
import type { SourceFolder } from './source-folder';

const AIRPORT_STOPS = 'bus/airport-stops.json';
const ROUTES = 'bus/routes.json.gz';
const SAME_STOP_M = 150;
/** Splits a route's title or name at its two termini, such as "中和 - 民生社區". */
const BOTH_TERMINI = /^(.+?) ?- ?(.+)$/;

/** `operator_unchecked` is for routes whose operator is in no list. It comes from general knowledge. */
type Operators = { operator?: string; operator_unchecked?: string };
type RouteAtStop = Operators & { route: string; route_uid: string; direction: 0 | 1; sequence: number; to: string };
type AirportStop = {
  airport: BusLine['airport'];
  name: string;
  position: number[];
  as_of: string;
  calls: RouteAtStop[];
};
type Route = Pick<RouteAtStop, 'route' | 'route_uid' | keyof Operators> & {
  airport: BusLine['airport'];
  direction: 0 | 1 | null;
  as_of: string;
  title?: string;
  stops?: [name: string, english: string, longitude: number | null, latitude: number | null][];
  shape?: number[][];
};

/**
 * Combines two sources: the stops at the airports with the routes that call there, and the routes whose stops are
 * known.
 */
export const busesSubject: Subject = {
  name: 'buses',
  run(files, write) {
    const lines = readRoutes(files);
    const airportStops = files.readJson<AirportStop[]>(AIRPORT_STOPS);
    if (!airportStops.length) throw files.createFileError(AIRPORT_STOPS, 'holds no stops');
    for (const airportStop of airportStops) {
      files.checkPosition(AIRPORT_STOPS, airportStop.position);
      for (const call of airportStop.calls) markAirportStop(lines, airportStop, call);
    }
    const titles = new Map(files.readJson<Route[]>(ROUTES).map(({ route_uid: id, title }) => [id, title]));
    for (const line of lines) {
      line.stops.sort((left, right) => left.sequence - right.sequence);
      const returnLine = lines.find(
        (other) => other.id === line.id && other.airport === line.airport && other !== line,
      );
      const ends = BOTH_TERMINI.exec(titles.get(line.routeId) ?? line.name);
      line.origin =
        line.stops[0].sequence === 1 ? line.stops[0].name : (returnLine?.destination ?? ends?.[line.direction + 1]);
    }
    const about =
      'Each direction of the bus routes at the airports, with the stops and the shape that are known. The operators at Taoyuan and of the coaches at Songshan are unchecked.';
    write.packed('lines', { about, sources: [BUS_AUTHORITIES] }, lines);
  },
};

const describeLine = ({ route, route_uid, operator, operator_unchecked }: RouteAtStop | Route) => ({
  id: `${route_uid}-${route}`,
  routeId: route_uid,
  name: route,
  operator: operator ?? operator_unchecked,
});

/**
 * Reads the routes whose stops are known. Leaves out routes without a direction, because their shape contains the way
 * there and the way back.
 */
function readRoutes(files: SourceFolder): BusLine[] {
  return files.readJson<Route[]>(ROUTES).flatMap((route): BusLine[] => {
    const { airport, direction, as_of: date, shape } = route;
    if (direction === null || !route.stops?.length) return [];
    const stops = route.stops.map(([name, , longitude, latitude], index): BusLineStop => {
      if (longitude === null || latitude === null) return { name, sequence: index + 1 };
      files.checkPosition(ROUTES, [longitude, latitude]);
      return { name, sequence: index + 1, position: roundLonLat([longitude, latitude]) };
    });
    const destination = stops[stops.length - 1].name;
    return [{ airport, ...describeLine(route), direction, destination, date, stops, shape: shape?.map(roundLonLat) }];
  });
}

function markAirportStop(
  lines: BusLine[],
  { airport, name, position, as_of: date }: AirportStop,
  call: RouteAtStop,
): void {
  const { direction, sequence } = call;
  const sameDirection = lines.filter((line) => line.airport === airport && line.direction === direction);
  // Kaohsiung has renamed its routes since their shapes were recorded, but their ids are the same.
  let line =
    sameDirection.find((other) => other.name === call.route) ??
    sameDirection.find((other) => other.shape && other.routeId === call.route_uid);
  if (!line) {
    line = { airport, ...describeLine(call), direction, destination: call.to, date, stops: [] };
    lines.push(line);
  }
  line.operator ??= describeLine(call).operator;
  if (line.stops.every(({ atAirport }) => atAirport)) {
    line.stops.push({ name, sequence, position: roundLonLat(position), atAirport: true });
    return;
  }
  const stop = findStop(line, name, position);
  if (stop) Object.assign(stop, { position: stop.position ?? roundLonLat(position), atAirport: true });
}

/**
 * Finds the line's own entry for a stop at the airport: the nearest stop within `SAME_STOP_M`, or if the stops have no
 * positions, the one that names the same terminal.
 */
function findStop({ stops }: BusLine, name: string, target: number[]): BusLineStop | undefined {
  const distanceM = ({ position }: BusLineStop) => (position ? metresBetween(position, target) : Infinity);
  const [nearest] = stops
    .filter((stop) => distanceM(stop) < SAME_STOP_M)
    .sort((left, right) => distanceM(left) - distanceM(right));
  const terminal = /第.航廈/.exec(name)?.[0];
  return nearest ?? stops.find((stop) => terminal && stop.name.includes(terminal));
}
