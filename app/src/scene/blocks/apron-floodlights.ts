// Not built yet: lamps that follow the view over the apron. None are lit.
import type { Camera, Vector3 } from 'three';
import type { SceneModel } from '../scene-model';

export type ApronFloodlights = {
  update(dt: number, light: { night: boolean; enabled: boolean }): void;
  dispose(): void;
};

export function createApronFloodlights(_options: {
  airport: SceneModel;
  camera: Camera;
  focus: Vector3;
  budget?: number;
}): ApronFloodlights {
  return { update() {}, dispose() {} };
}
