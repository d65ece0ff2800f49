import type { MappedTaxiway } from '../../../app/src/airports/taichung/surroundings/data';
import {
  distance,
  midpoint,
  nearestPointOnPolyline,
  type PlanPoint,
  type Polyline,
  segmentsOf,
} from '../../../app/src/core/plan';
import type { Taxiway } from '../../../app/src/scene/contracts/scene-data';
import { neighboursByPoint } from '../../lib/lines';
import { roundPoint } from '../../lib/plan';

// Points of the taxiway network, to the metre.
const CORNER: PlanPoint = [1275, 2148];
const BEFORE_TERMINAL: PlanPoint = [1138, 2075];
const JUNCTION_W_W3: PlanPoint = [750, 1868];
const JUNCTION_W_W5: PlanPoint = [-896, 1019];
const W3_END: PlanPoint = [740, 1811];
const W2_END: PlanPoint = [1618, 1325];
const AFTER_W2_END: PlanPoint = [1547, 1515];
const RUNWAY = { end18: [-1805, 17], end36: [1790, 6], w5: [-649, 13] } satisfies Record<string, PlanPoint>;

/**
 * OpenStreetMap way numbers of the taxiways that the app's flights use. `runway-paths.ts` has a list with the same
 * names and numbers.
 */
const FLIGHT_WAYS = {
  terminal: 1468130608,
  north: 360808890,
  southFar: 107202040,
  southMiddle: 491706496,
  southNear: 360808891,
  exit18: 460161393,
  link18: 107201950,
  exit36: 491706498,
};
/**
 * Indices of taxiway points to which `runway-paths.ts` refers, so they must not change: `apron` and `link18` on the
 * taxiway "terminal", `exit36` on "north".
 */
const POINT_INDEX = { apron: 8, link18: 20, exit36: 8 };
const WAYS_BY_REF: Record<string, number> = { C2: 677444601, C: 677444602, C1: 677444603 };
const WIDTH_M = 23;

/**
 * Returns the airport's taxiways for the surroundings file: first those that the app's flights use, then the rest of
 * the network.
 */
export function buildTaxiways(lines: readonly Taxiway[]): MappedTaxiway[] {
  const { taxiways, isPartOfThem } = buildTaxiwaysOfFlights(lines);
  return [...taxiways, ...lines.flatMap((line) => cutOutSegments(line, isPartOfThem))];
}

/**
 * Returns the taxiways that the app's flights use (see `FLIGHT_WAYS`), and a function that tells whether a segment of
 * the network is part of one of them.
 */
function buildTaxiwaysOfFlights(lines: readonly Taxiway[]) {
  const { findRoute, isOnFoundRoute } = createRouter(lines);
  // The app refers to some points of taxiway W by their index. So W is joined from parts that end at these points, and
  // the parts before them get a fixed number of points.
  const toApron = changePointCount(findRoute(CORNER, BEFORE_TERMINAL), POINT_INDEX.apron + 1);
  const toW3 = changePointCount(findRoute(BEFORE_TERMINAL, JUNCTION_W_W3), POINT_INDEX.link18 - POINT_INDEX.apron + 1);
  const toW5 = findRoute(JUNCTION_W_W3, JUNCTION_W_W5);
  const northStart = toW5.length - 1 - POINT_INDEX.exit36;

  const routes: [way: number, points: Polyline][] = [
    [FLIGHT_WAYS.terminal, joinLines(toApron, toW3, toW5.slice(0, northStart + 1))],
    [FLIGHT_WAYS.north, joinLines(toW5.slice(northStart), findRoute(JUNCTION_W_W5, RUNWAY.end18))],
    [FLIGHT_WAYS.southFar, findRoute(RUNWAY.end36, W2_END)],
    [FLIGHT_WAYS.southMiddle, findRoute(W2_END, AFTER_W2_END)],
    [FLIGHT_WAYS.southNear, findRoute(AFTER_W2_END, CORNER)],
    // The mapped W3 starts far from the runway. On its own it would lead all arrivals across the grass.
    [FLIGHT_WAYS.exit18, joinLines(findRoute(RUNWAY.end36, W2_END), findRoute(W2_END, W3_END))],
    [FLIGHT_WAYS.link18, findRoute(JUNCTION_W_W3, W3_END)],
    [FLIGHT_WAYS.exit36, findRoute(RUNWAY.w5, JUNCTION_W_W5)],
  ];
  const taxiways = routes.map(
    ([way, points]): MappedTaxiway => ({ id: `${way}:0`, source_way: way, points, width: WIDTH_M }),
  );
  return { taxiways, isPartOfThem: isOnFoundRoute };
}

const joinLines = (...parts: Polyline[]) => parts.flatMap((part, index) => part.slice(index ? 1 : 0));

/**
 * Changes the number of points: halves the longest segments, or removes the points that are closest to a straight line.
 */
function changePointCount(mapped: Polyline, count: number): Polyline {
  const line = [...mapped];
  while (line.length < count) {
    const lengths = line.slice(1).map((point, i) => distance(line[i], point));
    const longest = lengths.indexOf(Math.max(...lengths));
    line.splice(longest + 1, 0, roundPoint(midpoint(line[longest], line[longest + 1])));
  }
  while (line.length > count) {
    const offsets = line.slice(1, -1).map((point, i) => nearestPointOnPolyline([line[i], line[i + 2]], point).distance);
    const straightest = offsets.indexOf(Math.min(...offsets)) + 1;
    line.splice(straightest, 1);
  }
  return line;
}

/** Returns the pieces of a taxiway that remain without some of its segments. */
function cutOutSegments(
  { id, ref = '', points, width }: Taxiway,
  shouldCutOut: (from: PlanPoint, to: PlanPoint) => boolean,
): MappedTaxiway[] {
  const pieces: PlanPoint[][] = [[points[0]]];
  for (let i = 1; i < points.length; i++) {
    if (shouldCutOut(points[i - 1], points[i])) pieces.push([]);
    pieces.at(-1)!.push(points[i]);
  }
  const knownWay = WAYS_BY_REF[ref];
  return pieces
    .filter((piece) => piece.length > 1)
    .map((piece, index) => ({
      id: `${knownWay ?? id}:${index}`,
      ...(knownWay && { source_way: knownWay }),
      points: piece,
      width,
    }));
}

/**
 * `findRoute` returns the shortest route between the nodes nearest to two points. `isOnFoundRoute` tells whether a
 * segment is part of any route that `findRoute` has returned so far.
 */
function createRouter(lines: readonly Taxiway[]) {
  const neighbours = neighboursByPoint(lines);
  const nodes = lines.flatMap(({ points }) => points);
  const findNearestNode = (target: PlanPoint) =>
    nodes.reduce((best, node) => (distance(node, target) < distance(best, target) ? node : best));
  const foundSegments = new Set<string>();

  function findRoute(from: PlanPoint, to: PlanPoint): Polyline {
    const start = findNearestNode(from);
    const shortest = new Map<string, { length: number; points: Polyline }>();
    const queue = [{ length: 0, points: [start] }];
    while (queue.length) {
      const route = queue.shift()!;
      const end = route.points.at(-1)!;
      if (route.length >= (shortest.get(String(end))?.length ?? Infinity)) continue;
      shortest.set(String(end), route);
      for (const next of neighbours.get(String(end))!)
        queue.push({ length: route.length + distance(end, next), points: [...route.points, next] });
    }
    const found = shortest.get(String(findNearestNode(to)));
    if (!found) throw new Error(`No taxiway leads from ${from} to ${to}`);
    for (const [a, b] of segmentsOf(found.points)) foundSegments.add(`${a} ${b}`);
    return found.points;
  }
  return {
    findRoute,
    isOnFoundRoute: (a: PlanPoint, b: PlanPoint) => foundSegments.has(`${a} ${b}`) || foundSegments.has(`${b} ${a}`),
  };
}
