// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { loadAfterVisiblePictures } from './picture-turn';

test('loads hidden pictures after the visible ones, unless their page is opened', async () => {
  vi.useFakeTimers();
  document.body.innerHTML = `<main class="app-home-page"><img></main><section class="app-home-page" aria-hidden="true"><img></section>`;
  for (const image of document.querySelectorAll('img')) {
    // Configurable, so that the first picture can be marked as loaded later on.
    Object.defineProperty(image, 'complete', { value: false, configurable: true });
    // One rectangle makes each picture count as laid out, so only the hidden section sets the
    // second one apart.
    image.getClientRects = () => [image.getBoundingClientRect()] as unknown as DOMRectList;
  }
  const turns: string[] = [];
  loadAfterVisiblePictures(() => turns.push('all'));
  loadAfterVisiblePictures(() => turns.push('map'), 'map');
  await vi.advanceTimersByTimeAsync(10_000);
  expect(turns).toEqual([]);
  // Opening the page lets its picture overtake the one queued first. The queue is checked every
  // 250 ms, so 300 ms are enough.
  document.documentElement.dataset['homePage'] = 'map';
  await vi.advanceTimersByTimeAsync(300);
  expect(turns).toEqual(['map']);
  Object.defineProperty(document.querySelector('img'), 'complete', { value: true });
  await vi.advanceTimersByTimeAsync(300);
  expect(turns).toEqual(['map', 'all']);
  vi.useRealTimers();
});
