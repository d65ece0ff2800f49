import { MathUtils } from 'three';

/** Speeds in m/s, rates in m/s². `correctionSpeed` is the most by which a vehicle catches up or falls back. */
type GuidedMotionProfile = { maxSpeed: number; acceleration: number; braking: number; correctionSpeed: number };

export const guidedMotionProfiles = {
  bus: { maxSpeed: 80 / 3.6, acceleration: 1.2, braking: 1.8, correctionSpeed: 2 },
  airportRail: { maxSpeed: 100 / 3.6, acceleration: 1, braking: 1.3, correctionSpeed: 3 },
  metro: { maxSpeed: 80 / 3.6, acceleration: 1, braking: 1.3, correctionSpeed: 2.5 },
  lightRail: { maxSpeed: 50 / 3.6, acceleration: 0.8, braking: 1.2, correctionSpeed: 2 },
} satisfies Record<string, GuidedMotionProfile>;

/** Where the estimate puts a vehicle. Keep one record and write into it each frame. */
export type GuidedMotionTarget = {
  distance: number;
  /** −1 towards decreasing distance. */
  sign?: number;
  /** Names path and trip: with another one the vehicle starts anew at the target. */
  key?: string;
  /** Seconds. */
  now: number;
  speed?: number;
  /** False brings the vehicle to rest. */
  active?: boolean;
  speedLimit?: number | undefined;
  /** Where the vehicle must stop. */
  end?: number | undefined;
};

/** Where a vehicle is drawn. */
export type GuidedMotionState = {
  key: string;
  sign: number;
  distance: number;
  speed: number;
  time: number;
  /** It is far behind or ahead of its estimate. */
  correcting: boolean;
};

const PAUSE_S = 2;
const CLOCK_SET_BACK_S = -0.5;
const MAX_STEP_S = 0.25;
const CATCH_UP_S = 12;
const FAR_OFF = { minM: 30, runningS: 3 };
const SPEED_PROBE_S = 0.5;

/** Moves a drawn vehicle after an estimate that may jump, within what its kind can do. */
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
  if (!state || state.key !== key || state.sign !== sign) {
    return { key, sign, distance: target.distance, speed: 0, time: now, correcting: false };
  }

  const elapsed = Number.isFinite(now) && Number.isFinite(state.time) ? now - state.time : 0;
  state.time = now;
  if (elapsed > PAUSE_S || elapsed < CLOCK_SET_BACK_S || !Number.isFinite(dt) || dt > PAUSE_S) {
    state.speed = 0;
    return state;
  }
  if (dt <= 0) return state;

  // Slow frames tell less than has passed: with them every vehicle would fall behind.
  const step = Math.min(Math.max(dt, elapsed), MAX_STEP_S);
  const lag = (target.distance - state.distance) * sign;
  const limit = MathUtils.clamp(speedLimit, 0, profile.maxSpeed);
  const base = active && Number.isFinite(targetSpeed) ? MathUtils.clamp(targetSpeed, 0, limit) : 0;
  const correction = MathUtils.clamp(lag / CATCH_UP_S, -profile.correctionSpeed, profile.correctionSpeed);
  let desired = active ? MathUtils.clamp(base + correction, 0, limit) : 0;
  if (base === 0) desired = Math.min(desired, Math.sqrt(2 * profile.braking * Math.max(0, lag)));

  const slowest = Math.max(0, state.speed - profile.braking * step);
  const fastest = Math.min(limit, state.speed + profile.acceleration * step);
  const speed = MathUtils.clamp(desired, slowest, fastest);
  const travel = ((state.speed + speed) / 2) * step;
  const remaining = Number.isFinite(end) ? Math.max(0, (end - state.distance) * sign) : Infinity;
  state.distance += sign * Math.min(travel, remaining);
  state.speed = travel >= remaining ? 0 : speed;
  state.correcting = active && Math.abs(lag) > Math.max(FAR_OFF.minM, FAR_OFF.runningS * base);
  return state;
}

/**
 * The estimate of a train at `time`, with the speed of the next half second written into it. The sampler is asked for
 * `time` last, so it may write into one record of its own.
 */
export function sampleWithSpeed<Train, Sample extends { distance: number; speed?: number }>(
  sampler: (train: Train, time: number) => Sample | null | undefined,
  train: Train,
  time: number,
  sign = 1,
): (Sample & { speed: number }) | null {
  const later = sampler(train, time + SPEED_PROBE_S)?.distance ?? Number.NaN;
  const sample = sampler(train, time);
  if (!sample || !Number.isFinite(sample.distance)) return null;
  sample.speed = Number.isFinite(later) ? Math.max(0, ((later - sample.distance) * sign) / SPEED_PROBE_S) : 0;
  return sample as Sample & { speed: number };
}

/** As `stepGuidedMotion`, for a vehicle that is under way when it is first drawn, and then must not start from rest. */
export function stepRunning(
  state: GuidedMotionState | undefined,
  target: GuidedMotionTarget & { speed: number },
  dt: number,
  profile: GuidedMotionProfile,
): GuidedMotionState {
  const next = stepGuidedMotion(state, target, dt, profile)!;
  if (next !== state) next.speed = Math.min(target.speed, profile.maxSpeed);
  return next;
}

const LATE_M = 15;
const REPLAY_STEP_S = 0.25;
const GENTLE_BRAKING = 0.9;
const eased: Required<GuidedMotionTarget> = {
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
 * As `stepGuidedMotion`, for a train whose estimate eases over `wayM` in `runS` to the stop at `target.end`. Where a
 * timetable is too tight for that easing, or the train is late, it runs flat out and brakes for its platform: it would
 * else creep up to it and never stand there.
 */
export function stepTimedRun(
  state: GuidedMotionState | undefined,
  target: GuidedMotionTarget & { speed: number; end: number },
  dt: number,
  profile: GuidedMotionProfile,
  wayM: number,
  runS: number,
): GuidedMotionState {
  const { distance, speed, sign = 1 } = target;
  const isTight = (1.5 * wayM) / runS > profile.maxSpeed || (6 * wayM) / runS ** 2 > profile.acceleration;
  if (!state || state.key !== target.key || state.sign !== sign) {
    const fresh = stepRunning(undefined, target, dt, profile);
    if (!isTight || speed === 0) return fresh;
    const share = MathUtils.clamp(1 - ((target.end - distance) * sign) / wayM, 0, 1);
    const underWayS = runS * (0.5 - Math.sin(Math.asin(1 - 2 * share) / 3)); // smoothstep backwards
    return runFlatOut(fresh, target.end, profile, wayM, underWayS);
  }
  Object.assign(eased, target);
  if (speed === 0) eased.end = distance;
  eased.speedLimit = speedBefore((eased.end - state.distance) * sign, profile);
  const lag = (distance - state.distance) * sign;
  if (isTight || lag > LATE_M) {
    eased.speed = eased.speedLimit;
    if (lag < 0) eased.distance = state.distance;
  }
  eased.sign = sign;
  return stepGuidedMotion(state, eased, dt, profile)!;
}

/** How fast a train may be so far before its platform. */
export const speedBefore = (wayM: number, { braking }: GuidedMotionProfile): number =>
  Math.sqrt(2 * GENTLE_BRAKING * braking * Math.max(0, wayM));

/** Puts a train where it has come to by running flat out for so long. */
export function runFlatOut(
  state: GuidedMotionState,
  end: number,
  profile: GuidedMotionProfile,
  wayM: number,
  underWayS: number,
): GuidedMotionState {
  let left = wayM;
  let speed = 0;
  for (let time = 0; time < underWayS; time += REPLAY_STEP_S) {
    const limit = Math.min(profile.maxSpeed, speedBefore(left, profile));
    const next = Math.min(limit, speed + profile.acceleration * REPLAY_STEP_S);
    left = Math.max(0, left - ((speed + next) / 2) * REPLAY_STEP_S);
    speed = next;
  }
  state.distance = end - state.sign * left;
  state.speed = speed;
  return state;
}
