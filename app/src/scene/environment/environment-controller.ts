// Not built yet: sun, sky and weather. The scene keeps the fixed light of a clear day.
import type { DirectionalLight, HemisphereLight, PerspectiveCamera, Scene, Vector3, WebGLRenderer } from 'three';
import type { AirportSceneData } from '../scene-data';
import type { SceneModel } from '../scene-model';

export type EnvironmentController = {
  update(dt: number): void;
  /** The server's time. */
  now(): Date;
  refresh(): void;
  setLightingEnabled(on: boolean): void;
  isLightingEnabled(): boolean;
  isNight(): boolean;
};

export type EnvironmentOptions = {
  scene: Scene;
  renderer: WebGLRenderer;
  camera: PerspectiveCamera;
  ambient: HemisphereLight;
  sun: DirectionalLight;
  airport: SceneModel;
  data: AirportSceneData;
  focus: Vector3;
  onOpen(): void;
};

export function createEnvironmentController(_options: EnvironmentOptions): EnvironmentController {
  return {
    update() {},
    now: () => new Date(),
    refresh() {},
    setLightingEnabled() {},
    isLightingEnabled: () => true,
    isNight: () => false,
  };
}
