import { distance, distancesAlong, type PlanPoint, type Polyline, pointAlongPolyline } from '../../app/src/core/plan';

const JOINT_M = 40; // pieces of a line that end nearer than this belong together
const SAME_POINT_M = 0.5;

/** The way along a line that the map holds in loose pieces, from one place to another; empty when they do not meet. */
export function traceLine(pieces: readonly Polyline[], from: PlanPoint, to: PlanPoint): Polyline {
  const points = pieces.flat();
  const links: number[][] = points.map(() => []);
  const link = (a: number, b: number) => {
    links[a].push(b);
    links[b].push(a);
  };
  const ends: number[] = [];
  let start = 0;
  for (const piece of pieces) {
    for (let index = 1; index < piece.length; index++) link(start + index - 1, start + index);
    ends.push(start, start + piece.length - 1);
    start += piece.length;
  }
  for (const end of ends) {
    for (let other = 0; other < points.length; other++) {
      if (other !== end && distance(points[end], points[other]) < JOINT_M) link(end, other);
    }
  }
  return shortestWay(points, links, nearest(points, from), nearest(points, to));
}

function shortestWay(points: Polyline, links: readonly number[][], from: number, to: number): Polyline {
  const lengths = new Float64Array(points.length).fill(Infinity);
  const before = new Int32Array(points.length).fill(-1);
  lengths[from] = 0;
  const queue = [from];
  for (let next = 0; next < queue.length; next++) {
    const point = queue[next];
    for (const other of links[point]) {
      const length = lengths[point] + distance(points[point], points[other]);
      if (length >= lengths[other] - 1e-6) continue;
      lengths[other] = length;
      before[other] = point;
      queue.push(other);
    }
  }
  if (!Number.isFinite(lengths[to])) return [];
  const way: PlanPoint[] = [];
  for (let point = to; point >= 0; point = before[point]) way.unshift(points[point]);
  return way.filter((point, index) => !index || distance(point, way[index - 1]) > SAME_POINT_M);
}

function nearest(points: Polyline, place: PlanPoint): number {
  let best = 0;
  for (let index = 1; index < points.length; index++) {
    if (distance(points[index], place) < distance(points[best], place)) best = index;
  }
  return best;
}

/** The part of a line between two distances along it. */
export function cutLine(line: Polyline, from: number, to: number): Polyline {
  const distances = distancesAlong(line);
  const inner = line.filter(
    (_, index) => distances[index] > from + SAME_POINT_M && distances[index] < to - SAME_POINT_M,
  );
  return [pointAlongPolyline(line, from, distances).point, ...inner, pointAlongPolyline(line, to, distances).point];
}
