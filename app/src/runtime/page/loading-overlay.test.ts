// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { dismissLoadingOverlay, markLoadingArtReady } from './loading-overlay';

const motion = { matches: false, addEventListener: vi.fn(), removeEventListener: vi.fn() } as unknown as MediaQueryList;
const loading = () => document.getElementById('loading');

beforeEach(() => {
  vi.useFakeTimers();
  document.body.innerHTML = '<div id="loading"><div class="loading-background"></div></div>';
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('fades the picture before the screen, and starts the scene in between', async () => {
  const beforeRemove = vi.fn();
  loading()!.classList.add('art-ready');
  const dismissed = dismissLoadingOverlay(loading(), beforeRemove, { reducedMotion: motion });
  expect(loading()!.classList.contains('is-leaving')).toBe(true);
  await vi.advanceTimersByTimeAsync(679); // This environment reports no end of transitions.
  expect(beforeRemove).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(40);
  expect(beforeRemove).toHaveBeenCalledTimes(1);
  expect(loading()!.classList.contains('done')).toBe(true);
  await vi.advanceTimersByTimeAsync(680);
  await dismissed;
  expect(loading()).toBeNull();
  expect(beforeRemove).toHaveBeenCalledTimes(1);
});

test('skips the fade while the page is hidden', () => {
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  const beforeRemove = vi.fn();
  void dismissLoadingOverlay(loading(), beforeRemove, { reducedMotion: motion });
  expect(beforeRemove).toHaveBeenCalledTimes(1);
  expect(loading()).toBeNull();
});

test('removes the loading screen even if the scene fails at the last moment', async () => {
  const broken = () => {
    throw new Error('沒有畫面');
  };
  const dismissed = dismissLoadingOverlay(loading(), broken, { reducedMotion: motion });
  const outcome = expect(dismissed).rejects.toThrow('沒有畫面');
  await vi.advanceTimersByTimeAsync(40);
  await outcome;
  expect(loading()).toBeNull();
});

test('shows the picture two frames after decoding, unless the screen is already leaving', async () => {
  const frames: FrameRequestCallback[] = [];
  vi.spyOn(globalThis, 'requestAnimationFrame').mockImplementation((frame) => frames.push(frame));
  const nextFrame = async () => {
    for (const frame of frames.splice(0)) frame(0);
    await vi.advanceTimersByTimeAsync(0);
  };
  markLoadingArtReady(loading());
  await vi.advanceTimersByTimeAsync(0);
  await nextFrame();
  expect(loading()!.classList.contains('art-ready')).toBe(false);
  await nextFrame();
  expect(loading()!.classList.contains('art-ready')).toBe(true);

  loading()!.className = '';
  markLoadingArtReady(loading());
  await vi.advanceTimersByTimeAsync(0);
  loading()!.classList.add('is-leaving');
  await nextFrame();
  await nextFrame();
  expect(loading()!.classList.contains('art-ready')).toBe(false);
});
