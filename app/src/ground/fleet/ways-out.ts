import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { distance } from '../../core/plan';
import { baggageTrainState, isStraight, moveBaggageTrain, previewBaggageTrainPath } from '../vehicles/baggage-train';
import { applyGroundPose, createGroundPose, groundPoseOf, lerpGroundPose } from '../vehicles/motion';
import type { RecordedPose } from './fleet-unit';
import type { WithdrawalRecord, WithdrawalRules } from './withdrawal-moves';

// How a vehicle that leaves its aircraft gets past obstacles: it waits at a distance, and a baggage train can reverse
// out of a dead end.

export type WithdrawalProgress = {
  /**
   * The path that was known when the vehicle left its aircraft, and the index that it has reached there. After a detour
   * or a wait, it continues on this path when that is free again.
   */
  knownPath: { route: readonly GroundPose[]; index: number } | null;
  /** When the vehicle or person last moved. */
  movedAt: number;
  /** When the vehicle last checked its path ahead. `isFreeAhead` is the result. */
  checkedAheadAt: number;
  isFreeAhead: boolean;
  /** Seconds for which the path ahead has been blocked. */
  blockedAheadS: number;
  /** The path that a baggage train has driven, with the poses of its carts. */
  track: RecordedPose[];
  /** Whether the baggage train reverses along its track, because it found no path ahead. */
  isReversing: boolean;
  /** Whether the vehicle stands in the path of an aircraft, and so does not wait for others. */
  isInPath: boolean;
  /** Whether the vehicle has left its planned path to get out of an aircraft's path. */
  isLeavingAircraftPath: boolean;
  /** Whether the vehicle waits in front of an aircraft's path. Checked every second. */
  waitsForAircraft: boolean;
};

/** How a vehicle checks its path ahead. The poses of a path are half a metre apart, so 48 of them are 24 m. */
const LOOK = { everyS: 1, poses: 48, step: 4, patienceS: 45 };
const TRACK = { everyM: 0.25, max: 600 };
const REVERSES = { speedMps: 1, patienceS: 5 };
/** Maximum distance from a known path at which a vehicle continues on it. From farther away it would slide sideways. */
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
  isInPath: false,
  isLeavingAircraftPath: false,
  waitsForAircraft: false,
});

/** Whether a baggage train is bent, and can become straight by driving back along the line on which it came. */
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
     * Whether a vehicle must wait because its path ahead is blocked. It waits at a distance: if it drove up to the
     * obstacle, neither of them would have room to turn.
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
     * Drives a bent baggage train back along the line on which it came, until it is straight. Only a straight train can
     * reverse along any other line. Returns true when it may search for another path.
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
