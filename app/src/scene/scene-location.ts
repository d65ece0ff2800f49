// Not built yet: the user's place in the scene. It is not shown.
import type { PerspectiveCamera, Scene } from 'three';
import type { AppGeolocation } from '../runtime/device-location';
import type { SceneControls } from './orbit-controls';
import type { AirportSceneData } from './scene-data';
import type { GroundHeight } from './scene-model';

export type DeviceLocationLayer = {
  pauseFollow(): void;
  readonly following: boolean;
  followCamera(controls: SceneControls, dt: number): void;
  update(): void;
  dispose(): void;
};

export type DeviceLocationOptions = {
  geolocation: AppGeolocation | undefined;
  data: AirportSceneData;
  /** Wider land whose bounds also count as on the map. */
  context: unknown;
  scene: Scene;
  camera: PerspectiveCamera;
  height: GroundHeight;
  viewport(): { width: number; height: number };
  toast(text: string): void;
  onOpen(): void;
  onFocus(point: readonly [number, number, number], distance: number): void;
};

export function createDeviceLocationLayer(_options: DeviceLocationOptions): DeviceLocationLayer {
  return { pauseFollow() {}, following: false, followCamera() {}, update() {}, dispose() {} };
}
