// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ShareRequest } from '../native/native-bridge';
import { installShareButton } from './share-dialog';

const PICTURE = 'file:///cache/scene.png';
/**
 * The `!` hides a missing element from the type checker, so a wrong selector shows up as an error
 * on first use of the result.
 */
const query = <Kind extends HTMLElement = HTMLButtonElement>(selector: string) =>
  document.querySelector<Kind>(selector)!;
const preview = () => [query('.app-share-preview').dataset['state'], query('figcaption').textContent];
/**
 * Advances the fake clock and also lets pending promises continue. The default of 50 ms leaves
 * room for the two animation frames that precede a capture.
 */
const wait = (ms = 50) => vi.advanceTimersByTimeAsync(ms);
const image = () => query<HTMLImageElement>('.app-share-preview img');

/**
 * Installs the button with fake native functions and returns these, so that a test can change
 * their behaviour before it clicks.
 */
function install() {
  const native = {
    captureScene: vi.fn(async (_options: object) => ({ uri: PICTURE })),
    copyAirportLink: vi.fn(async (): Promise<unknown> => undefined),
    share: vi.fn(async (_request: ShareRequest): Promise<unknown> => undefined),
  };
  const airports = { RCTP: { short_name: '桃園機場' } } as never;
  installShareButton({
    airport: 'RCTP',
    config: { airports, apiBaseUrl: 'https://api.example.tw' },
    maps: native,
    share: native.share,
    // Makes the page URL differ from the native URI, so the tests can tell that the preview uses
    // the first and the shared file the second.
    toPageUrl: (uri) => uri.replace('file://', 'https://app.local'),
  });
  return native;
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.stubGlobal('matchMedia', () => ({ matches: true })); // reduced motion, so the dialog closes immediately
  document.body.innerHTML = '<header class="topbar"></header>';
  // A capture is refused unless this attribute is exactly `true`.
  document.documentElement.dataset['sceneReady'] = 'true';
});
afterEach(() => {
  // Runs the button's own clean-up, which also takes its elements out of the page before the next
  // test.
  window.dispatchEvent(new Event('pagehide'));
  expect(document.querySelector('dialog')).toBeNull();
  vi.useRealTimers();
});

test('previews a screenshot without the interface, then shares it with the caption', async () => {
  const native = install();
  native.captureScene.mockImplementation(async () => {
    // If this fails, the dialog catches the error and shows it as a failed capture, so the test
    // then stops at the check of the image source.
    expect(document.body.classList.contains('app-capturing-scene')).toBe(true);
    return { uri: PICTURE };
  });
  query('#app-share').click();
  // Checked before the clock moves, so the capture is still waiting for its first frame.
  expect([preview(), query('[data-share-submit]').disabled]).toEqual([['loading', '正在準備截圖'], true]);
  await wait();
  expect([image().src, document.body.className]).toEqual(['https://app.local/cache/scene.png', '']);
  // The preview counts as ready only after this event, which the test has to send itself.
  image().dispatchEvent(new Event('load'));
  await wait();
  expect(preview()).toEqual(['ready', '']);
  // The spaces around the caption must be gone from the first line of the shared text.
  query<HTMLTextAreaElement>('#app-share-caption').value = ' 看飛機 ';
  query('[data-share-submit]').click();
  await wait();
  expect(query<HTMLDialogElement>('dialog').open).toBe(false);
  expect(native.share).toHaveBeenCalledWith({
    title: '桃園機場 · Quillbay',
    dialogTitle: '分享機場截圖',
    url: 'https://api.example.tw/?airport=RCTP',
    files: [PICTURE],
    text: '看飛機\n桃園機場 · Quillbay\n目前場景截圖，航機與設施含模型示意。',
  });
});

// Each row changes only what its failure needs. The last one changes nothing: no `load` event is
// sent, so the preview runs into its time limit.
test.each([
  ['the scene is still loading', '機場畫面尚未就緒，請稍後重新截圖。', { ready: 'false' }],
  ['the screenshot is not a local file', '無法讀取截圖，請重新截圖。', { uri: 'https://example.tw/scene.png' }],
  ['the capture fails without a message', '無法準備截圖，請重新截圖。', { error: new Error('') }],
  ['the preview never loads', '截圖預覽未能載入，請重新截圖。', {}],
])(
  'shows an error if %s: %s',
  async (_name, text, { ready = 'true', uri = PICTURE, error }: { ready?: string; uri?: string; error?: Error }) => {
    const native = install();
    document.documentElement.dataset['sceneReady'] = ready;
    native.captureScene.mockImplementation(async () => {
      if (error) throw error;
      return { uri };
    });
    query('#app-share').click();
    // The preview may take 15,000 ms, and the extra 50 ms cover the frames before the capture.
    await wait(15_050);
    expect([preview(), query('[data-share-submit]').disabled]).toEqual([['error', text], true]);
    query('[data-share-tab="link"]').click();
    // A failed screenshot must not block sharing the link, which does not need one.
    expect(query('[data-share-submit]').disabled).toBe(false);
  },
);

test('ignores a screenshot that arrives after the dialog has closed', async () => {
  const native = install();
  let resolveCapture = (_file: { uri: string }) => {};
  // Holds only the first capture open. The second opening falls back to the default picture.
  native.captureScene.mockImplementationOnce(() => new Promise((done) => (resolveCapture = done)));
  query('#app-share').click();
  await wait();
  query('[data-share-close]').click();
  // Arrives under the number of an opening that has ended. It still has to finish the capture,
  // because the button does not open the dialog while one is running.
  resolveCapture({ uri: 'file:///old.png' });
  await wait();
  expect(image().hasAttribute('src')).toBe(false);
  query('#app-share').click();
  await wait();
  // The state stays `loading` because no `load` event is sent for the new picture.
  expect([preview()[0], image().src]).toEqual(['loading', 'https://app.local/cache/scene.png']);
});

// The first two messages match the pattern for cancelling, one of them in capitals; the third does
// not match and counts as a real failure.
test.each([
  ['Share CANCELLED', true],
  ['user dismissed it', true],
  ['no such app', false],
])('shows a notice if sharing fails, but not if the user cancels: "%s"', async (message, isSilent) => {
  install().share.mockRejectedValue(new Error(message));
  query('#app-share').click();
  query('[data-share-tab="link"]').click();
  query('[data-share-submit]').click();
  await wait();
  const notice = query('.app-share-notice');
  expect(notice.hidden).toBe(isSilent);
  // The notice stays for 4000 ms, and part of the earlier 50 ms has already counted towards that.
  await wait(4000);
  expect(notice.hidden).toBe(true);
});

test('copies the link, or explains how to copy it by hand', async () => {
  const native = install();
  query('#app-share').click();
  query('[data-share-tab="link"]').click();
  const copy = query('[data-share-copy]');
  const press = async (ms: number) => {
    copy.click();
    await wait(ms);
  };
  // A label lasts 2200 ms. The second press, at 1000 ms, moves the reset from 2200 to 3200 ms, so
  // the check at 3100 ms still finds the copied label and the one at 3300 ms does not.
  await press(1000);
  await press(2100); // the first press alone would have reset the label by now
  expect([copy.textContent, query('.app-share-feedback').textContent]).toEqual(['已複製', '已複製機場連結。']);
  await wait(200);
  expect(copy.textContent).toBe('複製');
  native.copyAirportLink.mockRejectedValue(new Error('denied'));
  // Zero milliseconds are enough here, because the rejection needs no timer, only pending promises
  // to run.
  await press(0);
  expect(query('.app-share-feedback').textContent).toBe('無法複製，您可長按連結手動複製。');
});
