// Not built yet: far models keep their full detail.
import type { Object3D } from 'three';

/** Objects with the same kind and key share their simplified shape. `extent` is the largest dimension in metres. */
export type VisualLodSpec = { kind?: string; key?: string; extent?: number };

export function registerVisualLod<T extends Object3D>(object: T, _spec: VisualLodSpec = {}): T {
  return object;
}
