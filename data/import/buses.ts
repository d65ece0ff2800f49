import type { BusLine, BusLineStop } from '../bus/lines';
import { metresBetween, roundLonLat } from '../rail/lon-lat';
import type { Subject } from './importer';
import { BUS_AUTHORITIES } from './origins';
import type { SourceFolder } from './source-folder';

const AIRPORT_STOPS = 'bus/airport-stops.json';
const ROUTES = 'bus/routes.json.gz';
const SAME_STOP_M = 150;
/** Matches a route's title or name such as "中和 - 民生社區", and captures its two termini. */
const BOTH_TERMINI = /^(.+?) ?- ?(.+)$/;

/** `operator_unchecked` is for routes whose operator no source names. It was filled in from general knowledge. */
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
 * Combines two sources. One lists the stops at the airports, and the routes that call there. The other lists all stops
 * along a route, but only for some routes.
 */
export const busesSubject: Subject = {
  name: 'buses',
  run(files, write) {
    const lines = readRoutes(files);
    const airportStops = files.readJson<AirportStop[]>(AIRPORT_STOPS);
    if (!airportStops.length) throw files.createFileError(AIRPORT_STOPS, 'holds no stops');
    for (const airportStop of airportStops) {
      files.checkPosition(AIRPORT_STOPS, airportStop.position);
      for (const call of airportStop.calls)
        markOrAddAirportStop(findOrCreateLine(lines, airportStop, call), airportStop, call.sequence);
    }
    const titles = new Map(files.readJson<Route[]>(ROUTES).map(({ route_uid: id, title }) => [id, title]));
    for (const line of lines) {
      line.stops.sort((left, right) => left.sequence - right.sequence);
      line.origin = findOrigin(line, lines, titles.get(line.routeId) ?? line.name);
    }
    const about =
      'Each direction of the bus routes at the airports, with the stops and the shape that are known. The operators at Taoyuan and of the coaches at Songshan are unchecked.';
    write.packed('lines', { about, sources: [BUS_AUTHORITIES] }, lines);
  },
};

/**
 * Finds the name of the line's first stop: by its stops, by the line in the other direction, or by the route's title.
 */
function findOrigin(line: BusLine, lines: readonly BusLine[], routeTitle: string): string | undefined {
  const [firstKnownStop] = line.stops;
  if (firstKnownStop.sequence === 1) return firstKnownStop.name;
  const returnLine = lines.find((other) => other.id === line.id && other.airport === line.airport && other !== line);
  const [, ...termini] = BOTH_TERMINI.exec(routeTitle) ?? [];
  return returnLine?.destination ?? termini[line.direction];
}

const toLineFields = ({ route, route_uid, operator, operator_unchecked }: RouteAtStop | Route) => ({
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
    return [{ airport, ...toLineFields(route), direction, destination, date, stops, shape: shape?.map(roundLonLat) }];
  });
}

/**
 * Returns the entry in `lines` for a route that calls at an airport. If no source lists the route's stops, `lines` has
 * no entry yet, so one is added.
 */
function findOrCreateLine(lines: BusLine[], { airport, as_of: date }: AirportStop, route: RouteAtStop): BusLine {
  const { direction } = route;
  const fields = toLineFields(route);
  const linesInDirection = lines.filter((line) => line.airport === airport && line.direction === direction);
  // Kaohsiung has renamed its routes since their shapes were recorded, but their ids are the same.
  const knownLine =
    linesInDirection.find(({ name }) => name === fields.name) ??
    linesInDirection.find(({ shape, routeId }) => shape && routeId === fields.routeId);
  if (knownLine) {
    knownLine.operator ??= fields.operator;
    return knownLine;
  }
  const newLine = { airport, ...fields, direction, destination: route.to, date, stops: [] };
  lines.push(newLine);
  return newLine;
}

/** Marks the line's stop at the airport. If only stops at the airport are known, adds this one to them. */
function markOrAddAirportStop(line: BusLine, { name, position }: AirportStop, sequence: number): void {
  const hasOnlyAirportStops = line.stops.every(({ atAirport }) => atAirport);
  if (hasOnlyAirportStops) {
    line.stops.push({ name, sequence, position: roundLonLat(position), atAirport: true });
    return;
  }
  const stop = findMatchingStop(line, name, position);
  if (!stop) return;
  stop.position ??= roundLonLat(position);
  stop.atAirport = true;
}

/**
 * Finds the line's own entry for a stop at the airport: the nearest stop within `SAME_STOP_M`, or if the stops have no
 * positions, the one that names the same terminal.
 */
function findMatchingStop(
  { stops }: BusLine,
  airportStopName: string,
  airportStopPosition: number[],
): BusLineStop | undefined {
  const metresAway = ({ position }: BusLineStop) =>
    position ? metresBetween(position, airportStopPosition) : Infinity;
  const [nearest] = stops
    .filter((stop) => metresAway(stop) < SAME_STOP_M)
    .sort((left, right) => metresAway(left) - metresAway(right));
  const terminal = /第.航廈/.exec(airportStopName)?.[0];
  return nearest ?? stops.find((stop) => terminal && stop.name.includes(terminal));
}
