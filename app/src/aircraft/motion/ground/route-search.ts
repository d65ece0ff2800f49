import type { PlanPoint, Polyline } from '../../../core/plan';
import { createCostQueue } from './cost-queue';
import type { TaxiEdge, TaxiGraph, TaxiNode } from './taxi-graph';
import type { ClearanceTest, SearchPause } from './taxi-ground';

/**
 * Connects the taxiway network with a point beside it, where a route starts or ends. `path` leads in the direction of
 * travel: from a start to its node, or from a node to its target.
 */
export type NetworkLink = {
  node: TaxiNode;
  cost: number;
  path: Polyline;
  /** For a starting point on a runway: where the aircraft leaves the runway, and the runway's name. */
  exit?: PlanPoint;
  runway?: string;
  /** Whether the target can be reached from its node. Called only after all cheaper targets have failed. */
  isUsable?(): boolean;
};

type FoundRoute<Link extends NetworkLink> = { start: Link; points: Polyline; target: NetworkLink };

type SearchOptions<Link extends NetworkLink> = {
  graph: TaxiGraph;
  starts: readonly Link[];
  isClear: ClearanceTest;
};

type ReachedNode<Link> = {
  node: TaxiNode;
  cost: number;
  /** The edge by which the search arrived here, and the position before it. Both are null where the search starts. */
  edge: TaxiEdge | null;
  from: ReachedNode<Link> | null;
  /** Unit vector of the direction in which the search arrived here. */
  directionX: number;
  directionZ: number;
  start: Link;
  /** Only in the last node of a route: the target that is reached from there. */
  target?: NetworkLink;
};

const PAUSE = {
  beforeNode: { phase: 'shared-search-node' },
  beforeEdge: { phase: 'shared-search-edge' },
} satisfies Record<string, SearchPause>;
// Cosine of the sharpest turn that aircraft and vehicles can make from one edge to the next.
const SHARPEST_TURN = -0.7;

/** Whether a search continues from the position that it has reached, only from others, or not at all. */
type SearchDecision = 'continue' | 'end-path' | 'end-search';

/**
 * Explores the network from the starts, always continuing from the cheapest position. Calls `visit` for every position
 * that is reached.
 */
function* exploreNetwork<Link extends NetworkLink>(
  { graph, starts, isClear }: SearchOptions<Link>,
  visit: (reached: ReachedNode<Link>) => SearchDecision,
  {
    reverse = false,
    estimateRemainingM = () => 0,
    targetsAt,
  }: { reverse?: boolean; estimateRemainingM?(node: TaxiNode): number; targetsAt?: Map<TaxiNode, NetworkLink[]> } = {},
): Generator<SearchPause, void> {
  // Marks edges as visited instead of nodes, because an aircraft's next turns depend on the direction from which it
  // arrives.
  const visitedEdges = new Uint8Array(graph.segments.length * 2);
  const edgeKeyOf = ({ segment, to }: TaxiEdge) => segment.index * 2 + (to === segment.b ? 1 : 0);
  const queue = createCostQueue<ReachedNode<Link>>();
  const enqueue = (reached: ReachedNode<Link>) => queue.add(reached.cost + estimateRemainingM(reached.node), reached);
  for (const start of starts) {
    const [directionX, directionZ] = initialDirection(start);
    enqueue({ node: start.node, cost: start.cost, edge: null, from: null, directionX, directionZ, start });
  }

  for (let reached = queue.take(); reached; reached = queue.take()) {
    yield PAUSE.beforeNode;
    const { node, cost, edge, directionX, directionZ, start } = reached;
    if (edge) {
      if (visitedEdges[edgeKeyOf(edge)]) continue;
      visitedEdges[edgeKeyOf(edge)] = 1;
      // Collisions are tested last, because the test is slow and most edges never get this far.
      if (!isClear(edge, reverse)) continue;
    }
    const decision = visit(reached);
    if (decision === 'end-search') return;
    if (decision === 'end-path') continue;
    for (const target of targetsAt?.get(node) ?? []) {
      queue.add(cost + target.cost, { ...reached, edge: null, target });
    }
    for (const onward of node.edges) {
      yield PAUSE.beforeEdge;
      if (visitedEdges[edgeKeyOf(onward)] || onward.segment.crossesRunway) continue;
      const { ux: onwardX, uz: onwardZ } = onward;
      if (directionX * onwardX + directionZ * onwardZ < SHARPEST_TURN) continue;
      enqueue({
        node: onward.to,
        cost: cost + onward.segment.length,
        edge: onward,
        from: reached,
        directionX: onwardX,
        directionZ: onwardZ,
        start,
      });
    }
  }
}

const MIN_DISTANCE_M = 0.5;

/** Returns the direction in which the path from the aircraft to its first node of the network reaches that node. */
function initialDirection({ node, path }: NetworkLink): PlanPoint {
  const [nodeX, nodeZ] = node.point;
  for (const [x, z] of path.toReversed()) {
    const [dx, dz] = [nodeX - x, nodeZ - z];
    const length = Math.hypot(dx, dz);
    if (length > MIN_DISTANCE_M) return [dx / length, dz / length];
  }
  return [0, 0];
}

/**
 * Finds the cheapest clear route from any start to any target. It crosses no runway. If all targets lead to one point,
 * `towards` speeds up the search, because nodes in that direction are explored first.
 */
export function* searchRoute<Link extends NetworkLink>({
  targets,
  towards: destination,
  ...options
}: SearchOptions<Link> & { targets: readonly NetworkLink[]; towards?: PlanPoint }): Generator<
  SearchPause,
  FoundRoute<Link> | null
> {
  // The targets at each node, the cheapest first.
  const targetsAt = new Map<TaxiNode, NetworkLink[]>();
  for (const target of targets.toSorted((left, right) => left.cost - right.cost)) {
    const known = targetsAt.get(target.node);
    if (known) known.push(target);
    else targetsAt.set(target.node, [target]);
  }
  const remainingTargets = new Set(targets);
  // Estimates the remaining distance as a straight line. It is never longer than the real route, so the search still
  // finds the cheapest one.
  const estimateRemainingM = ({ point: [x, z] }: TaxiNode) =>
    destination ? Math.hypot(destination[0] - x, destination[1] - z) : 0;
  let found = null as FoundRoute<Link> | null;
  const visit = (reached: ReachedNode<Link>): SearchDecision => {
    const { start, target } = reached;
    if (!target) return 'continue';
    const isFirstVisit = remainingTargets.has(target);
    remainingTargets.delete(target);
    if (isFirstVisit && target.isUsable?.() !== false) {
      found = { start, points: pointsOf(reached), target };
      return 'end-search';
    }
    return remainingTargets.size === 0 ? 'end-search' : 'end-path';
  };
  yield* exploreNetwork(options, visit, { estimateRemainingM, targetsAt });
  return found;
}

type PushbackRoute<Link extends NetworkLink> = { start: Link; points: Polyline; end: TaxiNode };

/** Finds where an aircraft can be pushed to: along the lead-in lines of stands, up to the first taxiway. */
export function* searchPushbackRoutes<Link extends NetworkLink>(
  options: SearchOptions<Link>,
): Generator<SearchPause, PushbackRoute<Link>[]> {
  const routes: PushbackRoute<Link>[] = [];
  yield* exploreNetwork(
    options,
    (reached) => {
      const { node, start } = reached;
      if (!node.onTaxiway) return 'continue';
      if (!node.runway) routes.push({ start, points: pointsOf(reached), end: node });
      return 'end-path';
    },
    { reverse: true },
  );
  return routes;
}

function pointsOf(last: ReachedNode<unknown>): PlanPoint[] {
  const points: PlanPoint[] = [];
  for (let reached: ReachedNode<unknown> | null = last; reached; reached = reached.from)
    points.push(reached.node.point);
  return points.reverse();
}

/** Runs a generator to its end at once. */
export function runToEnd<Result>(steps: Generator<unknown, Result>): Result {
  let step = steps.next();
  while (!step.done) step = steps.next();
  return step.value;
}
