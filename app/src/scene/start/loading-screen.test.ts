// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { renderLoadingScreen } from '../../runtime/page/loading-screen-markup';
import { bindLoadingBackground } from './loading-screen';

/**
 * Only `matches` has a real value. The listener methods are mocks, so a `change` event never
 * reaches the code under test.
 */
const motion = (matches: boolean) =>
  ({ matches, addEventListener: vi.fn(), removeEventListener: vi.fn() }) as unknown as MediaQueryList;
const screen = () => document.getElementById('loading')!;
let broken: string[] = [];

beforeEach(() => {
  vi.useFakeTimers();
  document.body.innerHTML = renderLoadingScreen('RCKH');
  // Reads `broken` on every call, so a test can still fill it after this setup has run.
  HTMLImageElement.prototype.decode = function (this: HTMLImageElement) {
    return broken.some((name) => this.src.includes(name)) ? Promise.reject(new Error('broken')) : Promise.resolve();
  };
});
afterEach(() => {
  broken = [];
  vi.useRealTimers();
});

test('shows the pictures in order, and skips one that cannot be loaded', async () => {
  broken = ['/spotters-'];
  const dispose = bindLoadingBackground(screen(), { reducedMotion: motion(false) });
  const seen: (string | undefined)[] = [screen().dataset['loadingScene']];
  for (let step = 0; step < 3; step += 1) {
    // The async variant also runs promise callbacks, so `decode` settles and the next timer is set
    // before the following step.
    await vi.advanceTimersByTimeAsync(5000);
    seen.push(screen().dataset['loadingScene']);
  }
  // At 10 s the spotters picture fails, so the tower stays for a second interval. At 15 s its
  // index is skipped and the metro follows.
  expect(seen).toEqual(['cockpit', 'tower', 'tower', 'metro']);
  const active = screen().querySelectorAll('[data-loading-layer].is-active');
  expect(active).toHaveLength(1);
  expect(active[0].querySelector('img')!.getAttribute('src')).toBe('/static/loading/metro-landscape.webp?v=1');

  screen().classList.add('is-leaving');
  // Four intervals pass, so a rotation that was still running would have changed the scene.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(screen().dataset['loadingScene']).toBe('metro');
  dispose();
});

test('keeps the picture for users who prefer reduced motion', async () => {
  bindLoadingBackground(screen(), { reducedMotion: motion(true) });
  await vi.advanceTimersByTimeAsync(20_000);
  expect(screen().dataset['loadingScene']).toBe('cockpit');
});
