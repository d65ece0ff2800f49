// Not built yet: lost aircraft keep their look.
import type { Object3D } from 'three';
import type { AircraftPose } from './aircraft-pose';
import type { ObservedAircraft } from './observed-aircraft';

/** `time` in seconds of the page clock. */
export function rememberLastPosition(_aircraft: ObservedAircraft, _time: number): void {}
export function clearLastPosition(
  _aircraft: Pick<ObservedAircraft, 'lastPositionPose' | 'continuationEndedAt'>,
): void {}
export function lastPositionPoseOf(_aircraft: ObservedAircraft, _bearing: number): AircraftPose {
  throw new Error('not built yet');
}
export function ghostPose(pose: AircraftPose): AircraftPose {
  return { ...pose };
}
export function setLastPositionGhost(_object: Object3D, _lost: boolean, _opacity = 1): void {}
