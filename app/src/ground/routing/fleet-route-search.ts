import { createCostQueue } from '../../aircraft/motion/ground/cost-queue';
import { filletPolyline } from '../../aircraft/motion/ground/path-fillets';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { wrapAngle } from '../../aircraft/motion/motion-units';
import { distance, type PlanPoint, type Polyline } from '../../core/plan';
import type { ServiceVehicleKind } from '../vehicles/kinds';
import { copyGroundPose, lerpGroundPose, offsetPose, yawTowards } from '../vehicles/motion';
import { findDirectPath } from './direct-curves';
import { createRouteGuide, type RouteGuide } from './route-guide';
import {
  type Clock,
  createLatticeMap,
  createPathSearch,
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
import { createSteeringSearch, type SteeringSearch } from './steering-search';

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
 * How a kind of vehicle is steered, in metres. `straightM` is the length of the straight line at both ends of a path.
 * `avoidedRadiusM` is the distance that a new path keeps from a pose that was blocked.
 */
type Handling = { cellM: number; straightM: number; bendRadiusM: number; avoidedRadiusM: number };
const USUAL_HANDLING: Handling = { cellM: 6, straightM: 8, bendRadiusM: 7, avoidedRadiusM: 2.5 };
const HANDLING: Partial<Record<ServiceVehicleKind, Handling>> = {
  tug: { ...USUAL_HANDLING, cellM: 2, straightM: 7 },
  fuel: { ...USUAL_HANDLING, bendRadiusM: 12 },
  baggage: { cellM: 6, straightM: 24, bendRadiusM: 16, avoidedRadiusM: 4 },
};

const ATTEMPTS = 4;
const MARGIN_M = { narrow: 1, wide: 2 };
const MAX_GRID_WORK = 8000;
const MAX_AVOIDED = 8;
const AVOID_FROM_TARGET_M = 4;
const BEYOND_TARGET_M = 120;
const GREED = 1.12;
const NEWER_FIRST = 1e-9; // makes the search prefer the newer one of two equal nodes
const SEGMENT_STEP_M = 2;
const POSE_STEP_M = 0.5;
const STRAIGHT_RAD = 0.01;
const SHARPEST_KINK_RAD = 0.25;
const TRAIN_RADIUS_M = 10;
const ROUNDING_RAD = 0.002;
/** Maximum number of nodes in the search for a baggage train. Successful searches need fewer. */
const MAX_TRAIN_EXPANSIONS = 3000;
const SHORTCUT_M = { maxDistance: 110, detour: 70, inOtherGear: 40 };

type Node = { column: number; row: number; point: PlanPoint; cost: number; parent: Node | null };

/**
 * Searches for a vehicle's path to an exact pose. Tries a straight line, then a path over a coarse grid with rounded
 * corners, and finally a search that steers the vehicle exactly (`createSteeringSearch`). Tugs only use the last one.
 */
export function createFleetRouteSearch({
  point,
  yaw,
  target: wanted,
  canMove,
  canPoint: isPlaceFree = (place) => canMove(place, yaw),
  kind = 'tug',
  clock = searchClock,
}: FleetRouteSearchOptions): FleetRouteSearch {
  const start = copyGroundPose({ point, yaw });
  const target = copyGroundPose(wanted);
  const { cellM, straightM, bendRadiusM, avoidedRadiusM } = HANDLING[kind] ?? USUAL_HANDLING;
  const gridOrigin = offsetPose(start, straightM).point;
  const radius = Math.max(SEARCH_RADIUS_M, distance(start.point, target.point) + BEYOND_TARGET_M);
  const failedPoints: PlanPoint[] = [];
  let bestCosts = createLatticeMap<number>();
  const probe: [number, number] = [0, 0];
  let open = createCostQueue<Node>();
  let queued = 0;
  let goal: PlanPoint = target.point;
  let failures = 0;
  let shortening: { points: Polyline; kept: PlanPoint[]; keptIndex: number; triedIndex: number } | null = null;
  let checking: { poses: GroundPose[]; next: number; isStraightLine: boolean } | null = null;
  let steering: { search: SteeringSearch; guide: RouteGuide; searchesFromTarget: boolean } | null = null;

  const search: FleetRouteSearch = Object.assign(createPathSearch(iterate, FRAME_ITERATIONS, clock), {
    phase: 'coarse' as const,
    attempt: 0,
    targetValid: canMove(target.point, target.yaw),
  });
  if (!search.targetValid) finishSearch(search, null);
  else if (kind === 'tug') startFineSearch();
  else {
    startAttempt(0);
    if (isOnSameStraightLine(start, target)) startValidation([start, ...straightRun(start, target)], true);
  }

  function iterate(): 'pause' | undefined {
    if (steering) return continueFineSearch(steering);
    if (shortening) return shortenPathByOneStep(shortening);
    return checking ? validateNextPose(checking) : searchGrid();
  }

  // ── The grid ──

  function isPointFree(x: number, z: number): boolean {
    probe[0] = x;
    probe[1] = z;
    for (const failedPoint of failedPoints) if (distance(probe, failedPoint) <= avoidedRadiusM) return false;
    const isOnStraight = distance(probe, start.point) <= straightM || distance(probe, target.point) <= straightM;
    const isLaterAttempt = search.attempt >= 2;
    const marginM = isLaterAttempt && !isOnStraight ? MARGIN_M.wide : MARGIN_M.narrow;
    if (!isPlaceFree(probe)) return false;
    for (let side = 0; side < 4; side++) {
      probe[0] = x + NEIGHBOURS[side][0] * marginM;
      probe[1] = z + NEIGHBOURS[side][1] * marginM;
      if (!isPlaceFree(probe)) return false;
    }
    return true;
  }

  function isSegmentFree(from: PlanPoint, to: PlanPoint): boolean {
    const steps = Math.max(1, Math.ceil(distance(from, to) / SEGMENT_STEP_M));
    for (let step = steps; step >= 1; step--) {
      const share = step / steps;
      if (!isPointFree(from[0] + (to[0] - from[0]) * share, from[1] + (to[1] - from[1]) * share)) return false;
    }
    return true;
  }

  function queue(node: Node): void {
    bestCosts.set(latticeKey(node.column, node.row), node.cost);
    open.add(node.cost + GREED * distance(node.point, goal) - NEWER_FIRST * queued++, node);
  }

  /** Starts an attempt on the coarse grid. After the last attempt, starts the exact search. */
  function startAttempt(attempt: number): 'pause' {
    // A baggage train cannot reverse into its target, because its carts would fold.
    const canBackIn = kind !== 'baggage';
    const isForBackingIn = isBackingInAttempt(attempt);
    if (isForBackingIn && !canBackIn) return startAttempt(attempt + 1);
    search.attempt = attempt;
    search.phase = 'coarse';
    if (attempt >= ATTEMPTS) return startFineSearch();
    goal = isForBackingIn ? target.point : offsetPose(target, -straightM).point;
    open = createCostQueue();
    bestCosts = createLatticeMap();
    // If one of them is blocked, the queue stays empty, and the next call starts the next attempt.
    const areBothEndsFree = isPointFree(...gridOrigin) && isPointFree(...goal);
    if (areBothEndsFree) queue({ column: 0, row: 0, point: gridOrigin, cost: 0, parent: null });
    return 'pause';
  }

  function searchGrid(): 'pause' | undefined {
    const node = search.expanded < MAX_GRID_WORK ? open.take() : undefined;
    if (!node) return startAttempt(search.attempt + 1);
    if (node.cost !== bestCosts.get(latticeKey(node.column, node.row))) return;
    search.expanded++;
    if (distance(node.point, goal) <= 1.5 * cellM && isSegmentFree(node.point, goal)) {
      const points = [...nodesTo(node).map((passed) => passed.point), goal];
      shortening = { points, kept: [points[0]], keptIndex: 0, triedIndex: points.length - 1 };
      return;
    }
    for (const [right, down] of NEIGHBOURS) {
      const column = node.column + right;
      const row = node.row + down;
      const cost = node.cost + cellM * Math.hypot(right, down);
      if (cost >= (bestCosts.get(latticeKey(column, row)) ?? Infinity)) continue;
      const place: PlanPoint = [gridOrigin[0] + column * cellM, gridOrigin[1] + row * cellM];
      if (distance(place, start.point) > radius || !isSegmentFree(node.point, place)) continue;
      queue({ column, row, point: place, cost, parent: node });
    }
  }

  /**
   * Removes unnecessary corners from a path: connects each point to the farthest one that can be reached in a straight
   * line. Each call tests one such line.
   */
  function shortenPathByOneStep(way: NonNullable<typeof shortening>): 'pause' | undefined {
    const { points, kept, keptIndex, triedIndex } = way;
    const last = points.length - 1;
    const isNextPoint = triedIndex === keptIndex + 1;
    if (!isNextPoint && !isSegmentFree(points[keptIndex], points[triedIndex])) {
      way.triedIndex--;
      return;
    }
    kept.push(points[triedIndex]);
    way.keptIndex = triedIndex;
    way.triedIndex = last;
    if (triedIndex < last) return;
    shortening = null;
    const poses = createDrivablePath(kept);
    return poses ? startValidation(poses, false) : startAttempt(search.attempt + 1);
  }

  /** Rounds the corners of a path. Returns null if the bends are too tight for the vehicle. */
  function createDrivablePath(corners: Polyline): GroundPose[] | null {
    const backsIn = isBackingInAttempt(search.attempt);
    const end = backsIn ? offsetPose(target, straightM) : target;
    const bends = corners.map(([x, z]): [number, number] => [x, z]);
    const line = filletPolyline([start.point, ...bends, end.point], { radius: bendRadiusM, spacing: POSE_STEP_M });
    if (!line || line.length < 2 || distance(line[0], start.point) > 0.01) return null;
    const poses = line.map((place, index) => {
      if (index === 0) return start;
      return index === line.length - 1 ? end : { point: place, yaw: yawTowards(line[index - 1], line[index + 1]) };
    });
    if (backsIn) poses.push(...straightRun(end, target));
    return canSteerAlong(poses) ? poses : null;
  }

  function canSteerAlong(poses: readonly GroundPose[]): boolean {
    return poses.slice(1).every((pose, index) => {
      const previous = poses[index];
      const turn = Math.abs(wrapAngle(pose.yaw - previous.yaw));
      const maxTrainTurn = distance(pose.point, previous.point) / TRAIN_RADIUS_M + ROUNDING_RAD;
      return turn <= SHARPEST_KINK_RAD && (kind !== 'baggage' || turn <= maxTrainTurn);
    });
  }

  // ── The full test of each pose ──

  function startValidation(poses: GroundPose[], isStraightLine: boolean): 'pause' {
    checking = { poses, next: 0, isStraightLine };
    search.phase = 'validation';
    return 'pause';
  }

  /**
   * Tests the next pose of a path. After the last pose, the search has succeeded. If a pose is blocked, starts another
   * attempt that avoids it.
   */
  function validateNextPose(validation: NonNullable<typeof checking>): undefined {
    const { poses, isStraightLine } = validation;
    const pose = poses[validation.next++];
    search.expanded++;
    if (canMove(pose.point, pose.yaw)) {
      const wasLastPose = validation.next === poses.length;
      if (wasLastPose) finishSearch(search, poses);
      return;
    }
    checking = null;
    search.phase = 'coarse';
    if (isStraightLine) return; // the grid search is already prepared, and continues in the next call
    failures++;
    const canAvoidPoint =
      failures <= MAX_AVOIDED &&
      distance(pose.point, start.point) > straightM &&
      distance(pose.point, target.point) > AVOID_FROM_TARGET_M;
    if (canAvoidPoint) failedPoints.push(pose.point);
    startAttempt(canAvoidPoint ? search.attempt : search.attempt + 1);
  }

  // ── The exact search ──

  /**
   * Starts the exact search. It begins at the target and searches backwards, because there is little room at the
   * target. For a baggage train it begins at the train.
   */
  function startFineSearch(): 'pause' {
    const searchesFromTarget = kind !== 'baggage';
    const [from, to] = searchesFromTarget ? [target, start] : [start, target];
    // A path that is searched backwards is driven in the opposite direction.
    const driveDirection = searchesFromTarget ? -1 : 1;
    const guide = createRouteGuide(from.point, [poseAfterFreeStraight(to, driveDirection).point], isPlaceFree, clock);
    const shortcutFrom = (pose: GroundPose) => {
      const away = distance(pose.point, to.point);
      if (away > SHORTCUT_M.maxDistance) return null;
      const shortcut = findDirectPath(pose, to, driveDirection, away + SHORTCUT_M.detour, canMove);
      const mayChangeDirection = searchesFromTarget; // a baggage train only drives forwards
      if (shortcut || !mayChangeDirection) return shortcut;
      return findDirectPath(pose, to, -driveDirection, SHORTCUT_M.inOtherGear, canMove);
    };
    const trainLimits = { reverseTurns: false, minTurnRadius: TRAIN_RADIUS_M, limit: MAX_TRAIN_EXPANSIONS };
    const fineSearch = createSteeringSearch({
      ...from,
      ...(kind === 'baggage' ? trainLimits : {}),
      target: to,
      direction: driveDirection,
      guidance: { distanceFrom: guide.distanceFrom, shortcutFrom, gear: driveDirection },
      canMove,
      clock,
    });
    steering = { search: fineSearch, guide, searchesFromTarget };
    search.phase = 'steering';
    return 'pause';
  }

  /**
   * Returns the pose of a vehicle after a short straight drive, ahead or back. Returns `pose` itself if both are
   * blocked. The search heads for this place, because there may be an obstacle right beside `pose`.
   */
  function poseAfterFreeStraight(pose: GroundPose, driveDirection: number): GroundPose {
    const oppositeEnd = offsetPose(pose, -driveDirection * straightM);
    const endInDriveDirection = offsetPose(pose, driveDirection * straightM);
    const isReachable = (end: GroundPose) => straightRun(pose, end).every(({ point, yaw }) => canMove(point, yaw));
    return [oppositeEnd, endInDriveDirection].find(isReachable) ?? pose;
  }

  function continueFineSearch({
    search: fineSearch,
    guide,
    searchesFromTarget,
  }: NonNullable<typeof steering>): undefined {
    if (!guide.prepare()) return;
    const before = fineSearch.expanded;
    fineSearch.step(1);
    search.expanded += fineSearch.expanded - before;
    if (fineSearch.status !== 'pending')
      finishSearch(search, searchesFromTarget ? (fineSearch.path?.reverse() ?? null) : fineSearch.path);
  }

  return search;
}

const isBackingInAttempt = (attempt: number): boolean => attempt % 2 === 1;

/** Whether a vehicle can reach the target in a straight line, forwards or in reverse. */
function isOnSameStraightLine(start: GroundPose, target: GroundPose): boolean {
  const bearing = Math.abs(wrapAngle(yawTowards(start.point, target.point) - start.yaw));
  const isAheadOrBehind =
    Math.min(bearing, Math.PI - bearing) < STRAIGHT_RAD || distance(start.point, target.point) < 1e-6;
  const hasSameYaw = Math.abs(wrapAngle(target.yaw - start.yaw)) < STRAIGHT_RAD;
  return isAheadOrBehind && hasSameYaw;
}

/** Returns the poses of a straight line, without the first one. */
function straightRun(from: GroundPose, to: GroundPose): GroundPose[] {
  const steps = Math.max(1, Math.ceil(distance(from.point, to.point) / POSE_STEP_M - 1e-9));
  return Array.from({ length: steps }, (_, step) => ({
    ...lerpGroundPose(from, to, (step + 1) / steps),
    yaw: from.yaw,
  }));
}
