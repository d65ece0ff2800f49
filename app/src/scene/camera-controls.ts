// Not built yet: the camera buttons, the Escape key and the floor under the camera.
import type { PerspectiveCamera } from 'three';
import type { SceneControls } from './orbit-controls';
import type { SceneContext } from './scene-context';
import type { GroundHeight } from './scene-model';

/** True when it moved anything. */
export function keepCameraAboveTerrain(
  _camera: PerspectiveCamera,
  _controls: SceneControls,
  _heightAt: GroundHeight,
  _options: { clearance?: number; clampTarget?: boolean } = {},
): boolean {
  return false;
}

/** Overviews, zoom, compass, turning, pan mode and the follow bar. */
export function bindCameraButtons(_context: SceneContext): void {}

/** Escape closes the detail card and every panel. */
export function bindEscapeKey(_context: SceneContext): void {}
