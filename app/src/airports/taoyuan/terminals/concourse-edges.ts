import { distance, type PlanPoint } from '../../../core/plan';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import { type OutlineEdge, outlineEdges } from './outline-walls';
import { sceneToTerminal } from './terminal-frames';

export type ConcourseEdge = OutlineEdge & {
  /** Whether this is a short edge on the outer side of Terminal 1's concourses, where the waiting rooms project. */
  isOnBaySide: boolean;
  /** Whether the edge belongs to a round waiting room. */
  isRoundBay: boolean;
};

const BAY_CONCOURSES = new Set(['A', 'B']);
const FAR_SHARE = 0.4;
const MAX_BAY_EDGE_M = 18;
const BEND_RADIUS_M = { min: 14, max: 45 };
const BAY_RUN = { minEdges: 4, minRound: 2 };

/** Finds the round waiting rooms of a concourse. Returns one record for each edge of its outline, in order. */
export function classifyConcourseEdges({ id, points = [] }: SceneFeature): ConcourseEdge[] {
  const count = points.length;
  const distances = points.map(([x, z]) => Math.abs(sceneToTerminal('T1', x, z)[1]));
  const nearest = Math.min(...distances);
  const farFrom = nearest + FAR_SHARE * (Math.max(...distances) - nearest);
  const edges = outlineEdges(points).map((edge, i): ConcourseEdge => {
    const { a, b, length } = edge;
    const bend = Math.min(
      circumradius(points[(i + count - 1) % count], a, b),
      circumradius(a, b, points[(i + 2) % count]),
    );
    const distance = (distances[i] + distances[(i + 1) % count]) / 2;
    const isOnBaySide = BAY_CONCOURSES.has(id) && distance > farFrom && length < MAX_BAY_EDGE_M;
    return { ...edge, isOnBaySide, isRoundBay: isOnBaySide && bend > BEND_RADIUS_M.min && bend < BEND_RADIUS_M.max };
  });

  edges.forEach((edge, start) => {
    if (!edge.isOnBaySide || edges[(start + count - 1) % count].isOnBaySide) return;
    const baySideEdges: ConcourseEdge[] = [];
    for (let i = start; baySideEdges.length < count && edges[i % count].isOnBaySide; i++)
      baySideEdges.push(edges[i % count]);
    const round = baySideEdges.filter(({ isRoundBay }) => isRoundBay).length;
    if (baySideEdges.length < BAY_RUN.minEdges || round < BAY_RUN.minRound) return;
    for (const one of baySideEdges) one.isRoundBay = true;
  });
  return edges;
}

/** Returns the radius of the circle through three points. */
function circumradius(p: PlanPoint, q: PlanPoint, r: PlanPoint): number {
  const cross = (q[0] - p[0]) * (r[1] - p[1]) - (q[1] - p[1]) * (r[0] - p[0]);
  return (distance(p, q) * distance(q, r) * distance(p, r)) / Math.max(1e-6, 2 * Math.abs(cross));
}
