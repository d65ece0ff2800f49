// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AirportAppRuntime } from '../runtime-object';
import { type CameraPreset, cameraPresetsKey, createCameraPresetStore } from '../settings/camera-preset-store';
import { createDisplaySettingsStore } from '../settings/display-settings';
import { createSoundSettings } from '../settings/sound-settings-store';
import { createMemberClient } from './client';
import { startMemberPreferenceSync } from './preference-sync';
import { readMemberProfile } from './profile';
import { createFakeMemberService } from './service.fixture';

const QUIET_MS = 600;
const VIEW = { position: [0, 200, 0], target: [0, 0, 0], fov: 50 } as const;
const view = (name: string, more: object = {}): CameraPreset => ({ id: name, name, ...VIEW, ...more });
const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);
let leaveLast = () => {};

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  localStorage.clear();
  sessionStorage.clear();
});
afterEach(() => {
  leaveLast();
  vi.useRealTimers();
});

/** The next page on the same device; the one before is left. */
async function openPage(service: ReturnType<typeof createFakeMemberService>, storage: Storage = localStorage) {
  leaveLast();
  const events = new EventTarget();
  const runtime: Partial<AirportAppRuntime> = {};
  const client = createMemberClient({ fetch: service.fetch, events });
  const display = createDisplaySettingsStore({ storage: localStorage, events });
  const sound = createSoundSettings({ storage: localStorage, events });
  const views = createCameraPresetStore(localStorage, 'RCTP', events);
  const scopes: unknown[] = [];
  events.addEventListener('airport-member-scope-changed', (event) => scopes.push((event as CustomEvent).detail));
  startMemberPreferenceSync({ client, display, sound, runtime, events, storage: () => storage });
  leaveLast = () => {
    events.dispatchEvent(new Event('pagehide'));
    client.dispose();
  };
  await wait(0);
  return {
    client,
    display,
    sound,
    views,
    runtime,
    scopes,
    names: () => views.list().map(({ name }) => name),
    status: () => runtime.cameraPresetSync,
  };
}

test('ten quick changes cost one upload, which keeps what this app does not know', async () => {
  const service = createFakeMemberService({ settings: { views: {}, theme: 'x', sounds: { metro: true, other: 1 } } });
  const page = await openPage(service);
  expect(page.status()).toEqual({ ready: true, status: '已載入會員視角，與網頁帳號共用。' });
  for (let change = 0; change < 8; change++) {
    page.sound.set('metro', change % 2 === 0);
    await wait(QUIET_MS / 2);
  }
  page.display.setMode('quality');
  page.views.add('夜景', VIEW);
  await wait(QUIET_MS - 1);
  expect(service.uploads).toHaveLength(0);
  await wait(60_000);
  expect(service.uploads).toHaveLength(1);
  expect(service.uploads[0]).toMatchObject({
    version: 7,
    settings: {
      theme: 'x',
      mode: 'quality',
      sounds: { metro: false, boarding: true, ambience: true, other: 1 },
      views: { RCTP: [{ name: '夜景' }] },
    },
  });
  expect(page.status()?.status).toBe('視角、畫面與音效設定已同步至會員。');
});

test.each([
  { server: 7, mode: 'quality', metro: false, uploads: 1 },
  { server: 8, mode: 'auto', metro: true, uploads: 0 },
])(
  'what was chosen offline against version 7 meets version $server: $mode',
  async ({ server, mode, metro, uploads }) => {
    const settings = { views: {}, mode: 'auto', sounds: { metro: true } };
    const service = createFakeMemberService({ settings });
    const offline = await openPage(service);
    service.online = false;
    offline.display.setMode('quality');
    offline.sound.set('metro', false);
    await wait(QUIET_MS);

    service.online = true;
    service.uploads.length = 0;
    service.account = { settings, version: server };
    const page = await openPage(service);
    await wait(60_000);
    expect([page.display.mode, page.sound.state.metro]).toEqual([mode, metro]);
    expect(service.uploads.map((upload) => upload.settings['mode'])).toEqual(Array(uploads).fill('quality'));
    expect(service.account.version).toBe(server + uploads);

    const next = await openPage(service); // nothing is left over
    await wait(60_000);
    expect([next.display.mode, service.uploads.length]).toEqual([mode, uploads]);
  },
);

test('views edited on a page that starts offline win at an equal version', async () => {
  const service = createFakeMemberService({ settings: { views: { RCTP: [view('舊')] } } });
  await openPage(service);
  service.online = false;
  const offline = await openPage(service);
  expect(offline.status()?.status).toBe('目前離線，使用此裝置已保存的帳號視角。');
  offline.views.add('新', VIEW);
  expect(offline.status()?.status).toBe('帳號視角已暫存，連線後同步。');
  service.online = true;
  const page = await openPage(service);
  await wait(QUIET_MS);
  expect([page.names(), service.uploads.length]).toEqual([['舊', '新'], 1]);
});

test("a guest's views go into a new account, and come back after signing out", async () => {
  const service = createFakeMemberService({ version: 0 });
  service.email = undefined;
  const page = await openPage(service);
  page.views.add('訪客', VIEW);
  expect(page.status()).toEqual({ ready: true, status: '訪客視角保存在此裝置。' });
  service.email = 'lin@example.tw';
  await page.client.changed();
  await wait(QUIET_MS);
  expect(service.account.settings['views']).toMatchObject({ RCTP: [{ name: '訪客' }] });

  service.account = { version: 5, settings: { views: { RCTP: [view('會員')] }, profile: { name: '林安' } } };
  await page.client.refresh();
  expect([page.names(), readMemberProfile().name]).toEqual([['會員'], '林安']);
  service.email = undefined;
  await page.client.changed();
  expect([page.names(), readMemberProfile().name]).toEqual([['訪客'], '']);
  expect(page.scopes).toEqual([
    { owner: 'guest', scope: 'guest', initial: true },
    { owner: 'lin@example.tw', scope: 'lin@example.tw', initial: false },
    { owner: 'guest', scope: 'guest', initial: false },
  ]);
  expect([page.runtime.memberScope, sessionStorage.getItem('airport-guidance-member-scope-v1')]).toEqual([
    'guest',
    'guest',
  ]);
});

test('newer settings of another device win a conflict', async () => {
  const service = createFakeMemberService({ settings: { views: {} } });
  const page = await openPage(service);
  service.account = { version: 9, settings: { views: { RCTP: [view('別處')] }, mode: 'quality' } };
  page.views.add('這裡', VIEW);
  await wait(QUIET_MS);
  expect([page.names(), page.display.mode]).toEqual([['別處'], 'quality']);
  expect(page.status()?.status).toBe('已套用其他裝置更新的會員視角與設定。');
  await wait(60_000);
  expect(service.uploads).toHaveLength(1);
});

test.each(['the same page', 'the next page'])(
  'an own upload whose answer was lost is no other device: %s keeps what was chosen since',
  async (where) => {
    const service = createFakeMemberService({ settings: { views: {} } });
    const first = await openPage(service);
    service.losesAnswers = true;
    first.views.add('甲', VIEW);
    await wait(QUIET_MS);
    first.views.add('乙', VIEW);
    first.display.setMode('quality');
    if (where === 'the same page') await wait(QUIET_MS); // refused, and that answer is lost, too
    service.losesAnswers = false;
    const page = where === 'the same page' ? first : await openPage(service);
    await wait(10_000);
    expect([page.names(), page.display.mode]).toEqual([['甲', '乙'], 'quality']);
    expect(service.account.settings).toMatchObject({
      mode: 'quality',
      views: { RCTP: [{ name: '甲' }, { name: '乙' }] },
    });
    expect(page.status()?.status).toBe('視角、畫面與音效設定已同步至會員。');
  },
);

test('after four failures in a row only a change, a new answer or a return tries again', async () => {
  const service = createFakeMemberService({ settings: { views: {} } });
  const page = await openPage(service);
  service.refusal = { status: 409, body: { message: '帳號已變更' } };
  page.sound.set('boarding', false);
  await wait(QUIET_MS + 2000 + 4000 + 8000);
  expect(service.uploads).toHaveLength(4);
  expect(page.status()?.status).toBe('暫時無法同步；視角已保存在此裝置，連線後重試。');
  await wait(40_000);
  expect(service.uploads).toHaveLength(4);
  service.refusal = undefined;
  await page.client.refresh();
  await wait(QUIET_MS);
  expect(service.account.settings['sounds']).toMatchObject({ boarding: false });
});

test('an answer for an account that has changed meanwhile is dropped', async () => {
  const service = createFakeMemberService({ settings: { views: {} } });
  const page = await openPage(service);
  page.views.add('甲', VIEW);
  let answer = () => {};
  service.answering = new Promise((done) => {
    answer = done;
  });
  service.refusal = { status: 409, body: { conflict: true, settings: { mode: 'quality' }, settings_version: 99 } };
  await wait(QUIET_MS);
  expect(service.uploads).toHaveLength(1);
  service.email = 'chen@example.tw';
  service.account = { version: 1, settings: { views: { RCTP: [view('乙')] } } };
  await page.client.refresh();
  answer();
  await wait(60_000);
  expect([page.names(), page.display.mode, service.uploads.length]).toEqual([['乙'], 'auto', 1]);
});

test('a full device keeps the views that it had, and says so', async () => {
  const service = createFakeMemberService({ settings: { views: {} } });
  let isFull = false;
  const device = {
    getItem: (key: string) => localStorage.getItem(key),
    removeItem: (key: string) => localStorage.removeItem(key),
    setItem(key: string, value: string) {
      if (isFull && key === cameraPresetsKey('RCSS') && value !== '[]')
        throw new DOMException('full', 'QuotaExceededError');
      localStorage.setItem(key, value);
    },
  };
  const page = await openPage(service, device as Storage);
  page.views.add('留下', VIEW);
  await wait(QUIET_MS);
  isFull = true;
  service.account = { version: 20, settings: { views: { RCTP: [view('新')], RCSS: [view('新')] } } };
  await page.client.refresh();
  expect([page.names(), page.status()]).toEqual([
    ['留下'],
    { ready: false, status: '無法更新此裝置的視角，請確認儲存空間。' },
  ]);
  page.display.setMode('quality'); // must not carry the old views over the new ones
  await wait(60_000);
  expect(service.account.settings['views']).toMatchObject({ RCSS: [{ name: '新' }] });
  isFull = false;
  await page.client.refresh();
  expect([page.names(), page.status()?.ready]).toEqual([['新'], true]);
});

test('of a list of views the first five good ones stay', async () => {
  const list = [
    view('1'),
    view('1', { name: 'twice' }),
    view('長'.repeat(25)),
    view('低', { position: [0, -200, 0] }),
    view('2', { more: 1 }),
    ...['3', '4', '5', '6'].map((name) => view(name)),
  ];
  const page = await openPage(createFakeMemberService({ settings: { views: { RCTP: list, RCSS: 'none' } } }));
  expect(page.views.list()).toEqual(['1', '2', '3', '4', '5'].map((name) => view(name)));
});
