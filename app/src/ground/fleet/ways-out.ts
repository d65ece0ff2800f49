import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { distance } from '../../core/plan';
import {
  baggageTrainState,
  isBaggageTrainStraight,
  moveBaggageTrain,
  previewBaggageTrainPath,
} from '../vehicles/baggage-train';
import { applyGroundPose, createGroundPose, groundPoseOf, lerpGroundPose } from '../vehicles/motion';
import type { RecordedPose } from './fleet-unit';
import type { WithdrawalRecord, WithdrawalRules } from './withdrawal-moves';

// Gets vehicles that leave an aircraft past obstacles. They wait until an obstacle has gone, and baggage trains can
// reverse out of a dead end.

/** How a vehicle or person gets past obstacles and the paths of aircraft while it leaves an aircraft. */
export type WithdrawalState = {
  /**
   * The route on which the vehicle began to leave, and the index of the next pose on it. After a detour, the vehicle
   * continues on this route if it can. Null if it began without a route.
   */
  initialRoute: { poses: readonly GroundPose[]; nextIndex: number } | null;
  /** When the vehicle or person last moved, in seconds since it began to leave. */
  lastMovedAtS: number;
  /** Whether the next part of the route was free at the last check, and for how many seconds it has been blocked. */
  pathAhead: { checkedAt: number; isFree: boolean; blockedS: number };
  /** The path that a baggage train has driven, including the poses of its carts. */
  drivenPath: RecordedPose[];
  /** Whether the baggage train is reversing along `drivenPath` to become straight, because it found no path ahead. */
  isStraighteningTrain: boolean;
  /** Whether the vehicle or person is in the path of an aircraft. It then does not wait for other vehicles. */
  isInAircraftPath: boolean;
  /** Whether the vehicle or person has left its planned path, to get out of the path of an aircraft. */
  isLeavingAircraftPath: boolean;
  /** Whether the last search also accepted a way out that takes longer than the aircraft needs to arrive. */
  acceptsLateWayOut: boolean;
  /** Whether the vehicle has stopped in front of an aircraft's path. Checked every second. */
  waitsForAircraft: boolean;
};

/**
 * How a vehicle checks its path ahead: every fourth pose of the next 48, which are half a metre apart. After
 * `patienceS` seconds, the vehicle no longer waits for an obstacle to go away.
 */
const LOOK = { everyS: 1, poses: 48, step: 4, patienceS: 45 };
const DRIVEN_PATH = { everyM: 0.25, maxPoses: 600 };
const REVERSES = { speedMps: 1, patienceS: 5 };
/** A vehicle returns to its initial route only if it is this close to it. Otherwise it would slide sideways. */
const RESUMES_WITHIN_M = 1;
/** Points that are closer together than this are the same one. */
const SAME_POINT_M = 1e-8;

const here = createGroundPose();
const next = createGroundPose();

/**
 * Returns the state in which a vehicle or person begins to leave its aircraft. `initialRoute` is null for people,
 * because they do not return to their first route after a detour.
 */
export const createInitialWithdrawalState = (initialRoute: readonly GroundPose[] | null): WithdrawalState => ({
  initialRoute: initialRoute ? { poses: initialRoute, nextIndex: 1 } : null, // the vehicle stands at index 0
  lastMovedAtS: 0,
  pathAhead: { checkedAt: -Infinity, isFree: true, blockedS: 0 }, // so the first check is due at once
  drivenPath: [],
  isStraighteningTrain: false,
  isInAircraftPath: false,
  isLeavingAircraftPath: false,
  acceptsLateWayOut: false,
  waitsForAircraft: false,
});

/** Whether a baggage train is bent, and can become straight by reversing along the path on which it came. */
export const canStraightenTrainByReversing = ({ drivenPath, object }: WithdrawalRecord): boolean =>
  drivenPath.length > 0 && !isBaggageTrainStraight(object);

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
  /** Whether the next poses of a vehicle's route are free. They are tested once a second. */
  function isPathFreeAhead(vehicle: WithdrawalRecord, route: readonly GroundPose[]): boolean {
    const { pathAhead, travel: elapsedS } = vehicle;
    const isCheckDue = elapsedS - pathAhead.checkedAt >= LOOK.everyS;
    if (isCheckDue) {
      pathAhead.checkedAt = elapsedS;
      pathAhead.isFree = canPassNextPoses(vehicle, route);
    }
    return pathAhead.isFree;
  }

  function canPassNextPoses(vehicle: WithdrawalRecord, route: readonly GroundPose[]): boolean {
    const endIndex = Math.min(route.length, vehicle.routeIndex + LOOK.poses);
    for (let index = vehicle.routeIndex; index < endIndex; index += LOOK.step) {
      if (!canPass(route[index].point, route[index].yaw, vehicle)) return false;
    }
    return true;
  }

  /** Moves a baggage train back to a pose of its driven path. Returns false if something is in the way. */
  function tryReversingTo(pose: GroundPose, train: WithdrawalRecord, goal: RecordedPose): boolean {
    const { point, yaw } = pose;
    const canTrainRetracePath = previewBaggageTrainPath(train.object, goal.train, point, yaw);
    if (!canTrainRetracePath || !canMove(point, yaw, train)) return false;
    const haveCartsFollowed = moveBaggageTrain(train.object, point, yaw);
    if (!haveCartsFollowed) return false;
    applyGroundPose(train.object, pose);
    train.yaw = yaw;
    return true;
  }

  return {
    /**
     * Whether a vehicle must wait because its path ahead is blocked. It stops some metres before the obstacle, so that
     * it still has room to turn. After LOOK.patienceS seconds, it no longer has to wait.
     */
    mustWaitForObstacle(vehicle: WithdrawalRecord, dt: number): boolean {
      const { route, pathAhead } = vehicle;
      const isFree = !route || isPathFreeAhead(vehicle, route);
      pathAhead.blockedS = isFree ? 0 : pathAhead.blockedS + dt;
      const isStillPatient = pathAhead.blockedS < LOOK.patienceS;
      return !isFree && isStillPatient;
    },

    /** Lets a vehicle that has no route now continue on its initial one, if the next pose there is near and free. */
    resumeInitialRouteIfPossible(vehicle: WithdrawalRecord): void {
      const { initialRoute, route, search, object } = vehicle;
      if (route || search || !initialRoute) return;
      const nextPose = initialRoute.poses[initialRoute.nextIndex];
      if (!nextPose || distance(groundPoseOf(object, here).point, nextPose.point) > RESUMES_WITHIN_M) return;
      if (!canMove(nextPose.point, nextPose.yaw, vehicle)) return;
      vehicle.route = initialRoute.poses;
      vehicle.routeIndex = initialRoute.nextIndex;
    },

    /**
     * Drives a baggage train back along the path that it has driven, for one short step. Gives up if the train has been
     * blocked for too long: `isStraighteningTrain` is then false.
     */
    reverseAlongDrivenPath(train: WithdrawalRecord, dt: number): void {
      const { object, drivenPath } = train;
      const goal = drivenPath[drivenPath.length - 1];
      groundPoseOf(object, here);
      const metresToGoal = distance(here.point, goal.point);
      const stepM = REVERSES.speedMps * dt;
      const reachesGoal = metresToGoal < SAME_POINT_M || stepM >= metresToGoal;
      lerpGroundPose(here, goal, reachesGoal ? 1 : stepM / metresToGoal, next);
      if (tryReversingTo(next, train, goal)) {
        train.blockedTime = 0;
        train.lastMovedAtS = train.travel;
        if (reachesGoal) drivenPath.pop();
        return;
      }
      train.blockedTime += dt;
      if (train.blockedTime >= REVERSES.patienceS) train.isStraighteningTrain = false;
    },
  };
}
