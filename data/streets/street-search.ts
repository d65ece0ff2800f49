import { distance, type PlanPoint, type Polyline } from '../../app/src/core/plan';
import { popCheapest, pushByCost } from '../lib/cost-heap';
import { type Foothold, STREET_KINDS, type Streets } from './graph';
import type { Traveller } from './travellers';

/**
 * A position where a route may start or end. `extraS` is its cost in seconds for being away from the requested point.
 */
export type WayEnd = Foothold & { extraS: number };

/** `points` are the start, the nodes between the arcs, and the end. */
export type StreetWay = { points: Polyline; arcs: number[]; seconds: number; start: WayEnd; end: WayEnd };

const NEARLY_AS_NEAR_M = 25;
const OFF_STREET_S_PER_M = 2;
const SHARP_RAD = 2.2; // sharper turns count as U-turns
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
  const { starts, kinds, uses, lengths, headings, first, arcs, places } = streets;
  const paces = STREET_KINDS.map((kind) => 3.6 / (kmh[kind] ?? 0));
  const bestPace = Math.min(...paces);
  const secondsOf = (arc: number) => lengths[arc >> 1] * paces[kinds[arc >> 1]];
  const isUsable = (arc: number) => (uses[arc] & use) !== 0 && paces[kinds[arc >> 1]] < Infinity;

  /**
   * Returns the positions where a route from or to a point may start or end: the nearest, and all that are at most 25 m
   * farther away.
   */
  function endsNear(point: PlanPoint, reachM: number): WayEnd[] {
    const within = (metres: number) => streets.footholdsNear(point, metres, isUsable);
    const close = within(Math.min(reachM, 4 * NEARLY_AS_NEAR_M));
    const found = close.length ? close : within(reachM);
    return found
      .filter(({ awayM }) => awayM < found[0].awayM + NEARLY_AS_NEAR_M)
      .map((foothold) => ({ ...foothold, extraS: foothold.awayM * OFF_STREET_S_PER_M }));
  }

  /**
   * Returns the fastest route to each goal, or null if it takes longer than `limitS`. Each goal is a list of possible
   * ends.
   */
  function waysTo(origins: readonly WayEnd[], goals: readonly (readonly WayEnd[])[], limitS = Infinity) {
    const costs = new Float64Array(starts.length).fill(Infinity); // in seconds, up to the end of each arc
    const before = new Int32Array(starts.length).fill(-1);
    const queue = [] as { arc: number; cost: number }[];
    const best = goals.map(() => ({ cost: Infinity, end: null as WayEnd | null, before: -1 }));
    let worstS = Infinity;
    const goalsOn = new Map<number, { goal: number; end: WayEnd }[]>();
    goals.forEach((ends, goal) => {
      for (const end of ends) goalsOn.set(end.arc, [...(goalsOn.get(end.arc) ?? []), { goal, end }]);
    });
    // With a single goal, the straight distance to it guides the search (A*).
    const aim = goals.length === 1 ? goals[0][0] : undefined;
    const aimM = aim ? Math.max(...goals[0].map(({ point }) => distance(point, aim.point))) : 0;
    const leftFrom = (node: number) =>
      aim
        ? Math.max(Math.hypot(places[2 * node] - aim.point[0], places[2 * node + 1] - aim.point[1]) - aimM, 0) *
          bestPace
        : 0;

    /**
     * Updates the cost of an arc and of the goals on it. `atStart` is the cost at the arc's start, even if the route
     * joins the arc later, at `share`.
     */
    function enter(arc: number, atStart: number, from: number, share = 0): void {
      for (const { goal, end } of goalsOn.get(arc) ?? []) {
        const cost = atStart + secondsOf(arc) * end.share + end.extraS;
        if (end.share < share || cost >= best[goal].cost) continue;
        best[goal] = { cost, end, before: from };
        worstS = Math.max(...best.map((other) => other.cost));
      }
      const cost = atStart + secondsOf(arc);
      if (cost >= costs[arc]) return;
      costs[arc] = cost;
      before[arc] = from;
      pushByCost(queue, { arc, cost: cost + leftFrom(starts[arc ^ 1]) });
    }

    for (const { arc, share, extraS } of origins) enter(arc, extraS - secondsOf(arc) * share, -1, share);
    while (queue.length && queue[0].cost < Math.min(limitS, worstS)) {
      const { arc } = popCheapest(queue);
      const node = starts[arc ^ 1];
      const isJunction = first[node + 1] - first[node] > 2;
      for (let at = first[node]; at < first[node + 1]; at++) {
        const next = arcs[at];
        if (!isUsable(next)) continue;
        const turn = Math.abs(turnBetween(headings[arc], headings[next]));
        const lostS = turn > SHARP_RAD ? turnS * U_TURN_FACTOR : isJunction ? turnS * (turn / (Math.PI / 2)) ** 2 : 0;
        enter(next, costs[arc] + lostS, arc);
      }
    }

    return best.map(({ cost, end, before: last }): StreetWay | null => {
      if (!end || cost > limitS) return null;
      const taken = [end.arc];
      for (let arc = last; arc >= 0; arc = before[arc]) taken.push(arc);
      taken.reverse();
      const start = origins.find(({ arc }) => arc === taken[0]) as WayEnd;
      const points = [start.point, ...taken.slice(1).map((arc) => streets.pointOf(starts[arc])), end.point];
      return { points, arcs: taken, seconds: cost - start.extraS - end.extraS, start, end };
    });
  }

  return { endsNear, waysTo };
}

export type StreetSearch = ReturnType<typeof createStreetSearch>;
