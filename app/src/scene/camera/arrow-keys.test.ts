// @vitest-environment happy-dom
import { PerspectiveCamera } from 'three';
import { expect, test, vi } from 'vitest';
import { bindKeyboardPanning } from './arrow-keys';
import { SceneControls } from './orbit-controls';

test('the arrow keys move the view on devices with a mouse, unless another element uses them', () => {
  // One object serves the whole test: the key handler reads `matches` at each press, so changing
  // it further down takes effect without binding again.
  const mouse = { matches: true } as MediaQueryList;
  vi.spyOn(window, 'matchMedia').mockReturnValue(mouse);
  document.body.innerHTML = '<dialog></dialog><input><div id="flight-list"><button></button></div>';
  const camera = new PerspectiveCamera();
  const controls = new SceneControls(camera, document.createElement('canvas'));
  const onManipulate = vi.fn();
  bindKeyboardPanning(camera, controls, { onManipulate });

  const pressAt = (distance: number, key: string, options: KeyboardEventInit = {}, on: Element = document.body) => {
    controls.target.set(0, 0, 0);
    // 0.6 and 0.8 put the camera exactly `distance` from the target, and on its +z side, so
    // forwards is −z.
    camera.position.set(0, distance * 0.6, distance * 0.8);
    on.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...options }));
    // Adding 0 turns −0 into 0, which `toEqual` would otherwise tell apart.
    return controls.target.toArray().map((metres) => Math.round(metres * 100) / 100 + 0);
  };
  expect(pressAt(1000, 'ArrowUp')).toEqual([0, 0, -18]);
  expect(pressAt(1000, 'ArrowRight')).toEqual([18, 0, 0]);
  // 1.8% of 10 m is 0.18 m, which is raised to the minimum of 0.5 m.
  expect(pressAt(10, 'ArrowLeft')).toEqual([-0.5, 0, 0]);
  // 1.8% of 10,000 m is 180 m, which is cut to the maximum of 120 m.
  expect(pressAt(10_000, 'ArrowDown')).toEqual([0, 0, 120]);
  expect(onManipulate).toHaveBeenCalledTimes(4);

  const still = [0, 0, 0];
  expect(pressAt(1000, 'a')).toEqual(still);
  expect(pressAt(1000, 'ArrowUp', { altKey: true })).toEqual(still);
  expect(pressAt(1000, 'ArrowUp', {}, document.querySelector('input')!)).toEqual(still);
  expect(pressAt(1000, 'ArrowUp', {}, document.querySelector('#flight-list button')!)).toEqual(still);
  document.querySelector('dialog')!.setAttribute('open', '');
  expect(pressAt(1000, 'ArrowUp')).toEqual(still);
  // The dialog is closed again so that only the media query can stop the last press.
  document.querySelector('dialog')!.removeAttribute('open');
  Object.assign(mouse, { matches: false });
  expect(pressAt(1000, 'ArrowUp')).toEqual(still);
  // Still four: ignored presses must not report a manipulation either.
  expect(onManipulate).toHaveBeenCalledTimes(4);
});
