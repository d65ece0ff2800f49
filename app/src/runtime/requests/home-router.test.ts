// @vitest-environment happy-dom
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { NativeHttpRequest, NativeHttpResult } from '../native/native-bridge';
import { createHomeRouter } from './home-router';

const PREVIEW = '/api/transit/journeys/preview';
const ROUTE = '/api/transit/route-preview';
const JOURNEY = {
  schema_version: 2,
  request_id: 'r1',
  airport: 'RCTP',
  origin: { latitude: 25, longitude: 121.5, source: 'manual_place' },
  destination: { latitude: 25.1, longitude: 121.2, kind: 'airport_terminal', id: 'RCTP:T1' },
  departure_time: '2026-03-09T10:00:00Z',
};
const WALK = {
  mode: 'walking',
  origin: { latitude: 90, longitude: -180 },
  destination: { latitude: 25, longitude: 121 },
};

const answer = (status: number, data: unknown = {}, headers = {}): NativeHttpResult => ({ status, data, headers });
const post = (body: unknown): RequestInit => ({
  method: 'post',
  body: typeof body === 'string' ? body : JSON.stringify(body),
});

let now = 0;
const native = vi.fn<(request: NativeHttpRequest) => Promise<NativeHttpResult>>();
const platformFetch = vi.fn<typeof fetch>();
const makeRouter = () =>
  createHomeRouter({
    apiBaseUrl: 'https://api.example',
    platformFetch,
    http: { get: native, post: native },
    now: () => now,
  });

beforeEach(() => {
  now = 1_000_000;
  localStorage.clear();
  native.mockReset().mockResolvedValue(answer(200));
  platformFetch.mockReset().mockResolvedValue(new Response('file'));
});
afterEach(() => vi.useRealTimers());

test('sends live paths with their query to the API server, without following redirects', async () => {
  native.mockResolvedValue(answer(404, { error: '無' }));
  const response = await makeRouter()('https://localhost/x/../api/schedule?airport=RCTP&view=a%20b#top');
  expect(native).toHaveBeenCalledExactlyOnceWith({
    url: 'https://api.example/api/schedule?airport=RCTP&view=a%20b',
    connectTimeout: 10_000,
    readTimeout: 45_000,
    responseType: 'json',
    disableRedirects: true,
  });
  expect([response.status, await response.json()]).toEqual([404, { error: '無' }]);
});

test('leaves paths outside the API to the browser, even offline', async () => {
  localStorage.setItem('airport-app-online', 'false');
  const init = { method: 'POST' };
  await makeRouter()('/static/x.json', init);
  expect(platformFetch).toHaveBeenCalledExactlyOnceWith('/static/x.json', init);
});

test.each<[string, string, RequestInit | undefined, number]>([
  ['an unknown path', '/api/secret', undefined, 503],
  ['a path that only begins like one', '/api/flights/x', undefined, 503],
  ['an inherited name', '/api/../constructor', undefined, 200],
  ['posting to a reading path', '/api/flights', post({}), 405],
  ['reading a preview', PREVIEW, undefined, 405],
  ['a body that is no JSON', ROUTE, post('{'), 400],
  ['an empty body', ROUTE, { method: 'POST' }, 400],
  ['the body null', PREVIEW, post('null'), 400],
  ['a journey that is none', PREVIEW, post({ ...JOURNEY, airport: 'RJTT' }), 400],
  ['another mode', ROUTE, post({ ...WALK, mode: 'driving' }), 400],
  ['a latitude beyond the pole', ROUTE, post({ ...WALK, origin: { latitude: 90.01, longitude: 0 } }), 400],
  ['a longitude in text', ROUTE, post({ ...WALK, origin: { latitude: 0, longitude: '0' } }), 400],
  [
    '2049 characters',
    ROUTE,
    post({ ...WALK, note: 'x'.repeat(2049 - JSON.stringify({ ...WALK, note: '' }).length) }),
    400,
  ],
])('never sends %s to the server', async (_name, url, init, status) => {
  expect((await makeRouter()(url, init)).status).toBe(status);
  expect(native).not.toHaveBeenCalled();
});

test('accepts a route request of exactly 2048 characters', async () => {
  const note = 'x'.repeat(2048 - JSON.stringify({ ...WALK, note: '' }).length);
  expect((await makeRouter()(ROUTE, post({ ...WALK, note }))).status).toBe(200);
  expect(native.mock.calls[0][0]).toMatchObject({
    data: { mode: 'walking' },
    headers: { 'Content-Type': 'application/json' },
  });
});

test('gives the offline response before any other refusal', async () => {
  localStorage.setItem('airport-app-online', 'false');
  const response = await makeRouter()('/api/flights', post({}));
  expect(response.status).toBe(503);
  expect(await response.json()).toEqual({ status: 'unavailable', error: '目前離線或此功能尚未接入 App' });
});

describe('failures', () => {
  test('gives the offline response after a native error', async () => {
    native.mockRejectedValue(new Error('no route'));
    expect((await makeRouter()('/api/environment')).status).toBe(503);
  });

  test('gives up on positions after a minute', async () => {
    vi.useFakeTimers();
    native.mockReturnValue(new Promise(() => {}));
    const response = makeRouter()('/api/flights?airport=RCTP');
    await vi.advanceTimersByTimeAsync(60_000);
    expect((await response).status).toBe(503);
  });

  test('rejects only if aborted, before, during or after the native call', async () => {
    const router = makeRouter();
    await expect(router('/api/flights', { signal: AbortSignal.abort() })).rejects.toMatchObject({ name: 'AbortError' });
    expect(native).not.toHaveBeenCalled();

    const leaving = new AbortController();
    native.mockImplementation(async () => {
      leaving.abort();
      return answer(200);
    });
    await expect(router('/api/flights', { signal: leaving.signal })).rejects.toMatchObject({ name: 'AbortError' });
  });
});

describe('one journeys preview at a time', () => {
  const refusalOf = async (response: Response) => [
    response.status,
    ((await response.json()) as { reason: string }).reason,
    response.headers.get('Retry-After'),
  ];

  test('refuses a second one until the native call has finished, even if the caller of the first gave up', async () => {
    let settle = (_result: NativeHttpResult) => {};
    native.mockReturnValueOnce(new Promise((resolve) => (settle = resolve)));
    const router = makeRouter();
    const caller = new AbortController();
    const first = router(PREVIEW, { ...post(JOURNEY), signal: caller.signal });
    const sameMoment = router(PREVIEW, post(JOURNEY));
    await Promise.resolve();
    caller.abort();
    await expect(first).rejects.toMatchObject({ name: 'AbortError' });
    expect(await refusalOf(await sameMoment)).toEqual([429, 'busy', '2']);
    expect(await refusalOf(await router(PREVIEW, post(JOURNEY)))).toEqual([429, 'busy', '2']);
    expect(native).toHaveBeenCalledTimes(1);

    settle(answer(200));
    await new Promise((resolve) => setTimeout(resolve));
    expect((await router(PREVIEW, post(JOURNEY))).status).toBe(200);
  });

  test.each<[string, NativeHttpResult, number, string]>([
    ['429 without a time, busy', answer(429, { reason: 'busy' }), 2, 'busy'],
    ['429 without a time, rate limited', answer(429, { reason: 'rate_limited' }), 3, 'rate_limited'],
    ['429 of the provider', answer(429, { reason: 'provider_rate_limited' }), 60, 'provider_rate_limited'],
    ['429 without a reason', answer(429, 'slow down'), 30, ''],
    ['429 with a time', answer(429, { reason: 'x' }, { 'retry-after': '5' }), 5, 'x'],
    ['429 with too long a time', answer(429, {}, { 'Retry-After': '3600' }), 900, ''],
    ['503 with a time', answer(503, {}, { 'Retry-After': '10' }), 10, ''],
  ])('%s', async (_name, result, seconds, reason) => {
    native.mockResolvedValueOnce(result);
    const router = makeRouter();
    expect((await router(PREVIEW, post(JOURNEY))).status).toBe(result.status);
    now += 500;
    expect(await refusalOf(await router(PREVIEW, post(JOURNEY)))).toEqual([429, reason, String(seconds)]);
    now += seconds * 1000;
    expect((await router(PREVIEW, post(JOURNEY))).status).toBe(200);
  });

  test('needs no pause after a plain error or a lost call', async () => {
    native.mockResolvedValueOnce(answer(500)).mockRejectedValueOnce(new Error('lost'));
    const router = makeRouter();
    const statuses = [];
    for (let call = 0; call < 3; call++) statuses.push((await router(PREVIEW, post(JOURNEY))).status);
    expect(statuses).toEqual([500, 503, 200]);
  });
});

test.each<[string, string, NativeHttpResult, number]>([
  ['a board', '/api/schedule?airport=RCTP', answer(200, { airport: 'RCTP' }), 1],
  ['a lookup by its query', '/api/schedule?view=lookup', answer(200, { airport: 'RCTP' }), 0],
  ['a lookup by its body', '/api/schedule', answer(200, { airport: 'RCTP', lookup_only: true }), 0],
  ['a failure', '/api/schedule', answer(500, { airport: 'RCTP' }), 0],
  ['an answer without an airport', '/api/schedule?airport=RCTP', answer(200, {}), 0],
])('reports %s to the page only if it is a board', async (_name, url, result, times) => {
  const seen: unknown[] = [];
  const listener = (event: Event) => seen.push((event as CustomEvent).detail);
  document.addEventListener('airport-app-schedule', listener);
  native.mockResolvedValue(result);
  await makeRouter()(url);
  document.removeEventListener('airport-app-schedule', listener);
  expect(seen).toEqual(times ? [result.data] : []);
});

test('shows the credit of the receiving station while its positions are in the response', async () => {
  document.body.innerHTML = '<a hidden data-app-ferrowind-credit></a>';
  const credit = document.querySelector('a')!;
  const router = makeRouter();
  const source = { source: 'Ferrowind', collection_mode: 'azure-tailscale' };
  const shown = [];
  for (const data of [{ sources: [source] }, { sources: null }, { sources: [{ source: 'Ferrowind' }] }]) {
    native.mockResolvedValueOnce(answer(200, data));
    await router('/api/island-flights');
    shown.push(!credit.hidden);
  }
  expect(shown).toEqual([true, true, false]);
});
