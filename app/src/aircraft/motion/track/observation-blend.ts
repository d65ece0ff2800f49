import {
  type AircraftPose,
  copyAircraftPose,
  createAircraftPose,
  POSE_GROUND_Y,
  type ScenePoint,
} from '../aircraft-pose';
import { wrapAngle } from '../motion-units';
import { MAX_OFFSET_SLOPE, remainingOffsetShare } from './join-curve';
import type { ObservedAircraft } from './observed-aircraft';
import { measureMotionVelocity, observedMotionPose, smoothedPose } from './observed-track';
import { OBSERVATION_DISPLAY_DELAY } from './render-clock';

export type GroundObservationJoin = {
  /** Time of the report towards which the pose is blended. */
  stamp: number;
  /** Drawn position minus observed position. */
  offset: ScenePoint;
  yaw: number;
  /** Length of the blend, seconds. */
  duration: number;
  elapsed: number;
  /** Render time of the last frame. */
  lastTime: number;
  /**
   * Whether the aircraft is drawn at its reported position at once, because the report will be outdated before a blend
   * could end.
   */
  unaligned: boolean;
};

const BLEND = {
  minimumSeconds: 4,
  maxResidualSpeed: 8.3, // m/s
  maxResidualYawRate: 0.35, // rad/s
  maxStepSeconds: 0.1,
};
const CURRENT_S = { standing: 60, moving: OBSERVATION_DISPLAY_DELAY + 16 };
const STANDING_KMH = 4;
const MAX_FRAME_GAP_S = 2;

/**
 * Returns the pose to draw: the observed one, or a gradual transition to it if a simulation has moved the aircraft on
 * the ground before. Fills and returns `into`. `time` is the moment that is drawn, and `now` the present time, both in
 * seconds of the server's clock.
 */
export function blendGroundObservation(
  aircraft: ObservedAircraft,
  time: number,
  sceneBearing: number,
  dt: number,
  now: number,
  into: AircraftPose = createAircraftPose(),
): AircraftPose | null {
  const { history, on_ground, speed_kmh } = aircraft;
  const lastReportAt = history[history.length - 1]?.observed_at ?? -Infinity;
  const isStanding = on_ground === true && (speed_kmh ?? 0) <= STANDING_KMH;
  const maxReportAgeS = isStanding ? CURRENT_S.standing : CURRENT_S.moving;
  const reportAgeS = now - lastReportAt;
  const runningBlend = aircraft.groundObservationJoin;
  if (runningBlend && (reportAgeS >= maxReportAgeS || time < runningBlend.lastTime))
    aircraft.groundObservationJoin = null;

  const lastDrawn = aircraft.motionOutput;
  const isReportedAfterSimulation = lastDrawn?.inferredGround === true && aircraft.motionStamp !== lastReportAt;
  if (on_ground === true && lastDrawn && (aircraft.groundObservationJoin || isReportedAfterSimulation)) {
    const pose = smoothedPose(aircraft, time, sceneBearing, into);
    if (pose?.ground && lastDrawn.ground) {
      const blend = startOrContinueBlend(aircraft, pose, lastDrawn, {
        time,
        dt,
        lastReportAt,
        secondsLeft: maxReportAgeS - Math.max(0, reportAgeS),
      });
      if (blend.unaligned) pose.recoveryUnaligned = true;
      else applyBlend(aircraft, blend, pose);
      storePose(aircraft, pose, time, lastReportAt);
      return pose;
    }
    aircraft.groundObservationJoin = null;
  }

  const pose = observedMotionPose(aircraft, time, sceneBearing, into);
  const hasOnlyOneReport = history.length === 1 && reportAgeS < maxReportAgeS;
  if (pose?.ground && on_ground === true && hasOnlyOneReport) pose.observedGroundHold = true;
  return pose;
}

type Step = { time: number; dt: number; lastReportAt: number; secondsLeft: number };

function startOrContinueBlend(
  aircraft: ObservedAircraft,
  observedPose: AircraftPose,
  drawnPose: AircraftPose,
  { time, dt, lastReportAt, secondsLeft }: Step,
): GroundObservationJoin {
  const current = aircraft.groundObservationJoin;
  if (current?.stamp === lastReportAt) {
    const step = Number.isFinite(dt) ? dt : 0;
    current.elapsed += Math.max(0, Math.min(BLEND.maxStepSeconds, step, time - current.lastTime));
    current.lastTime = time;
    return current;
  }
  const offset = drawnPose.position.map((value, axis) => value - observedPose.position[axis]) as ScenePoint;
  const [drawnYaw, observedYaw] = [drawnPose.yaw, observedPose.yaw];
  const yaw = drawnYaw === null || observedYaw === null ? 0 : wrapAngle(drawnYaw - observedYaw);
  const duration = Math.max(
    BLEND.minimumSeconds,
    (MAX_OFFSET_SLOPE * Math.hypot(...offset)) / BLEND.maxResidualSpeed,
    (MAX_OFFSET_SLOPE * Math.abs(yaw)) / BLEND.maxResidualYawRate,
  );
  const isTooFarToBlend = duration >= secondsLeft;
  const blend = {
    stamp: lastReportAt,
    offset,
    yaw,
    duration,
    elapsed: 0,
    lastTime: time,
    unaligned: isTooFarToBlend,
  };
  aircraft.groundObservationJoin = blend;
  aircraft.motionJoin = undefined;
  return blend;
}

function applyBlend(aircraft: ObservedAircraft, blend: GroundObservationJoin, pose: AircraftPose): void {
  const timeShare = Math.min(1, blend.elapsed / blend.duration);
  const remainingShare = remainingOffsetShare(timeShare);
  for (let axis = 0; axis < 3; axis++) pose.position[axis] += blend.offset[axis] * remainingShare;
  pose.position[1] = Math.max(POSE_GROUND_Y, pose.position[1]);
  if (pose.yaw !== null) pose.yaw += blend.yaw * remainingShare;

  const isBlending = timeShare < 1;
  const hasOnlyOneReport = aircraft.history.length === 1;
  pose.observationRecovery = isBlending;
  pose.observedGroundHold = hasOnlyOneReport;
  if (!isBlending) aircraft.groundObservationJoin = null;
}

/** Stores the pose, so that the next motion continues from it. */
function storePose(aircraft: ObservedAircraft, pose: AircraftPose, time: number, lastReportAt: number): void {
  const { motionOutput: previousPose, motionTime: previousTime = Number.NaN } = aircraft;
  const elapsed = time - previousTime;
  if (previousPose && elapsed < MAX_FRAME_GAP_S) measureMotionVelocity(aircraft, previousPose, pose, elapsed);
  aircraft.motionOutput = copyAircraftPose(pose, previousPose);
  aircraft.motionTime = time;
  aircraft.motionStamp = lastReportAt;
}
