import { createCostQueue } from '../../aircraft/motion/ground/cost-queue';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { wrapAngle } from '../../aircraft/motion/motion-units';
import { distance, type PlanPoint } from '../../core/plan';
import { copyGroundPose, createGroundPose, lerpGroundPose, offsetPose, setGroundPose } from '../vehicles/motion';
import {
  type Clock,
  createPathSearch,
  createSmoothlyGrowingMap,
  finishSearch,
  latticeKey,
  MAX_EXPANSIONS,
  type MoveTest,
  nodesTo,
  type PathSearch,
  SEARCH_RADIUS_M,
  searchClock,
} from './search';

export type SteeringSearchOptions = {
  point: PlanPoint;
  yaw: number;
  /** Direction in which the vehicle starts: 1 forwards, −1 in reverse. */
  direction?: number;
  canMove: MoveTest;
  /**
   * Distance between a point and the aircraft, metres. A search without a target ends when this reaches
   * EXIT_DISTANCE_M.
   */
  clearance?(point: PlanPoint): number;
  limit?: number;
  target?: GroundPose;
  /** Set to false for baggage trains. They can only reverse at the start, and in a straight line. */
  reverseTurns?: boolean;
  /** Minimum turning radius on the last metres before the target. */
  minTurnRadius?: number;
  /** Guides the search around obstacles. Needed for long paths. */
  guidance?: {
    distanceFrom(point: PlanPoint): number;
    /** Returns a direct path from a pose to the target, or null. */
    shortcutFrom?(pose: GroundPose): GroundPose[] | null;
    /** 1 forwards, −1 in reverse. The other direction costs more. */
    preferredDirection: number;
  };
  clock?: Clock;
};

export const FORWARDS = 1;
export const REVERSE = -1;

/** An arc or a straight line on which a vehicle drives from one node to the next. */
type Arc = {
  /** Length of the arc. */
  distance: number;
  /** FORWARDS or REVERSE. */
  direction: number;
  /** Change of yaw, positive to the left. 0 on a straight line. */
  turn: number;
};

/** A pose that the vehicle can reach from the pose of `parent`, on `arc`. The start has neither. */
type Node = GroundPose & {
  /** Direction in which the vehicle has arrived: FORWARDS or REVERSE. */
  direction: number;
  key: number;
  cost: number;
  parent: Node | null;
  arc: Arc | null;
};

const FULL_ARC_M = 4;
const ARC_LENGTHS_M = [FULL_ARC_M, 2, 1];
const HEADING_STEP = Math.PI / 12; // change of heading on an arc of 4 m, which gives a turning radius of 15.3 m
const ROUNDING_RAD = 0.001;

/** Returns the arcs of one length on which a vehicle can continue: straight ahead, to the left and to the right. */
const listArcs = (length: number, direction: number): Arc[] =>
  [0, 1, -1].map((steering) => ({
    distance: length,
    direction,
    turn: (steering * HEADING_STEP * length) / FULL_ARC_M,
  }));
/** Lists all arcs on which a vehicle can continue, in groups of the same length. */
const listArcsLongestFirst = (preferredDirection: number): Arc[][] =>
  ARC_LENGTHS_M.map((length) => [...listArcs(length, preferredDirection), ...listArcs(length, -preferredDirection)]);
const ARCS_LONGEST_FIRST = {
  afterForwards: listArcsLongestFirst(FORWARDS),
  afterReverse: listArcsLongestFirst(REVERSE),
};

/** Positions of the poses at which an arc is tested, as shares of its length. */
const POSE_SHARES = [1, 2, 3, 4, 5, 6, 7, 8].map((eighths) => eighths / 8);
const CELL_M = { afterFullArc: 2, afterShortArc: 0.5 };
const MAX_HEADINGS = 32; // the search distinguishes fewer headings than this
/**
 * Costs besides the length of a path. `yawErrorM` is added for each radian by which the vehicle's yaw differs from the
 * target's. `greed` is the weight of the remaining distance: the search is faster with a larger weight, but may miss
 * the shortest path.
 */
const COST = { turn: 0.3, directionChange: 5, yawErrorM: 3, greed: 1.15 };
/**
 * Costs of a search that knows the distances to its target (`guidance`). `greed` has the same meaning as in COST. Each
 * metre that is not driven in the preferred direction counts `oppositeDirection` times.
 */
const GUIDED_COST = { greed: 2, oppositeDirection: 2 };
/** A search without a target ends at this distance from the aircraft. */
export const EXIT_DISTANCE_M = 103;
/** If the vehicle is this close to the pose of the target, it drives straight to it. */
const LAST_METRES = { maxM: 1.5, maxTurnRad: 0.27 };
/** The search ignores points that are this much farther from the start than the target is. */
const BEYOND_TARGET_M = 80;

/**
 * Returns the pose of a vehicle after an arc of `length` metres that changes its yaw by `turn`. In reverse, `length` is
 * negative.
 */
export function steerArc(pose: GroundPose, length: number, turn: number, into = createGroundPose()): GroundPose {
  if (Math.abs(turn) < 1e-9) return offsetPose(pose, length, 0, turn, into);
  const yaw = pose.yaw + turn;
  const radius = length / turn;
  const x = pose.point[0] + radius * (Math.sin(yaw) - Math.sin(pose.yaw));
  return setGroundPose(into, x, pose.point[1] + radius * (Math.cos(yaw) - Math.cos(pose.yaw)), yaw);
}

/** Searches for a path that a vehicle can steer, forwards and in reverse (A* over circular arcs). */
export function createSteeringSearch({
  point,
  yaw,
  direction: firstDirection = 1,
  canMove,
  clearance = () => 0,
  limit: maxNodes = MAX_EXPANSIONS,
  target,
  reverseTurns: mayTurnInReverse = true,
  minTurnRadius = 0,
  guidance,
  clock = searchClock,
}: SteeringSearchOptions): PathSearch {
  const start = copyGroundPose({ point, yaw });
  const searchRadiusM = Math.max(SEARCH_RADIUS_M, target ? distance(point, target.point) + BEYOND_TARGET_M : 0);
  const open = createCostQueue<Node>();
  const bestCosts = createSmoothlyGrowingMap<number>();
  const arcEnd = createGroundPose();
  const probe = createGroundPose();
  const search = createPathSearch(expandNextNode, 48, clock);
  const startKey = nodeKeyAfterArc(start, firstDirection, FULL_ARC_M);
  queue({ ...start, direction: firstDirection, key: startKey, cost: 0, parent: null, arc: null });

  /** Returns the key of a pose at the end of an arc. Of all nodes with the same key, only the cheapest one counts. */
  function nodeKeyAfterArc(pose: GroundPose, direction: number, arcLength: number): number {
    const isShortArc = arcLength < FULL_ARC_M;
    // In larger cells, a short arc could end in the cell in which it began.
    const cellM = isShortArc ? CELL_M.afterShortArc : CELL_M.afterFullArc;
    const cell = latticeKey((pose.point[0] - start.point[0]) / cellM, (pose.point[1] - start.point[1]) / cellM);
    const headingSteps = Math.round(wrapAngle(pose.yaw - start.yaw) / HEADING_STEP);
    return packKey(cell, headingSteps, direction === FORWARDS, isShortArc);
  }

  function queue(node: Node): void {
    bestCosts.set(node.key, node.cost);
    open.add(node.cost + estimateRemainingCost(node), node);
  }

  function estimateRemainingCost(from: GroundPose): number {
    if (guidance) return GUIDED_COST.greed * guidance.distanceFrom(from.point);
    return COST.greed * (target ? costToTarget(from, target) : metresToExit(from));
  }

  function costToTarget(from: GroundPose, to: GroundPose): number {
    return distance(from.point, to.point) + COST.yawErrorM * Math.abs(wrapAngle(from.yaw - to.yaw));
  }

  function metresToExit(from: GroundPose): number {
    return Math.max(0, EXIT_DISTANCE_M - clearance(from.point));
  }

  function expandNextNode(): void {
    const node = search.expanded < maxNodes ? open.take() : undefined;
    if (!node) {
      finishSearch(search, null);
      return;
    }
    const isOutdated = node.cost !== bestCosts.get(node.key);
    if (isOutdated) return;
    search.expanded++;
    const pathToGoal = findPathToGoal(node);
    if (pathToGoal) finishSearch(search, [...pathTo(node), ...pathToGoal]);
    else queueArcsFrom(node);
  }

  /**
   * Returns the direct path from a node to the goal, or null if there is none. Without a target, each place that is far
   * enough from the aircraft is a goal. The path is then empty.
   */
  function findPathToGoal(node: Node): GroundPose[] | null {
    if (target) return planLastMetres(node, target) ?? guidance?.shortcutFrom?.(node) ?? null;
    const hasLeftAircraft = clearance(node.point) >= EXIT_DISTANCE_M;
    return hasLeftAircraft ? [] : null;
  }

  /** Returns the path from a node that is close to the target. Null if the node is too far away or the path blocked. */
  function planLastMetres(node: Node, goal: GroundPose): GroundPose[] | null {
    const remainingM = distance(node.point, goal.point);
    const remainingTurn = Math.abs(wrapAngle(goal.yaw - node.yaw));
    if (remainingM > LAST_METRES.maxM || remainingTurn > LAST_METRES.maxTurnRad) return null;
    const maxTurn = minTurnRadius > 0 ? remainingM / minTurnRadius + ROUNDING_RAD : Infinity;
    if (remainingTurn > maxTurn) return null;
    const poses = POSE_SHARES.map((share) => lerpGroundPose(node, goal, share));
    if (!poses.every((pose) => canMove(pose.point, pose.yaw))) return null;
    return [...poses.slice(0, -1), copyGroundPose(goal)]; // without the rounding errors of the last pose
  }

  /** Queues the nodes that can be reached from a node. Shorter arcs are only tried if all longer ones are blocked. */
  function queueArcsFrom(node: Node): void {
    const { afterForwards, afterReverse } = ARCS_LONGEST_FIRST;
    const arcsLongestFirst = node.direction === FORWARDS ? afterForwards : afterReverse;
    for (const arcsOfSameLength of arcsLongestFirst) {
      const hasQueuedArc = queueCheapestArcs(node, arcsOfSameLength);
      const hasRoomForThisLength = hasQueuedArc || canDriveAnyArc(node, arcsOfSameLength);
      if (hasRoomForThisLength) return;
    }
  }

  /**
   * Queues the end of each free arc that reaches its grid cell more cheaply than any arc before. Returns whether any
   * was queued.
   */
  function queueCheapestArcs(node: Node, arcs: readonly Arc[]): boolean {
    let hasQueuedArc = false;
    for (const arc of arcs) {
      poseOnArc(node, arc, 1, arcEnd);
      const key = nodeKeyAfterArc(arcEnd, arc.direction, arc.distance);
      const cost = costAfterArc(node, arc);
      const isCheapest = cost < (bestCosts.get(key) ?? Infinity);
      if (!isCheapest || !canDriveArc(node, arc)) continue;
      const { point: endPoint, yaw: endYaw } = copyGroundPose(arcEnd);
      queue({ point: endPoint, yaw: endYaw, direction: arc.direction, key, cost, parent: node, arc });
      hasQueuedArc = true;
    }
    return hasQueuedArc;
  }

  function costAfterArc(node: Node, { distance: length, direction, turn }: Arc): number {
    const isOppositeDirection = guidance !== undefined && direction !== guidance.preferredDirection;
    let cost = node.cost + length * (isOppositeDirection ? GUIDED_COST.oppositeDirection : 1);
    if (turn !== 0) cost += COST.turn;
    if (direction !== node.direction) cost += COST.directionChange;
    return cost;
  }

  function canDriveAnyArc(node: Node, arcs: readonly Arc[]): boolean {
    for (const arc of arcs) if (canDriveArc(node, arc)) return true;
    return false;
  }

  function canDriveArc(node: Node, arc: Arc): boolean {
    if (arc.direction === REVERSE && !mayReverse(node, arc)) return false;
    const end = poseOnArc(node, arc, 1, probe);
    if (distance(end.point, start.point) > searchRadiusM) return false;
    // Most blocked arcs are blocked at their far end, so that end is tested first.
    for (let index = POSE_SHARES.length - 1; index >= 0; index--) {
      const pose = poseOnArc(node, arc, POSE_SHARES[index], probe);
      if (!canMove(pose.point, pose.yaw)) return false;
    }
    return true;
  }

  /**
   * Whether the vehicle may reverse on an arc. A baggage train can only reverse in a straight line, and only before it
   * has driven forwards. Otherwise its carts would fold.
   */
  function mayReverse(node: Node, arc: Arc): boolean {
    if (mayTurnInReverse) return true;
    const isStraight = arc.turn === 0;
    // A train that has driven forwards never reverses again. So if it is reversing now, it has done so from the start.
    const isAtStartOrReversing = node.parent === null || node.direction === REVERSE;
    return isStraight && isAtStartOrReversing;
  }

  /** Returns the path from the start to a node. */
  function pathTo(last: Node): GroundPose[] {
    const path = [copyGroundPose(start)];
    for (const { parent, arc } of nodesTo(last)) {
      if (parent && arc) path.push(...POSE_SHARES.map((share) => poseOnArc(parent, arc, share)));
    }
    return path;
  }

  return search;
}

/** Combines the properties by which nodes differ into one number. */
function packKey(cell: number, headingSteps: number, isForwards: boolean, isShortArc: boolean): number {
  const cellAndHeading = cell * MAX_HEADINGS + headingSteps;
  return cellAndHeading * 4 + (isForwards ? 2 : 0) + (isShortArc ? 1 : 0);
}

/** Returns the pose of a vehicle that has driven a share of an arc: 0 at its start, 1 at its end. */
const poseOnArc = (
  from: GroundPose,
  { distance: length, direction, turn }: Arc,
  share: number,
  into?: GroundPose,
): GroundPose => steerArc(from, direction * length * share, turn * share, into);
