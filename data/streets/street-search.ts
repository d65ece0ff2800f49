import { distance, type PlanPoint, type Polyline } from '../../app/src/core/plan';
import { popCheapest, pushByCost } from '../lib/cost-heap';
import { edgeOf, reverseOf, STREET_KINDS, type StreetPosition, type Streets } from './graph';
import type { Traveller } from './travellers';

/**
 * A position where a route may start or end. `costS` is added to the route's time, usually for the way from the
 * requested point to the street.
 */
export type RouteEndpoint = StreetPosition & { costS: number };

/** `points` are the start, the nodes between the arcs, and the end. */
export type StreetRoute = {
  points: Polyline;
  arcs: number[];
  seconds: number;
  start: RouteEndpoint;
  end: RouteEndpoint;
};

const FIRST_SEARCH_M = 100;
const MAX_EXTRA_DISTANCE_M = 25;
const OFF_STREET_S_PER_M = 2;
const U_TURN_RAD = 2.2; // sharper turns count as U-turns
const U_TURN_FACTOR = 8;
const NO_ARC = -1; // before the first arc of a route

/** Returns the angle from one heading to another. Right turns are positive, because +z lies to the right of +x. */
export function turnBetween(from: number, to: number): number {
  const turn = to - from;
  return turn > Math.PI ? turn - 2 * Math.PI : turn < -Math.PI ? turn + 2 * Math.PI : turn;
}

/**
 * Creates a search for the fastest routes of one kind of traveller. It goes from arc to arc instead of node to node, so
 * that turns can cost time.
 */
export function createStreetSearch(streets: Streets, { mode, kmh, turnS }: Traveller) {
  const { startNodes, kinds, allowedModes, lengths, headings, arcOffsets, arcs, coordinates } = streets;
  const secondsPerM = STREET_KINDS.map((kind) => 3.6 / (kmh[kind] ?? 0));
  const minSecondsPerM = Math.min(...secondsPerM);
  const endNodeOf = (arc: number) => startNodes[reverseOf(arc)];
  const secondsOf = (arc: number) => lengths[edgeOf(arc)] * secondsPerM[kinds[edgeOf(arc)]];
  function turnCostOf(turn: number, isJunction: boolean): number {
    if (turn > U_TURN_RAD) return turnS * U_TURN_FACTOR;
    return isJunction ? turnS * (turn / (Math.PI / 2)) ** 2 : 0;
  }
  const isUsable = (arc: number) => (allowedModes[arc] & mode) !== 0 && secondsPerM[kinds[edgeOf(arc)]] < Infinity;

  /**
   * Returns the positions where a route from or to a point may start or end: the nearest, and all that are at most 25 m
   * farther away.
   */
  function findRouteEndpoints(point: PlanPoint, reachM: number): RouteEndpoint[] {
    const findWithin = (metres: number) => streets.findPositionsNear(point, metres, isUsable);
    const nearby = findWithin(Math.min(reachM, FIRST_SEARCH_M));
    const found = nearby.length ? nearby : findWithin(reachM);
    return found
      .filter(({ awayM }) => awayM < found[0].awayM + MAX_EXTRA_DISTANCE_M)
      .map((position) => ({ ...position, costS: position.awayM * OFF_STREET_S_PER_M }));
  }

  /**
   * Returns the fastest route to each goal, or null if it takes longer than `limitS`. Each goal is a list of possible
   * ends.
   */
  function findRoutes(
    origins: readonly RouteEndpoint[],
    goals: readonly (readonly RouteEndpoint[])[],
    limitS = Infinity,
  ) {
    const costs = new Float64Array(startNodes.length).fill(Infinity); // in seconds, up to the end of each arc
    const previousArcs = new Int32Array(startNodes.length).fill(NO_ARC);
    const queue = [] as { arc: number; cost: number }[];
    const best = goals.map(() => ({ cost: Infinity, end: null as RouteEndpoint | null, previousArc: NO_ARC }));
    let highestGoalCostS = Infinity; // cost of the goal that takes longest, Infinity until all are reached
    const goalsByArc = new Map<number, { goal: number; end: RouteEndpoint }[]>();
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
     * Continues a route along an arc. On its first arc, the route can start part of the way along, at `routeStartShare`
     * of the arc's length. `startCost` applies to the beginning of the arc. On the first arc, it is the cost at the
     * route's start minus the time from the arc's beginning to there, so it can be negative.
     */
    function followArc(arc: number, startCost: number, previousArc: number, routeStartShare = 0): void {
      for (const { goal, end } of goalsByArc.get(arc) ?? []) {
        const isAhead = end.share >= routeStartShare;
        if (isAhead) recordRouteToGoal(goal, end, startCost + secondsOf(arc) * end.share + end.costS, previousArc);
      }
      const cost = startCost + secondsOf(arc);
      if (cost >= costs[arc]) return;
      costs[arc] = cost;
      previousArcs[arc] = previousArc;
      pushByCost(queue, { arc, cost: cost + estimateRemainingS(endNodeOf(arc)) });
    }

    function recordRouteToGoal(goalIndex: number, end: RouteEndpoint, cost: number, previousArc: number): void {
      if (cost >= best[goalIndex].cost) return;
      best[goalIndex] = { cost, end, previousArc };
      highestGoalCostS = Math.max(...best.map((other) => other.cost));
    }

    for (const { arc, share, costS } of origins) followArc(arc, costS - secondsOf(arc) * share, NO_ARC, share);
    while (queue.length && queue[0].cost < Math.min(limitS, highestGoalCostS)) {
      const { arc } = popCheapest(queue);
      const node = endNodeOf(arc);
      const isJunction = arcOffsets[node + 1] - arcOffsets[node] > 2;
      for (let index = arcOffsets[node]; index < arcOffsets[node + 1]; index++) {
        const next = arcs[index];
        if (!isUsable(next)) continue;
        const turn = Math.abs(turnBetween(headings[arc], headings[next]));
        followArc(next, costs[arc] + turnCostOf(turn, isJunction), arc);
      }
    }

    return best.map(({ cost, end, previousArc: lastArc }): StreetRoute | null => {
      if (!end || cost > limitS) return null;
      const routeArcs = [end.arc];
      for (let arc = lastArc; arc !== NO_ARC; arc = previousArcs[arc]) routeArcs.push(arc);
      routeArcs.reverse();
      const start = origins.find(({ arc }) => arc === routeArcs[0]) as RouteEndpoint;
      const points = [start.point, ...routeArcs.slice(1).map((arc) => streets.pointOf(startNodes[arc])), end.point];
      return { points, arcs: routeArcs, seconds: cost - start.costS - end.costS, start, end };
    });
  }

  return { findRouteEndpoints, findRoutes };
}

export type StreetSearch = ReturnType<typeof createStreetSearch>;
