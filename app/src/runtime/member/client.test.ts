// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createMemberClient, createMemberFetch, type MemberState } from './client';
import { createFakeMemberService } from './service.fixture';

// The fake clock drives the client's response timeout and its refresh interval, and it stands
// still unless a test advances it.
beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => vi.useRealTimers());

/**
 * The client gives this message both when no response arrives in time and when the body cannot be
 * parsed.
 */
const UNREACHABLE = '會員服務暫時無法使用，請稍後再試。';
const json = (body: unknown, status: number) => () => Response.json(body, { status });

// A 409 counts as a result only if its body has `conflict`. Without it, the request rejects, with
// the service's message if there is one.
test.each([
  ['a success', json({ done: 1 }, 200), { done: 1 }],
  ['a settings conflict', json({ conflict: true }, 409), { conflict: true }],
  ['an error with a message', json({ message: '名稱過長', error: 'long' }, 400), '名稱過長'],
  ['an error without a message', json({}, 500), '會員服務暫時無法使用。'],
  ['another account', json({}, 409), '請重新確認帳號。'],
  ['another account, with a message', json({ message: '帳號已變更' }, 409), '帳號已變更'],
  ['a response that is not JSON', () => new Response('<html>', { status: 502 }), UNREACHABLE],
  ['no response', () => new Promise<Response>(() => {}), UNREACHABLE],
])('handles %s', async (_name, answer, expected) => {
  const fetcher: typeof fetch = (url, init) => {
    // The client needs a token before it sends a change, so the state always succeeds and only the
    // request under test gets the answer of the table.
    if (String(url).endsWith('/state')) return Promise.resolve(Response.json({ csrf: 't' }));
    // A fetch without a response must still end when the client aborts it. This promise then
    // rejects and wins the race against the answer that never comes.
    const aborted = new Promise<Response>((_, fail) => init?.signal?.addEventListener('abort', fail));
    return Promise.race([answer(), aborted]);
  };
  const client = createMemberClient({ fetch: fetcher });
  // Turns a rejection into its message, so that results and errors are compared alike. It is
  // attached before the clock moves, so the timeout finds a handler.
  const outcome = client.request('/x', {}).catch((error: Error) => error.message);
  await vi.advanceTimersByTimeAsync(15_000);
  expect(await outcome).toEqual(expected);
  client.dispose();
});

test.each([
  { status: 403, body: { error: 'csrf_failed' } },
  { status: 401, body: {} },
])(
  'a token rejected with $status is renewed for the next request, and nothing is sent without one',
  async (refusal) => {
    let csrf: string | undefined = 'old';
    const sent: (string | null)[] = [];
    const client = createMemberClient({
      fetch: async (url, init) => {
        if (String(url).endsWith('/state')) return Response.json({ csrf });
        const token = new Headers(init?.headers).get('X-Member-CSRF');
        sent.push(token);
        return token === 'new' ? Response.json({}) : Response.json(refusal.body, { status: refusal.status });
      },
    });
    await client.refresh();
    // The client still holds 'old'. The refused request makes it fetch this token but is not
    // repeated, so `sent` has one entry per call.
    csrf = 'new';
    await expect(client.request('/logout', {})).rejects.toThrow('會員服務暫時無法使用。');
    await client.request('/logout', {});
    expect(sent).toEqual(['old', 'new']);
    // The refreshed state has no token now, and the client must not fall back to 'new'. The
    // request rejects before anything is sent.
    csrf = undefined;
    await client.refresh();
    await expect(client.request('/logout', {})).rejects.toThrow('會員服務尚未完成設定。');
    client.dispose();
  },
);

test('refreshes after an account change, even while an older request is pending', async () => {
  const service = createFakeMemberService();
  const client = createMemberClient({ fetch: service.fetch });
  await client.refresh();
  const seen: MemberState[] = [];
  client.subscribe((state) => seen.push(state));
  const older = client.refresh();
  // Calls during a pending refresh share its promise. That is why changed() has to wait for it and
  // then refresh again: joining it would keep the member who has just signed out.
  expect(client.refresh()).toBe(older);
  service.email = undefined; // after the response to the request above
  await client.changed();
  // The entries come from the immediate call on subscribing, the older refresh, and the refresh
  // after the change.
  expect(seen.map(({ member }) => member?.email)).toEqual(['lin@example.tw', 'lin@example.tw', undefined]);
  expect(localStorage.getItem('airport-member-event-v1')).toBe(String(Date.now()));

  service.online = false;
  await client.refresh();
  // A failed refresh only marks the service as unavailable and keeps the rest of the last state,
  // including the token.
  expect(client.state).toMatchObject({ ready: true, available: false, csrf: 'token' });
  client.dispose();
});

test('fetches a new token after an offline period before it sends a request', async () => {
  let csrf: string | undefined;
  const client = createMemberClient({
    fetch: async (url, init) => {
      if (!csrf) throw new TypeError('Failed to fetch');
      if (String(url).endsWith('/state')) return Response.json({ csrf });
      return Response.json(new Headers(init?.headers).get('X-Member-CSRF'));
    },
  });
  // In the first round the client has no token at all. In the second it still has 'first', but the
  // failed refresh marked the service as unavailable, so it must fetch 'second' before sending.
  // The response echoes the token that was sent.
  for (const token of ['first', 'second']) {
    csrf = undefined;
    await client.refresh();
    csrf = token;
    expect(await client.request('/logout', {})).toBe(token);
  }
  client.dispose();
});

test.each([
  { email: 'lin@example.tw', hidden: false, more: 2 },
  { email: 'lin@example.tw', hidden: true, more: 0 },
  { email: undefined, hidden: false, more: 0 },
])('refreshes the account of $email $more times in two minutes, hidden: $hidden', async ({ email, hidden, more }) => {
  const service = createFakeMemberService();
  service.email = email;
  const fetcher = vi.fn(service.fetch);
  const client = createMemberClient({ fetch: fetcher });
  // Joins the request that the client makes on creation, which is the 1 in the expected count.
  await client.refresh();
  // Changes the value without a visibility event, so the interval is the only possible cause of
  // further requests. In two minutes it fires at 60 and 120 seconds.
  const away = vi.spyOn(document, 'hidden', 'get').mockReturnValue(hidden);
  await vi.advanceTimersByTimeAsync(120_000);
  expect(fetcher).toHaveBeenCalledTimes(1 + more);
  client.dispose();
  away.mockRestore();
});

test('the native fetch accepts only paths of the member service', async () => {
  const request = vi.fn(async () => ({ status: 409, data: { conflict: true } }));
  const fetcher = createMemberFetch({ request });
  const change = { method: 'PUT', headers: { 'X-Member-CSRF': 't' }, body: '{"version":7}' };
  const response = await fetcher('/api/member/preferences', change);
  expect([response.status, await response.json()]).toEqual([409, { conflict: true }]);
  const expected = { dark: false, path: '/preferences', method: 'PUT', csrf: 't', data: { version: 7 } };
  expect(request).toHaveBeenLastCalledWith(expected);
  // The second path starts with the right prefix but leaves it through `..`, so the path must be
  // resolved before the prefix is checked.
  for (const path of ['/api/airport', '/api/member/../airport'])
    await expect(fetcher(path)).rejects.toThrow('不支援的會員操作。');
  await expect(fetcher('/api/member/state', { signal: AbortSignal.abort() })).rejects.toThrow('aborted');
  // Still the one call from above: neither the refused paths nor the aborted request reached the
  // plugin.
  expect(request).toHaveBeenCalledTimes(1);
});

test("the state contains the member's name", async () => {
  const member = { email: 'a@a.tw', name: '小安' };
  const client = createMemberClient({ fetch: async () => Response.json({ member }) });
  expect((await client.refresh()).member).toMatchObject(member);
  client.dispose();
});
