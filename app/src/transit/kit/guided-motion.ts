import { MathUtils } from 'three';

/**
 * Limits of a kind of vehicle, in m/s and m/s². To return to its estimated position, a vehicle drives at most
 * `correctionSpeed` faster or slower than estimated.
 */
type GuidedMotionProfile = { maxSpeed: number; acceleration: number; braking: number; correctionSpeed: number };

export const guidedMotionProfiles = {
  bus: { maxSpeed: 80 / 3.6, acceleration: 1.2, braking: 1.8, correctionSpeed: 2 },
  airportRail: { maxSpeed: 100 / 3.6, acceleration: 1, braking: 1.3, correctionSpeed: 3 },
  metro: { maxSpeed: 80 / 3.6, acceleration: 1, braking: 1.3, correctionSpeed: 2.5 },
  lightRail: { maxSpeed: 50 / 3.6, acceleration: 0.8, braking: 1.2, correctionSpeed: 2 },
} satisfies Record<string, GuidedMotionProfile>;

/** A vehicle's estimated position and speed. Update the same object in each frame, to avoid allocations. */
export type GuidedMotionTarget = {
  distance: number;
  /** 1 towards increasing distance, −1 towards decreasing. */
  sign?: number;
  /** Identifies path and trip. When it changes, the vehicle jumps to its estimated position. */
  key?: string;
  /** The moment for which the position was estimated, in seconds. */
  now: number;
  speed?: number;
  /** False makes the vehicle brake and stop. */
  active?: boolean;
  speedLimit?: number | undefined;
  /** The vehicle never drives beyond this distance. */
  end?: number | undefined;
};

/** The position and speed with which a vehicle is drawn. */
export type GuidedMotionState = {
  key: string;
  sign: number;
  distance: number;
  speed: number;
  time: number;
  /** Whether the vehicle is far behind or ahead of its estimated position. */
  correcting: boolean;
};

const MAX_FRAME_GAP_S = 2;
const CLOCK_SET_BACK_S = -0.5;
const MAX_STEP_S = 0.25;
const CATCH_UP_S = 12;
const CORRECTING_LAG = { minM: 30, minS: 3 };
const SPEED_PROBE_S = 0.5;

/**
 * Whether `state` belongs to the same trip and direction as `target`. If not, the vehicle has just appeared or begins
 * another trip.
 */
export const isOnSameTrip = (
  state: GuidedMotionState | undefined,
  { key = '', sign }: GuidedMotionTarget,
): state is GuidedMotionState => state?.key === key && state.sign === (sign === -1 ? -1 : 1);

/**
 * Moves a vehicle smoothly towards its estimated position, within the speed and acceleration limits of its `profile`.
 * The estimated position itself may jump. Changes `state` and returns it. Returns a new state if there was none, or if
 * path, trip or direction have changed.
 */
export function stepGuidedMotion(
  state: GuidedMotionState | undefined,
  target: GuidedMotionTarget | null | undefined,
  dt: number,
  profile: GuidedMotionProfile = guidedMotionProfiles.metro,
): GuidedMotionState | undefined {
  if (!target || !Number.isFinite(target.distance)) return state;
  const sign = target.sign === -1 ? -1 : 1;
  const {
    key = '',
    now,
    active = true,
    speed: targetSpeed = 0,
    speedLimit = profile.maxSpeed,
    end = Number.NaN,
  } = target;
  if (!isOnSameTrip(state, target)) {
    return { key, sign, distance: target.distance, speed: 0, time: now, correcting: false };
  }

  const elapsed = Number.isFinite(now) && Number.isFinite(state.time) ? now - state.time : 0;
  state.time = now;
  if (elapsed > MAX_FRAME_GAP_S || elapsed < CLOCK_SET_BACK_S || !Number.isFinite(dt) || dt > MAX_FRAME_GAP_S) {
    state.speed = 0;
    return state;
  }
  if (dt <= 0) return state;

  // The frame loop limits `dt`. In slow frames more time has passed, so vehicles would fall behind without `elapsed`.
  const stepS = Math.min(Math.max(dt, elapsed), MAX_STEP_S);
  const lag = (target.distance - state.distance) * sign;
  const maxSpeed = MathUtils.clamp(speedLimit, 0, profile.maxSpeed);
  const estimatedSpeed = active && Number.isFinite(targetSpeed) ? MathUtils.clamp(targetSpeed, 0, maxSpeed) : 0;
  const correction = MathUtils.clamp(lag / CATCH_UP_S, -profile.correctionSpeed, profile.correctionSpeed);
  let desiredSpeed = active ? MathUtils.clamp(estimatedSpeed + correction, 0, maxSpeed) : 0;
  if (estimatedSpeed === 0) desiredSpeed = Math.min(desiredSpeed, Math.sqrt(2 * profile.braking * Math.max(0, lag)));

  const slowest = Math.max(0, state.speed - profile.braking * stepS);
  const fastest = Math.min(maxSpeed, state.speed + profile.acceleration * stepS);
  const speed = MathUtils.clamp(desiredSpeed, slowest, fastest);
  const travel = ((state.speed + speed) / 2) * stepS;
  const remaining = Number.isFinite(end) ? Math.max(0, (end - state.distance) * sign) : Infinity;
  state.distance += sign * Math.min(travel, remaining);
  state.speed = travel >= remaining ? 0 : speed;
  state.correcting = active && Math.abs(lag) > Math.max(CORRECTING_LAG.minM, CORRECTING_LAG.minS * estimatedSpeed);
  return state;
}

/** Returns a train's estimate at `time`, with its speed over the next half second. */
export function sampleWithSpeed<Train, Sample extends { distance: number; speed?: number }>(
  sampler: (train: Train, time: number) => Sample | null | undefined,
  train: Train,
  time: number,
  sign = 1,
): (Sample & { speed: number }) | null {
  // Read before the estimate for `time`, because the sampler may write both into the same record.
  const laterDistance = sampler(train, time + SPEED_PROBE_S)?.distance ?? Number.NaN;
  const sample = sampler(train, time);
  if (!sample || !Number.isFinite(sample.distance)) return null;
  sample.speed = Number.isFinite(laterDistance)
    ? Math.max(0, ((laterDistance - sample.distance) * sign) / SPEED_PROBE_S)
    : 0;
  return sample as Sample & { speed: number };
}

/** Like `stepGuidedMotion`, but a vehicle that appears while it is driving starts with its speed, not from rest. */
export function stepWithRunningStart(
  state: GuidedMotionState | undefined,
  target: GuidedMotionTarget & { speed: number },
  dt: number,
  profile: GuidedMotionProfile,
): GuidedMotionState {
  const next = stepGuidedMotion(state, target, dt, profile)!;
  const hasJustAppeared = next !== state;
  if (hasJustAppeared) next.speed = Math.min(target.speed, profile.maxSpeed);
  return next;
}

const MAX_LAG_M = 15;
const REPLAY_STEP_S = 0.25;
const GENTLE_BRAKING = 0.9;
/** Maxima of the first and the second derivative of 3t² − 2t³. */
const SMOOTHSTEP_PEAK = { slope: 1.5, curvature: 6 };
const adjustedTarget: Required<GuidedMotionTarget> = {
  distance: 0,
  sign: 1,
  key: '',
  now: 0,
  speed: 0,
  active: true,
  speedLimit: 0,
  end: 0,
};

/**
 * Like `stepGuidedMotion`, for a train that runs `runLengthM` in `runDurationS` and stops at `target.end`. If it is
 * late or its timetable is too tight, the train runs at full speed and brakes for the platform. If it only followed its
 * estimated position, it would creep up to the platform and never stop there.
 */
export function stepTimedRun(
  state: GuidedMotionState | undefined,
  target: GuidedMotionTarget & { speed: number; end: number },
  dt: number,
  profile: GuidedMotionProfile,
  runLengthM: number,
  runDurationS: number,
): GuidedMotionState {
  const isTooTight = isTimetableTooTight(runLengthM, runDurationS, profile);
  if (isOnSameTrip(state, target)) {
    return stepGuidedMotion(state, limitTargetToBraking(target, state, isTooTight, profile), dt, profile)!;
  }
  const newState = stepWithRunningStart(undefined, target, dt, profile);
  const isRunning = target.speed !== 0;
  if (isTooTight && isRunning) moveToFarthestReachablePosition(newState, target, profile, runLengthM, runDurationS);
  return newState;
}

/**
 * Returns a copy of `target` with a speed limit at which the train can still brake for the platform. If the train is
 * late, or if its timetable is too tight, the train runs at this limit. The next call overwrites the copy.
 */
function limitTargetToBraking(
  target: GuidedMotionTarget & { speed: number; end: number },
  state: GuidedMotionState,
  isTooTight: boolean,
  profile: GuidedMotionProfile,
): GuidedMotionTarget {
  Object.assign(adjustedTarget, target);
  const { distance, speed, sign = 1 } = target;
  adjustedTarget.sign = sign;
  const isStanding = speed === 0;
  if (isStanding) adjustedTarget.end = distance;
  adjustedTarget.speedLimit = maxApproachSpeed((adjustedTarget.end - state.distance) * sign, profile);
  const lagM = (distance - state.distance) * sign;
  const shouldRunAtFullSpeed = isTooTight || lagM > MAX_LAG_M;
  if (!shouldRunAtFullSpeed) return adjustedTarget;
  adjustedTarget.speed = adjustedTarget.speedLimit;
  const isAhead = lagM < 0;
  // Otherwise, the train would slow down until its estimated position has caught up with it.
  if (isAhead) adjustedTarget.distance = state.distance;
  return adjustedTarget;
}

/**
 * Gives a train that appears between two stations the position and the speed that it would have if it had run as fast
 * as possible since the last station.
 */
function moveToFarthestReachablePosition(
  train: GuidedMotionState,
  { distance, end }: GuidedMotionTarget & { end: number },
  profile: GuidedMotionProfile,
  runLengthM: number,
  runDurationS: number,
): void {
  const progress = MathUtils.clamp(1 - ((end - distance) * train.sign) / runLengthM, 0, 1);
  const elapsedS = runDurationS * inverseSmoothstep(progress);
  const { remainingM, speed } = simulateFastestRun(runLengthM, elapsedS, profile);
  train.distance = end - train.sign * remainingM;
  train.speed = speed;
}

/**
 * Whether a vehicle would exceed its maximum speed or acceleration on a run in the given time. The progress of the run
 * is a smoothstep.
 */
function isTimetableTooTight(runLengthM: number, runDurationS: number, profile: GuidedMotionProfile): boolean {
  const peakSpeed = (SMOOTHSTEP_PEAK.slope * runLengthM) / runDurationS;
  const peakAcceleration = (SMOOTHSTEP_PEAK.curvature * runLengthM) / runDurationS ** 2;
  return peakSpeed > profile.maxSpeed || peakAcceleration > profile.acceleration;
}

const inverseSmoothstep = (progress: number): number => 0.5 - Math.sin(Math.asin(1 - 2 * progress) / 3);

/** Returns the highest speed at which a train can still brake gently within `distanceM`. */
export const maxApproachSpeed = (distanceM: number, { braking }: GuidedMotionProfile): number =>
  Math.sqrt(2 * GENTLE_BRAKING * braking * Math.max(0, distanceM));

/**
 * Simulates the fastest possible run over `lengthM` from one stop to the next. Returns how many metres remain after
 * `elapsedS`, and the speed at that moment.
 */
export function simulateFastestRun(
  lengthM: number,
  elapsedS: number,
  profile: GuidedMotionProfile,
): { remainingM: number; speed: number } {
  let remainingM = lengthM;
  let speed = 0;
  for (let time = 0; time < elapsedS; time += REPLAY_STEP_S) {
    const limit = Math.min(profile.maxSpeed, maxApproachSpeed(remainingM, profile));
    const nextSpeed = Math.min(limit, speed + profile.acceleration * REPLAY_STEP_S);
    remainingM = Math.max(0, remainingM - ((speed + nextSpeed) / 2) * REPLAY_STEP_S);
    speed = nextSpeed;
  }
  return { remainingM, speed };
}
