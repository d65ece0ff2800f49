import { popCheapest, pushByCost } from '../../../data/lib/cost-heap';
import { courseBetween, distanceBetween, type RegionPoint, turnBetween } from '../region';
import type { RunwayEnd } from './airfield';

const SHARPEST_TURN_DEG = 100;
// one degree of turning costs as much as a detour of this length, so routes with few turns are preferred
const TURN_COST_M = 1;
const ON_RUNWAY_M = 3;

export type TaxiRoute = { points: readonly RegionPoint[]; cost: number };
type Node = { point: RegionPoint; edges: Edge[]; runway?: string };

/** A straight piece of a taxiway that is used in one direction. */
type Edge = { index: number; from: Node; to: Node; course: number; length: number };

/**
 * A search for routes from one starting point. It is stored and continued later, because routes to many stands begin at
 * the same runway exit.
 */
type Search = { open: Step[]; done: Uint8Array; reached: Step[] };
type Step = { edge: Edge; cost: number; before: Step | undefined };

/**
 * Creates the network of taxiways: nodes, and straight edges between them. The search goes from edge to edge, so that
 * it knows the aircraft's direction. Aircraft cannot turn round on the spot, and runways are not used for taxiing.
 */
export function createTaxiNetwork(lines: readonly (readonly RegionPoint[])[], runways: readonly RunwayEnd[]) {
  const nodes = new Map<string, Node>();
  const segments: (readonly [RegionPoint, RegionPoint])[] = [];
  let edgeCount = 0; // every piece of a taxiway counts twice, once for each direction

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

  /** Returns the points where taxiways meet a runway. `along` is their distance from its start, metres. */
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
   * Returns the cheapest route from a point. The aircraft starts in the direction `course`. `costToEnd` returns the
   * additional cost if the route ends at a point in a direction. It is infinite if the route cannot end there.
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

  return { findJunctions, findRoute, segments };
}

function addStep({ open, done }: Search, edge: Edge, arrivalCourse: number, cost: number, before?: Step): void {
  const turn = Math.abs(turnBetween(arrivalCourse, edge.course));
  if (turn > SHARPEST_TURN_DEG || done[edge.index]) return;
  pushByCost(open, { edge, cost: cost + edge.length + turn * TURN_COST_M, before });
}

/** Continues a search by one step: takes the cheapest edge that has not been visited yet. */
function nextStep(search: Search): Step | undefined {
  while (search.open.length) {
    const step = popCheapest(search.open);
    const { edge, cost } = step;
    if (search.done[edge.index]) continue;
    search.done[edge.index] = 1;
    search.reached.push(step);
    // do not search beyond a runway, because routes may end at runways but never cross them
    if (!edge.to.runway)
      for (const next of edge.to.edges) if (next.to !== edge.from) addStep(search, next, edge.course, cost, step);
    return step;
  }
  return undefined;
}

const keyOf = ([east, north]: RegionPoint): string => `${Math.round(east * 2)},${Math.round(north * 2)}`;

/**
 * Returns where a point lies relative to a runway: its distances from the runway's start and from its centre line,
 * metres.
 */
export function runwayPositionOf({ start, farEnd, length }: RunwayEnd, [east, north]: RegionPoint) {
  const direction = [
    (farEnd[0] - start[0]) / distanceBetween(start, farEnd),
    (farEnd[1] - start[1]) / distanceBetween(start, farEnd),
  ];
  const [eastM, northM] = [east - start[0], north - start[1]];
  return {
    along: ((eastM * direction[0] + northM * direction[1]) * length) / distanceBetween(start, farEnd),
    across: Math.abs(eastM * direction[1] - northM * direction[0]),
  };
}
