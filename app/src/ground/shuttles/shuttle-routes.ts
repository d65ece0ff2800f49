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
  edgesOf,
  lerpPlanPoint,
  midpoint,
  type PlanPoint,
  type Polyline,
  resample,
} from '../../core/plan';
import type { SlicedBuild } from '../../scene/blocks/geometry/sliced-build';
import { boundsContain } from '../routing/plan-cells';
import { latticeKey, type MoveTest, NEIGHBOURS, nodesTo } from '../routing/search';
import { createGroundPose, offsetPose, setGroundPose, yawTowards } from '../vehicles/motion';
import {
  createCircleFootprintFunction,
  createPlannedBusFootprintFunction,
  createShuttleDrivableAreaInSlices,
  type FootprintFunction,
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

/**
 * Where a bus cannot drive on a loop: the first such pose, with its index `i` among the `count` poses of the loop.
 * `obstacle` is true if a building, an aircraft or a vehicle is in the way.
 */
type LoopFailure = { p: PlanPoint; yaw: number; i: number; count: number; obstacle: boolean };
type ShuttleRouteFailure = {
  error:
    | 'start' // no room to turn near the lounge
    | 'finish' // no room to turn near the aircraft
    | 'range' // the lounge and the aircraft are too far apart
    | 'grid-endpoint' // one of the two turning places is not free on the search grid
    | 'connection' // there is no path between the turning places
    | 'short-route' // the turning places are too close together
    | 'swept-envelope'; // a bus cannot drive on any of the loops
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
  /** The only point at which the bus may stop. Used if there are no `targets`. */
  target?: PlanPoint;
  /** The aircraft that the bus serves. */
  owner: Footprint;
  /**
   * Other aircraft, vehicles and people that stand on the apron now. If there is no route around them, the route leads
   * through them, and the bus must wait there until they have gone.
   */
  obstacles?: readonly Footprint[];
};

// A bus drives on a loop: on one lane from the lounge to the aircraft, through a half circle, on a second lane back to
// the lounge, and through another half circle. The planner first finds the line between the two lanes, and then draws
// the loop around it.

/**
 * The circles in which a bus turns, near the lounge and near the aircraft. Their centres are searched on rings around
 * the lounge and around the bus stop. The rings are `ringM` apart, and the largest ones have the radii `fromLoungeM`
 * and `fromStopM`.
 */
const TURNING = { radiusM: 22, ringM: 8, pointsOnRing: 24, fromLoungeM: 176, fromStopM: 32 };
/** Maximum distance between the turning places at the lounge and at the aircraft. */
const MAX_DISTANCE_M = 1500;
/**
 * The grid on which the planner searches for the line between the lanes of the loop. It reaches `aroundM` beyond the
 * two turning places. Around each point of the line, `freeRadiusM` must be free.
 */
const GRID = { cellM: 2, aroundM: 250, freeRadiusM: 1.8, maxExpanded: 40_000, minPointCount: 4, greed: 1.25 };
/** Distance that a bus must keep from obstacles when its route is planned. */
const MARGIN_M = 0.15;
/**
 * Possible bus stops at an aircraft. `sharesOfLength` are positions ahead of the aircraft's middle, as shares of its
 * length. `besideM` is the distance to the left of the fuselage.
 */
const STOPS = { sharesOfLength: [0.05, 0.4, -0.25, 1], besideM: 32 };
/** Minimum turning radius of a bus. */
const MIN_TURNING_RADIUS_M = 5;
/**
 * Number of times that the line between the lanes is smoothed. The values are tried in this order, until a bus can
 * drive on the loop.
 */
const SMOOTHING_ROUNDS_TO_TRY = [12, 6, 3];
/**
 * The points of the half circle at each end of the loop, as angles in radians. The middle of the half circle, which is
 * the end of the loop, is at 0.
 */
const HALF_CIRCLE_ANGLES = [-90, -60, -30, 0, 30, 60, 90].map((degrees) => (degrees * Math.PI) / 180);
/**
 * Distances between neighbouring points: on a straight line that is tested for obstacles, and on the line that runs in
 * the middle between the two lanes of the loop.
 */
const POINT_EVERY_M = { onTestedLine: 3, onLineBetweenLanes: 4 };
/** Distance of each lane from the line between the lanes: at the two ends of that line, and far away from them. */
type LaneOffsets = { atEndsM: number; usualM: number };
/** Possible lane offsets, tried in this order until a bus can drive on the loop. */
const LANE_OFFSETS_TO_TRY: readonly LaneOffsets[] = [
  { atEndsM: 6, usualM: 1.45 },
  { atEndsM: 6, usualM: 0 },
  { atEndsM: 4, usualM: 0 },
];
const LOOP = {
  /** The lanes move apart over the last metres before each half circle, to make room for it. */
  lanesMoveApartOverM: 36,
  /** Distance from an end of the line between the lanes to the end of the loop there. */
  endsBeyondLineM: 12,
  sampleM: 0.75,
  samplesPerSlice: 12,
  /** Share of the loop that counts as the way to the aircraft. The bus stop must be on this part. */
  outwardShare: 0.7,
  /** Minimum distance along the loop from its start to the bus stop. */
  minToStopM: 20,
};
/** Additional room on each side of the line between the lanes, for the lanes themselves. */
const ROOM_FOR_LANES_M = 2;
/** The shapes that the planner tests for obstacles. Some include room for both lanes (`ROOM_FOR_LANES_M`). */
const AREAS = {
  turningCircle: createCircleFootprintFunction(TURNING.radiusM),
  endOfLoop: createCircleFootprintFunction(LOOP.endsBeyondLineM + ROOM_FOR_LANES_M),
  gridPoint: createCircleFootprintFunction(GRID.freeRadiusM),
  gridPointWithLanes: createCircleFootprintFunction(GRID.freeRadiusM + ROOM_FOR_LANES_M),
  bus: createPlannedBusFootprintFunction(MARGIN_M),
  busWithLanes: createPlannedBusFootprintFunction(MARGIN_M + ROOM_FOR_LANES_M),
};
/** For areas that are circles. */
const ANY_YAW = 0;
const NO_OBSTACLES: readonly Footprint[] = [];

/** Returns the points at which a bus may stop beside an aircraft, best first. All are to the left of the fuselage. */
export const busStopsAt = (aircraft: GroundPose, { length, width }: AircraftProfile): PlanPoint[] =>
  STOPS.sharesOfLength.map((share) => offsetPose(aircraft, share * length, -width / 2 - STOPS.besideM).point);

export const isShuttleRoute = (result: object): result is ApronShuttleRoute => 'points' in result;

/**
 * Plans the loop of a bus between a lounge and an aircraft, in time slices. If there is no loop around the obstacles
 * that stand on the apron now, plans one that ignores them.
 */
export function* apronShuttleRouteSteps(options: ShuttleRouteOptions): SlicedBuild<ShuttleRouteResult> {
  const { obstacles = NO_OBSTACLES } = options;
  const result = yield* planLoopToAnyStop(options, obstacles);
  const hasObstacles = obstacles.length > 0;
  if (isShuttleRoute(result) || !hasObstacles) return result;
  const routeThroughObstacles = yield* planLoopToAnyStop(options, NO_OBSTACLES);
  return routeThroughObstacles; // the bus waits in front of each obstacle until it has gone
}

/** Returns the loop to the first bus stop that can be reached. If there is none, returns why the last stop failed. */
function* planLoopToAnyStop(
  options: ShuttleRouteOptions,
  obstacles: readonly Footprint[],
): SlicedBuild<ShuttleRouteResult> {
  const { target: onlyStop, targets: busStops = onlyStop ? [onlyStop] : [] } = options;
  let lastFailure: ShuttleRouteFailure = { error: 'finish' };
  for (const busStop of busStops) {
    const result = yield* planLoop(options, busStop, obstacles);
    if (isShuttleRoute(result)) return result;
    lastFailure = result;
  }
  return lastFailure;
}

/**
 * Creates the tests of where a bus can drive. The tested areas must be paved, and free of buildings, of the aircraft
 * that the bus serves and of `obstacles`.
 */
function createDrivingTests(
  { data, standLayout, owner: servedAircraft }: ShuttleRouteOptions,
  obstacles: readonly Footprint[],
) {
  const hasObstacles = obstacles.length > 0;
  const aircraftAndObstacles = [servedAircraft, ...obstacles];
  /** Whether an area is paved, and free of buildings and of `occupied`. */
  const isDrivable = (areaAt: FootprintFunction, point: PlanPoint, yaw: number, occupied = aircraftAndObstacles) =>
    isShuttlePoseClear(data, standLayout, point, yaw, occupied, areaAt);

  /** Whether both lanes of the loop fit between the buildings and the obstacles. Only tested if there are obstacles. */
  const haveLanesRoom = (areaWithLanesAt: FootprintFunction, point: PlanPoint, yaw: number) =>
    !hasObstacles || standLayout.clear(areaWithLanesAt(point, yaw), obstacles);

  /** Whether a bus can turn at this point. */
  function canTurn(point: PlanPoint): boolean {
    if (!isDrivable(AREAS.turningCircle, point, ANY_YAW, [servedAircraft])) return false;
    // The loop only needs the inner part of the circle, so obstacles may stand in the rest.
    return !hasObstacles || isDrivable(AREAS.endOfLoop, point, ANY_YAW);
  }

  /** Whether the line between the lanes of the loop can lead over this point. */
  const canPass = (point: PlanPoint): boolean =>
    isDrivable(AREAS.gridPoint, point, ANY_YAW) && haveLanesRoom(AREAS.gridPointWithLanes, point, ANY_YAW);

  /** Whether the line between the lanes of the loop can lead over this point in this direction. */
  const canPassInDirection = (point: PlanPoint, yaw: number): boolean =>
    isDrivable(AREAS.bus, point, yaw) && haveLanesRoom(AREAS.busWithLanes, point, yaw);

  /**
   * Whether a bus can be at this pose of the finished loop. `AREAS.bus` is shorter than a bus, so the real footprint is
   * tested, too.
   */
  const canDriveOnLoop = (point: PlanPoint, yaw: number): boolean =>
    isDrivable(AREAS.bus, point, yaw) && isBusClear(point, yaw, aircraftAndObstacles);

  return { canTurn, canPass, canPassInDirection, canDriveOnLoop };
}

/** Plans the loop of a bus between the lounge and one bus stop at the aircraft. */
function* planLoop(
  options: ShuttleRouteOptions,
  busStop: PlanPoint,
  obstacles: readonly Footprint[],
): SlicedBuild<ShuttleRouteResult> {
  const { data, standLayout, lounge, owner: servedAircraft } = options;
  const { canTurn, canPass, canPassInDirection, canDriveOnLoop } = createDrivingTests(options, obstacles);
  const { roadPoint } = yield* createShuttleDrivableAreaInSlices(data);
  const start = yield* searchOnRings(lounge.center, TURNING.fromLoungeM, canTurn);
  if (!start) return { error: 'start' };
  const finish = yield* searchOnRings(busStop, TURNING.fromStopM, canTurn);
  if (!finish) return { error: 'finish' };
  if (distance(start, finish) > MAX_DISTANCE_M) return { error: 'range' };

  const gridPath = yield* searchGrid(start, finish, canPass);
  if ('error' in gridPath) return gridPath;
  const corners = yield* straighten(gridPath, canPassInDirection);
  const directLine = resample(corners, POINT_EVERY_M.onLineBetweenLanes);
  const lineAlongRoads = directLine.map((point, index) => (index === 0 ? point : roadPoint(point)));

  const failures: LoopFailure[] = [];
  for (const outline of candidateLoopOutlines([lineAlongRoads, directLine])) {
    yield;
    const loop = yield* sampleLoop(outline, finish, canDriveOnLoop);
    if (!isShuttleRoute(loop)) {
      const obstacle = !standLayout.clear(shuttleEnvelope(loop.p, loop.yaw), [servedAircraft, ...obstacles]);
      failures.push({ ...loop, obstacle });
      continue;
    }
    const isStopAwayFromLounge = loop.remoteDistance > LOOP.minToStopM;
    if (isStopAwayFromLounge) return loop;
  }
  return { error: 'swept-envelope', start, finish, failures };
}

/**
 * Yields the outlines of loops around the given lines between the lanes, best first: with each number of smoothing
 * rounds, and each distance of the lanes.
 */
function* candidateLoopOutlines(linesBetweenLanes: readonly Polyline[]): Generator<PlanPoint[]> {
  for (const rounds of SMOOTHING_ROUNDS_TO_TRY) {
    for (const line of linesBetweenLanes) {
      const smoothedLine = smoothLine(line, rounds);
      for (const laneOffsets of LANE_OFFSETS_TO_TRY) yield loopOutlineAround(smoothedLine, laneOffsets);
    }
  }
}

/** Returns the first suitable point on rings of growing radius around a point. */
function* searchOnRings(
  center: PlanPoint,
  maxRadiusM: number,
  isSuitable: (point: PlanPoint) => boolean,
): SlicedBuild<PlanPoint | undefined> {
  for (let radius = 0; radius <= maxRadiusM; radius += TURNING.ringM) {
    const pointCount = radius === 0 ? 1 : TURNING.pointsOnRing;
    for (let index = 0; index < pointCount; index++) {
      const angle = (index * 2 * Math.PI) / TURNING.pointsOnRing;
      const point: PlanPoint = [center[0] + radius * Math.cos(angle), center[1] + radius * Math.sin(angle)];
      if (isSuitable(point)) return point;
    }
    yield;
  }
  return undefined;
}

/** Searches a grid (A*) for a path from `start` to `finish`. It becomes the line between the lanes of the loop. */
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
  const testedCells = new Map<number, boolean>();
  /** Whether a cell is on the grid, and free. Tests each cell only once. */
  function isFree(column: number, row: number): boolean {
    const key = latticeKey(column, row);
    const earlierResult = testedCells.get(key);
    if (earlierResult !== undefined) return earlierResult;
    const point = pointOf(column, row);
    const isOnGrid = boundsContain(bounds, point[0], point[1]);
    const result = isOnGrid && isPointFree(point);
    testedCells.set(key, result);
    return result;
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
      if (isEnd) return point;
      const middleOfNeighbours = midpoint(points[index - 1], points[index + 1]);
      return midpoint(point, middleOfNeighbours);
    });
  }
  return resample(smoothed, POINT_EVERY_M.onLineBetweenLanes);
}

/** Removes unnecessary corners: connects each corner to the farthest point that a bus can reach in a straight line. */
function* straighten(path: Polyline, canMove: MoveTest): SlicedBuild<PlanPoint[]> {
  const isStraightLineFree = (from: PlanPoint, to: PlanPoint) =>
    resample([from, to], POINT_EVERY_M.onTestedLine).every((point) => canMove(point, yawTowards(from, to)));
  const corners = [path[0]];
  const lastIndex = path.length - 1;
  let cornerIndex = 0;
  while (cornerIndex < lastIndex) {
    let nextIndex = lastIndex;
    while (nextIndex > cornerIndex + 1 && !isStraightLineFree(path[cornerIndex], path[nextIndex])) {
      nextIndex--;
      yield;
    }
    corners.push(path[nextIndex]);
    cornerIndex = nextIndex;
    yield;
  }
  return corners;
}

/** Returns the outline of the loop around the line between its lanes, with rounded corners. */
function loopOutlineAround(lineBetweenLanes: Polyline, laneOffsets: LaneOffsets): PlanPoint[] {
  const distances = distancesAlong(lineBetweenLanes);
  const lengthM = distances[distances.length - 1];
  const poses = posesAlong(lineBetweenLanes);
  const offsetsM = distances.map((metres) => laneOffsetAt(Math.min(metres, lengthM - metres), laneOffsets));
  const rightLane = poses.map((pose, index) => offsetPose(pose, 0, offsetsM[index]).point);
  const leftLane = poses.map((pose, index) => offsetPose(pose, 0, -offsetsM[index]).point);
  const outline = [
    ...rightLane,
    ...halfCircleAtEndOfLine(poses[poses.length - 1], 'ahead', laneOffsets.atEndsM),
    ...leftLane.reverse(),
    ...halfCircleAtEndOfLine(poses[0], 'behind', laneOffsets.atEndsM),
  ];
  return cutCorners(cutCorners(outline));
}

/** Returns a pose for each point of a line. Its yaw is the direction from the previous point to the next one. */
const posesAlong = (line: Polyline): GroundPose[] =>
  line.map((point, index) => {
    const previousPoint = line[index - 1] ?? point;
    const nextPoint = line[index + 1] ?? point;
    return { point, yaw: yawTowards(previousPoint, nextPoint) };
  });

/** Returns the distance of a lane from the line between the lanes. It grows towards the ends of that line. */
function laneOffsetAt(metresFromEnd: number, { atEndsM, usualM }: LaneOffsets): number {
  const closenessToEnd = Math.max(0, 1 - metresFromEnd / LOOP.lanesMoveApartOverM); // 1 at the end
  return usualM + (atEndsM - usualM) * closenessToEnd;
}

/**
 * Returns the half circle that connects the two lanes at an end of the loop. `endPose` is the last pose of the line
 * between the lanes if `side` is 'ahead', and its first pose if `side` is 'behind'.
 */
function halfCircleAtEndOfLine(endPose: GroundPose, side: 'ahead' | 'behind', radiusM: number): PlanPoint[] {
  const outwards = side === 'ahead' ? 1 : -1;
  return HALF_CIRCLE_ANGLES.map((angle) => {
    const metresFromEndOfLoop = radiusM * (1 - Math.cos(angle));
    const metresOutwards = LOOP.endsBeyondLineM - metresFromEndOfLoop;
    // Ahead of the line, the points lead from the right lane to the left one. Behind the line, they lead back.
    const metresToRight = -outwards * radiusM * Math.sin(angle);
    return offsetPose(endPose, outwards * metresOutwards, metresToRight).point;
  });
}

/** Cuts off all corners of a closed line: only the middle half of each edge is kept. */
const cutCorners = (ring: Polyline): PlanPoint[] =>
  edgesOf(ring).flatMap(([from, to]) => [lerpPlanPoint(from, to, 0.25), lerpPlanPoint(from, to, 0.75)]);

/**
 * Creates a smooth closed curve through the corners of an outline. `poseAfter` returns the pose of a bus
 * that has driven this distance on it.
 */
function createClosedCurve(outline: Polyline): { length: number; poseAfter(metres: number): GroundPose } {
  const corners = outline.map(([x, z]) => new Vector3(x, 0, z));
  const isClosed = true;
  const curve = new CatmullRomCurve3(corners, isClosed, 'centripetal');
  // The corners are close together, so distances along the outline are nearly the same as distances along the curve.
  const cornerDistances = distancesAlong([...outline, outline[0]]);
  return {
    length: cornerDistances[outline.length],
    poseAfter(metres) {
      const nextCorner = edgeEndIndexAt(metres, cornerDistances);
      const previousCorner = nextCorner - 1;
      const edgeLengthM = cornerDistances[nextCorner] - cornerDistances[previousCorner];
      const shareOfEdge = edgeLengthM > 0 ? (metres - cornerDistances[previousCorner]) / edgeLengthM : 0;
      const shareOfCurve = (previousCorner + shareOfEdge) / outline.length; // the curve gives each edge the same share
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
  const maxTurnRad = LOOP.sampleM / MIN_TURNING_RADIUS_M; // from one pose to the next
  const points: PlanPoint[] = [];
  const yaws: number[] = [];
  let stopIndex = 0; // the point nearest to `finish`
  for (let i = 0; i <= count; i++) {
    if (i % LOOP.samplesPerSlice === 0) yield;
    const { point, yaw } = poseAfter((length * i) / count);
    const turnRad = i === 0 ? 0 : Math.abs(wrapAngle(yaw - yaws[i - 1]));
    const isTooSharp = turnRad > maxTurnRad;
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
  const next = edgeEndIndexAt(metres, cumulative);
  const previous = next - 1;
  const gapM = cumulative[next] - cumulative[previous];
  const shareOfGap = gapM > 0 ? (metres - cumulative[previous]) / gapM : 1;
  const x = points[previous][0] + (points[next][0] - points[previous][0]) * shareOfGap;
  const z = points[previous][1] + (points[next][1] - points[previous][1]) * shareOfGap;
  return setGroundPose(into, x, z, yaws[previous] + wrapAngle(yaws[next] - yaws[previous]) * shareOfGap);
}

/**
 * Finds the edge of a line that lies `metres` from the line's start (binary search). Returns the index of the point at
 * which this edge ends, which is at least 1. `distances` has the distance of each point from the line's start.
 */
function edgeEndIndexAt(metres: number, distances: readonly number[]): number {
  let low = 1;
  let high = distances.length - 1;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (distances[middle] < metres) low = middle + 1;
    else high = middle;
  }
  return low;
}
