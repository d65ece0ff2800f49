import { MathUtils } from 'three';
import { type AircraftPose, copyAircraftPose, POSE_GROUND_Y } from '../aircraft-pose';
import { isNumber, KMH_PER_MPS, MPS_PER_FPM } from '../motion-units';
import { isGoAroundActive } from '../runway/go-around';
import type { RunwayPhase } from '../runway/phases';
import { type AttitudePhase, type AttitudeProfile, attitudeProfileFor, attitudeTypeOf } from './attitude-profiles';
import type { ObservationSample, ObservedAircraft } from './observed-aircraft';
import { indexOfNextReport, mayBeOneMovement } from './reports';

const { clamp, degToRad, radToDeg } = MathUtils;

const MIN_PITCH_DEG = -5;
/** Minimum speed for calculating the angle of climb. With less, any descent would look like a dive. */
const MIN_AIRSPEED_MPS = 35;
/** After a longer pause between two frames, the pitch changes at once instead of gradually. */
const MAX_PAUSE_S = 2;
const TOUCHDOWN_S = { remembered: 45, announced: 10 };
const RECENTLY_ON_GROUND_S = 90;
const CLIMBING_FPM = 100;
/** A slower aircraft has its nose wheel on the ground. */
const MIN_NOSE_LOWERING_KMH = 50;
/** From this height on, the tail can no longer touch the ground. */
const TAIL_CLEAR_M = 15;
/** Below this height, an aircraft becomes level before its wheels touch. */
const LEVELS_BELOW_M = 0.35;
/** Below this height, a climbing aircraft still lifts its nose. */
const ROTATION_M = 30;
const APPROACH = { maxM: 650, minKmh: 100 };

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
  /** Source of the reports at that time. The touchdown is forgotten when the reports come from another one. */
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

/** An attitude phase, and the angle of the profile that applies in it. Null stands for a level aircraft. */
type RunwayAttitude = readonly [phase: AttitudePhase, pitch: 'rotate' | 'approach' | 'flare' | 'climb' | null];
/** The attitude in each phase of a simulated landing or take-off. */
const RUNWAY_ATTITUDES: Partial<Record<RunwayPhase, RunwayAttitude>> = {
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

  const profile = attitudeProfileFor(model);
  const previousAttitude = aircraft.visualAttitude;
  const reported = readReportedMoment(aircraft, time);
  const landing = readLanding(pose, previousAttitude, reported, time);
  const { runwayPhase } = pose;
  const simulatedAttitude = pose.runwayControlled && runwayPhase ? RUNWAY_ATTITUDES[runwayPhase] : undefined;
  const moment = readFlightMoment(aircraft, pose, profile, reported, landing);
  const phase = simulatedAttitude ? simulatedAttitude[0] : phaseOf(moment, profile);
  const wantedPitch = simulatedAttitude
    ? pitchOfRunwayPhase(simulatedAttitude, profile)
    : pitchOf(phase, moment, profile);
  const safePitch = limitPitch(wantedPitch, pose, profile, moment.height);
  const pitch = previousAttitude ? easePitch(safePitch, previousAttitude, pose, profile, time, dt) : safePitch;

  const { touchdownAt, isSimulated } = landing;
  const isRecentTouchdown = isRecent(touchdownAt, time);
  result.touchdownVerified = !isSimulated && reported.touchdownAt !== null && isRecentTouchdown;
  result.touchdownEstimated = isSimulated && isRecentTouchdown;
  const isTouchdownKnown = result.touchdownVerified || result.touchdownEstimated;
  const mayAnnounce =
    isTouchdownKnown && landing.elapsedS < TOUCHDOWN_S.announced && pose.ground && !pose.inferredGround;
  let lastAnnouncement = previousAttitude?.emittedTouch ?? null;
  result.touchdown = false;
  if (mayAnnounce && !moment.isGoingAround) {
    const announcement = `${isSimulated ? 'model' : 'observed'}:${touchdownAt}`;
    result.touchdown = announcement !== lastAnnouncement;
    lastAnnouncement = announcement;
  }

  const state = (aircraft.visualAttitude ??= createInitialAttitude());
  state.pitch = degToRad(pitch);
  state.time = time;
  state.phase = phase;
  state.touchdownAt = touchdownAt;
  state.emittedTouch = lastAnnouncement;
  state.transitionTouchdownAt = landing.simulatedAt;
  state.transitionSource = reported.source;

  result.pitch = state.pitch;
  result.attitudeTime = time;
  result.attitudeType = attitudeTypeOf(model);
  result.attitudePhase = phase;
  result.touchdownAt = touchdownAt;
  return result;
}

/** The last touchdown. Times are on the render clock. */
type Landing = {
  /** Whether the landing is simulated, or a simulated one has just ended. */
  isSimulated: boolean;
  simulatedAt: number | null;
  /** The simulated touchdown if there is one, otherwise the reported one. */
  touchdownAt: number | null;
  /** Seconds since the touchdown. NaN without one. */
  elapsedS: number;
};
/** Reused for every aircraft of a frame. */
const reusedLanding: Landing = { isSimulated: false, simulatedAt: null, touchdownAt: null, elapsedS: Number.NaN };

function readLanding(
  pose: AircraftPose,
  previousAttitude: VisualAttitude | undefined,
  reported: ReportedMoment,
  time: number,
): Landing {
  const landing = reusedLanding;
  const simulatedAt = simulatedTouchdownOf(pose, previousAttitude, reported.source, time);
  const lastTouchdownAt = simulatedAt ?? reported.touchdownAt ?? previousAttitude?.touchdownAt ?? null;
  // A simulated landing in progress has its own touchdown. Until then, earlier ones do not count.
  const touchdownAt = pose.modelLanding ? (pose.modelTouchdownAt ?? null) : lastTouchdownAt;
  landing.isSimulated = pose.modelLanding === true || isArrivalSimulated(pose) || simulatedAt !== null;
  landing.simulatedAt = simulatedAt;
  landing.touchdownAt = touchdownAt;
  landing.elapsedS = touchdownAt === null ? Number.NaN : time - touchdownAt;
  return landing;
}

const isArrivalSimulated = ({ runwayTransition, transitionKind }: AircraftPose): boolean =>
  runwayTransition === true && transitionKind === 'arrival';

/**
 * Returns when the wheels touched the ground in a simulated landing that is running or has just ended, or null without
 * one.
 */
function simulatedTouchdownOf(
  pose: AircraftPose,
  previousAttitude: VisualAttitude | undefined,
  source: string | null,
  time: number,
): number | null {
  const isRemembered =
    previousAttitude?.transitionSource === source && isRecent(previousAttitude.transitionTouchdownAt, time);
  if (isRemembered) return previousAttitude.transitionTouchdownAt;
  return isArrivalSimulated(pose) && pose.ground ? (pose.modelTouchdownAt ?? time) : null;
}

/** What decides the attitude of an aircraft at one moment. Height in metres, speed in km/h, rate in ft/min. */
type FlightMoment = {
  height: number;
  speed: number;
  verticalFpm: number;
  /** Seconds. NaN without a touchdown. */
  sinceTouchdown: number;
  isOnGround: boolean;
  /** Whether the nose wheel is still in the air after the touchdown. */
  isNoseLowering: boolean;
  isGoingAround: boolean;
  wasRecentlyOnGround: boolean;
};
/** Reused for every aircraft of a frame. */
const reusedFlightMoment: FlightMoment = {
  height: 0,
  speed: 0,
  verticalFpm: 0,
  sinceTouchdown: Number.NaN,
  isOnGround: false,
  isNoseLowering: false,
  isGoingAround: false,
  wasRecentlyOnGround: false,
};

function readFlightMoment(
  aircraft: AttitudeAircraft,
  pose: AircraftPose,
  { noseLower }: AttitudeProfile,
  reported: ReportedMoment,
  { isSimulated: isLandingSimulated, elapsedS: sinceTouchdown }: Landing,
): FlightMoment {
  const moment = reusedFlightMoment;
  const simulatedRate = pose.modelTakeoff || pose.modelLanding ? pose.visualVerticalRate : undefined;
  const mayNoseBeUp = isLandingSimulated || sinceTouchdown <= noseLower;
  const isTaxiing = pose.inferredGround || (pose.inferredArrival && !mayNoseBeUp);
  const hasJustTouchedDown = sinceTouchdown >= 0 && sinceTouchdown < noseLower;
  moment.height = Math.max(0, pose.position[1] - POSE_GROUND_Y);
  moment.speed = pose.speed ?? aircraft.speed_kmh ?? 0;
  moment.verticalFpm = isNumber(simulatedRate) ? simulatedRate : reported.verticalFpm;
  moment.sinceTouchdown = sinceTouchdown;
  moment.isOnGround = isTaxiing || pose.ground;
  moment.isNoseLowering = !isTaxiing && hasJustTouchedDown && moment.speed >= MIN_NOSE_LOWERING_KMH;
  moment.isGoingAround = isGoAroundActive(aircraft);
  moment.wasRecentlyOnGround = reported.recentlyOnGround;
  return moment;
}

function phaseOf(moment: FlightMoment, { flareHeight }: AttitudeProfile): AttitudePhase {
  const { height, speed, verticalFpm, isGoingAround } = moment;
  if (moment.isOnGround) return moment.isNoseLowering ? 'nose-lowering' : 'ground';
  if (verticalFpm > CLIMBING_FPM && isGoingAround) return 'go-around';
  if (verticalFpm > CLIMBING_FPM && moment.wasRecentlyOnGround)
    return height < ROTATION_M ? 'rotation' : 'initial-climb';
  const isApproaching =
    verticalFpm < -CLIMBING_FPM && height < APPROACH.maxM && speed > APPROACH.minKmh && !isGoingAround;
  if (isApproaching) return height < flareHeight ? 'flare' : 'approach';
  return 'airborne';
}

/** Returns the typical pitch in a phase, degrees. */
function pitchOf(phase: AttitudePhase, moment: FlightMoment, profile: AttitudeProfile): number {
  const { height, speed, verticalFpm, sinceTouchdown } = moment;
  switch (phase) {
    case 'ground':
      return 0;
    case 'nose-lowering':
      return profile.flare * (1 - smooth(sinceTouchdown / profile.noseLower));
    case 'rotation':
    case 'initial-climb':
    case 'go-around':
      return profile.rotate + (profile.climb - profile.rotate) * smooth(height / 60);
    case 'approach':
    case 'flare': {
      const approachPitch = profile.approach + clamp(pathAngle(verticalFpm, speed) + 3, -1.5, 1.5);
      return approachPitch + (profile.flare - approachPitch) * (1 - smooth(height / profile.flareHeight));
    }
    default:
      return airbornePitch(profile, verticalFpm, speed);
  }
}

const pitchOfRunwayPhase = ([, angle]: RunwayAttitude, profile: AttitudeProfile): number =>
  angle ? profile[angle] : 0;

/** Limits the pitch, so that the tail does not touch the ground, and levels the aircraft before its wheels touch. */
function limitPitch(pitch: number, pose: AircraftPose, profile: AttitudeProfile, height: number): number {
  const maxPitch = profile.nearGround + (profile.climb - profile.nearGround) * smooth(height / TAIL_CLEAR_M);
  const limitedPitch = clamp(pitch, MIN_PITCH_DEG, maxPitch);
  // On the ground, the nose is lowered gradually. A simulated flare ends with a raised nose, too.
  const isFlareSimulated = pose.runwayControlled && pose.runwayPhase === 'flare';
  if (pose.ground || isFlareSimulated) return limitedPitch;
  return limitedPitch * smooth(height / LEVELS_BELOW_M);
}

/** Returns the pitch of this frame. It changes gradually, and on the ground the nose rises only for a take-off. */
function easePitch(
  wantedPitch: number,
  { pitch: previousPitch, time: previousTime }: VisualAttitude,
  { ground, runwayPhase }: AircraftPose,
  { rate: maxDegPerS }: AttitudeProfile,
  time: number,
  dt: number,
): number {
  if (time < previousTime || time - previousTime >= MAX_PAUSE_S) return wantedPitch;
  const drawnPitch = radToDeg(previousPitch);
  const mayRaiseNose = !ground || runwayPhase === 'rotation';
  const allowedPitch = mayRaiseNose ? wantedPitch : Math.min(wantedPitch, Math.max(0, drawnPitch));
  const maxChange = maxDegPerS * clamp(dt, 0, 0.1);
  return drawnPitch + clamp(allowedPitch - drawnPitch, -maxChange, maxChange);
}

const NO_TOUCHDOWN = { touchdownAt: null, emittedTouch: null, transitionTouchdownAt: null, transitionSource: null };
const createInitialAttitude = (): VisualAttitude => ({ pitch: 0, time: 0, phase: 'airborne', ...NO_TOUCHDOWN });

const isRecent = (touchdownAt: number | null, time: number): boolean =>
  touchdownAt !== null && time >= touchdownAt && time - touchdownAt < TOUCHDOWN_S.remembered;

/** What the reports say about one moment. */
type ReportedMoment = {
  /** ft/min */
  verticalFpm: number;
  source: string | null;
  /** Time of the first report on the ground after the last flight. */
  touchdownAt: number | null;
  recentlyOnGround: boolean;
};
/** Reused for every aircraft of a frame. */
const reusedMoment: ReportedMoment = { verticalFpm: 0, source: null, touchdownAt: null, recentlyOnGround: false };

function readReportedMoment({ history, vertical_rate, source }: AttitudeAircraft, time: number): ReportedMoment {
  const nextIndex = indexOfNextReport(history, time);
  const nextReport = nextIndex < history.length ? history[nextIndex] : undefined;
  const previousReport = nextIndex > 0 ? history[nextIndex - 1] : undefined;
  // Before the first report and after the last, both are the same one.
  const from = previousReport ?? nextReport;
  const to = nextReport ?? previousReport;
  reusedMoment.source = source ?? from?.source ?? null;
  reusedMoment.verticalFpm = from && to ? rateBetween(from, to, time) : (vertical_rate ?? 0);
  reusedMoment.touchdownAt = findTouchdown(history, time);
  reusedMoment.recentlyOnGround = wasRecentlyOnGround(history, time);
  return reusedMoment;
}

/** Returns when the aircraft last landed before `time`: the time of its first report on the ground. */
function findTouchdown(history: readonly ObservationSample[], time: number): number | null {
  for (let index = history.length - 1; index > 0; index -= 1) {
    const report = history[index];
    const previousReport = history[index - 1];
    if (report.observed_at > time || !report.on_ground || previousReport.on_ground) continue;
    if (mayBeOneMovement(previousReport, report)) return report.observed_at;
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
