import type { AircraftPose } from '../aircraft-pose';
import { wrapAngle } from '../motion-units';

// Now and then a report shows an aircraft so far from where it was drawn that no way leads there: after a long silence,
// or when a model guessed wrong. It then fades out at the wrong place and in at the right one, and doesn't leap. So does
// one that proves to point another way.

const FADE_S = 0.6; // each way, by eye
/** No aircraft gets further than this between two frames. */
const REACH = { minM: 5, groundMps: 100, airMps: 350, turnRad: 1.2 };
/** After a longer pause nobody remembers where an aircraft was. */
const MAX_PAUSE_S = 2;

export type Relocated = {
  /** Render clock: since when it fades out at a wrong place and in at the right one. */
  relocatedAt?: number | undefined;
  /** m/s at which it moved before. */
  movedX?: number;
  movedZ?: number;
};

type Drawn = { position: { x: number; z: number }; rotation: { y: number } };

/**
 * Whether a visible aircraft stays behind its pose in this frame. It then fades out where it was drawn, and moves
 * on as before: nobody stands in the sky. `time` is the render clock and `elapsed` how far that has gone since it was
 * drawn last.
 */
export function staysBehind(
  aircraft: Relocated,
  { position: place, rotation }: Drawn,
  pose: AircraftPose,
  time: number,
  elapsed: number,
): boolean {
  const since = time - (aircraft.relocatedAt ?? Number.NEGATIVE_INFINITY);
  if (since >= 2 * FADE_S) {
    const reach = REACH.minM + (pose.ground ? REACH.groundMps : REACH.airMps) * elapsed;
    const isElsewhere = Math.hypot(pose.position[0] - place.x, pose.position[2] - place.z) > reach;
    const hasTurned = pose.yaw !== null && Math.abs(wrapAngle(pose.yaw - rotation.y)) > REACH.turnRad;
    aircraft.relocatedAt = elapsed < MAX_PAUSE_S && (isElsewhere || hasTurned) ? time : undefined;
  }
  if (aircraft.relocatedAt !== undefined && time - aircraft.relocatedAt < FADE_S) {
    place.x += (aircraft.movedX ?? 0) * elapsed;
    place.z += (aircraft.movedZ ?? 0) * elapsed;
    return true;
  }
  // The step from a wrong place to the right one, or over a pause, is no speed to fly on with.
  if (aircraft.relocatedAt === undefined && elapsed > 0 && elapsed < MAX_PAUSE_S) {
    aircraft.movedX = (pose.position[0] - place.x) / elapsed;
    aircraft.movedZ = (pose.position[2] - place.z) / elapsed;
  }
  return false;
}

/** From 1 down to 0, where the model changes places, and up again; 1 for an aircraft that is where it belongs. */
export const relocationOpacity = ({ relocatedAt }: Relocated, time: number): number =>
  relocatedAt === undefined ? 1 : Math.min(1, Math.abs(time - relocatedAt - FADE_S) / FADE_S);
