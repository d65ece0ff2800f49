// @vitest-environment happy-dom
import { Group, type Object3D, PerspectiveCamera, Scene, Vector3 } from 'three';
import { beforeEach, expect, test, vi } from 'vitest';
import { createSceneContext } from '../composition/create-context';
import { findEntity } from '../contracts/entity';
import type { FollowCandidate } from '../contracts/follow-candidate';
import { createMapInstruments } from '../panels/map-instruments';
import type { SceneContext } from '../start/scene-context';
import { bindCameraButtons, bindEscapeKey, keepCameraAboveTerrain } from './controls';
import { solveCameraFraming } from './framing';
import { SceneControls } from './orbit-controls';
import { moveCameraTween, stepCameraTween } from './tween';

/**
 * The document built before each test gets one button for each of these ids, and `click` relies on
 * that because it does not check for a missing element.
 */
const BUTTONS = ['home-view', 'top-view', 'zoom-in', 'zoom-out', 'compass', 'orbit-left', 'orbit-right', 'camera-mode'];
/**
 * The context and the direct calls of `solveCameraFraming` use the same points, so the expected
 * overview poses come from the same input as the real ones.
 */
const FRAMING_POINTS = [
  [-2000, 0, -1000],
  [2000, 0, 1000],
] as const;

/**
 * The one clock of the tests, in milliseconds. `performance.now`, the controls and `frame` all
 * read it, so time passes only when `frame` adds to it.
 */
let now: number;
let context: SceneContext;
let aircraft: Object3D;

const text = (id: string) => document.getElementById(id)!.textContent;
const click = (id: string) => document.getElementById(id)!.click();
const away = () => context.camera.position.distanceTo(context.controls.target);
const isTopLit = () => document.getElementById('top-view')!.classList.contains('active');
/**
 * Rounds to whole metres. Adding 0 turns a rounded -0 into 0, because `toEqual` treats the two as
 * different.
 */
const offset = () => context.camera.position.clone().sub(context.controls.target).round().addScalar(0).toArray();

/** Updates the camera as one frame does. */
function frame(milliseconds: number): void {
  now += milliseconds;
  const { session, camera, controls, follow, intro, overview } = context;
  intro.update(now);
  overview.update(now);
  const movement = follow.update();
  // If the followed entity has moved, the running tween has to move with it before it is stepped.
  // Otherwise it would end where the aircraft was when the tween began.
  if (movement && session.cameraTween) moveCameraTween(session.cameraTween, movement);
  context.motion.updateFollowStatus();
  // A true result means that the tween has reached its end. Clearing it lets later frames leave
  // the camera to the controls.
  if (session.cameraTween && stepCameraTween(session.cameraTween, now, camera, controls.target)) {
    session.cameraTween = null;
  }
  // Comes last, so that the controls work with the position and target that the steps above have
  // written in this frame.
  controls.update();
}

beforeEach(() => {
  now = 0;
  // `startTween` takes its start time from `performance.now`. With the real clock, that time would
  // not fit the `now` that `frame` passes on.
  vi.spyOn(performance, 'now').mockImplementation(() => now);
  document.body.innerHTML = `<canvas></canvas><div id="labels"></div><strong id="view-name"></strong><p id="gesture-hint"></p>
    <div id="follow-status" hidden><button id="restore-follow"><span id="follow-target"></span></button>
    <button id="stop-follow"></button></div>${BUTTONS.map((id) => `<button id="${id}"></button>`).join('')}`;
  const canvas = document.querySelector('canvas')!;
  const camera = new PerspectiveCamera(38, 1.5, 5, 22_000);
  // With the target at the origin, the distance is exactly 1000 m: the square root of 600² + 800².
  // Many expected values below build on this.
  camera.position.set(0, 600, 800);
  const controls = new SceneControls(camera, canvas, () => now);
  Object.assign(controls, { minDistance: 90, maxDistance: 12_000, minPolarAngle: 0.01, maxPolarAngle: 1.49 });

  aircraft = new Group();
  aircraft.userData['profile'] = { length: 38, span: 34, height: 12 };
  aircraft.position.set(1000, 0, 0);
  const terminal = { id: 'T1', kind: 'terminal', name: '第一航廈', center: [100, -200] };
  context = createSceneContext({
    airport: 'RCTP',
    capabilities: { default_scenario: 'current' },
    data: { meta: { name: '桃園國際機場', bearing: 90 } },
    metroData: { stations: [], sources: [] },
    featureIndex: new Map([['T1', terminal]]),
    scene: new Scene(),
    model: { root: new Group(), groups: {}, features: new Map() },
    renderer: { domElement: canvas },
    viewport: { width: 1200, height: 800 },
    framingPoints: FRAMING_POINTS,
    camera,
    controls,
  } as never);
  // The entity below looks into this map on each call. Clearing the map therefore makes its
  // position null and marks it as gone, even for an entity that is already followed.
  const flights = new Map([['A', { id: 'A', object: aircraft, flight_code: 'CI100' }]]);
  context.layers.traffic = {
    flights,
    parked: new Map(),
    followCandidates: () => [{ kind: 'flight', id: 'A', label: 'CI100', available: true }],
    presentationForTarget: () => ({ kind: 'taxi', phase: '滑行' }),
  } as never;
  context.entitySources.push({
    kind: 'flight',
    find: (id) =>
      flights.has(id)
        ? {
            kind: 'flight',
            id,
            viewDistanceM: 500,
            followName: () => 'CI100',
            position: () => flights.get(id)?.object.position ?? null,
            isGone: () => !flights.has(id),
            aircraft: () => aircraft,
            card: () => null,
          }
        : undefined,
  });
});

test('the intro starts at 1.8 times the distance and ends exactly at the initial view', () => {
  const { intro, camera, controls } = context;
  // Set to the present distance, so that the intro has to widen the limit to reach its start at
  // 1800 m.
  controls.maxDistance = 1000;
  const end = camera.position.clone();
  expect(intro.start(now)).toBe(true);
  expect(intro.start(now)).toBe(false);
  expect(away()).toBeCloseTo(1800);
  // The intro starts almost straight above the target, so nearly the whole 1800 m is height. The
  // tilt of 0.015 radians costs only about 0.2 m, which the precision of 0 digits allows.
  expect(intro.heightLift).toBeCloseTo(1800 - 600, 0);
  frame(450);
  // At half of the 900 ms, the approach is 1 - 0.5³ = 0.875, which leaves 1.8 to the power of
  // 0.125, or about 1076 m.
  expect(away()).toBeCloseTo(1000 * 1.8 ** 0.125);
  frame(450);
  expect(camera.position).toEqual(end);
  expect(controls.maxDistance).toBeCloseTo(1000);
  // The intro needs a far plane of only 1800 × 1.4 = 2520 m, so the larger existing value stays
  // throughout.
  expect(camera.far).toBe(22_000);
});

test('an interrupted intro keeps its wider limits until the camera is within the previous ones', () => {
  const { intro, controls } = context;
  controls.maxDistance = 1000;
  intro.start(now);
  frame(100);
  intro.cancel();
  const reached = away();
  // After 100 ms the camera is still about 1511 m away. Going back to 1000 at once would pull it
  // inwards, so the limit stops at the present distance.
  expect(controls.maxDistance).toBeCloseTo(reached);
  frame(100);
  expect(away()).toBeCloseTo(reached);
  click('zoom-in');
  // The target is the origin, so the length of the position is the distance. At 900 m the old
  // limit fits again, and the next `intro.update` restores it.
  context.camera.position.setLength(900);
  frame(16);
  expect(controls.maxDistance).toBe(1000);
});

test('an overview moves to its framing, which is fitted again when the screen rotates', () => {
  const { overview, motion, camera } = context;
  motion.showAirportOverview('perspective');
  frame(600);
  expect(camera.position.toArray()).toEqual(solveCameraFraming(FRAMING_POINTS, { aspect: 1.5 }).position);
  expect(text('view-name')).toBe('桃園國際機場 · 全區視角');
  camera.aspect = 0.5;
  expect(overview.resize(now)).toBe(true);
  expect(away()).toBeCloseTo(solveCameraFraming(FRAMING_POINTS, { aspect: 0.5 }).distance);
  context.controls.addEventListener('start', overview.cancel);
  context.controls.dispatchEvent({ type: 'start' });
  expect(overview.resize(now)).toBe(false);
  expect(() => overview.show('side' as never, now)).toThrow('Unknown overview mode');
});

test('a selected aircraft fills half of the view, even while it moves; moving to a distant point ends the following', () => {
  const { motion, follow, controls, session } = context;
  motion.beginFollow(findEntity(context.entitySources, { kind: 'flight', id: 'A' })!);
  expect(text('view-name')).toBe('CI100');
  // The point is the aircraft's own position, so following goes on and the distance is fitted to
  // the aircraft's size instead of the default 1000 m.
  motion.moveCamera(aircraft.position.toArray());
  frame(500);
  aircraft.position.x += 300;
  frame(500);
  expect(controls.target).toEqual(aircraft.position);
  expect(away()).toBeLessThan(200);
  // The minimum becomes half the fitted distance, but at least 12 m and never more than the
  // previous 90 m.
  expect(controls.minDistance).toBeLessThan(90);
  expect(text('follow-target')).toBe('跟隨中 · CI100');
  expect(document.getElementById('follow-status')!.dataset).toMatchObject({
    followActive: 'true',
    followKind: 'flight',
    presentationKind: 'taxi',
    presentationPhase: '滑行',
  });

  // `moveCamera` has stored this view for the followed aircraft, so it is what the restore button
  // must bring back after the user's changes.
  const view = offset();
  bindCameraButtons(context);
  click('zoom-out');
  click('orbit-left');
  expect(offset()).not.toEqual(view);
  click('restore-follow');
  frame(1000);
  expect(offset()).toEqual(view);

  context.layers.traffic!.flights.clear();
  frame(16);
  expect(text('follow-target')).toBe('跟隨中 · CI100 · 暫無畫面位置');
  // The aircraft no longer has a position, so no point counts as being at the target and the move
  // ends the following. It also restores the minimum distance that the close view had lowered.
  motion.moveCamera([0, 0, 0]);
  expect(follow.target).toBeNull();
  expect(document.getElementById('follow-status')!.hidden).toBe(true);
  frame(1000);
  expect(away()).toBeCloseTo(1000);
  expect(controls.minDistance).toBe(90);
  expect(session.cameraTween).toBeNull();
});

test('a building is followed at its own height, and the top bar shows its name', () => {
  context.motion.beginFollow(findEntity(context.entitySources, { kind: 'feature', id: 'T1' })!);
  context.motion.moveCamera([100, 0, -200], 650);
  frame(1000);
  expect(text('follow-target')).toBe('跟隨中 · 第一航廈');
  expect(context.controls.target).toEqual(new Vector3(100, 0, -200));
  // Only an aircraft gets a fitted distance. For a building, the requested 650 m is kept.
  expect(away()).toBeCloseTo(650);
});

test('the automatic tour moves the camera without a jump, and skips what has no position', () => {
  const { motion, camera, follow, layers } = context;
  const pause = vi.fn();
  const tour = { pause, owns: () => true, overviewTarget: null };
  layers.flightCarousel = tour as never;
  const before = camera.position.clone();
  const candidate = (id: string): FollowCandidate => ({ kind: 'flight', id, label: id, available: true });
  // No entity is found for this id, so the method returns before it touches the current following
  // or the camera.
  expect(motion.selectCarouselCandidate(candidate('gone'))).toBe(false);
  expect(follow.target).toBeNull();
  expect(motion.selectCarouselCandidate(candidate('A'))).toBe(true);
  expect(camera.position).toEqual(before);
  frame(0);
  // No time has passed, so the tween must still be at its start. The tolerance only covers
  // rounding.
  expect(camera.position.distanceTo(before)).toBeLessThan(1e-6);
  expect(text('follow-target')).toBe('輪播中 · CI100');
  expect(pause).not.toHaveBeenCalled();
  // Called outside `asRuntimeChange`, so it counts as the user's action and pauses the tour,
  // unlike the selection above.
  motion.stopFollow();
  expect(pause).toHaveBeenCalled();
  expect(motion.listFollowCandidates().map(({ id }) => id)).toEqual(['A', 'airport', 'airport-top']);
});

test('each camera button moves the camera as it says', () => {
  bindCameraButtons(context);
  click('zoom-in');
  expect(away()).toBeCloseTo(770);
  click('zoom-out');
  // Zooming in multiplies the distance by 0.77 and zooming out by 1.3, so the pair does not cancel
  // out: 770 × 1.3 = 1001.
  expect(away()).toBeCloseTo(1001);
  context.camera.position.set(0, 600, 800);
  click('compass');
  expect(offset()).toEqual([0, 650, 750]); // the scene's +x axis points east
  click('orbit-right');
  // A turn of 30 degrees at constant height: the horizontal 750 m splits into 750 × 0.5 = 375 and
  // 750 × 0.866, rounded to 650.
  expect(offset()).toEqual([375, 650, 650]);
  click('top-view');
  // A precision of -1 allows a difference of just under 5 m, so the height must nearly equal the
  // distance, as in a view from above.
  expect(offset()[1]).toBeCloseTo(away(), -1);
  expect(isTopLit()).toBe(true);
  click('top-view');
  expect(isTopLit()).toBe(false);
  click('top-view');
  click('compass');
  expect(isTopLit()).toBe(false);
  click('camera-mode');
  expect(context.gestures.panMode).toBe(true);
  expect(document.getElementById('camera-mode')!.getAttribute('aria-label')).toBe('切換為旋轉模式');
});

test('the button for the view from above works again after a finger has tilted that view', () => {
  bindCameraButtons(context);
  const updateInstruments = createMapInstruments(context);
  click('top-view');
  frame(600);
  updateInstruments(away());
  expect(isTopLit()).toBe(true);
  context.controls.dispatchEvent({ type: 'start' });
  context.camera.position.set(0, 600, 800);
  updateInstruments(away());
  expect(isTopLit()).toBe(false);
  // The button is a toggle. Had it stayed lit after the tilt, this click would switch the view off
  // instead of looking down again.
  click('top-view');
  expect(offset()[1]).toBeCloseTo(away(), -1);
});

test('Escape closes a dialog first, then panels, and leads back only when nothing is open', () => {
  const panels = '<section id="detail" hidden></section><div id="layer-panel"></div><dialog open></dialog>';
  document.body.insertAdjacentHTML('beforeend', panels);
  bindEscapeKey(context);
  // `dispatchEvent` returns false if a handler has called `preventDefault`, which works only on a
  // cancelable event. So false means that the key was used, and true that it was left to the
  // browser.
  const press = () => document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', cancelable: true }));
  const isPanelHidden = () => document.getElementById('layer-panel')!.hidden;
  expect([press(), isPanelHidden()]).toEqual([true, false]); // the browser closes the dialog
  document.querySelector('dialog')!.open = false;
  // The entries run from left to right: the first press hides the panel, and the second finds
  // nothing open to close.
  expect([press(), isPanelHidden(), press()]).toEqual([false, true, true]);
});

test('the camera stays above the highest ground around it', () => {
  const { camera, controls } = context;
  camera.position.set(0, 12, 50);
  camera.near = 1;
  const cliff = (x: number, z: number) => (x > 2 ? 40 : z > 1e6 ? Number.NaN : 0);
  expect(keepCameraAboveTerrain(camera, controls, cliff)).toBe(true); // the target is at ground level
  expect(controls.target.y).toBe(0.5);
  expect(keepCameraAboveTerrain(camera, controls, cliff)).toBe(false);
  // The reach is half the width of the near plane: 5 × tan(19°) × 1.5. With `near` at 1 it was
  // about 0.5 m, short of the cliff that begins beyond x = 2.
  camera.near = 5; // reaches 2.6 m to each side
  expect(keepCameraAboveTerrain(camera, controls, cliff, { clampTarget: false })).toBe(true);
  // The camera ends 6 m above the cliff's 40 m, although the ground directly below it is at 0.
  expect(camera.position.y).toBe(46);
});
