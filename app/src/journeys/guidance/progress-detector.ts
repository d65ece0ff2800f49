import { type GeoPoint, isFixInFuture } from '../../core/geo-frame';
import { isFiniteNumber } from '../../core/readers';
import { haversineMeters, isGlobeCoordinate } from '../../flights/geo-helpers';
import type { PositionFix } from '../../runtime/location/device-location';
import { pageNow } from '../../runtime/requests/page-clock';
import { isAccurateFix } from '../transit/proximity';

/** Metres and milliseconds. A "dwell" is how long a condition must hold. */
export const progressThresholds = {
  accuracy: 35,
  gap: 15_000,
  arrivalRadius: 100,
  walkDwell: 8000,
  platformDwell: 90_000, // Longer than a train stops at a platform.
  boardingDwell: 15_000,
  overshootDwell: 15_000,
} as const;

const FINAL_RADIUS_M = 40;
const MIN_FIXES = 3;
const SPEED_MPS = { standing: 1.3, walking: 2.5, vehicle: 3, max: 120 };
const TRANSFER_BEGUN_M = 30;
const BOARDING_M = { near: 150, away: 100, gained: 80 };
const OVERSHOOT_M = { away: 180, lost: 60 };

/** `mode` is "walk", "transfer" or "wait", and anything else is a ride. A new `key` resets the detector. */
export type ProgressTarget = { key: string; mode: string; from: GeoPoint; to: GeoPoint; finalDestination?: boolean };

export type ProgressObservation = {
  action: 'arrive' | 'board' | null;
  overshot: boolean;
  status: 'weak' | 'unchanged' | 'advanced' | 'arriving' | 'tracking' | 'overshot';
};

export type ProgressDetector = ReturnType<typeof createProgressDetector>;

/**
 * An accepted fix with its distances from both ends of the leg. An unknown speed is NaN, so that all comparisons with
 * it are false.
 */
type Sample = GeoPoint & {
  accuracy: number;
  time: number;
  speed: number;
  toGoal: number;
  fromStart: number;
  inside: boolean;
};

/** Whether a fix is recent, and accurate enough to distinguish a station from the street next to it. */
export const isGuidanceFix = (fix: PositionFix | null | undefined, now: number): fix is PositionFix =>
  isAccurateFix(fix, now) &&
  fix.coords.accuracy <= progressThresholds.accuracy &&
  fix.coords.accuracyAuthorization !== 'reduced';

export const isReliableObservation = ({ status }: ProgressObservation): boolean =>
  status !== 'weak' && status !== 'unchanged';

/** Counts consecutive fixes that meet a condition. */
function createEvidence(dwellMs: number) {
  let first: Sample | undefined;
  let count = 0;
  function clear(): void {
    first = undefined;
    count = 0;
  }
  return {
    clear,
    /** Returns the first of these fixes once there are enough over a long enough time. */
    feed(holds: boolean, sample: Sample): Sample | undefined {
      if (!holds) return void clear();
      first ??= sample;
      count += 1;
      return count >= MIN_FIXES && sample.time - first.time >= dwellMs ? first : undefined;
    },
  };
}

/**
 * Detects from fixes that the traveller has arrived, has boarded or has missed the stop. Reports each only once for a
 * target.
 */
export function createProgressDetector() {
  const { walkDwell, platformDwell, boardingDwell, overshootDwell, arrivalRadius, gap } = progressThresholds;
  const evidence = {
    walkedUp: createEvidence(walkDwell),
    standing: createEvidence(platformDwell),
    departing: createEvidence(boardingDwell),
    passing: createEvidence(overshootDwell),
  };
  let key = '';
  let last: Sample | undefined;
  let reached = false;
  let nearOrigin = false;
  let advanced = false;
  let overshot = false;

  function interrupt(): void {
    last = undefined;
    reached = false;
    nearOrigin = false;
    for (const row of Object.values(evidence)) row.clear();
  }

  function reset(next = ''): void {
    interrupt();
    key = next;
    advanced = false;
    overshot = false;
  }

  const answer = (status: ProgressObservation['status']): ProgressObservation => ({ action: null, overshot, status });

  function refuse(): ProgressObservation {
    interrupt();
    return answer('weak');
  }

  function advance(action: 'arrive' | 'board'): ProgressObservation {
    advanced = true;
    return { action, overshot: false, status: 'advanced' };
  }

  function judgeWalk(sample: Sample, { mode, from, to }: ProgressTarget): ProgressObservation {
    const length = haversineMeters(from, to);
    const hasSetOut =
      mode === 'walk' ||
      length <= TRANSFER_BEGUN_M ||
      sample.fromStart - sample.accuracy >= Math.min(TRANSFER_BEGUN_M, length / 2);
    const isThere = sample.inside && hasSetOut && sample.speed < SPEED_MPS.walking;
    return evidence.walkedUp.feed(isThere, sample)
      ? advance('arrive')
      : answer(sample.inside ? 'arriving' : 'tracking');
  }

  function judgeWait(sample: Sample, { from, to }: ProgressTarget): ProgressObservation {
    const { fromStart, toGoal, accuracy, speed } = sample;
    nearOrigin ||= fromStart + accuracy <= BOARDING_M.near;
    const isLeaving =
      nearOrigin &&
      fromStart - accuracy >= BOARDING_M.away &&
      speed >= SPEED_MPS.vehicle &&
      haversineMeters(from, to) - toGoal >= BOARDING_M.gained;
    const first = evidence.departing.feed(isLeaving, sample);
    return first && haversineMeters(first, sample) >= BOARDING_M.gained ? advance('board') : answer('tracking');
  }

  function judgeRide(sample: Sample, before: Sample | undefined): ProgressObservation {
    const { inside, toGoal, accuracy, speed } = sample;
    if (inside) {
      reached = true;
      overshot = false;
    }
    if (evidence.standing.feed(inside && speed <= SPEED_MPS.standing, sample)) return advance('arrive');
    const isMovingOn =
      reached &&
      toGoal - accuracy >= OVERSHOOT_M.away &&
      speed >= SPEED_MPS.vehicle &&
      before !== undefined &&
      toGoal > before.toGoal;
    const first = evidence.passing.feed(isMovingOn, sample);
    if (first && toGoal - first.toGoal >= OVERSHOOT_M.lost) overshot = true;
    return answer(overshot ? 'overshot' : inside ? 'arriving' : 'tracking');
  }

  function observe(fix: PositionFix, target: ProgressTarget, now = pageNow()): ProgressObservation {
    if (target.key !== key) reset(target.key);
    if (!isGuidanceFix(fix, now) || !isGlobeCoordinate(target.from) || !isGlobeCoordinate(target.to)) return refuse();
    const { coords, timestamp: time } = fix;
    if (last && isFixInFuture(last.time, now)) interrupt();
    if (last && time <= last.time) return answer('unchanged');
    if (last && time - last.time > gap) interrupt();

    const before = last;
    const { latitude, longitude, accuracy, speed: own } = coords;
    let speed = isFiniteNumber(own) && own >= 0 && own <= SPEED_MPS.max ? own : Number.NaN;
    if (before) {
      const surelyMoved = Math.max(0, haversineMeters(before, coords) - accuracy - before.accuracy);
      const minSpeed = surelyMoved / ((time - before.time) / 1000);
      if (minSpeed > SPEED_MPS.max) return refuse(); // Impossible speed, so one of the fixes is wrong.
      speed = Math.max(minSpeed, speed || 0);
    }
    const [toGoal, fromStart] = [haversineMeters(coords, target.to), haversineMeters(coords, target.from)];
    const inside = toGoal + accuracy <= (target.finalDestination ? FINAL_RADIUS_M : arrivalRadius);
    last = { latitude, longitude, accuracy, time, speed, toGoal, fromStart, inside };

    if (advanced) return answer('advanced');
    if (target.mode === 'walk' || target.mode === 'transfer') return judgeWalk(last, target);
    return target.mode === 'wait' ? judgeWait(last, target) : judgeRide(last, before);
  }

  return { observe, reset, interrupt };
}
