import { MathUtils } from 'three';
import {
  type AircraftPose,
  copyAircraftPose,
  createAircraftPose,
  POSE_GROUND_Y,
  type ScenePoint,
} from '../aircraft-pose';
import { wrapAngle } from '../motion-units';
import type { ObservedAircraft } from './observed-aircraft';
import { observedMotionPose, smoothedPose } from './observed-track';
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
   * Whether the report will be outdated before the blend would end. The aircraft is then drawn at its reported position
   * at once.
   */
  unaligned: boolean;
};

const JOIN = {
  minimumSeconds: 4,
  maxResidualSpeed: 8.3, // m/s
  maxResidualYawRate: 0.35, // rad/s
  maxStepSeconds: 0.1,
  peakSlope: 1.875, // steepest slope of the blend curve
};
const CURRENT_S = { standing: 60, moving: OBSERVATION_DISPLAY_DELAY + 16 };
const STANDING_KMH = 4;
const MAX_FRAME_S = 2;

/**
 * Returns the observed pose. If a model has moved the aircraft on the ground before, the pose is blended from there to
 * the new report without a jump. Fills and returns `into`. `time` is on the render clock and `now` on the page clock,
 * both in seconds.
 */
export function blendGroundObservation(
  aircraft: ObservedAircraft,
  time: number,
  bearing: number,
  dt: number,
  now: number,
  into: AircraftPose = createAircraftPose(),
): AircraftPose | null {
  const { history, on_ground, speed_kmh } = aircraft;
  const last = history[history.length - 1]?.observed_at ?? -Infinity;
  const standing = on_ground === true && (speed_kmh ?? 0) <= STANDING_KMH;
  const current = standing ? CURRENT_S.standing : CURRENT_S.moving;
  const known = aircraft.groundObservationJoin;
  if (known && (now - last >= current || time < known.lastTime)) aircraft.groundObservationJoin = null;

  const drawn = aircraft.motionOutput;
  const afterModel = drawn?.inferredGround === true && aircraft.motionStamp !== last;
  if (on_ground === true && drawn && (aircraft.groundObservationJoin || afterModel)) {
    const pose = smoothedPose(aircraft, time, bearing, into);
    if (pose?.ground && drawn.ground) {
      const join = getJoin(aircraft, pose, drawn, { time, dt, last, left: current - Math.max(0, now - last) });
      if (join.unaligned) pose.recoveryUnaligned = true;
      else applyJoin(aircraft, join, pose);
      storePose(aircraft, pose, time, last);
      return pose;
    }
    aircraft.groundObservationJoin = null;
  }

  const pose = observedMotionPose(aircraft, time, bearing, into);
  if (pose?.ground && on_ground === true && history.length === 1 && now - last < current)
    pose.observedGroundHold = true;
  return pose;
}

type Step = { time: number; dt: number; last: number; left: number };

function getJoin(
  aircraft: ObservedAircraft,
  pose: AircraftPose,
  drawn: AircraftPose,
  { time, dt, last, left }: Step,
): GroundObservationJoin {
  const known = aircraft.groundObservationJoin;
  if (known?.stamp === last) {
    const step = Number.isFinite(dt) ? dt : 0;
    known.elapsed += Math.max(0, Math.min(JOIN.maxStepSeconds, step, time - known.lastTime));
    known.lastTime = time;
    return known;
  }
  const offset = drawn.position.map((value, axis) => value - pose.position[axis]) as ScenePoint;
  const yaw = drawn.yaw === null || pose.yaw === null ? 0 : wrapAngle(drawn.yaw - pose.yaw);
  const duration = Math.max(
    JOIN.minimumSeconds,
    (JOIN.peakSlope * Math.hypot(...offset)) / JOIN.maxResidualSpeed,
    (JOIN.peakSlope * Math.abs(yaw)) / JOIN.maxResidualYawRate,
  );
  const join = { stamp: last, offset, yaw, duration, elapsed: 0, lastTime: time, unaligned: duration >= left };
  aircraft.groundObservationJoin = join;
  aircraft.motionJoin = undefined;
  return join;
}

function applyJoin(aircraft: ObservedAircraft, join: GroundObservationJoin, pose: AircraftPose): void {
  const f = Math.min(1, join.elapsed / join.duration);
  const weight = 1 - MathUtils.smootherstep(f, 0, 1);
  for (let axis = 0; axis < 3; axis++) pose.position[axis] += join.offset[axis] * weight;
  pose.position[1] = Math.max(POSE_GROUND_Y, pose.position[1]);
  if (pose.yaw !== null) pose.yaw += join.yaw * weight;
  pose.observationRecovery = f < 1;
  pose.observedGroundHold = aircraft.history.length === 1;
  if (f === 1) aircraft.groundObservationJoin = null;
}

/** Stores the pose, so that the next motion continues from it. */
function storePose(aircraft: ObservedAircraft, pose: AircraftPose, time: number, stamp: number): void {
  const { motionOutput: previous, motionTime = Number.NaN } = aircraft;
  const elapsed = time - motionTime;
  if (previous && elapsed > 0 && elapsed < MAX_FRAME_S) {
    aircraft.motionVelocity ??= [0, 0, 0];
    for (let axis = 0; axis < 3; axis++) {
      aircraft.motionVelocity[axis] = (pose.position[axis] - previous.position[axis]) / elapsed;
    }
  }
  aircraft.motionOutput = copyAircraftPose(pose, previous);
  aircraft.motionTime = time;
  aircraft.motionStamp = stamp;
}
