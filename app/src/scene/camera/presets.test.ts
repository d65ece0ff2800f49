// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import type { AirportAppRuntime } from '../../runtime/runtime-object';
import {
  type CameraPreset,
  cameraPresetsKey,
  createCameraPresetStore,
} from '../../runtime/settings/camera-preset-store';
import { renderCameraPanel } from '../page/tool-panels-markup';
import { bindCameraPresets } from './presets';

/**
 * Both the store and the panel's `storage` listener build their key with `cameraPresetsKey`, so
 * records written under this one are what they read.
 */
const KEY = cameraPresetsKey('RCTP');
const VIEW = { position: [0, 200, 0], target: [0, 0, 0], fov: 50 } as const;
/**
 * The id equals the name, so a test can remove or rename a view by the name it shows. Fields in
 * `more` are spread last and replace those of `VIEW`.
 */
const preset = (name: string, more: object = {}): CameraPreset => ({ id: name, name, ...VIEW, ...more });
/**
 * Takes `unknown`, because the table also stores entries that are no presets, such as `null`.
 */
const keep = (...presets: unknown[]) => localStorage.setItem(KEY, JSON.stringify(presets));
const names = (presets: readonly CameraPreset[]) => presets.map(({ name }) => name);

// Storage outlives a test, so it is emptied before the next one. The warning that
// `showStorageFailure` logs is silenced.
beforeEach(() => {
  localStorage.clear();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

const nearer = (metres: number) => ({ ...VIEW, position: [0, metres, 0] as const });
type Store = ReturnType<typeof createCameraPresetStore>;

// An array in the last column lists the names expected, a string is the message of the expected
// error. In the second row, the first five entries are dropped (field of view 120, camera below
// the ground, 50 m, 200,000 m, `null`), and of the seven good ones the first five remain. The
// shortest distance shows at its edge: 90 m is saved, 89 m is refused. A name is trimmed, then cut
// from 30 characters to 24. A blank one becomes the next number, here 3 after two views.
test.each<[string, unknown[], (store: Store) => CameraPreset[], string[] | string]>([
  ['no record', [], (store) => store.list(), []],
  [
    'more views than fit, and broken ones',
    [
      preset('太寬', { fov: 120 }),
      preset('低', { position: [0, -200, 0] }),
      preset('近', nearer(50)),
      preset('遠', { position: [0, 200_000, 0] }),
      null,
      ...['1', '2', '3', '4', '5', '6', '7'].map((name) => preset(name)),
    ],
    (store) => store.list(),
    ['1', '2', '3', '4', '5'],
  ],
  ['no name', [preset('1'), preset('2')], (store) => store.add('  ', VIEW), ['1', '2', '視角 3']],
  ['a long name', [], (store) => store.add(` ${'長'.repeat(30)}`, nearer(90)), ['長'.repeat(24)]],
  ['89 m', [], (store) => store.add('近', nearer(89)), '此視角無法儲存，請調整鏡頭後再試'],
  [
    'a sixth view',
    ['1', '2', '3', '4', '5'].map((name) => preset(name)),
    (store) => store.add('6', VIEW),
    '每個機場最多儲存五個視角',
  ],
  ['a removal', [preset('1'), preset('2')], (store) => store.remove('1'), ['2']],
  ['a new name', [preset('1'), preset('2')], (store) => store.rename('2', ' 夜景 '), ['1', '夜景']],
  ['spaces as a name', [preset('1')], (store) => store.rename('1', '  '), '請輸入視角名稱'],
])('saved views: %s', (_name, stored, act, expected) => {
  keep(...stored);
  // Wrapped in a function because `toThrow` has to call it to catch the error.
  const run = () => names(act(createCameraPresetStore(localStorage, 'RCTP')));
  if (typeof expected === 'string') expect(run).toThrow(expected);
  else {
    expect(run()).toEqual(expected);
    // A second store has to read the record again, which proves that the change was written and
    // not just returned.
    expect(names(createCameraPresetStore(localStorage, 'RCTP').list())).toEqual(expected);
  }
});

/**
 * Returns `runtime` so that a test can replace `cameraPresetSync` after binding, as the panel asks
 * for it again at each update.
 */
function bindPanel(sync?: AirportAppRuntime['cameraPresetSync']) {
  document.body.innerHTML = `<button id="camera-presets-button"></button>${renderCameraPanel()}`;
  const runtime = { cameraPresetSync: sync };
  const page = { apply: vi.fn(), toast: vi.fn(), onOpen: vi.fn() };
  bindCameraPresets({
    airport: 'RCTP',
    read: () => VIEW,
    runtime: () => runtime as Partial<AirportAppRuntime>,
    ...page,
  });
  return { ...page, runtime };
}
const element = <Kind extends HTMLElement>(selector: string) => document.querySelector<Kind>(selector)!;
const status = () => element('#camera-preset-status').textContent;
const rows = () => [...document.querySelectorAll('.camera-load')].map((button) => button.textContent);
const open = () => element('#camera-presets-button').click();
/**
 * Dispatched by hand, the event reaches the form's listener even while the save button is
 * disabled. The test of the unreadable list depends on that.
 */
const submit = () => element('#camera-preset-form').dispatchEvent(new Event('submit', { cancelable: true }));

test('a view is saved, renamed, shown again and deleted', () => {
  const { apply, toast, onOpen } = bindPanel();
  open();
  expect(onOpen).toHaveBeenCalledOnce();
  expect(status()).toBe('0/5 個視角 · 登入後以會員帳號同步；訪客儲存於此瀏覽器');
  element<HTMLInputElement>('#camera-preset-name').value = '<b>夜景';
  submit();
  expect([rows(), toast.mock.lastCall]).toEqual([['<b>夜景'], ['已儲存目前視角']]);

  element('.camera-rename').click();
  const field = element<HTMLInputElement>('#camera-presets input');
  field.value = '月台';
  window.dispatchEvent(new Event('airport-app-camera-sync')); // while the name is being typed
  // `toBe` compares the element itself. Rebuilt rows would hold another field, or none, and the
  // typed name would be lost.
  expect(element('#camera-presets input')).toBe(field);
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }));
  expect(rows()).toEqual(['月台']);

  element('.camera-load').click();
  expect(apply).toHaveBeenCalledWith(expect.objectContaining({ ...VIEW, name: '月台' }));
  expect([element('#camera-panel').hidden, toast.mock.lastCall]).toEqual([true, ['已切換至 月台']]);
  // Choosing a view has closed the panel, so this click opens it again instead of closing it.
  open();
  element('.camera-delete').click();
  expect([rows(), toast.mock.lastCall]).toEqual([[], ['已刪除 月台']]);
});

test("saving is disabled with five views, and until the account's views have been loaded", () => {
  keep(...['1', '2', '3', '4', '5'].map((name) => preset(name)));
  const { runtime } = bindPanel({ ready: false, status: '正在讀取會員視角…' });
  open();
  const resting = () => document.querySelectorAll('#camera-panel :disabled').length;
  // 17 is five rows of three buttons, plus the name field and the save button. Once the account is
  // ready, just the save button stays disabled, because five views are stored.
  expect([resting(), status()]).toEqual([17, '5/5 個視角 · 正在讀取會員視角…']);
  runtime.cameraPresetSync = { ready: true, status: '已載入' };
  window.dispatchEvent(new Event('airport-app-camera-sync'));
  expect([resting(), element<HTMLButtonElement>('#save-camera').disabled]).toEqual([1, true]);
});

test('an unreadable list is not overwritten, and saving is disabled until it can be read', () => {
  localStorage.setItem(KEY, '{broken');
  const { toast } = bindPanel();
  open();
  submit();
  expect([status(), toast.mock.lastCall]).toEqual(['已儲存的視角資料無法讀取', ['已儲存的視角資料無法讀取']]);
  expect(localStorage.getItem(KEY)).toBe('{broken');
  keep(preset('好'));
  // Browsers send this event only to other documents than the one that wrote, so the test has to
  // dispatch it.
  window.dispatchEvent(new StorageEvent('storage', { key: KEY }));
  expect([rows(), element<HTMLButtonElement>('#save-camera').disabled]).toEqual([['好'], false]);
});
