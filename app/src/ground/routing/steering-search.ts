import { createCostQueue } from '../../aircraft/motion/ground/cost-queue';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { wrapAngle } from '../../aircraft/motion/motion-units';
import { distance, type PlanPoint } from '../../core/plan';
import { copyGroundPose, createGroundPose, lerpGroundPose, offsetPose, setGroundPose } from '../vehicles/motion';
import {
  type Clock,
  createLatticeMap,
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

export type SteeringSearch = PathSearch;

export type SteeringSearchOptions = {
  point: PlanPoint;
  yaw: number;
  /** The gear at the start: 1 is forwards, −1 is reverse. */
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
    /** The preferred direction: 1 forwards, −1 in reverse. The other direction costs more. */
    gear: number;
  };
  clock?: Clock;
};

type Node = GroundPose & {
  direction: number;
  /** Change of yaw since the parent node. */
  turn: number;
  distance: number;
  key: number;
  cost: number;
  parent: Node | null;
};

const FULL_ARC_M = 4;
const ARCS_M = [FULL_ARC_M, 2, 1];
const HEADING_STEP = Math.PI / 12; // change of heading on an arc of 4 m, which gives a turning radius of 15.3 m
const ROUNDING_RAD = 0.001;
const STEERINGS = [0, 1, -1];
const GEAR_CHANGES = [false, true];
const POSES_AN_ARC = 8;
const CELL_M = { coarse: 2, fine: 0.5 };
/** A node's key combines its place, heading and variant into one number. These are the maximum counts. */
const KEY = { headings: 32, variants: 4 };
const COST = { turn: 0.3, gearChange: 5, yawErrorM: 3, greed: 1.15 };
const GUIDED_COST = { greed: 2, otherGear: 2 };
/** A search without a target ends at this distance from the aircraft. */
export const EXIT_DISTANCE_M = 103;
const GOAL = { withinM: 1.5, withinRad: 0.27, beyondTargetM: 80 };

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
  direction = 1,
  canMove,
  clearance = () => 0,
  limit = MAX_EXPANSIONS,
  target,
  reverseTurns: mayTurnInReverse = true,
  minTurnRadius = 0,
  guidance,
  clock = searchClock,
}: SteeringSearchOptions): SteeringSearch {
  const start = copyGroundPose({ point, yaw });
  const searchRadiusM = Math.max(SEARCH_RADIUS_M, target ? distance(point, target.point) + GOAL.beyondTargetM : 0);
  const open = createCostQueue<Node>();
  const bestCosts = createLatticeMap<number>();
  const end = createGroundPose();
  const probe = createGroundPose();
  const search = createPathSearch(iterate, 48, clock);
  queue({ ...start, direction, turn: 0, distance: 0, key: keyOf(start, direction, false), cost: 0, parent: null });

  function keyOf(pose: GroundPose, gear: number, fine: boolean): number {
    const cell = fine ? CELL_M.fine : CELL_M.coarse;
    const place = latticeKey((pose.point[0] - start.point[0]) / cell, (pose.point[1] - start.point[1]) / cell);
    const heading = Math.round(wrapAngle(pose.yaw - start.yaw) / HEADING_STEP);
    const variant = (gear > 0 ? 2 : 0) + (fine ? 1 : 0);
    return (place * KEY.headings + heading) * KEY.variants + variant;
  }

  function queue(node: Node): void {
    const remainingCost = guidance
      ? GUIDED_COST.greed * guidance.distanceFrom(node.point)
      : COST.greed * (target ? costToTarget(node, target) : metresToExit(node));
    bestCosts.set(node.key, node.cost);
    open.add(node.cost + remainingCost, node);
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
    const hasArrived = target ? reachesGoal(node, target) : clearance(node.point) >= EXIT_DISTANCE_M;
    if (hasArrived) return finishSearch(search, pathTo(node));
    const shortcut = guidance?.shortcutFrom?.(node);
    if (shortcut) return finishSearch(search, pathTo(node, shortcut));
    for (const length of ARCS_M) {
      const hasDrivableArc = queueArcsFrom(node, length);
      if (hasDrivableArc) return;
    }
  }

  function reachesGoal(node: Node, goal: GroundPose): boolean {
    const away = distance(node.point, goal.point);
    if (away > GOAL.withinM) return false;
    const error = Math.abs(wrapAngle(goal.yaw - node.yaw));
    const maxTurn = minTurnRadius > 0 ? away / minTurnRadius + ROUNDING_RAD : Infinity;
    if (error > GOAL.withinRad || error > maxTurn) return false;
    for (let pose = 1; pose <= POSES_AN_ARC; pose++) {
      lerpGroundPose(node, goal, pose / POSES_AN_ARC, probe);
      if (!canMove(probe.point, probe.yaw)) return false;
    }
    return true;
  }

  /**
   * Whether the vehicle can reverse from a node. A baggage train can only reverse in a straight line, and only before
   * it has driven forwards. Otherwise its carts would fold.
   */
  function canReverse({ parent, direction }: Node, isBend: boolean): boolean {
    if (mayTurnInReverse) return true;
    const hasDrivenForwards = parent !== null && direction > 0;
    return !isBend && !hasDrivenForwards;
  }

  /**
   * Adds the nodes that can be reached from here on arcs of this length. Returns false if all these arcs are blocked.
   */
  function queueArcsFrom(node: Node, length: number): boolean {
    let hasDrivableArc = false;
    for (const changesGear of GEAR_CHANGES) {
      const gear = changesGear ? -node.direction : node.direction;
      for (const steering of STEERINGS) {
        if (gear < 0 && !canReverse(node, steering !== 0)) continue;
        const turn = (steering * HEADING_STEP * length) / FULL_ARC_M;
        steerArc(node, gear * length, turn, end);
        if (distance(end.point, start.point) > searchRadiusM) continue;
        const cost = costAfterArc(node, length, gear, steering !== 0, changesGear);
        const isShortArc = length < FULL_ARC_M;
        const key = keyOf(end, gear, isShortArc);
        const isCheapestToCell = cost < (bestCosts.get(key) ?? Infinity);
        // An arc that is not the cheapest one to its cell is not added. It is only tested while no other arc has turned
        // out to be free.
        const needsTest = isCheapestToCell || !hasDrivableArc;
        if (!needsTest || !canDrive(node, gear * length, turn)) continue;
        hasDrivableArc = true;
        if (!isCheapestToCell) continue;
        const arcEnd = copyGroundPose(end);
        queue({
          point: arcEnd.point,
          yaw: arcEnd.yaw,
          direction: gear,
          turn,
          distance: length,
          key,
          cost,
          parent: node,
        });
      }
    }
    return hasDrivableArc;
  }

  function costAfterArc(node: Node, length: number, gear: number, isBend: boolean, changesGear: boolean): number {
    const isUnwantedGear = guidance !== undefined && gear !== guidance.gear;
    return (
      node.cost +
      length * (isUnwantedGear ? GUIDED_COST.otherGear : 1) +
      (isBend ? COST.turn : 0) +
      (changesGear ? COST.gearChange : 0)
    );
  }

  function canDrive(from: GroundPose, length: number, turn: number): boolean {
    // Most blocked arcs are blocked at their far end, so that end is tested first.
    for (let pose = POSES_AN_ARC; pose >= 1; pose--) {
      steerArc(from, (length * pose) / POSES_AN_ARC, (turn * pose) / POSES_AN_ARC, probe);
      if (!canMove(probe.point, probe.yaw)) return false;
    }
    return true;
  }

  function pathTo(last: Node, shortcut?: GroundPose[]): GroundPose[] {
    const shares = Array.from({ length: POSES_AN_ARC }, (_, pose) => (pose + 1) / POSES_AN_ARC);
    const path = nodesTo(last).flatMap(({ parent, direction: gear, distance, turn }) =>
      parent ? shares.map((share) => steerArc(parent, gear * distance * share, turn * share)) : [copyGroundPose(start)],
    );
    if (shortcut) return [...path, ...shortcut];
    if (target)
      path.push(...shares.map((share) => (share < 1 ? lerpGroundPose(last, target, share) : copyGroundPose(target))));
    return path;
  }

  return search;
}
