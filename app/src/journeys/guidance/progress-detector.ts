import { type GeoPoint, isFixInFuture } from '../../core/geo-frame';
import { isFiniteNumber } from '../../core/readers';
import { haversineMeters, isWgs84Coordinate } from '../../flights/geo-helpers';
import type { PositionFix } from '../../runtime/location/device-location';
import { pageNow } from '../../runtime/requests/page-clock';
import { isFixUsableIgnoringAuthorization } from '../transit/proximity';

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
const MIN_TRANSFER_START_M = 30;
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
  distanceToGoal: number;
  distanceFromStart: number;
  isAtGoal: boolean;
};

/** Whether a fix is recent, and accurate enough to distinguish a station from the street next to it. */
export const isGuidanceFix = (fix: PositionFix | null | undefined, now: number): fix is PositionFix =>
  isFixUsableIgnoringAuthorization(fix, now) &&
  fix.coords.accuracy <= progressThresholds.accuracy &&
  fix.coords.accuracyAuthorization !== 'reduced';

export const isReliableObservation = ({ status }: ProgressObservation): boolean =>
  status !== 'weak' && status !== 'unchanged';

/** Tells when consecutive fixes have met a condition for long enough. */
function createFixSeries(minDurationMs: number) {
  let firstSample: Sample | undefined;
  let count = 0;
  function clear(): void {
    firstSample = undefined;
    count = 0;
  }
  return {
    clear,
    /**
     * Adds a fix, or starts again if the fix does not meet the condition. Returns the first fix of the series once the
     * series has `MIN_FIXES` fixes and lasts `minDurationMs`.
     */
    addSample(isConditionMet: boolean, sample: Sample): Sample | undefined {
      if (!isConditionMet) return void clear();
      firstSample ??= sample;
      count += 1;
      const isLongEnough = count >= MIN_FIXES && sample.time - firstSample.time >= minDurationMs;
      return isLongEnough ? firstSample : undefined;
    },
  };
}

/**
 * Detects from fixes that the traveller has arrived, has boarded or has missed the stop. Reports each only once for a
 * target.
 */
export function createProgressDetector() {
  const { walkDwell, platformDwell, boardingDwell, overshootDwell, arrivalRadius, gap } = progressThresholds;
  const fixSeries = {
    arrivedOnFoot: createFixSeries(walkDwell),
    standingAtStop: createFixSeries(platformDwell),
    leavingByVehicle: createFixSeries(boardingDwell),
    passingStop: createFixSeries(overshootDwell),
  };
  let key = '';
  let last: Sample | undefined;
  let hasReachedStop = false;
  let wasNearOrigin = false;
  let hasAdvanced = false;
  let overshot = false;

  function interrupt(): void {
    last = undefined;
    hasReachedStop = false;
    wasNearOrigin = false;
    for (const series of Object.values(fixSeries)) series.clear();
  }

  function reset(newKey = ''): void {
    interrupt();
    key = newKey;
    hasAdvanced = false;
    overshot = false;
  }

  const createObservation = (status: ProgressObservation['status']): ProgressObservation => ({
    action: null,
    overshot,
    status,
  });

  function rejectFix(): ProgressObservation {
    interrupt();
    return createObservation('weak');
  }

  function advance(action: 'arrive' | 'board'): ProgressObservation {
    hasAdvanced = true;
    return { action, overshot: false, status: 'advanced' };
  }

  function evaluateWalk(sample: Sample, { mode, from, to }: ProgressTarget): ProgressObservation {
    const length = haversineMeters(from, to);
    const hasSetOut =
      mode === 'walk' ||
      length <= MIN_TRANSFER_START_M ||
      sample.distanceFromStart - sample.accuracy >= Math.min(MIN_TRANSFER_START_M, length / 2);
    const hasArrived = sample.isAtGoal && hasSetOut && sample.speed < SPEED_MPS.walking;
    return fixSeries.arrivedOnFoot.addSample(hasArrived, sample)
      ? advance('arrive')
      : createObservation(sample.isAtGoal ? 'arriving' : 'tracking');
  }

  function evaluateWait(sample: Sample, { from, to }: ProgressTarget): ProgressObservation {
    const { distanceFromStart, distanceToGoal, accuracy, speed } = sample;
    wasNearOrigin ||= distanceFromStart + accuracy <= BOARDING_M.near;
    const isLeaving =
      wasNearOrigin &&
      distanceFromStart - accuracy >= BOARDING_M.away &&
      speed >= SPEED_MPS.vehicle &&
      haversineMeters(from, to) - distanceToGoal >= BOARDING_M.gained;
    const firstLeaving = fixSeries.leavingByVehicle.addSample(isLeaving, sample);
    return firstLeaving && haversineMeters(firstLeaving, sample) >= BOARDING_M.gained
      ? advance('board')
      : createObservation('tracking');
  }

  function evaluateRide(sample: Sample, previous: Sample | undefined): ProgressObservation {
    const { isAtGoal, distanceToGoal, accuracy, speed } = sample;
    if (isAtGoal) {
      hasReachedStop = true;
      overshot = false;
    }
    const isStandingAtStop = isAtGoal && speed <= SPEED_MPS.standing;
    if (fixSeries.standingAtStop.addSample(isStandingAtStop, sample)) return advance('arrive');
    const isPassingStop =
      hasReachedStop &&
      distanceToGoal - accuracy >= OVERSHOOT_M.away &&
      speed >= SPEED_MPS.vehicle &&
      previous !== undefined &&
      distanceToGoal > previous.distanceToGoal;
    const firstPassing = fixSeries.passingStop.addSample(isPassingStop, sample);
    if (firstPassing && distanceToGoal - firstPassing.distanceToGoal >= OVERSHOOT_M.lost) overshot = true;
    return createObservation(overshot ? 'overshot' : isAtGoal ? 'arriving' : 'tracking');
  }

  function observe(fix: PositionFix, target: ProgressTarget, now = pageNow()): ProgressObservation {
    if (target.key !== key) reset(target.key);
    if (!isGuidanceFix(fix, now) || !isWgs84Coordinate(target.from) || !isWgs84Coordinate(target.to))
      return rejectFix();
    const { coords, timestamp: time } = fix;
    if (last && isFixInFuture(last.time, now)) interrupt();
    if (last && time <= last.time) return createObservation('unchanged');
    if (last && time - last.time > gap) interrupt();

    const previous = last;
    const { latitude, longitude, accuracy, speed: reportedSpeed } = coords;
    let speed =
      isFiniteNumber(reportedSpeed) && reportedSpeed >= 0 && reportedSpeed <= SPEED_MPS.max
        ? reportedSpeed
        : Number.NaN;
    if (previous) {
      const minDistance = Math.max(0, haversineMeters(previous, coords) - accuracy - previous.accuracy);
      const minSpeed = minDistance / ((time - previous.time) / 1000);
      if (minSpeed > SPEED_MPS.max) return rejectFix(); // Impossible speed, so one of the fixes is wrong.
      speed = Math.max(minSpeed, speed || 0);
    }
    const [distanceToGoal, distanceFromStart] = [
      haversineMeters(coords, target.to),
      haversineMeters(coords, target.from),
    ];
    const isAtGoal = distanceToGoal + accuracy <= (target.finalDestination ? FINAL_RADIUS_M : arrivalRadius);
    last = { latitude, longitude, accuracy, time, speed, distanceToGoal, distanceFromStart, isAtGoal };

    if (hasAdvanced) return createObservation('advanced');
    if (target.mode === 'walk' || target.mode === 'transfer') return evaluateWalk(last, target);
    return target.mode === 'wait' ? evaluateWait(last, target) : evaluateRide(last, previous);
  }

  return { observe, reset, interrupt };
}
