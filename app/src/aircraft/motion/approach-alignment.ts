// Not built yet: no approach is matched, and no pose is lifted.
import type { AirportSceneData, PlanPoint, SceneFeature } from '../../scene/scene-data';
import type { AircraftPose } from './aircraft-pose';
import type { ObservedAircraft } from './observed-aircraft';

export type RunwayApproachMatch = {
  runway: SceneFeature;
  /** The end that the aircraft approaches, and the direction along the runway from there. */
  threshold: PlanPoint;
  u: PlanPoint;
  length: number;
  /** Metres from the threshold; negative before it. */
  along: number;
  lateral: number;
  displaced: number;
  touchdownDistance: number;
  /** From 0 to 1: how surely the aircraft is on this approach. */
  weight: number;
};

export function matchApproachRunway(
  _data: AirportSceneData,
  _pose: AircraftPose,
  _aircraft: ObservedAircraft,
): RunwayApproachMatch | null {
  return null;
}
export function correctApproachHeight<P extends AircraftPose | null | undefined>(
  _data: AirportSceneData,
  pose: P,
  _aircraft: ObservedAircraft,
): P {
  return pose;
}
