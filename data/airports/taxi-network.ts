import { MathUtils } from 'three';
import {
  distance,
  distancesAlong,
  lerpPlanPoint,
  nearestPointOnPolyline,
  type PlanPoint,
  type Polyline,
} from '../../app/src/core/plan';
import type { Taxiway } from '../../app/src/scene/contracts/scene-data';
import { round2, roundPoint } from '../lib/plan';

// The map's points are rounded to half a metre, so two points closer than this can be the same place.
const SAME_POINT_M = 0.9;
// A line that ends this close to another one is connected to it.
const MAX_GAP_M = 2.5;
/** Minimum distance between the points of a line, because aircraft cannot turn within less. */
export const MIN_STEP_M = 4;
// Long straight segments get intermediate points, so that routes can turn, hold and be checked along them.
const MAX_STEP_M = 80;

export type TaxiLine = Omit<Taxiway, 'points'> & {
  points: PlanPoint[];
  /** No point may be inserted between two of these: the app refers to them by index, see `referenced-taxiways.ts`. */
  fixedPoints?: Polyline;
};

/**
 * Connects mapped centre lines to a network. Lines that meet, cross or end at another one share exactly the same point.
 * The last point of a line that leads to a runway is on the runway's centre line.
 */
export function joinTaxiways(lines: readonly TaxiLine[], runways: readonly Polyline[]): TaxiLine[] {
  const shared = new SharedPoints();
  const joined = lines.map((line) => ({
    ...line,
    points: line.points.map((point) => shared.findOrAdd(snapToRunway(point, runways))),
  }));
  for (const line of joined) line.points = dropRepeatedPoints(line.points);

  for (const line of joined) {
    for (const end of [0, line.points.length - 1]) {
      const target = findNearestPointOnOthers(line.points[end], line, joined);
      if (!target || target.distance > MAX_GAP_M || target.distance < 0.005) continue;
      line.points[end] = shared.findOrAdd(roundPoint(target.point));
    }
  }
  insertSharedPoints(joined, shared);
  mergeClosePoints(joined, runways);
  for (const line of joined) line.points = splitLongSegments(dropRepeatedPoints(line.points));
  return joined.filter((line) => line.points.length > 1);
}

/** The points of the network. `findOrAdd` returns a known point near the given one, or adds a new point. */
class SharedPoints {
  private readonly cells = new Map<string, PlanPoint[]>();

  findOrAdd(point: PlanPoint): PlanPoint {
    const column = Math.floor(point[0] / SAME_POINT_M);
    const row = Math.floor(point[1] / SAME_POINT_M);
    let best: PlanPoint | null = null;
    for (let x = column - 1; x <= column + 1; x++) {
      for (let z = row - 1; z <= row + 1; z++) {
        for (const known of this.cells.get(`${x},${z}`) ?? []) {
          const gapM = distance(known, point);
          if (gapM < SAME_POINT_M && (!best || gapM < distance(best, point))) best = known;
        }
      }
    }
    if (best) return best;
    const added = roundPoint(point);
    const key = `${column},${row}`;
    this.cells.set(key, [...(this.cells.get(key) ?? []), added]);
    return added;
  }
}

const MAX_DISTANCE_TO_AXIS_M = 4;

/** Returns the nearest point on a runway's centre line, if the given point is almost there. */
function snapToRunway(point: PlanPoint, runways: readonly Polyline[]): PlanPoint {
  for (const runway of runways) {
    const onAxis = nearestPointOnPolyline(runway, point);
    if (onAxis.distance < MAX_DISTANCE_TO_AXIS_M) return roundPoint(moveAwayFromRunwayEnds(onAxis.point, runway));
  }
  return roundPoint(point);
}

// An aircraft that has landed must leave the runway before its end.
const MIN_EXIT_TO_RUNWAY_END_M = 32;

function moveAwayFromRunwayEnds(point: PlanPoint, [from, to]: Polyline): PlanPoint {
  const length = distance(from, to);
  const along = MathUtils.clamp(distance(from, point), MIN_EXIT_TO_RUNWAY_END_M, length - MIN_EXIT_TO_RUNWAY_END_M);
  return lerpPlanPoint(from, to, along / length);
}

function findNearestPointOnOthers(point: PlanPoint, ownLine: TaxiLine, lines: readonly TaxiLine[]) {
  const nearestPoints = lines
    .filter((line) => line !== ownLine)
    .map((line) => nearestPointOnPolyline(line.points, point));
  return nearestPoints.sort((left, right) => left.distance - right.distance).at(0);
}

/**
 * Splits lines where they reverse their direction. The map has all curves of a junction as a single line, which
 * reverses at the end of each curve. The app draws lines as flat ribbons, and these cannot reverse.
 */
export function splitAtReversals(lines: readonly TaxiLine[]): TaxiLine[] {
  return lines.flatMap((line) => {
    const { points } = line;
    const reversals = points.flatMap((_, index) => (isReversal(points, index) ? [index] : []));
    return [0, ...reversals].map((start, piece) => {
      const end = reversals[piece] ?? points.length - 1;
      return { ...line, id: piece ? `${line.id}/${piece + 1}` : line.id, points: points.slice(start, end + 1) };
    });
  });
}

function isReversal(points: Polyline, index: number): boolean {
  if (index === 0 || index === points.length - 1) return false;
  const [before, point, after] = points.slice(index - 1, index + 2);
  const dotProduct = (point[0] - before[0]) * (after[0] - point[0]) + (point[1] - before[1]) * (after[1] - point[1]);
  return dotProduct < 0;
}

/** Inserts points into every line where others touch or cross it, so that both lines share them. */
function insertSharedPoints(lines: readonly TaxiLine[], shared: SharedPoints): void {
  const corners = lines.flatMap((line) => line.points);
  for (const line of lines) {
    const distances = distancesAlong(line.points);
    const ownPoints = line.points.map((point, index) => ({ along: distances[index], point }));
    const cornersOnLine = corners.flatMap((corner) => {
      const nearest = nearestPointOnPolyline(line.points, corner);
      return nearest.distance < SAME_POINT_M ? [{ along: nearest.along, point: corner }] : [];
    });
    const crossings = lines
      .filter((other) => other !== line)
      .flatMap((other) => findCrossings(line.points, other.points))
      .map((crossing) => ({
        along: nearestPointOnPolyline(line.points, crossing).along,
        point: shared.findOrAdd(crossing),
      }));
    const ordered = [...ownPoints, ...cornersOnLine, ...crossings].sort((left, right) => left.along - right.along);
    line.points = dropRepeatedPoints(ordered.map(({ point }) => point));
  }
}

const ON_RUNWAY_PRIORITY = 1000; // more than the number of times that any point occurs in the lines

/** Merges points of a line that are too close together, in all lines that contain them. */
function mergeClosePoints(lines: readonly TaxiLine[], runways: readonly Polyline[]): void {
  const uses = new Map<string, number>();
  for (const { points } of lines)
    for (const point of points) uses.set(String(point), (uses.get(String(point)) ?? 0) + 1);
  const isOnRunway = (point: PlanPoint) =>
    runways.some((runway) => nearestPointOnPolyline(runway, point).distance < 0.05);
  // Of two close points, the one on a runway is kept, or else the one that more lines share.
  const priorityOf = (point: PlanPoint) =>
    (isOnRunway(point) ? ON_RUNWAY_PRIORITY : 0) + (uses.get(String(point)) ?? 0);
  for (const line of lines) {
    for (let index = 1; index < line.points.length; index++) {
      const [previous, point] = [line.points[index - 1], line.points[index]];
      const gapM = distance(previous, point);
      if (gapM >= MIN_STEP_M || gapM === 0) continue;
      if (priorityOf(previous) >= priorityOf(point)) replacePoint(lines, point, previous);
      else replacePoint(lines, previous, point);
    }
  }
}

/** Replaces a point of the network in all lines that contain it. */
export function replacePoint(lines: readonly TaxiLine[], [x, z]: PlanPoint, replacement: PlanPoint): void {
  for (const line of lines) {
    line.points = line.points.map((point) => (point[0] === x && point[1] === z ? replacement : point));
  }
}

function findCrossings(left: Polyline, right: Polyline): Polyline {
  const found: PlanPoint[] = [];
  for (let i = 1; i < left.length; i++) {
    for (let j = 1; j < right.length; j++) {
      const point = findCrossing(left[i - 1], left[i], right[j - 1], right[j]);
      if (point) found.push(point);
    }
  }
  return found;
}

/** Returns where the segments from `a` to `b` and from `c` to `d` cross, or null. */
export function findCrossing(a: PlanPoint, b: PlanPoint, c: PlanPoint, d: PlanPoint): PlanPoint | null {
  const abx = b[0] - a[0];
  const abz = b[1] - a[1];
  const cdx = d[0] - c[0];
  const cdz = d[1] - c[1];
  const cross = abx * cdz - abz * cdx;
  if (Math.abs(cross) < 1e-9) return null;
  const along = ((c[0] - a[0]) * cdz - (c[1] - a[1]) * cdx) / cross;
  const other = ((c[0] - a[0]) * abz - (c[1] - a[1]) * abx) / cross;
  return along >= 0 && along <= 1 && other >= 0 && other <= 1 ? [a[0] + abx * along, a[1] + abz * along] : null;
}

function dropRepeatedPoints(points: Polyline): PlanPoint[] {
  return points.filter((point, index) => !index || distance(points[index - 1], point) >= 0.01);
}

function splitLongSegments(points: Polyline): PlanPoint[] {
  return points.flatMap((point, index) => {
    if (!index) return [point];
    const previous = points[index - 1];
    const steps = Math.ceil(distance(previous, point) / MAX_STEP_M);
    return Array.from({ length: steps }, (_, step): PlanPoint => {
      const share = (step + 1) / steps;
      if (share === 1) return point;
      return [
        round2(previous[0] + (point[0] - previous[0]) * share),
        round2(previous[1] + (point[1] - previous[1]) * share),
      ];
    });
  });
}
