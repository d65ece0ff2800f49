import type { MappedTaxiway } from '../../../app/src/airports/taichung/surroundings/data';
import { distance, midpoint, nearestPointOnPolyline, type PlanPoint, type Polyline } from '../../../app/src/core/plan';
import type { Taxiway } from '../../../app/src/scene/contracts/scene-data';
import { neighboursByPoint } from '../../lib/lines';
import { roundPoint } from '../../lib/plan';

// Points of the taxiway network, to the metre.
const CORNER: PlanPoint = [1275, 2148];
const BEFORE_TERMINAL: PlanPoint = [1138, 2075];
const W_AT_W3: PlanPoint = [750, 1868];
const W_AT_W5: PlanPoint = [-896, 1019];
const W3_END: PlanPoint = [740, 1811];
const W2_END: PlanPoint = [1618, 1325];
const W2_BEYOND: PlanPoint = [1547, 1515];
const RUNWAY = { end18: [-1805, 17], end36: [1790, 6], w5: [-649, 13] } satisfies Record<string, PlanPoint>;

/** Indices of points on the taxiways, by which the flights find their routes. */
const POINT_INDEX = { beforeTerminal: 8, atW3: 20, atW5: 8 };
const WAYS_BY_REF: Record<string, number> = { C2: 677444601, C: 677444602, C1: 677444603 };
const WIDTH_M = 23;

/**
 * Returns the airport's taxiways for the surroundings file. The first eight are those from which the page's flights
 * build their routes. The rest of the network follows.
 */
export function nameTaxiways(lines: readonly Taxiway[]): MappedTaxiway[] {
  const route = createRouter(lines);
  const northwards = route(W_AT_W3, W_AT_W5);
  const splitIndex = northwards.length - 1 - POINT_INDEX.atW5;
  const toTerminal = changePointCount(route(CORNER, BEFORE_TERMINAL), POINT_INDEX.beforeTerminal + 1);
  const toW3 = changePointCount(route(BEFORE_TERMINAL, W_AT_W3), POINT_INDEX.atW3 - POINT_INDEX.beforeTerminal + 1);
  const ways: [number, Polyline][] = [
    [1468130608, joinLines(toTerminal, toW3, northwards.slice(0, splitIndex + 1))],
    [360808890, joinLines(northwards.slice(splitIndex), route(W_AT_W5, RUNWAY.end18))],
    [107202040, route(RUNWAY.end36, W2_END)],
    [491706496, route(W2_END, W2_BEYOND)],
    [360808891, route(W2_BEYOND, CORNER)],
    // The mapped W3 starts far from the runway. On its own it would lead all arrivals across the grass.
    [460161393, joinLines(route(RUNWAY.end36, W2_END), route(W2_END, W3_END))],
    [107201950, route(W_AT_W3, W3_END)],
    [491706498, route(RUNWAY.w5, W_AT_W5)],
  ];
  const named = ways.map(([way, points]) => ({ id: `${way}:0`, source_way: way, points, width: WIDTH_M }));
  return [...named, ...lines.flatMap((line) => listUnusedParts(line, route.hasUsed))];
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
    const bends = line.slice(1, -1).map((point, i) => nearestPointOnPolyline([line[i], line[i + 2]], point).distance);
    line.splice(bends.indexOf(Math.min(...bends)) + 1, 1);
  }
  return line;
}

function listUnusedParts({ id, ref = '', points, width }: Taxiway, isUsed: (a: PlanPoint, b: PlanPoint) => boolean) {
  const pieces: PlanPoint[][] = [[points[0]]];
  for (let i = 1; i < points.length; i++) {
    if (isUsed(points[i - 1], points[i])) pieces.push([]);
    pieces.at(-1)!.push(points[i]);
  }
  const way = WAYS_BY_REF[ref];
  return pieces
    .filter((piece) => piece.length > 1)
    .map((piece, index) => ({ id: `${way ?? id}:${index}`, ...(way && { source_way: way }), points: piece, width }));
}

/**
 * Returns a function for the shortest route between the nodes nearest to two points. `hasUsed` tells whether any route
 * has used a segment.
 */
function createRouter(lines: readonly Taxiway[]) {
  const neighbours = neighboursByPoint(lines);
  const nodes = lines.flatMap(({ points }) => points);
  const findNearestNode = (target: PlanPoint) =>
    nodes.reduce((best, node) => (distance(node, target) < distance(best, target) ? node : best));
  const usedSegments = new Set<string>();

  function route(from: PlanPoint, to: PlanPoint): Polyline {
    const start = { length: 0, points: [findNearestNode(from)] };
    const best = new Map([[`${start.points[0]}`, start]]);
    const queue = [start];
    for (const { length, points } of queue) {
      const current = points.at(-1)!;
      for (const next of neighbours.get(`${current}`)!) {
        const nextLength = length + distance(current, next);
        if (nextLength >= (best.get(`${next}`)?.length ?? Infinity)) continue;
        const way = { length: nextLength, points: [...points, next] };
        best.set(`${next}`, way);
        queue.push(way);
      }
    }
    const points = best.get(`${findNearestNode(to)}`)?.points;
    if (!points) throw new Error(`No taxiway leads from ${from} to ${to}`);
    for (let i = 1; i < points.length; i++) usedSegments.add(`${points[i - 1]} ${points[i]}`);
    return points;
  }
  return Object.assign(route, {
    hasUsed: (a: PlanPoint, b: PlanPoint) => usedSegments.has(`${a} ${b}`) || usedSegments.has(`${b} ${a}`),
  });
}
