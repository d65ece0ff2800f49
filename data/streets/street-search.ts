import { distance, type PlanPoint, type Polyline } from '../../app/src/core/plan';
import { popCheapest, pushByCost } from '../lib/cost-heap';
import { edgeOf, reverseOf, STREET_KINDS, type StreetPosition, type Streets } from './graph';
import type { Traveller } from './travellers';

/**
 * A position where a route may start or end. `extraS` is its cost in seconds for being away from the requested point.
 */
export type RouteEnd = StreetPosition & { extraS: number };

/** `points` are the start, the nodes between the arcs, and the end. */
export type StreetRoute = { points: Polyline; arcs: number[]; seconds: number; start: RouteEnd; end: RouteEnd };

const MAX_DETOUR_M = 25;
const OFF_STREET_S_PER_M = 2;
const U_TURN_RAD = 2.2; // sharper turns count as U-turns
const U_TURN_FACTOR = 8;

/** Returns the angle from one heading to another. Right turns are positive, because +z lies to the right of +x. */
export function turnBetween(from: number, to: number): number {
  const turn = to - from;
  return turn > Math.PI ? turn - 2 * Math.PI : turn < -Math.PI ? turn + 2 * Math.PI : turn;
}

/**
 * Creates a search for the fastest routes of one kind of traveller. It goes from arc to arc instead of node to node, so
 * that turns can cost time.
 */
export function createStreetSearch(streets: Streets, { use, kmh, turnS }: Traveller) {
  const { startNodes, kinds, uses, lengths, headings, arcOffsets, arcs, coordinates } = streets;
  const secondsPerM = STREET_KINDS.map((kind) => 3.6 / (kmh[kind] ?? 0));
  const minSecondsPerM = Math.min(...secondsPerM);
  const secondsOf = (arc: number) => lengths[edgeOf(arc)] * secondsPerM[kinds[edgeOf(arc)]];
  const isUsable = (arc: number) => (uses[arc] & use) !== 0 && secondsPerM[kinds[edgeOf(arc)]] < Infinity;

  /**
   * Returns the positions where a route from or to a point may start or end: the nearest, and all that are at most 25 m
   * farther away.
   */
  function findRouteEnds(point: PlanPoint, reachM: number): RouteEnd[] {
    const findWithin = (metres: number) => streets.findPositionsNear(point, metres, isUsable);
    const nearby = findWithin(Math.min(reachM, 4 * MAX_DETOUR_M));
    const found = nearby.length ? nearby : findWithin(reachM);
    return found
      .filter(({ awayM }) => awayM < found[0].awayM + MAX_DETOUR_M)
      .map((position) => ({ ...position, extraS: position.awayM * OFF_STREET_S_PER_M }));
  }

  /**
   * Returns the fastest route to each goal, or null if it takes longer than `limitS`. Each goal is a list of possible
   * ends.
   */
  function findRoutes(origins: readonly RouteEnd[], goals: readonly (readonly RouteEnd[])[], limitS = Infinity) {
    const costs = new Float64Array(startNodes.length).fill(Infinity); // in seconds, up to the end of each arc
    const previousArcs = new Int32Array(startNodes.length).fill(-1);
    const queue = [] as { arc: number; cost: number }[];
    const best = goals.map(() => ({ cost: Infinity, end: null as RouteEnd | null, previousArc: -1 }));
    let worstS = Infinity;
    const goalsByArc = new Map<number, { goal: number; end: RouteEnd }[]>();
    goals.forEach((ends, goal) => {
      for (const end of ends) goalsByArc.set(end.arc, [...(goalsByArc.get(end.arc) ?? []), { goal, end }]);
    });
    // With a single goal, the straight distance to it guides the search (A*).
    const target = goals.length === 1 ? goals[0][0] : undefined;
    const targetRadiusM = target ? Math.max(...goals[0].map(({ point }) => distance(point, target.point))) : 0;
    const estimateRemainingS = (node: number) => {
      if (!target) return 0;
      const [x, z] = target.point;
      const remainingM = Math.hypot(coordinates[2 * node] - x, coordinates[2 * node + 1] - z) - targetRadiusM;
      return Math.max(remainingM, 0) * minSecondsPerM;
    };

    /**
     * Updates the cost of an arc and of the goals on it. `startCost` is the cost at the arc's start, even if the route
     * joins the arc later, at `share`.
     */
    function updateArc(arc: number, startCost: number, previousArc: number, share = 0): void {
      for (const { goal, end } of goalsByArc.get(arc) ?? []) {
        const cost = startCost + secondsOf(arc) * end.share + end.extraS;
        if (end.share < share || cost >= best[goal].cost) continue;
        best[goal] = { cost, end, previousArc };
        worstS = Math.max(...best.map((other) => other.cost));
      }
      const cost = startCost + secondsOf(arc);
      if (cost >= costs[arc]) return;
      costs[arc] = cost;
      previousArcs[arc] = previousArc;
      pushByCost(queue, { arc, cost: cost + estimateRemainingS(startNodes[reverseOf(arc)]) });
    }

    for (const { arc, share, extraS } of origins) updateArc(arc, extraS - secondsOf(arc) * share, -1, share);
    while (queue.length && queue[0].cost < Math.min(limitS, worstS)) {
      const { arc } = popCheapest(queue);
      const node = startNodes[reverseOf(arc)];
      const isJunction = arcOffsets[node + 1] - arcOffsets[node] > 2;
      for (let index = arcOffsets[node]; index < arcOffsets[node + 1]; index++) {
        const next = arcs[index];
        if (!isUsable(next)) continue;
        const turn = Math.abs(turnBetween(headings[arc], headings[next]));
        const turnCostS =
          turn > U_TURN_RAD ? turnS * U_TURN_FACTOR : isJunction ? turnS * (turn / (Math.PI / 2)) ** 2 : 0;
        updateArc(next, costs[arc] + turnCostS, arc);
      }
    }

    return best.map(({ cost, end, previousArc: lastArc }): StreetRoute | null => {
      if (!end || cost > limitS) return null;
      const routeArcs = [end.arc];
      for (let arc = lastArc; arc >= 0; arc = previousArcs[arc]) routeArcs.push(arc);
      routeArcs.reverse();
      const start = origins.find(({ arc }) => arc === routeArcs[0]) as RouteEnd;
      const points = [start.point, ...routeArcs.slice(1).map((arc) => streets.pointOf(startNodes[arc])), end.point];
      return { points, arcs: routeArcs, seconds: cost - start.extraS - end.extraS, start, end };
    });
  }

  return { findRouteEnds, findRoutes };
}

export type StreetSearch = ReturnType<typeof createStreetSearch>;
