import { popCheapest, pushByCost } from '../../../data/lib/cost-heap';
import { memoize } from '../../../data/lib/once';
import { courseBetween, distanceBetween, offsetPoint, type RegionPoint, turnBetween } from '../region';
import type { RunwayEnd } from './airfield';

const SHARPEST_TURN_DEG = 100;
// one degree of turning costs as much as a detour of this length, so routes with few turns are preferred
const TURN_COST_M = 1;
const ON_RUNWAY_M = 3; // maximum distance of a point on a runway from its centre line
const BEYOND_RUNWAY_M = 80; // taxiways can join a runway up to this far before its start or after its end

/** `cost` is the length of the route in metres, plus penalties for its turns and for where it ends. */
export type TaxiRoute = { points: readonly RegionPoint[]; cost: number };
/** A point where pieces of taxiways meet. `runway` is set if it lies on a runway. */
type Node = { point: RegionPoint; edges: Edge[]; runway?: string | undefined };

/** A straight piece of a taxiway that is used in one direction. */
type Edge = { index: number; from: Node; to: Node; course: number; length: number };

/**
 * A search for routes from one starting point. It is stored and continued later, because routes to many stands begin at
 * the same runway exit.
 */
type Search = {
  /** The steps taken so far, sorted by cost. Each edge has at most one: the cheapest step that leads to it. */
  steps: Step[];
  /** Contains 1 at the index of each edge to which a step has been taken, otherwise 0. */
  reachedEdges: Uint8Array;
  /** Steps that can be taken next. */
  possibleSteps: Step[];
};
/**
 * One edge of a route, linked to the step before it. `cost` is that of the route from its start to the end of the edge.
 */
type Step = { edge: Edge; cost: number; previous: Step | undefined };

/**
 * Creates the network of taxiways: nodes, and straight edges between them. The search goes from edge to edge, so that
 * it knows the aircraft's direction. Aircraft cannot turn round on the spot, and runways are not used for taxiing.
 */
export function createTaxiNetwork(lines: readonly (readonly RegionPoint[])[], runwayEnds: readonly RunwayEnd[]) {
  const nodes = new Map<string, Node>();
  const segments: (readonly [RegionPoint, RegionPoint])[] = [];
  let edgeCount = 0; // every segment has two edges, one for each direction

  for (const line of lines) {
    for (let index = 1; index < line.length; index++) {
      const from = findOrAddNode(line[index - 1]);
      const to = findOrAddNode(line[index]);
      const isPartOfRunway = from.runway !== undefined && to.runway !== undefined;
      const isKnown = from.edges.some((edge) => edge.to === to);
      if (from === to || isPartOfRunway || isKnown) continue;
      segments.push([from.point, to.point]);
      addEdge(from, to);
      addEdge(to, from);
    }
  }

  function findOrAddNode(point: RegionPoint): Node {
    const key = gridCellKeyOf(point);
    const known = nodes.get(key);
    if (known) return known;
    const runwayEnd = runwayEnds.find((end) => isOnRunway(point, end));
    const node: Node = { point, edges: [], runway: runwayEnd?.runway };
    nodes.set(key, node);
    return node;
  }

  function addEdge(from: Node, to: Node): void {
    const course = courseBetween(from.point, to.point);
    from.edges.push({ index: edgeCount, from, to, course, length: distanceBetween(from.point, to.point) });
    edgeCount++;
  }

  /** Returns the points where taxiways meet a runway. `along` is their distance from its start, metres. */
  function findJunctions(runwayEnd: RunwayEnd): { point: RegionPoint; along: number }[] {
    return [...nodes.values()]
      .filter(({ runway, edges }) => runway === runwayEnd.runway && edges.length > 0)
      .map(({ point }) => ({ point, along: runwayPositionOf(runwayEnd, point).along }));
  }

  const searchFrom = memoize(
    ({ start, course }: { start: RegionPoint; course: number }): Search => {
      const search: Search = { steps: [], reachedEdges: new Uint8Array(edgeCount), possibleSteps: [] };
      for (const edge of nodes.get(gridCellKeyOf(start))?.edges ?? []) addPossibleStep(search, edge, course, undefined);
      return search;
    },
    ({ start, course }) => `${gridCellKeyOf(start)} ${course}`,
  );

  /**
   * Returns the cheapest route from a point. The aircraft starts in the direction `course`. `costToEnd` returns the
   * additional cost if the route ends at a point in a direction. It is infinite if the route cannot end there.
   */
  function findRoute(
    start: RegionPoint,
    course: number,
    costToEnd: (point: RegionPoint, course: number) => number,
  ): TaxiRoute | undefined {
    let bestStep: Step | undefined;
    let bestCost = Number.POSITIVE_INFINITY;
    for (const step of stepsByCost(searchFrom({ start, course }))) {
      if (step.cost >= bestCost) break; // all further steps cost even more
      const cost = step.cost + costToEnd(step.edge.to.point, step.edge.course);
      if (cost >= bestCost) continue;
      bestStep = step;
      bestCost = cost;
    }
    return bestStep && { points: pointsUpTo(bestStep), cost: bestCost };
  }

  return { findJunctions, findRoute, segments };
}

/** Returns all points of the route that ends with a step. */
function pointsUpTo(lastStep: Step): RegionPoint[] {
  const points = [lastStep.edge.to.point];
  for (let step: Step | undefined = lastStep; step; step = step.previous) points.push(step.edge.from.point);
  return points.reverse();
}

/** Goes through all steps of a search, with the cheapest first. Continues the search after the steps already taken. */
function* stepsByCost(search: Search): Generator<Step, void> {
  yield* search.steps;
  for (let step = takeNextStep(search); step; step = takeNextStep(search)) yield step;
}

/** Takes the cheapest step to an edge that has not been reached yet. Returns undefined if there is none. */
function takeNextStep(search: Search): Step | undefined {
  const { steps, reachedEdges, possibleSteps } = search;
  while (possibleSteps.length > 0) {
    const step = popCheapest(possibleSteps);
    const { edge } = step;
    if (reachedEdges[edge.index]) continue;
    reachedEdges[edge.index] = 1;
    steps.push(step);
    const mustEndHere = edge.to.runway !== undefined; // routes may end at runways, but never cross them
    if (mustEndHere) return step;
    for (const next of edge.to.edges) if (next.to !== edge.from) addPossibleStep(search, next, edge.course, step);
    return step;
  }
  return undefined;
}

/** Adds an edge to those that can be taken next, unless the aircraft would have to turn too sharply. */
function addPossibleStep(
  { possibleSteps, reachedEdges }: Search,
  edge: Edge,
  arrivalCourse: number,
  previous: Step | undefined,
): void {
  const turn = Math.abs(turnBetween(arrivalCourse, edge.course));
  if (turn > SHARPEST_TURN_DEG || reachedEdges[edge.index]) return;
  const costSoFar = previous?.cost ?? 0;
  pushByCost(possibleSteps, { edge, cost: costSoFar + edge.length + turn * TURN_COST_M, previous });
}

const GRID_CELL_M = 0.5;

/** Returns a key for the cell of a grid in which a point lies. Points in the same cell belong to the same node. */
const gridCellKeyOf = ([east, north]: RegionPoint): string =>
  `${Math.round(east / GRID_CELL_M)},${Math.round(north / GRID_CELL_M)}`;

function isOnRunway(point: RegionPoint, runwayEnd: RunwayEnd): boolean {
  const { along, fromCentreLineM } = runwayPositionOf(runwayEnd, point);
  return fromCentreLineM < ON_RUNWAY_M && along > -BEYOND_RUNWAY_M && along < runwayEnd.length + BEYOND_RUNWAY_M;
}

/**
 * Returns where a point lies relative to a runway: its distances from the runway's start and from its centre line,
 * metres.
 */
export function runwayPositionOf({ start, farEnd, length: officialLength }: RunwayEnd, point: RegionPoint) {
  const lengthOnMap = distanceBetween(start, farEnd);
  const directionEast = (farEnd[0] - start[0]) / lengthOnMap;
  const directionNorth = (farEnd[1] - start[1]) / lengthOnMap;
  const east = point[0] - start[0];
  const north = point[1] - start[1];
  const alongOnMap = east * directionEast + north * directionNorth;
  const fromCentreLineOnMap = Math.abs(east * directionNorth - north * directionEast);
  return {
    // the map's distances are wrong by up to 1 %, which matters along the runway, but not across it
    along: (alongOnMap * officialLength) / lengthOnMap,
    fromCentreLineM: fromCentreLineOnMap,
  };
}

/** Returns the point on a runway's centre line that lies `along` metres after its start. */
export function runwayPointAt({ start, farEnd, course, length }: RunwayEnd, along: number): RegionPoint {
  const alongOnMap = (along * distanceBetween(start, farEnd)) / length;
  return offsetPoint(start, course, alongOnMap);
}
