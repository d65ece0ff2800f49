import { sceneToTerminal, terminalToScene } from '../../app/src/airports/taoyuan/terminals/terminal-frames';
import type { AirportCode } from '../../app/src/core/capabilities';
import {
  distance,
  nearestPointOnPolyline,
  type PlanPoint,
  type Polyline,
  polylineLength,
} from '../../app/src/core/plan';
import { moveLikeRoads } from '../airports/taoyuan/roads';
import { projectorOf } from '../frames';
import { memoize } from '../lib/once';
import { round2, roundPoint, simplifyLine } from '../lib/plan';
import type { LonLat } from '../rail/network';
import { createStreetSearch, type RouteEnd, type StreetSearch } from '../streets/street-search';
import { streetsOf } from '../streets/streets';
import { COACH } from '../streets/travellers';
import { type BusLine, callingLinesOf } from './lines';
import { GATEWAYS } from './stop-table';
import { stopPlanAt } from './stops';

/** The way of a line through the scene, and where on it the bus stops. `sequence` is that of the line's stop. */
export type SceneShape = {
  line: string;
  direction: 0 | 1;
  points: Polyline;
  halts: { sequence: number; along: number }[];
};

export const shapesFile = (icao: AirportCode): string => `bus-shapes-${icao}.json`;

const SHOWN_M = 1100; // the scene draws coaches within a kilometre of the airport's stops
const STOP_REACH_M = 300;
const AIRPORT_STOP_S_PER_M = 15; // at the airport the nearest lane is the bus's own, whatever the detour
const LANES_TRIED = 12;
const SUNKEN_LANE_X = -106; // in Terminal 1's frame
const EXACT_M = 0.3;

type Waypoint = { place: PlanPoint; sequence?: number; atAirport?: true };

/** Routes each line over the mapped roads: in from its last stop outside the scene, past its stops and out again. */
export function routeSceneShapes(icao: AirportCode): SceneShape[] {
  const search = createStreetSearch(streetsOf(icao), COACH);
  // Many lines drive the same way.
  const driveAlong = memoize((waypoints: string) => driveThrough(search, JSON.parse(waypoints)));
  return callingLinesOf(icao).map((line) => {
    const waypoints = waypointsOf(line);
    const mapped = driveAlong(JSON.stringify(waypoints.map(({ place, atAirport }) => ({ place, atAirport }))));
    const legs = icao === 'RCTP' ? mapped?.map(moveLikeRoads) : mapped;
    if (!legs) throw new Error(`data/records/city has no road for bus ${line.name} at ${icao}`);
    const points = simplifyLine(legs.flat(), EXACT_M).map(roundPoint);
    const scale = polylineLength(points) / polylineLength(legs.flat());
    const halts = waypoints.flatMap(({ sequence }, index) =>
      sequence ? [{ sequence, along: round2(polylineLength(legs.slice(0, index).flat()) * scale) }] : [],
    );
    return { line: line.id, direction: line.direction, points, halts };
  });
}

/**
 * The quickest drive past all the waypoints, without turning on the spot at any. A stop can lie nearer to the
 * carriageway of the other direction, so every lane near it is tried, and the whole drive decides.
 */
function driveThrough(search: StreetSearch, waypoints: readonly Waypoint[]): Polyline[] | null {
  const [origins, ...stages] = waypoints.map(({ place, atAirport }) =>
    search
      .findRouteEnds(place, STOP_REACH_M)
      .slice(0, LANES_TRIED)
      .map((end) => (atAirport ? { ...end, extraS: end.awayM * AIRPORT_STOP_S_PER_M } : end)),
  );
  let drives = new Map<RouteEnd, Polyline[]>(origins.map((end) => [end, []]));
  for (const goals of stages) {
    const sofar = drives;
    const ways = search
      .findRoutes(
        [...sofar.keys()],
        goals.map((end) => [end]),
      )
      .filter((way) => way !== null);
    drives = new Map(
      ways.map(({ start, end, seconds, points }) => [
        { ...end, extraS: start.extraS + seconds + end.extraS },
        [...(sofar.get(start) ?? []), points],
      ]),
    );
  }
  return [...drives].sort(([left], [right]) => left.extraS - right.extraS)[0]?.[1] ?? null;
}

/** Terminal 1's stopping places are mapped on the platform, beside the sunken lane in which the coaches stand. */
function berthAt(icao: AirportCode, position: LonLat): PlanPoint {
  const { layout, kerb } = stopPlanAt(icao, position);
  const place = kerb ?? projectorOf(icao)(position);
  if (layout !== 'T1-B1') return place;
  return terminalToScene('T1', SUNKEN_LANE_X, sceneToTerminal('T1', ...place)[1]);
}

function waypointsOf(line: BusLine): Waypoint[] {
  const project = projectorOf(line.airport);
  const stops = line.stops.flatMap(({ position, sequence, atAirport }) =>
    position ? [{ place: atAirport ? berthAt(line.airport, position) : project(position), sequence, atAirport }] : [],
  );
  const own = stops.filter(({ atAirport }) => atAirport);
  if (own.length === stops.length) {
    const gateways = GATEWAYS[line.airport] ?? [];
    const [from, to] = gateways[line.direction] ?? gateways[0];
    return [{ place: from }, ...own, { place: to }];
  }
  const isShown = ({ place }: Waypoint) => own.some((stop) => distance(stop.place, place) < SHOWN_M);
  let first = stops.indexOf(own[0]);
  let last = stops.indexOf(own[own.length - 1]);
  while (first > 0 && isShown(stops[first])) first--;
  while (last < stops.length - 1 && isShown(stops[last])) last++;
  // A far stop beyond the scene only says which way the bus goes.
  const shown = stops.slice(first, last + 1);
  const way = shown.map((stop, index): Waypoint => {
    const neighbour = shown[index ? index - 1 : 1];
    return isShown(stop) || distance(stop.place, neighbour.place) < 2 * SHOWN_M
      ? stop
      : towards(line, neighbour.place, stop.place);
  });
  // A bus that begins or ends at the airport comes and goes empty by the same road.
  const [start, end] = [way[0], way[way.length - 1]];
  return [
    ...(start.atAirport ? [{ place: end.place }] : []),
    ...way,
    ...(end.atAirport ? [{ place: start.place }] : []),
  ];
}

/** A place on the way of a bus that runs far without a stop: a stop of the line that keeps nearest to its course. */
function towards(line: BusLine, from: PlanPoint, to: PlanPoint): Waypoint {
  const project = projectorOf(line.airport);
  const passed = callingLinesOf(line.airport)
    .flatMap(({ stops }) => stops.flatMap(({ position }) => (position ? [project(position)] : [])))
    .filter((place) => distance(place, from) > SHOWN_M && distance(place, from) < 2 * SHOWN_M)
    .sort(
      (left, right) =>
        nearestPointOnPolyline([from, to], left).distance - nearestPointOnPolyline([from, to], right).distance,
    );
  return { place: passed[0] ?? to };
}
