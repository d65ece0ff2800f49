import { distance, lerpPlanPoint, type PlanPoint, type Polyline } from '../../../core/plan';
import { type SlicedBuild, withoutPauses } from '../../../scene/blocks/geometry/sliced-build';
import { heightOnRamp, measureFromBridgesInSlices, rampLength, roadPointKey } from '../../../scene/blocks/roads/ramps';
import { isInTunnel } from '../../../scene/blocks/roads/surface-sampler';
import { DEFAULT_ROAD_WIDTH_M, type RoadSegment } from '../../../scene/blocks/roads/surfaces';
import { facts } from '../facts';
import { roundPolylineCorners, SAME_POINT_M } from './round-corners';

/** A street's middle line from end to end. `y` is above the terrain; ramps have a height for each point. */
export type RoadPath = { points: Polyline; width: number; y: number; baseElevations?: number[] };
/** A disc as wide as its road, at an end or a junction. */
export type RoadCap = { point: PlanPoint; width: number; y: number };
export type RoadNetwork = { paths: RoadPath[]; caps: RoadCap[] };

export const ROAD_STEP_M = 8;
const LEVEL_M = facts.roads;
const RAMP_M = rampLength(LEVEL_M);
const ITEMS_PER_STEP = 256;

type Node = { point: PlanPoint; key: number; edges: Edge[] };
/** `next[i]` is the edge in which this one goes on through `ends[i]`. */
type Edge = { ends: [Node, Node]; next: [Edge?, Edge?]; used: boolean };
/** Roads of one width and level: only these are joined. */
type Graph = { width: number; y: number; nodes: Map<number, Node>; edges: Edge[] };

export const isElevated = ({ y }: { y: number }): boolean => y >= 1;

/** Joins mapped pieces into long rounded streets that pass straight through junctions and climb to their flyovers. */
export const stitchRoadNetwork = withoutPauses(stitchRoadsInSlices);

export function* stitchRoadsInSlices(pieces: readonly RoadSegment[]): SlicedBuild<RoadNetwork> {
  const roads = pieces.filter((road) => !isInTunnel(road) && road.points.length > 1);
  const flyoverEnds = roads.flatMap(({ bridge, points }) => (bridge ? [points[0], points.at(-1)!] : []));
  const flyoverKeys = new Set(flyoverEnds.map(roadPointKey));
  const segmentEnds = new Map<number, number>();
  const graphs = new Map<string, Graph>();
  for (const [index, road] of roads.entries()) {
    addRoad(graphs, segmentEnds, road);
    if (index % ITEMS_PER_STEP === 0) yield;
  }

  const paths: RoadPath[] = [];
  const caps: RoadCap[] = [];
  for (const { width, y, nodes, edges } of graphs.values()) {
    const keep = new Set<PlanPoint>();
    for (const node of nodes.values()) {
      pairEdges(node);
      const { point, key } = node;
      if (node.edges.length !== 2) caps.push({ point, width, y });
      if (node.edges.length !== 2 || segmentEnds.get(key)! > 2 || flyoverKeys.has(key)) keep.add(point);
    }
    yield;
    for (const chain of walkChains(edges)) {
      if (paths.push({ points: roundPolylineCorners(chain, width, keep), width, y }) % ITEMS_PER_STEP === 0) yield;
    }
  }

  const ground = paths.filter((path) => !isElevated(path));
  const fromFlyover = yield* measureRampsInSlices(ground, flyoverEnds);
  for (const [index, path] of ground.entries()) {
    layOnRamps(path, fromFlyover);
    if (index % ITEMS_PER_STEP === 0) yield;
  }
  for (const cap of caps) if (!isElevated(cap)) cap.y = rampHeight(fromFlyover(cap.point));
  return { paths, caps };
}

function addRoad(graphs: Map<string, Graph>, segmentEnds: Map<number, number>, road: RoadSegment): void {
  const { points, width = DEFAULT_ROAD_WIDTH_M } = road;
  const y = road.bridge ? LEVEL_M.bridge : LEVEL_M.pavement;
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
    segmentEnds.set(key, (segmentEnds.get(key) ?? 0) + (i === 0 || i === points.length - 1 ? 1 : 2));
    if (i === 0 || distance(points[i - 1], point) < SAME_POINT_M) return;
    const edge: Edge = { ends: [nodeAt(points[i - 1]), nodeAt(point)], next: [], used: false };
    if (edge.ends[0] === edge.ends[1]) return;
    graph.edges.push(edge);
    for (const node of edge.ends) node.edges.push(edge);
  });
}

const endAt = (edge: Edge, node: Node) => (edge.ends[0] === node ? 0 : 1);

/** The straightest pairs pass through a node; at a junction none that turns by more than a right angle. */
function pairEdges(node: Node): void {
  const free = node.edges.map((edge) => {
    const far = edge.ends[1 - endAt(edge, node)].point;
    const length = distance(node.point, far);
    return { edge, x: (far[0] - node.point[0]) / length, z: (far[1] - node.point[1]) / length };
  });
  while (free.length > 1) {
    let best = { cos: 1, first: -1, second: -1 };
    for (let first = 0; first < free.length; first++) {
      for (let second = first + 1; second < free.length; second++) {
        const cos = free[first].x * free[second].x + free[first].z * free[second].z;
        if (cos < best.cos) best = { cos, first, second };
      }
    }
    if (best.first < 0 || (node.edges.length > 2 && best.cos > 0)) return;
    const [{ edge: other }] = free.splice(best.second, 1);
    const [{ edge: one }] = free.splice(best.first, 1);
    one.next[endAt(one, node)] = other;
    other.next[endAt(other, node)] = one;
  }
}

/** First the streets that have an end, then the closed loops. */
function* walkChains(edges: readonly Edge[]): Generator<PlanPoint[]> {
  function walk(first: Edge, start: Node): PlanPoint[] {
    const chain = [start.point];
    let node = start;
    for (let edge: Edge | undefined = first; edge && !edge.used; edge = edge.next[endAt(edge, node)]) {
      edge.used = true;
      node = edge.ends[1 - endAt(edge, node)];
      chain.push(node.point);
    }
    return chain;
  }
  for (const edge of edges) {
    for (const end of [0, 1]) if (!edge.used && !edge.next[end]) yield walk(edge, edge.ends[end]);
  }
  for (const edge of edges) if (!edge.used) yield walk(edge, edge.ends[0]);
}

/** Tells the metres of street from a path's point to the next flyover. Only streets near one are searched. */
function* measureRampsInSlices(
  ground: readonly RoadPath[],
  flyoverEnds: Polyline,
): SlicedBuild<(point: PlanPoint) => number> {
  const cellOf = (x: number, z: number) => Math.floor(x / RAMP_M) * 4096 + Math.floor(z / RAMP_M);
  const near = new Set<number>();
  for (const [x, z] of flyoverEnds) {
    for (const dx of [-1, 0, 1]) for (const dz of [-1, 0, 1]) near.add(cellOf(x, z) + dx * 4096 + dz);
  }
  const isNear = (point: PlanPoint) => near.has(cellOf(point[0], point[1]));
  const searched = flyoverEnds.map((end) => ({ points: [end], bridge: true }));
  for (const { points } of ground) {
    let run: PlanPoint[] | undefined;
    for (const point of points) {
      if (!isNear(point)) run = undefined;
      else if (run) run.push(point);
      else searched.push({ points: (run = [point]), bridge: false });
    }
    yield;
  }
  const measure = yield* measureFromBridgesInSlices(searched as RoadSegment[]);
  return (point) => (isNear(point) ? measure(point) : Infinity);
}

const rampHeight = (fromFlyover: number) => heightOnRamp(fromFlyover, LEVEL_M);

/** Cuts a street into short pieces, which rise where a flyover is near. */
function layOnRamps(path: RoadPath, fromFlyover: (point: PlanPoint) => number): void {
  const corners = path.points;
  const points = [corners[0]];
  let behind = fromFlyover(corners[0]);
  const heights = [rampHeight(behind)];
  for (let i = 1; i < corners.length; i++) {
    const length = distance(corners[i - 1], corners[i]);
    const pieces = Math.max(1, Math.ceil(length / ROAD_STEP_M));
    const ahead = fromFlyover(corners[i]);
    for (let piece = 1; piece <= pieces; piece++) {
      const share = piece / pieces;
      points.push(piece === pieces ? corners[i] : lerpPlanPoint(corners[i - 1], corners[i], share));
      heights.push(rampHeight(Math.min(behind + length * share, ahead + length * (1 - share))));
    }
    behind = ahead;
  }
  path.points = points;
  if (heights.some((height) => height > path.y)) path.baseElevations = heights;
}
