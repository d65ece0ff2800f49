import { expect, test, vi } from 'vitest';
import { SCENE_CAPABILITIES } from '../../airports/facts';
import { validateSceneCapabilities } from '../../core/capabilities';
import { createSceneDataLoader, isCacheableSceneUrl } from '../start/scene-data-loader';
import { entriesToDrop, type SceneJsonCacheEntry } from '../start/scene-data-store';
import { loadAirportSceneData } from './scene-data';

const page = SCENE_CAPABILITIES.RCTP;

test.each([
  ['another airport', { ...page, airport: 'RCSS' }, '機場場景設定不完整，請重新載入'],
  ['no scenario', { ...page, scenarios: [] }, '機場場景設定不完整，請重新載入'],
  ['a default that is not offered', { ...page, scenarios: ['current'] }, '機場場景設定不完整，請重新載入'],
  ['an unknown time basis', { ...page, schedule_time_basis: 'lunar' }, '班表時間語意設定不完整'],
  ['nothing at all', null, '機場場景設定不完整，請重新載入'],
])('page settings with %s are refused', (_, record, message) => {
  expect(() => validateSceneCapabilities(record, 'RCTP')).toThrow(message);
});

test("data for another scene than the page's are rejected, even if only the order of a list differs", async () => {
  const capabilities = validateSceneCapabilities({ ...page, ready: page.ready.filter((tag) => tag !== 'apm') }, 'RCTP');
  expect(capabilities.apm).toBe(false);
  const load = (own: object) => async (url: string) =>
    url.startsWith('/api/airport?airport=RCTP&view=core')
      ? { meta: { icao: 'RCTP' }, capabilities: { ...capabilities, ...own } }
      : { network: true };
  const { data, metroData } = await loadAirportSceneData(capabilities, load({ observed_only: true }));
  expect(metroData).toEqual({ network: true });
  expect([data.roads, data.parking]).toEqual([[], []]); // a missing list counts as empty
  await expect(loadAirportSceneData(capabilities, load({ ready: [...capabilities.ready].reverse() }))).rejects.toThrow(
    '機場頁面與場景設定不一致，請重新載入',
  );
});

test('a stored copy replaces a response when the connection fails, but not when the server refuses', async () => {
  const saved = new Map<string, SceneJsonCacheEntry>();
  const store = {
    get: async (key: string) => saved.get(key) ?? null,
    put: async (key: string, entry: SceneJsonCacheEntry) => Boolean(saved.set(key, entry)),
  };
  const answers: (Response | Error)[] = [
    Response.json({ roads: [1] }),
    new TypeError('network'),
    new Response('', { status: 404 }),
    new TypeError('network'),
  ];
  const onCache = vi.fn();
  const load = createSceneDataLoader({
    airport: 'RCTP',
    profile: page,
    store,
    onCache,
    online: () => false,
    base: 'https://localhost/airports/RCTP.html',
    fetch: async () => {
      const answer = answers.shift()!;
      if (answer instanceof Error) throw answer;
      return answer;
    },
  });
  const url = '/static/data/taoyuan-surroundings.json';
  await load(url);
  const copy = (await load(url)) as { roads: number[] };
  expect(copy).toEqual({ roads: [1] });
  expect(copy).not.toBe([...saved.values()][0]!.value);
  expect(onCache).toHaveBeenCalledOnce();
  await expect(load(url)).rejects.toThrow('此機場的離線資料尚未完整下載，請連線後重試。');
  await expect(load('/static/data/other.json')).rejects.toThrow('此機場的離線資料尚未完整下載，請連線後重試。');
});

test("a server that does not respond causes the error for a slow connection, an abort the caller's own error", async () => {
  vi.useFakeTimers();
  const load = createSceneDataLoader({
    airport: 'RCTP',
    profile: page,
    persistent: false,
    online: () => true,
    base: 'https://localhost/',
    fetch: () => new Promise(() => {}),
  });
  const slow = expect(load('/api/airport')).rejects.toThrow('機場資料載入逾時，請檢查連線後重試。');
  await vi.advanceTimersByTimeAsync(12_000);
  await slow;
  const caller = new AbortController();
  const left = expect(load('/api/airport', { signal: caller.signal })).rejects.toThrow('left the page');
  caller.abort(new Error('left the page'));
  await left;
  vi.useRealTimers();
});

test.each([
  ['/api/airport?airport=RCTP&view=core', true],
  ['/api/airport?airport=RCTP&view=debug', false],
  ['/api/airport?airport=RCSS', false],
  ['/api/airport?airport=RCTP&x=1', false],
  ['/static/data/national-rail-RCTP.json?v=2', true],
  ['https://elsewhere.example/api/airport?airport=RCTP', false],
])('%s may be stored: %s', (url, saved) => {
  expect(isCacheableSceneUrl(url, { airport: 'RCTP', base: 'https://localhost/' }) !== null).toBe(saved);
});

test('the thirty-third file replaces the oldest other one', () => {
  const all = Array.from({ length: 33 }, (_, index) => ({ key: `k${index}`, bytes: 10, at: index }));
  expect(entriesToDrop(all, 'k0')).toEqual(['k1']);
});
