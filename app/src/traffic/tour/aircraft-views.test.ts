// @vitest-environment happy-dom
import { Group, MathUtils, PerspectiveCamera, Vector3 } from 'three';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SceneControls } from '../../scene/camera/orbit-controls';
import type { FollowCandidate } from '../../scene/contracts/follow-candidate';
import { createAircraftViewPresets } from './aircraft-views';

const KEY = 'airport-aircraft-view-v1';
const VIEWPORT = { width: 400, height: 800 };
const taxiing: FollowCandidate = { kind: 'flight', id: 'A', label: 'BR198', available: true, state: 'taxi' };
const choose = (mode: string) => document.querySelector<HTMLElement>(`[data-aircraft-view="${mode}"]`)!.click();
const status = () => document.querySelector('.aircraft-view-status')?.textContent;

let views: ReturnType<typeof createAircraftViewPresets> | undefined;

/** An aircraft that points along x, 1 km east of the airport's centre, with the camera south of it. */
function setUp({ followed = true } = {}) {
  const aircraft = new Group();
  aircraft.userData['profile'] = { length: 38, span: 34, height: 12 };
  aircraft.position.set(1000, 0, 0);
  const camera = new PerspectiveCamera(38, 0.5, 1, 5000);
  const controls = new SceneControls(camera, document.createElement('div'));
  Object.assign(controls, { minDistance: 90, maxPolarAngle: 1.4 });
  controls.target.copy(aircraft.position);
  camera.position.set(1000, 50, 100);
  const state = { followed };
  const calls = { apply: vi.fn(), applyAirport: vi.fn(), onFree: vi.fn() };
  views = createAircraftViewPresets({
    camera,
    controls,
    viewport: () => VIEWPORT,
    getTarget: () => (state.followed ? { kind: 'flight', id: 'A' } : null),
    getAircraft: () => (state.followed ? aircraft : null),
    ...calls,
  });
  const look = (candidate = taxiing) =>
    views!.direction(aircraft, { candidate, fallback: new Vector3(0, 1, 0), key: 'flight:A' });
  const bearing = () => {
    const { x, z } = camera.position.clone().sub(controls.target);
    return MathUtils.radToDeg(Math.atan2(-z, x));
  };
  return { aircraft, camera, controls, state, look, bearing, ...calls, views: views! };
}

beforeEach(() => {
  localStorage.clear();
  document.body.innerHTML =
    '<nav><button id="flights-button"></button></nav><section id="flight-list" hidden></section>';
});
afterEach(() => {
  views?.dispose();
  vi.unstubAllGlobals();
});

test.each<[mode: string, candidate: Partial<FollowCandidate>, turn: number, elevation: number]>([
  ['side', {}, 90, 15],
  ['front', {}, 0, 10],
  ['front-quarter', {}, 45, 20],
  ['rear-quarter', {}, 135, 25],
  ['top', {}, 180, 89.4],
  ['auto', {}, 135, 40],
  ['auto', { state: 'parked' }, 45, 30],
  ['auto', { state: 'departure', runwayPhase: 'climb' }, 135, 15],
  ['auto', { state: 'departure', ground: true, speed: 200 }, 135, 20],
  ['sidewards', {}, 135, 40], // an unknown mode, so the automatic one is used
])('the stored mode %s shows %j from %i° beside the nose and %i° above', (mode, candidate, turn, elevation) => {
  localStorage.setItem(KEY, mode);
  const { look } = setUp();
  const { x, y, z } = look({ ...taxiing, ...candidate });
  expect(MathUtils.radToDeg(Math.asin(y))).toBeCloseTo(elevation);
  // -z is to the left of an aircraft that points along x
  expect(Math.abs(MathUtils.radToDeg(Math.atan2(-z, x)))).toBeCloseTo(turn);
  expect(z).toBeLessThan(1e-6);
});

test('the camera turns with the nose by at most 20° a second, and keeps its height and distance', () => {
  const { aircraft, camera, controls, look, bearing, views } = setUp();
  const angle = look();
  expect(look({ ...taxiing, state: 'parked' })).toEqual(angle); // unchanged while the same aircraft is followed
  camera.position.copy(controls.target).addScaledVector(angle, 200);
  aircraft.rotation.y = Math.PI;
  const before = bearing();
  const { y } = camera.position;
  views.update(1, { busy: true });
  expect(bearing()).toBe(before);
  views.update(1, { busy: false });
  expect(Math.abs(bearing() - before)).toBeCloseTo(2); // one long frame counts as 0.1 s
  for (let second = 0; second < 60; second += 0.05) views.update(0.05, { busy: false });
  expect(bearing()).toBeCloseTo(-45, 1);
  expect([camera.position.y, camera.position.distanceTo(controls.target)]).toEqual([y, expect.closeTo(200)]);
});

test('moving the camera by hand keeps the present view and is stored, until a preset is chosen', () => {
  const { look, views, onFree, apply } = setUp();
  expect(document.querySelector('#flights-button + #aircraft-view-button')).not.toBeNull();
  look();
  expect(status()).toBe('使用中 · 自動視角');
  views.manual();
  views.manual();
  expect(onFree.mock.calls).toEqual([[{ manual: true }]]);
  expect([status(), localStorage.getItem(KEY), views.free]).toEqual(['自由視角 · 已保留目前角度', 'free', true]);
  expect(look()).toEqual(new Vector3(0, 1, 0));
  choose('top');
  expect([apply.mock.calls.length, views.top, localStorage.getItem(KEY)]).toEqual([1, true, 'top']);
});

test('the view towards the airport is behind the aircraft, and its limits end when no aircraft is followed', () => {
  const { aircraft, camera, controls, state, views, applyAirport } = setUp();
  choose('airport');
  expect(applyAirport).toHaveBeenCalledOnce();
  aircraft.position.set(0, 0, 2000);
  views.update(0.016, { busy: false });
  expect(controls.target).toEqual(new Vector3());
  expect(camera.position.x).toBeCloseTo(0);
  expect(camera.position.z).toBeGreaterThan(2050);
  expect(camera.position.y).toBeCloseTo(6.8); // a fifth of the span
  expect([controls.minDistance, controls.maxPolarAngle > 1.57]).toEqual([12, true]);
  controls.update();
  expect(camera.position.y).toBeCloseTo(6.8);

  views.manual(); // the controls now turn around the aircraft, without a jump
  expect(controls.target.z).toBeCloseTo(2000, 0);
  const place = camera.position.clone();
  controls.update();
  expect(camera.position.distanceTo(place)).toBeLessThan(0.01);
  state.followed = false;
  views.update(0.016, { busy: false });
  expect([controls.minDistance, controls.maxPolarAngle]).toEqual([90, 1.4]);
  expect(status()).toBe('目前未追蹤航機，下次追蹤套用「自由視角」');
});

test('the panel says when the device cannot store the choice', () => {
  const { views } = setUp({ followed: false });
  const note = () => document.querySelector('.aircraft-view-storage')?.textContent;
  expect(note()).toBe('視角偏好儲存於本裝置');
  const refuse = () => {
    throw new Error('full');
  };
  vi.stubGlobal('localStorage', { setItem: refuse });
  choose('side');
  expect([note(), views.free]).toEqual(['目前無法儲存，偏好僅保留於本次使用', false]);
  views.dispose();
  expect(document.querySelector('[id^="aircraft-view"]')).toBeNull();
});
