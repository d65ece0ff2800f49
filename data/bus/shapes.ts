import { sceneToTerminal, terminalToScene } from '../../app/src/airports/taoyuan/terminals/terminal-frames';
import type { AirportCode } from '../../app/src/core/capabilities';
import {
  distance,
  nearestPointOnPolyline,
  type PlanPoint,
  type Polyline,
  polylineLength,
} from '../../app/src/core/plan';
import { shiftLineAtTerminals } from '../airports/taoyuan/roads';
import { projectorOf } from '../frames';
import { memoize } from '../lib/once';
import { round2, roundPoint, simplifyLine } from '../lib/plan';
import type { LonLat } from '../rail/network';
import { createStreetSearch, type RouteEndpoint, type StreetSearch } from '../streets/street-search';
import { streetsOf } from '../streets/streets';
import { COACH } from '../streets/travellers';
import { type BusLine, linesServingAirport } from './lines';
import { GATEWAYS } from './stop-table';
import { sceneStopAt } from './stops';

/**
 * The path of a line's buses through the scene, with the stops on it. `sequence` is that of the stop in
 * `BusLine.stops`, and `along` is its distance from the start of the path.
 */
export type BusShape = {
  line: string;
  direction: 0 | 1;
  points: Polyline;
  halts: { sequence: number; along: number }[];
};

export const shapesFile = (icao: AirportCode): string => `bus-shapes-${icao}.json`;

const MAX_SHOWN_M = 1100; // the scene draws coaches up to 1000 m from the airport's stops, so paths have 100 m to spare
const DISTANT_STOP_M = 2 * MAX_SHOWN_M;
const STOP_REACH_M = 300;
// At the airport, a bus must use the lane nearest to its stop, even if it takes a detour. So each metre between stop
// and lane counts as this many seconds of driving.
const S_PER_M_FROM_AIRPORT_STOP = 15;
const MAX_LANES_TRIED = 12;
const SUNKEN_LANE_X = -106; // x of the coaches' sunken lane in Terminal 1's coordinates
const EXACT_M = 0.3;

type Waypoint = { point: PlanPoint; sequence?: number; atAirport?: true };

/**
 * Finds each line's path on the mapped roads: from the last stop outside the scene, past the airport's stops, to the
 * first stop outside the scene.
 */
export function buildBusShapes(icao: AirportCode): BusShape[] {
  const findRoute = createRouteFinder(icao);
  return linesServingAirport(icao).map((line) => {
    const waypoints = waypointsOf(line);
    const mappedLegs = findRoute(waypoints);
    if (!mappedLegs) throw new Error(`data/records/city has no road for bus ${line.name} at ${icao}`);
    const legs = icao === 'RCTP' ? mappedLegs.map(shiftLineAtTerminals) : mappedLegs;
    const points = simplifyLine(legs.flat(), EXACT_M).map(roundPoint);
    // The simplified path is slightly shorter than the legs, and so are the stops' distances along it.
    const lengthRatio = polylineLength(points) / polylineLength(legs.flat());
    const halts = waypoints.flatMap(({ sequence }, index) => {
      if (sequence === undefined) return [];
      const metresBefore = polylineLength(legs.slice(0, index).flat());
      return [{ sequence, along: round2(metresBefore * lengthRatio) }];
    });
    return { line: line.id, direction: line.direction, points, halts };
  });
}

/** Returns a function for the fastest route past all waypoints. Many lines take the same route, which is found once. */
function createRouteFinder(icao: AirportCode) {
  const search = createStreetSearch(streetsOf(icao), COACH);
  return memoize(
    (waypoints: readonly Waypoint[]) => findFastestRoute(search, waypoints),
    (waypoints) => JSON.stringify(waypoints.map(({ point, atAirport }) => [point, atAirport])),
  );
}

/**
 * Finds the fastest route past all waypoints without a U-turn at any of them. The lane nearest to a stop may belong to
 * the opposite direction. So all lanes near each stop are tried, and the route that is fastest as a whole is taken.
 */
function findFastestRoute(search: StreetSearch, waypoints: readonly Waypoint[]): Polyline[] | null {
  const findEndsNear = ({ point, atAirport }: Waypoint): RouteEndpoint[] =>
    search
      .findRouteEndpoints(point, STOP_REACH_M)
      .slice(0, MAX_LANES_TRIED)
      .map((end) => (atAirport ? { ...end, costS: end.awayM * S_PER_M_FROM_AIRPORT_STOP } : end));
  const [firstEnds, ...followingEnds] = waypoints.map(findEndsNear);
  let routes = firstEnds.map((end): PartialRoute => ({ end, totalS: end.costS, legs: [] }));
  for (const nextEnds of followingEnds) routes = extendRoutes(search, routes, nextEnds);
  const [fastest] = routes.sort((left, right) => left.totalS - right.totalS);
  return fastest?.legs ?? null;
}

/** The fastest route to one of the lanes near a waypoint. It has a leg from each waypoint to the next. */
type PartialRoute = { end: RouteEndpoint; totalS: number; legs: Polyline[] };

/** Returns the fastest route to each lane near the next waypoint. Lanes that cannot be reached are left out. */
function extendRoutes(
  search: StreetSearch,
  routes: readonly PartialRoute[],
  nextEnds: readonly RouteEndpoint[],
): PartialRoute[] {
  // `costS` contains the time of the route so far, so that the search finds the fastest route as a whole.
  const starts = routes.map(({ end, totalS }): RouteEndpoint => ({ ...end, costS: totalS }));
  const nextLegs = search.findRoutes(
    starts,
    nextEnds.map((end) => [end]),
  );
  return nextLegs.flatMap((leg): PartialRoute[] => {
    if (!leg) return [];
    const { start, end, seconds, points } = leg;
    const { totalS, legs } = routes[starts.indexOf(start)];
    return [{ end, totalS: totalS + seconds + end.costS, legs: [...legs, points] }];
  });
}

/**
 * Returns the position on the road at which coaches stop. In Terminal 1 the map has the stops on the platform, so they
 * are moved to the sunken lane beside it.
 */
function coachPointAtStop(icao: AirportCode, stopPosition: LonLat): PlanPoint {
  const { layout, kerbPoint } = sceneStopAt(icao, stopPosition);
  const point = kerbPoint ?? projectorOf(icao)(stopPosition);
  const isOnSunkenLane = layout === 'T1-B1';
  return isOnSunkenLane ? terminalToScene('T1', SUNKEN_LANE_X, sceneToTerminal('T1', ...point)[1]) : point;
}

/** Returns the points that a line's buses pass on their way through the scene, in order. */
function waypointsOf(line: BusLine): Waypoint[] {
  const project = projectorOf(line.airport);
  const stops = line.stops.flatMap(({ position, sequence, atAirport }): Waypoint[] => {
    if (!position) return [];
    return [{ point: atAirport ? coachPointAtStop(line.airport, position) : project(position), sequence, atAirport }];
  });
  const isRestOfRouteUnknown = stops.every(({ atAirport }) => atAirport);
  if (!isRestOfRouteUnknown) return addEmptyRuns(selectShownStopsAndNeighbours(line, stops));
  const gateways = GATEWAYS[line.airport] ?? [];
  const [entry, exit] = gateways[line.direction] ?? gateways[0];
  return [{ point: entry }, ...stops, { point: exit }];
}

/**
 * If a line starts or ends at the airport, adds where the empty bus comes from before its trip, or drives to after it:
 * the other end of the route.
 */
function addEmptyRuns(waypoints: readonly Waypoint[]): Waypoint[] {
  const first = waypoints[0];
  const last = waypoints[waypoints.length - 1];
  const startOfEmptyRun = first.atAirport ? [{ point: last.point }] : [];
  const endOfEmptyRun = last.atAirport ? [{ point: first.point }] : [];
  return [...startOfEmptyRun, ...waypoints, ...endOfEmptyRun];
}

/** Returns the stops that the scene shows, and one waypoint beyond the scene at each end where the route continues. */
function selectShownStopsAndNeighbours(line: BusLine, stops: readonly Waypoint[]): Waypoint[] {
  const airportStops = stops.filter(({ atAirport }) => atAirport);
  const isShown = ({ point }: Waypoint) => airportStops.some((stop) => distance(stop.point, point) < MAX_SHOWN_M);
  // From the airport's stops, goes on in both directions to the first stop beyond the scene, or to the route's end.
  let firstIndex = stops.indexOf(airportStops[0]);
  let lastIndex = stops.indexOf(airportStops[airportStops.length - 1]);
  while (firstIndex > 0 && isShown(stops[firstIndex])) firstIndex--;
  while (lastIndex < stops.length - 1 && isShown(stops[lastIndex])) lastIndex++;
  const selected = stops.slice(firstIndex, lastIndex + 1);
  return selected.map((stop, index) =>
    isShown(stop) ? stop : replaceDistantStop(line.airport, stop, selected[index === 0 ? 1 : index - 1]),
  );
}

/**
 * Replaces a stop beyond the scene by a nearer waypoint if it is far from its neighbour, because it only tells in which
 * direction the bus leaves.
 */
function replaceDistantStop(icao: AirportCode, stop: Waypoint, neighbour: Waypoint): Waypoint {
  const isDistant = distance(stop.point, neighbour.point) >= DISTANT_STOP_M;
  return isDistant ? { point: findStopBeyondSceneTowards(icao, neighbour.point, stop.point) } : stop;
}

/**
 * Finds a point beyond the scene on the way from one stop to a distant one: of the stops of all lines, the one nearest
 * to the straight connection, because other lines' buses probably use the same road.
 */
function findStopBeyondSceneTowards(icao: AirportCode, from: PlanPoint, to: PlanPoint): PlanPoint {
  const project = projectorOf(icao);
  const allStops = linesServingAirport(icao).flatMap(({ stops }) =>
    stops.flatMap(({ position }) => (position ? [project(position)] : [])),
  );
  const isJustBeyondScene = (point: PlanPoint) =>
    distance(point, from) > MAX_SHOWN_M && distance(point, from) < DISTANT_STOP_M;
  const distanceToStraightLine = (point: PlanPoint) => nearestPointOnPolyline([from, to], point).distance;
  const [stopNearestToLine = to] = allStops
    .filter(isJustBeyondScene)
    .sort((left, right) => distanceToStraightLine(left) - distanceToStraightLine(right));
  return stopNearestToLine;
}
