import type { AircraftPose } from '../aircraft-pose';
import { wrapAngle } from '../motion-units';

// Sometimes an aircraft turns out to be so far from its drawn position that it cannot move there: after a long gap
// between reports, or when a model was wrong. Instead of jumping, it then fades out at the old position and in at the
// new one. The same happens if it must turn suddenly.

const FADE_S = 0.6; // for each direction, chosen by eye
/** Maximum movement of an aircraft between two frames. */
const REACH = { minM: 5, groundMps: 100, airMps: 350, turnRad: 1.2 };
/** After a longer pause, the aircraft jumps without fading, because the user no longer remembers where it was. */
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
 * Starts or continues the fade of a visible aircraft. Returns whether it keeps its old position in this frame, because
 * it is fading out there. Meanwhile it moves on at its previous velocity, so that it does not stop in the air. `time`
 * is on the render clock, and `elapsed` the time since the last frame.
 */
export function updateRelocationFade(
  aircraft: Relocated,
  { position: drawnPosition, rotation: drawnRotation }: Drawn,
  pose: AircraftPose,
  time: number,
  elapsed: number,
): boolean {
  const movedX = pose.position[0] - drawnPosition.x;
  const movedZ = pose.position[2] - drawnPosition.z;
  const sinceRelocation = time - (aircraft.relocatedAt ?? Number.NEGATIVE_INFINITY);
  if (sinceRelocation >= 2 * FADE_S) {
    const maxMovementM = REACH.minM + (pose.ground ? REACH.groundMps : REACH.airMps) * elapsed;
    const isElsewhere = Math.hypot(movedX, movedZ) > maxMovementM;
    const hasTurned = pose.yaw !== null && Math.abs(wrapAngle(pose.yaw - drawnRotation.y)) > REACH.turnRad;
    const mustFade = elapsed < MAX_PAUSE_S && (isElsewhere || hasTurned);
    aircraft.relocatedAt = mustFade ? time : undefined;
  }

  const isFadingOut = aircraft.relocatedAt !== undefined && time - aircraft.relocatedAt < FADE_S;
  if (isFadingOut) {
    drawnPosition.x += (aircraft.movedX ?? 0) * elapsed;
    drawnPosition.z += (aircraft.movedZ ?? 0) * elapsed;
  } else if (aircraft.relocatedAt === undefined && elapsed > 0 && elapsed < MAX_PAUSE_S) {
    // Does not count the movement from a wrong position to the right one, nor a movement during a pause.
    aircraft.movedX = movedX / elapsed;
    aircraft.movedZ = movedZ / elapsed;
  }
  return isFadingOut;
}

/** Returns the opacity of an aircraft: from 1 to 0 at the old position, and back to 1 at the new one. */
export const relocationOpacity = ({ relocatedAt }: Relocated, time: number): number =>
  relocatedAt === undefined ? 1 : Math.min(1, Math.abs(time - relocatedAt - FADE_S) / FADE_S);
