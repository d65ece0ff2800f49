// Not built yet: no aircraft has a pose.
import type { AircraftPose, ScenePoint } from './aircraft-pose';
import type { ObservationSample, ObservationTrack, ObservedAircraft, PositionReport } from './observed-aircraft';

export { type AircraftPose, POSE_GROUND_Y } from './aircraft-pose';
export type { ObservationSample, ObservationTrack, ObservedAircraft, PositionReport } from './observed-aircraft';

/** Seconds: the scene shows what was observed this long ago, so that it moves between two reports. */
export const OBSERVATION_DISPLAY_DELAY = 30;

export type TrackEntry = {
  sample: ObservationSample;
  rejected: boolean;
  reason?: 'repeated-horizontal-position' | 'airborne-backwards-position' | 'position-innovation';
  /** The filter was started again here, after a position that did not fit. */
  reacquired: boolean;
  /** m/s; of accepted entries. */
  velocity: ScenePoint;
  /** m² */
  variance: ScenePoint;
};

export type AppendOptions = { observedOnly?: boolean; resetOnDiscontinuity?: boolean };

export function appendObservation(_track: ObservationTrack, _report: PositionReport, _options?: AppendOptions): void {}
export function filteredTrack(_track: ObservationTrack, _bearing: number): { entries: readonly TrackEntry[] } {
  return { entries: [] };
}
/** The raw history, straight from report to report. `into` is filled and returned when given. */
export function interpolatedPose(
  _track: ObservationTrack,
  _time: number,
  _bearing: number,
  _into?: AircraftPose,
): AircraftPose | null {
  return null;
}
export function smoothedPose(
  _track: ObservationTrack,
  _time: number,
  _bearing: number,
  _into?: AircraftPose,
): AircraftPose | null {
  return null;
}
/** The pose to draw. `into` is filled and returned when given. */
export function observedMotionPose(
  _track: ObservationTrack,
  _time: number,
  _bearing: number,
  _into?: AircraftPose,
): AircraftPose | null {
  return null;
}
export function seedMotionOutput(_track: ObservationTrack, _pose: AircraftPose, _time: number, _stamp: number): void {}
export function resetMotion(_track: ObservationTrack): void {}
export function observationKey(_report: Partial<ObservedAircraft>): string {
  return '';
}

export type ObservationDeduper = {
  /** Both in seconds of the server's clock. False for a report to skip. */
  accept(report: PositionReport, now: number): boolean;
  readonly size: number;
};
export function createObservationDeduper(): ObservationDeduper {
  return { accept: () => false, size: 0 };
}

export function advanceRenderClock(_current: number | null | undefined, target: number, _dt: number): number {
  return target;
}
export function createDelayedRenderClock(delay = OBSERVATION_DISPLAY_DELAY) {
  return { advance: (target: number, _nowSeconds: number) => target - delay, reset() {} };
}
export function speedReferenceLabel(_aircraft: Pick<PositionReport, 'speed_reference'>): string {
  return '地速';
}
