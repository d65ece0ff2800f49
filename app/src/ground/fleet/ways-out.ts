import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { distance } from '../../core/plan';
import { baggageTrainState, isStraight, moveBaggageTrain, previewBaggageTrainPath } from '../vehicles/baggage-train';
import { applyGroundPose, createGroundPose, groundPoseOf, lerpGroundPose } from '../vehicles/motion';
import type { RecordedPose } from './fleet-unit';
import type { WithdrawalRecord, WithdrawalRules } from './withdrawal-moves';

// Helps vehicles that leave an aircraft to get past obstacles. They wait in front of an obstacle, and baggage trains
// can reverse out of a dead end.

/** How a vehicle or person gets past obstacles and the paths of aircraft while it leaves an aircraft. */
export type LeavingState = {
  /**
   * The path that the vehicle had when it left the aircraft, and the index that it has reached. After a detour, the
   * vehicle continues on this path if it can.
   */
  knownPath: { route: readonly GroundPose[]; index: number } | null;
  /** When the vehicle or person last moved. */
  movedAt: number;
  /** When the path ahead was last checked. `isFreeAhead` is the result. */
  checkedAheadAt: number;
  isFreeAhead: boolean;
  /** Seconds for which the path ahead has been blocked. */
  blockedAheadS: number;
  /** The path that a baggage train has driven, including the poses of its carts. */
  drivenPath: RecordedPose[];
  /** Whether the baggage train is reversing along `drivenPath`, because it found no path ahead. */
  isReversing: boolean;
  /** Whether the vehicle or person is in the path of an aircraft. It then does not wait for other vehicles. */
  isInAircraftPath: boolean;
  /** Whether the vehicle or person has left its planned path, to get out of the path of an aircraft. */
  isLeavingAircraftPath: boolean;
  /** Whether the vehicle has stopped in front of an aircraft's path. Checked every second. */
  waitsForAircraft: boolean;
};

/**
 * How a vehicle checks its path ahead: every fourth pose of the next 48, which are half a metre apart. After
 * `patienceS` seconds it no longer waits for an obstacle to go away.
 */
const LOOK = { everyS: 1, poses: 48, step: 4, patienceS: 45 };
const DRIVEN_PATH = { everyM: 0.25, maxPoses: 600 };
const REVERSES = { speedMps: 1, patienceS: 5 };
/** A vehicle continues on a known path only if it is this close to that path. Otherwise it would slide sideways. */
const RESUMES_M = 1;
const SAME_M = 1e-8;

const here = createGroundPose();
const next = createGroundPose();

/** `knownRoute` begins where the vehicle stands. People have none, because they do not return to their old path. */
export const createLeavingState = (knownRoute: readonly GroundPose[] | null): LeavingState => ({
  knownPath: knownRoute && { route: knownRoute, index: 1 },
  movedAt: 0,
  checkedAheadAt: -Infinity,
  isFreeAhead: true,
  blockedAheadS: 0,
  drivenPath: [],
  isReversing: false,
  isInAircraftPath: false,
  isLeavingAircraftPath: false,
  waitsForAircraft: false,
});

/** Whether a baggage train is bent, and can become straight by reversing along the path on which it came. */
export const canStraightenTrainByReversing = ({ drivenPath, object }: WithdrawalRecord): boolean =>
  drivenPath.length > 0 && !isStraight(object);

/** Adds the pose of a baggage train to the path that it has driven. Does nothing for other vehicles. */
export function recordDrivenPath({ object, drivenPath }: WithdrawalRecord): void {
  const train = baggageTrainState(object);
  if (!train) return;
  const { point, yaw } = train.tractor;
  const last = drivenPath.at(-1);
  if (last && distance(last.point, point) < DRIVEN_PATH.everyM) return;
  drivenPath.push({ point, yaw, train });
  if (drivenPath.length > DRIVEN_PATH.maxPoses) drivenPath.shift();
}

export function createPathHandling({ canMove, canPass }: Required<Pick<WithdrawalRules, 'canMove' | 'canPass'>>) {
  function isPathFreeAhead(vehicle: WithdrawalRecord, route: readonly GroundPose[]): boolean {
    const elapsedS = vehicle.travel;
    if (elapsedS - vehicle.checkedAheadAt >= LOOK.everyS) {
      vehicle.checkedAheadAt = elapsedS;
      vehicle.isFreeAhead = canPassNextPoses(vehicle, route);
    }
    return vehicle.isFreeAhead;
  }

  function canPassNextPoses(vehicle: WithdrawalRecord, route: readonly GroundPose[]): boolean {
    const end = Math.min(route.length, vehicle.routeIndex + LOOK.poses);
    for (let index = vehicle.routeIndex; index < end; index += LOOK.step) {
      if (!canPass(route[index].point, route[index].yaw, vehicle)) return false;
    }
    return true;
  }

  return {
    /**
     * Whether a vehicle must wait because its path ahead is blocked. It stops early, so that it still has room to turn.
     */
    mustWaitForObstacle(vehicle: WithdrawalRecord, dt: number): boolean {
      const isFree = !vehicle.route || isPathFreeAhead(vehicle, vehicle.route);
      vehicle.blockedAheadS = isFree ? 0 : vehicle.blockedAheadS + dt;
      return !isFree && vehicle.blockedAheadS < LOOK.patienceS;
    },

    /** Lets a vehicle without a route continue on its known path, if it is close to that path. */
    resumeKnownPath(vehicle: WithdrawalRecord): void {
      const { knownPath, route, search, object } = vehicle;
      if (route || search || !knownPath) return;
      const goal = knownPath.route[knownPath.index];
      if (!goal || distance(groundPoseOf(object, here).point, goal.point) > RESUMES_M) return;
      if (!canMove(goal.point, goal.yaw, vehicle)) return;
      vehicle.route = knownPath.route;
      vehicle.routeIndex = knownPath.index;
    },

    /**
     * Drives a bent baggage train back along the path that it has driven. Sets `isReversing` to false when the train is
     * straight, and when it has been blocked for too long. Returns whether it is straight.
     */
    reverseUntilStraight(train: WithdrawalRecord, dt: number): boolean {
      const { object, drivenPath } = train;
      const goal = drivenPath.at(-1);
      if (!goal || isStraight(object)) {
        train.isReversing = false;
        return true;
      }
      groundPoseOf(object, here);
      const metresToGoal = distance(here.point, goal.point);
      const share = metresToGoal < SAME_M ? 1 : Math.min(1, (REVERSES.speedMps * dt) / metresToGoal);
      const { point, yaw } = lerpGroundPose(here, goal, share, next);
      const isFree = previewBaggageTrainPath(object, goal.train, point, yaw) && canMove(point, yaw, train);
      if (isFree && moveBaggageTrain(object, point, yaw)) {
        applyGroundPose(object, next);
        train.yaw = yaw;
        train.blockedTime = 0;
        train.movedAt = train.travel;
        if (share === 1) drivenPath.pop();
      } else {
        train.blockedTime += dt;
        if (train.blockedTime >= REVERSES.patienceS) train.isReversing = false;
      }
      return false;
    },
  };
}
