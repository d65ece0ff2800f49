import {
  distance,
  distancesAlong,
  distanceToSegment,
  lerpPlanPoint,
  type PlanPoint,
  type Polyline,
  shareAtNearestPoint,
} from '../../../core/plan';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import { runwaysOf } from '../runway/runways';
import type { ObservationSample } from '../track/observed-aircraft';
import { createCostQueue } from './cost-queue';
import { filletPolyline } from './path-fillets';
import { createPlanGrid, type PlanGrid } from './plan-grid';
import { yawOfDirection } from './route-stations';

type LineKind = 'taxiway' | 'stand' | 'runway';
type GuideNode = { point: PlanPoint; links: { to: GuideNode; length: number; kind: LineKind }[] };

/** One straight section of a centre line. */
export type GuideSegment = {
  a: PlanPoint;
  b: PlanPoint;
  length: number;
  width: number;
  kind: LineKind;
  snapRadius: number;
  /** Yaw from `a` to `b`. */
  direction: number;
  /**
   * The network nodes on this segment, where other lines can be reached. They are sorted from `a` to `b`, and `along`
   * is the distance from `a`.
   */
  nodes: { node: GuideNode; along: number }[];
};

/**
 * The point of a centre line that is nearest to a reported position. `alongM` is measured from the segment's start, and
 * `distance` from the reported position.
 */
type LinePoint = { segment: GuideSegment; point: PlanPoint; alongM: number; distance: number };

/** `cost`: metres from the aircraft to the line, plus a penalty if the line runs across the aircraft's nose. */
export type LineMatch = LinePoint & { cost: number };

export type GuideRoute = { stations: { point: PlanPoint; distance: number }[]; length: number };

export type RouteAhead = GuideRoute & { forkDistances: number[]; endsAtStand: boolean };

const MIN_LENGTH_M = 0.01;
const USUAL_WIDTH_M = 18;
const JOIN_WITHIN_M = 0.15; // lines are joined where one ends this close to the other
const SNAP = { besideM: 8, maxDistanceM: 35 };
const ACROSS_PENALTY_M = 5; // added to the distance of a line that runs across the aircraft's nose
const PAVEMENT_ERROR_M = 2;
const MAX_CANDIDATES = 4; // number of lines that are tried at either end of a route
const AHEAD_COSINE = 0.85; // 32°; a predicted route ends before a sharper turn, because the aircraft may not take it
const TURN_OFF_COSINE = -0.2; // turns are limited to a little more than a right angle
const SAME_SPOT_M = 1;
const DETOUR = { alwaysM: 250, times: 3 };
const ROUNDING_M = 1e-6;
/**
 * Tolerance for comparing a route's length with the straight distance between its ends. The route may come out slightly
 * shorter, because nodes are not exactly on the lines that they join.
 */
const NODE_ERROR_M = 5;

export type GuideLines = ReturnType<typeof createGuideLines>;

/**
 * Joins the centre lines of an airport's taxiways, stands and runways into a network. The returned functions find the
 * lines near an aircraft, and routes along them.
 */
export function createGuideLines(data: Pick<AirportSceneData, 'taxiways' | 'stands' | 'features'>) {
  const segments: GuideSegment[] = [];
  const nodes = new Map<string, GuideNode>();
  const nodeAt = (point: PlanPoint): GuideNode => {
    const key = `${point[0].toFixed(2)},${point[1].toFixed(2)}`;
    let node = nodes.get(key);
    if (!node) nodes.set(key, (node = { point, links: [] }));
    return node;
  };
  const addLine = (kind: LineKind, points: Polyline, width = USUAL_WIDTH_M) => {
    for (let index = 1; index < points.length; index++) {
      const [a, b] = [points[index - 1], points[index]];
      const length = distance(a, b);
      if (length < MIN_LENGTH_M) continue;
      segments.push({
        a,
        b,
        length,
        width,
        kind,
        snapRadius: Math.min(SNAP.maxDistanceM, width / 2 + SNAP.besideM),
        direction: yawOfDirection([b[0] - a[0], b[1] - a[1]]),
        nodes: [
          { node: nodeAt(a), along: 0 },
          { node: nodeAt(b), along: length },
        ],
      });
    }
  };
  for (const { points, width } of data.taxiways) addLine('taxiway', points, width);
  for (const { points } of data.stands) addLine('stand', points);
  for (const { points, width } of runwaysOf(data)) addLine('runway', points, width);
  joinTouchingLines(segments, nodes.values());

  const grid = createPlanGrid<GuideSegment>();
  for (const segment of segments) grid.addBox(segment.a, segment.b, segment.snapRadius, segment);

  const xs = segments.flatMap(({ a, b }) => [a[0], b[0]]);
  const zs = segments.flatMap(({ a, b }) => [a[1], b[1]]);
  const [minX, maxX] = [minOf(xs) - SNAP.maxDistanceM, -minOf(xs.map((x) => -x)) + SNAP.maxDistanceM];
  const [minZ, maxZ] = [minOf(zs) - SNAP.maxDistanceM, -minOf(zs.map((z) => -z)) + SNAP.maxDistanceM];
  /** Whether a position is at this airport. The reports also include aircraft on the ground at other airports. */
  const isAtAirport = (x: number, z: number): boolean => x >= minX && x <= maxX && z >= minZ && z <= maxZ;

  const pointsByReport = new WeakMap<ObservationSample, { x: number; z: number; points: LinePoint[] }>();

  /** Returns the nearest point of each line that is so close to (x, z) that an aircraft there may be on it. */
  function findSnapPoints(x: number, z: number): LinePoint[] {
    const points: LinePoint[] = [];
    for (const segment of grid.entriesAt(x, z)) {
      const { a, b, length, snapRadius } = segment;
      const share = shareAtNearestPoint(a, b, x, z);
      const point = lerpPlanPoint(a, b, share);
      const distance = Math.hypot(point[0] - x, point[1] - z);
      if (distance <= snapRadius) points.push({ segment, point, alongM: share * length, distance });
    }
    return points;
  }

  function findSnapPointsOf(report: ObservationSample): LinePoint[] {
    const [x, , z] = report.position;
    let cached = pointsByReport.get(report);
    if (cached?.x !== x || cached.z !== z) {
      cached = { x, z, points: findSnapPoints(x, z) };
      pointsByReport.set(report, cached);
    }
    return cached.points;
  }

  const costOf = ({ segment, distance }: LinePoint, yaw: number | null): number =>
    distance + (yaw === null ? 0 : ACROSS_PENALTY_M * Math.abs(Math.sin(yaw - segment.direction)));

  /** Returns the line to which a report belongs: a near one that does not run across the aircraft's nose. */
  function findBestLine(report: ObservationSample, yaw: number | null): GuideSegment | null {
    let best: GuideSegment | null = null;
    let lowestCost = Infinity;
    for (const candidate of findSnapPointsOf(report)) {
      const cost = costOf(candidate, yaw);
      if (cost >= lowestCost) continue;
      lowestCost = cost;
      best = candidate.segment;
    }
    return best;
  }

  /** Returns the lines to which an aircraft may belong, the most likely first. */
  const rankLines = (candidates: readonly LinePoint[], yaw: number | null): LineMatch[] =>
    candidates
      .map((candidate) => ({ ...candidate, cost: costOf(candidate, yaw) }))
      .sort((left, right) => left.cost - right.cost)
      .slice(0, MAX_CANDIDATES);
  const findLinesAt = (x: number, z: number, yaw: number | null): LineMatch[] => rankLines(findSnapPoints(x, z), yaw);
  const findLinesOf = (report: ObservationSample, yaw: number | null): LineMatch[] =>
    rankLines(findSnapPointsOf(report), yaw);

  /**
   * Finds the route between two positions and rounds its corners. Returns null if there is no route, or only a long
   * detour. Each position may belong to several lines, because near a fork, the nearest line may be the wrong one. The
   * shortest route wins, unless its ends fit the positions much worse. With a yaw, the route begins ahead of the nose
   * and never turns back, because a rolling aircraft cannot turn on the spot.
   */
  function findRoute(
    starts: readonly LineMatch[],
    ends: readonly LineMatch[],
    radius: number,
    yaw: number | null = null,
  ) {
    type Candidate = { start: LineMatch; end: LineMatch; points?: PlanPoint[] };
    const queue = createCostQueue<Candidate>();
    // Each pair of ends is queued with the cost of a straight route, which is the lowest possible. The real route is
    // searched only when the pair is the cheapest in the queue. So most routes are never searched.
    for (const start of starts) for (const end of ends) queue.add(start.cost + end.cost - ROUNDING_M, { start, end });
    for (let entry = queue.take(); entry; entry = queue.take()) {
      const { start, end, points } = entry;
      if (!points) {
        const found =
          start.segment === end.segment ? straightRoute(start, end, yaw) : findShortestRoute(start, end, yaw);
        if (!found) continue;
        const detour = measureRoute(found).length - distance(start.point, end.point);
        queue.add(detour + start.cost + end.cost, { start, end, points: found });
        continue;
      }
      const line = points.length > 2 ? filletPolyline(points, { radius }) : points;
      if (line?.every(isOnPavement))
        return { route: measureRoute(line.length > 1 ? line : [line[0], line[0]]), start, end };
    }
    return null;
  }

  /**
   * Continues from a position in the direction `yaw`, always along the line that bends least, for up to `metres`.
   * `forkDistances` are the distances after which the aircraft could turn onto another taxiway instead.
   */
  function continueAhead({ segment, point, alongM }: LinePoint, yaw: number, metres: number): RouteAhead {
    const { nodes, direction } = segment;
    const isForward = Math.cos(yaw - direction) >= 0;
    const next = isForward
      ? (nodes.find(({ along }) => along > alongM) ?? nodes[nodes.length - 1])
      : (nodes.findLast(({ along }) => along < alongM) ?? nodes[0]);
    const points: PlanPoint[] = [point, next.node.point];
    const forkDistances: number[] = [];
    let { node } = next;
    let { kind } = segment;
    let arrivalYaw = isForward ? direction : direction + Math.PI;
    let coveredM = distance(point, node.point);
    while (coveredM < metres) {
      const from = node.point;
      const [best, ...others] = node.links
        .map((link) => ({ link, course: yawOfDirection([link.to.point[0] - from[0], link.to.point[1] - from[1]]) }))
        .filter(({ course }) => Math.cos(course - arrivalYaw) > TURN_OFF_COSINE)
        .sort((left, right) => Math.cos(right.course - arrivalYaw) - Math.cos(left.course - arrivalYaw));
      if (!best || Math.cos(best.course - arrivalYaw) <= AHEAD_COSINE) {
        return { ...measureRoute(points), forkDistances, endsAtStand: !best && kind === 'stand' };
      }
      if (others.some(({ link }) => link.kind !== 'stand')) forkDistances.push(coveredM);
      node = best.link.to;
      kind = best.link.kind;
      arrivalYaw = best.course;
      coveredM += best.link.length;
      points.push(node.point);
    }
    return { ...measureRoute(points), forkDistances, endsAtStand: false };
  }

  /** Returns the direction along a line: of the two possible ones, the one that leads towards the nearest runway. */
  function yawTowardsRunway({ segment: { a, b, direction } }: LinePoint): number {
    const metresToRunway = ([x, z]: PlanPoint) =>
      minOf(runwaysOf(data).map(({ points: [from, to] }) => distanceToSegment(from, to, x, z)));
    return metresToRunway(b) <= metresToRunway(a) ? direction : direction + Math.PI;
  }

  const isOnPavement = ([x, z]: PlanPoint): boolean => {
    for (const { a, b, width } of grid.entriesAt(x, z)) {
      const t = shareAtNearestPoint(a, b, x, z);
      const awayM = Math.hypot(a[0] + (b[0] - a[0]) * t - x, a[1] + (b[1] - a[1]) * t - z);
      if (awayM <= width / 2 + PAVEMENT_ERROR_M) return true;
    }
    return false;
  };

  return {
    segments,
    findBestLine,
    findLinesAt,
    findLinesOf,
    findRoute,
    continueAhead,
    yawTowardsRunway,
    isAtAirport,
  };
}

/** Connects two lines wherever a node of one lies on the other. */
function joinTouchingLines(segments: readonly GuideSegment[], nodes: Iterable<GuideNode>): void {
  const grid = createPlanGrid<GuideNode>();
  for (const node of nodes) grid.addBox(node.point, node.point, JOIN_WITHIN_M, node);
  for (const segment of segments) {
    addTouchingNodes(segment, grid);
    linkNeighbours(segment);
  }
}

/** Adds to a segment all nodes of other lines that touch it between its ends. */
function addTouchingNodes(segment: GuideSegment, grid: PlanGrid<GuideNode>): void {
  const { a, b, length } = segment;
  const known = new Set(segment.nodes.map(({ node }) => node));
  grid.visitBox(a, b, JOIN_WITHIN_M, (node) => {
    const [x, z] = node.point;
    const t = shareAtNearestPoint(a, b, x, z);
    if (t <= 0 || t >= 1 || known.has(node)) return;
    const awayM = Math.hypot(a[0] + (b[0] - a[0]) * t - x, a[1] + (b[1] - a[1]) * t - z);
    if (awayM > JOIN_WITHIN_M) return;
    known.add(node);
    segment.nodes.push({ node, along: t * length });
  });
  segment.nodes.sort((left, right) => left.along - right.along);
}

function linkNeighbours({ nodes, kind }: GuideSegment): void {
  for (let index = 1; index < nodes.length; index++) {
    const [from, to] = [nodes[index - 1], nodes[index]];
    const length = to.along - from.along;
    from.node.links.push({ to: to.node, length, kind });
    to.node.links.push({ to: from.node, length, kind });
  }
}

/** Returns the nodes before and after a position on a segment. Other lines may be reached from there. */
function neighboursOf({ segment: { nodes }, alongM }: LinePoint): { node: GuideNode; awayM: number }[] {
  let nextIndex = 1;
  while (nextIndex < nodes.length - 1 && nodes[nextIndex].along < alongM) nextIndex++;
  const neighbours = [nodes[nextIndex - 1], nodes[nextIndex]];
  return neighbours.map(({ node, along }) => ({ node, awayM: Math.abs(along - alongM) }));
}

/** Whether an aircraft that moves along `yaw` can reach a position without turning back. */
function isAhead([fromX, fromZ]: PlanPoint, [x, z]: PlanPoint, yaw: number): boolean {
  const awayM = Math.hypot(x - fromX, z - fromZ);
  return awayM < SAME_SPOT_M || (x - fromX) * Math.cos(yaw) - (z - fromZ) * Math.sin(yaw) > TURN_OFF_COSINE * awayM;
}

const straightRoute = (from: LinePoint, to: LinePoint, yaw: number | null): PlanPoint[] | null =>
  yaw === null || isAhead(from.point, to.point, yaw) ? [from.point, to.point] : null;

/** Returns null if there is no route, or only a long detour. */
function findShortestRoute(from: LinePoint, to: LinePoint, yaw: number | null): PlanPoint[] | null {
  type Reached = { node: GuideNode; distance: number; previous: Reached | null; arrivalYaw: number | null };
  const lastNodes = neighboursOf(to);
  let maxRouteLength = Math.max(DETOUR.alwaysM, DETOUR.times * distance(from.point, to.point));
  const queue = createCostQueue<Reached>();
  const shortestDistances = new Map<GuideNode, number>();
  /** Returns the direction in which the aircraft arrives at a node. Null if the route may turn back anywhere. */
  const arrivalYawAt = (node: GuideNode, previous: Reached | null): number | null => {
    if (yaw === null) return null;
    const [previousX, previousZ] = previous?.node.point ?? from.point;
    const [dx, dz] = [node.point[0] - previousX, node.point[1] - previousZ];
    const hasDirection = Math.hypot(dx, dz) >= SAME_SPOT_M;
    return hasDirection ? yawOfDirection([dx, dz]) : (previous?.arrivalYaw ?? yaw);
  };
  const addNode = (node: GuideNode, distanceToNode: number, previous: Reached | null) => {
    if (distanceToNode >= (shortestDistances.get(node) ?? Infinity)) return;
    const minRouteLength = distanceToNode + distance(node.point, to.point);
    if (minRouteLength > maxRouteLength + NODE_ERROR_M) return;
    shortestDistances.set(node, distanceToNode);
    const arrivalYaw = arrivalYawAt(node, previous);
    queue.add(distanceToNode, { node, distance: distanceToNode, previous, arrivalYaw });
  };

  for (const { node, awayM } of neighboursOf(from)) {
    if (yaw === null || isAhead(from.point, node.point, yaw)) addNode(node, awayM, null);
  }
  let best: Reached | null = null;
  for (let reached = queue.take(); reached && reached.distance <= maxRouteLength; reached = queue.take()) {
    const { node, distance: distanceToNode, arrivalYaw } = reached;
    if (distanceToNode > shortestDistances.get(node)!) continue;
    for (const last of lastNodes) {
      const routeLength = distanceToNode + last.awayM;
      if (last.node !== node || routeLength > maxRouteLength || (best && routeLength === maxRouteLength)) continue;
      if (arrivalYaw !== null && !isAhead(node.point, to.point, arrivalYaw)) continue;
      maxRouteLength = routeLength;
      best = reached;
    }
    for (const { to: next, length } of node.links) {
      if (arrivalYaw === null || isAhead(node.point, next.point, arrivalYaw))
        addNode(next, distanceToNode + length, reached);
    }
  }
  if (!best) return null;
  const points = [to.point];
  for (let reached: Reached | null = best; reached; reached = reached.previous) points.push(reached.node.point);
  points.push(from.point);
  return points.reverse();
}

export function measureRoute(points: Polyline): GuideRoute {
  const distances = distancesAlong(points);
  const stations = points.map((point, index) => ({ point, distance: distances[index] }));
  return { stations, length: distances[distances.length - 1] };
}

const minOf = (values: readonly number[]): number => values.reduce((low, value) => Math.min(low, value), Infinity);
