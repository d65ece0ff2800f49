import { createCostQueue } from '../../aircraft/motion/ground/cost-queue';
import { filletPolyline } from '../../aircraft/motion/ground/path-fillets';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { wrapAngle } from '../../aircraft/motion/motion-units';
import { distance, type PlanPoint, type Polyline, segmentsOf } from '../../core/plan';
import type { ServiceVehicleKind } from '../vehicles/kinds';
import { copyGroundPose, lerpGroundPose, offsetPose, yawTowards } from '../vehicles/motion';
import { findDirectPath } from './direct-curves';
import { createDistanceMap, type DistanceMap } from './distance-map';
import {
  type Clock,
  createPathSearch,
  createSmoothlyGrowingMap,
  FRAME_ITERATIONS,
  finishSearch,
  latticeKey,
  type MoveTest,
  NEIGHBOURS,
  nodesTo,
  type PathSearch,
  SEARCH_RADIUS_M,
  searchClock,
} from './search';
import { createSteeringSearch, FORWARDS, REVERSE } from './steering-search';

export type FleetRouteSearch = PathSearch & {
  phase: 'coarse' | 'validation' | 'steering';
  /**
   * Number of the attempt, from 0. In even attempts the vehicle arrives forwards. In odd ones it drives past the
   * target, and reverses into it.
   */
  attempt: number;
  targetValid: boolean;
};

type FleetRouteSearchOptions = {
  point: PlanPoint;
  yaw: number;
  target: GroundPose;
  canMove: MoveTest;
  /** Whether a single point is free. Cheaper than `canMove`. */
  canPoint?(point: PlanPoint): boolean;
  kind?: ServiceVehicleKind;
  clock?: Clock;
};

/**
 * How a kind of vehicle is steered, in metres. Each path begins and ends with a straight line of `straightEndLengthM`.
 * `avoidedRadiusM` is the distance that a new path keeps from a point at which an earlier path was blocked.
 */
type Handling = { cellM: number; straightEndLengthM: number; bendRadiusM: number; avoidedRadiusM: number };
const USUAL_HANDLING: Handling = { cellM: 6, straightEndLengthM: 8, bendRadiusM: 7, avoidedRadiusM: 2.5 };
const HANDLING: Partial<Record<ServiceVehicleKind, Handling>> = {
  tug: { ...USUAL_HANDLING, cellM: 2, straightEndLengthM: 7 },
  fuel: { ...USUAL_HANDLING, bendRadiusM: 12 },
  baggage: { cellM: 6, straightEndLengthM: 24, bendRadiusM: 16, avoidedRadiusM: 4 },
};

const ATTEMPTS = 4;
/** From this attempt on, paths keep the wide margin. */
const FIRST_ATTEMPT_WITH_WIDE_MARGIN = 2;
const MARGIN_M = { narrow: 1, wide: 2 };
/** Maximum number of grid nodes and tested poses in all attempts together. */
const MAX_GRID_WORK = 8000;
/** If a path turns out to be blocked at a point, the next paths avoid this point. Maximum number of such points. */
const MAX_AVOIDED = 8;
/** Blocked points that are closer to the target than this cannot be avoided, because every path must end there. */
const AVOID_FROM_TARGET_M = 4;
/** The search ignores points that are this much farther from the start than the target is. */
const BEYOND_TARGET_M = 120;
/** Weight of the remaining distance. Above 1, the search is faster, but does not always find the shortest path. */
const GREED = 1.12;
const TIE_BREAK = 1e-9; // makes the search prefer the newer one of two equal nodes
const SEGMENT_STEP_M = 2;
const POSE_STEP_M = 0.5;
const STRAIGHT_RAD = 0.01; // smaller differences between two directions are ignored
const MAX_KINK_RAD = 0.25; // maximum change of yaw between successive poses
const TRAIN_RADIUS_M = 10; // minimum turning radius of a baggage train
const ROUNDING_RAD = 0.002;
/** Maximum number of nodes in the exact search for a baggage train. Successful searches need fewer. */
const MAX_TRAIN_EXPANSIONS = 3000;
/**
 * Near the target, the exact search may end with a direct path: a bend, a straight line and another bend (see
 * `findDirectPath`). The target must be at most `maxDistance` away, and the path at most `maxDetour` longer than that
 * distance. The search prefers one direction, forwards or reverse. A direct path in the other one may be at most
 * `maxInOppositeDirection` long.
 */
const SHORTCUT_M = { maxDistance: 110, maxDetour: 70, maxInOppositeDirection: 40 };

type Node = { column: number; row: number; point: PlanPoint; cost: number; parent: Node | null };

/**
 * The removal of unnecessary corners from a path. `corners` are those that remain. The line between the points with
 * `fromIndex` and `toIndex` is tested next.
 */
type Shortening = { name: 'shortening'; points: Polyline; corners: PlanPoint[]; fromIndex: number; toIndex: number };

/** The test of a path, pose by pose. `ifBlocked` says what the search does if a pose is blocked. */
type Validation = {
  name: 'validation';
  poses: GroundPose[];
  nextIndex: number;
  ifBlocked: 'search the grid' | 'avoid the blocked point';
};

type ExactSearch = { name: 'exact search'; distanceMap: DistanceMap; steeringSearch: PathSearch };

/** What the search does at the moment. */
type Stage = { name: 'grid search' } | Shortening | Validation | ExactSearch;

const PHASES = {
  'grid search': 'coarse',
  shortening: 'coarse',
  validation: 'validation',
  'exact search': 'steering',
} satisfies Record<Stage['name'], FleetRouteSearch['phase']>;

/**
 * Searches for a vehicle's path to an exact pose. Tries a straight line, then a path over a coarse grid with rounded
 * corners, and finally a search that steers the vehicle exactly (`createSteeringSearch`). Tugs only use the last one.
 */
export function createFleetRouteSearch({
  point,
  yaw,
  target: wantedTarget,
  canMove,
  canPoint: isPointFree = (place) => canMove(place, yaw),
  kind = 'tug',
  clock = searchClock,
}: FleetRouteSearchOptions): FleetRouteSearch {
  const start = copyGroundPose({ point, yaw });
  const target = copyGroundPose(wantedTarget);
  // A baggage train cannot reverse, because its carts would fold.
  const canReverse = kind !== 'baggage';
  /**
   * The exact search runs from the target back to the start. There is little room at the target, and a search finds its
   * way out of a tight spot more quickly than into one. For a baggage train, which cannot reverse, it runs from the
   * start to the target.
   */
  const exactSearchBeginsAtTarget = canReverse;
  const { cellM, straightEndLengthM, bendRadiusM, avoidedRadiusM } = HANDLING[kind] ?? USUAL_HANDLING;
  const gridOrigin = offsetPose(start, straightEndLengthM).point;
  const maxFromStartM = Math.max(SEARCH_RADIUS_M, distance(start.point, target.point) + BEYOND_TARGET_M);
  const avoidedPoints: PlanPoint[] = [];
  let blockedPathCount = 0;

  // The state of the current search on the grid. Each attempt begins with a new one.
  let open = createCostQueue<Node>();
  let bestCosts = createSmoothlyGrowingMap<number>();
  let queuedCount = 0;
  let gridGoal: PlanPoint = target.point;
  // Overwritten for every tested point, so that the search allocates no memory for them
  const pointOnSegment: [number, number] = [0, 0];
  const pointBeside: [number, number] = [0, 0];

  let stage: Stage = { name: 'grid search' };
  const search: FleetRouteSearch = Object.assign(createPathSearch(continueStage, FRAME_ITERATIONS, clock), {
    phase: PHASES[stage.name],
    attempt: 0,
    targetValid: canMove(target.point, target.yaw),
  });
  if (!search.targetValid) finishSearch(search, null);
  else if (kind === 'tug') startExactSearch();
  else {
    startAttempt(0);
    // A straight line to the target is tested first. If it is blocked, the attempt that was just prepared goes on.
    if (isOnSameStraightLine(start, target)) {
      startValidation([start, ...posesOnStraightLine(start, target)], { ifBlocked: 'search the grid' });
    }
  }

  function enterStage(nextStage: Stage): void {
    stage = nextStage;
    search.phase = PHASES[nextStage.name];
  }

  /** Does one iteration of the search. */
  function continueStage(): 'pause until next frame' | undefined {
    switch (stage.name) {
      case 'grid search':
        return expandNextNode();
      case 'shortening':
        return testNextShortcut(stage);
      case 'validation':
        validateNextPose(stage);
        return;
      case 'exact search':
        continueExactSearch(stage);
    }
  }

  // ── The grid ──

  /** Starts an attempt on the coarse grid. After the last attempt, starts the exact search. */
  function startAttempt(attempt: number): void {
    search.attempt = attempt;
    if (attempt >= ATTEMPTS) {
      startExactSearch();
      return;
    }
    enterStage({ name: 'grid search' });
    gridGoal = chooseGridGoal(attempt);
    open = createCostQueue();
    bestCosts = createSmoothlyGrowingMap();
    const areBothEndsFree = isFreeWithMargin(gridOrigin) && isFreeWithMargin(gridGoal);
    if (areBothEndsFree) queue({ column: 0, row: 0, point: gridOrigin, cost: 0, parent: null });
    // If an end is blocked, the queue stays empty. The next iteration then finds no node, and starts the next attempt.
  }

  /**
   * Returns where the path on the grid ends. A vehicle that arrives forwards drives on from there in a straight line.
   */
  function chooseGridGoal(attempt: number): PlanPoint {
    return arrivesInReverse(attempt) ? target.point : offsetPose(target, -straightEndLengthM).point;
  }

  function startNextAttempt(): void {
    const attemptsInReverseToSkip = canReverse ? 0 : 1;
    startAttempt(search.attempt + 1 + attemptsInReverseToSkip);
  }

  function queue(node: Node): void {
    bestCosts.set(latticeKey(node.column, node.row), node.cost);
    const estimatedTotalCost = node.cost + GREED * distance(node.point, gridGoal);
    const bonusForNewerNode = TIE_BREAK * queuedCount;
    open.add(estimatedTotalCost - bonusForNewerNode, node);
    queuedCount++;
  }

  function expandNextNode(): 'pause until next frame' | undefined {
    const node = search.expanded < MAX_GRID_WORK ? open.take() : undefined;
    if (!node) {
      startNextAttempt();
      return 'pause until next frame';
    }
    const isOutdated = node.cost !== bestCosts.get(latticeKey(node.column, node.row));
    if (isOutdated) return;
    search.expanded++;
    const isNearGoal = distance(node.point, gridGoal) <= 1.5 * cellM;
    const hasArrived = isNearGoal && isSegmentFree(node.point, gridGoal);
    if (hasArrived) startShortening([...nodesTo(node).map((passed) => passed.point), gridGoal]);
    else queueNeighbours(node);
  }

  function queueNeighbours(node: Node): void {
    for (const [right, down] of NEIGHBOURS) {
      const column = node.column + right;
      const row = node.row + down;
      const cost = node.cost + cellM * Math.hypot(right, down);
      const isCheaper = cost < (bestCosts.get(latticeKey(column, row)) ?? Infinity);
      if (!isCheaper) continue;
      const place: PlanPoint = [gridOrigin[0] + column * cellM, gridOrigin[1] + row * cellM];
      if (distance(place, start.point) > maxFromStartM || !isSegmentFree(node.point, place)) continue;
      queue({ column, row, point: place, cost, parent: node });
    }
  }

  function isSegmentFree(from: PlanPoint, to: PlanPoint): boolean {
    const steps = Math.max(1, Math.ceil(distance(from, to) / SEGMENT_STEP_M));
    for (let step = steps; step >= 1; step--) {
      const share = step / steps;
      pointOnSegment[0] = from[0] + (to[0] - from[0]) * share;
      pointOnSegment[1] = from[1] + (to[1] - from[1]) * share;
      if (!isFreeWithMargin(pointOnSegment)) return false;
    }
    return true;
  }

  /** Whether a point is free, and also the four points that lie one margin away from it. */
  function isFreeWithMargin(place: PlanPoint): boolean {
    if (isNearAvoidedPoint(place) || !isPointFree(place)) return false;
    const [x, z] = place;
    const marginM = marginAt(place);
    return isFreeAt(x + marginM, z) && isFreeAt(x - marginM, z) && isFreeAt(x, z + marginM) && isFreeAt(x, z - marginM);
  }

  function isNearAvoidedPoint(place: PlanPoint): boolean {
    for (const avoidedPoint of avoidedPoints) if (distance(place, avoidedPoint) <= avoidedRadiusM) return true;
    return false;
  }

  function marginAt(place: PlanPoint): number {
    if (search.attempt < FIRST_ATTEMPT_WITH_WIDE_MARGIN) return MARGIN_M.narrow;
    const isNearAnEnd =
      distance(place, start.point) <= straightEndLengthM || distance(place, target.point) <= straightEndLengthM;
    return isNearAnEnd ? MARGIN_M.narrow : MARGIN_M.wide;
  }

  function isFreeAt(x: number, z: number): boolean {
    pointBeside[0] = x;
    pointBeside[1] = z;
    return isPointFree(pointBeside);
  }

  // ── From the grid to a path that the vehicle can drive ──

  function startShortening(points: Polyline): void {
    enterStage({ name: 'shortening', points, corners: [points[0]], fromIndex: 0, toIndex: points.length - 1 });
  }

  /**
   * Removes unnecessary corners from a path: connects each remaining corner to the farthest point that can be reached
   * from it in a straight line. Each call tests one such line.
   */
  function testNextShortcut(shortening: Shortening): 'pause until next frame' | undefined {
    const { points, corners, fromIndex, toIndex } = shortening;
    const isNextPoint = toIndex === fromIndex + 1; // the grid search has already tested the line to it
    const isLineFree = isNextPoint || isSegmentFree(points[fromIndex], points[toIndex]);
    if (!isLineFree) {
      shortening.toIndex--;
      return;
    }
    corners.push(points[toIndex]);
    const lastIndex = points.length - 1;
    const hasReachedEnd = toIndex === lastIndex;
    if (hasReachedEnd) {
      finishShortening(corners);
      return 'pause until next frame';
    }
    shortening.fromIndex = toIndex;
    shortening.toIndex = lastIndex;
  }

  function finishShortening(corners: Polyline): void {
    const path = createDrivablePath(corners);
    if (path) startValidation(path, { ifBlocked: 'avoid the blocked point' });
    else startNextAttempt();
  }

  /** Rounds the corners of a path. Returns null if the bends are too tight for the vehicle. */
  function createDrivablePath(corners: Polyline): GroundPose[] | null {
    if (!arrivesInReverse(search.attempt)) return createPathWithBends(corners, target);
    const beyondTarget = offsetPose(target, straightEndLengthM);
    const path = createPathWithBends(corners, beyondTarget);
    if (!path) return null;
    return [...path, ...posesOnStraightLine(beyondTarget, target)];
  }

  function createPathWithBends(corners: Polyline, end: GroundPose): GroundPose[] | null {
    const line = filletPolyline([start.point, ...corners, end.point], { radius: bendRadiusM, spacing: POSE_STEP_M });
    if (!line || line.length < 2) return null;
    const poses = line.map((place, index) => {
      if (index === 0) return start;
      if (index === line.length - 1) return end;
      return { point: place, yaw: yawTowards(line[index - 1], line[index + 1]) };
    });
    return canSteerAlong(poses) ? poses : null;
  }

  function canSteerAlong(poses: readonly GroundPose[]): boolean {
    return segmentsOf(poses).every(([previous, pose]) => {
      const turn = Math.abs(wrapAngle(pose.yaw - previous.yaw));
      if (kind !== 'baggage') return turn <= MAX_KINK_RAD;
      const maxTrainTurn = distance(pose.point, previous.point) / TRAIN_RADIUS_M + ROUNDING_RAD;
      return turn <= Math.min(MAX_KINK_RAD, maxTrainTurn);
    });
  }

  // ── The full test of each pose ──

  function startValidation(poses: GroundPose[], { ifBlocked }: Pick<Validation, 'ifBlocked'>): void {
    enterStage({ name: 'validation', poses, nextIndex: 0, ifBlocked });
  }

  /** Tests the next pose of a path. After the last pose, the search has succeeded. */
  function validateNextPose(validation: Validation): void {
    const { poses, nextIndex, ifBlocked } = validation;
    const pose = poses[nextIndex];
    search.expanded++;
    if (!canMove(pose.point, pose.yaw)) {
      if (ifBlocked === 'avoid the blocked point') startAttemptAvoiding(pose.point);
      else enterStage({ name: 'grid search' });
      return;
    }
    const isLastPose = nextIndex === poses.length - 1;
    if (isLastPose) finishSearch(search, poses);
    else validation.nextIndex++;
  }

  /** Repeats the attempt, but around the blocked point. Starts the next attempt if the point cannot be avoided. */
  function startAttemptAvoiding(blockedPoint: PlanPoint): void {
    blockedPathCount++;
    const isOnStraightStart = distance(blockedPoint, start.point) <= straightEndLengthM;
    const isAtTarget = distance(blockedPoint, target.point) <= AVOID_FROM_TARGET_M;
    if (blockedPathCount > MAX_AVOIDED || isOnStraightStart || isAtTarget) {
      startNextAttempt();
      return;
    }
    avoidedPoints.push(blockedPoint);
    startAttempt(search.attempt);
  }

  // ── The exact search ──

  function startExactSearch(): void {
    enterStage(
      exactSearchBeginsAtTarget
        ? createExactSearch(target, start, REVERSE)
        : createExactSearch(start, target, FORWARDS),
    );
  }

  function createExactSearch(from: GroundPose, to: GroundPose, direction: 1 | -1): ExactSearch {
    const distanceMap = createDistanceMap(from.point, [findStartOfStraightArrival(to, direction)], isPointFree, clock);
    const steeringSearch = createSteeringSearch({
      point: from.point,
      yaw: from.yaw,
      target: to,
      direction,
      canMove,
      reverseTurns: canReverse,
      minTurnRadius: kind === 'baggage' ? TRAIN_RADIUS_M : undefined,
      limit: kind === 'baggage' ? MAX_TRAIN_EXPANSIONS : undefined,
      guidance: {
        distanceFrom: distanceMap.distanceFrom,
        shortcutFrom: (pose) => findShortcut(pose, to, direction),
        preferredDirection: direction,
      },
      clock,
    });
    return { name: 'exact search', distanceMap, steeringSearch };
  }

  function findShortcut(from: GroundPose, to: GroundPose, direction: 1 | -1): GroundPose[] | null {
    const distanceM = distance(from.point, to.point);
    if (distanceM > SHORTCUT_M.maxDistance) return null;
    const isReversing = direction === REVERSE;
    const maxLengthM = distanceM + SHORTCUT_M.maxDetour;
    const shortcut = findDirectPath(from, to, { isReversing, maxLengthM, canMove });
    if (shortcut || !canReverse) return shortcut;
    const maxOppositeM = SHORTCUT_M.maxInOppositeDirection;
    return findDirectPath(from, to, { isReversing: !isReversing, maxLengthM: maxOppositeM, canMove });
  }

  /**
   * Returns a point from which a vehicle can drive straight to its destination: if possible in `drivingDirection`,
   * otherwise in the opposite one. The exact search heads for this point, because obstacles beside the destination may
   * leave no room to turn there. Returns the destination itself if no straight line is free.
   */
  function findStartOfStraightArrival(destination: GroundPose, drivingDirection: 1 | -1): PlanPoint {
    const usualStart = offsetPose(destination, -drivingDirection * straightEndLengthM);
    if (isStraightLineFree(destination, usualStart)) return usualStart.point;
    const startInOppositeDirection = offsetPose(destination, drivingDirection * straightEndLengthM);
    if (isStraightLineFree(destination, startInOppositeDirection)) return startInOppositeDirection.point;
    return destination.point;
  }

  function isStraightLineFree(from: GroundPose, to: GroundPose): boolean {
    return posesOnStraightLine(from, to).every((pose) => canMove(pose.point, pose.yaw));
  }

  function continueExactSearch({ distanceMap, steeringSearch }: ExactSearch): void {
    const isMapReady = distanceMap.prepare();
    if (!isMapReady) return;
    const expandedBefore = steeringSearch.expanded;
    steeringSearch.step(1);
    search.expanded += steeringSearch.expanded - expandedBefore;
    if (steeringSearch.status === 'pending') return;
    const { path } = steeringSearch;
    if (exactSearchBeginsAtTarget) path?.reverse();
    finishSearch(search, path);
  }

  return search;
}

/** In every second attempt, the vehicle reverses into its target. */
const arrivesInReverse = (attempt: number): boolean => attempt % 2 === 1;

/** Whether a vehicle can reach the target in a straight line, forwards or in reverse. */
function isOnSameStraightLine(start: GroundPose, target: GroundPose): boolean {
  const hasSameYaw = Math.abs(wrapAngle(target.yaw - start.yaw)) < STRAIGHT_RAD;
  if (!hasSameYaw) return false;
  const angleToTarget = Math.abs(wrapAngle(yawTowards(start.point, target.point) - start.yaw));
  const isAhead = angleToTarget < STRAIGHT_RAD;
  const isBehind = Math.PI - angleToTarget < STRAIGHT_RAD;
  const isSamePlace = distance(start.point, target.point) < 1e-6;
  return isAhead || isBehind || isSamePlace;
}

/** Returns the poses of a vehicle that drives straight from one pose to another, without the first pose. */
function posesOnStraightLine(from: GroundPose, to: GroundPose): GroundPose[] {
  const roundingError = 1e-9; // must not add a step
  const steps = Math.max(1, Math.ceil(distance(from.point, to.point) / POSE_STEP_M - roundingError));
  return Array.from({ length: steps }, (_, step) => {
    const { point } = lerpGroundPose(from, to, (step + 1) / steps);
    return { point, yaw: from.yaw };
  });
}
