import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { distance } from '../../core/plan';
import { baggageTrainState, isStraight, moveBaggageTrain, previewBaggageTrainPath } from '../vehicles/baggage-train';
import { applyGroundPose, createGroundPose, groundPoseOf, lerpGroundPose } from '../vehicles/motion';
import type { RecordedPose } from './fleet-unit';
import type { WithdrawalRecord, WithdrawalRules } from './withdrawal-moves';

// Helps vehicles that leave an aircraft to get past obstacles. They wait in front of an obstacle, and baggage trains
// can reverse out of a dead end.

export type WithdrawalProgress = {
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
  track: RecordedPose[];
  /** Whether the baggage train is reversing along `track`, because it found no path ahead. */
  isReversing: boolean;
  /** Whether the vehicle stands in the path of an aircraft. It then does not wait for other vehicles. */
  isInAircraftPath: boolean;
  /** Whether the vehicle has left its planned path, to get out of the way of an aircraft. */
  isLeavingAircraftPath: boolean;
  /** Whether the vehicle has stopped in front of an aircraft's path. Checked every second. */
  waitsForAircraft: boolean;
};

/**
 * How a vehicle checks its path ahead: every fourth pose of the next 48, which are half a metre apart. After
 * `patienceS` seconds it no longer waits for an obstacle to go away.
 */
const LOOK = { everyS: 1, poses: 48, step: 4, patienceS: 45 };
const TRACK = { everyM: 0.25, max: 600 };
const REVERSES = { speedMps: 1, patienceS: 5 };
/** A vehicle continues on a known path only if it is this close to that path. Otherwise it would slide sideways. */
const RESUMES_M = 1;
const SAME_M = 1e-8;

const here = createGroundPose();
const next = createGroundPose();

export const newWithdrawalProgress = (route: readonly GroundPose[] | null): WithdrawalProgress => ({
  knownPath: route && { route, index: 1 },
  movedAt: 0,
  checkedAheadAt: -Infinity,
  isFreeAhead: true,
  blockedAheadS: 0,
  track: [],
  isReversing: false,
  isInAircraftPath: false,
  isLeavingAircraftPath: false,
  waitsForAircraft: false,
});

/** Whether a baggage train is bent, and has a recorded path on which it can reverse until it is straight. */
export function canStraightenInReverse({ track: recordedLine, object: baggageTrain }: WithdrawalRecord): boolean {
  const isBent = !isStraight(baggageTrain);
  return isBent && recordedLine.length > 0;
}

export function recordTrack({ object, track }: WithdrawalRecord): void {
  const train = baggageTrainState(object);
  const last = track.at(-1);
  if (!train || (last && distance(last.point, train.tractor.point) < TRACK.everyM)) return;
  track.push({ point: train.tractor.point, yaw: train.tractor.yaw, train });
  if (track.length > TRACK.max) track.shift();
}

export function createPathHandling({ canMove, canPass }: Required<Pick<WithdrawalRules, 'canMove' | 'canPass'>>) {
  function isPathFreeAhead(record: WithdrawalRecord, route: readonly GroundPose[]): boolean {
    const elapsedS = record.travel;
    if (elapsedS - record.checkedAheadAt < LOOK.everyS) return record.isFreeAhead;
    record.checkedAheadAt = elapsedS;
    record.isFreeAhead = true;
    const end = Math.min(route.length, record.routeIndex + LOOK.poses);
    for (let index = record.routeIndex; index < end && record.isFreeAhead; index += LOOK.step) {
      record.isFreeAhead = canPass(route[index].point, route[index].yaw, record);
    }
    return record.isFreeAhead;
  }

  return {
    /**
     * Whether a vehicle must wait because its path ahead is blocked. It stops early, so that it still has room to turn.
     */
    mustWait(record: WithdrawalRecord, dt: number): boolean {
      const isFree = !record.route || isPathFreeAhead(record, record.route);
      record.blockedAheadS = isFree ? 0 : record.blockedAheadS + dt;
      return !isFree && record.blockedAheadS < LOOK.patienceS;
    },

    resumeKnownPath(record: WithdrawalRecord): void {
      const { knownPath, route, search, object } = record;
      const goal = route || search ? undefined : knownPath?.route[knownPath.index];
      if (!goal || distance(groundPoseOf(object, here).point, goal.point) > RESUMES_M) return;
      if (!canMove(goal.point, goal.yaw, record)) return;
      record.route = knownPath!.route;
      record.routeIndex = knownPath!.index;
    },

    /**
     * Drives a bent baggage train back along its recorded path until it is straight. Returns true when the train has
     * become straight, and so can search for another path.
     */
    reverseOut(record: WithdrawalRecord, dt: number): boolean {
      const { object, track } = record;
      const goal = track.at(-1);
      if (!goal || isStraight(object)) {
        record.isReversing = false;
        return true;
      }
      groundPoseOf(object, here);
      const remaining = distance(here.point, goal.point);
      const share = remaining < SAME_M ? 1 : Math.min(1, (REVERSES.speedMps * dt) / remaining);
      const { point, yaw } = lerpGroundPose(here, goal, share, next);
      const isAdmitted = previewBaggageTrainPath(object, goal.train, point, yaw) && canMove(point, yaw, record);
      if (isAdmitted && moveBaggageTrain(object, point, yaw)) {
        applyGroundPose(object, next);
        record.yaw = yaw;
        record.blockedTime = 0;
        record.movedAt = record.travel;
        if (share === 1) track.pop();
      } else if ((record.blockedTime += dt) >= REVERSES.patienceS) record.isReversing = false;
      return false;
    },
  };
}
