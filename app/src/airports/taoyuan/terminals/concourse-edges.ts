import { MathUtils } from 'three';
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
  const minBayDistance = MathUtils.lerp(Math.min(...distances), Math.max(...distances), FAR_SHARE);
  const edges = outlineEdges(points).map((edge, i): ConcourseEdge => {
    const { from, to, length } = edge;
    const bendRadius = Math.min(
      circumradius(points[(i + count - 1) % count], from, to),
      circumradius(from, to, points[(i + 2) % count]),
    );
    const distance = (distances[i] + distances[(i + 1) % count]) / 2;
    const isOnBaySide = BAY_CONCOURSES.has(id) && distance > minBayDistance && length < MAX_BAY_EDGE_M;
    const isRound = bendRadius > BEND_RADIUS_M.min && bendRadius < BEND_RADIUS_M.max;
    return { ...edge, isOnBaySide, isRoundBay: isOnBaySide && isRound };
  });
  markWholeBays(edges);
  return edges;
}

/** Marks all edges of a row on the bay side as round if enough of them are, because some bend only slightly. */
function markWholeBays(edges: readonly ConcourseEdge[]): void {
  const count = edges.length;
  edges.forEach((edge, first) => {
    const isStartOfRow = edge.isOnBaySide && !edges[(first + count - 1) % count].isOnBaySide;
    if (!isStartOfRow) return;
    const row: ConcourseEdge[] = [];
    for (let i = first; row.length < count && edges[i % count].isOnBaySide; i++) row.push(edges[i % count]);
    const roundCount = row.filter(({ isRoundBay }) => isRoundBay).length;
    if (row.length < BAY_RUN.minEdges || roundCount < BAY_RUN.minRound) return;
    for (const baySideEdge of row) baySideEdge.isRoundBay = true;
  });
}

/** Returns the radius of the circle through three points. */
function circumradius(p: PlanPoint, q: PlanPoint, r: PlanPoint): number {
  const cross = (q[0] - p[0]) * (r[1] - p[1]) - (q[1] - p[1]) * (r[0] - p[0]);
  return (distance(p, q) * distance(q, r) * distance(p, r)) / Math.max(1e-6, 2 * Math.abs(cross));
}
