import { distance, evenlySpaced, type PlanPoint, type Polyline, planLine } from '../../../core/plan';

export const SAME_POINT_M = 0.001;
const STRAIGHT_COS = 0.9998; // smaller bends, below about 1.15 degrees, count as straight
/**
 * How far from its corner a curve begins and ends: two widths of the road, but at most 45 % of the shorter segment
 * beside the corner. Below `minM` the corner stays as it is.
 */
const CUT_BACK = { roadWidths: 2, maxSegmentShare: 0.45, minM: 0.01 };
const CURVE_STEP_M = 0.75;

/** Replaces the bends of a road by curves. Corners whose point object is in `fixedPoints` stay as they are. */
export function roundPolylineCorners(
  points: Polyline,
  width: number,
  fixedPoints: ReadonlySet<PlanPoint> = new Set(),
): Polyline {
  const isClosed = points.length > 2 && distance(points[0], points.at(-1)!) <= SAME_POINT_M;
  const corners = isClosed ? points.slice(0, -1) : points;
  const count = corners.length;
  if (count < 3) return points;

  const rounded: PlanPoint[] = [];
  corners.forEach((corner, i) => {
    const isEnd = !isClosed && (i === 0 || i === count - 1);
    if (isEnd || fixedPoints.has(corner)) rounded.push(corner);
    else rounded.push(...createCornerCurve(corners[(i + count - 1) % count], corner, corners[(i + 1) % count], width));
  });
  if (isClosed) rounded.push(rounded[0]);
  return rounded;
}

function createCornerCurve(before: PlanPoint, corner: PlanPoint, after: PlanPoint, width: number): PlanPoint[] {
  const [toBefore, toAfter] = [planLine(corner, before), planLine(corner, after)];
  const shorterSegment = Math.min(toBefore.length, toAfter.length);
  const cutBack = Math.min(CUT_BACK.roadWidths * width, CUT_BACK.maxSegmentShare * shorterSegment);
  if (cutBack < CUT_BACK.minM) return [corner];
  const bendCos = -(toBefore.ux * toAfter.ux + toBefore.uz * toAfter.uz);
  if (bendCos > STRAIGHT_COS) return [corner];
  const pieces = Math.max(2, Math.ceil((2 * cutBack) / CURVE_STEP_M));
  // a quadratic Bézier curve with the corner as its control point
  return evenlySpaced(0, 1, pieces).map((t) => {
    const towardsBefore = cutBack * (1 - t) ** 2;
    const towardsAfter = cutBack * t ** 2;
    return [
      corner[0] + toBefore.ux * towardsBefore + toAfter.ux * towardsAfter,
      corner[1] + toBefore.uz * towardsBefore + toAfter.uz * towardsAfter,
    ];
  });
}
