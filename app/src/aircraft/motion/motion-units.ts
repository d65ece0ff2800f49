import { MAX_STEP_S } from '../../runtime/page/frame-time';

export const KMH_PER_MPS = 3.6;
/** Metres a second in a foot a minute. */
export const MPS_PER_FPM = 0.3048 / 60;

/** A time step that can be trusted: none when it is not finite, and no jump after a page has hung. */
export const clampTimeStep = (dt: number, maxS = MAX_STEP_S): number =>
  Number.isFinite(dt) ? Math.min(maxS, Math.max(0, dt)) : 0;

/** Both ends of a cubic way together, in its mean speeds: with steeper ones it would lead back. */
export const STEEPEST_ENDS = 3;

/** How far it is after a share `f` of the seconds for one who leaves, goes on the whole and comes at such speeds. */
export const cubicDistance = (f: number, seconds: number, leaves: number, mean: number, comes: number): number =>
  seconds * f * ((1 - f) ** 2 * leaves + f * (3 - 2 * f) * mean - f * (1 - f) * comes);

/** An angle, or a difference of two, brought into (−π, π]. */
export const wrapAngle = (radians: number): number => Math.atan2(Math.sin(radians), Math.cos(radians));

/** A course clockwise from north as a yaw of the scene, whose x axis the airport's bearing turns. */
export const yawOfHeading = (courseDeg: number, bearingDeg: number): number =>
  ((bearingDeg - courseDeg) * Math.PI) / 180;

export const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value);

/** Turns from one angle towards another, the short way round and by `max` at the most. */
export const turnTowards = (from: number, to: number, max: number): number =>
  wrapAngle(from + Math.max(-max, Math.min(max, wrapAngle(to - from))));
