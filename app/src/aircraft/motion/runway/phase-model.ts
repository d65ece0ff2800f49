import { MathUtils } from 'three';
import type { Footprint } from '../../placement/footprints';
import { type AircraftPose, POSE_GROUND_Y, resetAircraftPose } from '../aircraft-pose';
import { KMH_PER_MPS, MPS_PER_FPM, wrapAngle } from '../motion-units';
import { attitudeProfileFor } from '../track/attitude-profiles';
import { writeEntryPose } from './entry';
import { createLandingRollout } from './landing-rollout';
import {
  AIRBORNE_RUNWAY_PHASES,
  accelerationDistance,
  enterPhase,
  enterWait,
  moveAhead,
  type RunwayLifecycleState,
  type RunwayPhase,
  type RunwayPhaseOptions,
  runwayPhaseLabels,
  updateDistanceAlongRunway,
} from './phases';
import { offsetFromCentreLine } from './runways';

type RunwayPhaseModel = {
  /** Moves the aircraft on by `dt` seconds, which must not exceed `MAX_PHASE_STEP_S`. */
  stepRunwayPhase(state: RunwayLifecycleState, dt: number, time: number, occupants: readonly Footprint[]): void;
  /**
   * Writes the pose to draw to `state.pose`, and returns it. Returns null and changes nothing if the ground's height is
   * unknown.
   */
  lifecyclePose(state: RunwayLifecycleState, time: number): AircraftPose | null;
};

export const MAX_PHASE_STEP_S = 0.05;

const ALIGNED = { crossM: 3, yaw: MathUtils.degToRad(3), forS: 1 };
const RUNWAY_END = { stopBeforeM: 75, reserveM: 25, reserveS: 2 };
const BRAKE_MPS2 = 1.8;
const OVER_TARGET_MPS = 5;
/** An aircraft rolls at least this far and long before it lifts its nose, even if it is fast enough earlier. */
const MIN_ROLL = { metres: 25, secondsAtSpeed: 2, phaseS: 2 };
export const ROTATION_S = 2;
export const MIN_AIRBORNE_HEIGHT_M = 0.05;
const CLIMB = {
  overTakeOffSpeedMps: 35,
  accelerationShare: 0.3, // of that on the runway
  brakingMps2: 0.6,
  minRateMps: 2,
  ratePerSpeed: 0.08,
  maxRateChangeMps2: 0.8,
};
const STOPPED_MPS = 0.05;

type Step = (state: RunwayLifecycleState, dt: number, time: number, occupants: readonly Footprint[]) => void;

/** Moves aircraft through take-offs and landings. Each phase has simple physics of its own. */
export function createRunwayPhaseModel({
  groundHeight = () => POSE_GROUND_Y,
  ...ground
}: RunwayPhaseOptions): RunwayPhaseModel {
  const rollout = createLandingRollout(ground);
  const steps: Record<RunwayPhase, Step> = {
    entry: followEntryCurve,
    align: lineUp,
    roll: rollForTakeOff,
    rotation: rollForTakeOff,
    rtoCandidate: rollForTakeOff,
    rto: rollForTakeOff,
    safetyStop: rollForTakeOff,
    climb: climbOut,
    goAround: climbOut,
    goCandidate: climbTentatively,
    final: flyFinalApproach,
    flare: flyFinalApproach,
    touchdown: rollout.step,
    rollout: rollout.step,
    exit: rollout.step,
    taxi: rollout.step,
    wait: rollout.wait,
  };

  return {
    stepRunwayPhase(state, dt, time, occupants) {
      state.phaseTime += dt;
      steps[state.phase](state, dt, time, occupants);
    },
    lifecyclePose(state, time) {
      const { kind, phase, pose, step, route } = state;
      const height = groundHeight(state.x, state.z);
      if (!Number.isFinite(height)) return null;
      const y = height + Math.max(0, state.height);
      const climbed = step > 0 ? (y - pose.position[1]) / step : 0;
      const parked = phase === 'wait' && route?.destinationKind === 'stand';
      resetAircraftPose(pose);
      pose.position[0] = state.x;
      pose.position[1] = y;
      pose.position[2] = state.z;
      pose.yaw = state.yaw;
      pose.ground = !AIRBORNE_RUNWAY_PHASES.has(phase);
      pose.speed = state.speed * KMH_PER_MPS;
      pose.time = time;
      pose.predicted = true;
      pose.simulationFollowsReports = state.followsReports;
      pose.waiting = false;
      pose.runwayControlled = true;
      pose.runwayPhase = phase;
      pose.modelTakeoff = kind === 'departure';
      pose.modelLanding = kind === 'arrival';
      pose.inferredArrival = kind === 'arrival';
      pose.runwayTransition = true;
      pose.transitionKind = kind;
      pose.runway = state.runwayFrame.runway.name;
      pose.modelTouchdownAt = state.touchdownAt ?? null;
      pose.visualVerticalRate = climbed / MPS_PER_FPM;
      pose.phase = parked ? PARKED_TEXT : PHASE_TEXTS[phase];
      pose.modelStandParked = parked;
      pose.modelDestinationKind = route?.destinationKind ?? null;
      pose.runwayClear = state.runwayClear;
      pose.modelObservedAt = state.lastStamp;
      return pose;
    },
  };
}

const STANDING_LABEL = '停靠';
const markModelled = (label: string): string => `${label}（模型推估）`;
const PARKED_TEXT = markModelled(STANDING_LABEL);
const PHASE_TEXTS = Object.fromEntries(
  Object.entries(runwayPhaseLabels).map(([phase, label]) => [phase, markModelled(label)]),
) as Record<RunwayPhase, string>;

// ── Take-off ──

/** Moves the aircraft along the curve that leads onto the runway. */
function followEntryCurve(state: RunwayLifecycleState, dt: number): void {
  const { entry: curve, runwayFrame } = state;
  state.height = 0;
  if (curve) {
    state.speed = Math.max(1, Math.min(state.speed, curve.maxSpeed));
    const nextDistance = curve.distance + state.speed * dt;
    curve.distance = Math.min(curve.length, nextDistance);
    writeEntryPose(curve, state);
    updateDistanceAlongRunway(state);
    if (curve.distance < curve.length) return;
    state.along = curve.endAlong + nextDistance - curve.length;
    [state.x, state.z] = runwayFrame.point(state.along);
    state.yaw = runwayFrame.yaw;
  }
  enterPhase(state, 'align');
}

export const isAligned = (state: RunwayLifecycleState): boolean =>
  Math.abs(offsetFromCentreLine(state.runwayFrame, state.x, state.z)) <= ALIGNED.crossM &&
  Math.abs(wrapAngle(state.yaw - state.runwayFrame.yaw)) <= ALIGNED.yaw;

/** Lets the aircraft roll on slowly, or wait. The take-off roll begins when it has been ready for a moment. */
function lineUp(state: RunwayLifecycleState, dt: number): void {
  const isReady = isAligned(state) && !state.isHoldingPosition;
  const readyForS = isReady ? state.alignStable + dt : 0;
  state.alignStable = readyForS;
  if (state.isHoldingPosition) state.speed = Math.max(0, state.speed - BRAKE_MPS2 * dt);
  state.height = 0;
  moveAhead(state, state.speed * dt);
  if (readyForS < ALIGNED.forS) return;
  enterPhase(state, 'roll');
  state.rollDistance = 0;
}

/** Moves the aircraft along the runway until it lifts off, or until it stands after a rejected take-off. */
function rollForTakeOff(state: RunwayLifecycleState, dt: number, time: number): void {
  if (isRunwayTooShort(state)) enterPhase(state, 'safetyStop');
  const previousSpeed = state.speed;
  state.speed = nextRollSpeed(state, dt);
  const moved = ((previousSpeed + state.speed) / 2) * dt;
  moveAhead(state, moved);
  state.rollDistance += moved;
  state.height = 0;
  updateRollPhase(state, time);
}

/** Whether too little runway remains to take off. If the take-off may have been rejected: too little to stop gently. */
function isRunwayTooShort(state: RunwayLifecycleState): boolean {
  const { phase, speed, target: takeOffSpeed, runwayFrame, along } = state;
  const usableM = runwayFrame.length - along - RUNWAY_END.stopBeforeM;
  switch (phase) {
    case 'roll':
      return usableM < accelerationDistance(state) + (RUNWAY_END.reserveS * takeOffSpeed + RUNWAY_END.reserveM);
    case 'rtoCandidate': // a take-off that may have been rejected
      return usableM < speed ** 2 / (2 * BRAKE_MPS2);
    default:
      return false;
  }
}

function nextRollSpeed({ phase, speed, target: takeOffSpeed, acceleration }: RunwayLifecycleState, dt: number): number {
  switch (phase) {
    case 'roll':
      return Math.max(speed, Math.min(takeOffSpeed + OVER_TARGET_MPS, speed + acceleration * dt));
    case 'rto':
    case 'safetyStop':
      return Math.max(0, speed - BRAKE_MPS2 * dt);
    default:
      return speed;
  }
}

function updateRollPhase(state: RunwayLifecycleState, time: number): void {
  const { phase, speed, target: takeOffSpeed, phaseTime, rollDistance } = state;
  if (phase === 'roll') {
    const minRollM = Math.max(MIN_ROLL.metres, MIN_ROLL.secondsAtSpeed * speed);
    const hasRolledEnough = rollDistance >= minRollM && phaseTime >= MIN_ROLL.phaseS;
    if (hasRolledEnough && speed >= takeOffSpeed) enterPhase(state, 'rotation');
  } else if (phase === 'rotation' && phaseTime >= ROTATION_S) {
    enterPhase(state, 'climb');
    state.height = MIN_AIRBORNE_HEIGHT_M;
  } else if ((phase === 'rto' || phase === 'safetyStop') && speed <= STOPPED_MPS) {
    enterWait(state, time);
  }
}

function climbOut(state: RunwayLifecycleState, dt: number): void {
  const { target: takeOffSpeed, acceleration, goalSpeed = takeOffSpeed + CLIMB.overTakeOffSpeedMps } = state;
  const maxBraking = CLIMB.brakingMps2 * dt;
  const maxGain = CLIMB.accelerationShare * acceleration * dt;
  state.speed += MathUtils.clamp(goalSpeed - state.speed, -maxBraking, maxGain);
  const goalClimb = state.goalClimb ?? Math.max(CLIMB.minRateMps, CLIMB.ratePerSpeed * state.speed);
  const currentClimb = state.climbRate ?? goalClimb;
  const maxChange = CLIMB.maxRateChangeMps2 * dt;
  state.climbRate = currentClimb + MathUtils.clamp(goalClimb - currentClimb, -maxChange, maxChange);
  moveAhead(state, state.speed * dt);
  state.height += state.climbRate * dt;
}

// ── Approach ──

/** Lets the aircraft climb gently while its go-around is not confirmed. */
function climbTentatively(state: RunwayLifecycleState, dt: number): void {
  moveAhead(state, state.speed * dt);
  state.height += Math.max(0, state.candidateVR ?? 0) * dt;
}

/** Returns how much of the final approach the aircraft has covered, from 0 to 1. */
const approachShare = ({ along, finalStart, touchAlong }: RunwayLifecycleState): number =>
  touchAlong > finalStart ? MathUtils.clamp((along - finalStart) / (touchAlong - finalStart), 0, 1) : 1;

/** Returns the remaining share of the height on a steady descent that becomes level at its end. */
const flaringDescent = (share: number): number => 1 - share - share ** 2 + share ** 3;

/** Returns the height on the final approach. */
export const finalHeightAt = (state: RunwayLifecycleState): number =>
  state.finalHeight * flaringDescent(approachShare(state));

// A cubic curve that leads to the runway's centre line. `share` is the part of it that is covered, from 0 to 1.
const offsetOnCurve = (share: number, startOffset: number, startSlope: number, length: number): number =>
  startOffset * (1 - 3 * share ** 2 + 2 * share ** 3) + startSlope * length * (share - 2 * share ** 2 + share ** 3);
const slopeOnCurve = (share: number, startOffset: number, startSlope: number, length: number): number =>
  (startOffset * (6 * share ** 2 - 6 * share)) / length + startSlope * (1 - 4 * share + 3 * share ** 2);

/**
 * Moves the aircraft along a curve. It begins at the observed offset and heading, and meets the centre line at the
 * touchdown.
 */
function flyFinalApproach(state: RunwayLifecycleState, dt: number, time: number): void {
  const { runwayFrame, touchAlong, finalStart, finalCross: startOffset, finalYaw, finalSpeed } = state;
  const { u: runwayDirection, yaw: runwayYaw, start: runwayStart } = runwayFrame;
  const [ux, uz] = runwayDirection;
  state.speed = finalSpeed;
  state.along += finalSpeed * dt;
  state.height = finalHeightAt(state);

  const length = touchAlong - finalStart;
  const share = approachShare(state);
  const startSlope = Math.tan(wrapAngle(finalYaw - runwayYaw));
  const sidewaysOffset = offsetOnCurve(share, startOffset, startSlope, length);
  const sidewaysSlope = slopeOnCurve(share, startOffset, startSlope, length);
  state.x = runwayStart[0] + ux * state.along + sidewaysOffset * uz;
  state.z = runwayStart[1] + uz * state.along - sidewaysOffset * ux;
  state.yaw = Math.atan2(-(uz - sidewaysSlope * ux), ux + sidewaysSlope * uz);

  const hasTouchedDown = share === 1;
  if (hasTouchedDown) {
    state.height = 0;
    state.yaw = runwayYaw;
    state.touchdownAt = time;
    enterPhase(state, 'touchdown');
  } else if (state.height < attitudeProfileFor(state.model).flareHeight) {
    enterPhase(state, 'flare');
  }
}
