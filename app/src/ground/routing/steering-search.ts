import { createCostQueue } from '../../aircraft/motion/ground/cost-queue';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { wrapAngle } from '../../aircraft/motion/motion-units';
import { distance, type PlanPoint } from '../../core/plan';
import { copyGroundPose, createGroundPose, lerpGroundPose, offsetPose, setGroundPose } from '../vehicles/motion';
import {
  type Clock,
  createLargeMap,
  createPathSearch,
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

/** A pose that the vehicle can reach on an arc from the pose of `parent`. */
type Node = GroundPose & {
  /** Direction in which the vehicle drives on the arc: 1 forwards, −1 in reverse. */
  direction: number;
  /** Change of yaw since the parent node. */
  turn: number;
  /** Length of the arc. */
  distance: number;
  key: number;
  cost: number;
  parent: Node | null;
};

const FULL_ARC_M = 4;
const ARCS_M = [FULL_ARC_M, 2, 1];
const HEADING_STEP = Math.PI / 12; // change of heading on an arc of 4 m, which gives a turning radius of 15.3 m
const ROUNDING_RAD = 0.001;
/**
 * The arcs on which a vehicle can continue from a node: straight ahead (0), to the left (1) or to the right (−1), in
 * the same direction as before or in the opposite one.
 */
const ARC_CHOICES = [false, true].flatMap((changesDirection) =>
  [0, 1, -1].map((steering) => ({ changesDirection, steering })),
);
/** Each arc is tested at this many poses. */
const POSES_PER_ARC = 8;
/** Positions of these poses, as shares of the arc's length. */
const POSE_SHARES = Array.from({ length: POSES_PER_ARC }, (_, index) => (index + 1) / POSES_PER_ARC);
const CELL_M = { afterFullArc: 2, afterShortArc: 0.5 };
/**
 * A node's key combines its cell, its heading and its variant into one number. The variant tells the direction, and
 * whether the arc was short. These are the numbers of possible headings and variants.
 */
const KEY = { headings: 32, variants: 4 };
/**
 * Costs besides the length of a path. `yawErrorM` is for each radian between the yaws of a pose and of the target.
 * `greed` is the weight of the remaining distance: the search is faster with a larger weight, but may miss the shortest
 * path.
 */
const COST = { turn: 0.3, directionChange: 5, yawErrorM: 3, greed: 1.15 };
/**
 * Costs of a search with `guidance`. `oppositeDirection` is the factor for metres that are not driven in the preferred
 * direction.
 */
const GUIDED_COST = { greed: 2, oppositeDirection: 2 };
/** A search without a target ends at this distance from the aircraft. */
export const EXIT_DISTANCE_M = 103;
/** From this close to the target, the vehicle drives straight to it. */
const FINAL_APPROACH = { maxM: 1.5, maxTurnRad: 0.27 };
/** A path may lead this much farther from the start than the target is. */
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
  limit = MAX_EXPANSIONS,
  target,
  reverseTurns: mayTurnInReverse = true,
  minTurnRadius = 0,
  guidance,
  clock = searchClock,
}: SteeringSearchOptions): PathSearch {
  const start = copyGroundPose({ point, yaw });
  const searchRadiusM = Math.max(SEARCH_RADIUS_M, target ? distance(point, target.point) + BEYOND_TARGET_M : 0);
  const open = createCostQueue<Node>();
  const bestCosts = createLargeMap<number>();
  const arcEnd = createGroundPose();
  const probe = createGroundPose();
  const search = createPathSearch(iterate, 48, clock);
  const startKey = keyOf(start, firstDirection, false);
  queue({ ...start, direction: firstDirection, turn: 0, distance: 0, key: startKey, cost: 0, parent: null });

  function keyOf(pose: GroundPose, direction: number, isShortArc: boolean): number {
    const cellM = isShortArc ? CELL_M.afterShortArc : CELL_M.afterFullArc;
    const cell = latticeKey((pose.point[0] - start.point[0]) / cellM, (pose.point[1] - start.point[1]) / cellM);
    const heading = Math.round(wrapAngle(pose.yaw - start.yaw) / HEADING_STEP);
    const variant = (direction > 0 ? 2 : 0) + (isShortArc ? 1 : 0);
    return (cell * KEY.headings + heading) * KEY.variants + variant;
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

  function iterate(): undefined {
    const node = search.expanded < limit ? open.take() : undefined;
    if (!node) return finishSearch(search, null);
    const isOutdated = node.cost !== bestCosts.get(node.key);
    if (isOutdated) return;
    search.expanded++;
    const finalPoses = finalPosesFrom(node);
    if (finalPoses) return finishSearch(search, [...pathTo(node), ...finalPoses]);
    for (const length of ARCS_M) {
      const hasDrivableArc = queueArcsFrom(node, length);
      if (hasDrivableArc) return;
    }
  }

  /** Returns the rest of the path if the search can end at this node, otherwise null. */
  function finalPosesFrom(node: Node): GroundPose[] | null {
    if (target) return finalApproach(node, target) ?? guidance?.shortcutFrom?.(node) ?? null;
    return clearance(node.point) >= EXIT_DISTANCE_M ? [] : null;
  }

  /** Returns the path from a node that is close to the target. Null if the node is too far away or the path blocked. */
  function finalApproach(node: Node, goal: GroundPose): GroundPose[] | null {
    const remainingM = distance(node.point, goal.point);
    const remainingTurn = Math.abs(wrapAngle(goal.yaw - node.yaw));
    if (remainingM > FINAL_APPROACH.maxM || remainingTurn > FINAL_APPROACH.maxTurnRad) return null;
    const maxTurn = minTurnRadius > 0 ? remainingM / minTurnRadius + ROUNDING_RAD : Infinity;
    if (remainingTurn > maxTurn) return null;
    const poses = POSE_SHARES.map((share) => lerpGroundPose(node, goal, share));
    if (!poses.every((pose) => canMove(pose.point, pose.yaw))) return null;
    return [...poses.slice(0, -1), copyGroundPose(goal)]; // without the rounding errors of the last pose
  }

  /**
   * Whether the vehicle can reverse from a node. A baggage train can only reverse in a straight line, and only before
   * it has driven forwards. Otherwise its carts would fold.
   */
  function canReverse(node: Node, isBend: boolean): boolean {
    if (mayTurnInReverse) return true;
    const hasDrivenForwards = node.parent !== null && node.direction > 0;
    return !isBend && !hasDrivenForwards;
  }

  /**
   * Adds the nodes that can be reached from here on arcs of this length. Returns false if all these arcs are blocked.
   */
  function queueArcsFrom(node: Node, length: number): boolean {
    let hasDrivableArc = false;
    for (const { changesDirection, steering } of ARC_CHOICES) {
      const direction = changesDirection ? -node.direction : node.direction;
      const isBend = steering !== 0;
      if (direction < 0 && !canReverse(node, isBend)) continue;
      const signedLength = direction * length;
      const turn = (steering * HEADING_STEP * length) / FULL_ARC_M;
      steerArc(node, signedLength, turn, arcEnd);
      if (distance(arcEnd.point, start.point) > searchRadiusM) continue;

      const key = keyOf(arcEnd, direction, length < FULL_ARC_M);
      const cost = costAfterArc(node, length, direction, isBend, changesDirection);
      const isCheapestToCell = cost < (bestCosts.get(key) ?? Infinity);
      // An arc that is not the cheapest way to its cell is never added. It is only tested while no drivable arc has been
      // found, because this function returns whether there is one.
      const needsTest = isCheapestToCell || !hasDrivableArc;
      if (!needsTest || !canDriveArc(node, signedLength, turn)) continue;
      hasDrivableArc = true;
      if (!isCheapestToCell) continue;
      const end = copyGroundPose(arcEnd);
      queue({ point: end.point, yaw: end.yaw, direction, turn, distance: length, key, cost, parent: node });
    }
    return hasDrivableArc;
  }

  function costAfterArc(
    from: Node,
    length: number,
    direction: number,
    isBend: boolean,
    changesDirection: boolean,
  ): number {
    const isOppositeDirection = guidance !== undefined && direction !== guidance.preferredDirection;
    let cost = from.cost + length * (isOppositeDirection ? GUIDED_COST.oppositeDirection : 1);
    if (isBend) cost += COST.turn;
    if (changesDirection) cost += COST.directionChange;
    return cost;
  }

  function canDriveArc(from: GroundPose, length: number, turn: number): boolean {
    // Most blocked arcs are blocked at their far end, so that end is tested first.
    for (let pose = POSES_PER_ARC; pose >= 1; pose--) {
      steerArc(from, (length * pose) / POSES_PER_ARC, (turn * pose) / POSES_PER_ARC, probe);
      if (!canMove(probe.point, probe.yaw)) return false;
    }
    return true;
  }

  /** Returns the path from the start to a node. */
  function pathTo(last: Node): GroundPose[] {
    return nodesTo(last).flatMap((node) => (node.parent ? posesOnArc(node.parent, node) : [copyGroundPose(start)]));
  }

  function posesOnArc(from: GroundPose, { direction, distance: length, turn }: Node): GroundPose[] {
    return POSE_SHARES.map((share) => steerArc(from, direction * length * share, turn * share));
  }

  return search;
}
