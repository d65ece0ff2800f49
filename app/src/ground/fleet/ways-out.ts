import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { distance } from '../../core/plan';
import { baggageTrainState, isStraight, moveBaggageTrain, previewBaggageTrainPath } from '../vehicles/baggage-train';
import { applyGroundPose, createGroundPose, groundPoseOf, lerpGroundPose } from '../vehicles/motion';
import type { RecordedPose } from './fleet-unit';
import type { WithdrawalRecord, WithdrawalRules } from './withdrawal-moves';

// How a vehicle that leaves its aircraft gets past obstacles: it waits at a distance, and a baggage train can reverse
// out of a dead end.

export type WayOut = {
  /**
   * The path that was known when it left, and the index that it has reached. It continues there when that is free
   * again.
   */
  way: { route: readonly GroundPose[]; index: number } | null;
  /** When it last moved. */
  movedAt: number;
  /** When it last checked the path ahead, and whether that was free. */
  lookedAt: number;
  seesFreeWay: boolean;
  /** Seconds for which the path ahead has been blocked. */
  waited: number;
  /** Where a baggage train has been, with its carts as they were there. */
  track: RecordedPose[];
  /** Whether it reverses along its track, because it found no path ahead. */
  backs: boolean;
  /** Whether it stands in the path of an aircraft, and so waits for nobody. */
  flees: boolean;
  /** Whether it has left its own path to get out of there. */
  escapes: boolean;
  /** Whether it waits before the path of an aircraft. Checked every second. */
  letsPass: boolean;
};

/** The poses of a path are half a metre apart. */
const LOOK = { everyS: 1, poses: 48, step: 4, patienceS: 45 };
const TRACK = { everyM: 0.25, max: 600 };
const BACKS = { speedMps: 1, patienceS: 5 };
/** A vehicle that is farther away would slide sideways back to its path. */
const RESUMES_M = 1;
const SAME_M = 1e-8;

const here = createGroundPose();
const next = createGroundPose();

export const newWayOut = (route: readonly GroundPose[] | null): WayOut => ({
  way: route && { route, index: 1 },
  movedAt: 0,
  lookedAt: -Infinity,
  seesFreeWay: true,
  waited: 0,
  track: [],
  backs: false,
  flees: false,
  escapes: false,
  letsPass: false,
});

export const mayBackOut = ({ track, object }: WithdrawalRecord): boolean => track.length > 0 && !isStraight(object);

export function noteTrack({ object, track }: WithdrawalRecord): void {
  const train = baggageTrainState(object);
  const last = track.at(-1);
  if (!train || (last && distance(last.point, train.tractor.point) < TRACK.everyM)) return;
  track.push({ point: train.tractor.point, yaw: train.tractor.yaw, train });
  if (track.length > TRACK.max) track.shift();
}

export function createWaysOut({ canMove, canPass }: Required<Pick<WithdrawalRules, 'canMove' | 'canPass'>>) {
  function seesFreeWay(record: WithdrawalRecord, route: readonly GroundPose[]): boolean {
    if (record.travel - record.lookedAt < LOOK.everyS) return record.seesFreeWay;
    record.lookedAt = record.travel;
    record.seesFreeWay = true;
    const end = Math.min(route.length, record.routeIndex + LOOK.poses);
    for (let index = record.routeIndex; index < end && record.seesFreeWay; index += LOOK.step) {
      record.seesFreeWay = canPass(route[index].point, route[index].yaw, record);
    }
    return record.seesFreeWay;
  }

  return {
    /**
     * Whether a vehicle waits at a distance because its path ahead is blocked. If it drove up to the obstacle, neither
     * of them would have room to turn.
     */
    waits(record: WithdrawalRecord, dt: number): boolean {
      const isFree = !record.route || seesFreeWay(record, record.route);
      record.waited = isFree ? 0 : record.waited + dt;
      return !isFree && record.waited < LOOK.patienceS;
    },

    resume(record: WithdrawalRecord): void {
      const { way, route, search, object } = record;
      const goal = route || search ? undefined : way?.route[way.index];
      if (!goal || distance(groundPoseOf(object, here).point, goal.point) > RESUMES_M) return;
      if (!canMove(goal.point, goal.yaw, record)) return;
      record.route = way!.route;
      record.routeIndex = way!.index;
    },

    /**
     * Reverses a bent baggage train along its own track until it is straight, because a bent one can only drive ahead.
     * Returns true when it may search for another path.
     */
    backOut(record: WithdrawalRecord, dt: number): boolean {
      const { object, track } = record;
      const goal = track.at(-1);
      if (!goal || isStraight(object)) {
        record.backs = false;
        return true;
      }
      groundPoseOf(object, here);
      const remaining = distance(here.point, goal.point);
      const share = remaining < SAME_M ? 1 : Math.min(1, (BACKS.speedMps * dt) / remaining);
      const { point, yaw } = lerpGroundPose(here, goal, share, next);
      const isAdmitted = previewBaggageTrainPath(object, goal.train, point, yaw) && canMove(point, yaw, record);
      if (isAdmitted && moveBaggageTrain(object, point, yaw)) {
        applyGroundPose(object, next);
        record.yaw = yaw;
        record.blockedTime = 0;
        record.movedAt = record.travel;
        if (share === 1) track.pop();
      } else if ((record.blockedTime += dt) >= BACKS.patienceS) record.backs = false;
      return false;
    },
  };
}
