// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { setPageVisible } from '../../runtime/page/page-visibility.fixture';
import { solveCameraFraming } from '../camera/framing';
import type { SceneFeature } from '../contracts/scene-data';
import { bindPageLifecycle } from './page-lifecycle';
import { openTestScene } from './scene-context.fixture';

/**
 * Binds the page lifecycle to a real scene context with an open departure board. Frame loop,
 * governor and board controller are mocks, so the tests can count the calls they receive.
 */
function openScene() {
  const context = openTestScene([]);
  const setSize = vi.fn();
  // The renderer of the test scene has only a canvas, so the method that a resize calls is added
  // here.
  Object.assign(context.renderer, { setSize });
  const frameLoop = { resume: vi.fn() };
  const governor = { resize: vi.fn() };
  const close = vi.fn();
  const container = document.getElementById('detail')!.appendChild(document.createElement('div'));
  context.session.railBoard = { container, id: 'THSR-1', controller: { close, tick() {} } };
  // A spy still runs the real method, so the intro really ends and the calls can be counted as
  // well.
  vi.spyOn(context.intro, 'finish');
  vi.spyOn(context.overview, 'resize');
  bindPageLifecycle(context, governor, frameLoop);
  return { context, governor, frameLoop, setSize, closeBoard: close };
}

test('a hidden page closes the departure board and ends the intro, and time continues when it becomes visible', () => {
  const { context, frameLoop, closeBoard } = openScene();
  setPageVisible(false);
  expect(closeBoard).toHaveBeenCalledOnce();
  expect(context.session.railBoard).toBeNull();
  expect(context.intro.finish).toHaveBeenCalledOnce();
  expect(frameLoop.resume).not.toHaveBeenCalled();
  setPageVisible(true);
  expect(frameLoop.resume).toHaveBeenCalledOnce();
  // Still one call in total: becoming visible must not close the board a second time.
  expect(closeBoard).toHaveBeenCalledOnce();
});

test('opens the departure board again when the page becomes visible, if its card has stayed open', () => {
  const { context } = openScene();
  const station = { id: 'THSR-1', kind: 'building', rail_system: 'THSR' } as SceneFeature;
  // The lifecycle looks the station up by the id it noted when the page was hidden, and opens the
  // board only if that id is still selected. The test therefore needs both the index entry and the
  // selection.
  context.featureIndex.set(station.id, station);
  context.session.selection = { kind: 'feature', id: station.id };
  context.openStationBoard = vi.fn();
  setPageVisible(false);
  // no empty element remains next to the next board
  expect(document.getElementById('detail')!.childElementCount).toBe(0);
  setPageVisible(true);
  expect(context.openStationBoard).toHaveBeenCalledExactlyOnceWith(station);
});

test('shows an error if the graphics context is not restored within ten seconds of the page being visible', () => {
  // With fake timers, the waits of up to a minute below take no real time.
  vi.useFakeTimers();
  const { context } = openScene();
  document.body.insertAdjacentHTML(
    'beforeend',
    '<section id="error-panel" hidden><p id="error-message"></p></section>',
  );
  const failed = vi.fn();
  window.addEventListener('airport-scene-error', failed); // would make the app reject the map package
  const panel = document.getElementById('error-panel')!;
  const graphics = (type: string) => context.renderer.domElement.dispatchEvent(new Event(`webglcontext${type}`));
  // Moves the clock forward and tells whether the error panel is visible. The steps add up from
  // one call to the next.
  const isToldAfter = (ms: number) => {
    vi.advanceTimersByTime(ms);
    return !panel.hidden;
  };
  setPageVisible(false);
  graphics('lost');
  // A minute passes without an error because the page is hidden. The ten seconds only count while
  // it is visible.
  expect(isToldAfter(60_000)).toBe(false);
  setPageVisible(true);
  // 9 of the 10 seconds have passed, so the restored context below arrives just in time and ends
  // the wait.
  expect(isToldAfter(9_000)).toBe(false);
  graphics('restored');
  expect(isToldAfter(60_000)).toBe(false);
  // A second loss gets the full ten seconds again. The 9 seconds from the first loss do not count
  // towards it.
  graphics('lost');
  expect(isToldAfter(10_000)).toBe(true);
  expect(panel.textContent).toContain('WebGL');
  // A context that returns after the error was shown also hides the panel again.
  graphics('restored');
  expect(panel.hidden).toBe(true);
  expect(failed).not.toHaveBeenCalled();
  vi.useRealTimers();
});

test('shows the whole airport in the new window shape when the device is turned during the intro', () => {
  const { context } = openScene();
  const { camera, controls, intro, renderer, framingPoints } = context;
  intro.start(performance.now());
  // 400 × 800 pixels give the aspect 0.5 that the expected framing uses below.
  renderer.domElement.getBoundingClientRect = () => new DOMRect(0, 0, 400, 800);
  window.dispatchEvent(new Event('resize'));
  // Ten seconds later, an intro that was still running would move the camera again. The comparison
  // therefore also proves that the resize ended it.
  intro.update(performance.now() + 10_000);
  const { position, target } = solveCameraFraming(framingPoints, { aspect: 0.5 });
  expect(camera.position.toArray()).toEqual(position);
  expect(controls.target.toArray()).toEqual(target);
});

test('reports a turned device to renderer, camera, governor and overview once', () => {
  const { context, governor, setSize } = openScene();
  const { camera, viewport, renderer, overview } = context;
  renderer.domElement.getBoundingClientRect = () => new DOMRect(0, 0, 800, 400);
  window.dispatchEvent(new Event('resize'));
  // The second event reports the same size. The lifecycle compares it with the stored viewport and
  // returns early, so each mock below is called once.
  window.dispatchEvent(new Event('resize'));
  expect(viewport).toEqual({ width: 800, height: 400 });
  expect(setSize).toHaveBeenCalledExactlyOnceWith(800, 400, false);
  expect(camera.aspect).toBe(2);
  expect(governor.resize).toHaveBeenCalledOnce();
  expect(overview.resize).toHaveBeenCalledOnce();
});
