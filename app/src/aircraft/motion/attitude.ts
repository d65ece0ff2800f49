// Not built yet: pitch stays as it is.
import type { AircraftPose } from './aircraft-pose';
import type { AttitudePhase } from './attitude-profiles';
import type { ObservationSample, ObservedAircraft } from './observed-aircraft';

export { ATTITUDE_PROFILES, attitudeProfileFor, attitudeTypeOf } from './attitude-profiles';

/** What the attitude of the last frame leaves to the next. */
export type VisualAttitude = {
  /** Radians. */
  pitch: number;
  time: number;
  phase: AttitudePhase;
  touchdownAt: number | null;
  /** The last touchdown that was announced. */
  emittedTouch: string | null;
  /** When a modelled landing was first drawn on the ground. */
  transitionTouchdownAt: number | null;
  transitionSource: string | null;
};

export type AttitudeOptions = {
  model?: string;
  time?: number;
  dt?: number;
  lost?: boolean;
  /** The record to fill and return; a new one without it. */
  into?: AircraftPose;
};

export function observedPitch(
  _report: Pick<ObservationSample, 'on_ground' | 'vertical_rate' | 'speed_kmh'>,
  _designator?: string | null,
): number {
  return 0;
}

export function applyAttitude(_aircraft: ObservedAircraft, pose: AircraftPose, options?: AttitudeOptions): AircraftPose;
export function applyAttitude(
  _aircraft: ObservedAircraft,
  pose: AircraftPose | null | undefined,
  options?: AttitudeOptions,
): AircraftPose | null;
export function applyAttitude(
  _aircraft: ObservedAircraft,
  pose: AircraftPose | null | undefined,
  _options: AttitudeOptions = {},
): AircraftPose | null {
  return pose ?? null;
}
