// Runs in a watched airport page before its own scripts.

import type { Object3D } from 'three';
import { createSceneWatch } from './scene-watch';

export type WatchedScene = Window & {
  /** Flight code for each transponder address, from the responses that the page has received. */
  flightCodes: Record<string, string>;
  stands: number[][];
  sceneWatch?: ReturnType<typeof createSceneWatch>;
  checkedFrames: number;
  /** True from the first screenshot on. Until then, frames are checked but not drawn. */
  isDrawing: boolean;
};
type Renderer = { render?(scene: Object3D, camera: unknown): void };

/** Name of the group that contains all aircraft, both reported and scheduled ones. */
const AIRCRAFT_GROUP = 'Observed ADS-B aircraft';

const watchedWindow = Object.assign(window, {
  flightCodes: {},
  stands: [] as number[][],
  checkedFrames: 0,
  isDrawing: false,
}) as WatchedScene;
let startedAt = 0;

function flightCodeOf(aircraft: Object3D): string | undefined {
  const { flightId: reportedFlightId } = aircraft.userData;
  return reportedFlightId ? watchedWindow.flightCodes[reportedFlightId] : readFlightCodeFromLabel(aircraft);
}

/** Returns the flight code of a parked aircraft. Only its label has the code. Undefined if it has been removed. */
function readFlightCodeFromLabel({ userData }: Object3D): string | undefined {
  const labels = document.querySelectorAll<HTMLElement>('.map-label.parked');
  const label = [...labels].find(({ dataset }) => dataset['flightKey'] === userData['boardingKey']);
  return label?.textContent.split(' · ')[0];
}

/**
 * Makes the renderer check the aircraft in each frame, and skip the drawing. Without a graphics card, drawing would
 * stop the page for a second in every frame.
 */
function checkSceneInsteadOfDrawing(renderer: Renderer): void {
  const draw = renderer.render?.bind(renderer);
  if (!draw) return;
  renderer.render = (scene, camera) => {
    const aircraftGroup = scene.children.find(({ name }) => name === AIRCRAFT_GROUP);
    const isReady = aircraftGroup && document.querySelector('[data-scene-ready]');
    if (!isReady || watchedWindow.isDrawing) draw(scene, camera);
    if (!isReady) return;
    startedAt ||= performance.now();
    watchedWindow.sceneWatch ??= createSceneWatch({ group: aircraftGroup, flightCodeOf, stands: watchedWindow.stands });
    watchedWindow.sceneWatch.check((performance.now() - startedAt) / 1000);
    watchedWindow.checkedFrames += 1;
  };
}

// three.js announces its renderer to this event target. The script for screenshots uses it, too, and may have created
// it.
const devtools = window as { __THREE_DEVTOOLS__?: EventTarget };
devtools.__THREE_DEVTOOLS__ ??= new EventTarget();
devtools.__THREE_DEVTOOLS__.addEventListener('observe', (event) =>
  checkSceneInsteadOfDrawing((event as CustomEvent<Renderer>).detail),
);
