import type { AircraftPose } from '../aircraft-pose';
import { wrapAngle } from '../motion-units';

// Sometimes an aircraft is drawn so far from its real position that it cannot plausibly move there: after a long gap
// between reports, or when its simulated movement was wrong. Instead of jumping, it then fades out at the old position
// and in at the new one. The same happens if it must turn suddenly.

const FADE_S = 0.6; // duration of fading out, and again of fading in; chosen by eye
/**
 * An aircraft that would move or turn further than this between two frames fades instead. `minM` is always allowed,
 * however short the time between the frames.
 */
const REACH = { minM: 5, groundMps: 100, airMps: 350, turnRad: 1.2 };
/** After a longer pause, the aircraft jumps without fading, because the user no longer remembers where it was. */
const MAX_PAUSE_S = 2;

export type Relocated = {
  /** Render time at which the aircraft began to fade out. Undefined unless it is being moved to a new position. */
  relocatedAt?: number | undefined;
  /** Velocity before the fade, m/s. */
  movedX?: number;
  movedZ?: number;
};

type Drawn = { position: { x: number; z: number }; rotation: { y: number } };

/**
 * Starts or continues the fade of a visible aircraft. Returns true while it fades out. The caller must then not move it
 * to `pose`, because it continues on its old path at its previous velocity. `time` is the render time, and `elapsed`
 * the time since the last frame.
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
    // Only normal movement is stored: no jump to a corrected position, and none after a long pause.
    aircraft.movedX = movedX / elapsed;
    aircraft.movedZ = movedZ / elapsed;
  }
  return isFadingOut;
}

/** Returns the opacity of an aircraft: from 1 to 0 at the old position, and back to 1 at the new one. */
export const relocationOpacity = ({ relocatedAt }: Relocated, time: number): number =>
  relocatedAt === undefined ? 1 : Math.min(1, Math.abs(time - relocatedAt - FADE_S) / FADE_S);
