import { MathUtils } from 'three';
import { createAircraftPose, type ScenePoint } from '../aircraft-pose';
import { turnTowards, wrapAngle } from '../motion-units';
import { attitudeProfileFor } from '../track/attitude-profiles';
import { type AcceptedEntry, filteredTrack } from '../track/filter';
import type { ObservationSample, ObservedAircraft } from '../track/observed-aircraft';
import { smoothedPose } from '../track/observed-track';
import { areContinuous } from '../track/reports';
import { isClearOfRunway, TOUCHDOWN_S } from './landing-rollout';
import { finalHeightAt, isAligned, MIN_AIRBORNE_HEIGHT_M, ROTATION_S } from './phase-model';
import {
  enterPhase,
  enterWait,
  moveAhead,
  type RunwayLifecycleState,
  type RunwayPhase,
  startFinalApproachHere,
  updateDistanceAlongRunway,
} from './phases';
import {
  type GroundHeight,
  heightOf,
  type ReportedTouchdown,
  reportedLiftOff,
  reportedTouchdown,
} from './reported-moments';
import { GLIDE_SLOPE, offsetFromCentreLine } from './runways';

// Aircraft are drawn 30 s late, so there is usually a report from before the drawn moment and one from after it. Then
// the simulation need not guess. It moves the aircraft towards its reported positions, as fast as a real aircraft
// could, and takes the phases from the reports.

/** Position and motion of the aircraft at the drawn moment according to its reports, in metres, m/s and radians. */
export type ReportedMotion = {
  from: ObservationSample;
  to: ObservationSample;
  x: number;
  z: number;
  height: number;
  speed: number;
  climb: number;
  /** Direction of movement. */
  yaw: number;
  /** Whether both reports lie on the runway, and the aircraft moves along it. */
  isInLine: boolean;
};

const MEASURED_S = 0.05; // between the two positions from which the velocity is measured
const MIN_MOVING_MPS = 0.5;
const IN_LINE = { maxOffsetM: 12, minKmh: 40 };
/**
 * How an aircraft returns to its reported position. For each metre of distance, its speed differs from the reported one
 * by `mpsPerMetre`. There are two limits: it must be able to return to the reported speed in time by accelerating with
 * `mps2`, and the difference is at most `baseMps` plus `speedShare` of the reported speed.
 */
const CATCH_UP = { mpsPerMetre: 0.6, mps2: 1.2, baseMps: 5, speedShare: 0.35 };
/**
 * An aircraft beside its track steers for a point on the track that is `minM` metres ahead, or as far as it moves in
 * `seconds`, if that is farther.
 */
const AIM_AHEAD = { minM: 25, seconds: 3 };
const MAX_ACCELERATION_MPS2 = 4.5;
const MIN_FLYING_SPEED_SHARE = 0.6; // of the reported speed
const MAX_TURN = { perS: 0.35, perM: 0.08, sidewaysMps2: 5 }; // radians per second and per metre
/** How an aircraft returns to its reported height: within `correctionS`, with limited vertical speeds. */
const HEIGHT = { correctionS: 3, maxCorrectionMps: 5, maxChangeMps2: 3, maxClimbMps: 22 };
/** Slopes of a descent. The steepest one is for landings whose touchdown is reported late. */
const DESCENT_SLOPE = { normal: Math.tan(MathUtils.degToRad(4)), steepest: 0.4 };
const MIN_DESCENT_M = 10; // horizontal distance
/**
 * The lowest path of an approach. Before the threshold, an aircraft is drawn above it, even if its reported height is
 * lower. The path ends at the height `maxHeightM`.
 */
const LOWEST_PATH = { slope: Math.tan(MathUtils.degToRad(2)), maxHeightM: 30 };
/** A take-off roll has begun if the aircraft moves at `minMps` and its next report has `minNextKmh`. */
const ROLL = { minMps: 2, minNextKmh: 70 };
const MIN_FAST_ENTRY_MPS = 15; // faster aircraft begin their take-off roll at once, even if they are not aligned yet
const TURN_OFF = { minOffsetM: 8, minYaw: MathUtils.degToRad(8), maxMps: 30 };
const STOPPED_MPS = 0.05;

export function createReportFollower(bearing: number, groundHeight: GroundHeight) {
  const poseHere = createAircraftPose();
  const otherPose = createAircraftPose();
  const motion = {} as ReportedMotion;
  /** The reports from which each simulation's touchdown or lift-off was last worked out. */
  const evaluatedReports = new WeakMap<RunwayLifecycleState, readonly AcceptedEntry[]>();

  /**
   * Returns the reported motion at a time. Returns null unless there is a report before that time and one after it, and
   * both belong to one continuous movement. The next call overwrites the returned record.
   */
  function reportedMotion(
    aircraft: ObservedAircraft,
    state: RunwayLifecycleState,
    time: number,
  ): ReportedMotion | null {
    const { accepted } = filteredTrack(aircraft, bearing);
    let index = 0;
    while (index < accepted.length && accepted[index].sample.observed_at < time) index += 1;
    if (index === 0 || index === accepted.length || accepted[index].reacquired) return null;
    const from = accepted[index - 1].sample;
    const to = accepted[index].sample;
    if (!areContinuous(from, to)) return null;

    if (evaluatedReports.get(state) !== accepted) {
      evaluatedReports.set(state, accepted);
      if (state.kind === 'arrival') state.reportedTouchdown = reportedTouchdown(state, accepted, groundHeight);
      else state.liftOffAt = reportedLiftOff(state, accepted, groundHeight);
    }
    // The velocity is measured between the position at `time` and the one `MEASURED_S` earlier. If that is before the
    // older report, the one `MEASURED_S` later is used instead.
    const measuredS = time - MEASURED_S > from.observed_at ? MEASURED_S : -MEASURED_S;
    const position = smoothedPose(aircraft, time, bearing, poseHere)!.position;
    const otherPosition = smoothedPose(aircraft, time - measuredS, bearing, otherPose)!.position;
    const vx = (position[0] - otherPosition[0]) / measuredS;
    const vz = (position[2] - otherPosition[2]) / measuredS;
    const { u, yaw } = state.runwayFrame;
    const speedAlongRunway = vx * u[0] + vz * u[1];
    const areBothOnCentreLine =
      Math.abs(offsetOf(from.position, state)) < IN_LINE.maxOffsetM &&
      Math.abs(offsetOf(to.position, state)) < IN_LINE.maxOffsetM;
    const isFastOrAligned = (to.speed_kmh ?? 0) > IN_LINE.minKmh || isAligned(state);
    motion.isInLine = areBothOnCentreLine && speedAlongRunway >= 0 && isFastOrAligned;
    // Subtracted from the position, so that the aircraft is exactly on the centre line.
    const offset = motion.isInLine ? offsetOf(position, state) : 0;
    motion.from = from;
    motion.to = to;
    motion.x = position[0] - offset * u[1];
    motion.z = position[2] + offset * u[0];
    motion.height = heightOf(position, groundHeight);
    motion.climb = (position[1] - otherPosition[1]) / measuredS;
    motion.speed = motion.isInLine ? speedAlongRunway : Math.hypot(vx, vz);
    const movementYaw = motion.speed > MIN_MOVING_MPS ? Math.atan2(-vz, vx) : state.yaw;
    motion.yaw = motion.isInLine ? yaw : movementYaw;
    return motion;
  }

  /** Moves the aircraft on by `dt` seconds, and updates its phase with what the reports show. */
  function followReports(state: RunwayLifecycleState, reported: ReportedMotion, dt: number, time: number): void {
    state.phaseTime += dt;
    moveTowardsReport(state, reported, dt);
    const { phase } = state;
    if (phase === 'final' || phase === 'flare') descend(state, reported, dt, time);
    else if (phase === 'climb' || phase === 'goCandidate' || phase === 'goAround')
      easeHeightTowardsReport(state, reported, dt, MIN_AIRBORNE_HEIGHT_M);
    else if (state.kind === 'arrival') updateRollout(state, time);
    else updateTakeoff(state, reported, time);
  }

  return { reportedMotion, followReports };
}

const offsetOf = ([x, , z]: ScenePoint, { runwayFrame }: RunwayLifecycleState): number =>
  offsetFromCentreLine(runwayFrame, x, z);

/** Moves the aircraft to its reported position after a pause in which nothing was drawn. */
export function jumpToReport(state: RunwayLifecycleState, { x, z, height, speed, climb, yaw }: ReportedMotion): void {
  Object.assign(state, { x, z, speed, yaw });
  updateDistanceAlongRunway(state);
  if (state.pose.ground) return;
  state.height = height;
  state.climbRate = climb;
  state.descentPlannedFor = undefined;
}

/** Moves the aircraft nose first towards its reported position. If it is ahead of that, it slows down and waits. */
function moveTowardsReport(state: RunwayLifecycleState, reported: ReportedMotion, dt: number): void {
  const maxSpeedChange = MAX_ACCELERATION_MPS2 * dt;
  const speedChange = speedTowardsReport(state, reported, dt) - state.speed;
  state.speed += MathUtils.clamp(speedChange, -maxSpeedChange, maxSpeedChange);

  const maxTurnPerS = Math.min(MAX_TURN.perS, MAX_TURN.perM * state.speed, MAX_TURN.sidewaysMps2 / state.speed);
  state.yaw = turnTowards(state.yaw, courseTowardsTrack(state, reported), maxTurnPerS * dt);
  moveAhead(state, state.speed * dt);
  if (state.phase === 'roll') state.rollDistance += state.speed * dt;
}

/**
 * Returns the speed in m/s that closes the gap to the reported position: higher than the reported speed if the aircraft
 * is behind that position, and lower if it is ahead.
 */
function speedTowardsReport(state: RunwayLifecycleState, { x, z, speed, yaw }: ReportedMotion, dt: number): number {
  const metresToReport = (x - state.x) * Math.cos(yaw) - (z - state.z) * Math.sin(yaw);
  const behindM = metresToReport - speed * dt; // after this frame, if the aircraft moves at the reported speed
  const gapM = Math.abs(behindM);
  const correctionMps = Math.min(
    CATCH_UP.mpsPerMetre * gapM,
    Math.sqrt(2 * CATCH_UP.mps2 * gapM),
    CATCH_UP.baseMps + CATCH_UP.speedShare * speed,
  );
  const minMps = state.pose.ground ? 0 : MIN_FLYING_SPEED_SHARE * speed;
  return Math.max(minMps, speed + Math.sign(behindM) * correctionMps);
}

/** Returns the yaw in which an aircraft beside its reported track returns to it. */
function courseTowardsTrack(state: RunwayLifecycleState, { x, z, yaw }: ReportedMotion): number {
  const asideM = -(x - state.x) * Math.sin(yaw) - (z - state.z) * Math.cos(yaw);
  return yaw + Math.atan2(asideM, Math.max(AIM_AHEAD.minM, AIM_AHEAD.seconds * state.speed));
}

/**
 * Lets the height approach the reported one, or `minWantedHeight` if that is higher. The climb rate changes gradually.
 */
function easeHeightTowardsReport(
  state: RunwayLifecycleState,
  reported: ReportedMotion,
  dt: number,
  minWantedHeight: number,
): void {
  const wantedClimb = climbRateTowardsReport(state.height, reported, minWantedHeight);
  const currentClimb = state.climbRate ?? wantedClimb;
  const maxChange = HEIGHT.maxChangeMps2 * dt;
  state.climbRate = currentClimb + MathUtils.clamp(wantedClimb - currentClimb, -maxChange, maxChange);
  state.height = Math.max(MIN_AIRBORNE_HEIGHT_M, state.height + state.climbRate * dt);
}

/** Returns the climb rate that leads to the reported height within some seconds, m/s. */
function climbRateTowardsReport(
  height: number,
  { height: reportedHeight, climb: reportedClimb }: ReportedMotion,
  minWantedHeight: number,
): number {
  const isReportedTooLow = reportedHeight <= minWantedHeight;
  const goalHeight = isReportedTooLow ? minWantedHeight : reportedHeight;
  const goalClimb = isReportedTooLow ? 0 : reportedClimb;
  const { correctionS, maxCorrectionMps, maxClimbMps } = HEIGHT;
  const correction = MathUtils.clamp((goalHeight - height) / correctionS, -maxCorrectionMps, maxCorrectionMps);
  return Math.min(goalClimb + correction, Math.max(goalClimb, maxClimbMps));
}

/**
 * Lets the aircraft follow its reported height until a report from the runway is known. From then on, it descends so
 * that it reaches the ground at its touchdown point.
 */
function descend(state: RunwayLifecycleState, reported: ReportedMotion, dt: number, time: number): void {
  const { reportedTouchdown, height: previousHeight } = state;
  if (reportedTouchdown) {
    const { descentPlannedFor } = state;
    const isAlreadyPlanned =
      descentPlannedFor?.along === reportedTouchdown.along && descentPlannedFor.maxAlong === reportedTouchdown.maxAlong;
    if (!isAlreadyPlanned) planDescentTo(state, reportedTouchdown);
    state.height = finalHeightAt(state);
    state.climbRate = (state.height - previousHeight) / dt;
  } else {
    easeHeightTowardsReport(state, reported, dt, minApproachHeight(state, reported));
  }

  const hasTouchedDown = reportedTouchdown && state.along >= state.touchAlong;
  if (hasTouchedDown) {
    state.touchdownAt = time;
    enterPhase(state, 'touchdown');
  } else if (state.height < attitudeProfileFor(state.model).flareHeight) {
    enterPhase(state, 'flare');
  }
}

/** Returns the lowest height at which the aircraft is drawn before its touchdown is reported, metres. */
function minApproachHeight(
  { usualTouchdown, along }: RunwayLifecycleState,
  { to: nextReport }: ReportedMotion,
): number {
  const metresToTouchdown = usualTouchdown - along;
  // If the aircraft is reported on the ground before it reaches the runway, that report is wrong, and so is its height.
  // The aircraft then stays on the glide path.
  const minHeight = nextReport.on_ground
    ? metresToTouchdown * GLIDE_SLOPE
    : Math.min(metresToTouchdown * LOWEST_PATH.slope, LOWEST_PATH.maxHeightM);
  return Math.max(MIN_AIRBORNE_HEIGHT_M, minHeight);
}

/**
 * Plans the descent to the reported touchdown, or to a point further along the runway if the descent would be unusually
 * steep. It ends at `touchdown.maxAlong` at the latest, unless even the steepest descent leads further.
 */
function planDescentTo(state: RunwayLifecycleState, touchdown: ReportedTouchdown): void {
  const { along, height } = state;
  const normalDescentEnd = along + height / DESCENT_SLOPE.normal;
  const steepestDescentEnd = along + MIN_DESCENT_M + height / DESCENT_SLOPE.steepest;
  const wantedTouchdown = Math.min(Math.max(touchdown.along, normalDescentEnd), touchdown.maxAlong);
  state.descentPlannedFor = touchdown;
  startFinalApproachHere(state);
  state.touchAlong = Math.max(steepestDescentEnd, wantedTouchdown);
}

/** Updates the phase of an aircraft that has landed. */
function updateRollout(state: RunwayLifecycleState, time: number): void {
  state.height = 0;
  state.runwayClear = isClearOfRunway(state, state.x, state.z, state.yaw);
  const hasTurned = Math.abs(wrapAngle(state.yaw - state.runwayFrame.yaw)) > TURN_OFF.minYaw;
  const hasLeftCentreLine = Math.abs(offsetFromCentreLine(state.runwayFrame, state.x, state.z)) > TURN_OFF.minOffsetM;
  const isTurningOff = state.speed < TURN_OFF.maxMps && (hasTurned || hasLeftCentreLine);
  if (state.runwayClear) enterPhase(state, 'taxi');
  else if (isTurningOff || state.phase === 'exit') enterPhase(state, 'exit');
  else enterPhase(state, time - (state.touchdownAt ?? -Infinity) < TOUCHDOWN_S ? 'touchdown' : 'rollout');
}

/** Updates the phase of a departing aircraft on the ground. */
function updateTakeoff(state: RunwayLifecycleState, reported: ReportedMotion, time: number): void {
  state.height = 0;
  state.runwayClear = isClearOfRunway(state, state.x, state.z, state.yaw);
  const nextPhase = nextTakeoffPhase(state, reported, time);
  if (nextPhase === state.phase) return;
  if (nextPhase === 'wait') {
    enterWait(state, time);
    return;
  }
  enterPhase(state, nextPhase);
  if (nextPhase === 'climb') {
    state.height = MIN_AIRBORNE_HEIGHT_M;
    state.climbRate = 0;
  }
}

/** Returns the phase that the reports show, which may be the present one. */
function nextTakeoffPhase(
  state: RunwayLifecycleState,
  { from, to, speed: reportedSpeed }: ReportedMotion,
  time: number,
): RunwayPhase {
  const { phase, phaseTime, speed, liftOffAt = Infinity } = state;
  const isGainingSpeed =
    (to.speed_kmh ?? 0) >= Math.max(ROLL.minNextKmh, from.speed_kmh ?? 0) && reportedSpeed > ROLL.minMps;
  const isAboutToLiftOff = time >= liftOffAt - ROTATION_S;
  switch (phase) {
    case 'entry':
      return isAligned(state) || (isGainingSpeed && speed > MIN_FAST_ENTRY_MPS) ? 'align' : phase;
    case 'roll':
      return isAboutToLiftOff ? 'rotation' : phase;
    case 'rotation':
      return phaseTime >= ROTATION_S && time >= liftOffAt ? 'climb' : phase;
    default: // the aircraft stands on the runway or brakes
      if (isGainingSpeed || isAboutToLiftOff) return 'roll';
      return phase === 'rto' && speed < STOPPED_MPS ? 'wait' : phase;
  }
}
