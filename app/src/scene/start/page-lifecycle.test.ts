// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { solveCameraFraming } from '../camera/framing';
import type { SceneFeature } from '../contracts/scene-data';
import { bindPageLifecycle } from './page-lifecycle';
import { openTestScene } from './scene-context.fixture';

function openScene() {
  const context = openTestScene([]);
  const setSize = vi.fn();
  Object.assign(context.renderer, { setSize });
  const frameLoop = { resume: vi.fn() };
  const governor = { resize: vi.fn() };
  const close = vi.fn();
  context.session.railBoard = { container: document.body, id: 'THSR-1', controller: { close, tick() {} } };
  vi.spyOn(context.intro, 'finish');
  vi.spyOn(context.overview, 'resize');
  bindPageLifecycle(context, governor, frameLoop);
  return { context, governor, frameLoop, setSize, closeBoard: close };
}

function setHidden(hidden: boolean): void {
  Object.defineProperty(document, 'hidden', { configurable: true, value: hidden });
  document.dispatchEvent(new Event('visibilitychange'));
}

test('a hidden page closes the departures and ends the first flight; time goes on from the return', () => {
  const { context, frameLoop, closeBoard } = openScene();
  setHidden(true);
  expect(closeBoard).toHaveBeenCalledOnce();
  expect(context.session.railBoard).toBeNull();
  expect(context.intro.finish).toHaveBeenCalledOnce();
  expect(frameLoop.resume).not.toHaveBeenCalled();
  setHidden(false);
  expect(frameLoop.resume).toHaveBeenCalledOnce();
  expect(closeBoard).toHaveBeenCalledOnce();
});

test('the departures of the station whose card stayed open are there again after a look away', () => {
  const { context } = openScene();
  const station = { id: 'THSR-1', kind: 'building', rail_system: 'THSR' } as SceneFeature;
  context.featureIndex.set(station.id, station);
  context.session.selection = { kind: 'feature', id: station.id };
  context.openStationBoard = vi.fn();
  setHidden(true);
  setHidden(false);
  expect(context.openStationBoard).toHaveBeenCalledExactlyOnceWith(station);
});

test('a device that turns during the first flight shows the whole airport in its new shape', () => {
  const { context } = openScene();
  const { camera, controls, intro, renderer, framingPoints } = context;
  intro.start(performance.now());
  renderer.domElement.getBoundingClientRect = () => new DOMRect(0, 0, 400, 800);
  window.dispatchEvent(new Event('resize'));
  intro.update(performance.now() + 10_000);
  const { position, target } = solveCameraFraming(framingPoints, { aspect: 0.5 });
  expect(camera.position.toArray()).toEqual(position);
  expect(controls.target.toArray()).toEqual(target);
});

test('a turned device tells renderer, camera, governor and overview once', () => {
  const { context, governor, setSize } = openScene();
  const { camera, viewport, renderer, overview } = context;
  renderer.domElement.getBoundingClientRect = () => new DOMRect(0, 0, 800, 400);
  window.dispatchEvent(new Event('resize'));
  window.dispatchEvent(new Event('resize'));
  expect(viewport).toEqual({ width: 800, height: 400 });
  expect(setSize).toHaveBeenCalledExactlyOnceWith(800, 400, false);
  expect(camera.aspect).toBe(2);
  expect(governor.resize).toHaveBeenCalledOnce();
  expect(overview.resize).toHaveBeenCalledOnce();
});
