import { distance, type PlanPoint } from '../../../core/plan';
import type { MatchedRoutePath } from './router';

/** Longer gaps are places where the route is not known. */
const MAX_GAP_M = 35;
const CURVE = { stepM: 1.2, reach: 2 / 3 }; // with this reach a turn back is nearly a half circle

/**
 * A route's pieces as long ways. Pieces break where no whole coach fits on the road, above all where it turns round in
 * a street; a coach drives through such a turn, and does not leap over it.
 */
export function joinPieces<Piece extends MatchedRoutePath<object>>(pieces: readonly Piece[]): Piece[] {
  const ways: Piece[] = [];
  for (const piece of pieces) {
    const before = ways.at(-1);
    if (before && distance(before.points.at(-1)!, piece.points[0]) <= MAX_GAP_M) {
      const curve = curveBetween(before, piece);
      ways[ways.length - 1] = {
        ...before,
        points: [...before.points, ...curve.points, ...piece.points],
        elevations: [...before.elevations, ...curve.elevations, ...piece.elevations],
      };
    } else ways.push(piece);
  }
  return ways;
}

function curveBetween(before: MatchedRoutePath<object>, after: MatchedRoutePath<object>) {
  const [start, end] = [before.points.at(-1)!, after.points[0]];
  const gap = distance(start, end);
  const leaving = beyond(before.points.at(-2)!, start, gap * CURVE.reach);
  const reaching = beyond(after.points[1], end, gap * CURVE.reach);
  const [low, high] = [before.elevations.at(-1)!, after.elevations[0]];
  const steps = Math.ceil(gap / CURVE.stepM);
  const shares = Array.from({ length: Math.max(0, steps - 1) }, (_, step) => (step + 1) / steps);
  const at = (share: number, axis: 0 | 1) => {
    const left = 1 - share;
    return (
      left ** 3 * start[axis] +
      3 * left * share * (left * leaving[axis] + share * reaching[axis]) +
      share ** 3 * end[axis]
    );
  };
  return {
    points: shares.map((share): PlanPoint => [at(share, 0), at(share, 1)]),
    elevations: shares.map((share) => low + (high - low) * share),
  };
}

/** The point so far beyond `at`, coming from `from`. */
function beyond(from: Readonly<PlanPoint>, at: Readonly<PlanPoint>, metres: number): PlanPoint {
  const share = metres / distance(from, at);
  return [at[0] + (at[0] - from[0]) * share, at[1] + (at[1] - from[1]) * share];
}
