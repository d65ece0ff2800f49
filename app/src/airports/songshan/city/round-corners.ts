import { distance, type PlanPoint, type Polyline } from '../../../core/plan';
export const SAME_POINT_M = 0.001;
const STRAIGHT_COS = 0.9998; // smaller bends, below about 1.15 degrees, count as straight
const CUT_BACK = { widths: 2, ofSegment: 0.45, minM: 0.01 };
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
  const [x, z] = corner;
  const [inM, outM] = [distance(before, corner), distance(corner, after)];
  const cutBack = Math.min(CUT_BACK.widths * width, CUT_BACK.ofSegment * Math.min(inM, outM));
  if (cutBack < CUT_BACK.minM) return [corner];
  const [backX, backZ] = [(before[0] - x) / inM, (before[1] - z) / inM];
  const [onX, onZ] = [(after[0] - x) / outM, (after[1] - z) / outM];
  if (-(backX * onX + backZ * onZ) > STRAIGHT_COS) return [corner];

  const pieces = Math.max(2, Math.ceil((2 * cutBack) / CURVE_STEP_M));
  const curve: PlanPoint[] = [];
  for (let k = 0; k <= pieces; k++) {
    const [back, on] = [cutBack * (1 - k / pieces) ** 2, cutBack * (k / pieces) ** 2]; // quadratic Bézier
    curve.push([x + backX * back + onX * on, z + backZ * back + onZ * on]);
  }
  return curve;
}
