// Runs in a watched airport page before its own scripts.

import type { Object3D } from 'three';
import { createSceneWatch } from './scene-watch';

export type WatchedScene = Window & {
  /** Flight codes by the aircraft's addresses, from the responses that the page has received. */
  flightCodes: Record<string, string>;
  stands: number[][];
  sceneWatch?: ReturnType<typeof createSceneWatch>;
  checkedFrames: number;
  /** True from the first screenshot on. Until then, frames are checked but not drawn. */
  isDrawing: boolean;
};
type Renderer = { render?(scene: Object3D, camera: unknown): void };

const page = Object.assign(window, {
  flightCodes: {},
  stands: [] as number[][],
  checkedFrames: 0,
  isDrawing: false,
}) as WatchedScene;
let startedAt = 0;

function flightCodeOf({ userData, parent, id }: Object3D): string | undefined {
  if (userData['flightId']) return page.flightCodes[userData['flightId']];
  // Scheduled aircraft and their labels are added and removed together, so they have the same index.
  const index = parent!.children.findIndex((model) => model.id === id);
  const label = document.querySelectorAll('.map-label.parked:not(.apron-shuttle)')[index];
  return label?.textContent?.split(' · ')[0];
}

/**
 * Checks the aircraft in each frame, and skips the drawing. Without a graphics card, drawing would stop the page for a
 * second in every frame.
 */
function checkFrames(renderer: Renderer): void {
  const draw = renderer.render?.bind(renderer);
  if (!draw) return;
  renderer.render = (scene, camera) => {
    const group = scene.children.find(({ userData }) => 'effectQuality' in userData);
    const isReady = group && document.querySelector('[data-scene-ready]');
    if (!isReady || page.isDrawing) draw(scene, camera);
    if (!isReady) return;
    startedAt ||= performance.now();
    page.sceneWatch ??= createSceneWatch({ group, flightCodeOf, stands: page.stands });
    page.sceneWatch.check((performance.now() - startedAt) / 1000);
    page.checkedFrames += 1;
  };
}

// three.js announces its renderer to this event target. The script for screenshots uses it, too, and may have created
// it.
const devtools = window as { __THREE_DEVTOOLS__?: EventTarget };
devtools.__THREE_DEVTOOLS__ ??= new EventTarget();
devtools.__THREE_DEVTOOLS__.addEventListener('observe', (event) =>
  checkFrames((event as CustomEvent<Renderer>).detail),
);
