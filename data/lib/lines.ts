import { distance, lerpPlanPoint, type PlanPoint, type Polyline } from '../../app/src/core/plan';
import { roundPoint } from './plan';

const PROBE_M = 1;

/**
 * Returns the pieces of a line for which `isCovered` is false. Tests a point every metre, so the ends are exact to 1 m.
 */
export function uncoveredPieces(line: Polyline, isCovered: (point: PlanPoint) => boolean): Polyline[] {
  let piece = isCovered(line[0]) ? undefined : [line[0]];
  const pieces = piece ? [piece] : [];
  for (let i = 1; i < line.length; i++) {
    const probes = Math.ceil(distance(line[i - 1], line[i]) / PROBE_M);
    for (let probe = 1; probe <= probes; probe++) {
      const point = probe === probes ? line[i] : roundPoint(lerpPlanPoint(line[i - 1], line[i], probe / probes));
      const covered = isCovered(point);
      if (piece && (covered || probe === probes)) piece.push(point);
      if (covered) piece = undefined;
      else if (!piece) pieces.push((piece = [point]));
    }
  }
  return pieces.filter((points) => points.length > 1);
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
    if (remaining < length - PROBE_M) {
      const cut = roundPoint(lerpPlanPoint(line[i - 1], line[i], Math.max(PROBE_M, remaining) / length));
      return [
        [...line.slice(0, i), cut],
        [cut, ...line.slice(i)],
      ];
    }
    remaining -= length;
  }
  return [[...line], []];
}
