// @vitest-environment happy-dom
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { AppConfig } from './app-config';
import { nativeHttp } from './native/native-bridge';
import { MapPackages } from './packages/map-packages';
import { appFetch } from './requests/app-fetch';
import { installSceneRuntime } from './scene-runtime';

// Vitest moves this call above the imports, so modules that register a plugin while they load
// already get the fake. One object carries the methods of several plugins.
vi.mock('./native/native-bridge', () => ({
  registerPlugin: () => ({
    inspect: vi.fn(),
    resourceUrl: async ({ airport, path }: { airport: string; path: string }) => ({
      uri: `file:///${airport}/${path}`,
    }),
    openExternal: vi.fn(async () => undefined),
    addListener: async () => ({ remove: async () => undefined }),
    status: async () => ({ initialized: false, enabled: false, background: false }),
    setEnabled: async () => ({}),
  }),
  nativeHttp: { get: vi.fn(), request: vi.fn() },
  nativeApp: {
    addListener: vi.fn(async () => ({ remove: async () => undefined })),
    getInfo: async () => ({ name: 'Quillbay', version: '1', build: '1' }),
  },
  isNativePlatform: () => false,
  // Together with `resourceUrl` this turns the airport RCTP and the path airport.json into
  // /package/RCTP/airport.json, which is a key of `FILES`.
  convertFileSrc: (uri: string) => uri.replace('file:///', '/package/'),
}));

const CONFIG = {
  apiBaseUrl: 'https://api.example',
  airports: {},
  rendererContract: 'v2',
  rendererContracts: {},
  vehicleAssets: { bytes: 0 },
} as Partial<AppConfig> as AppConfig;
const FILES: Record<string, unknown> = {
  '/package/RCTP/airport.json': { meta: { icao: 'RCTP' }, features: [1], context: [{ id: 'house' }] },
  '/package/RCTP/metro.json': { lines: [] },
  '/package/RCTP/bus.json': { airport: 'RCTP', stops: ['packaged'], sources: [], route_paths: ['path'] },
};
/**
 * Maps each API path to the packaged file that answers it. The file names must match those in
 * `FILES`.
 */
const STATUS = {
  status: 'ready',
  resources: { '/api/airport': 'airport.json', '/api/metro/network': 'metro.json', '/api/bus': 'bus.json' },
  rendererContract: 'airport-scene-v3',
  packageVersion: '1',
};

const inspect = vi.mocked(MapPackages.inspect);
const request = vi.mocked(nativeHttp.request);
const busRequest = vi.mocked(nativeHttp.get);
/**
 * Answers packaged files with their JSON and everything else with a text that names the address,
 * so a test can tell which requests reached the browser's fetch.
 */
const platformFetch = vi.fn(async (url: RequestInfo | URL) =>
  String(url) in FILES ? Response.json(FILES[String(url)]) : new Response(`platform ${url}`),
);
/**
 * The getter that `beforeEach` defines on the document reads this variable, so a test hides the
 * page by assigning to it.
 */
let hidden = false;
const note = () => {
  // This `hidden` is the element's own property and shadows the variable above. A hidden note
  // counts as empty, whatever text it still holds.
  const { hidden, textContent } = document.getElementById('app-connection')!;
  return hidden ? '' : textContent;
};
const answer = (status: number, data: unknown = {}, headers: Record<string, string> = {}) => ({
  status,
  data,
  headers,
});

beforeEach(async () => {
  hidden = false;
  Object.defineProperty(document, 'hidden', { configurable: true, get: () => hidden });
  localStorage.clear();
  // Must come before the installation, which binds the `window.fetch` that it finds at that
  // moment.
  window.fetch = platformFetch as typeof fetch;
  platformFetch.mockClear();
  // A reset also drops answers that an earlier test queued but did not use.
  request.mockReset().mockResolvedValue(answer(200));
  busRequest.mockReset().mockResolvedValue(answer(200, { airport: 'RCTP', stops: ['live'] }));
  inspect.mockResolvedValue(STATUS);
  document.body.innerHTML =
    '<div id="operations-bar"><div class="operations-toolbar"></div></div><a href="/privacy?x=1"></a>';
  await installSceneRuntime('RCTP', CONFIG);
  // Without this wait the request could arrive after `mockClear` and be counted as the first call
  // of a test.
  await vi.waitFor(() => expect(request.mock.calls[0]?.[0].url).toBe('https://api.example/api/airline-brands'));
  request.mockClear(); // the page asks for the airlines by itself
});
afterEach(() => {
  globalThis.airportAppRuntime = undefined;
});

test('a package that is not installed says what to do, and no runtime is left behind', async () => {
  // `beforeEach` has already published a runtime, which would otherwise make the last check fail.
  globalThis.airportAppRuntime = undefined;
  inspect.mockResolvedValue({ ...STATUS, status: 'missing' });
  await expect(installSceneRuntime('RCTP', CONFIG)).rejects.toThrow('地圖尚未完成安裝，請返回下載。');
  expect(globalThis.airportAppRuntime).toBeUndefined();
});

describe('packaged data', () => {
  test('the airport comes from the package, the core without its surroundings, both from one read', async () => {
    const read = async (view: string) => (await appFetch(`/api/airport?airport=RCTP${view}`)).json();
    const [core, whole] = await Promise.all([read('&view=core'), read('&view=context')]);
    // Both views share one read. If emptying `context` for the core changed the shared object, the
    // whole view would lose its house too.
    expect(core).toEqual({ ...(FILES['/package/RCTP/airport.json'] as object), context: [] });
    expect(whole).toEqual(FILES['/package/RCTP/airport.json']);
    // The mock was cleared before the installation, so this count also shows that setting up the
    // page read nothing through it.
    expect(platformFetch).toHaveBeenCalledTimes(1);
    const text = await (await appFetch('/api/airport?airport=RCTP')).text(); // readable as text too
    expect(JSON.parse(text)).toEqual(whole);
    expect(request).not.toHaveBeenCalled();
  });

  test('an unreadable file rejects, and the next request tries again', async () => {
    // Only the first read gets the 404, and the next falls back to `FILES`. If the failed read
    // were kept, the second request would reject as well.
    platformFetch.mockResolvedValueOnce(new Response('gone', { status: 404 }));
    await expect(appFetch('/api/airport?airport=RCTP')).rejects.toThrow('airport.json: HTTP 404');
    expect((await appFetch('/api/airport?airport=RCTP')).ok).toBe(true);
  });

  test('files of the app itself stay with the platform', async () => {
    // The first path matches no rule of the router and falls through to the end. The sound must be
    // matched by name before the rule for /static/audio/, which would ask the package for it.
    for (const path of ['/static/x.json', '/static/audio/hsr-departure.mp3', '/static/data/national-rail-RCTP.json'])
      expect(await (await appFetch(path)).text()).toBe(`platform ${path}`);
  });
});

describe('live paths', () => {
  // The second column is the address sent to the server, or undefined if nothing may be sent. An
  // airport in the request wins over the page's own, and the airline brands get none.
  test.each<[string, string | undefined]>([
    ['/api/flights', 'https://api.example/api/flights?airport=RCTP'],
    ['/api/flights?airport=RCSS', 'https://api.example/api/flights?airport=RCSS'],
    ['/api/airline-brands', 'https://api.example/api/airline-brands'],
    ['/api/transit/route-preview', undefined],
    ['/api/nothing', undefined],
  ])('%s is sent to %s', async (path, url) => {
    const { status } = await appFetch(path);
    // Without a native call the address is undefined, so one comparison checks both the status and
    // that a refused path never reached the bridge.
    expect([status, request.mock.calls[0]?.[0].url]).toEqual([url ? 200 : 503, url]);
  });

  test('the page says what is missing until an answer arrives', async () => {
    const seen: (string | null)[] = [];
    const ask = async (init?: RequestInit) => {
      const { status } = await appFetch('/api/environment', init);
      seen.push(`${status} ${note()}`);
    };
    // The three queued answers cover a refusal, a success and a lost connection. Later calls get
    // the default 200 from `beforeEach`.
    request.mockResolvedValueOnce(answer(500)).mockResolvedValueOnce(answer(200)).mockRejectedValueOnce(new Error('x'));
    for (let call = 0; call < 3; call++) await ask();
    localStorage.setItem('airport-app-online', 'false');
    // Gives 503 and not 405, because the router looks at the offline setting before it looks at
    // the method.
    await ask({ method: 'POST' });
    localStorage.removeItem('airport-app-online');
    // A wrong method is refused before the server is called and before the note is set, so the
    // note from the offline call stays.
    await ask({ method: 'POST' });
    await ask();
    expect(seen).toEqual([
      '500 資料來源暫不可用',
      '200 ',
      '503 離線地圖 · 連線暫不可用',
      '503 離線地圖 · 即時資料未更新',
      '405 離線地圖 · 即時資料未更新',
      '200 ',
    ]);
    // Of the six calls, the offline one and the 405 never reach the bridge, which leaves four.
    expect(request).toHaveBeenCalledTimes(4);
  });

  test('a spoken announcement arrives as sound, a refused one as JSON, and neither changes the note', async () => {
    const say = () => appFetch('/api/announcement', { method: 'POST', body: '{"code":"CI1"}' });
    // Without its line break the text is AQID, four letters that decode to the three bytes 1, 2
    // and 3.
    request.mockResolvedValueOnce(answer(200, 'AQ\nID', { 'Content-Type': 'audio/mpeg' }));
    const sound = await say();
    expect([...new Uint8Array(await sound.arrayBuffer())]).toEqual([1, 2, 3]);
    expect(request.mock.calls[0][0]).toMatchObject({
      responseType: 'arraybuffer',
      data: { code: 'CI1' },
      readTimeout: 90_000,
    });
    request.mockResolvedValueOnce(answer(503, { error: 'busy' }, { 'Content-Type': 'application/json' }));
    const refusal = await say();
    // Announcements return before the router sets the note, so even a 503 leaves it empty.
    expect([refusal.status, await refusal.json(), note()]).toEqual([503, { error: 'busy' }, '']);
  });
});

describe('buses', () => {
  const bus = async (init?: RequestInit) => (await appFetch('/api/bus?airport=RCTP', init)).json();
  // The stops and the path come from bus.json, where the paths are named `route_paths`. Tests
  // compare with `toMatchObject`, so the answer may hold more fields.
  const OFFLINE = { stops: ['packaged'], realtime: { status: 'offline', vehicles: [], paths: ['path'], anchors: [] } };

  function lookAwayAndBack(): void {
    // The loop assigns to the outer `hidden` in each round, so the page is hidden at the first
    // event and visible again after the second.
    for (hidden of [true, false]) document.dispatchEvent(new Event('visibilitychange'));
  }

  test('requests at once and soon after cost one native call; a look away makes the answer old', async () => {
    // The first two requests start together and share one call. The third comes after the answer
    // and reuses it.
    const answers = await Promise.all([bus(), bus()]);
    answers.push(await bus());
    expect(answers).toEqual(Array(3).fill({ airport: 'RCTP', stops: ['live'] }));
    expect(busRequest).toHaveBeenCalledTimes(1);
    lookAwayAndBack();
    await bus();
    expect(busRequest).toHaveBeenCalledTimes(2);
  });

  test('an answer that was under way while the user looked away does not count', async () => {
    busRequest.mockImplementationOnce(async () => {
      // Lets the request get under way before the page is hidden and shown again.
      await Promise.resolve();
      lookAwayAndBack();
      return answer(200, { airport: 'RCTP', stops: ['old'] });
    });
    expect(await bus()).toMatchObject(OFFLINE);
    // The outdated answer was not stored, so this request makes a new call and gets the default
    // one.
    expect(await bus()).toMatchObject({ stops: ['live'] });
  });

  test.each<[string, () => void]>([
    ['another airport’s answer', () => busRequest.mockResolvedValueOnce(answer(200, { airport: 'RCSS', stops: [] }))],
    ['an answer without stops', () => busRequest.mockResolvedValueOnce(answer(200, { airport: 'RCTP' }))],
    ['a refusal', () => busRequest.mockResolvedValueOnce(answer(500, { airport: 'RCTP', stops: [] }))],
    ['no connection', () => busRequest.mockRejectedValueOnce(new Error('x'))],
    ['a hidden page', () => (hidden = true)],
  ])('%s gives the packaged stops, marked as offline', async (_name, arrange) => {
    arrange();
    expect(await bus()).toMatchObject(OFFLINE);
    // A hidden page makes no native call at all, while the other cases fail only after one.
    expect(busRequest).toHaveBeenCalledTimes(hidden ? 0 : 1);
  });

  test('a slow answer does not hold up the packaged stops, and is there for the next one who asks', async () => {
    // Only these two functions are faked, so promises and the clock keep running as usual.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    busRequest.mockImplementationOnce(async () => {
      await new Promise((done) => setTimeout(done, 3500));
      return answer(200, { airport: 'RCTP', stops: ['late'] });
    });
    const first = bus();
    // Passes the 3.5 seconds of the native answer, so it has arrived before the second request.
    await vi.advanceTimersByTimeAsync(4000);
    vi.useRealTimers();
    expect(await first).toMatchObject(OFFLINE);
    // A new call would give the default stops `live`, so `late` proves that the slow answer was
    // kept.
    expect(await bus()).toMatchObject({ stops: ['late'] });
  });

  test('a method other than GET is refused and an abort rejects', async () => {
    expect((await appFetch('/api/bus', { method: 'POST' })).status).toBe(405);
    await expect(bus({ signal: AbortSignal.abort() })).rejects.toMatchObject({ name: 'AbortError' });
  });
});

test('pages that only the web has open outside the app, without the query', () => {
  // The event must be cancelable, or `defaultPrevented` would stay false.
  const click = new MouseEvent('click', { bubbles: true, cancelable: true });
  document.querySelector('a')!.dispatchEvent(click);
  expect(click.defaultPrevented).toBe(true);
  // Each `beforeEach` adds another click listener to the same document, so the test looks at the
  // last call and not at a count.
  expect(MapPackages.openExternal).toHaveBeenLastCalledWith({ url: 'https://api.example/privacy' });
});
