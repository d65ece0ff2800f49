import { distance, distanceToSegment, type PlanPoint, type Polyline, shareAtNearestPoint } from '../../../core/plan';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import type { DrivingSurface, RoadProfile } from '../../../scene/blocks/roads/surfaces';
import { createPlanGrid } from './grid';

export type RoadPoint = { point: PlanPoint; y: number };
type RoadNode = RoadPoint & { links: { to: RoadNode; length: number }[] };
type RoadEdge = { from: RoadNode; to: RoadNode; length: number; forward: boolean; backward: boolean };
/**
 * The point of a road that is nearest to a requested position. `share` is the point's position along the edge, and
 * `distance` its distance from the requested position.
 */
export type RoadCandidate = RoadPoint & { edge: RoadEdge; share: number; distance: number };

const MAX_AIRPORT_STOP_DISTANCE_M = 1200;
const SAME_NODE_HEIGHT_M = 0.35;
const MIN_EDGE_M = 0.01;
const MAX_EDGE_DISTANCE_M = 45;
const MAX_CANDIDATES = 6;
const STACKED = { withinM: 3, aboveM: 1.5 };
const SEARCH = { maxSteps: 240, detour: 3, extraM: 35, offLineCostM: 25 };
const ROADS_PER_SLICE = 100;

/**
 * Builds a graph of the roads' centre lines near the airport's bus stops. Returns a function that finds the roads near
 * a point, nearest first.
 */
export function* createRoadFinderInSlices(
  surfaces: readonly DrivingSurface[],
  airportStops: Polyline,
): SlicedBuild<(point: PlanPoint) => RoadCandidate[]> {
  const nodes = new Map<string, RoadNode[]>();
  const grid = createPlanGrid<RoadEdge>();

  function nodeAt(point: PlanPoint, y: number): RoadNode {
    const key = `${Math.round(point[0] * 100)},${Math.round(point[1] * 100)}`;
    const levels = nodes.get(key) ?? [];
    nodes.set(key, levels);
    const existingNode = levels.find((node) => Math.abs(node.y - y) < SAME_NODE_HEIGHT_M);
    if (existingNode) return existingNode;
    const newNode: RoadNode = { point, y, links: [] };
    levels.push(newNode);
    return newNode;
  }

  function addRoadNearStops({ points, elevations, oneway }: RoadProfile): void {
    const forward = oneway !== '-1';
    const backward = oneway !== 'yes' && oneway !== true;
    for (let i = 1; i < points.length; i++) {
      const a = points[i - 1];
      const b = points[i];
      const length = distance(a, b);
      if (
        length < MIN_EDGE_M ||
        !airportStops.some(([x, z]) => distanceToSegment(a, b, x, z) <= MAX_AIRPORT_STOP_DISTANCE_M)
      )
        continue;
      const from = nodeAt(a, elevations[i - 1]);
      const to = nodeAt(b, elevations[i]);
      if (forward) from.links.push({ to, length });
      if (backward) to.links.push({ to: from, length });
      const minX = Math.min(a[0], b[0]) - MAX_EDGE_DISTANCE_M;
      const maxX = Math.max(a[0], b[0]) + MAX_EDGE_DISTANCE_M;
      const minZ = Math.min(a[1], b[1]) - MAX_EDGE_DISTANCE_M;
      const maxZ = Math.max(a[1], b[1]) + MAX_EDGE_DISTANCE_M;
      grid.add({ from, to, length, forward, backward }, minX, maxX, minZ, maxZ);
    }
  }

  for (const [i, { profile }] of surfaces.entries()) {
    if (profile) addRoadNearStops(profile);
    if (i % ROADS_PER_SLICE === 0) yield;
  }

  return ([x, z]) => {
    const candidates: RoadCandidate[] = [];
    for (const edge of grid.at(x, z)) {
      const { from, to } = edge;
      const distance = distanceToSegment(from.point, to.point, x, z);
      if (distance >= MAX_EDGE_DISTANCE_M) continue;
      const share = shareAtNearestPoint(from.point, to.point, x, z);
      const between = (a: number, b: number) => a + (b - a) * share;
      const point: PlanPoint = [between(from.point[0], to.point[0]), between(from.point[1], to.point[1])];
      candidates.push({ edge, share, distance, point, y: between(from.y, to.y) });
    }
    return candidates.sort((a, b) => a.distance - b.distance).slice(0, MAX_CANDIDATES);
  };
}

/** Whether roads lie above one another here, so that the position does not tell which one a coach is on. */
export const isRoadLevelAmbiguous = ([nearest, ...others]: readonly RoadCandidate[]): boolean =>
  others.some(
    ({ distance, y }) => distance - nearest.distance <= STACKED.withinM && Math.abs(y - nearest.y) > STACKED.aboveM,
  );

/**
 * Finds the shortest path by road between two nearby points. The path does not include the start. Undefined if it would
 * be a long detour.
 */
export function findRoadPath(start: RoadCandidate, goal: RoadCandidate): RoadPoint[] | undefined {
  const { edge, share } = start;
  if (edge === goal.edge) {
    const canDrive = goal.share < share ? edge.backward : edge.forward;
    return canDrive ? [goal] : undefined;
  }

  type Visit = { node: RoadNode; cost: number; previous?: Visit };
  const budget = SEARCH.detour * distance(start.point, goal.point) + SEARCH.extraM;
  const open: Visit[] = [];
  const costs = new Map<RoadNode, number>();
  function visitIfCheaper(visit: Visit): void {
    if (visit.cost > budget || visit.cost >= (costs.get(visit.node) ?? Infinity)) return;
    costs.set(visit.node, visit.cost);
    open.push(visit);
  }
  function isBesideGoal(node: RoadNode): boolean {
    const { from, to, forward, backward } = goal.edge;
    return (node === from && forward) || (node === to && backward);
  }
  function collectPath(lastVisit: Visit): RoadPoint[] {
    const path: RoadPoint[] = [goal];
    for (let visit: Visit | undefined = lastVisit; visit; visit = visit.previous) path.unshift(visit.node);
    return path;
  }
  if (edge.backward) visitIfCheaper({ node: edge.from, cost: share * edge.length });
  if (edge.forward) visitIfCheaper({ node: edge.to, cost: (1 - share) * edge.length });

  for (let step = 0; step < SEARCH.maxSteps && open.length > 0; step++) {
    const visit = open.sort((a, b) => b.cost - a.cost).pop()!;
    const { node, cost } = visit;
    if (cost > costs.get(node)!) continue;
    if (isBesideGoal(node)) return collectPath(visit);
    for (const { to, length } of node.links) {
      const offLineM = distanceToSegment(start.point, goal.point, ...to.point);
      if (offLineM > MAX_EDGE_DISTANCE_M) continue;
      const detourFactor = 1 + offLineM / SEARCH.offLineCostM;
      visitIfCheaper({ node: to, cost: cost + length * detourFactor, previous: visit });
    }
  }
  return undefined;
}
