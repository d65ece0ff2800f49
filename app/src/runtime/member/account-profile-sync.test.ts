// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startAccountProfileSync } from './account-profile-sync';
import { createMemberClient } from './client';
import { readMemberProfile, writeMemberProfile } from './profile';
import { createFakeMemberService } from './service.fixture';

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  localStorage.clear();
});
afterEach(() => vi.useRealTimers());

test('a new name reaches the account, a failure is tried again, and a newer profile wins', async () => {
  const service = createFakeMemberService({ settings: { mode: 'quality', profile: { name: '林安' } } });
  const client = createMemberClient({ fetch: service.fetch });
  const sync = startAccountProfileSync({ client });
  await client.refresh();
  expect(readMemberProfile().name).toBe('林安');

  service.refusal = { status: 500, body: {} };
  writeMemberProfile({ name: '長'.repeat(40) });
  await vi.advanceTimersByTimeAsync(400);
  service.refusal = undefined;
  await vi.advanceTimersByTimeAsync(5000);
  expect(service.uploads).toHaveLength(2);
  expect(service.account.settings).toEqual({ mode: 'quality', profile: { name: '長'.repeat(32), avatar: null } });

  service.account = { version: 20, settings: { profile: { name: '別處' } } };
  writeMemberProfile({ name: '這裡' });
  await sync.flush();
  expect([readMemberProfile().name, service.account.version]).toEqual(['別處', 20]);
  sync.dispose();
  client.dispose();
});
