import { MathUtils } from 'three';
import { createAircraftPose } from '../aircraft-pose';
import { turnTowards, wrapAngle } from '../motion-units';
import { attitudeProfileFor } from '../track/attitude-profiles';
import { type AcceptedEntry, filteredTrack } from '../track/filter';
import type { ObservationSample, ObservedAircraft } from '../track/observed-aircraft';
import { smoothedPose } from '../track/observed-track';
import { mayBeOneMovement } from '../track/reports';
import { isClearOfRunway, TOUCHDOWN_S } from './landing-rollout';
import { finalHeightAt, isAligned, LIFTED_M, ROTATION_S } from './phase-model';
import {
  enterPhase,
  enterWait,
  locateAlong,
  moveAhead,
  offsetFromCentreLine,
  type RunwayLifecycleState,
  type RunwayPhase,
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
 * How an aircraft returns to its reported position. For each metre of distance, its speed differs from the reported one
 * by `mpsPerMetre`. There are two limits: it must be able to return to the reported speed in time with the acceleration
 * `ms2`, and the difference is at most `baseMps` plus `speedShare` of the reported speed.
 */
const CATCH_UP = { mpsPerMetre: 0.6, ms2: 1.2, baseMps: 5, speedShare: 0.35 };
/**
 * An aircraft beside its track steers for a point on the track that is `minM` metres ahead, or as far as it moves in
 * `seconds`, if that is farther.
 */
const STEERS_FOR = { minM: 25, seconds: 3 };
const LIMITS = { ms2: 4.5, slowestInAir: 0.6, turnPerS: 0.35, turnPerM: 0.08, sideMps2: 5 };
// `maxCatchUpClimbMps` limits the climb of an aircraft that is drawn too low and catches up
const HEIGHT = { settlesS: 3, correctsMps: 5, changesMps2: 3, maxCatchUpClimbMps: 22 };
/** Slopes of a descent. The steep one is for landings whose touchdown is reported late. */
const DESCENT_SLOPE = { usualMax: Math.tan(MathUtils.degToRad(4)), steepest: 0.4 };
const MIN_DESCENT_M = 10; // horizontal distance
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
  const poseHere = createAircraftPose();
  const otherPose = createAircraftPose();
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
    if (!mayBeOneMovement(from, to)) return null;

    if (readFrom.get(state) !== accepted) {
      readFrom.set(state, accepted);
      if (state.kind === 'arrival') state.reportedTouchdown = reportedTouchdown(state, accepted, groundHeight);
      else state.liftOffAt = reportedLiftOff(state, accepted, groundHeight);
    }
    // The velocity is measured between two positions, which must both lie between the two reports. The second is
    // therefore a little earlier than this moment, or, just after the older report, a little later.
    const measuredS = time - MEASURED_S > from.observed_at ? MEASURED_S : -MEASURED_S;
    const position = smoothedPose(aircraft, time, bearing, poseHere)!.position;
    const otherPosition = smoothedPose(aircraft, time - measuredS, bearing, otherPose)!.position;
    const vx = (position[0] - otherPosition[0]) / measuredS;
    const vz = (position[2] - otherPosition[2]) / measuredS;
    const { u, yaw } = state.runwayFrame;
    const forward = vx * u[0] + vz * u[1];
    const isNear =
      Math.max(Math.abs(distanceAside(state, from.position)), Math.abs(distanceAside(state, to.position))) <
      IN_LINE.asideM;
    motion.isInLine = isNear && forward >= 0 && ((to.speed_kmh ?? 0) > IN_LINE.minKmh || isAligned(state));
    const aside = motion.isInLine ? distanceAside(state, position) : 0; // removed, to put it on the centre line
    motion.from = from;
    motion.to = to;
    motion.x = position[0] - aside * u[1];
    motion.z = position[2] + aside * u[0];
    motion.height = heightOf(position, groundHeight);
    motion.climb = (position[1] - otherPosition[1]) / measuredS;
    motion.speed = motion.isInLine ? forward : Math.hypot(vx, vz);
    const movementYaw = motion.speed > MOVES_MPS ? Math.atan2(-vz, vx) : state.yaw;
    motion.yaw = motion.isInLine ? yaw : movementYaw;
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

  return { reportedMotion, advanceFollowingReports };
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
function moveTowardsReport(state: RunwayLifecycleState, reported: ReportedMotion, dt: number): void {
  const maxSpeedChange = LIMITS.ms2 * dt;
  const speedChange = speedTowardsReport(state, reported, dt) - state.speed;
  state.speed += MathUtils.clamp(speedChange, -maxSpeedChange, maxSpeedChange);

  const maxTurnPerS = Math.min(LIMITS.turnPerS, LIMITS.turnPerM * state.speed, LIMITS.sideMps2 / state.speed);
  state.yaw = turnTowards(state.yaw, courseTowardsTrack(state, reported), maxTurnPerS * dt);
  moveAhead(state, state.speed * dt);
  if (state.phase === 'roll') state.rollDistance += state.speed * dt;
}

/** Returns the speed at which the aircraft catches up with its reported position, or lets that catch up, m/s. */
function speedTowardsReport(state: RunwayLifecycleState, { x, z, speed, yaw }: ReportedMotion, dt: number): number {
  const behindM = (x - state.x) * Math.cos(yaw) - (z - state.z) * Math.sin(yaw) - speed * dt;
  const offsetM = Math.abs(behindM);
  const correctionMps = Math.min(
    CATCH_UP.mpsPerMetre * offsetM,
    Math.sqrt(2 * CATCH_UP.ms2 * offsetM),
    CATCH_UP.baseMps + CATCH_UP.speedShare * speed,
  );
  const minMps = state.pose.ground ? 0 : LIMITS.slowestInAir * speed;
  return Math.max(minMps, speed + Math.sign(behindM) * correctionMps);
}

/** Returns the yaw in which an aircraft beside its reported track returns to it. */
function courseTowardsTrack(state: RunwayLifecycleState, { x, z, yaw }: ReportedMotion): number {
  const asideM = -(x - state.x) * Math.sin(yaw) - (z - state.z) * Math.cos(yaw);
  return yaw + Math.atan2(asideM, Math.max(STEERS_FOR.minM, STEERS_FOR.seconds * state.speed));
}

/** Lets the height approach the reported one, but not below `minHeight`. The climb rate changes gradually. */
function easeHeightTowardsReport(
  state: RunwayLifecycleState,
  reported: ReportedMotion,
  dt: number,
  minHeight: number,
): void {
  const wantedClimb = climbTowardsReport(state.height, reported, minHeight);
  const currentClimb = state.climbRate ?? wantedClimb;
  const maxChange = HEIGHT.changesMps2 * dt;
  state.climbRate = currentClimb + MathUtils.clamp(wantedClimb - currentClimb, -maxChange, maxChange);
  state.height = Math.max(LIFTED_M, state.height + state.climbRate * dt);
}

/** Returns the climb rate that leads to the reported height within some seconds, m/s. */
function climbTowardsReport(
  height: number,
  { height: reportedHeight, climb: reportedClimb }: ReportedMotion,
  minHeight: number,
): number {
  const isReportedTooLow = reportedHeight <= minHeight;
  const goalHeight = isReportedTooLow ? minHeight : reportedHeight;
  const goalClimb = isReportedTooLow ? 0 : reportedClimb;
  const correction = MathUtils.clamp((goalHeight - height) / HEIGHT.settlesS, -HEIGHT.correctsMps, HEIGHT.correctsMps);
  const maxClimb = Math.max(goalClimb, HEIGHT.maxCatchUpClimbMps);
  return Math.min(goalClimb + correction, maxClimb);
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

/**
 * Plans the descent to the reported touchdown, or to a point further along the runway if the descent would be unusually
 * steep. The reports set a latest point. Only an aircraft that cannot descend that fast touches down beyond it.
 */
function planDescentTo(state: RunwayLifecycleState, touchdown: ReportedTouchdown): void {
  const { along, height } = state;
  const usualAlong = Math.max(touchdown.along, along + height / DESCENT_SLOPE.usualMax);
  const earliestAlong = along + MIN_DESCENT_M + height / DESCENT_SLOPE.steepest;
  state.descentTouchdown = touchdown;
  startFinalHere(state);
  state.touchAlong = Math.max(earliestAlong, Math.min(usualAlong, touchdown.latest));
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

function updateTakeoff(state: RunwayLifecycleState, reported: ReportedMotion, time: number): void {
  state.height = 0;
  state.runwayClear = isClearOfRunway(state, state.x, state.z, state.yaw);
  const nextPhase = nextTakeoffPhase(state, reported, time);
  if (nextPhase === state.phase) return;
  if (nextPhase === 'wait') {
    enterWait(state, time, false);
    return;
  }
  enterPhase(state, nextPhase);
  if (nextPhase === 'climb') {
    state.height = LIFTED_M;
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
    (to.speed_kmh ?? 0) >= Math.max(ROLL.towardsKmh, from.speed_kmh ?? 0) && reportedSpeed > ROLL.fromMps;
  const isAboutToLiftOff = time >= liftOffAt - ROTATION_S;
  switch (phase) {
    case 'entry':
      return isAligned(state) || (isGainingSpeed && speed > ROLL.lineUpMps) ? 'align' : phase;
    case 'roll':
      return isAboutToLiftOff ? 'rotation' : phase;
    case 'rotation':
      return phaseTime >= ROTATION_S && time >= liftOffAt ? 'climb' : phase;
    default: // the aircraft stands on the runway or brakes
      if (isGainingSpeed || isAboutToLiftOff) return 'roll';
      return phase === 'rto' && speed < STOPPED_MPS ? 'wait' : phase;
  }
}
