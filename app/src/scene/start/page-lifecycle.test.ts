// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { bindPageLifecycle } from './page-lifecycle';
import { openTestScene } from './scene-context.fixture';

function openScene() {
  const context = openTestScene([]);
  const setSize = vi.fn();
  Object.assign(context.renderer, { setSize });
  context.frameLoop = { restartClock: vi.fn() } as never;
  context.governor = { resize: vi.fn() } as never;
  const close = vi.fn();
  context.session.railBoard = { container: document.body, id: 'THSR-1', controller: { close, tick() {} } };
  vi.spyOn(context.intro, 'finish');
  vi.spyOn(context.overview, 'resize').mockReturnValue(false);
  bindPageLifecycle(context);
  return { context, setSize, closeBoard: close };
}

function setHidden(hidden: boolean): void {
  Object.defineProperty(document, 'hidden', { configurable: true, value: hidden });
  document.dispatchEvent(new Event('visibilitychange'));
}

test('a hidden page closes the departures and ends the first flight; time goes on from the return', () => {
  const { context, closeBoard } = openScene();
  setHidden(true);
  expect(closeBoard).toHaveBeenCalledOnce();
  expect(context.session.railBoard).toBeNull();
  expect(context.intro.finish).toHaveBeenCalledOnce();
  expect(context.frameLoop.restartClock).not.toHaveBeenCalled();
  setHidden(false);
  expect(context.frameLoop.restartClock).toHaveBeenCalledOnce();
  expect(closeBoard).toHaveBeenCalledOnce();
});

test('a turned device tells renderer, camera, governor and overview once', () => {
  const { context, setSize } = openScene();
  const { camera, viewport, renderer, governor, overview } = context;
  renderer.domElement.getBoundingClientRect = () => new DOMRect(0, 0, 800, 400);
  window.dispatchEvent(new Event('resize'));
  window.dispatchEvent(new Event('resize'));
  expect(viewport).toEqual({ width: 800, height: 400 });
  expect(setSize).toHaveBeenCalledExactlyOnceWith(800, 400, false);
  expect(camera.aspect).toBe(2);
  expect(governor.resize).toHaveBeenCalledOnce();
  expect(overview.resize).toHaveBeenCalledOnce();
});
