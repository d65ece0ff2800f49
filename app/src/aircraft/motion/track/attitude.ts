import { MathUtils } from 'three';
import { type AircraftPose, copyAircraftPose, POSE_GROUND_Y } from '../aircraft-pose';
import { isNumber, KMH_PER_MPS, MPS_PER_FPM } from '../motion-units';
import { isGoAroundActive } from '../runway/go-around';
import type { RunwayPhase } from '../runway/phases';
import { type AttitudePhase, type AttitudeProfile, attitudeProfileFor, attitudeTypeOf } from './attitude-profiles';
import type { ObservationSample, ObservedAircraft } from './observed-aircraft';
import { areContinuous, indexOfNextReport } from './reports';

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
/** Below this height, the nose is lowered, so that the aircraft is already level at its touchdown. */
const LEVELING_HEIGHT_M = 0.35;
/** Below this height, a climbing aircraft still lifts its nose. */
const ROTATION_M = 30;
const APPROACH = { maxM: 650, minKmh: 100 };
/** Angle of descent at which an aircraft has the approach pitch of its profile. */
const APPROACH_PATH_DEG = 3;
const DESCENDING_MPS = -0.5;
const MAX_APPROACH_CORRECTION_DEG = 1.5;
/** From this height on, a climbing aircraft has the full pitch of its climb. */
const FULL_CLIMB_PITCH_M = 60;

/** The attitude in the last frame, from which the next one continues. */
export type VisualAttitude = {
  /** Radians. */
  pitch: number;
  time: number;
  phase: AttitudePhase;
  touchdownAt: number | null;
  /** Identifies the last touchdown that was announced, so that each is announced once. */
  emittedTouch: string | null;
  /** When the aircraft was first drawn on the ground in a simulated landing. */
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

/** Returns degrees. */
function airbornePitch(
  profile: AttitudeProfile,
  verticalFpm: number | null | undefined,
  speedKmh: number | null | undefined,
): number {
  const isDescending = isNumber(verticalFpm) && verticalFpm * MPS_PER_FPM < DESCENDING_MPS;
  // In a descent, `approach` is the pitch for a path of -3°, so only the difference from that path is added.
  const pitch = pathAngle(verticalFpm, speedKmh) + profile.approach + (isDescending ? APPROACH_PATH_DEG : 0);
  return clamp(pitch, MIN_PITCH_DEG, profile.climb);
}

/** Returns the angle of climb in degrees, negative in a descent. */
function pathAngle(verticalFpm: number | null | undefined, speedKmh: number | null | undefined): number {
  const forwardMps = Math.max(MIN_AIRSPEED_MPS, (speedKmh ?? 0) / KMH_PER_MPS);
  return radToDeg(Math.atan2(isNumber(verticalFpm) ? verticalFpm * MPS_PER_FPM : 0, forwardMps));
}

const smooth = (x: number): number => MathUtils.smoothstep(x, 0, 1);

/** An attitude phase, and the name of the pitch in `AttitudeProfile` that belongs to it. */
type RunwayAttitude = readonly [phase: AttitudePhase, pitchName: 'rotate' | 'approach' | 'flare' | 'climb' | 'level'];
/** The attitude in each phase of a simulated landing or take-off. */
const RUNWAY_ATTITUDES: Partial<Record<RunwayPhase, RunwayAttitude>> = {
  rotation: ['rotation', 'rotate'],
  final: ['approach', 'approach'],
  flare: ['flare', 'flare'],
  goCandidate: ['go-around', 'approach'],
  goAround: ['go-around', 'climb'],
  entry: ['ground', 'level'],
  align: ['ground', 'level'],
  roll: ['ground', 'level'],
  rtoCandidate: ['ground', 'level'],
  rto: ['ground', 'level'],
  safetyStop: ['ground', 'level'],
  wait: ['ground', 'level'],
  taxi: ['ground', 'level'],
  exit: ['ground', 'level'],
  rollout: ['ground', 'level'],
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
  const reported = readReportsAt(aircraft, time);
  const landing = readLanding(pose, previousAttitude, reported, time);
  const { runwayPhase } = pose;
  const simulatedAttitude = pose.runwayControlled && runwayPhase ? RUNWAY_ATTITUDES[runwayPhase] : undefined;
  const flight = readFlightState(aircraft, pose, profile, reported, landing);
  const phase = simulatedAttitude ? simulatedAttitude[0] : phaseOf(flight, profile);
  const wantedPitch = simulatedAttitude
    ? pitchOfRunwayPhase(simulatedAttitude, profile)
    : pitchOf(phase, flight, profile);
  const limitedPitch = limitPitchToAvoidTailStrike(wantedPitch, profile, flight.height);
  const safePitch = levelOutNearGround(limitedPitch, pose, flight.height);
  const pitch = previousAttitude ? easePitch(safePitch, previousAttitude, pose, profile, time, dt) : safePitch;

  const { touchdownAt, isSimulated } = landing;
  const isRecentTouchdown = isTouchdownRecent(touchdownAt, time);
  result.touchdownVerified = !isSimulated && reported.touchdownAt !== null && isRecentTouchdown;
  result.touchdownEstimated = isSimulated && isRecentTouchdown;
  const isTouchdownKnown = result.touchdownVerified || result.touchdownEstimated;
  const mayAnnounce =
    isTouchdownKnown && landing.elapsedS < TOUCHDOWN_S.announced && pose.ground && !pose.inferredGround;
  let lastAnnouncement = previousAttitude?.emittedTouch ?? null;
  result.touchdown = false;
  if (mayAnnounce && !flight.isGoingAround) {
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
  state.transitionTouchdownAt = landing.simulatedTouchdownAt;
  state.transitionSource = reported.source;

  result.pitch = state.pitch;
  result.attitudeTime = time;
  result.attitudeType = attitudeTypeOf(model);
  result.attitudePhase = phase;
  result.touchdownAt = touchdownAt;
  return result;
}

/** The last touchdown, in render time. */
type Landing = {
  /** Whether the landing is simulated, or a simulated one has just ended. */
  isSimulated: boolean;
  simulatedTouchdownAt: number | null;
  /** The simulated touchdown if there is one, otherwise the reported one. */
  touchdownAt: number | null;
  /** Seconds since the touchdown. NaN without one. */
  elapsedS: number;
};
/** Reused for every aircraft of a frame. */
const reusedLanding: Landing = {
  isSimulated: false,
  simulatedTouchdownAt: null,
  touchdownAt: null,
  elapsedS: Number.NaN,
};

function readLanding(
  pose: AircraftPose,
  previousAttitude: VisualAttitude | undefined,
  reported: ReportedState,
  time: number,
): Landing {
  const landing = reusedLanding;
  const simulatedTouchdownAt = simulatedTouchdownTime(pose, previousAttitude, reported.source, time);
  const lastTouchdownAt = simulatedTouchdownAt ?? reported.touchdownAt ?? previousAttitude?.touchdownAt ?? null;
  const isLandingInProgress = pose.modelLanding === true; // in the simulation
  // During a simulated landing, only its own touchdown counts. Before that, `touchdownAt` is null, even if the aircraft
  // has landed earlier.
  const touchdownAt = isLandingInProgress ? (pose.modelTouchdownAt ?? null) : lastTouchdownAt;
  landing.isSimulated = isLandingInProgress || isArrivalSimulated(pose) || simulatedTouchdownAt !== null;
  landing.simulatedTouchdownAt = simulatedTouchdownAt;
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
function simulatedTouchdownTime(
  pose: AircraftPose,
  previousAttitude: VisualAttitude | undefined,
  source: string | null,
  time: number,
): number | null {
  const isSameSource = previousAttitude?.transitionSource === source;
  const rememberedTouchdownAt = isSameSource ? previousAttitude.transitionTouchdownAt : null;
  if (isTouchdownRecent(rememberedTouchdownAt, time)) return rememberedTouchdownAt;
  return isArrivalSimulated(pose) && pose.ground ? (pose.modelTouchdownAt ?? time) : null;
}

/** What decides the attitude of an aircraft at one moment. Height in metres, speed in km/h. */
type FlightState = {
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
const reusedFlightState: FlightState = {
  height: 0,
  speed: 0,
  verticalFpm: 0,
  sinceTouchdown: Number.NaN,
  isOnGround: false,
  isNoseLowering: false,
  isGoingAround: false,
  wasRecentlyOnGround: false,
};

function readFlightState(
  aircraft: AttitudeAircraft,
  pose: AircraftPose,
  { noseLower: noseLoweringS }: AttitudeProfile,
  reported: ReportedState,
  { isSimulated: isLandingSimulated, elapsedS: sinceTouchdown }: Landing,
): FlightState {
  const flight = reusedFlightState;
  const simulatedRate = pose.modelTakeoff || pose.modelLanding ? pose.visualVerticalRate : undefined;
  const { inferredGround: isGroundSimulated, inferredArrival: isArrivalSimulated } = pose;
  const isStillLanding = isLandingSimulated || sinceTouchdown <= noseLoweringS;
  const isTaxiing = isGroundSimulated || (isArrivalSimulated && !isStillLanding);
  const hasJustTouchedDown = sinceTouchdown >= 0 && sinceTouchdown < noseLoweringS;
  flight.height = Math.max(0, pose.position[1] - POSE_GROUND_Y);
  flight.speed = pose.speed ?? aircraft.speed_kmh ?? 0;
  flight.verticalFpm = isNumber(simulatedRate) ? simulatedRate : reported.verticalFpm;
  flight.sinceTouchdown = sinceTouchdown;
  flight.isOnGround = isTaxiing || pose.ground;
  flight.isNoseLowering = !isTaxiing && hasJustTouchedDown && flight.speed >= MIN_NOSE_LOWERING_KMH;
  flight.isGoingAround = isGoAroundActive(aircraft);
  flight.wasRecentlyOnGround = reported.recentlyOnGround;
  return flight;
}

function phaseOf(flight: FlightState, { flareHeight }: AttitudeProfile): AttitudePhase {
  const { height, speed, verticalFpm, isGoingAround } = flight;
  if (flight.isOnGround) return flight.isNoseLowering ? 'nose-lowering' : 'ground';
  if (verticalFpm > CLIMBING_FPM && isGoingAround) return 'go-around';
  if (verticalFpm > CLIMBING_FPM && flight.wasRecentlyOnGround)
    return height < ROTATION_M ? 'rotation' : 'initial-climb';
  const isApproaching =
    verticalFpm < -CLIMBING_FPM && height < APPROACH.maxM && speed > APPROACH.minKmh && !isGoingAround;
  if (isApproaching) return height < flareHeight ? 'flare' : 'approach';
  return 'airborne';
}

/** Returns the typical pitch in a phase, degrees. */
function pitchOf(phase: AttitudePhase, flight: FlightState, profile: AttitudeProfile): number {
  const { height, speed, verticalFpm, sinceTouchdown } = flight;
  switch (phase) {
    case 'ground':
      return 0;
    case 'nose-lowering':
      return profile.flare * (1 - smooth(sinceTouchdown / profile.noseLower));
    case 'rotation':
    case 'initial-climb':
    case 'go-around':
      return profile.rotate + (profile.climb - profile.rotate) * smooth(height / FULL_CLIMB_PITCH_M);
    case 'approach':
    case 'flare': {
      const pathError = pathAngle(verticalFpm, speed) + APPROACH_PATH_DEG;
      const correction = clamp(pathError, -MAX_APPROACH_CORRECTION_DEG, MAX_APPROACH_CORRECTION_DEG);
      const approachPitch = profile.approach + correction;
      return approachPitch + (profile.flare - approachPitch) * (1 - smooth(height / profile.flareHeight));
    }
    default:
      return airbornePitch(profile, verticalFpm, speed);
  }
}

const pitchOfRunwayPhase = ([, pitchName]: RunwayAttitude, profile: AttitudeProfile): number =>
  pitchName === 'level' ? 0 : profile[pitchName];

function limitPitchToAvoidTailStrike(
  pitch: number,
  { climb: maxPitchInAir, nearGround: maxPitchOnGround }: AttitudeProfile,
  height: number,
): number {
  const maxPitch = maxPitchOnGround + (maxPitchInAir - maxPitchOnGround) * smooth(height / TAIL_CLEAR_M);
  return clamp(pitch, MIN_PITCH_DEG, maxPitch);
}

/**
 * Lowers the nose just before the touchdown, except in a simulated flare, which ends with a raised nose. On the ground,
 * `easePitch` lowers it gradually.
 */
function levelOutNearGround(pitch: number, pose: AircraftPose, height: number): number {
  const isFlareSimulated = pose.runwayControlled && pose.runwayPhase === 'flare';
  return pose.ground || isFlareSimulated ? pitch : pitch * smooth(height / LEVELING_HEIGHT_M);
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

const isTouchdownRecent = (touchdownAt: number | null, time: number): boolean =>
  touchdownAt !== null && time >= touchdownAt && time - touchdownAt < TOUCHDOWN_S.remembered;

/** What the reports say about one moment. */
type ReportedState = {
  /** ft/min */
  verticalFpm: number;
  source: string | null;
  /** Time of the first report on the ground after the last flight. */
  touchdownAt: number | null;
  recentlyOnGround: boolean;
};
/** Reused for every aircraft of a frame. */
const reusedReportedState: ReportedState = { verticalFpm: 0, source: null, touchdownAt: null, recentlyOnGround: false };

function readReportsAt({ history, vertical_rate, source }: AttitudeAircraft, time: number): ReportedState {
  const nextIndex = indexOfNextReport(history, time);
  const nextReport = nextIndex < history.length ? history[nextIndex] : undefined;
  const previousReport = nextIndex > 0 ? history[nextIndex - 1] : undefined;
  // Before the first report and after the last, both are the same one.
  const from = previousReport ?? nextReport;
  const to = nextReport ?? previousReport;
  reusedReportedState.source = source ?? from?.source ?? null;
  reusedReportedState.verticalFpm = from && to ? verticalFpmAt(time, from, to) : (vertical_rate ?? 0);
  reusedReportedState.touchdownAt = findTouchdown(history, time);
  reusedReportedState.recentlyOnGround = wasRecentlyOnGround(history, time);
  return reusedReportedState;
}

/** Returns when the aircraft last landed before `time`: the time of its first report on the ground. */
function findTouchdown(history: readonly ObservationSample[], time: number): number | null {
  for (let index = history.length - 1; index > 0; index -= 1) {
    const report = history[index];
    const previousReport = history[index - 1];
    if (report.observed_at > time || !report.on_ground || previousReport.on_ground) continue;
    if (areContinuous(previousReport, report)) return report.observed_at;
  }
  return null;
}

function wasRecentlyOnGround(history: readonly ObservationSample[], time: number): boolean {
  for (const { on_ground, observed_at } of history) {
    if (on_ground && observed_at <= time && time - observed_at < RECENTLY_ON_GROUND_S) return true;
  }
  return false;
}

/** Returns the vertical rate at a moment between two reports. */
function verticalFpmAt(time: number, from: ObservationSample, to: ObservationSample): number {
  const gap = to.observed_at - from.observed_at;
  if (isNumber(from.vertical_rate) && isNumber(to.vertical_rate)) {
    const share = gap > 0 ? clamp((time - from.observed_at) / gap, 0, 1) : 0;
    return MathUtils.lerp(from.vertical_rate, to.vertical_rate, share);
  }
  return gap > 0 ? (to.position[1] - from.position[1]) / gap / MPS_PER_FPM : 0;
}
