import { distance, distanceToSegment, type PlanPoint, type Polyline, projectOntoSegment } from '../../../core/plan';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import type { DrivingSurface, RoadProfile } from '../../../scene/blocks/roads/surfaces';
import { createPlanGrid } from './grid';

export type RoadPoint = { point: PlanPoint; y: number };
type RoadNode = RoadPoint & { links: { to: RoadNode; length: number }[] };
type RoadEdge = { from: RoadNode; to: RoadNode; length: number; forward: boolean; backward: boolean };
/** Where a point falls on an edge: `share` of the way along it, `distance` metres away. */
export type RoadCandidate = RoadPoint & { edge: RoadEdge; share: number; distance: number };

const NEAR_ANCHOR_M = 1200;
const SAME_NODE_HEIGHT_M = 0.35;
const MIN_EDGE_M = 0.01;
const REACH_M = 45;
const MAX_CANDIDATES = 6;
const STACKED = { withinM: 3, aboveM: 1.5 };
const SEARCH = { maxSteps: 240, detour: 3, spareM: 35, offLineCostM: 25 };
const ROADS_A_STEP = 100;

/** The middle lines of the roads near the anchors. The answer finds the edges near a point, the nearest first. */
export function* buildRoadGraph(
  surfaces: readonly DrivingSurface[],
  anchors: Polyline,
): SlicedBuild<(point: PlanPoint) => RoadCandidate[]> {
  const nodes = new Map<string, RoadNode[]>();
  const grid = createPlanGrid<RoadEdge>();

  function nodeAt(point: PlanPoint, y: number): RoadNode {
    const key = `${Math.round(point[0] * 100)},${Math.round(point[1] * 100)}`;
    const levels = nodes.get(key) ?? [];
    nodes.set(key, levels);
    const known = levels.find((node) => Math.abs(node.y - y) < SAME_NODE_HEIGHT_M);
    return known ?? levels[levels.push({ point, y, links: [] }) - 1];
  }

  function addRoad({ points, elevations, oneway }: RoadProfile): void {
    const forward = oneway !== '-1';
    const backward = oneway !== 'yes' && oneway !== true;
    for (let i = 1; i < points.length; i++) {
      const [a, b] = [points[i - 1], points[i]];
      const length = distance(a, b);
      if (length < MIN_EDGE_M || !anchors.some(([x, z]) => distanceToSegment(a, b, x, z) <= NEAR_ANCHOR_M)) continue;
      const [from, to] = [nodeAt(a, elevations[i - 1]), nodeAt(b, elevations[i])];
      if (forward) from.links.push({ to, length });
      if (backward) to.links.push({ to: from, length });
      const [minX, maxX] = [Math.min(a[0], b[0]) - REACH_M, Math.max(a[0], b[0]) + REACH_M];
      const [minZ, maxZ] = [Math.min(a[1], b[1]) - REACH_M, Math.max(a[1], b[1]) + REACH_M];
      grid.add({ from, to, length, forward, backward }, minX, maxX, minZ, maxZ);
    }
  }

  for (const [i, { profile }] of surfaces.entries()) {
    if (profile) addRoad(profile);
    if (i % ROADS_A_STEP === 0) yield;
  }

  return ([x, z]) => {
    const candidates: RoadCandidate[] = [];
    for (const edge of grid.at(x, z)) {
      const { from, to } = edge;
      const distance = distanceToSegment(from.point, to.point, x, z);
      if (distance >= REACH_M) continue;
      const share = projectOntoSegment(from.point, to.point, x, z);
      const between = (a: number, b: number) => a + (b - a) * share;
      const point: PlanPoint = [between(from.point[0], to.point[0]), between(from.point[1], to.point[1])];
      candidates.push({ edge, share, distance, point, y: between(from.y, to.y) });
    }
    return candidates.sort((a, b) => a.distance - b.distance).slice(0, MAX_CANDIDATES);
  };
}

/** Of roads above one another, a place in plan does not tell which is meant. */
export const isBetweenStackedRoads = ([nearest, ...others]: readonly RoadCandidate[]): boolean =>
  others.some(
    ({ distance, y }) => distance - nearest.distance <= STACKED.withinM && Math.abs(y - nearest.y) > STACKED.aboveM,
  );

/** The way by road from one place to another nearby, without the first; none where it would be a long way round. */
export function connect(start: RoadCandidate, goal: RoadCandidate): RoadPoint[] | undefined {
  const { edge, share } = start;
  if (edge === goal.edge) return (goal.share < share ? edge.backward : edge.forward) ? [goal] : undefined;

  type Visit = { node: RoadNode; cost: number; before?: Visit };
  const budget = SEARCH.detour * distance(start.point, goal.point) + SEARCH.spareM;
  const open: Visit[] = [];
  const costs = new Map<RoadNode, number>();
  function offer(visit: Visit): void {
    if (visit.cost > budget || visit.cost >= (costs.get(visit.node) ?? Infinity)) return;
    costs.set(visit.node, visit.cost);
    open.push(visit);
  }
  if (edge.backward) offer({ node: edge.from, cost: share * edge.length });
  if (edge.forward) offer({ node: edge.to, cost: (1 - share) * edge.length });

  for (let step = 0; step < SEARCH.maxSteps && open.length > 0; step++) {
    const visit = open.sort((a, b) => b.cost - a.cost).pop()!;
    const { node, cost } = visit;
    if (cost > costs.get(node)!) continue;
    if ((node === goal.edge.from && goal.edge.forward) || (node === goal.edge.to && goal.edge.backward)) {
      const way: RoadPoint[] = [goal];
      for (let at: Visit | undefined = visit; at; at = at.before) way.unshift(at.node);
      return way;
    }
    for (const { to, length } of node.links) {
      const offLine = distanceToSegment(start.point, goal.point, ...to.point);
      if (offLine <= REACH_M)
        offer({ node: to, cost: cost + length * (1 + offLine / SEARCH.offLineCostM), before: visit });
    }
  }
  return undefined;
}
