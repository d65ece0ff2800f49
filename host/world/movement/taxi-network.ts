import { popCheapest, pushByCost } from '../../../data/lib/cost-heap';
import { courseBetween, distanceBetween, type RegionPoint, turnBetween } from '../region';
import type { RunwayEnd } from './airfield';

const SHARPEST_TURN_DEG = 100;
const TURN_COST_M = 1; // a detour of this length costs as much as one degree of turning
const ON_RUNWAY_M = 3;

export type TaxiRoute = { points: readonly RegionPoint[]; cost: number };
type Node = { point: RegionPoint; edges: Edge[]; runway?: string };

/** A straight piece of taxiway in one direction. */
type Edge = { index: number; from: Node; to: Node; course: number; length: number };

/**
 * A search from one start. The search is stored and can be continued, because routes to many stands start at the same
 * runway exit.
 */
type Search = { open: Step[]; done: Uint8Array; reached: Step[] };
type Step = { edge: Edge; cost: number; before: Step | undefined };

/**
 * Creates the network of the taxiways, as nodes joined by straight edges. Aircraft neither turn on the spot nor use
 * runways as taxiways, so edges have a direction, and the search goes from edge to edge.
 */
export function createTaxiNetwork(lines: readonly (readonly RegionPoint[])[], runways: readonly RunwayEnd[]) {
  const nodes = new Map<string, Node>();
  const segments: (readonly [RegionPoint, RegionPoint])[] = [];
  let edgeCount = 0; // each piece of taxiway has two edges, one for each direction

  function nodeAt(point: RegionPoint): Node {
    const key = keyOf(point);
    let place = nodes.get(key);
    if (!place) {
      const on = runways.find((runway) => {
        const { along, across } = runwayPositionOf(runway, point);
        return across < ON_RUNWAY_M && along > -80 && along < runway.length + 80;
      });
      nodes.set(key, (place = { point, edges: [], ...(on && { runway: on.runway }) }));
    }
    return place;
  }

  function connect(from: Node, to: Node): void {
    const course = courseBetween(from.point, to.point);
    from.edges.push({ index: edgeCount++, from, to, course, length: distanceBetween(from.point, to.point) });
  }

  for (const line of lines) {
    for (let index = 1; index < line.length; index++) {
      const from = nodeAt(line[index - 1]);
      const to = nodeAt(line[index]);
      if (from === to || (from.runway && to.runway) || from.edges.some((edge) => edge.to === to)) continue;
      segments.push([from.point, to.point]);
      connect(from, to);
      connect(to, from);
    }
  }

  /** Returns the points where taxiways meet a runway, with their distances from its start. */
  function findJunctions(end: RunwayEnd): { point: RegionPoint; along: number }[] {
    return [...nodes.values()]
      .filter(({ runway, edges }) => runway === end.runway && edges.length)
      .map(({ point }) => ({ point, along: runwayPositionOf(end, point).along }));
  }

  const searches = new Map<string, Search>();

  function searchFrom(start: RegionPoint, course: number): Search | undefined {
    const first = nodes.get(keyOf(start));
    if (!first) return undefined;
    const key = `${keyOf(start)} ${course}`;
    let search = searches.get(key);
    if (!search) {
      searches.set(key, (search = { open: [], done: new Uint8Array(edgeCount), reached: [] }));
      for (const next of first.edges) addStep(search, next, course, 0);
    }
    return search;
  }

  /**
   * Returns the cheapest route from a point, which the aircraft leaves on the given course. `costToEnd` returns the
   * additional cost of ending at a point on a course, or infinity if the route cannot end there.
   */
  function findRoute(
    start: RegionPoint,
    course: number,
    costToEnd: (point: RegionPoint, course: number) => number,
  ): TaxiRoute | undefined {
    const search = searchFrom(start, course);
    if (!search) return undefined;
    let best: { step: Step; cost: number } | undefined;
    for (let index = 0; ; index++) {
      const step = search.reached[index] ?? nextStep(search);
      if (!step || (best && step.cost >= best.cost)) break;
      const cost = step.cost + costToEnd(step.edge.to.point, step.edge.course);
      if (cost < (best?.cost ?? Number.POSITIVE_INFINITY)) best = { step, cost };
    }
    if (!best) return undefined;
    const points: RegionPoint[] = [];
    for (let step: Step | undefined = best.step; step; step = step.before) {
      points.push(step.edge.to.point);
      if (!step.before) points.push(step.edge.from.point);
    }
    return { points: points.reverse(), cost: best.cost };
  }

  return { junctions: findJunctions, route: findRoute, pieces: segments };
}

function addStep({ open, done }: Search, edge: Edge, arrivalCourse: number, cost: number, before?: Step): void {
  const turn = Math.abs(turnBetween(arrivalCourse, edge.course));
  if (turn > SHARPEST_TURN_DEG || done[edge.index]) return;
  pushByCost(open, { edge, cost: cost + edge.length + turn * TURN_COST_M, before });
}

/** Continues the search with the cheapest edge that is left. */
function nextStep(search: Search): Step | undefined {
  while (search.open.length) {
    const step = popCheapest(search.open);
    const { edge, cost } = step;
    if (search.done[edge.index]) continue;
    search.done[edge.index] = 1;
    search.reached.push(step);
    // runways end a route and are never crossed
    if (!edge.to.runway)
      for (const next of edge.to.edges) if (next.to !== edge.from) addStep(search, next, edge.course, cost, step);
    return step;
  }
  return undefined;
}

const keyOf = ([east, north]: RegionPoint): string => `${Math.round(east * 2)},${Math.round(north * 2)}`;

/** Returns a point's distances from the start of a runway and from its centre line, metres. */
export function runwayPositionOf({ from, to, length }: RunwayEnd, [east, north]: RegionPoint) {
  const direction = [(to[0] - from[0]) / distanceBetween(from, to), (to[1] - from[1]) / distanceBetween(from, to)];
  const [eastM, northM] = [east - from[0], north - from[1]];
  return {
    along: ((eastM * direction[0] + northM * direction[1]) * length) / distanceBetween(from, to),
    across: Math.abs(eastM * direction[1] - northM * direction[0]),
  };
}
