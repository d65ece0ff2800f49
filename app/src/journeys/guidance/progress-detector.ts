import { type GeoPoint, isTimeInFuture } from '../../core/geo-frame';
import { isFiniteNumber } from '../../core/readers';
import { haversineMeters, isWgs84Coordinate } from '../../flights/geo-helpers';
import type { PositionFix } from '../../runtime/location/device-location';
import { pageNow } from '../../runtime/requests/page-clock';
import { isFixRecentAndAccurate } from '../transit/proximity';

/**
 * `accuracy` and `arrivalRadius` are in metres, all others in milliseconds. A "dwell" is how long a condition must
 * hold, and `gap` is the maximum time between two fixes that are compared.
 */
export const progressThresholds = {
  accuracy: 35,
  gap: 15_000,
  arrivalRadius: 100,
  walkDwell: 8000,
  platformDwell: 90_000, // Trains stop for a shorter time, so the traveller must have got off.
  boardingDwell: 15_000,
  overshootDwell: 15_000,
} as const;

const FINAL_RADIUS_M = 40;
const MIN_FIXES = 3;
const SPEED_MPS = { standing: 1.3, walking: 2.5, vehicle: 3, max: 120 };
const MIN_DISTANCE_FROM_START_M = 30; // At this distance, the traveller has left the start of a walk.
const BOARDING_M = { maxToStart: 150, minFromStart: 100, minProgress: 80 };
const OVERSHOOT_M = { minDistance: 180, minIncrease: 60 };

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
  isFixRecentAndAccurate(fix, now) &&
  fix.coords.accuracy <= progressThresholds.accuracy &&
  fix.coords.accuracyAuthorization !== 'reduced';

export const isReliableObservation = ({ status }: ProgressObservation): boolean =>
  status !== 'weak' && status !== 'unchanged';

/**
 * Consecutive fixes that meet a condition. A streak is complete when it has at least `MIN_FIXES` fixes and has lasted
 * at least `minDurationMs`.
 */
function createStreak(minDurationMs: number) {
  let firstSample: Sample | undefined;
  let count = 0;
  function clear(): void {
    firstSample = undefined;
    count = 0;
  }
  return {
    clear,
    /** Adds a fix that meets the condition. Any other fix ends the streak. */
    update(sample: Sample, isConditionMet: boolean): { isComplete: boolean; firstSample: Sample } {
      if (!isConditionMet) {
        clear();
        return { isComplete: false, firstSample: sample };
      }
      firstSample ??= sample;
      count += 1;
      const isComplete = count >= MIN_FIXES && sample.time - firstSample.time >= minDurationMs;
      return { isComplete, firstSample };
    },
  };
}

/**
 * Returns the traveller's speed in metres per second: the reported one, or that since the previous fix if it is higher.
 * NaN if both are unknown.
 */
function speedOf({ coords, timestamp }: PositionFix, previous: Sample | undefined): number {
  const { speed, accuracy } = coords;
  const reportedSpeed = isFiniteNumber(speed) && speed >= 0 && speed <= SPEED_MPS.max ? speed : undefined;
  if (!previous) return reportedSpeed ?? Number.NaN;
  const minDistance = Math.max(0, haversineMeters(previous, coords) - accuracy - previous.accuracy);
  const minSpeed = minDistance / ((timestamp - previous.time) / 1000);
  return Math.max(minSpeed, reportedSpeed ?? 0);
}

function createSample(fix: PositionFix, speed: number, { from, to, finalDestination }: ProgressTarget): Sample {
  const { latitude, longitude, accuracy } = fix.coords;
  const distanceToGoal = haversineMeters(fix.coords, to);
  return {
    latitude,
    longitude,
    accuracy,
    time: fix.timestamp,
    speed,
    distanceToGoal,
    distanceFromStart: haversineMeters(fix.coords, from),
    isAtGoal: distanceToGoal + accuracy <= (finalDestination ? FINAL_RADIUS_M : progressThresholds.arrivalRadius),
  };
}

/**
 * Detects from fixes that the traveller has arrived, has boarded or has missed the stop. Reports each only once for a
 * target.
 */
export function createProgressDetector() {
  const { walkDwell, platformDwell, boardingDwell, overshootDwell, gap: maxGapMs } = progressThresholds;
  const streaks = {
    arrivedOnFoot: createStreak(walkDwell),
    standingAtGoal: createStreak(platformDwell),
    leavingByVehicle: createStreak(boardingDwell),
    leavingGoalBehind: createStreak(overshootDwell),
  };
  let targetKey = '';
  let lastSample: Sample | undefined;
  let hasReachedGoal = false;
  let wasNearStart = false;
  let hasReportedAction = false;
  let hasPassedGoal = false;

  function restartDetection(): void {
    lastSample = undefined;
    hasReachedGoal = false;
    wasNearStart = false;
    for (const streak of Object.values(streaks)) streak.clear();
  }

  function resetForTarget(newTargetKey = ''): void {
    restartDetection();
    targetKey = newTargetKey;
    hasReportedAction = false;
    hasPassedGoal = false;
  }

  const observationWithoutAction = (status: ProgressObservation['status']): ProgressObservation => ({
    action: null,
    overshot: hasPassedGoal,
    status,
  });

  function rejectFix(): ProgressObservation {
    restartDetection();
    return observationWithoutAction('weak');
  }

  function reportAction(action: 'arrive' | 'board'): ProgressObservation {
    hasReportedAction = true;
    return { action, overshot: false, status: 'advanced' };
  }

  function detectEndOfWalk(sample: Sample, { mode, from, to }: ProgressTarget): ProgressObservation {
    const walkLength = haversineMeters(from, to);
    const minFromStart = Math.min(MIN_DISTANCE_FROM_START_M, walkLength / 2);
    const hasLeftStart = sample.distanceFromStart - sample.accuracy >= minFromStart;
    // A transfer can start so near its end that the traveller seems to have arrived at once. The traveller must
    // therefore have left the start first, unless the whole walk is very short.
    const mustLeaveStart = mode === 'transfer' && walkLength > MIN_DISTANCE_FROM_START_M;
    const looksArrived = sample.isAtGoal && sample.speed < SPEED_MPS.walking && (hasLeftStart || !mustLeaveStart);
    const { isComplete: hasArrived } = streaks.arrivedOnFoot.update(sample, looksArrived);
    if (hasArrived) return reportAction('arrive');
    return observationWithoutAction(sample.isAtGoal ? 'arriving' : 'tracking');
  }

  function detectBoarding(sample: Sample, { from, to }: ProgressTarget): ProgressObservation {
    const { distanceFromStart, distanceToGoal, accuracy, speed } = sample;
    if (distanceFromStart + accuracy <= BOARDING_M.maxToStart) wasNearStart = true;
    const isLeavingByVehicle =
      wasNearStart &&
      distanceFromStart - accuracy >= BOARDING_M.minFromStart &&
      speed >= SPEED_MPS.vehicle &&
      haversineMeters(from, to) - distanceToGoal >= BOARDING_M.minProgress;
    const { isComplete, firstSample } = streaks.leavingByVehicle.update(sample, isLeavingByVehicle);
    const hasBoarded = isComplete && haversineMeters(firstSample, sample) >= BOARDING_M.minProgress;
    return hasBoarded ? reportAction('board') : observationWithoutAction('tracking');
  }

  function detectEndOfRide(sample: Sample, previous: Sample | undefined): ProgressObservation {
    const { isAtGoal, distanceToGoal, accuracy, speed } = sample;
    if (isAtGoal) {
      hasReachedGoal = true;
      hasPassedGoal = false;
    }
    const isStandingAtGoal = isAtGoal && speed <= SPEED_MPS.standing;
    const { isComplete: hasArrived } = streaks.standingAtGoal.update(sample, isStandingAtGoal);
    if (hasArrived) return reportAction('arrive');

    const isLeavingGoalBehind =
      hasReachedGoal &&
      distanceToGoal - accuracy >= OVERSHOOT_M.minDistance &&
      speed >= SPEED_MPS.vehicle &&
      previous !== undefined &&
      distanceToGoal > previous.distanceToGoal;
    const { isComplete, firstSample } = streaks.leavingGoalBehind.update(sample, isLeavingGoalBehind);
    if (isComplete && distanceToGoal - firstSample.distanceToGoal >= OVERSHOOT_M.minIncrease) hasPassedGoal = true;
    if (hasPassedGoal) return observationWithoutAction('overshot');
    return observationWithoutAction(isAtGoal ? 'arriving' : 'tracking');
  }

  function detectProgress(sample: Sample, previous: Sample | undefined, target: ProgressTarget): ProgressObservation {
    switch (target.mode) {
      case 'walk':
      case 'transfer':
        return detectEndOfWalk(sample, target);
      case 'wait':
        return detectBoarding(sample, target);
      default:
        return detectEndOfRide(sample, previous);
    }
  }

  function observe(fix: PositionFix, target: ProgressTarget, now = pageNow()): ProgressObservation {
    if (target.key !== targetKey) resetForTarget(target.key);
    const isTargetValid = isWgs84Coordinate(target.from) && isWgs84Coordinate(target.to);
    if (!isGuidanceFix(fix, now) || !isTargetValid) return rejectFix();

    // Only fixes that follow each other closely are compared.
    if (lastSample && isTimeInFuture(lastSample.time, now)) restartDetection();
    if (lastSample && fix.timestamp <= lastSample.time) return observationWithoutAction('unchanged');
    if (lastSample && fix.timestamp - lastSample.time > maxGapMs) restartDetection();

    const previous = lastSample;
    const speed = speedOf(fix, previous);
    if (speed > SPEED_MPS.max) return rejectFix(); // Impossible, so one of the fixes is wrong.
    lastSample = createSample(fix, speed, target);
    return hasReportedAction ? observationWithoutAction('advanced') : detectProgress(lastSample, previous, target);
  }

  return { observe, reset: resetForTarget, interrupt: restartDetection };
}
