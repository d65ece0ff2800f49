// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { startAccountProfileSync } from './account-profile-sync';
import { createMemberClient } from './client';
import { readMemberProfile, writeMemberProfile } from './profile';
import { createFakeMemberService } from './service.fixture';

// Fake timers let the tests pass through the upload delay and the retry delay without waiting. The
// storage is cleared because a profile saved by one test would otherwise be the starting profile
// of the next.
beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  localStorage.clear();
});
afterEach(() => vi.useRealTimers());

test('uploads a new name, retries after a failure, and prefers a newer profile of the account', async () => {
  const service = createFakeMemberService({ settings: { mode: 'quality', profile: { name: '林安' } } });
  const client = createMemberClient({ fetch: service.fetch });
  const sync = startAccountProfileSync({ client });
  await client.refresh();
  expect(readMemberProfile().name).toBe('林安');

  // The upload at 400 ms gets this failure, which starts the retry timer of 5000 ms. The second
  // wait therefore ends just as the retry runs, and the service has seen two uploads, the refused
  // one included.
  service.fixedResponse = { status: 500, body: {} };
  writeMemberProfile({ name: '長'.repeat(40) });
  await vi.advanceTimersByTimeAsync(400);
  service.fixedResponse = undefined;
  await vi.advanceTimersByTimeAsync(5000);
  expect(service.uploads).toHaveLength(2);
  expect(service.account.settings).toEqual({ mode: 'quality', profile: { name: '長'.repeat(32), avatar: null } });

  // Replaces the account behind the client's back, so the next upload still carries the older
  // version and is refused as a conflict.
  service.account = { version: 20, settings: { profile: { name: '別處' } } };
  writeMemberProfile({ name: '這裡' });
  const flushed = sync.flush();
  // flush() has already read the profile, so this edit counts as made during the upload. A
  // conflict discards it too: the account's name replaces both edits, and nothing more is uploaded
  // in the next ten seconds.
  writeMemberProfile({ name: '這裡也是' });
  await flushed;
  await vi.advanceTimersByTimeAsync(10_000);
  expect([readMemberProfile().name, service.account.version]).toEqual(['別處', 20]);
  sync.dispose();
  client.dispose();
});

/**
 * Must equal the upload delay of the sync, because the tests expect an upload right after this
 * time.
 */
const QUIET_MS = 400;
const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);
/**
 * Returns the name on the device and the one in the account, so that one assertion covers both
 * sides.
 */
const names = (service: ReturnType<typeof createFakeMemberService>) => [
  readMemberProfile().name,
  (service.account.settings['profile'] as { name: string }).name,
];

/**
 * The old name is written before the sync listens, so it does not count as an edit. `change` must
 * run before the client is created, because the client requests the state at once; refresh() then
 * joins that first request.
 */
async function open(change: (service: ReturnType<typeof createFakeMemberService>) => void = () => {}) {
  writeMemberProfile({ name: '上次' });
  const service = createFakeMemberService({ settings: { profile: { name: '林安' } } });
  change(service);
  const client = createMemberClient({ fetch: service.fetch });
  const sync = startAccountProfileSync({ client });
  onTestFinished(() => {
    sync.dispose();
    client.dispose();
  });
  await client.refresh();
  return { service, client, sync };
}

test("replaces the device's profile by the account's, and clears it for guests, but not offline", async () => {
  const { service, client, sync } = await open((one) => {
    one.online = false;
  });
  expect(readMemberProfile().name).toBe('上次');
  service.online = true;
  await client.refresh();
  expect(readMemberProfile().name).toBe('林安');
  await sync.flush();
  await wait(10_000);
  expect(service.uploads).toHaveLength(0); // there were no edits
  // Guests have no email, and a new sync has no known account either. It must still treat this
  // first state as a change of account, or the name '上次' would stay.
  await open((one) => {
    one.email = undefined;
  });
  expect(readMemberProfile().name).toBe('');
});

test('uploads an edit that was made during an upload after it', async () => {
  const { service, client, sync } = await open();
  const releaseChanges = service.delayChanges();
  writeMemberProfile({ name: '一' });
  await wait(QUIET_MS);
  writeMemberProfile({ name: '二' });
  // Joins the running upload instead of starting a second one, so the count stays at one until the
  // response is released.
  void sync.flush();
  await wait(QUIET_MS);
  expect(service.uploads).toHaveLength(1);
  releaseChanges();
  await wait(10_000);
  expect(names(service)).toEqual(['二', '二']);

  const { account } = service;
  // Version 7 is lower than the one the sync knows, so it must be ignored. Otherwise the next
  // upload would send version 7 and lose the account's current settings.
  service.account = { version: 7, settings: {} }; // an outdated response
  await client.refresh();
  service.account = account;
  writeMemberProfile({ name: '三' });
  await wait(QUIET_MS);
  expect(names(service)).toEqual(['三', '三']);
});

test('keeps a failed edit when newer settings arrive, and uploads it again', async () => {
  const { service, client } = await open();
  service.fixedResponse = { status: 500, body: {} };
  writeMemberProfile({ name: '這裡' });
  await wait(QUIET_MS);
  service.fixedResponse = undefined;
  // The sync takes over version 9 and its mode as the base of the next upload, but keeps the
  // edited name. The refresh also replaces the 5000 ms retry by the normal delay, so 400 ms are
  // enough.
  service.account = { version: 9, settings: { mode: 'quality', profile: { name: '別處' } } };
  await client.refresh();
  await wait(QUIET_MS);
  expect(names(service)).toEqual(['這裡', '這裡']);
  expect(service.account.settings['mode']).toBe('quality');
});

test.each([
  { status: 409, body: { conflict: true, settings: { profile: { name: '林' } }, settings_version: 9 } },
  { status: 500, body: {} },
])('ignores the response $status to an upload of a member who has signed out', async (refusal) => {
  const reported = vi.fn();
  window.addEventListener('airport-member-sync', reported, { once: true });
  const { service, client } = await open();
  const releaseChanges = service.delayChanges();
  writeMemberProfile({ name: '林' });
  await wait(QUIET_MS);
  service.email = 'chen@example.tw';
  // Another member is adopted whatever the version is, and the unsent edit of the previous member
  // is dropped with the change.
  service.account = { version: 7, settings: { profile: { name: '陳' } } };
  await client.refresh();
  // Set only after the refresh, so that the delayed upload of the previous member is what receives
  // it.
  service.fixedResponse = refusal;
  releaseChanges();
  await wait(10_000);
  expect(names(service)).toEqual(['陳', '陳']);
  expect(reported).not.toHaveBeenCalled();

  service.email = undefined;
  await client.refresh();
  // A guest's edit must not be uploaded, so the count stays at the one upload from before.
  writeMemberProfile({ name: '訪客' });
  await wait(10_000);
  expect(service.uploads).toHaveLength(1);
});
