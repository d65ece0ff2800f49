import { distance, lerpPlanPoint, type PlanPoint, type Polyline, segmentsOf } from '../../app/src/core/plan';
import { roundPoint } from './plan';

const PROBE_M = 1;
const MIN_PIECE_M = 1;

/**
 * Returns the pieces of a line for which `isCovered` is false. Tests a point every metre, so the ends are exact to 1 m.
 */
export function uncoveredPieces(line: Polyline, isCovered: (point: PlanPoint) => boolean): Polyline[] {
  const pieces: PlanPoint[][] = [];
  let isInPiece = false;
  for (const { point, isCorner } of listProbes(line)) {
    const covered = isCovered(point);
    const startsPiece = !isInPiece && !covered;
    const endsPiece = isInPiece && covered;
    if (startsPiece) pieces.push([point]);
    else if (endsPiece || (isInPiece && isCorner)) pieces.at(-1)!.push(point);
    isInPiece = !covered;
  }
  return pieces.filter((points) => points.length > 1);
}

/** Returns the corners of a line, and points between them at most a metre apart. */
function listProbes(line: Polyline): { point: PlanPoint; isCorner: boolean }[] {
  const probes = [{ point: line[0], isCorner: true }];
  for (const [from, to] of segmentsOf(line)) {
    const steps = Math.ceil(distance(from, to) / PROBE_M);
    for (let step = 1; step < steps; step++)
      probes.push({ point: roundPoint(lerpPlanPoint(from, to, step / steps)), isCorner: false });
    if (steps > 0) probes.push({ point: to, isCorner: true });
  }
  return probes;
}

/** Returns the pieces of a line for which `isCovered` is true, exact to 1 m. */
export const coveredPieces = (line: Polyline, isCovered: (point: PlanPoint) => boolean): Polyline[] =>
  uncoveredPieces(line, (point) => !isCovered(point));

/** Maps each point of a network of lines to the points next to it. The keys are the points as strings. */
export function neighboursByPoint(lines: readonly { points: Polyline }[]): Map<string, PlanPoint[]> {
  const neighbours = new Map<string, PlanPoint[]>();
  const addNeighbour = (point: PlanPoint, neighbour: PlanPoint) => {
    const known = neighbours.get(String(point));
    if (known) known.push(neighbour);
    else neighbours.set(String(point), [neighbour]);
  };
  for (const { points } of lines) {
    for (let i = 1; i < points.length; i++) {
      addNeighbour(points[i - 1], points[i]);
      addNeighbour(points[i], points[i - 1]);
    }
  }
  return neighbours;
}

/**
 * Cuts a line in two at the given distance from its start. Both parts share that point. The second is empty if the line
 * is too short.
 */
export function cutLineAt(line: Polyline, metres: number): [PlanPoint[], PlanPoint[]] {
  let remaining = metres;
  for (let i = 1; i < line.length; i++) {
    const length = distance(line[i - 1], line[i]);
    if (remaining < length - MIN_PIECE_M) {
      const cut = roundPoint(lerpPlanPoint(line[i - 1], line[i], Math.max(MIN_PIECE_M, remaining) / length));
      return [
        [...line.slice(0, i), cut],
        [cut, ...line.slice(i)],
      ];
    }
    remaining -= length;
  }
  return [[...line], []];
}
