import { distance, lerpPlanPoint, type PlanPoint, type Polyline } from '../../../core/plan';
import { type SlicedBuild, withoutPauses } from '../../../scene/blocks/geometry/sliced-build';
import { heightOnRamp, measureFromBridgesInSlices, rampLength, roadPointKey } from '../../../scene/blocks/roads/ramps';
import { isInTunnel } from '../../../scene/blocks/roads/surface-sampler';
import { DEFAULT_ROAD_WIDTH_M, type RoadSegment } from '../../../scene/blocks/roads/surfaces';
import { facts } from '../facts';
import { roundPolylineCorners, SAME_POINT_M } from './round-corners';
import { createProximity } from './spatial-index';

/**
 * The centre line of a street from end to end. `y` is its height above the terrain. On a street with ramps the height
 * varies: there `baseElevations` has the height above the terrain for each point, and replaces `y`.
 */
export type RoadPath = { points: Polyline; width: number; y: number; baseElevations?: number[] };
/** A disc as wide as its road, which rounds off an end or fills a junction. */
export type RoadCap = { point: PlanPoint; width: number; y: number };
export type RoadNetwork = { paths: RoadPath[]; caps: RoadCap[] };

export const ROAD_STEP_M = 8;
const LEVEL_M = facts.roads;
const RAMP_M = rampLength(LEVEL_M);
const ITEMS_PER_SLICE = 256;

type Node = { point: PlanPoint; key: number; edges: Edge[] };
/** A road segment between two nodes. `continuations[i]` is the edge that continues the street beyond `ends[i]`. */
type Edge = { ends: [Node, Node]; continuations: [Edge?, Edge?]; used: boolean };
/** All roads of one width and height. Only such roads are joined. */
type Graph = { width: number; y: number; nodes: Map<number, Node>; edges: Edge[] };

export const isElevated = ({ y }: { y: number }): boolean => y >= 1;

/**
 * Joins mapped road segments into long streets with rounded corners. They run straight through junctions and rise to
 * flyovers.
 */
export const stitchRoadNetwork = withoutPauses(stitchRoadsInSlices);

export function* stitchRoadsInSlices(pieces: readonly RoadSegment[]): SlicedBuild<RoadNetwork> {
  const roads = pieces.filter((road) => !isInTunnel(road) && road.points.length > 1);
  const flyoverEnds = roads.flatMap(({ bridge, points }) => (bridge ? [points[0], points.at(-1)!] : []));
  const flyoverKeys = new Set(flyoverEnds.map(roadPointKey));
  const segmentEndCounts = new Map<number, number>();
  const graphs = new Map<string, Graph>();
  for (const [index, road] of roads.entries()) {
    addRoad(graphs, segmentEndCounts, road);
    if (index % ITEMS_PER_SLICE === 0) yield;
  }

  const paths: RoadPath[] = [];
  const caps: RoadCap[] = [];
  for (const { width, y, nodes, edges } of graphs.values()) {
    const fixedPoints = new Set<PlanPoint>();
    for (const node of nodes.values()) {
      linkStraightestEdges(node);
      const { point, key } = node;
      if (node.edges.length !== 2) caps.push({ point, width, y });
      if (node.edges.length !== 2 || segmentEndCounts.get(key)! > 2 || flyoverKeys.has(key)) fixedPoints.add(point);
    }
    yield;
    for (const chain of walkStreets(edges)) {
      if (paths.push({ points: roundPolylineCorners(chain, width, fixedPoints), width, y }) % ITEMS_PER_SLICE === 0)
        yield;
    }
  }

  const ground = paths.filter((path) => !isElevated(path));
  const distanceToFlyover = yield* createDistanceToFlyoverInSlices(ground, flyoverEnds);
  for (const [index, path] of ground.entries()) {
    raiseRamps(path, distanceToFlyover);
    if (index % ITEMS_PER_SLICE === 0) yield;
  }
  for (const cap of caps) if (!isElevated(cap)) cap.y = rampHeight(distanceToFlyover(cap.point));
  return { paths, caps };
}

function addRoad(graphs: Map<string, Graph>, segmentEndCounts: Map<number, number>, road: RoadSegment): void {
  const { points, width = DEFAULT_ROAD_WIDTH_M } = road;
  const y = road.bridge ? LEVEL_M.bridgeHeight : LEVEL_M.pavementHeight;
  const graph: Graph = graphs.get(`${width}|${y}`) ?? { width, y, nodes: new Map(), edges: [] };
  graphs.set(`${width}|${y}`, graph);
  const nodeAt = (point: PlanPoint): Node => {
    const key = roadPointKey(point);
    const node = graph.nodes.get(key) ?? { point, key, edges: [] };
    graph.nodes.set(key, node);
    return node;
  };
  points.forEach((point, i) => {
    const key = roadPointKey(point);
    const isEndOfRoad = i === 0 || i === points.length - 1;
    const segmentsAtPoint = isEndOfRoad ? 1 : 2;
    segmentEndCounts.set(key, (segmentEndCounts.get(key) ?? 0) + segmentsAtPoint);
    if (i === 0 || distance(points[i - 1], point) < SAME_POINT_M) return;
    const edge: Edge = { ends: [nodeAt(points[i - 1]), nodeAt(point)], continuations: [], used: false };
    if (edge.ends[0] === edge.ends[1]) return;
    graph.edges.push(edge);
    for (const node of edge.ends) node.edges.push(edge);
  });
}

const endIndexAt = (edge: Edge, node: Node) => (edge.ends[0] === node ? 0 : 1);
const otherEnd = (edge: Edge, node: Node) => edge.ends[1 - endIndexAt(edge, node)];

/**
 * Links the edges of a node that continue each other as one street, the straightest pair first. At a junction no street
 * turns by more than a right angle.
 */
function linkStraightestEdges(node: Node): void {
  const isJunction = node.edges.length > 2;
  let unpaired = node.edges.map((edge): EdgeFromNode => {
    const far = otherEnd(edge, node).point;
    const length = distance(node.point, far);
    return { edge, x: (far[0] - node.point[0]) / length, z: (far[1] - node.point[1]) / length };
  });
  while (unpaired.length > 1) {
    const pair = findStraightestPair(unpaired);
    if (!pair) return;
    const turnsSharply = pair.angleCos > 0;
    if (isJunction && turnsSharply) return;
    const [one, other] = [pair.one.edge, pair.other.edge];
    one.continuations[endIndexAt(one, node)] = other;
    other.continuations[endIndexAt(other, node)] = one;
    unpaired = unpaired.filter(({ edge }) => edge !== one && edge !== other);
  }
}

/** An edge of a node, and its unit direction away from the node. */
type EdgeFromNode = { edge: Edge; x: number; z: number };

/**
 * Returns the two edges that continue each other most nearly in a straight line. `angleCos` is the cosine of the angle
 * between them, −1 for a straight line. Returns undefined if all edges have the same direction.
 */
function findStraightestPair(edges: readonly EdgeFromNode[]) {
  let straightest: { one: EdgeFromNode; other: EdgeFromNode; angleCos: number } | undefined;
  for (const [i, one] of edges.entries()) {
    for (const other of edges.slice(i + 1)) {
      const angleCos = one.x * other.x + one.z * other.z;
      if (angleCos < (straightest?.angleCos ?? 1)) straightest = { one, other, angleCos };
    }
  }
  return straightest;
}

/** Yields the points of each street: first of those that have an end, then of the closed loops. */
function* walkStreets(edges: readonly Edge[]): Generator<PlanPoint[]> {
  function followStreet(first: Edge, start: Node): PlanPoint[] {
    const chain = [start.point];
    let node = start;
    let edge: Edge | undefined = first;
    while (edge && !edge.used) {
      edge.used = true;
      node = otherEnd(edge, node);
      chain.push(node.point);
      edge = edge.continuations[endIndexAt(edge, node)];
    }
    return chain;
  }
  for (const edge of edges) {
    for (const end of [0, 1]) {
      const isEndOfStreet = !edge.continuations[end];
      if (isEndOfStreet && !edge.used) yield followStreet(edge, edge.ends[end]);
    }
  }
  // All edges that are left belong to closed loops.
  for (const edge of edges) {
    if (!edge.used) yield followStreet(edge, edge.ends[0]);
  }
}

/**
 * Returns a function that measures how far the nearest flyover is from a point, in metres along the roads. The result
 * is Infinity if no flyover is near.
 */
function* createDistanceToFlyoverInSlices(
  groundPaths: readonly RoadPath[],
  flyoverEnds: Polyline,
): SlicedBuild<(point: PlanPoint) => number> {
  const { isNear: isNearFlyoverEnd } = createProximity(RAMP_M, flyoverEnds);
  const groundPartsNearFlyovers: RoadSegment[] = [];
  for (const { points } of groundPaths) {
    for (const part of findPartsOfLine(points, ([x, z]) => isNearFlyoverEnd(x, z)))
      groundPartsNearFlyovers.push({ points: part });
    yield;
  }
  return yield* measureFromBridgesInSlices(groundPartsNearFlyovers, flyoverEnds);
}

/** Returns the uninterrupted parts of a line whose points all pass a test. */
function findPartsOfLine(line: Polyline, isIncluded: (point: PlanPoint) => boolean): PlanPoint[][] {
  const parts: PlanPoint[][] = [];
  let isInPart = false;
  for (const point of line) {
    const wasInPart = isInPart;
    isInPart = isIncluded(point);
    if (!isInPart) continue;
    if (!wasInPart) parts.push([]);
    parts.at(-1)!.push(point);
  }
  return parts;
}

const rampHeight = (distanceToFlyover: number) => heightOnRamp(distanceToFlyover, LEVEL_M);

/** Divides a street into short segments and raises those near a flyover. */
function raiseRamps(path: RoadPath, distanceToFlyover: (point: PlanPoint) => number): void {
  const corners = path.points;
  const points = [corners[0]];
  let flyoverDistanceAtStart = distanceToFlyover(corners[0]); // of the current segment
  const heights = [rampHeight(flyoverDistanceAtStart)];
  for (let i = 1; i < corners.length; i++) {
    const length = distance(corners[i - 1], corners[i]);
    const pieces = Math.max(1, Math.ceil(length / ROAD_STEP_M));
    const flyoverDistanceAtEnd = distanceToFlyover(corners[i]);
    for (let piece = 1; piece <= pieces; piece++) {
      const share = piece / pieces;
      points.push(piece === pieces ? corners[i] : lerpPlanPoint(corners[i - 1], corners[i], share));
      const distanceViaStart = flyoverDistanceAtStart + length * share;
      const distanceViaEnd = flyoverDistanceAtEnd + length * (1 - share);
      heights.push(rampHeight(Math.min(distanceViaStart, distanceViaEnd)));
    }
    flyoverDistanceAtStart = flyoverDistanceAtEnd;
  }
  path.points = points;
  if (heights.some((height) => height > path.y)) path.baseElevations = heights;
}
