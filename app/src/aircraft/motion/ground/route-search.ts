import type { PlanPoint, Polyline } from '../../../core/plan';
import { createCostQueue } from './cost-queue';
import type { TaxiEdge, TaxiGraph, TaxiNode } from './taxi-graph';
import type { EdgeTest, RouteStep } from './taxi-ground';

/** A way between the network and a place beside it. Starts lead to their node, targets away from it. */
export type RouteLink = {
  node: TaxiNode;
  cost: number;
  path: Polyline;
  /** Where a start leaves the runway, and its name. */
  exit?: PlanPoint;
  runway?: string;
  /** Whether a target can be reached from its node. Asked only when every cheaper one has said no. */
  isOpen?(): boolean;
};

type FoundRoute<Link extends RouteLink> = { start: Link; nodes: Polyline; target: RouteLink };

type SearchOptions<Link extends RouteLink> = {
  graph: TaxiGraph;
  starts: readonly Link[];
  isClear: EdgeTest;
};

type Reached<Link> = {
  node: TaxiNode;
  cost: number;
  /** The way led over this edge from there; a start has neither, but came from somewhere, too. */
  edge: TaxiEdge | null;
  from: Reached<Link> | null;
  ux: number;
  uz: number;
  start: Link;
  /** From the node the way has gone on to here, its end. */
  target?: RouteLink;
};

const NODE: RouteStep = { phase: 'shared-search-node' };
const EDGE: RouteStep = { phase: 'shared-search-edge' };
// Nothing on wheels turns more sharply where two edges meet (cosine of the turn).
const SHARPEST_TURN = -0.7;

/**
 * Goes through the network from the starts, the cheapest place first. `visit` is asked about every place that is
 * reached, and says whether to go on from there.
 */
function* spread<Link extends RouteLink>(
  { graph, starts, isClear }: SearchOptions<Link>,
  visit: (reached: Reached<Link>) => 'on' | 'stay' | 'stop',
  {
    reverse = false,
    ahead = () => 0,
    targetsAt,
  }: { reverse?: boolean; ahead?(node: TaxiNode): number; targetsAt?: Map<TaxiNode, RouteLink[]> } = {},
): Generator<RouteStep, void> {
  // By edge and not by node: where an aircraft can go on to depends on where it comes from.
  const passed = new Uint8Array(graph.segments.length * 2);
  const wayOf = ({ segment, to }: TaxiEdge) => segment.index * 2 + (to === segment.b ? 1 : 0);
  const queue = createCostQueue<Reached<Link>>();
  const add = (reached: Reached<Link>) => queue.add(reached.cost + ahead(reached.node), reached);
  for (const start of starts) {
    const [ux, uz] = headingOf(start);
    add({ node: start.node, cost: start.cost, edge: null, from: null, ux, uz, start });
  }

  for (let reached = queue.take(); reached; reached = queue.take()) {
    yield NODE;
    const { node, cost, edge, ux, uz, start } = reached;
    if (edge) {
      if (passed[wayOf(edge)]) continue;
      passed[wayOf(edge)] = 1;
      // Tested only now that its turn has come: most edges are never asked for.
      if (!isClear(edge, reverse)) continue;
    }
    const next = visit(reached);
    if (next === 'stop') return;
    if (next === 'stay') continue;
    for (const target of targetsAt?.get(node) ?? []) {
      queue.add(cost + target.cost, { ...reached, edge: null, target });
    }
    for (const onward of node.edges) {
      yield EDGE;
      if (passed[wayOf(onward)] || onward.segment.crossesRunway) continue;
      if (ux * onward.ux + uz * onward.uz < SHARPEST_TURN) continue;
      const further = cost + onward.segment.length;
      add({ node: onward.to, cost: further, edge: onward, from: reached, ux: onward.ux, uz: onward.uz, start });
    }
  }
}

const APART_M = 0.5;

/** How a start arrives at its node: from the last place on its path that isn't the node itself. */
function headingOf({ node: { point }, path }: RouteLink): PlanPoint {
  for (let index = path.length - 1; index >= 0; index--) {
    const [dx, dz] = [point[0] - path[index][0], point[1] - path[index][1]];
    const length = Math.hypot(dx, dz);
    if (length > APART_M) return [dx / length, dz / length];
  }
  return [0, 0];
}

/**
 * The cheapest clear way from any start to any target that crosses no runway. All targets lead to `towards`, if that
 * is given: what lies in its direction is looked at first.
 */
export function* searchRoute<Link extends RouteLink>({
  targets,
  towards,
  ...options
}: SearchOptions<Link> & { targets: readonly RouteLink[]; towards?: PlanPoint }): Generator<
  RouteStep,
  FoundRoute<Link> | null
> {
  // Sorted, so that of equally long ways over one node always the same is taken.
  const targetsAt = new Map<TaxiNode, RouteLink[]>();
  for (const target of targets.toSorted((left, right) => left.cost - right.cost)) {
    const known = targetsAt.get(target.node);
    if (known) known.push(target);
    else targetsAt.set(target.node, [target]);
  }
  const untried = new Set(targets);
  // No way is shorter than the straight one, so the cheapest is found all the same.
  const ahead = ({ point: [x, z] }: TaxiNode) => (towards ? Math.hypot(towards[0] - x, towards[1] - z) : 0);
  let found = null as FoundRoute<Link> | null;
  yield* spread(
    options,
    (reached) => {
      const { start, target } = reached;
      if (!target) return 'on';
      if (!untried.delete(target)) return 'stay';
      if (target.isOpen?.() === false) return untried.size ? 'stay' : 'stop';
      found = { start, nodes: pointsOf(reached), target };
      return 'stop';
    },
    { ahead, targetsAt },
  );
  return found;
}

type Push<Link extends RouteLink> = { start: Link; nodes: Polyline; end: TaxiNode };

/** Where an aircraft can be pushed to: over the lead-in lines of stands, and onto the first taxiway only. */
export function* searchPushes<Link extends RouteLink>(
  options: SearchOptions<Link>,
): Generator<RouteStep, Push<Link>[]> {
  const pushes: Push<Link>[] = [];
  yield* spread(
    options,
    (reached) => {
      const { node, start } = reached;
      if (!node.onTaxiway) return 'on';
      if (!node.runway) pushes.push({ start, nodes: pointsOf(reached), end: node });
      return 'stay';
    },
    { reverse: true },
  );
  return pushes;
}

function pointsOf(last: Reached<unknown>): PlanPoint[] {
  const points: PlanPoint[] = [];
  for (let reached: Reached<unknown> | null = last; reached; reached = reached.from) points.push(reached.node.point);
  return points.reverse();
}

/** Runs steps to their end at once. */
export function finish<Result>(steps: Generator<unknown, Result>): Result {
  let step = steps.next();
  while (!step.done) step = steps.next();
  return step.value;
}
