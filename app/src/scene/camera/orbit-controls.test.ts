// @vitest-environment happy-dom
import { PerspectiveCamera, Vector3 } from 'three';
import { beforeEach, expect, test, vi } from 'vitest';
import { createGestureAdapter } from './gestures';
import { SceneControls } from './orbit-controls';

/**
 * Drives the camera controls and the gesture adapter with synthetic pointer, wheel and click
 * events, then checks where the camera ends up. Every test shares the variables below, which are
 * rebuilt before each one. Time is the plain number `now`: it feeds the controls' clock and is
 * stamped on the pointer and click events, so a test advances it by hand. Handlers only store
 * pending movement, so `controls.update()` has to run before the camera's position says anything.
 */
const HEIGHT_PX = 800;
let now: number;
let canvas: HTMLElement;
let label: HTMLElement;
let camera: PerspectiveCamera;
let controls: SceneControls;
let onManipulate: () => void;

function pointer(type: string, id: number, x: number, y: number, options: PointerEventInit = {}, on = canvas): void {
  const init = { pointerId: id, clientX: x, clientY: y, pointerType: 'touch', bubbles: true, cancelable: true };
  on.dispatchEvent(timed(new PointerEvent(type, { ...init, ...options })));
}
const mouse = { pointerType: 'mouse' };
/**
 * An event's own `timeStamp` is read-only and comes from the real clock, so a property on the
 * event itself hides it.
 */
const timed = <Made extends Event>(event: Made) => Object.defineProperty(event, 'timeStamp', { value: now });
const click = (x: number, y: number, button = 0) => timed(new MouseEvent('click', { clientX: x, clientY: y, button }));
const distance = () => camera.position.distanceTo(controls.target);

function connect() {
  const labelRoot = document.getElementById('labels');
  return createGestureAdapter({ element: canvas, controls, labelRoot, onManipulate });
}

beforeEach(() => {
  document.body.innerHTML = '<canvas></canvas><div id="labels"><button>A1</button></div>';
  canvas = document.querySelector('canvas')!;
  label = document.querySelector('button')!;
  // Nothing is laid out here, so the height must be supplied. The controls divide by it: 800 px
  // for a full turn makes 200 px a quarter turn.
  Object.defineProperty(canvas, 'clientHeight', { value: HEIGHT_PX });
  // The controls capture a pointer before they store it, and the ids used here belong to no real
  // pointer. As this stub redirects nothing, tests must send captured moves to the canvas
  // themselves.
  canvas.setPointerCapture = () => {};
  now = 0;
  camera = new PerspectiveCamera(38, 1, 5, 22_000);
  // This is 1000 from the target at the origin (600² + 800² = 1000²), with azimuth 0. Many
  // expected values below rest on it.
  camera.position.set(0, 600, 800);
  controls = new SceneControls(camera, canvas, () => now);
  Object.assign(controls, { enableDamping: true, dampingFactor: 0.08, minDistance: 90, maxDistance: 12_000 });
  controls.update();
  onManipulate = vi.fn();
});

test('dragging across the height of the view rotates the camera once, and the damping is the same at any frame rate', () => {
  const turnAfter = (frameMs: number) => {
    camera.position.set(0, 600, 800);
    controls.clearMotion();
    controls.update();
    pointer('pointerdown', 1, 0, 0, mouse);
    // Moving 200 px to the left leaves a pending turn of 200 × 2π / 800 = π/2.
    pointer('pointermove', 1, -HEIGHT_PX / 4, 0, mouse);
    pointer('pointerup', 1, -HEIGHT_PX / 4, 0, mouse);
    const angles: number[] = [];
    for (let time = 0; time < 3000; time += frameMs) {
      now += frameMs;
      controls.update();
      // Both frame lengths divide 200 and 3000 exactly, so both runs are sampled at the same
      // moments. A length such as 16 would miss them.
      if (time + frameMs === 200 || time + frameMs === 3000) angles.push(controls.getAzimuthalAngle());
    }
    return angles;
  };
  const [smooth, smoothEnd] = turnAfter(10);
  const [rough, roughEnd] = turnAfter(50);
  expect(smooth).toBeLessThan(Math.PI / 2);
  // Twenty steps of 0.6 frames and four steps of 3 frames both leave 0.92 ** 12, about 37 %, of
  // the turn.
  expect(rough).toBeCloseTo(smooth!, 6);
  expect(smoothEnd).toBeCloseTo(Math.PI / 2, 3);
  expect(roughEnd).toBeCloseTo(Math.PI / 2, 3);
  expect(distance()).toBeCloseTo(1000);
});

test('a view at rest keeps exactly the same position, even at its limits', () => {
  controls.minPolarAngle = 0.7;
  controls.maxDistance = 900;
  // Nothing is pending, but 1000 is beyond the new maximum, so this update pulls the camera in to
  // 900.
  controls.update();
  const before = [...camera.position.toArray(), ...camera.quaternion.toArray()];
  for (let frame = 0; frame < 60; frame++) {
    now += 16;
    controls.update();
  }
  // The comparison is exact on purpose. Converting the position to angles and back in every frame
  // could change its last digits, so `update` must leave a resting camera's position alone.
  expect([...camera.position.toArray(), ...camera.quaternion.toArray()]).toEqual(before);
  expect(distance()).toBeCloseTo(900);
});

test('dragging with the right mouse button moves the view across the ground', () => {
  controls.enableDamping = false;
  pointer('pointerdown', 1, 0, 0, { ...mouse, button: 2 });
  // The button is read only at the press. At this distance a pixel is about 0.86 m, so the target
  // goes to about x = -86, z = -43.
  pointer('pointermove', 1, 100, 50, mouse);
  controls.update();
  expect(controls.target.x).toBeLessThan(0);
  expect(controls.target.z).toBeLessThan(0);
  expect(controls.target.y).toBe(0);
  expect(distance()).toBeCloseTo(1000);
});

test('spreading two fingers zooms in; the finger that remains afterwards moves nothing', () => {
  connect();
  pointer('pointerdown', 1, 100, 100);
  pointer('pointerdown', 2, 200, 100);
  pointer('pointermove', 2, 300, 100);
  controls.update();
  // The finger distance doubles from 100 to 200 px, and the touch zoom speed of 0.85 becomes the
  // exponent: about 555.
  expect(distance()).toBeCloseTo(1000 / 2 ** 0.85);
  pointer('pointerup', 2, 300, 100);
  const before = camera.position.clone();
  pointer('pointermove', 1, 400, 300);
  controls.update();
  expect(camera.position).toEqual(before);
  pointer('pointerdown', 2, 500, 300); // 100 px apart, wherever the first one has moved meanwhile
  pointer('pointermove', 2, 450, 300);
  controls.update();
  // Halving 100 px to 50 undoes the first zoom exactly. With the first finger still remembered at
  // (100, 100), the ratio would be about 447 to 403 instead.
  expect(distance()).toBeCloseTo(1000);
});

test.each([
  ['a name', 'the scene'],
  ['the scene', 'a name'],
  ['a name', 'a name'],
])('a pinch works with one finger on %s and one on %s', (first, second) => {
  connect();
  const place = (name: string) => (name === 'a name' ? label : canvas);
  pointer('pointerdown', 1, 100, 100, {}, place(first));
  pointer('pointerdown', 2, 200, 100, {}, place(second));
  pointer('pointermove', 2, 150, 100); // captured, so it goes to the canvas
  controls.update();
  // Halving the finger distance gives 1000 × 2 ** 0.85, about 1802. With only one finger in the
  // gesture it would stay at 1000.
  expect(distance()).toBeGreaterThan(1500);
});

test.each(['touch', 'mouse'])('dragging a label by %s moves the view and does not select the label', (pointerType) => {
  connect();
  const opened = vi.fn();
  label.addEventListener('click', opened);
  const azimuth = () => {
    controls.update();
    return controls.getAzimuthalAngle();
  };
  const drag = (type: string, x: number, on: HTMLElement) =>
    pointer(type, 1, x, 100, { pointerType, buttons: type === 'pointerup' ? 0 : 1 }, on);
  controls.enableDamping = false;
  drag('pointerdown', 100, label);
  // 4 px is within the tap limit of both pointer types, so the view stays still and the click must
  // reach the label.
  drag('pointermove', 104, label);
  expect(azimuth()).toBe(0);
  drag('pointerup', 104, label);
  label.dispatchEvent(timed(new MouseEvent('click', { bubbles: true })));
  expect(opened).toHaveBeenCalledOnce();

  drag('pointerdown', 100, label);
  canvas.dispatchEvent(new FocusEvent('blur')); // a mouse press gives the label the focus
  drag('pointermove', 110, label);
  drag('pointermove', 200, canvas); // captured
  // At the touch rotation speed of 0.45, the 90 px from 110 to 200 alone turn the view by about
  // 0.32, so the limit holds whether or not the first 10 px count.
  expect(azimuth()).toBeLessThan(-0.3);
  expect(onManipulate).toHaveBeenCalledOnce();
  drag('pointerup', 200, canvas);
  label.dispatchEvent(timed(new MouseEvent('click', { bubbles: true })));
  expect(opened).toHaveBeenCalledOnce();
});

test('the wheel also zooms while it is over a label', () => {
  connect();
  const turn = (on: HTMLElement) => {
    const event = new WheelEvent('wheel', { deltaY: -100, bubbles: true, cancelable: true });
    on.dispatchEvent(event);
    // 5000 ms are 300 frames, enough for damping to finish practically the whole zoom in one
    // update, to about 950.
    now += 5000;
    controls.update();
    return [distance(), event.defaultPrevented];
  };
  const [beside] = turn(canvas);
  camera.position.setLength(1000);
  const [over, isKept] = turn(label);
  expect(over).toBeCloseTo(beside as number);
  expect(isKept).toBe(true);
  expect(onManipulate).toHaveBeenCalledTimes(2);
});

test('when the controls refuse a finger on a label, the gesture ends', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  connect();
  pointer('pointerdown', 1, 100, 100);
  // Replaced only now, so that the first finger joins normally and the second one fails before it
  // is stored.
  canvas.setPointerCapture = () => {
    throw new DOMException('gone', 'NotFoundError');
  };
  pointer('pointerdown', 2, 200, 100, {}, label);
  pointer('pointermove', 1, 300, 300);
  // The camera moves only in `update`, so this is still the position from before the finger's
  // move.
  const before = camera.position.clone();
  controls.update();
  expect(camera.position).toEqual(before);
  expect(controls.enableDamping).toBe(true);
  expect(warn).toHaveBeenCalledOnce();
});

// The rows sit on both sides of each limit: 5 px of movement for a mouse and 8 for a finger, a
// click up to 12 px from the release (8 to 20 passes, 0 to 13 does not), and less than 700 ms
// after it.
test.each([
  { of: 'a still mouse press', type: 'mouse', moved: 5, clickAt: 5, after: 0, taps: true },
  { of: 'a mouse press that moved 6 px', type: 'mouse', moved: 6, clickAt: 6, after: 0, taps: false },
  { of: 'a finger that moved 8 px', type: 'touch', moved: 8, clickAt: 20, after: 699, taps: true },
  { of: 'a finger that moved 9 px', type: 'touch', moved: 9, clickAt: 9, after: 0, taps: false },
  { of: 'a click too far from the release', type: 'touch', moved: 0, clickAt: 13, after: 0, taps: false },
  { of: 'a late click', type: 'touch', moved: 0, clickAt: 0, after: 700, taps: false },
  {
    of: 'a click that a busy page hears of late',
    type: 'touch',
    moved: 0,
    clickAt: 0,
    after: 9,
    busyMs: 2000,
    taps: true,
  },
  { of: 'the right button', type: 'mouse', moved: 0, clickAt: 0, after: 0, button: 2, taps: false },
])('$of counts as a tap: $taps', ({ type, moved, clickAt, after, button = 0, busyMs = 0, taps }) => {
  const gestures = connect();
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => now);
  pointer('pointerdown', 1, 0, 0, { pointerType: type, button });
  now += 5000; // the duration of the press does not matter
  pointer('pointermove', 1, moved, 0, { pointerType: type });
  pointer('pointerup', 1, moved, 0, { pointerType: type, button });
  now += after;
  // The click gets its time stamp here, before `busyMs` passes. In the busy row it is 9 ms after
  // the release by its stamp, but 2009 ms by the clock when it is handled.
  const ending = click(clickAt, 0, button);
  now += busyMs;
  expect(gestures.takeTap(ending)).toBe(taps);
  clock.mockRestore();
  expect(gestures.takeTap(click(clickAt, 0, button))).toBe(false); // each tap counts only once
  expect(onManipulate).toHaveBeenCalledTimes(moved > 8 || (type === 'mouse' && moved > 5) ? 1 : 0);
});

test('two fingers are never a tap, and the settings for touch end with the gesture or when the page is hidden', () => {
  const gestures = connect();
  pointer('pointerdown', 1, 0, 0);
  expect(controls.enableDamping).toBe(false);
  pointer('pointerdown', 2, 50, 0);
  pointer('pointerup', 1, 0, 0);
  expect(controls.rotateSpeed).toBe(0.45);
  pointer('pointerup', 2, 50, 0);
  expect(controls).toMatchObject({ enableDamping: true, rotateSpeed: 1, zoomSpeed: 1 });
  // The click matches the last release in place and time, so only the second finger can rule it
  // out.
  expect(gestures.takeTap(click(50, 0))).toBe(false);

  pointer('pointerdown', 3, 0, 0);
  // Unlike the canvas losing focus during a label drag, this ends the gesture, and finger 3 is
  // ignored although it was not lifted.
  window.dispatchEvent(new Event('blur'));
  expect(controls.enableDamping).toBe(true);
  pointer('pointermove', 3, 90, 0);
  const before = camera.position.clone();
  controls.update();
  expect(camera.position).toEqual(before);
});

test('in pan mode one finger moves the view instead of rotating it', () => {
  connect().setPanMode(true);
  pointer('pointerdown', 1, 0, 0);
  pointer('pointermove', 1, 100, 0);
  controls.update();
  // Camera and target shift by the same amount and the azimuth is 0, so their x stays equal.
  expect(controls.target).toEqual(new Vector3(camera.position.x, 0, 0));
  expect(controls.target.x).toBeLessThan(-50);
});
