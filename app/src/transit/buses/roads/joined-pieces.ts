import { distance, type PlanPoint } from '../../../core/plan';
import type { MatchedRoutePath } from './router';

/**
 * A gap between two pieces of a route is closed with a curve if it is at most this long. Across longer gaps, the route
 * is unknown.
 */
const MAX_GAP_M = 35;
/**
 * `controlShare` is the distance from each end of a curve to its control point, as a share of the gap. With 2/3, a
 * U-turn is almost a half circle.
 */
const CURVE = { stepM: 1.2, controlShare: 2 / 3 };

/**
 * Joins the pieces of a route where the gap between them is short. A route is interrupted where the road is too narrow
 * for a whole coach, especially at U-turns. The coach drives a curve there instead of jumping.
 */
export function joinPieces<Piece extends MatchedRoutePath<object>>(pieces: readonly Piece[]): Piece[] {
  const joined: Piece[] = [];
  for (const piece of pieces) {
    const previous = joined.at(-1);
    if (previous && distance(previous.points.at(-1)!, piece.points[0]) <= MAX_GAP_M) {
      const curve = curveBetween(previous, piece);
      joined[joined.length - 1] = {
        ...previous,
        points: [...previous.points, ...curve.points, ...piece.points],
        elevations: [...previous.elevations, ...curve.elevations, ...piece.elevations],
      };
    } else joined.push(piece);
  }
  return joined;
}

function curveBetween(before: MatchedRoutePath<object>, after: MatchedRoutePath<object>) {
  const start = before.points.at(-1)!;
  const end = after.points[0];
  const gap = distance(start, end);
  const startControl = extendLine(before.points.at(-2)!, start, gap * CURVE.controlShare);
  const endControl = extendLine(after.points[1], end, gap * CURVE.controlShare);
  const startY = before.elevations.at(-1)!;
  const endY = after.elevations[0];
  const steps = Math.ceil(gap / CURVE.stepM);
  const shares = Array.from({ length: Math.max(0, steps - 1) }, (_, step) => (step + 1) / steps);
  const bezierCoordinate = (share: number, axis: 0 | 1) => {
    const remaining = 1 - share;
    return (
      remaining ** 3 * start[axis] +
      3 * remaining * share * (remaining * startControl[axis] + share * endControl[axis]) +
      share ** 3 * end[axis]
    );
  };
  return {
    points: shares.map((share): PlanPoint => [bezierCoordinate(share, 0), bezierCoordinate(share, 1)]),
    elevations: shares.map((share) => startY + (endY - startY) * share),
  };
}

/** Returns the point `metres` beyond `at` on the line from `from`. */
function extendLine(from: Readonly<PlanPoint>, at: Readonly<PlanPoint>, metres: number): PlanPoint {
  const share = metres / distance(from, at);
  return [at[0] + (at[0] - from[0]) * share, at[1] + (at[1] - from[1]) * share];
}
