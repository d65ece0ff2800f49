// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { applyAppVersion, readAppInfo } from './app-version';

/**
 * `build` is a string, as `readAppInfo` returns it, although the file in the second test holds the
 * number 257.
 */
const INFO = { name: 'Quillbay', version: '0.1.256', build: '257' };

test('the version stands in every place for it, and once in the settings', async () => {
  document.body.innerHTML =
    '<i data-app-version></i><i data-app-version="full"></i><p class="scene-version"><i data-app-version></i><i id="fps">60</i></p><dialog id="display-settings"><div class="settings-scroll"></div></dialog>';
  // The second run must find the block that the first one added to the settings. Passing
  // `readInfo` also keeps the page-wide cached request out of the test.
  for (let time = 0; time < 2; time++) await applyAppVersion({ scene: true, readInfo: async () => INFO });
  expect(document.body.textContent).toBe(
    'v0.1.256App v0.1.256（257）60關於QuillbayApp v0.1.256（257）Android · 離線地圖與機場動態',
  );
});

test('the file that comes with the pages stands in for the native side', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const app = { getInfo: () => Promise.reject(new Error('not implemented')) };
  const answer = { version: '0.1.256', build: 257 };
  expect(await readAppInfo({ app, fetcher: async () => Response.json(answer) })).toEqual(INFO);
  // With status 404 the body is not read, so the version stays undefined and the error follows.
  const missing = readAppInfo({ app, fetcher: async () => Response.json({}, { status: 404 }) });
  await expect(missing).rejects.toThrow('無法讀取 App 版本。');
});
