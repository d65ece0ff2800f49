import type { AircraftPose } from '../aircraft-pose';
import { wrapAngle } from '../motion-units';

// Sometimes an aircraft turns out to be so far from its drawn position that it cannot move there: after a long gap
// between reports, or when a model was wrong. Instead of jumping, it then fades out at the old position and in at the
// new one. The same happens if it must turn suddenly.

const FADE_S = 0.6; // for each direction, chosen by eye
/** Maximum movement of an aircraft between two frames. */
const REACH = { minM: 5, groundMps: 100, airMps: 350, turnRad: 1.2 };
/** After a longer pause, the aircraft jumps without fading, because nobody remembers where it was. */
const MAX_PAUSE_S = 2;

export type Relocated = {
  /** Render time at which the aircraft began to fade out. Undefined if it is at its position. */
  relocatedAt?: number | undefined;
  /** Velocity before the fade, m/s. */
  movedX?: number;
  movedZ?: number;
};

type Drawn = { position: { x: number; z: number }; rotation: { y: number } };

/**
 * Whether a visible aircraft keeps its old position in this frame, because it is fading out there. Meanwhile it moves
 * on at its previous velocity, so that it does not stop in the air. `time` is on the render clock, and `elapsed` the
 * time since the last frame.
 */
export function updateRelocationFade(
  aircraft: Relocated,
  { position, rotation }: Drawn,
  pose: AircraftPose,
  time: number,
  elapsed: number,
): boolean {
  const since = time - (aircraft.relocatedAt ?? Number.NEGATIVE_INFINITY);
  if (since >= 2 * FADE_S) {
    const maxMovementM = REACH.minM + (pose.ground ? REACH.groundMps : REACH.airMps) * elapsed;
    const isElsewhere = Math.hypot(pose.position[0] - position.x, pose.position[2] - position.z) > maxMovementM;
    const hasTurned = pose.yaw !== null && Math.abs(wrapAngle(pose.yaw - rotation.y)) > REACH.turnRad;
    aircraft.relocatedAt = elapsed < MAX_PAUSE_S && (isElsewhere || hasTurned) ? time : undefined;
  }
  if (aircraft.relocatedAt !== undefined && time - aircraft.relocatedAt < FADE_S) {
    position.x += (aircraft.movedX ?? 0) * elapsed;
    position.z += (aircraft.movedZ ?? 0) * elapsed;
    return true;
  }
  // Does not count the movement from a wrong position to the right one, or during a pause.
  if (aircraft.relocatedAt === undefined && elapsed > 0 && elapsed < MAX_PAUSE_S) {
    aircraft.movedX = (pose.position[0] - position.x) / elapsed;
    aircraft.movedZ = (pose.position[2] - position.z) / elapsed;
  }
  return false;
}

/** Returns the opacity of an aircraft: from 1 to 0 at the old position, and back to 1 at the new one. */
export const relocationOpacity = ({ relocatedAt }: Relocated, time: number): number =>
  relocatedAt === undefined ? 1 : Math.min(1, Math.abs(time - relocatedAt - FADE_S) / FADE_S);
