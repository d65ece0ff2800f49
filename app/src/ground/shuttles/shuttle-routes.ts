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

/** A closed loop: the last point is the first. Metres. */
export type ApronShuttleRoute = {
  points: Polyline;
  yaws: number[];
  cumulative: number[];
  length: number;
  /** Distance along the loop at which the bus stops beside the aircraft. */
  remoteDistance: number;
  source: 'apron-model-simulation';
};

/**
 * First pose of a planned loop at which the bus did not fit. `obstacle` is false if the bus left the paving there, or
 * if only the safety margin was missing.
 */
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
  /** Points near the aircraft where the bus may stop, tried in this order. */
  targets?: Polyline;
  target?: PlanPoint;
  owner: Footprint;
  /**
   * Vehicles and other obstacles that stand on the apron now. The route avoids them where it can. Elsewhere the bus
   * waits until they have left.
   */
  standing?: readonly Footprint[];
};

type PoseTest = (point: PlanPoint, yaw: number, radius?: number, margin?: number) => boolean;

const TURNING = { radiusM: 22, ringM: 8, directions: 24, fromLoungeM: 176, fromTargetM: 32 };
const MAX_DISTANCE_M = 1500;
const GRID = { cellM: 2, aroundM: 250, roomM: 1.8, maxPops: 40_000, shortest: 4, greed: 1.25 };
const MARGIN_M = 0.15;
/**
 * Positions of a bus stop: shares of the aircraft's length ahead of its middle, and metres to the left of its fuselage.
 */
const STOPS = { aheads: [0.05, 0.4, -0.25, 1], besideM: 32 };
/** Minimum turning radius of a bus that is nine metres long. */
const TIGHTEST_BEND_M = 5;
/**
 * Numbers of rounds in which the loop's middle line is smoothed. If the smoothest loop is not clear, the next number is
 * tried.
 */
const EASINGS = [12, 6, 3];
/** Angles of the corners on the half circles at both ends of the loop. */
const TURN_ANGLES = [-90, -60, -30, 0, 30, 60, 90].map((degrees) => (degrees * Math.PI) / 180);
const PIECE_M = { tested: 3, snapped: 4 };
/**
 * How far the two lanes of the loop lie from its middle line, at its ends and in between. One lane leads to the
 * aircraft, the other one back. The variants are tried in this order.
 */
const VARIANTS = [
  { halfWidthAtEndsM: 6, halfWidthM: 1.45 },
  { halfWidthAtEndsM: 6, halfWidthM: 0 },
  { halfWidthAtEndsM: 4, halfWidthM: 0 },
];
const LOOP = { spreadsOverM: 36, beyondEndM: 12, sampleM: 0.75, samplesAStep: 12, outwardShare: 0.7, minLegM: 20 };
/**
 * Additional distance between the loop's middle line and obstacles, so that the way out and the way back both have
 * room.
 */
const LEGS_ROOM_M = 2;

/**
 * Returns the points where a bus may turn at an aircraft, best first: to the left of the fuselage, and finally ahead of
 * the nose.
 */
export const busStopsAt = (aircraft: GroundPose, { length, width }: AircraftProfile): PlanPoint[] =>
  STOPS.aheads.map((share) => offsetPose(aircraft, share * length, -width / 2 - STOPS.besideM).point);

/** Plans a bus's loop between a lounge and an aircraft, in short steps, so that the page can draw in between. */
export function* apronShuttleRouteSteps({
  target,
  targets = target ? [target] : [],
  standing = [],
  ...site
}: ShuttleRouteOptions): SlicedBuild<ShuttleRouteResult> {
  let result: ShuttleRouteResult = { error: 'finish' };
  const aroundObstacles = standing;
  const throughObstacles: typeof standing = [];
  const attempts = standing.length ? [aroundObstacles, throughObstacles] : [throughObstacles];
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

  // The grid search ignores the margin that a moving bus must keep from obstacles. So the finished loop is tested
  // again, with that margin.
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

/** Smooths a line: in each round, all points move towards the middle of their neighbours. The ends stay. */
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
 * Returns a loop around a line: out on its right, back on its left, with half circles at both ends. Its corners are cut
 * twice, which rounds them.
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

/** Returns the points of a half circle around an end of a line: beyond the last pose (1) or before the first (−1). */
function halfCircleBeyond(endPose: GroundPose, direction: 1 | -1, radiusM: number): PlanPoint[] {
  return TURN_ANGLES.map((angle) => {
    const beyondEndM = LOOP.beyondEndM - radiusM * (1 - Math.cos(angle));
    const rightM = -radiusM * Math.sin(angle);
    return offsetPose(endPose, direction * beyondEndM, direction * rightM).point;
  });
}

/** Replaces each corner of a ring by two that are a quarter of a side away from it. */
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
  // The points of the outline are so close together that the distances along it are also right for the curve.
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
