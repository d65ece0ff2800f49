import { type AircraftPose, planDistance } from '../../../aircraft/motion/aircraft-pose';
import { isNumber, KMH_PER_MPS, wrapAngle } from '../../../aircraft/motion/motion-units';
import type { Footprint } from '../../../aircraft/placement/footprints';
import type { KaohsiungPoseClearance } from '../layout/pose-clearance';
import { CLEARANCE_STEP_M } from '../routes/type-planners';
import { type EligibleGround, type GroundState, isScenePoint } from './observed-ground';
import { pointOf } from './pushback-joins';

type Clear = KaohsiungPoseClearance['clear'];

export const SAME_POSE = { placeM: 0.01, yaw: 0.01 };
/** A track is predicted for this time beyond its last report. */
const PREDICTED_S = 14;
const OFF_LINE_M = 0.02;
const STOPPED_KMH = 0.001;
/** Maximum distance between an aircraft that is drawn on a centre line and its reported position. */
const BESIDE_TRACK_M = 12;

export const isSameYaw = (one: number, other: number): boolean => Math.abs(wrapAngle(one - other)) <= SAME_POSE.yaw;

/** Like `clear`, but false if the test throws. */
export function isSurelyClear(clear: Clear, ...pose: Parameters<Clear>): boolean {
  try {
    return clear(...pose);
  } catch (cause) {
    console.warn('A place on the ground could not be tested', cause);
    return false;
  }
}

/**
 * Returns where the model takes over: at the pose at which the aircraft is drawn, at a standstill. Returns null if its
 * last report does not explain that pose.
 */
export function resolveRenderHandoff(
  { model, mode, observedAt, sourceState: source }: EligibleGround,
  drawn: AircraftPose | null | undefined,
  clear: Clear,
  occupied: readonly Footprint[],
): GroundState | null {
  if (!drawn?.ground || !isScenePoint(drawn.position) || !isNumber(drawn.yaw) || !isNumber(drawn.speed)) return null;
  if (Math.abs(drawn.position[1] - source.position[1]) > SAME_POSE.placeM) return null;
  const start: GroundState = { position: [...drawn.position], yaw: drawn.yaw, speed: 0, ground: true };
  const away = planDistance(source.position, start.position);
  const reach = (source.speed / KMH_PER_MPS) * PREDICTED_S;
  const facesAsReported = isSameYaw(start.yaw, source.yaw);
  const isFrozen = drawn.lastObserved && drawn.time === observedAt && drawn.speed === 0;

  /** Whether the track has continued straight on from the report, over free ground, and waits there. */
  function isOnPredictedLine(): boolean {
    if (!drawn?.waiting || !drawn.predicted || Math.abs(drawn.speed) > STOPPED_KMH || !facesAsReported) return false;
    const sign = mode === 'departure' ? -1 : 1;
    const [x, z] = pointOf(source);
    const [ux, uz] = [sign * Math.cos(source.yaw), -sign * Math.sin(source.yaw)];
    const [dx, dz] = [start.position[0] - x, start.position[2] - z];
    const along = dx * ux + dz * uz;
    if (along < -SAME_POSE.placeM || along > reach + OFF_LINE_M) return false;
    if (Math.abs(dx * uz - dz * ux) > OFF_LINE_M) return false;
    for (let passed = 0; passed < along; passed += CLEARANCE_STEP_M) {
      if (!isSurelyClear(clear, model, [x + ux * passed, z + uz * passed], source.yaw, occupied)) return false;
    }
    return true;
  }

  const isAtReport = isFrozen && away <= SAME_POSE.placeM && facesAsReported;
  // The ground guide moves aircraft along the centre lines and round their bends, beside the reported track.
  const wasGuided = isFrozen && drawn.groundGuided && away <= reach + BESIDE_TRACK_M;
  if (!isAtReport && !wasGuided && !isOnPredictedLine()) return null;
  return isSurelyClear(clear, model, pointOf(start), start.yaw, occupied) ? start : null;
}
