import { distance, distancesAlong, type PlanPoint, type Polyline, pointAlongPolyline } from '../../app/src/core/plan';

const MAX_JOINT_M = 40; // ends of line pieces that are closer than this are joined
const SAME_POINT_M = 0.5;

/**
 * Finds the shortest path between two points along a line that is mapped in separate pieces. Returns an empty line if
 * the pieces do not connect the points.
 */
export function traceLine(pieces: readonly Polyline[], from: PlanPoint, to: PlanPoint): Polyline {
  const points = pieces.flat();
  const neighbours: number[][] = points.map(() => []);
  const connect = (a: number, b: number) => {
    neighbours[a].push(b);
    neighbours[b].push(a);
  };
  const pieceEnds: number[] = [];
  let first = 0;
  for (const piece of pieces) {
    const last = first + piece.length - 1;
    for (let index = first; index < last; index++) connect(index, index + 1);
    pieceEnds.push(first, last);
    first = last + 1;
  }
  for (const end of pieceEnds) {
    for (let other = 0; other < points.length; other++) {
      if (other !== end && distance(points[end], points[other]) < MAX_JOINT_M) connect(end, other);
    }
  }
  return shortestPath(points, neighbours, nearestIndex(points, from), nearestIndex(points, to));
}

/** Finds the shortest path between two points. `neighbours` are the indices of the points connected to each point. */
function shortestPath(points: Polyline, neighbours: readonly number[][], from: number, to: number): Polyline {
  const pathLengths = new Float64Array(points.length).fill(Infinity);
  const previous = new Int32Array(points.length).fill(-1);
  pathLengths[from] = 0;
  const queue = [from];
  for (let next = 0; next < queue.length; next++) {
    const point = queue[next];
    for (const other of neighbours[point]) {
      const length = pathLengths[point] + distance(points[point], points[other]);
      if (length >= pathLengths[other] - 1e-6) continue;
      pathLengths[other] = length;
      previous[other] = point;
      queue.push(other);
    }
  }
  if (!Number.isFinite(pathLengths[to])) return [];
  const path: PlanPoint[] = [];
  for (let point = to; point >= 0; point = previous[point]) path.unshift(points[point]);
  return path.filter((point, index) => !index || distance(point, path[index - 1]) > SAME_POINT_M);
}

function nearestIndex(points: Polyline, position: PlanPoint): number {
  let best = 0;
  for (let index = 1; index < points.length; index++) {
    if (distance(points[index], position) < distance(points[best], position)) best = index;
  }
  return best;
}

/** Returns the part of a line between two distances from its start, in metres. */
export function lineBetween(line: Polyline, from: number, to: number): Polyline {
  const distances = distancesAlong(line);
  const inner = line.filter(
    (_, index) => distances[index] > from + SAME_POINT_M && distances[index] < to - SAME_POINT_M,
  );
  return [pointAlongPolyline(line, from, distances).point, ...inner, pointAlongPolyline(line, to, distances).point];
}
