// @vitest-environment happy-dom
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { AirportAppRuntime } from '../runtime-object';
import { type CameraPreset, cameraPresetsKey, createCameraPresetStore } from '../settings/camera-preset-store';
import { createDisplaySettingsStore } from '../settings/display-settings';
import { createSoundSettings } from '../settings/sound-settings-store';
import { createMemberClient } from './client';
import { startMemberPreferenceSync } from './preference-sync';
import { readMemberProfile } from './profile';
import { createFakeMemberService } from './service.fixture';
import { createWindows } from './windows.fixture';

/**
 * An upload is expected this many milliseconds after the last change, and each further change
 * restarts the wait. Tests therefore wait exactly this long when they need the upload to have just
 * been sent, and less when it must still be pending.
 */
const QUIET_MS = 600;
const VIEW = { position: [0, 200, 0], target: [0, 0, 0], fov: 50 } as const;
/**
 * The id equals the name unless `more` replaces one of them. `more` is spread last, so `view('1',
 * { name: 'twice' })` keeps the id '1' and makes a duplicate of `view('1')`.
 */
const view = (name: string, more: object = {}): CameraPreset => ({ id: name, name, ...VIEW, ...more });
/**
 * Advances the fake clock and also lets pending promises settle. `wait(0)` thus delivers answers
 * that are ready without using up any of the quiet period.
 */
const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);
/**
 * Closes every page opened since the last reset. It starts as a function that does nothing, so
 * that the first `openPage` and `afterEach` can call it unconditionally.
 */
let closePages = () => {};

beforeEach(() => {
  // The fake clock must be in place before a page opens, because timers started on the real clock
  // would not react to `wait`.
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  localStorage.clear();
  sessionStorage.clear();
});
afterEach(() => {
  // Pages are closed while the fake clock is still installed, so that they end on the same clock
  // that they started on.
  closePages();
  vi.useRealTimers();
});

/**
 * Without options a page uses the real `localStorage` and an event target of its own. Windows that
 * share a device get both values from `createWindows`.
 */
type PageOptions = { storage?: Storage; events?: EventTarget };

/** Opens a page on the same device and closes the previous ones. */
function openPage(service: ReturnType<typeof createFakeMemberService>, options?: PageOptions) {
  closePages();
  // The reset keeps `openAnotherPage` from chaining the pages that were just closed, which would
  // otherwise be closed again with the new one.
  closePages = () => {};
  return openAnotherPage(service, options);
}

async function openAnotherPage(
  service: ReturnType<typeof createFakeMemberService>,
  { storage = localStorage, events = new EventTarget() }: PageOptions = {},
) {
  // The previous closer is captured before `closePages` is replaced below. Each new closer calls
  // the one before it, so a single call closes all open windows, the oldest first.
  const closeOthers = closePages;
  const runtime: Partial<AirportAppRuntime> = {};
  const client = createMemberClient({ fetch: service.fetch, events });
  const display = createDisplaySettingsStore({ storage, events });
  const sound = createSoundSettings({ storage, events });
  const views = createCameraPresetStore(storage, 'RCTP', events);
  const scopes: unknown[] = [];
  // The listener has to be registered before the sync starts. Otherwise it would miss the event
  // with `initial: true`, which tests expect as the first entry of `scopes`.
  events.addEventListener('airport-member-scope-changed', (event) => scopes.push((event as CustomEvent).detail));
  startMemberPreferenceSync({ client, display, sound, runtime, events, storage: () => storage });
  closePages = () => {
    closeOthers();
    // The page announces its end on its own event target before the client is disposed, in the
    // order of a real page that is being left.
    events.dispatchEvent(new Event('pagehide'));
    client.dispose();
  };
  // Lets the first answer of the service arrive, so the caller gets a page that has already loaded
  // the account or knows that it is offline.
  await wait(0);
  return {
    client,
    display,
    sound,
    views,
    runtime,
    scopes,
    // `names` and `status` are functions because they must read the current state at each call,
    // not the state at the time of opening.
    names: () => views.list().map(({ name }) => name),
    status: () => runtime.cameraPresetSync,
  };
}

/**
 * Reads the stored note of whose settings the device holds, which version they are based on, and
 * whether an upload is pending (`dirty`). For a guest the record has no owner.
 */
const ownerRecord = () => JSON.parse(localStorage.getItem('airport-app-camera-owner-v1')!);

test('uploads ten quick changes at once, and keeps settings that the app does not know', async () => {
  const service = createFakeMemberService({
    settings: { views: { RCYU: ['花蓮'] }, theme: 'x', sounds: { metro: true, other: 1 } },
  });
  const page = await openPage(service);
  expect(page.status()).toEqual({ ready: true, status: '已載入會員視角，與網頁帳號共用。' });
  const listener = vi.fn();
  for (const choices of [page.display, page.sound]) choices.subscribe(listener);
  // Eight changes at intervals of 300 ms take 2400 ms, four times the quiet period, so an upload
  // would slip out here if a change did not restart the wait. The last index, 7, is odd and leaves
  // `metro` at false.
  for (let change = 0; change < 8; change++) {
    page.sound.set('metro', change % 2 === 0);
    await wait(QUIET_MS / 2);
  }
  page.display.setMode('quality');
  page.views.add('夜景', VIEW);
  await wait(QUIET_MS - 1);
  expect(service.uploads).toHaveLength(0);
  // The first millisecond completes the quiet period. The rest of the minute would reveal a second
  // upload, for example one caused by the response to the first.
  await wait(60_000);
  expect(service.uploads).toHaveLength(1);
  // The upload names version 7, on which the changes are based, and the account then moves to 8.
  // The unknown `theme`, the unknown sound `other` and the views of RCYU must go back unchanged,
  // since an upload without them would delete them.
  expect(service.uploads[0]).toMatchObject({
    version: 7,
    settings: {
      theme: 'x',
      mode: 'quality',
      sounds: { metro: false, boarding: true, ambience: true, other: 1 },
      views: { RCTP: [{ name: '夜景' }], RCYU: ['花蓮'] },
    },
  });
  expect(page.status()?.status).toBe('視角、畫面與音效設定已同步至會員。');
  expect(ownerRecord()).toEqual({ owner: 'lin@example.tw', version: 8, dirty: false });
  // The two subscriptions account for 2 calls, the eight sound changes and the one mode change for
  // 9.
  expect(listener).toHaveBeenCalledTimes(2 + 9); // the response has caused no further change
});

test.each([
  { server: 7, mode: 'quality', metro: false, uploads: 1 },
  { server: 8, mode: 'auto', metro: true, uploads: 0 },
])(
  'choices made offline at version 7 meet version $server of the account: $mode',
  async ({ server, mode, metro, uploads }) => {
    const settings = { views: {}, mode: 'auto', sounds: { metro: true } };
    const service = createFakeMemberService({ settings });
    const offline = await openPage(service);
    service.online = false;
    offline.display.setMode('quality');
    offline.sound.set('metro', false);
    await wait(QUIET_MS);

    service.online = true;
    // Emptying the array in place keeps the one that the service writes to, and limits the later
    // counts to uploads made after the connection returned.
    service.uploads.length = 0;
    service.account = { settings, version: server };
    const page = await openPage(service);
    await wait(60_000);
    expect([page.display.mode, page.sound.state.metro]).toEqual([mode, metro]);
    expect(service.uploads.map((upload) => upload.settings['mode'])).toEqual(Array(uploads).fill('quality'));
    // Both cases end at version 8: 7 plus one upload, or 8 plus none.
    expect(service.account.version).toBe(server + uploads);

    // A third page shows that the pending mark was cleared in both cases. If it had remained, this
    // page would upload again and raise the count.
    const next = await openPage(service); // no change is pending
    await wait(60_000);
    expect([next.display.mode, service.uploads.length]).toEqual([mode, uploads]);
  },
);

test('views that were edited offline win if the account still has the same version', async () => {
  const service = createFakeMemberService({ settings: { views: { RCTP: [view('舊')] } } });
  // This first page stores the member's views on the device. Without it, the offline page would
  // have nothing to show for the account.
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

  service.online = false;
  // The refresh is how the page learns that it is offline. After that, a change must only be kept;
  // a failed attempt would replace the status checked below with the one about retrying.
  await page.client.refresh();
  page.display.setMode('quality');
  await wait(10_000);
  expect(page.status()?.status).toBe('目前離線，使用此裝置已保存的帳號視角。'); // no attempt
});

test("copies a guest's views to a new account, and restores them after signing out", async () => {
  // Version 0 stands for an account without saved settings, which is the case where a guest's
  // views may be copied to it.
  const service = createFakeMemberService({ version: 0 });
  service.email = undefined;
  const page = await openPage(service);
  page.display.setMode('quality');
  page.views.add('訪客', VIEW);
  expect(page.status()).toEqual({ ready: true, status: '訪客視角保存在此裝置。' });
  // A guest's changes are not marked for upload, although the mode and a view have just been
  // changed, because there is no account to send them to.
  expect(ownerRecord()).toEqual({ version: 0, dirty: false });
  service.email = 'lin@example.tw';
  await page.client.changed();
  await wait(QUIET_MS);
  expect(service.account.settings['views']).toMatchObject({ RCTP: [{ name: '訪客' }] });
  expect(page.status()?.status).toBe('視角、畫面與音效設定已同步至會員。');

  service.account = {
    version: 5,
    settings: { mode: 'auto', views: { RCTP: [view('會員')] }, profile: { name: '林安' } },
  };
  // The same member stays signed in here, so the refresh must replace the views without adding an
  // entry to `scopes`.
  await page.client.refresh();
  expect([page.names(), readMemberProfile().name]).toEqual([['會員'], '林安']);
  service.email = undefined;
  await page.client.changed();
  // Signing out brings back the guest's views and empties the profile name. The mode is not
  // brought back: the guest had chosen 'quality', yet 'auto' is expected.
  expect([page.names(), readMemberProfile().name, page.display.mode]).toEqual([['訪客'], '', 'auto']);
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

test("uploads the device's choices to a new account, even after a change of its profile or page", async () => {
  const service = createFakeMemberService({ version: 0 });
  // Written directly and before any page opens, so the device has views but no record of their
  // owner.
  localStorage.setItem(cameraPresetsKey('RCTP'), JSON.stringify([view('早')])); // stored by a version without accounts
  const page = await openPage(service);
  // The account now has version 1 but only a profile. A version above 0 must not be taken to mean
  // that the account already holds views, a mode or sounds.
  service.account = { version: 1, settings: { profile: { name: '林安' } } };
  await page.client.refresh();
  // No time has passed on the fake clock, so the first page has not uploaded yet. The new page has
  // to take over the pending upload from what is stored.
  const next = await openPage(service);
  await wait(QUIET_MS);
  expect(service.account.settings).toMatchObject({
    mode: 'auto',
    sounds: { metro: true },
    views: { RCTP: [{ name: '早' }] },
  });
  next.views.add('會員', VIEW);
  service.email = undefined;
  await next.client.changed();
  expect(next.names()).toEqual(['早']);

  // Second case: a device without any views. Its default mode must still reach the new account,
  // even though the page that first planned the upload is replaced at once.
  localStorage.clear();
  service.email = 'lin@example.tw';
  service.account = { version: 0, settings: {} };
  await openPage(service);
  await openPage(service);
  await wait(QUIET_MS);
  expect(service.account.settings).toMatchObject({ mode: 'auto' });
});

test('keeps the views of two members and a guest apart in two windows', async () => {
  const service = createFakeMemberService();
  const accounts = new Map([
    ['lin@example.tw', { version: 3, settings: { views: { RCTP: [view('林')], RCMQ: [view('林')] } } }],
    ['chen@example.tw', { version: 3, settings: { views: { RCSS: [view('陳')] } } }],
  ]);
  const open = createWindows();
  service.email = undefined;
  const [one, two] = [await openAnotherPage(service, open()), await openAnotherPage(service, open())];
  /** Signs in as `email`, or out. The other window learns of it only if `notify` reports it. */
  async function change(email: string | undefined, notify: () => unknown) {
    // Uploads replace `service.account`, so the current one is put back under its member before
    // another account takes its place.
    if (service.email) accounts.set(service.email, service.account as never);
    service.email = email;
    // For a sign-out the lookup finds nothing and the last account stays in the service, where a
    // guest must neither see nor change it.
    service.account = accounts.get(email!) ?? service.account;
    // `refresh` and `changed` are handed over as bare functions and called without their client,
    // so they must not depend on `this`.
    await notify();
    await wait(10_000);
  }
  const names = () => [one.names(), two.names()];

  one.views.add('訪客', VIEW);
  await change('lin@example.tw', one.client.refresh);
  two.views.add('林二', VIEW);
  await wait(10_000);
  // Unlike a new account, this one has views of its own, so the guest's view is not added to them.
  // The view added in the second window reaches the first.
  expect(names()).toEqual(Array(2).fill(['林', '林二']));
  await change(undefined, one.client.changed);
  two.views.add('訪客二', VIEW);
  await change('chen@example.tw', two.client.changed);
  one.views.add('陳二', VIEW);
  await wait(10_000);
  await change(undefined, two.client.refresh);
  expect(names()).toEqual(Array(2).fill(['訪客', '訪客二']));
  await change('lin@example.tw', two.client.changed);
  expect(names()).toEqual(Array(2).fill(['林', '林二']));
  // This last sign-out also makes `change` store the final account in the map that is read below.
  await change(undefined, one.client.changed);
  // RCMQ and RCSS are shown by neither window. Their views must survive each change of member as
  // well, so the sync may not limit itself to the airport on screen.
  expect(Object.fromEntries([...accounts].map(([email, { settings }]) => [email, settings.views]))).toMatchObject({
    'lin@example.tw': { RCTP: [{ name: '林' }, { name: '林二' }], RCMQ: [{ name: '林' }] },
    'chen@example.tw': { RCTP: [{ name: '陳二' }], RCSS: [{ name: '陳' }] },
  });
});

test('a window that has missed newer settings does not overwrite them', async () => {
  const service = createFakeMemberService({ settings: { views: {}, profile: { name: '舊' } } });
  const open = createWindows();
  const [one, two] = [await openAnotherPage(service, open()), await openAnotherPage(service, open())];
  // Version 8 comes from elsewhere, and only the first window asks for it. The second must build
  // on what the first has stored, not on the version 7 that it loaded itself.
  service.account = { version: 8, settings: { views: { RCTP: [view('別處')] }, profile: { name: '新' } } };
  await one.client.refresh();
  await wait(QUIET_MS);
  // Taking over newer settings must not count as a choice of the user in either window, or the
  // same settings would be sent back.
  expect(service.uploads).toHaveLength(0);
  two.views.add('這裡', VIEW);
  await wait(10_000);
  expect(service.account.settings).toMatchObject({
    views: { RCTP: [{ name: '別處' }, { name: '這裡' }] },
    profile: { name: '新' },
  });
  expect(service.account.version).toBe(9); // one upload for both windows

  one.views.add('又一個', VIEW);
  await wait(10_000);
  const synced = '視角、畫面與音效設定已同步至會員。'; // not reported as a change by another device
  expect([one.status()?.status, two.status()?.status]).toEqual([synced, synced]);
});

test('accepts the response to an upload after another window has signed out', async () => {
  const service = createFakeMemberService({ settings: { views: {} } });
  const open = createWindows();
  const [one, two] = [await openAnotherPage(service, open()), await openAnotherPage(service, open())];
  // Holds back the second window's upload, so that its response arrives after the storage has
  // passed to the guest.
  const releaseChanges = service.delayChanges();
  two.views.add('會員', VIEW);
  await wait(QUIET_MS);
  service.email = undefined;
  await one.client.refresh();
  await wait(0);
  releaseChanges();
  await wait(0);
  one.views.add('訪客', VIEW);
  await wait(10_000);
  // The upload belongs to the member although the response arrives late. The guest's view must
  // stay out of the account, and the member's view out of the guest's list.
  expect([service.account.settings['views'], one.names()]).toMatchObject([{ RCTP: [{ name: '會員' }] }, ['訪客']]);
  service.email = 'lin@example.tw';
  await one.client.changed();
  await wait(10_000);
  expect([one.names(), two.names()]).toEqual([['會員'], ['會員']]);
});

test('clearing the storage under an open page deletes nothing from the account', async () => {
  const service = createFakeMemberService({ settings: { views: { RCTP: [view('舊')] } } });
  const page = await openPage(service);
  localStorage.clear();
  // The emptied storage now seems to hold a list with just one view. Uploading that list would
  // delete the old view from the account, so the expected outcome gives up the new view and
  // restores the old one.
  page.views.add('新', VIEW);
  await wait(120_000);
  expect([page.names(), service.account.settings['views']]).toMatchObject([['舊'], { RCTP: [{ name: '舊' }] }]);
});

test("restores the account's views after the storage was cleared under two windows", async () => {
  const settings = { views: { RCTP: [view('舊')] }, mode: 'quality' };
  const service = createFakeMemberService({ settings });
  const open = createWindows();
  const pages = [await openAnotherPage(service, open()), await openAnotherPage(service, open())];
  // A third window without a page does the clearing, so both pages learn of it only from outside.
  open().storage.clear();
  await wait(QUIET_MS);
  expect(pages.map((page) => [page.names(), page.display.mode])).toEqual(Array(2).fill([['舊'], 'quality']));
  await wait(10_000);
  // The version is still 7, which shows that the pages restored their views without uploading
  // anything.
  expect(service.account).toEqual({ settings, version: 7 });
});

test('keeps a view that is saved while another window receives a response', async () => {
  const lagMs = 10;
  const service = createFakeMemberService({ settings: { views: { RCTP: [view('舊')] } } });
  // With these delays a window sees another window's writes late and one after another, so it can
  // observe a half-finished change.
  const open = createWindows(lagMs, lagMs);
  const [one, two] = [await openAnotherPage(service, open()), await openAnotherPage(service, open())];
  await wait(1000);
  const releaseChanges = service.delayChanges();
  one.display.setMode('quality');
  await wait(QUIET_MS);
  two.views.add('新', VIEW);
  await wait(2 * lagMs); // the first window has received the view, but not yet its mark for upload
  // The response is for an upload made before the new view existed and lists only the old one. The
  // first window must not store that list over the view that it has just received.
  releaseChanges();
  await wait(10_000);
  expect([one.names(), two.names()]).toEqual(Array(2).fill(['舊', '新']));
  expect(service.account.settings).toMatchObject({
    mode: 'quality',
    views: { RCTP: [{ name: '舊' }, { name: '新' }] },
  });
});

test('keeps a view that is saved while another window receives one for another airport', async () => {
  const service = createFakeMemberService({ settings: { views: {} } });
  const open = createWindows(10, 10);
  const here = open();
  const [one, two] = [await openAnotherPage(service, open()), await openAnotherPage(service, here)];
  await wait(1000);
  service.account = { version: 8, settings: { views: { RCTP: [view('別處')] } } };
  // This store shares storage and events with the second page but serves another airport. Its
  // write and the first window's new settings cross, and each window must combine them by airport.
  createCameraPresetStore(here.storage, 'RCSS', here.events).add('這裡', VIEW);
  await one.client.refresh();
  await wait(10_000);
  // Both pages show RCTP, so the view for RCSS can only be checked in the account.
  expect([one.names(), two.names()]).toEqual([['別處'], ['別處']]);
  expect(service.account.settings['views']).toMatchObject({ RCTP: [{ name: '別處' }], RCSS: [{ name: '這裡' }] });
});

test('a window that has missed a sign-in uploads nothing for that member', async () => {
  const service = createFakeMemberService({ settings: { views: {} } });
  const open = createWindows();
  const [one] = [await openAnotherPage(service, open()), await openAnotherPage(service, open())];
  service.email = 'chen@example.tw';
  // The version is 7, as for the previous member, so the number alone does not tell the second
  // window that the member has changed. It has to compare the owner.
  service.account = { version: 7, settings: { views: { RCTP: [view('陳')] } } };
  await one.client.refresh();
  await wait(0);
  one.views.add('陳二', VIEW);
  await wait(10_000);
  // The second window receives the new view too, but still believes in the previous member. A
  // second upload here would be its own.
  expect(service.uploads).toHaveLength(1);
  expect(one.names()).toEqual(['陳', '陳二']);
});

test("does not upload a guest's view while the member's views are still arriving", async () => {
  const gapMs = 10;
  const service = createFakeMemberService({ settings: { views: { RCTP: [view('會員')] } } });
  const open = createWindows(gapMs, gapMs);
  const [one, two] = [await openAnotherPage(service, open()), await openAnotherPage(service, open())];
  service.email = undefined;
  // Both windows must know that they are signed out; otherwise the view added below would be a
  // member's view in one of them.
  for (const { client } of [one, two]) await client.refresh();
  await wait(1000);
  two.views.add('訪客', VIEW);
  // After 585 ms, 15 ms of the quiet period are left. A timer of the second window would run out
  // during the sign-in, when with gaps of 10 ms only part of the member's data has reached it.
  await wait(QUIET_MS - 1.5 * gapMs);
  service.email = 'lin@example.tw';
  await one.client.refresh();
  await wait(1000);
  // If the guest's view had been uploaded by mistake, this second refresh would bring it into the
  // first window's list.
  await one.client.refresh();
  await wait(10_000);
  expect([one.names(), service.account.settings['views']]).toMatchObject([['會員'], { RCTP: [{ name: '會員' }] }]);
});

test("a window that has missed a sign-in restores the guest's views", async () => {
  const service = createFakeMemberService({ settings: { views: { RCTP: [view('會員')] } } });
  const open = createWindows();
  service.email = undefined;
  const [guest, other] = [await openAnotherPage(service, open()), await openAnotherPage(service, open())];
  other.sound.set('metro', false);
  await wait(0);
  expect(guest.status()?.status).toBe('尚未登入，使用此裝置的訪客視角與設定。');
  other.views.add('訪客', VIEW);
  await wait(0);
  expect(guest.status()?.status).toBe('訪客視角保存在此裝置。');
  service.email = 'lin@example.tw';
  await other.client.refresh();
  await wait(0);
  expect(guest.names()).toEqual(['會員']);
  service.email = undefined; // the other window was closed before it learned of it
  await guest.client.refresh();
  // The guest's views return although this window never learned of the sign-in from the service.
  // For it the scope has not changed, so `scopes` holds only the initial entry.
  expect([guest.names(), guest.scopes.length]).toEqual([['訪客'], 1]);
});

test('newer settings of another device win a conflict', async () => {
  const service = createFakeMemberService({ settings: { views: {} } });
  const page = await openPage(service);
  service.account = {
    version: 9,
    settings: { views: { RCTP: [view('別處')] }, mode: 'quality', profile: { name: '別名' } },
  };
  // The page still builds on version 7 while the account is at 9, so its upload is refused. The
  // refusal brings the newer settings, and the local view gives way to them.
  page.views.add('這裡', VIEW);
  await wait(QUIET_MS);
  expect([page.names(), page.display.mode, readMemberProfile().name]).toEqual([['別處'], 'quality', '別名']);
  expect(page.status()?.status).toBe('已套用其他裝置更新的會員視角與設定。');
  await wait(60_000);
  // The one upload is the refused one. After taking over the other settings, the page has nothing
  // left to send.
  expect(service.uploads).toHaveLength(1);
});

test('accepts a reset by another device to an earlier upload of this one', async () => {
  const service = createFakeMemberService({ settings: { views: {} } });
  const page = await openPage(service);
  for (const name of ['甲', '乙']) {
    page.views.add(name, VIEW);
    await wait(QUIET_MS);
  }
  const [first] = service.uploads;
  // The two uploads led to versions 8 and 9. Version 10 has the content of the first one, so a
  // page that recognized its own uploads by content alone would ignore the reset and send its
  // three views.
  service.account = { version: 10, settings: first!.settings };
  page.views.add('丙', VIEW);
  await wait(10_000);
  expect([page.names(), service.account.version]).toEqual([['甲'], 10]);
});

test('uploads the views to an account that was reset, and follows its new version numbers', async () => {
  const service = createFakeMemberService({ settings: { views: { RCTP: [view('舊')] } } });
  await openPage(service);
  service.account = { version: 0, settings: {} };
  const page = await openPage(service);
  await wait(QUIET_MS);
  expect(service.account).toMatchObject({ version: 1, settings: { views: { RCTP: [{ name: '舊' }] } } });
  // Version 2 is lower than the 7 that this device once knew. After the reset, versions must be
  // compared with the new count, or the page would reject this as outdated.
  service.account = { version: 2, settings: { views: { RCTP: [view('別處')] } } };
  await page.client.refresh();
  expect(page.names()).toEqual(['別處']);
});

describe('a new page', () => {
  const sounds = { boarding: true, metro: true, ambience: true };
  // All three sounds are listed, so these settings can equal the complete choices of a device. The
  // tests below depend on such an equality.
  const before = { version: 7, settings: { views: {}, mode: 'auto', sounds } };

  test('keeps a reverted choice when the upload of the earlier one arrives late', async () => {
    const service = createFakeMemberService(before);
    const first = await openPage(service);
    const releaseChanges = service.delayChanges();
    first.display.setMode('quality');
    await wait(QUIET_MS);
    first.display.setMode('auto');
    // The new page loads 'auto' from the account and has 'auto' itself, so nothing seems to be
    // pending. Only the stored state can tell it that an upload of 'quality' is still on its way.
    const page = await openPage(service);
    releaseChanges();
    await wait(10_000);
    await page.client.refresh();
    await wait(10_000);
    expect([page.display.mode, service.account.settings['mode']]).toEqual(['auto', 'auto']);
  });

  test('uploads the latest choice although an outdated response equals it', async () => {
    const service = createFakeMemberService(before);
    const first = await openPage(service);
    first.display.setMode('quality');
    await wait(QUIET_MS);
    first.display.setMode('auto');
    // The account has already accepted 'quality', but this page is answered with version 7 and
    // 'auto'. The match with the device's choice must not cancel the upload.
    await openPageWithAnswer(service, before);
    await wait(10_000);
    expect(service.account.settings['mode']).toBe('auto');
  });

  test("adds a new view to another device's although it received an outdated response", async () => {
    const service = createFakeMemberService(before);
    const first = await openPage(service);
    // The device has already seen version 8 with a view for this airport. The answer given to the
    // next page, version 7 without views, must not take that view away.
    service.account = { version: 8, settings: { views: { RCTP: [view('別處')] } } };
    await first.client.refresh();
    const page = await openPageWithAnswer(service, before);
    page.views.add('這裡', VIEW);
    await wait(10_000);
    expect(service.account.settings['views']).toMatchObject({ RCTP: [{ name: '別處' }, { name: '這裡' }] });
  });

  async function openPageWithAnswer(service: ReturnType<typeof createFakeMemberService>, old: typeof before) {
    // Swaps the account only while the page opens. This works because `openPage` returns after the
    // first answer has arrived, so later requests meet the current account again.
    const { account } = service;
    service.account = old;
    const page = await openPage(service);
    service.account = account;
    return page;
  }
});

test.each(['the same page', 'the next page'])(
  "does not mistake its own upload for another device's if the response was lost: %s",
  async (where) => {
    const service = createFakeMemberService({ settings: { views: {} } });
    const first = await openPage(service);
    service.losesResponses = true;
    first.views.add('甲', VIEW);
    // The account takes this upload and moves on, but the page does not hear of it and keeps
    // building on version 7.
    await wait(QUIET_MS);
    first.views.add('乙', VIEW);
    first.display.setMode('quality');
    if (where === 'the same page') await wait(QUIET_MS); // rejected, and this response is lost, too
    service.losesResponses = false;
    // The next attempt is refused because of the higher version. The settings that come with the
    // refusal are the page's own earlier upload, so the later view and mode must win over them.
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

test('keeps a view saved during an upload, even if the account has normalized the uploaded one', async () => {
  const service = createFakeMemberService({ settings: { views: {} } });
  const page = await openPage(service);
  const releaseChanges = service.delayChanges();
  page.views.add('甲', VIEW);
  await wait(QUIET_MS);
  page.views.add('乙', VIEW);
  // The account has stored the view with a `fov` of 49.9 instead of 50. The response therefore
  // differs from what was sent, which must not be mistaken for a reason to drop the view added
  // since.
  service.account = { version: 8, settings: { views: { RCTP: [view('甲', { fov: 49.9 })] } } };
  service.fixedResponse = { status: 200, body: { settings: service.account.settings, settings_version: 8 } };
  releaseChanges();
  await wait(0);
  // The fixed answer has to end before the second view is uploaded, or that upload would never
  // change the account.
  service.fixedResponse = undefined;
  await wait(10_000);
  expect(service.account.settings['views']).toMatchObject({ RCTP: [{ name: '甲' }, { name: '乙' }] });
});

test('keeps all views if the first of several uploads with lost responses has arrived', async () => {
  const service = createFakeMemberService({ settings: { views: {} } });
  const page = await openPage(service);
  service.losesResponses = true;
  for (const name of ['甲', '乙', '丙']) {
    page.views.add(name, VIEW);
    // Four attempts end after 600 + 2000 + 4000 + 8000 = 14,600 ms, so each view has used up its
    // attempts before the next is added.
    await wait(15_000);
  }
  service.losesResponses = false;
  await page.client.refresh();
  await wait(10_000);
  expect(page.names()).toEqual(['甲', '乙', '丙']);
});

test.each([
  { status: 409, body: { message: '帳號已變更' } },
  { status: 200, body: {} },
])('stops after four failures with $status $body, until a change, a refresh or a return', async (refusal) => {
  const service = createFakeMemberService({ settings: { views: {} } });
  const page = await openPage(service);
  service.fixedResponse = refusal;
  page.sound.set('boarding', false);
  // The attempts fall at 600, 2600, 6600 and 14,600 ms, as the delay doubles after each failure. A
  // fifth after another 16,000 ms would show up in the 40 seconds waited below.
  await wait(QUIET_MS + 2000 + 4000 + 8000);
  expect(service.uploads).toHaveLength(4);
  expect(page.status()?.status).toBe('暫時無法同步；視角已保存在此裝置，連線後重試。');
  await wait(40_000);
  expect(service.uploads).toHaveLength(4);
  // A new change allows four further attempts, which makes eight in total.
  page.sound.set('metro', false);
  await wait(60_000);
  expect(service.uploads).toHaveLength(8);
  service.fixedResponse = undefined;
  await page.client.refresh();
  await wait(QUIET_MS);
  expect(service.account.settings['sounds']).toMatchObject({ boarding: false });
});

test('runs one upload at a time, and none while the page is hidden or closed', async () => {
  const service = createFakeMemberService({ settings: { views: {} } });
  const page = await openPage(service);
  const releaseChanges = service.delayChanges();
  for (const mode of ['quality', 'auto']) {
    page.display.setMode(mode);
    await wait(QUIET_MS);
  }
  // The second choice has completed its quiet period too, but must wait until the first upload is
  // answered.
  expect(service.uploads).toHaveLength(1);
  releaseChanges();
  await wait(10_000);
  expect(service.account.settings['mode']).toBe('auto');

  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  // The mocked property does not fire an event by itself, so the page has to be told of the change
  // here and again after the restore.
  document.dispatchEvent(new Event('visibilitychange'));
  page.display.setMode('quality');
  await wait(10_000);
  // The count includes the two uploads made before the page was hidden. The change made since is
  // kept and sent after the return.
  expect(service.uploads).toHaveLength(2);
  hidden.mockRestore();
  document.dispatchEvent(new Event('visibilitychange'));
  await wait(QUIET_MS);
  expect(service.account.settings['mode']).toBe('quality');

  service.fixedResponse = { status: 500, body: {} };
  page.display.setMode('auto');
  const releaseFailure = service.delayChanges();
  await wait(QUIET_MS);
  closePages();
  releaseFailure();
  await wait(60_000);
  // The fourth upload fails after its page was closed. A fifth would mean that the closed page
  // still retries.
  expect(service.uploads).toHaveLength(4);
});

test('a page that was closed during its upload does not affect later choices', async () => {
  const service = createFakeMemberService({ settings: { views: {} } });
  const page = await openPage(service);
  const releaseChanges = service.delayChanges();
  page.display.setMode('quality');
  await wait(QUIET_MS);
  // This change comes after the upload was sent, so the pending request does not contain it. The
  // next page finds it stored as not yet uploaded.
  page.sound.set('metro', false);
  const next = await openPage(service);
  releaseChanges();
  await wait(0);
  next.sound.set('metro', true);
  await wait(10_000);
  // The refresh would expose a wrong record left by the closed page, since the account's settings
  // would then replace the latest choice.
  await next.client.refresh();
  await wait(10_000);
  expect([next.sound.state.metro, service.account.settings['sounds']]).toMatchObject([true, { metro: true }]);
});

test.each([
  { status: 409, body: { conflict: true, settings: { mode: 'quality' }, settings_version: 99 } },
  { status: 500, body: {} },
])('ignores the response $status to an upload of a member who has signed out', async (refusal) => {
  const service = createFakeMemberService({ settings: { views: {} } });
  const page = await openPage(service);
  page.views.add('甲', VIEW);
  const releaseChanges = service.delayChanges();
  service.fixedResponse = refusal;
  await wait(QUIET_MS);
  expect(service.uploads).toHaveLength(1);
  service.email = 'chen@example.tw';
  service.account = { version: 1, settings: { views: { RCTP: [view('乙')] } } };
  await page.client.refresh();
  // The answer arrives when the page already shows the other member. It must change neither the
  // views, the mode nor the status.
  releaseChanges();
  await wait(60_000);
  expect([page.names(), page.display.mode, service.uploads.length]).toEqual([['乙'], 'auto', 1]);
  expect(page.status()?.status).toBe('已載入會員視角，與網頁帳號共用。');
});

/** Mocks a storage that rejects the writes for which `refuses` returns true. */
function createDevice() {
  // `refuses` is looked up on the device at every write, so a test can replace it while a page is
  // open. Reading and removing keep working, as they do in a full browser storage.
  const device = {
    refuses: (_key: string, _value: string) => false,
    getItem: (key: string) => localStorage.getItem(key),
    removeItem: (key: string) => localStorage.removeItem(key),
    setItem(key: string, value: string) {
      if (device.refuses(key, value)) throw new DOMException('full', 'QuotaExceededError');
      localStorage.setItem(key, value);
    },
  };
  return device as typeof device & Storage;
}

test('keeps the previous views if the storage is full, and reports it', async () => {
  const service = createFakeMemberService({ settings: { views: {} } });
  const device = createDevice();
  const page = await openPage(service, { storage: device });
  page.views.add('留下', VIEW);
  await wait(QUIET_MS);
  // Only a non-empty list for RCSS is refused, while RCTP could be written. The old RCTP view
  // expected below thus shows that the lists are replaced together or not at all.
  device.refuses = (key, value) => key === cameraPresetsKey('RCSS') && value !== '[]';
  service.account = { version: 20, settings: { views: { RCTP: [view('新')], RCSS: [view('新')] } } };
  await page.client.refresh();
  expect([page.names(), page.status()]).toEqual([
    ['留下'],
    { ready: false, status: '無法更新此裝置的視角，請確認儲存空間。' },
  ]);
  page.display.setMode('quality'); // must not replace the account's new views by the old ones
  await wait(60_000);
  expect(service.account.settings['views']).toMatchObject({ RCSS: [{ name: '新' }] });
  device.refuses = () => false;
  await page.client.refresh();
  expect([page.names(), page.status()?.ready]).toEqual([['新'], true]);
  expect(localStorage.getItem(cameraPresetsKey('RCKH'))).toBeNull(); // not written
});

test('uploads a view even if the storage has no room for its copy', async () => {
  const service = createFakeMemberService({ settings: { views: { RCTP: [view('舊')] } } });
  const device = createDevice();
  const page = await openPage(service, { storage: device });
  // The view itself can be saved; only the copy kept for the sync is refused. The status reports
  // this, but the upload must not depend on that copy.
  device.refuses = (key) => key.startsWith('airport-app-camera-cache-v1:');
  page.views.add('新', VIEW);
  expect(page.status()?.status).toBe('無法保存視角同步狀態，請確認裝置儲存空間。');
  await wait(10_000);
  expect(service.account.settings['views']).toMatchObject({ RCTP: [{ name: '舊' }, { name: '新' }] });
});

test('works for guests without a storage', async () => {
  const service = createFakeMemberService();
  service.email = undefined;
  const device = createDevice();
  // Every write fails from the start, while reads still work. The page must nevertheless report
  // itself as ready with the usual status for a guest.
  device.refuses = () => true;
  const page = await openPage(service, { storage: device });
  expect(page.status()).toEqual({ ready: true, status: '尚未登入，使用此裝置的訪客視角與設定。' });
});

test('keeps the first five valid views of a list', async () => {
  // Left out are the repeated id '1', the name of 25 characters and the position at height -200.
  // View '2' stays but loses its unknown field, and '6' would be the sixth valid one.
  const list = [
    view('1'),
    view('1', { name: 'twice' }),
    view('長'.repeat(25)),
    view('低', { position: [0, -200, 0] }),
    view('2', { more: 1 }),
    ...['3', '4', '5', '6'].map((name) => view(name)),
  ];
  // The text in place of a list for RCSS must not keep the valid list for RCTP from loading.
  const page = await openPage(createFakeMemberService({ settings: { views: { RCTP: list, RCSS: 'none' } } }));
  expect(page.views.list()).toEqual(['1', '2', '3', '4', '5'].map((name) => view(name)));
});
