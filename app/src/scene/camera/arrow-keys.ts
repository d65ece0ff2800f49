import { type PerspectiveCamera, Vector3 } from 'three';
import { queryMouse } from './gestures';
import type { SceneControls } from './orbit-controls';

// `share` is a part of the distance between camera and target, the limits are in metres
const KEY_STEP = { share: 0.018, min: 0.5, max: 120 };
/** Directions in which the keys move the view: forwards and to the right. */
const ARROWS: Record<string, readonly [forward: number, right: number]> = {
  ArrowUp: [1, 0],
  ArrowDown: [-1, 0],
  ArrowRight: [0, 1],
  ArrowLeft: [0, -1],
};
/** Elements that use the arrow keys themselves. */
const OWN_ARROWS = [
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
  const mouse = queryMouse();
  const forward = new Vector3();
  const step = new Vector3();

  window.addEventListener('keydown', (event) => {
    const arrow = ARROWS[event.key];
    if (!arrow || !mouse.matches || !controls.enabled || event.defaultPrevented) return;
    if (event.altKey || event.ctrlKey || event.metaKey || document.querySelector('dialog[open]')) return;
    if (event.target instanceof Element && event.target.closest(OWN_ARROWS)) return;
    event.preventDefault();
    onManipulate();
    controls.dispatchEvent({ type: 'start' });

    forward.copy(controls.target).sub(camera.position).setY(0);
    // the camera looks straight down
    if (forward.lengthSq() < 1e-6) forward.set(0, 1, 0).applyQuaternion(camera.quaternion).setY(0);
    if (forward.lengthSq() < 1e-6) forward.set(0, 0, -1);
    forward.normalize();
    const distance = camera.position.distanceTo(controls.target);
    const metres = Math.min(Math.max(distance * KEY_STEP.share, KEY_STEP.min), KEY_STEP.max);
    const [ahead, aside] = arrow;
    step.set(ahead * forward.x - aside * forward.z, 0, ahead * forward.z + aside * forward.x).multiplyScalar(metres);
    camera.position.add(step);
    controls.target.add(step);
    controls.update();
  });
  return mouse;
}
