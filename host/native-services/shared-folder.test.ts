/*
 * Checks that two hosts which take turns on one state folder see each other's journeys and
 * accounts, and how guest sessions behave. Requests go straight to the router's `answer`, without
 * a network. Before each POST to `members`, a test gets the member state, whose token and cookie
 * the POST then sends back. The folder lasts for the whole run, so the journeys test relies on
 * finding no saved journey at first.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { createHostSimulation } from '../server/clock';
import { createRouter } from '../server/router';
import { mount as mountJourneys } from './journeys';
import { mount as mountMembers } from './members';

const state = mkdtempSync(join(tmpdir(), 'quillbay-shared-folder-'));
afterAll(() => rmSync(state, { recursive: true }));

/** Starts one of the hosts that use the same folder. */
function createHost() {
  const { router, answer } = createRouter({ folders: { state, packages: state }, simulation: createHostSimulation() });
  mountJourneys(router);
  mountMembers(router);
  return async (method: string, path: string, body?: unknown, headers: Record<string, string> = {}) => {
    const given = await answer({ method, path: `/__host/${path}`, query: new URLSearchParams(), headers, body });
    // Without a `Set-Cookie` header, `cookie` is an empty string, which the guest test uses to
    // tell that a session goes on.
    return { status: given.status, json: given.json as never, cookie: given.headers?.['Set-Cookie'] ?? '' };
  };
}
const hosts = [createHost(), createHost()] as const;

test('two hosts save journeys one after the other, and refuse an older revision', async () => {
  const [one, two] = hosts;
  for (const host of hosts) expect(await host('GET', 'journeys')).toMatchObject({ json: null });
  const save = async (host: typeof one, revision: number) =>
    (await host('PUT', 'journeys', { revision, trips: revision })).status;
  // The array awaits each save before it starts the next. Host two is refused with revision 1
  // because host one has just saved that number, and succeeds with 2. Host one then fails with 2
  // in the same way, and succeeds with 3.
  expect([await save(one, 1), await save(two, 1), await save(two, 2), await save(one, 2), await save(one, 3)]).toEqual([
    200, 409, 200, 409, 200,
  ]);
  expect((await two('GET', 'journeys')).json).toEqual({ revision: 3, trips: 3 });
});

test('two hosts register accounts one after the other, and both know all of them', async () => {
  const emails = ['lin@example.tw', 'chen@example.tw', 'wang@example.tw'];
  // Each call opens a new session first, because the token must be sent together with the cookie
  // from the same answer.
  const enter = async (host: (typeof hosts)[0], way: string, email: string) => {
    const { json, cookie } = await host('GET', 'members/state');
    const headers = { cookie, 'x-member-csrf': (json as { csrf: string }).csrf };
    return host('POST', `members/${way}`, { email, password: 'a long password' }, headers);
  };
  for (const [turn, email] of emails.entries()) {
    // The hosts alternate: one registers the first and third address, two the second. Each new
    // session is then looked up on both hosts.
    const { cookie } = await enter(hosts[turn % 2]!, 'register', email);
    for (const host of hosts) {
      expect((await host('GET', 'members/state', undefined, { cookie })).json).toMatchObject({ member: { email } });
    }
  }
  for (const host of hosts) for (const email of emails) expect((await enter(host, 'login', email)).status).toBe(200);
});

test('a guest who signs out everywhere does not end the sessions of other guests', async () => {
  const openAsGuest = async () => {
    const { json, cookie } = await hosts[0]('GET', 'members/state');
    return { cookie, 'x-member-csrf': (json as { csrf: string }).csrf };
  };
  const guest = await openAsGuest();
  const otherGuest = await openAsGuest();
  expect((await hosts[0]('POST', 'members/logout', { all_devices: true }, guest)).status).toBe(200);
  const { cookie } = await hosts[0]('GET', 'members/state', undefined, otherGuest);
  expect(cookie).toBe(''); // the session continues, so there is no new cookie
});

test('explains a failed sign-in in a browser that blocks cookies', async () => {
  const { json } = await hosts[0]('GET', 'members/state');
  // Leaves out the cookie that came with the token, as a browser that blocks cookies would.
  const headers = { 'x-member-csrf': (json as { csrf: string }).csrf };
  const answer = await hosts[0]('POST', 'members/login', { email: 'lin@example.tw', password: 'any' }, headers);
  expect(answer).toMatchObject({ status: 403, json: { message: expect.stringContaining('Cookie') } });
});
