// Not built yet: names over the scene. No label is placed.
import type { PerspectiveCamera, Vector3 } from 'three';
import type { SceneContext } from './scene-context';

export type MapLabelEntry = {
  id: string;
  type: string;
  element: HTMLElement;
  position: Vector3;
  /** A train of the national railways. */
  train?: boolean;
};

export type LabelLayout = {
  prepare(nowMs: number): void;
  labels(nowMs: number): void;
  invalidate(): void;
  dispose(): void;
};

export function createLabelLayout(_options: {
  camera: PerspectiveCamera;
  canvas: HTMLCanvasElement;
  focus: Vector3;
}): LabelLayout {
  return { prepare() {}, labels() {}, invalidate() {}, dispose() {} };
}

/** The pass over all registered labels, once a frame; it rests while nothing changed. */
export function createMapLabelPass(_context: SceneContext): () => void {
  return () => {};
}
