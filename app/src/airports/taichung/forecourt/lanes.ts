import { offsetPoint, type PlanPoint } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { atHeight, type Sheet, toPlanPoint } from '../sheets';

/** A cross-section of a lane: its centre, its direction in the plan as a unit vector, and its width. */
export type LaneSection = { point: Point; tangent: PlanPoint; width: number };
/** Side 1 lies in the direction (−dz, dx) from the lane's centre. */
export type Side = 1 | -1;
export const BOTH_SIDES: readonly Side[] = [1, -1];

/** Returns the point `out` metres beyond one edge of a lane. Its default height is that of the lane. */
export function laneEdge({ point, tangent, width }: LaneSection, side: Side, out = 0, y = point[1]): Point {
  return atHeight(offsetPoint(toPlanPoint(point), tangent, 0, side * (width / 2 + out)), y);
}

export function addLaneSurface(sheet: Sheet, a: LaneSection, b: LaneSection): void {
  sheet.quad(laneEdge(a, 1), laneEdge(b, 1), laneEdge(b, -1), laneEdge(a, -1));
}

/**
 * Extrudes a profile along one edge of a lane. The profile's corners are [metres out, height], and run from the lane
 * up, over and down.
 */
export function extrudeLaneEdge(
  sheet: Sheet,
  a: LaneSection,
  b: LaneSection,
  side: Side,
  profile: (y: number) => [out: number, y: number][],
): void {
  const [from, to] = (side === 1 ? [a, b] : [b, a]).map((section) =>
    profile(section.point[1]).map(([out, y]) => laneEdge(section, side, out, y)),
  );
  for (let i = 1; i < from.length; i++) sheet.quad(from[i - 1], from[i], to[i], to[i - 1]);
}

/** Returns the outline of a lane, widened by `out` metres on both sides. */
export const laneOutline = (lane: readonly LaneSection[], out: number): PlanPoint[] =>
  [
    ...lane.map((section) => laneEdge(section, 1, out)),
    ...lane.map((section) => laneEdge(section, -1, out)).reverse(),
  ].map(toPlanPoint);
