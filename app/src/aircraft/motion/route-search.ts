import type { PlanPoint } from '../../scene/scene-data';
import { createCostQueue } from './cost-queue';
import type { TaxiEdge, TaxiGraph, TaxiNode } from './taxi-graph';
import type { EdgeTest, RouteStep } from './taxi-ground';

/** A way between the network and a place beside it. Starts lead to their node, targets away from it. */
export type RouteLink = {
  node: TaxiNode;
  cost: number;
  path: PlanPoint[];
  /** Where a start leaves the runway, and its name. */
  exit?: PlanPoint;
  runway?: string;
};

export type FoundRoute<Link extends RouteLink> = { start: Link; nodes: PlanPoint[]; target: RouteLink; cost: number };

export type RouteSearch<Link extends RouteLink> = {
  graph: TaxiGraph;
  starts: readonly Link[];
  targets: readonly RouteLink[];
  isClear: EdgeTest;
  /** The aircraft is pushed: over lead-in lines, and onto the first taxiway only. */
  reverse?: boolean;
  /** The place behind all targets: what lies in its direction is looked at first. */
  towards?: PlanPoint;
};

type Reached<Link> = { node: TaxiNode; cost: number; edge: TaxiEdge | null; from: Reached<Link> | null; start: Link };

const NODE: RouteStep = { phase: 'shared-search-node' };
const EDGE: RouteStep = { phase: 'shared-search-edge' };

/** The cheapest clear way from any start to any target that crosses no runway. */
export function* searchRoute<Link extends RouteLink>({
  graph,
  starts,
  targets,
  isClear,
  reverse = false,
  towards,
}: RouteSearch<Link>): Generator<RouteStep, FoundRoute<Link> | null> {
  const targetAt = new Map<TaxiNode, RouteLink>();
  for (const target of targets) {
    const known = targetAt.get(target.node);
    if (!known || target.cost < known.cost) targetAt.set(target.node, target);
  }
  const settled = new Uint8Array(graph.nodes.length);
  const queue = createCostQueue<Reached<Link>>();
  // No way is shorter than the straight one, so this order finds the same way sooner.
  const ahead = ({ point: [x, z] }: TaxiNode) => (towards ? Math.hypot(towards[0] - x, towards[1] - z) : 0);
  const add = (reached: Reached<Link>) => queue.add(reached.cost + ahead(reached.node), reached);
  for (const start of starts) add({ node: start.node, cost: start.cost, edge: null, from: null, start });

  let best: { last: Reached<Link>; target: RouteLink; cost: number } | null = null;
  for (let reached = queue.take(); reached; reached = queue.take()) {
    yield NODE;
    const { node, cost, edge, start } = reached;
    if (best && cost + ahead(node) >= best.cost) break;
    if (settled[node.index]) continue;
    // Tested only now that this is the cheapest way here: most edges are never asked for.
    if (edge && !isClear(edge, reverse)) continue;
    settled[node.index] = 1;

    const target = targetAt.get(node);
    if (target && (!best || cost + target.cost < best.cost)) best = { last: reached, target, cost: cost + target.cost };
    if (reverse && node.onTaxiway && !target) continue;
    for (const next of node.edges) {
      yield EDGE;
      if (settled[next.to.index] || next.segment.crossesRunway) continue;
      add({ node: next.to, cost: cost + next.segment.length, edge: next, from: reached, start });
    }
  }
  if (!best) return null;

  const nodes: PlanPoint[] = [];
  for (let reached: Reached<Link> | null = best.last; reached; reached = reached.from) nodes.push(reached.node.point);
  return { start: best.last.start, nodes: nodes.reverse(), target: best.target, cost: best.cost };
}

/** Runs steps to their end at once. */
export function finish<Result>(steps: Generator<unknown, Result>): Result {
  let step = steps.next();
  while (!step.done) step = steps.next();
  return step.value;
}
