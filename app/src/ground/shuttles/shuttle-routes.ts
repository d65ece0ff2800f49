import { CatmullRomCurve3, MathUtils, Vector3 } from 'three';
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
  midpoint,
  type PlanPoint,
  type Polyline,
  resample,
} from '../../core/plan';
import type { SlicedBuild } from '../../scene/blocks/geometry/sliced-build';
import { boundsOverlapBox } from '../routing/plan-cells';
import { latticeKey, type MoveTest, NEIGHBOURS, nodesTo } from '../routing/search';
import { copyGroundPose, createGroundPose, offsetPose, setGroundPose, yawTowards } from '../vehicles/motion';
import {
  createCircleFootprint,
  createShortBusFootprint,
  createShuttleDrivableAreaInSlices,
  isBusClear,
  isShuttlePoseClear,
  type PlaceFootprint,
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

/**
 * The circle in which a bus turns at each end of the loop. Its middle is searched on rings around the lounge and around
 * the bus stop. The rings are `ringM` apart, and the largest ones have these radii: `fromLoungeM` and `fromTargetM`.
 */
const TURNING = { radiusM: 22, ringM: 8, pointsOnRing: 24, fromLoungeM: 176, fromTargetM: 32 };
/** Maximum distance between the two ends of a loop. */
const MAX_DISTANCE_M = 1500;
/**
 * The grid on which the middle line of the loop is searched. It reaches `aroundM` beyond both ends, and a bus needs
 * `freeRadiusM` around each point.
 */
const GRID = { cellM: 2, aroundM: 250, freeRadiusM: 1.8, maxExpanded: 40_000, minPointCount: 4, greed: 1.25 };
/** Minimum distance between a planned bus and obstacles. */
const MARGIN_M = 0.15;
/**
 * Possible bus stops at an aircraft. `sharesOfLength` are positions ahead of the aircraft's middle, as shares of its
 * length. `besideM` is the distance to the left of the fuselage.
 */
const STOPS = { sharesOfLength: [0.05, 0.4, -0.25, 1], besideM: 32 };
/** Minimum turning radius of a bus. */
const MIN_TURNING_RADIUS_M = 5;
/** Numbers of smoothing rounds for the middle line of the loop, tried in this order until the loop is free. */
const SMOOTHING_ROUNDS = [12, 6, 3];
/** Corners of the half circles at both ends of a loop, as angles from the tip of the loop. */
const ANGLES_FROM_TIP = [-90, -60, -30, 0, 30, 60, 90].map((degrees) => (degrees * Math.PI) / 180);
/** Distances between the points at which a straight line is tested, and between the points of a middle line. */
const POINT_EVERY_M = { onTestedLine: 3, onMiddleLine: 4 };
/**
 * Possible widths of a loop. Its two lanes lie this far to the left and right of its middle line. Tried in this order.
 */
const LOOP_WIDTHS = [
  { halfWidthAtEndsM: 6, halfWidthM: 1.45 },
  { halfWidthAtEndsM: 6, halfWidthM: 0 },
  { halfWidthAtEndsM: 4, halfWidthM: 0 },
];
/**
 * The loop around a middle line: a lane out to the aircraft, a half circle, a lane back, and another half circle.
 */
const LOOP = {
  /** In the last metres before each end, the two lanes move apart, to make room for the half circle. */
  spreadsOverM: 36,
  /** Distance between an end of the middle line and the tip of the half circle there. */
  tipBeyondEndM: 12,
  sampleM: 0.75,
  samplesPerSlice: 12,
  /** The bus stop is on the first part of the loop, which leads to the aircraft. This is its share of the length. */
  outwardShare: 0.7,
  /** Minimum distance along the loop from its start to the bus stop. */
  minToStopM: 20,
};
/** Additional distance between the middle line of the loop and obstacles, so that there is room for both lanes. */
const ROOM_FOR_LANES_M = 2;
/**
 * The areas that must be free while a loop is planned. `gridPointWithLanes` and `busWithLanes` have additional room on
 * both sides of the loop's middle line, for the lanes out and back.
 */
const FOOTPRINTS = {
  turningBus: createCircleFootprint(TURNING.radiusM),
  endOfLoop: createCircleFootprint(LOOP.tipBeyondEndM + ROOM_FOR_LANES_M),
  gridPoint: createCircleFootprint(GRID.freeRadiusM),
  gridPointWithLanes: createCircleFootprint(GRID.freeRadiusM + ROOM_FOR_LANES_M),
  bus: createShortBusFootprint(MARGIN_M),
  busWithLanes: createShortBusFootprint(MARGIN_M + ROOM_FOR_LANES_M),
};

/** Returns the points at which a bus may stop beside an aircraft, best first. All are to the left of the fuselage. */
export const busStopsAt = (aircraft: GroundPose, { length, width }: AircraftProfile): PlanPoint[] =>
  STOPS.sharesOfLength.map((share) => offsetPose(aircraft, share * length, -width / 2 - STOPS.besideM).point);

export const isShuttleRoute = (result: object): result is ApronShuttleRoute => 'points' in result;

/**
 * Plans the loop of a bus between a lounge and an aircraft, in time slices. If there is no loop around the obstacles that
 * stand on the apron now, plans one that ignores them.
 */
export function* apronShuttleRouteSteps(options: ShuttleRouteOptions): SlicedBuild<ShuttleRouteResult> {
  const { standing = [] } = options;
  const result = yield* planLoopToAnyStop(options, standing);
  if (isShuttleRoute(result) || standing.length === 0) return result;
  const noObstacles: typeof standing = [];
  return yield* planLoopToAnyStop(options, noObstacles);
}

/** Returns the loop to the first bus stop that can be reached, or the failure at the last one. */
function* planLoopToAnyStop(
  options: ShuttleRouteOptions,
  avoidedObstacles: readonly Footprint[],
): SlicedBuild<ShuttleRouteResult> {
  const { target, targets = target ? [target] : [] } = options;
  let result: ShuttleRouteResult = { error: 'finish' };
  for (const busStop of targets) {
    result = yield* planLoop(options, busStop, avoidedObstacles);
    if (isShuttleRoute(result)) return result;
  }
  return result;
}

/**
 * Creates the tests of where a bus can drive. `others` are all obstacles except the aircraft that the bus serves. Only
 * beside `others` does the middle line of the loop need additional room for the two lanes, so the middle line is tested
 * twice: without this room against everything, and with it against `others`.
 */
function createDrivingTests({ data, standLayout, owner }: ShuttleRouteOptions, others: readonly Footprint[]) {
  const servedAircraft = [owner];
  const allObstacles = [owner, ...others];
  const hasOthers = others.length > 0;
  const isClear = (footprintAt: PlaceFootprint, point: PlanPoint, yaw: number, obstacles = allObstacles) =>
    isShuttlePoseClear(data, standLayout, point, yaw, obstacles, footprintAt);
  const isClearOfOthers = (footprintAt: PlaceFootprint, point: PlanPoint, yaw: number) =>
    !hasOthers || standLayout.clear(footprintAt(point, yaw), others);

  return {
    /** Whether the loop can have an end at this point. `others` may stand in the outer part of the turning circle. */
    canTurn: (point: PlanPoint): boolean =>
      isClear(FOOTPRINTS.turningBus, point, 0, servedAircraft) &&
      (!hasOthers || isClear(FOOTPRINTS.endOfLoop, point, 0)),
    /** Whether the middle line can lead over this point, in any direction. */
    canPass: (point: PlanPoint): boolean =>
      isClear(FOOTPRINTS.gridPoint, point, 0) && isClearOfOthers(FOOTPRINTS.gridPointWithLanes, point, 0),
    /** Whether the line halfway between the bus's two lanes can lead over this point in this direction. */
    canDriveStraight: (point: PlanPoint, yaw: number): boolean =>
      isClear(FOOTPRINTS.bus, point, yaw) && isClearOfOthers(FOOTPRINTS.busWithLanes, point, yaw),
    /** Whether a bus can be at this pose of the finished loop. Also tests the footprint in the bus's real length. */
    canDriveOnLoop: (point: PlanPoint, yaw: number): boolean =>
      isClear(FOOTPRINTS.bus, point, yaw) && isBusClear(point, yaw, allObstacles),
  };
}

function* planLoop(
  options: ShuttleRouteOptions,
  busStop: PlanPoint,
  others: readonly Footprint[],
): SlicedBuild<ShuttleRouteResult> {
  const { data, standLayout, lounge, owner } = options;
  const { canTurn, canPass, canDriveStraight, canDriveOnLoop } = createDrivingTests(options, others);
  const { roadPoint } = yield* createShuttleDrivableAreaInSlices(data);
  const start = yield* searchSpiral(lounge.center, TURNING.fromLoungeM, canTurn);
  if (!start) return { error: 'start' };
  const finish = yield* searchSpiral(busStop, TURNING.fromTargetM, canTurn);
  if (!finish) return { error: 'finish' };
  if (distance(start, finish) > MAX_DISTANCE_M) return { error: 'range' };

  const gridPath = yield* searchGrid(start, finish, canPass);
  if ('error' in gridPath) return gridPath;
  const corners = yield* straighten(gridPath, canDriveStraight);
  const directLine = resample(corners, POINT_EVERY_M.onMiddleLine);
  const lineAlongRoads = directLine.map((point, index) => (index === 0 ? point : roadPoint(point)));

  const failures: LoopFailure[] = [];
  for (const outline of loopOutlines([lineAlongRoads, directLine])) {
    yield;
    const loop = yield* sampleLoop(outline, finish, canDriveOnLoop);
    if (isShuttleRoute(loop)) {
      if (loop.remoteDistance > LOOP.minToStopM) return loop;
    } else {
      const obstacle = !standLayout.clear(shuttleEnvelope(loop.p, loop.yaw), [owner, ...others]);
      failures.push({ ...loop, obstacle });
    }
  }
  return { error: 'swept-envelope', start, finish, failures };
}

/** Yields the outlines of all possible loops around the middle lines, best first. */
function* loopOutlines(middleLines: readonly Polyline[]): Generator<PlanPoint[]> {
  for (const rounds of SMOOTHING_ROUNDS) {
    for (const line of middleLines) {
      const smoothedLine = smoothLine(line, rounds);
      for (const widths of LOOP_WIDTHS) yield loopOutlineAround(smoothedLine, widths);
    }
  }
}

/** Returns the first suitable point on rings of growing radius around a point. */
function* searchSpiral(
  middle: PlanPoint,
  maxRadiusM: number,
  isSuitable: (point: PlanPoint) => boolean,
): SlicedBuild<PlanPoint | undefined> {
  for (let radius = 0; radius <= maxRadiusM; radius += TURNING.ringM) {
    const pointCount = radius === 0 ? 1 : TURNING.pointsOnRing;
    for (let index = 0; index < pointCount; index++) {
      const angle = (index * 2 * Math.PI) / TURNING.pointsOnRing;
      const point: PlanPoint = [middle[0] + radius * Math.cos(angle), middle[1] + radius * Math.sin(angle)];
      if (isSuitable(point)) return point;
    }
    yield;
  }
  return undefined;
}

/** Searches for the middle line of the loop on a grid (A*). */
function* searchGrid(
  start: PlanPoint,
  finish: PlanPoint,
  isPointFree: (point: PlanPoint) => boolean,
): SlicedBuild<PlanPoint[] | ShuttleRouteFailure> {
  type Node = { column: number; row: number; cost: number; parent: Node | null };
  const bounds = boundsOf([start, finish], GRID.aroundM);
  const [minX, , minZ] = bounds;
  const cellOf = ([x, z]: PlanPoint) => ({
    column: Math.round((x - minX) / GRID.cellM),
    row: Math.round((z - minZ) / GRID.cellM),
  });
  const pointOf = (column: number, row: number): PlanPoint => [minX + column * GRID.cellM, minZ + row * GRID.cellM];
  const freeCells = new Map<number, boolean>();
  function isFree(column: number, row: number): boolean {
    const key = latticeKey(column, row);
    const knownResult = freeCells.get(key);
    if (knownResult !== undefined) return knownResult;
    const point = pointOf(column, row);
    const isCellFree = boundsOverlapBox(bounds, ...point) && isPointFree(point);
    freeCells.set(key, isCellFree);
    return isCellFree;
  }

  const first = cellOf(start);
  const last = cellOf(finish);
  if (!isFree(first.column, first.row) || !isFree(last.column, last.row)) return { error: 'grid-endpoint' };
  const open = createCostQueue<Node>();
  const bestCosts = new Map([[latticeKey(first.column, first.row), 0]]);
  open.add(0, { ...first, cost: 0, parent: null });

  function queueNeighbours(node: Node): void {
    for (const [right, down] of NEIGHBOURS) {
      const column = node.column + right;
      const row = node.row + down;
      const cost = node.cost + GRID.cellM * Math.hypot(right, down);
      if (cost >= (bestCosts.get(latticeKey(column, row)) ?? Infinity)) continue;
      // A diagonal step passes between two other cells, which must also be free.
      const isStepFree = isFree(column, row) && isFree(column, node.row) && isFree(node.column, row);
      if (!isStepFree) continue;
      bestCosts.set(latticeKey(column, row), cost);
      open.add(cost + GRID.greed * distance(pointOf(column, row), finish), { column, row, cost, parent: node });
    }
  }

  let expanded = 0;
  for (; expanded < GRID.maxExpanded; expanded++) {
    const node = open.take();
    if (!node) break;
    const isOutdated = node.cost !== bestCosts.get(latticeKey(node.column, node.row));
    if (isOutdated) continue;
    const hasArrived = node.column === last.column && node.row === last.row;
    if (hasArrived) {
      const path = nodesTo(node).map(({ column, row }) => pointOf(column, row));
      return path.length < GRID.minPointCount ? { error: 'short-route' } : path;
    }
    queueNeighbours(node);
    yield;
  }
  return { error: 'connection', expanded, start, finish };
}

/** Smooths a line. In each round, every point moves towards the middle between its neighbours. The two ends stay. */
function smoothLine(line: Polyline, rounds: number): Polyline {
  let smoothed = line;
  for (let round = 0; round < rounds; round++) {
    smoothed = smoothed.map((point, index, points) => {
      const isEnd = index === 0 || index === points.length - 1;
      return isEnd ? point : lerpPlanPoint(point, midpoint(points[index - 1], points[index + 1]), 0.5);
    });
  }
  return resample(smoothed, POINT_EVERY_M.onMiddleLine);
}

/** Removes unnecessary corners: connects each corner to the farthest point that a bus can reach in a straight line. */
function* straighten(path: Polyline, canMove: MoveTest): SlicedBuild<PlanPoint[]> {
  const isStraightLineFree = (from: PlanPoint, to: PlanPoint) =>
    resample([from, to], POINT_EVERY_M.onTestedLine).every((point) => canMove(point, yawTowards(from, to)));
  const corners = [path[0]];
  let from = 0;
  while (from < path.length - 1) {
    let to = path.length - 1;
    while (to > from + 1 && !isStraightLineFree(path[from], path[to])) {
      to--;
      yield;
    }
    corners.push(path[to]);
    from = to;
    yield;
  }
  return corners;
}

/**
 * Returns a closed loop around a line. One lane is to the right of the line, the other one to the left. The ends are
 * half circles, and all corners are rounded.
 */
function loopOutlineAround(
  line: Polyline,
  { halfWidthAtEndsM, halfWidthM }: (typeof LOOP_WIDTHS)[number],
): PlanPoint[] {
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
    ...halfCircleBeyond(poses[last], 'ahead', halfWidthAtEndsM),
    ...legOnSide(-1).reverse(),
    ...halfCircleBeyond(poses[0], 'behind', halfWidthAtEndsM),
  ];
  return cutCorners(cutCorners(outline));
}

/**
 * Returns the points of the half circle at an end of the loop, from one lane to the other. It lies ahead of the last pose
 * of the middle line, and behind the first one.
 */
function halfCircleBeyond(endPose: GroundPose, side: 'ahead' | 'behind', radiusM: number): PlanPoint[] {
  const outwards = side === 'ahead' ? 1 : -1;
  return ANGLES_FROM_TIP.map((angle) => {
    const outwardsM = LOOP.tipBeyondEndM - radiusM * (1 - Math.cos(angle)); // the tip is the outermost point
    const sidewaysM = -radiusM * Math.sin(angle);
    return offsetPose(endPose, outwards * outwardsM, outwards * sidewaysM).point;
  });
}

/** Cuts off all corners of a closed line. Each corner is replaced by two points. */
const cutCorners = (ring: Polyline): PlanPoint[] =>
  ring.flatMap((corner, index) => {
    const nextCorner = ring[(index + 1) % ring.length];
    return [0.25, 0.75].map((share) => lerpPlanPoint(corner, nextCorner, share));
  });

/**
 * Creates a smooth closed curve through the corners of an outline. `poseAfter` returns the pose of a bus after so many
 * metres.
 */
function createClosedCurve(outline: Polyline): { length: number; poseAfter(metres: number): GroundPose } {
  const curve = new CatmullRomCurve3(
    outline.map(([x, z]) => new Vector3(x, 0, z)),
    true,
    'centripetal',
  );
  // The corners are close together, so distances along the outline are nearly the same as distances along the curve.
  const cornerDistances = distancesAlong([...outline, outline[0]]);
  return {
    length: cornerDistances[outline.length],
    poseAfter(metres) {
      const previousCorner = firstIndexAtOrAfter(metres, cornerDistances) - 1;
      const edgeLength = cornerDistances[previousCorner + 1] - cornerDistances[previousCorner] || 1;
      const shareOfEdge = (metres - cornerDistances[previousCorner]) / edgeLength;
      const shareOfCurve = (previousCorner + shareOfEdge) / outline.length;
      const { x, z } = curve.getPoint(shareOfCurve);
      const tangent = curve.getTangent(shareOfCurve);
      return { point: [x, z], yaw: Math.atan2(-tangent.z, tangent.x) };
    },
  };
}

/**
 * Returns the route along an outline with rounded corners. `finish` is the point near the aircraft at which the bus
 * should stop. If a bus cannot drive along the whole outline, returns the first pose that it cannot reach.
 */
function* sampleLoop(
  outline: Polyline,
  finish: PlanPoint,
  canMove: MoveTest,
): SlicedBuild<ApronShuttleRoute | Omit<LoopFailure, 'obstacle'>> {
  const { length, poseAfter } = createClosedCurve(outline);
  const count = Math.ceil(length / LOOP.sampleM);
  const points: PlanPoint[] = [];
  const yaws: number[] = [];
  let stopIndex = 0; // the point nearest to `finish`
  for (let i = 0; i <= count; i++) {
    if (i % LOOP.samplesPerSlice === 0) yield;
    const { point, yaw } = poseAfter((length * i) / count);
    const isTooSharp = i > 0 && Math.abs(wrapAngle(yaw - yaws[i - 1])) > LOOP.sampleM / MIN_TURNING_RADIUS_M;
    if (isTooSharp || !canMove(point, yaw)) return { p: point, yaw, i, count };
    points.push(point);
    yaws.push(yaw);
    const isOnWayToAircraft = i < LOOP.outwardShare * count;
    if (isOnWayToAircraft && distance(point, finish) < distance(points[stopIndex], finish)) stopIndex = i;
  }
  const cumulative = distancesAlong(points);
  return {
    points,
    yaws,
    cumulative,
    length: cumulative[count],
    remoteDistance: cumulative[stopIndex],
    source: 'apron-model-simulation',
  };
}

/** Returns the pose on a route after `distance` metres. Distances outside the route give its first or last pose. */
export function sampleShuttleRoute(
  { points, yaws, cumulative, length }: ApronShuttleRoute,
  distance: number,
  into = createGroundPose(),
): GroundPose {
  const metres = MathUtils.clamp(distance, 0, length);
  const next = firstIndexAtOrAfter(metres, cumulative);
  const previous = next - 1;
  const gapM = cumulative[next] - cumulative[previous];
  const share = gapM > 0 ? (metres - cumulative[previous]) / gapM : 1;
  const x = points[previous][0] + (points[next][0] - points[previous][0]) * share;
  const z = points[previous][1] + (points[next][1] - points[previous][1]) * share;
  return setGroundPose(into, x, z, yaws[previous] + wrapAngle(yaws[next] - yaws[previous]) * share);
}

/** Binary search in ascending distances. Returns at least 1, and at most the last index. */
function firstIndexAtOrAfter(metres: number, distances: readonly number[]): number {
  let low = 1;
  let high = distances.length - 1;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (distances[middle] < metres) low = middle + 1;
    else high = middle;
  }
  return low;
}
