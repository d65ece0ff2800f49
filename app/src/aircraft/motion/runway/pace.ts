import { MathUtils } from 'three';
import { createAircraftPose } from '../aircraft-pose';
import { turnTowards, wrapAngle } from '../motion-units';
import { attitudeProfileFor } from '../track/attitude-profiles';
import { type AcceptedEntry, filteredTrack } from '../track/filter';
import type { ObservationSample, ObservedAircraft } from '../track/observed-aircraft';
import { smoothedPose } from '../track/observed-track';
import { isConnected } from '../track/reports';
import { isClearOfRunway, TOUCHDOWN_S } from './landing-rollout';
import { finalHeightAt, isAligned, LIFTED_M, ROTATION_S } from './phase-model';
import {
  enterPhase,
  enterWait,
  locateAlong,
  moveAhead,
  offsetFromCentreLine,
  type RunwayLifecycleState,
  startFinalHere,
} from './phases';
import {
  distanceAside,
  type GroundHeight,
  heightOf,
  type ReportedTouchdown,
  reportedLiftOff,
  reportedTouchdown,
} from './reported-moments';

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

const MEASURED_S = 0.05;
const MOVES_MPS = 0.5;
const IN_LINE = { asideM: 12, minKmh: 40 };
/**
 * How an aircraft approaches its reported position. While it is behind or ahead, `perS`, `ms2`, `minMps` and `ofSpeed`
 * limit how much faster or slower it moves. While it is beside its track, it steers for a point on the track that is
 * `aheadM` metres away, or `aheadS` seconds at its speed if that is farther.
 */
const CATCH_UP = { perS: 0.6, ms2: 1.2, minMps: 5, ofSpeed: 0.35, aheadM: 25, aheadS: 3 };
const LIMITS = { ms2: 4.5, slowestInAir: 0.6, turnPerS: 0.35, turnPerM: 0.08, sideMps2: 5 };
// `steepestMps` limits the climb of an aircraft that is drawn too low and catches up
const HEIGHT = { settlesS: 3, correctsMps: 5, changesMps2: 3, steepestMps: 22 };
const STEEPEST = Math.tan(MathUtils.degToRad(4));
/** For landings whose touchdown is reported so late that a steeper descent is needed. */
const LAST_MOMENT = { minM: 10, slope: 0.4 };
/**
 * Before the threshold, an aircraft is drawn above a line with this slope, even if its reported height is lower. The
 * line ends at the height `maxM`.
 */
const FLOOR = { slope: Math.tan(MathUtils.degToRad(2)), maxM: 30 };
const GLIDE = Math.tan(MathUtils.degToRad(3));
const ROLL = { fromMps: 2, towardsKmh: 70, lineUpMps: 15 };
const TURNS_OFF = { asideM: 8, yaw: MathUtils.degToRad(8), belowMps: 30 };
const STOPPED_MPS = 0.05;

export function createRunwayPace(bearing: number, groundHeight: GroundHeight) {
  const [here, earlier] = [createAircraftPose(), createAircraftPose()];
  const motion = {} as ReportedMotion;
  const readFrom = new WeakMap<RunwayLifecycleState, readonly AcceptedEntry[]>();

  /**
   * Returns the reported motion at a time, or null without connected reports before and after it. Always returns the
   * same record with new values.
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
    if (!isConnected(from, to)) return null;

    if (readFrom.get(state) !== accepted) {
      readFrom.set(state, accepted);
      if (state.kind === 'arrival') state.reportedTouchdown = reportedTouchdown(state, accepted, groundHeight);
      else state.liftOffAt = reportedLiftOff(state, accepted, groundHeight);
    }
    // Both positions from which the speed is calculated must lie between these two reports.
    const since = time - MEASURED_S > from.observed_at ? MEASURED_S : -MEASURED_S;
    const now = smoothedPose(aircraft, time, bearing, here)!.position;
    const earlierPosition = smoothedPose(aircraft, time - since, bearing, earlier)!.position;
    const vx = (now[0] - earlierPosition[0]) / since;
    const vz = (now[2] - earlierPosition[2]) / since;
    const { u, yaw } = state.runwayFrame;
    const forward = vx * u[0] + vz * u[1];
    const isNear =
      Math.max(Math.abs(distanceAside(state, from.position)), Math.abs(distanceAside(state, to.position))) <
      IN_LINE.asideM;
    motion.isInLine = isNear && forward >= 0 && ((to.speed_kmh ?? 0) > IN_LINE.minKmh || isAligned(state));
    const aside = motion.isInLine ? distanceAside(state, now) : 0;
    motion.from = from;
    motion.to = to;
    motion.x = now[0] - aside * u[1];
    motion.z = now[2] + aside * u[0];
    motion.height = heightOf(now, groundHeight);
    motion.climb = (now[1] - earlierPosition[1]) / since;
    motion.speed = motion.isInLine ? forward : Math.hypot(vx, vz);
    motion.yaw = motion.isInLine ? yaw : motion.speed > MOVES_MPS ? Math.atan2(-vz, vx) : state.yaw;
    return motion;
  }

  function advanceFollowingReports(
    state: RunwayLifecycleState,
    reported: ReportedMotion,
    dt: number,
    time: number,
  ): void {
    state.phaseTime += dt;
    moveTowardsReport(state, reported, dt);
    const { phase } = state;
    if (phase === 'final' || phase === 'flare') descend(state, reported, dt, time);
    else if (phase === 'climb' || phase === 'goCandidate' || phase === 'goAround')
      easeHeightTowardsReport(state, reported, dt, LIFTED_M);
    else if (state.kind === 'arrival') updateRollout(state, time);
    else updateTakeoff(state, reported, time);
  }

  return { reportedMotion, stepPaced: advanceFollowingReports };
}

/** Moves the aircraft to its reported position after a pause in which nothing was drawn. */
export function jumpToReport(state: RunwayLifecycleState, { x, z, height, speed, climb, yaw }: ReportedMotion): void {
  Object.assign(state, { x, z, speed, yaw });
  locateAlong(state);
  if (state.pose.ground) return;
  state.height = height;
  state.climbRate = climb;
  state.descentTouchdown = undefined;
}

/** Moves the aircraft nose first towards its reported position. If it is ahead of that, it slows down and waits. */
function moveTowardsReport(state: RunwayLifecycleState, { x, z, speed, yaw }: ReportedMotion, dt: number): void {
  const cos = Math.cos(yaw);
  const sin = Math.sin(yaw);
  const behind = (x - state.x) * cos - (z - state.z) * sin - speed * dt;
  const aside = -(x - state.x) * sin - (z - state.z) * cos;
  const offsetM = Math.abs(behind);
  const extraMps = Math.min(
    CATCH_UP.perS * offsetM,
    Math.sqrt(2 * CATCH_UP.ms2 * offsetM),
    CATCH_UP.minMps + CATCH_UP.ofSpeed * speed,
  );
  const wantedMps = Math.max(state.pose.ground ? 0 : LIMITS.slowestInAir * speed, speed + Math.sign(behind) * extraMps);
  state.speed += MathUtils.clamp(wantedMps - state.speed, -LIMITS.ms2 * dt, LIMITS.ms2 * dt);

  const course = yaw + Math.atan2(aside, Math.max(CATCH_UP.aheadM, CATCH_UP.aheadS * state.speed));
  const maxTurnPerS = Math.min(LIMITS.turnPerS, LIMITS.turnPerM * state.speed, LIMITS.sideMps2 / state.speed);
  state.yaw = turnTowards(state.yaw, course, maxTurnPerS * dt);
  moveAhead(state, state.speed * dt);
  if (state.phase === 'roll') state.rollDistance += state.speed * dt;
}

function easeHeightTowardsReport(
  state: RunwayLifecycleState,
  { height: reportedHeight, climb: reportedClimb }: ReportedMotion,
  dt: number,
  minHeight: number,
): void {
  const wantedHeight = Math.max(minHeight, reportedHeight);
  const correctionMps = (wantedHeight - state.height) / HEIGHT.settlesS;
  const followedClimb = reportedHeight > minHeight ? reportedClimb : 0;
  const correctedClimb = followedClimb + MathUtils.clamp(correctionMps, -HEIGHT.correctsMps, HEIGHT.correctsMps);
  const wantedClimb = Math.min(correctedClimb, Math.max(followedClimb, HEIGHT.steepestMps));
  const currentClimb = state.climbRate ?? wantedClimb;
  const maxChange = HEIGHT.changesMps2 * dt;
  state.climbRate = currentClimb + MathUtils.clamp(wantedClimb - currentClimb, -maxChange, maxChange);
  state.height = Math.max(LIFTED_M, state.height + state.climbRate * dt);
}

/**
 * Keeps the aircraft at its reported height until a report shows it on the runway. Then it descends to its touchdown
 * point.
 */
function descend(state: RunwayLifecycleState, reported: ReportedMotion, dt: number, time: number): void {
  const { reportedTouchdown, height: previousHeight } = state;
  if (reportedTouchdown) {
    const { descentTouchdown } = state;
    const isPlanned =
      descentTouchdown?.along === reportedTouchdown.along && descentTouchdown.latest === reportedTouchdown.latest;
    if (!isPlanned) planDescentTo(state, reportedTouchdown);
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

function minApproachHeight(
  { usualTouchdown, along }: RunwayLifecycleState,
  { to: nextReport }: ReportedMotion,
): number {
  const metresToTouchdown = usualTouchdown - along;
  // If the aircraft is reported on the ground before it reaches the runway, that report is wrong, including its height.
  const minHeight = nextReport.on_ground
    ? metresToTouchdown * GLIDE
    : Math.min(metresToTouchdown * FLOOR.slope, FLOOR.maxM);
  return Math.max(LIFTED_M, minHeight);
}

function planDescentTo(state: RunwayLifecycleState, touchdown: ReportedTouchdown): void {
  const { along, height } = state;
  const steepDescentEnd = along + height / STEEPEST;
  const lastMomentDescentEnd = along + LAST_MOMENT.minM + height / LAST_MOMENT.slope;
  const wantedTouchdown = Math.min(Math.max(touchdown.along, steepDescentEnd), touchdown.latest);
  state.descentTouchdown = touchdown;
  startFinalHere(state);
  state.touchAlong = Math.max(wantedTouchdown, lastMomentDescentEnd);
}

function updateRollout(state: RunwayLifecycleState, time: number): void {
  state.height = 0;
  state.runwayClear = isClearOfRunway(state, state.x, state.z, state.yaw);
  const hasTurned = Math.abs(wrapAngle(state.yaw - state.runwayFrame.yaw)) > TURNS_OFF.yaw;
  const isTurningOff =
    state.speed < TURNS_OFF.belowMps && (hasTurned || Math.abs(offsetFromCentreLine(state)) > TURNS_OFF.asideM);
  if (state.runwayClear) enterPhase(state, 'taxi');
  else if (isTurningOff || state.phase === 'exit') enterPhase(state, 'exit');
  else enterPhase(state, time - (state.touchdownAt ?? -Infinity) < TOUCHDOWN_S ? 'touchdown' : 'rollout');
}

function updateTakeoff(state: RunwayLifecycleState, { from, to, speed }: ReportedMotion, time: number): void {
  const { phase, phaseTime, liftOffAt = Infinity } = state;
  state.height = 0;
  state.runwayClear = isClearOfRunway(state, state.x, state.z, state.yaw);
  const gathersSpeed = (to.speed_kmh ?? 0) >= Math.max(ROLL.towardsKmh, from.speed_kmh ?? 0) && speed > ROLL.fromMps;
  if (phase === 'rotation') {
    if (phaseTime < ROTATION_S || time < liftOffAt) return;
    enterPhase(state, 'climb');
    state.height = LIFTED_M;
    state.climbRate = 0;
  } else if (phase === 'entry') {
    if (isAligned(state) || (gathersSpeed && state.speed > ROLL.lineUpMps)) enterPhase(state, 'align');
  } else if (phase !== 'roll' && (gathersSpeed || time >= liftOffAt - ROTATION_S)) {
    enterPhase(state, 'roll');
  } else if (time >= liftOffAt - ROTATION_S) {
    enterPhase(state, 'rotation');
  } else if (phase === 'rto' && state.speed < STOPPED_MPS) {
    enterWait(state, time, false);
  }
}
