// Not built yet: keeping taxiing aircraft on the pavement. Poses pass unchanged, and no report is blended in.
import type { AirportSceneData } from '../../scene/scene-data';
import type { AircraftPose } from './aircraft-pose';
import { type ObservedAircraft, observedMotionPose } from './observed-track';

export type GroundGuideState = {
  stamp: string;
  time: number;
  distance: number;
  speed: number;
  point: [number, number];
  yaw: number;
};

export type GroundObservationJoin = {
  stamp: number;
  offset: [number, number, number];
  yaw: number;
  duration: number;
  elapsed: number;
  lastTime: number;
  unaligned: boolean;
};

export type GroundGuide = {
  update(
    aircraft: ObservedAircraft,
    pose: AircraftPose | null,
    options: { time: number; dt?: number; lost?: boolean },
  ): AircraftPose | null;
};

export function createGroundGuide(_data: AirportSceneData): GroundGuide {
  return { update: (_aircraft, pose) => pose };
}

export function blendGroundObservation(
  aircraft: ObservedAircraft,
  time: number,
  bearing: number,
  _dt: number,
  _now: number,
): AircraftPose | null {
  return observedMotionPose(aircraft, time, bearing);
}
