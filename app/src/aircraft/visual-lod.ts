// Not built yet: far models keep their full detail.
import type { Object3D, PerspectiveCamera } from 'three';
import type { RenderProfile } from '../scene/render-profile';

/** Objects with the same kind and key share their simplified shape. `extent` is the largest dimension in metres. */
export type VisualLodSpec = { kind?: string; key?: string; extent?: number };

export function registerVisualLod<T extends Object3D>(object: T, _spec: VisualLodSpec = {}): T {
  return object;
}

export type VisualLodManager = { update(nowMs: number): void; dispose(): void; readonly stats: object };

export function createVisualLodManager(_options: {
  root: Object3D;
  camera: PerspectiveCamera;
  profile(): RenderProfile;
  height(): number;
  isFocused(object: Object3D): boolean;
}): VisualLodManager {
  return { update() {}, dispose() {}, stats: {} };
}
