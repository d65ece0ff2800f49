import { CatmullRomCurve3, Vector3 } from 'three';
import { createCostQueue } from '../../aircraft/motion/ground/cost-queue';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { wrapAngle } from '../../aircraft/motion/motion-units';
import type { Footprint } from '../../aircraft/placement/footprints';
import type { StandPlacer } from '../../aircraft/placement/stand-placement';
import type { AircraftProfile } from '../../aircraft/types/profiles';
import {
  boundsOf,
  distance,
  distancesAlong,
  lerpPlanPoint,
  type PlanPoint,
  type Polyline,
  resample,
} from '../../core/plan';
import type { SlicedBuild } from '../../scene/blocks/geometry/sliced-build';
import { boundsOverlapBox } from '../routing/plan-cells';
import { latticeKey, NEIGHBOURS, nodesTo } from '../routing/search';
import { copyGroundPose, createGroundPose, offsetPose, setGroundPose, yawTowards } from '../vehicles/motion';
import {
  createShuttleDrivableAreaInSlices,
  isBusClear,
  isShuttlePoseClear,
  type ShuttleGround,
  shuttleEnvelope,
} from './drivable-area';

/** A closed loop on which a bus drives, in metres. The last point is the same as the first. */
export type ApronShuttleRoute = {
  points: Polyline;
  yaws: number[];
  cumulative: number[];
  length: number;
  /** Distance along the loop from the lounge to the stop at the aircraft. */
  remoteDistance: number;
  source: 'apron-model-simulation';
};

/** The first pose of a loop that is not free. `obstacle` is true if a building or a vehicle is in the way. */
type LoopFailure = { p: PlanPoint; yaw: number; i: number; count: number; obstacle: boolean };
type ShuttleRouteFailure = {
  error: 'start' | 'finish' | 'range' | 'grid-endpoint' | 'connection' | 'short-route' | 'swept-envelope';
  start?: PlanPoint;
  finish?: PlanPoint;
  expanded?: number;
  failures?: LoopFailure[];
};
export type ShuttleRouteResult = ApronShuttleRoute | ShuttleRouteFailure;

type ShuttleRouteOptions = {
  data: ShuttleGround;
  standLayout: Pick<StandPlacer, 'clear'>;
  lounge: { center: PlanPoint };
  /** Points near the aircraft at which the bus may stop, tried in this order. */
  targets?: Polyline;
  target?: PlanPoint;
  owner: Footprint;
  /**
   * Obstacles that stand on the apron now. If there is no route around them, the route leads through them, and the bus
   * must wait there.
   */
  standing?: readonly Footprint[];
};

type PoseTest = (point: PlanPoint, yaw: number, radius?: number, margin?: number) => boolean;

const TURNING = { radiusM: 22, ringM: 8, directions: 24, fromLoungeM: 176, fromTargetM: 32 };
const MAX_DISTANCE_M = 1500;
const GRID = { cellM: 2, aroundM: 250, roomM: 1.8, maxPops: 40_000, shortest: 4, greed: 1.25 };
const MARGIN_M = 0.15;
/**
 * Possible bus stops at an aircraft. `sharesOfLength` are positions ahead of its middle, as shares of its
 * length. `besideM` is the distance to the left of the fuselage.
 */
const STOPS = { sharesOfLength: [0.05, 0.4, -0.25, 1], besideM: 32 };
/** Minimum turning radius of a bus. */
const TIGHTEST_BEND_M = 5;
/** How often the line of the loop is smoothed. If the smoothest loop is not free, the next value is tried. */
const EASINGS = [12, 6, 3];
/** Angles of the corners on the half circles at both ends of a loop. */
const TURN_ANGLES = [-90, -60, -30, 0, 30, 60, 90].map((degrees) => (degrees * Math.PI) / 180);
const PIECE_M = { tested: 3, snapped: 4 };
/**
 * Possible widths of a loop. Its two lanes lie this far to the left and right of its middle line. Tried in this order.
 */
const VARIANTS = [
  { halfWidthAtEndsM: 6, halfWidthM: 1.45 },
  { halfWidthAtEndsM: 6, halfWidthM: 0 },
  { halfWidthAtEndsM: 4, halfWidthM: 0 },
];
const LOOP = { spreadsOverM: 36, beyondEndM: 12, sampleM: 0.75, samplesAStep: 12, outwardShare: 0.7, minLegM: 20 };
/** Additional distance between the middle line and obstacles, so that there is room for both lanes. */
const LEGS_ROOM_M = 2;

/** Returns the points at which a bus may stop beside an aircraft, best first. All are to the left of the fuselage. */
export const busStopsAt = (aircraft: GroundPose, { length, width }: AircraftProfile): PlanPoint[] =>
  STOPS.sharesOfLength.map((share) => offsetPose(aircraft, share * length, -width / 2 - STOPS.besideM).point);

/** Plans the loop of a bus between a lounge and an aircraft, in time slices. */
export function* apronShuttleRouteSteps({
  target,
  targets = target ? [target] : [],
  standing = [],
  ...site
}: ShuttleRouteOptions): SlicedBuild<ShuttleRouteResult> {
  const noBusStopReached: ShuttleRouteResult = { error: 'finish' };
  let result: ShuttleRouteResult = noBusStopReached;
  const allObstacles = standing;
  const noObstacles: typeof standing = [];
  const attempts = standing.length ? [allObstacles, noObstacles] : [noObstacles];
  for (const avoidedObstacles of attempts) {
    for (const busStop of targets) {
      result = yield* planLoop(site, busStop, avoidedObstacles);
      if ('points' in result) return result;
    }
  }
  return result;
}

function* planLoop(
  { data, standLayout, lounge, owner }: ShuttleRouteOptions,
  target: PlanPoint,
  others: readonly Footprint[],
): SlicedBuild<ShuttleRouteResult> {
  const occupied = [owner, ...others];
  const isClear: PoseTest = (point, yaw, radius, margin) =>
    isShuttlePoseClear(data, standLayout, point, yaw, occupied, radius, margin);
  const hasRoom: PoseTest = (point, yaw, radius, margin = 0) =>
    isClear(point, yaw, radius, margin) &&
    (others.length === 0 ||
      standLayout.clear(shuttleEnvelope(point, yaw, radius && radius + LEGS_ROOM_M, margin + LEGS_ROOM_M), others));
  const { roadPoint } = yield* createShuttleDrivableAreaInSlices(data);
  const canTurn = (point: PlanPoint) =>
    isShuttlePoseClear(data, standLayout, point, 0, [owner], TURNING.radiusM) &&
    (others.length === 0 || isClear(point, 0, LOOP.beyondEndM + LEGS_ROOM_M));

  const start = yield* searchSpiral(lounge.center, TURNING.fromLoungeM, canTurn);
  if (!start) return { error: 'start' };
  const finish = yield* searchSpiral(target, TURNING.fromTargetM, canTurn);
  if (!finish) return { error: 'finish' };
  if (distance(start, finish) > MAX_DISTANCE_M) return { error: 'range' };

  const cells = yield* searchGrid(start, finish, hasRoom);
  if (!Array.isArray(cells)) return cells;
  const straight = yield* straighten(cells, hasRoom);
  const dense = resample(straight, PIECE_M.snapped);
  const snapped = dense.map((point, index) => (index ? roadPoint(point) : point));

  // This test is stricter than the one in the grid search. It includes the margin that a moving bus must keep.
  const isDrivable: PoseTest = (point, yaw) =>
    isClear(point, yaw, undefined, MARGIN_M) && isBusClear(point, yaw, occupied);
  const failures: LoopFailure[] = [];
  for (const easing of EASINGS) {
    for (const line of [snapped, dense]) {
      const middle = smoothLine(line, easing);
      for (const variant of VARIANTS) {
        yield;
        const loop = yield* sampleLoop(loopOutlineAround(middle, variant), finish, isDrivable);
        if ('p' in loop)
          failures.push({ ...loop, obstacle: !standLayout.clear(shuttleEnvelope(loop.p, loop.yaw), occupied) });
        else if (loop.remoteDistance > LOOP.minLegM) return loop;
      }
    }
  }
  return { error: 'swept-envelope', start, finish, failures };
}

function* searchSpiral(
  middle: PlanPoint,
  reach: number,
  accepts: (point: PlanPoint) => boolean,
): SlicedBuild<PlanPoint | undefined> {
  for (let radius = 0; radius <= reach; radius += TURNING.ringM) {
    for (let direction = 0; direction < (radius ? TURNING.directions : 1); direction++) {
      const angle = (direction * 2 * Math.PI) / TURNING.directions;
      const point: PlanPoint = [middle[0] + radius * Math.cos(angle), middle[1] + radius * Math.sin(angle)];
      if (accepts(point)) return point;
    }
    yield;
  }
  return undefined;
}

function* searchGrid(
  start: PlanPoint,
  finish: PlanPoint,
  isClear: PoseTest,
): SlicedBuild<PlanPoint[] | ShuttleRouteFailure> {
  type Node = { column: number; row: number; cost: number; parent: Node | null };
  const bounds = boundsOf([start, finish], GRID.aroundM);
  const [minX, , minZ] = bounds;
  const cellOf = ([x, z]: PlanPoint) => ({
    column: Math.round((x - minX) / GRID.cellM),
    row: Math.round((z - minZ) / GRID.cellM),
  });
  const pointOf = (column: number, row: number): PlanPoint => [minX + column * GRID.cellM, minZ + row * GRID.cellM];
  const free = new Map<number, boolean>();
  function isFree(column: number, row: number): boolean {
    let known = free.get(latticeKey(column, row));
    if (known === undefined) {
      const point = pointOf(column, row);
      free.set(latticeKey(column, row), (known = boundsOverlapBox(bounds, ...point) && isClear(point, 0, GRID.roomM)));
    }
    return known;
  }

  const [first, last] = [cellOf(start), cellOf(finish)];
  if (!isFree(first.column, first.row) || !isFree(last.column, last.row)) return { error: 'grid-endpoint' };
  const open = createCostQueue<Node>();
  const bestCosts = new Map([[latticeKey(first.column, first.row), 0]]);
  let pops = 0;
  for (
    let node: Node | undefined = { ...first, cost: 0, parent: null };
    node && pops++ < GRID.maxPops;
    node = open.take()
  ) {
    if (node.cost !== bestCosts.get(latticeKey(node.column, node.row))) continue;
    if (node.column === last.column && node.row === last.row) {
      const path = nodesTo(node).map(({ column, row }) => pointOf(column, row));
      return path.length < GRID.shortest ? { error: 'short-route' } : path;
    }
    for (const [right, down] of NEIGHBOURS) {
      const [column, row] = [node.column + right, node.row + down];
      const cost = node.cost + GRID.cellM * Math.hypot(right, down);
      if (cost >= (bestCosts.get(latticeKey(column, row)) ?? Infinity)) continue;
      if (!isFree(column, row) || !isFree(column, node.row) || !isFree(node.column, row)) continue;
      bestCosts.set(latticeKey(column, row), cost);
      open.add(cost + GRID.greed * distance(pointOf(column, row), finish), { column, row, cost, parent: node });
    }
    yield;
  }
  return { error: 'connection', expanded: pops, start, finish };
}

/** Smooths a line. In each round, every point moves towards the middle between its neighbours. The two ends stay. */
function smoothLine(line: Polyline, rounds: number): Polyline {
  let bent = line;
  for (let round = 0; round < rounds; round++) {
    bent = bent.map((point, index) => {
      const [before, after] = [bent[index - 1], bent[index + 1]];
      return before && after ? lerpPlanPoint(point, lerpPlanPoint(before, after, 0.5), 0.5) : point;
    });
  }
  return resample(bent, PIECE_M.snapped);
}

function* straighten(path: Polyline, isClear: PoseTest): SlicedBuild<PlanPoint[]> {
  const isDrivable = (a: PlanPoint, b: PlanPoint) =>
    resample([a, b], PIECE_M.tested).every((point) => isClear(point, yawTowards(a, b), undefined, MARGIN_M));
  const kept = [path[0]];
  for (let from = 0; from < path.length - 1; ) {
    let to = path.length - 1;
    for (; to > from + 1 && !isDrivable(path[from], path[to]); to--) yield;
    kept.push(path[to]);
    from = to;
    yield;
  }
  return kept;
}

/**
 * Returns a closed loop around a line. One lane is to the right of the line, the other one to the left. The ends are
 * half circles, and all corners are rounded.
 */
function loopOutlineAround(line: Polyline, { halfWidthAtEndsM, halfWidthM }: (typeof VARIANTS)[number]): PlanPoint[] {
  const along = distancesAlong(line);
  const last = line.length - 1;
  const poses = line.map((point, index) =>
    copyGroundPose({ point, yaw: yawTowards(line[Math.max(0, index - 1)], line[Math.min(last, index + 1)]) }),
  );
  const legOnSide = (side: number) =>
    poses.map((pose, index) => {
      const distanceFromEnd = Math.min(along[index], along[last] - along[index]);
      const shareOfEndWidth = Math.max(0, 1 - distanceFromEnd / LOOP.spreadsOverM);
      const offsetM = halfWidthM + (halfWidthAtEndsM - halfWidthM) * shareOfEndWidth;
      return offsetPose(pose, 0, side * offsetM).point;
    });
  const outline = [
    ...legOnSide(1),
    ...halfCircleBeyond(poses[last], 1, halfWidthAtEndsM),
    ...legOnSide(-1).reverse(),
    ...halfCircleBeyond(poses[0], -1, halfWidthAtEndsM),
  ];
  return cutCorners(cutCorners(outline));
}

/**
 * Returns the points of the half circle at an end of the loop. `direction` is 1 at the last pose and −1 at the first.
 */
function halfCircleBeyond(endPose: GroundPose, direction: 1 | -1, radiusM: number): PlanPoint[] {
  return TURN_ANGLES.map((angle) => {
    const beyondEndM = LOOP.beyondEndM - radiusM * (1 - Math.cos(angle));
    const rightM = -radiusM * Math.sin(angle);
    return offsetPose(endPose, direction * beyondEndM, direction * rightM).point;
  });
}

/** Cuts off all corners of a closed line. Each corner is replaced by two points. */
const cutCorners = (ring: Polyline): PlanPoint[] =>
  ring.flatMap((corner, index) => {
    const nextCorner = ring[(index + 1) % ring.length];
    return [0.25, 0.75].map((share) => lerpPlanPoint(corner, nextCorner, share));
  });

function* sampleLoop(
  outline: Polyline,
  finish: PlanPoint,
  isClear: PoseTest,
): SlicedBuild<ApronShuttleRoute | Omit<LoopFailure, 'obstacle'>> {
  const curve = new CatmullRomCurve3(
    outline.map(([x, z]) => new Vector3(x, 0, z)),
    true,
    'centripetal',
  );
  // The points are close together, so distances along the outline are nearly the same as distances along the curve.
  const along = distancesAlong([...outline, outline[0]]);
  const count = Math.ceil(along[outline.length] / LOOP.sampleM);
  const points: PlanPoint[] = [];
  const yaws: number[] = [];
  let stop = 0;
  let piece = 0;
  for (let i = 0; i <= count; i++) {
    if (i % LOOP.samplesAStep === 0) yield;
    const driven = (along[outline.length] * i) / count;
    while (piece < outline.length - 1 && along[piece + 1] < driven) piece++;
    const share = (driven - along[piece]) / (along[piece + 1] - along[piece] || 1);
    const at = (piece + share) / outline.length;
    const [place, tangent] = [curve.getPoint(at), curve.getTangent(at)];
    const [p, yaw]: [PlanPoint, number] = [[place.x, place.z], Math.atan2(-tangent.z, tangent.x)];
    const isTooSharp = i > 0 && Math.abs(wrapAngle(yaw - yaws[i - 1])) > LOOP.sampleM / TIGHTEST_BEND_M;
    if (isTooSharp || !isClear(p, yaw)) return { p, yaw, i, count };
    points.push(p);
    yaws.push(yaw);
    if (i < LOOP.outwardShare * count && distance(p, finish) < distance(points[stop], finish)) stop = i;
  }
  const cumulative = distancesAlong(points);
  return {
    points,
    yaws,
    cumulative,
    length: cumulative[count],
    remoteDistance: cumulative[stop],
    source: 'apron-model-simulation',
  };
}

export function sampleShuttleRoute(
  { points, yaws, cumulative, length }: ApronShuttleRoute,
  distance: number,
  into = createGroundPose(),
): GroundPose {
  const along = Math.min(length, Math.max(0, distance));
  let low = 1;
  let high = points.length - 1;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (cumulative[middle] < along) low = middle + 1;
    else high = middle;
  }
  const piece = cumulative[low] - cumulative[low - 1];
  const share = piece > 0 ? (along - cumulative[low - 1]) / piece : 1;
  const from = points[low - 1];
  const x = from[0] + (points[low][0] - from[0]) * share;
  const z = from[1] + (points[low][1] - from[1]) * share;
  return setGroundPose(into, x, z, yaws[low - 1] + wrapAngle(yaws[low] - yaws[low - 1]) * share);
}
