// Not built yet: vehicles and crews around parked aircraft. There are none, and nothing of theirs is in the way.
import type { Camera, Object3D } from 'three';
import type { Footprint } from '../../aircraft/placement/footprints';
import type { StandPlacer } from '../../aircraft/placement/stand-placement';
import type { AirportSceneData } from '../../scene/contracts/scene-data';

export type GroundServices = {
  /** `everyone`: reported and parked aircraft. `now` on the page clock. */
  update(everyone: readonly object[], now: number): void;
  updateLabels(show: boolean): void;
  /** What a parked aircraft must keep clear of; `owner` is "parked:" and its key. */
  obstaclesFor(owner: string): readonly Footprint[];
  dispose(): void;
};

export type GroundServicesOptions = {
  group: Object3D;
  camera: Camera;
  data: AirportSceneData;
  standLayout: StandPlacer;
  moveCamera(point: readonly [number, number, number], distance?: number): void;
  onGate(gate: string): void;
  onClose(): void;
  isNight(): boolean;
  isLightingEnabled(): boolean;
  /** The user picked a shuttle bus of the apron. */
  onSelect(id: string): void;
};

const NO_OBSTACLES: readonly Footprint[] = [];

export function createGroundServices(_options: GroundServicesOptions): GroundServices {
  return { update() {}, updateLabels() {}, obstaclesFor: () => NO_OBSTACLES, dispose() {} };
}
