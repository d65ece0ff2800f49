import { offsetPoint, type PlanPoint } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { atHeight, type Sheet, toPlanPoint } from '../sheets';

/** A cross-section of a lane: its centre, its direction in the plan as a unit vector, and its width. */
export type LaneSection = { point: Point; tangent: PlanPoint; width: number };
/** Side 1 is the right side of the lane, seen in its direction, and −1 the left one. */
export type Side = 1 | -1;
export const LANE_SIDES: readonly Side[] = [1, -1];

/** Returns the point `outward` metres beyond one edge of a lane. Its default height is that of the lane. */
export function laneEdge({ point, tangent, width }: LaneSection, side: Side, outward = 0, y = point[1]): Point {
  return atHeight(offsetPoint(toPlanPoint(point), tangent, 0, side * (width / 2 + outward)), y);
}

export function addLaneSurface(sheet: Sheet, from: LaneSection, to: LaneSection): void {
  sheet.quad(laneEdge(from, 1), laneEdge(to, 1), laneEdge(to, -1), laneEdge(from, -1));
}

/**
 * Extrudes a profile along one edge of a lane. `profileAtHeight` returns the profile where the lane's surface is at the
 * height `laneY`. Its corners are [metres outward from the edge, height]: up the inner side, across the top, and down
 * the outer side.
 */
export function extrudeLaneEdge(
  sheet: Sheet,
  from: LaneSection,
  to: LaneSection,
  side: Side,
  profileAtHeight: (laneY: number) => [outward: number, y: number][],
): void {
  const profilePoints = (section: LaneSection) =>
    profileAtHeight(section.point[1]).map(([outward, y]) => laneEdge(section, side, outward, y));
  const [startProfile, endProfile] = [profilePoints(from), profilePoints(to)];
  // The order of the corners decides from which side a face is visible.
  const [first, second] = side === 1 ? [startProfile, endProfile] : [endProfile, startProfile];
  for (let i = 1; i < first.length; i++) sheet.quad(first[i - 1], first[i], second[i], second[i - 1]);
}

/** Returns the outline of a lane, widened by `margin` metres on both sides. */
export const laneOutline = (lane: readonly LaneSection[], margin: number): PlanPoint[] =>
  [
    ...lane.map((section) => laneEdge(section, 1, margin)),
    ...lane.map((section) => laneEdge(section, -1, margin)).reverse(),
  ].map(toPlanPoint);
