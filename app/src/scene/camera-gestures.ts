// Not built yet: taps, pan mode and arrow keys.
import type { PerspectiveCamera } from 'three';
import type { SceneControls } from './orbit-controls';

export type GestureAdapter = {
  readonly panMode: boolean;
  setPanMode(on: boolean): void;
  cancel(): void;
  /** Whether a click ends a tap, which then counts once. */
  takeTap(click: MouseEvent): boolean;
  dispose(): void;
};

export function createGestureAdapter(_options: {
  element: HTMLElement;
  controls: SceneControls;
  labelRoot: HTMLElement | null;
  onManipulate(): void;
}): GestureAdapter {
  return { panMode: false, setPanMode() {}, cancel() {}, takeTap: () => false, dispose() {} };
}

/** Returns the query for a device with a mouse, on which the arrow keys pan. */
export function bindKeyboardPanning(
  _camera: PerspectiveCamera,
  _controls: SceneControls,
  _options: { onManipulate(): void },
): MediaQueryList {
  return matchMedia('(any-hover: hover) and (any-pointer: fine)');
}

export function updateGestureHint(_pan = false): void {}
