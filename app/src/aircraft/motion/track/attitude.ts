import { MathUtils } from 'three';
import { type AircraftPose, copyAircraftPose, POSE_GROUND_Y } from '../aircraft-pose';
import { isNumber, KMH_PER_MPS, MPS_PER_FPM } from '../motion-units';
import type { RunwayPhase } from '../runway/phases';
import { type AttitudePhase, type AttitudeProfile, attitudeProfileFor, attitudeTypeOf } from './attitude-profiles';
import type { ObservationSample, ObservedAircraft } from './observed-aircraft';
import { indexOfNextReport, isConnected } from './reports';

const { clamp, degToRad, radToDeg } = MathUtils;

const MIN_PITCH_DEG = -5;
/** Minimum speed for calculating the angle of climb. With less, any descent would look like a dive. */
const MIN_AIRSPEED_MPS = 35;
/** After a longer pause between two frames, the pitch changes at once instead of gradually. */
const MAX_PAUSE_S = 2;
const TOUCHDOWN_S = { remembered: 45, announced: 10 };
const RECENTLY_ON_GROUND_S = 90;

/** The attitude in the last frame, from which the next one continues. */
export type VisualAttitude = {
  /** Radians. */
  pitch: number;
  time: number;
  phase: AttitudePhase;
  touchdownAt: number | null;
  /** Identifies the last touchdown that was announced, so that each is announced once. */
  emittedTouch: string | null;
  /** When a modelled landing was first drawn on the ground. */
  transitionTouchdownAt: number | null;
  transitionSource: string | null;
};

type AttitudeOptions = {
  /** Type designator. */
  model?: string;
  time?: number;
  /** Seconds since the last frame. */
  dt?: number;
  /** Whether the aircraft is no longer reported. */
  lost?: boolean;
  /** The record to fill and return. Defaults to a new one. */
  into?: AircraftPose;
};

/** Returns the pitch in radians that an aircraft would have at this speed and vertical rate. */
export function observedPitch(
  { on_ground, vertical_rate, speed_kmh }: Pick<ObservationSample, 'on_ground' | 'vertical_rate' | 'speed_kmh'>,
  designator?: string | null,
): number {
  if (on_ground) return 0;
  return degToRad(airbornePitch(attitudeProfileFor(designator), vertical_rate, speed_kmh));
}

/** Returns degrees. The rate is in ft/min, and the speed in km/h. */
function airbornePitch(
  profile: AttitudeProfile,
  rate: number | null | undefined,
  speed: number | null | undefined,
): number {
  const path = pathAngle(rate, speed);
  const sinks = isNumber(rate) && rate * MPS_PER_FPM < -0.5;
  return clamp(path + profile.approach + (sinks ? 3 : 0), MIN_PITCH_DEG, profile.climb);
}

function pathAngle(rate: number | null | undefined, speed: number | null | undefined): number {
  const forward = Math.max(MIN_AIRSPEED_MPS, (speed ?? 0) / KMH_PER_MPS);
  return radToDeg(Math.atan2(isNumber(rate) ? rate * MPS_PER_FPM : 0, forward));
}

const smooth = (x: number): number => MathUtils.smoothstep(x, 0, 1);

/**
 * Attitude for each phase of the landing and take-off models: the attitude phase, and which angle of the profile
 * applies.
 */
const RUNWAY_ATTITUDES: Partial<
  Record<RunwayPhase, readonly [phase: AttitudePhase, pitch: 'rotate' | 'approach' | 'flare' | 'climb' | null]>
> = {
  rotation: ['rotation', 'rotate'],
  final: ['approach', 'approach'],
  flare: ['flare', 'flare'],
  goCandidate: ['go-around', 'approach'],
  goAround: ['go-around', 'climb'],
  entry: ['ground', null],
  align: ['ground', null],
  roll: ['ground', null],
  rtoCandidate: ['ground', null],
  rto: ['ground', null],
  safetyStop: ['ground', null],
  wait: ['ground', null],
  taxi: ['ground', null],
  exit: ['ground', null],
  rollout: ['ground', null],
};

type AttitudeAircraft = Pick<
  ObservedAircraft,
  'history' | 'model' | 'vertical_rate' | 'speed_kmh' | 'source' | 'goAround' | 'visualAttitude'
>;

/**
 * Gives a pose the typical pitch of its aircraft type, and sets `touchdown` when the wheels touch. Call it once for
 * each aircraft and frame.
 */
export function applyAttitude(aircraft: AttitudeAircraft, pose: AircraftPose, options?: AttitudeOptions): AircraftPose;
export function applyAttitude(
  aircraft: AttitudeAircraft,
  pose: AircraftPose | null | undefined,
  options?: AttitudeOptions,
): AircraftPose | null;
export function applyAttitude(
  aircraft: AttitudeAircraft,
  pose: AircraftPose | null | undefined,
  options: AttitudeOptions = {},
): AircraftPose | null {
  if (!pose) return null;
  const { model = aircraft.model, time = pose.time, dt = 0, lost = false } = options;
  const result = copyAircraftPose(pose, options.into);
  result.attitudeEstimated = true;
  if (lost) {
    aircraft.visualAttitude = undefined;
    result.attitudePhase = 'last-position';
    return result;
  }

  const type = attitudeTypeOf(model);
  const profile = attitudeProfileFor(model);
  const before = aircraft.visualAttitude;
  const reported = readReportedMoment(aircraft, time);
  const height = Math.max(0, pose.position[1] - POSE_GROUND_Y);
  const speed = pose.speed ?? aircraft.speed_kmh ?? 0;
  const modelRate = pose.modelTakeoff || pose.modelLanding ? pose.visualVerticalRate : undefined;
  const rate = isNumber(modelRate) ? modelRate : reported.rate;
  const goingAround = aircraft.goAround?.phase === 'pending' || aircraft.goAround?.phase === 'climbing';

  // The time of the touchdown comes from the simulated landing if there is one or it has just ended, otherwise from the
  // reports.
  const arriving = pose.runwayTransition === true && pose.transitionKind === 'arrival';
  const previousTouchdownAt =
    before && before.transitionSource === reported.source && isRecent(before.transitionTouchdownAt, time)
      ? before.transitionTouchdownAt
      : null;
  const transitionAt = previousTouchdownAt ?? (arriving && pose.ground ? (pose.modelTouchdownAt ?? time) : null);
  const landingModelled = pose.modelLanding === true || arriving || transitionAt !== null;
  const touchdownAt = pose.modelLanding
    ? (pose.modelTouchdownAt ?? null)
    : (transitionAt ?? reported.touchdownAt ?? before?.touchdownAt ?? null);
  const sinceTouchdown = touchdownAt === null ? Number.NaN : time - touchdownAt;

  let phase: AttitudePhase = 'airborne';
  let pitch = airbornePitch(profile, rate, speed);
  const taxiing = pose.inferredArrival && !landingModelled && !(sinceTouchdown <= profile.noseLower);
  if (pose.inferredGround || taxiing || pose.ground) {
    const isNoseLowering =
      !pose.inferredGround && !taxiing && speed >= 50 && sinceTouchdown >= 0 && sinceTouchdown < profile.noseLower;
    phase = isNoseLowering ? 'nose-lowering' : 'ground';
    pitch = isNoseLowering ? profile.flare * (1 - smooth(sinceTouchdown / profile.noseLower)) : 0;
  } else if (rate > 100 && (reported.recentlyOnGround || goingAround)) {
    phase = goingAround ? 'go-around' : height < 30 ? 'rotation' : 'initial-climb';
    pitch = profile.rotate + (profile.climb - profile.rotate) * smooth(height / 60);
  } else if (rate < -100 && height < 650 && speed > 100 && !goingAround) {
    phase = height < profile.flareHeight ? 'flare' : 'approach';
    pitch = profile.approach + clamp(pathAngle(rate, speed) + 3, -1.5, 1.5);
    pitch += (profile.flare - pitch) * (1 - smooth(height / profile.flareHeight));
  }
  const onRunway = pose.runwayControlled && pose.runwayPhase ? RUNWAY_ATTITUDES[pose.runwayPhase] : undefined;
  if (onRunway) {
    phase = onRunway[0];
    pitch = onRunway[1] ? profile[onRunway[1]] : 0;
  }

  // Limits the pitch, so that the tail does not touch the ground, and levels the aircraft before its wheels touch.
  const tailLimit = profile.nearGround + (profile.climb - profile.nearGround) * smooth(height / 15);
  pitch = clamp(pitch, MIN_PITCH_DEG, tailLimit);
  const flaring = pose.runwayControlled && pose.runwayPhase === 'flare';
  if (!pose.ground && !flaring) pitch *= smooth(height / 0.35);

  if (before && time >= before.time && time - before.time < MAX_PAUSE_S) {
    const drawn = radToDeg(before.pitch);
    const mayRise = !pose.ground || pitch < 0 || pose.runwayPhase === 'rotation';
    if (!mayRise) pitch = Math.min(pitch, Math.max(0, drawn));
    const max = profile.rate * clamp(dt, 0, 0.1);
    pitch = drawn + clamp(pitch - drawn, -max, max);
  }

  const recent = isRecent(touchdownAt, time);
  result.touchdownVerified = !landingModelled && reported.touchdownAt !== null && recent;
  result.touchdownEstimated = landingModelled && recent;
  let emittedTouch = before?.emittedTouch ?? null;
  result.touchdown = false;
  const shouldAnnounce =
    (result.touchdownVerified || result.touchdownEstimated) && sinceTouchdown < TOUCHDOWN_S.announced;
  if (shouldAnnounce && pose.ground && !goingAround && !pose.inferredGround) {
    const event = `${landingModelled ? 'model' : 'observed'}:${touchdownAt}`;
    result.touchdown = event !== emittedTouch;
    emittedTouch = event;
  }

  const state = (aircraft.visualAttitude ??= createInitialAttitude());
  state.pitch = degToRad(pitch);
  state.time = time;
  state.phase = phase;
  state.touchdownAt = touchdownAt;
  state.emittedTouch = emittedTouch;
  state.transitionTouchdownAt = transitionAt;
  state.transitionSource = reported.source;

  result.pitch = state.pitch;
  result.attitudeTime = time;
  result.attitudeType = type;
  result.attitudePhase = phase;
  result.touchdownAt = touchdownAt;
  return result;
}

const NO_TOUCHDOWN = { touchdownAt: null, emittedTouch: null, transitionTouchdownAt: null, transitionSource: null };
const createInitialAttitude = (): VisualAttitude => ({ pitch: 0, time: 0, phase: 'airborne', ...NO_TOUCHDOWN });

const isRecent = (touchdownAt: number | null, time: number): boolean =>
  touchdownAt !== null && time >= touchdownAt && time - touchdownAt < TOUCHDOWN_S.remembered;

/** What the reports say about one moment. */
type ReportedMoment = {
  /** ft/min */
  rate: number;
  source: string | null;
  /** Time of the first report on the ground after the last flight. */
  touchdownAt: number | null;
  recentlyOnGround: boolean;
};
/** Reused for every aircraft of a frame. */
const reusedMoment: ReportedMoment = { rate: 0, source: null, touchdownAt: null, recentlyOnGround: false };

function readReportedMoment({ history, vertical_rate, source }: AttitudeAircraft, time: number): ReportedMoment {
  const nextIndex = indexOfNextReport(history, time);
  const nextReport = nextIndex < history.length ? history[nextIndex] : undefined;
  const previousReport = nextIndex > 0 ? history[nextIndex - 1] : undefined;
  // Before the first report and after the last, both are the same one.
  const from = previousReport ?? nextReport;
  const to = nextReport ?? previousReport;
  reusedMoment.source = source ?? from?.source ?? null;
  reusedMoment.rate = from && to ? rateBetween(from, to, time) : (vertical_rate ?? 0);
  reusedMoment.touchdownAt = findTouchdown(history, time);
  reusedMoment.recentlyOnGround = wasRecentlyOnGround(history, time);
  return reusedMoment;
}

/** Returns the time of the last report until `time` that was the first one on the ground after a flight. */
function findTouchdown(history: readonly ObservationSample[], time: number): number | null {
  for (let index = history.length - 1; index > 0; index -= 1) {
    const report = history[index];
    const previousReport = history[index - 1];
    if (report.observed_at > time || !report.on_ground || previousReport.on_ground) continue;
    if (isConnected(previousReport, report)) return report.observed_at;
  }
  return null;
}

function wasRecentlyOnGround(history: readonly ObservationSample[], time: number): boolean {
  for (const { on_ground, observed_at } of history) {
    if (on_ground && observed_at <= time && time - observed_at < RECENTLY_ON_GROUND_S) return true;
  }
  return false;
}

function rateBetween(from: ObservationSample, to: ObservationSample, time: number): number {
  const gap = to.observed_at - from.observed_at;
  if (isNumber(from.vertical_rate) && isNumber(to.vertical_rate)) {
    const f = gap > 0 ? clamp((time - from.observed_at) / gap, 0, 1) : 0;
    return MathUtils.lerp(from.vertical_rate, to.vertical_rate, f);
  }
  return gap > 0 ? (to.position[1] - from.position[1]) / gap / MPS_PER_FPM : 0;
}
