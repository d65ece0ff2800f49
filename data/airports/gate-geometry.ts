import {
  distance,
  distancesAlong,
  nearestPointOnPolyline,
  offsetPoint,
  type PlanPoint,
  type Polyline,
  pointAlongPolyline,
  segmentsOf,
} from '../../app/src/core/plan';
import type { StandLine } from '../../app/src/scene/contracts/scene-data';
import { roundPoint } from '../lib/plan';
import { findCrossing, MIN_STEP_M, type TaxiLine } from './taxi-network';

/** Distance from an aircraft's middle ahead to its nose wheel, as a share of its length. */
export const NOSE_WHEEL_SHARE = 0.34;
/** Distance from a terminal's wall to the position of a gate, which is just outside. */
export const GATE_TO_WALL_M = 1;
/** Width of the pavement along lead-in lines. */
export const LEAD_IN_WIDTH_M = 23;

/** Where the nose wheel of a parked aircraft stops, and its heading as a unit vector. */
export type StopPose = { stop: PlanPoint; heading: PlanPoint };

/**
 * Returns a scene point from its position relative to a parked aircraft: metres ahead of the nose wheel, and to its
 * right.
 */
export const pointAtStand = ({ stop, heading }: StopPose, ahead: number, right: number): PlanPoint =>
  roundPoint(offsetPoint(stop, heading, ahead, right));

// Distance from a taxiway's centre line at which a lead-in line starts to bend.
const BEND_M = 45;
const BEND_STEPS = 6;
const MIN_BEND_M = 14;
const MAX_LEAD_IN_M = 330;

/**
 * Returns the painted lines between a taxiway and a stand: a straight one along the stand's axis, and a bend into the
 * taxiway on each side, so that aircraft can arrive and be pushed back in both directions. Adds points to the taxiway
 * where the bends join it.
 */
export function connectStandToTaxiway(
  id: string,
  ref: string,
  pose: StopPose,
  taxiways: readonly TaxiLine[],
): StandLine[] {
  const junction = findTaxiwayBehind(pose, taxiways);
  if (!junction) throw new Error(`No taxiway lies behind stand ${ref}`);
  const { taxiway, point: corner, distanceM } = junction;
  const bendM = Math.min(BEND_M, distanceM * 0.45);
  const bendStart = pointAtStand(pose, bendM - distanceM, 0);
  const bends: StandLine[] = [];
  for (const side of ['LEFT', 'RIGHT'] as const) {
    const target = moveAlongLine(taxiway.points, corner, side === 'LEFT' ? -bendM : bendM);
    if (distance(target, corner) < MIN_BEND_M) continue; // the taxiway ends here
    const bendEnd = findOrInsertPoint(taxiway, target, { fallback: side === 'LEFT' ? 'previous point' : 'next point' });
    bends.push({ id: `${id}-${side}`, ref, points: createBend(bendStart, corner, bendEnd) });
  }
  const axisEnd = bends.length ? bendStart : findOrInsertPoint(taxiway, roundPoint(corner), { fallback: 'next point' });
  return [{ id: `${id}-AXIS`, ref, points: [pose.stop, axisEnd] }, ...bends];
}

/** Returns where the straight line back from a stand first meets a taxiway. */
function findTaxiwayBehind(pose: StopPose, taxiways: readonly TaxiLine[]) {
  const farthest = pointAtStand(pose, -MAX_LEAD_IN_M, 0);
  let nearest: { taxiway: TaxiLine; point: PlanPoint; distanceM: number } | undefined;
  for (const taxiway of taxiways) {
    for (const [from, to] of segmentsOf(taxiway.points)) {
      const point = findCrossing(pose.stop, farthest, from, to);
      if (!point) continue;
      const distanceM = distance(pose.stop, point);
      if (!nearest || distanceM < nearest.distanceM) nearest = { taxiway, point, distanceM };
    }
  }
  return nearest;
}

/**
 * Returns a curve from `start` to `end` that is tangent to the lines from both to `corner` (a quadratic Bézier curve).
 */
function createBend(start: PlanPoint, corner: PlanPoint, end: PlanPoint): Polyline {
  const between = Array.from({ length: BEND_STEPS - 1 }, (_, index): PlanPoint => {
    const share = (index + 1) / BEND_STEPS;
    const remaining = 1 - share;
    return roundPoint([
      remaining ** 2 * start[0] + 2 * remaining * share * corner[0] + share ** 2 * end[0],
      remaining ** 2 * start[1] + 2 * remaining * share * corner[1] + share ** 2 * end[1],
    ]);
  });
  return [start, ...between, end];
}

/** Returns the point `metres` farther along a line than `from`, at most the line's end. */
function moveAlongLine(line: Polyline, from: PlanPoint, metres: number): PlanPoint {
  const distances = distancesAlong(line);
  const along = nearestPointOnPolyline(line, from).along + metres;
  return roundPoint(
    pointAlongPolyline(line, Math.min(Math.max(along, 0), distances[line.length - 1]), distances).point,
  );
}

/**
 * Returns the point of a taxiway at a position: an existing point nearby, or a new one. The app refers to `fixedPoints`
 * by their index, so no point may be inserted between two of them. In that case, `fallback` says which of the two is
 * returned instead.
 */
function findOrInsertPoint(
  taxiway: TaxiLine,
  position: PlanPoint,
  { fallback }: { fallback: 'previous point' | 'next point' },
): PlanPoint {
  const distanceTo = (point: PlanPoint) => distance(point, position);
  const nearest = taxiway.points.reduce((best, point) => (distanceTo(point) < distanceTo(best) ? point : best));
  if (distanceTo(nearest) < MIN_STEP_M) return nearest;
  const { segment: previousIndex } = nearestPointOnPolyline(taxiway.points, position);
  const [previous, next] = taxiway.points.slice(previousIndex, previousIndex + 2);
  const isFixed = (point: PlanPoint) => taxiway.fixedPoints?.some((fixed) => distance(fixed, point) === 0);
  if (isFixed(previous) && isFixed(next)) return fallback === 'previous point' ? previous : next;
  taxiway.points.splice(previousIndex + 1, 0, position);
  return position;
}

/** Converts an angle into a unit vector. */
export function unitVector(angle: number): PlanPoint {
  return [Math.cos(angle), Math.sin(angle)];
}
