import { type PerspectiveCamera, Vector3 } from 'three';
import { queryMouse } from './gestures';
import type { SceneControls } from './orbit-controls';

// How far an arrow key moves the view at a time: `share` of the distance between camera and target, but at least `min`
// and at most `max` metres.
const STEP = { share: 0.018, min: 0.5, max: 120 };
/** Directions in which the keys move the view: forwards and to the right. */
const ARROW_DIRECTIONS: Record<string, readonly [forward: number, right: number]> = {
  ArrowUp: [1, 0],
  ArrowDown: [-1, 0],
  ArrowRight: [0, 1],
  ArrowLeft: [0, -1],
};
/** Elements that use the arrow keys themselves. */
const ARROW_KEY_USERS = [
  'input, textarea, select',
  '[contenteditable]:not([contenteditable="false"])',
  '[role="textbox"], [role="menu"], [role="listbox"]',
  '.search-wrap, .fleet-panel',
  '#flight-list, #layer-panel, #environment-panel, #aircraft-view-panel, #flight-carousel-panel',
].join();

/** Moves the view with the arrow keys on devices with a mouse. Returns the media query for such devices. */
export function bindKeyboardPanning(
  camera: PerspectiveCamera,
  controls: SceneControls,
  { onManipulate }: { onManipulate(): void },
): MediaQueryList {
  const mouseQuery = queryMouse();
  const forward = new Vector3();
  const step = new Vector3();

  window.addEventListener('keydown', (event) => {
    const direction = ARROW_DIRECTIONS[event.key];
    if (!direction || !mouseQuery.matches || !controls.enabled || event.defaultPrevented) return;
    if (event.altKey || event.ctrlKey || event.metaKey || document.querySelector('dialog[open]')) return;
    if (event.target instanceof Element && event.target.closest(ARROW_KEY_USERS)) return;
    event.preventDefault();
    onManipulate();
    controls.dispatchEvent({ type: 'start' });

    forward.copy(controls.target).sub(camera.position).setY(0);
    // if the camera looks straight down, forwards is towards the top of the screen
    if (forward.lengthSq() < 1e-6) forward.set(0, 1, 0).applyQuaternion(camera.quaternion).setY(0);
    if (forward.lengthSq() < 1e-6) forward.set(0, 0, -1);
    forward.normalize();
    const distance = camera.position.distanceTo(controls.target);
    const stepM = Math.min(Math.max(distance * STEP.share, STEP.min), STEP.max);
    const [ahead, toRight] = direction;
    step.set(ahead * forward.x - toRight * forward.z, 0, ahead * forward.z + toRight * forward.x).multiplyScalar(stepM);
    camera.position.add(step);
    controls.target.add(step);
    controls.update();
  });
  return mouseQuery;
}
