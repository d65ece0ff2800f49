// @vitest-environment happy-dom
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { installNativeShell } from './native-shell';
import type { Options } from './plugin';
import { API, startTestHost } from './test-host.node';

/**
 * The index signature lets a test name a method by a string. Promise<never> makes an answer
 * assignable to whatever type the test states for it.
 */
type Plugin = Record<string, (options?: Options) => Promise<never>> & {
  addListener(event: string, listener: (event: never) => void): Promise<{ remove(): Promise<void> }>;
};

const echo = ({ method, body }: { method: string; body: string }) => Response.json({ method, body });
/** Sends three bytes. Each arrives within the read time-out, but the whole response takes longer. */
const pieces = (signal?: AbortSignal | null) =>
  new ReadableStream({
    async start(stream) {
      signal?.addEventListener('abort', () => stream.error(new Error('aborted')));
      for (const byte of [0, 255, 16]) {
        // Three waits of 300 ms make about 900 ms in total. The request for slow-sound has a read
        // time-out of 700 ms, so it succeeds if the limit restarts with each byte, and would fail
        // if it covered the whole response.
        await new Promise((done) => setTimeout(done, 300));
        // The abort may have come during the wait. Enqueueing on a stream in an error state
        // throws, and so does closing it below.
        if (!signal?.aborted) stream.enqueue(Uint8Array.of(byte));
      }
      if (!signal?.aborted) stream.close();
    },
  });
/**
 * The host starts once, before the tests are registered, and they share its state folder. The
 * sound bytes 0, 255 and 16 are 'AP8Q' in Base64, which the table below expects. /api/never leaves
 * its request open, so the caller has to give up by itself.
 */
const host = await startTestHost({
  '/app-version.json': () => Response.json({ version: '2.1', build: 7 }),
  '/api/echo': echo,
  '/api/sound': () => new Response(new Uint8Array([0, 255, 16]), { headers: { 'content-type': 'audio/wav' } }),
  '/api/slow-sound': ({ signal }) => new Response(pieces(signal), { headers: { 'content-type': 'audio/wav' } }),
  '/api/busy': () => Response.json({ reason: 'busy' }, { status: 429, headers: { 'retry-after': '5' } }),
  '/api/never': () => new Promise<Response>(() => undefined),
});
let plugin: (name: string) => Plugin;

/**
 * Replaces the whole stored device state, so a test repeats the fields that it still needs.
 * Browsers send a storage event to other documents and not to the one that wrote, therefore it is
 * dispatched here by hand.
 */
const device = (patch: object) => {
  localStorage.setItem('host:device', JSON.stringify(patch));
  window.dispatchEvent(new StorageEvent('storage', { key: 'host:device' }));
};

beforeAll(async () => {
  // Capacitor's core looks for window.Capacitor and the custom platform when its module loads. The
  // shell must therefore be installed first, and the core is imported dynamically; a static import
  // would run before this line.
  installNativeShell({ page: window, fetcher: host.fetcher, treatsMapsAsInstalled: false });
  const { Capacitor, registerPlugin } = await import('@capacitor/core');
  expect(Capacitor.isNativePlatform()).toBe(true);
  const { Plugins } = Capacitor as unknown as { Plugins: Record<string, Plugin> };
  // the bridge's core has registered some plugins itself
  plugin = (name) => Plugins[name] ?? registerPlugin<Plugin>(name);
});
beforeEach(() => {
  device({});
  // Both files are 7 bytes long, which gives the 14 bytes in the catalog row of the table and the
  // 7 partial bytes after a cancelled download.
  host.publish('RCTP', 'v1', { 'airport.json': '{"a":1}', 'static/map.json': '[1,2,3]' });
  host.publish('VEHICLES', 'c1', { 'index.json': '{}' });
});
afterAll(host.close);

const http = (path: string, more = {}) => ({ url: API + path, connectTimeout: 1000, readTimeout: 1000, ...more });
const ANY_TEXT = expect.any(String);

// Errors must have a message, because a code alone does not help users.
describe.each<[name: string, method: string, options: Options | undefined, expected: unknown]>([
  ['App', 'getInfo', undefined, { name: 'Quillbay', version: '2.1', build: '7' }],
  ['AppLaunch', 'state', undefined, { generation: ANY_TEXT }],
  ['AppLaunch', 'ready', { generation: 'of another launch' }, { accepted: false }],
  ['AppLaunch', 'context', { blocked: 'yes' }, /names "blocked"/],
  ['DeviceLoad', 'getState', undefined, { level: 0, lowPower: false }],
  ['DeviceLoad', 'recordQuality', { sample: '{' }, /JSON/],
  ['SystemBars', 'setStyle', { bar: 'StatusBar', style: 'PINK' }, /PINK/],
  ['CapacitorHttp', 'get', http('/api/echo?a=1'), { status: 200, data: { method: 'GET', body: '' } }],
  ['CapacitorHttp', 'post', http('/api/echo', { data: { b: 2 } }), { data: { method: 'POST', body: '{"b":2}' } }],
  ['CapacitorHttp', 'request', http('/api/sound', { responseType: 'arraybuffer' }), { data: 'AP8Q' }],
  [
    'CapacitorHttp',
    'get',
    http('/api/slow-sound', { responseType: 'arraybuffer', connectTimeout: 1, readTimeout: 700 }),
    { data: 'AP8Q' },
  ],
  [
    'CapacitorHttp',
    'get',
    http('/api/busy'),
    { status: 429, headers: { 'Retry-After': '5' }, data: { reason: 'busy' } },
  ],
  ['CapacitorHttp', 'get', http('/api/never', { connectTimeout: 20, readTimeout: 20 }), /timeout/],
  ['CapacitorHttp', 'get', { url: 'https://elsewhere.test/api/echo' }, /reaches only/],
  ['CapacitorHttp', 'get', { url: '/api/echo' }, /Invalid URL/],
  ['MapPackages', 'catalog', {}, { entries: [{ airport: 'RCTP', packageVersion: 'v1', bytes: 14 }] }],
  ['MapPackages', 'inspect', { airport: 'RCKH' }, { status: 'missing', resources: {} }],
  ['MapPackages', 'inspect', { airport: 'EDDF' }, /不支援/],
  ['MapPackages', 'inspect', { airport: '../members' }, /./],
  ['MapPackages', 'install', { airport: 'RCTP', packageVersion: 'v9' }, /版本已更新/],
  ['MapPackages', 'install', { airport: 'RCKH', packageVersion: 'v1' }, /沒有這座機場/],
  ['MapPackages', 'resourceUrl', { airport: 'RCTP', path: 'airport.json' }, /尚未完成安裝/],
  ['MapPackages', 'audioAssets', { airport: 'RCTP' }, { ready: false, catalog: { files: [] } }],
  ['MapPackages', 'captureScene', { airport: 'RCTP' }, /找不到機場畫面/],
  ['MapPackages', 'openExternal', { url: 'javascript:alert(1)' }, /無法開啟/],
  ['AppPlaces', 'search', { query: '台中機場' }, { places: [{ name: '臺中國際機場國際航廈' }, { latitude: 24.2556 }] }],
  ['AppPlaces', 'search', { query: 'x' }, /兩個字/],
  ['AppLocation', 'status', undefined, { initialized: false, enabled: false }],
  ['AppLocation', 'setEnabled', { enabled: true }, { error: 1 }],
  ['AppLocation', 'setEnabled', { enabled: 'yes' }, /true or false/],
  ['Geolocation', 'checkPermissions', undefined, { location: 'prompt', coarseLocation: 'prompt' }],
  ['BrandAssets', 'resolve', { hash: '../secret', allowNetwork: true }, /64/],
  ['Members', 'request', { path: '/state' }, { status: 200, data: { csrf: ANY_TEXT, pending: false } }],
  ['Members', 'request', { path: '/login' }, /不支援/],
  [
    'Members',
    'request',
    { path: '/logout', method: 'POST', csrf: 'wrong' },
    { status: 403, data: { error: 'csrf_failed' } },
  ],
  ['FlightJourneys', 'scope', { owner: 'a@b.tw' }, { accountScoped: true, tracks: [], events: [] }],
  ['FlightJourneys', 'state', undefined, { accountScoped: true }],
  ['FlightJourneys', 'ingest', { payload: null }, /機場/],
  ['NativeTransportMap', 'renderTransportPage', {}, { presented: false }],
  ['POVAudio', 'play', { owner: 'a', url: 'https://elsewhere.test/live.m3u8' }, /reaches only/],
  ['AirportMusic', 'play', { owner: 'a' }, /沒有可播放/],
  ['AirportMusic', 'status', { owner: 'a' }, { owner: 'a', state: 'stopped' }],
])('%s %s(%j)', (name, method, options, expected) => {
  test(`returns ${JSON.stringify(expected) ?? expected}`, async () => {
    const call = plugin(name)[method]!(options);
    // A regular expression stands for a refusal and is matched against its message. Other
    // expectations name just some fields: toMatchObject ignores further ones in objects, but an
    // array must have the same length.
    if (expected instanceof RegExp) await expect(call).rejects.toThrow(expected);
    else expect(await call).toMatchObject(expected as object);
  });
});

// These tests depend on their order, because beforeEach resets the device and the published
// packages but not the state folder. The first test ends with an empty folder, the second leaves
// v1 installed, and the third and fourth begin with that version.
describe('map packages', () => {
  const maps = () => plugin('MapPackages');
  const files = () =>
    existsSync(join(host.folders.state, 'map-packages'))
      ? readdirSync(join(host.folders.state, 'map-packages'), { recursive: true }).map(String)
      : [];
  const version = async () =>
    (await maps().inspect!({ airport: 'RCTP' })) as { status: string; packageVersion: string };

  test('an installation reports its progress, provides verified files, and is removed with the last airport', async () => {
    const seen: string[] = [];
    const listener = await maps().addListener('progress', ({ airport, phase }: { airport: string; phase: string }) =>
      seen.push(`${airport} ${phase}`),
    );
    await maps().install!({ airport: 'RCTP', packageVersion: 'v1' });
    await listener.remove();
    // A phase can be reported repeatedly while bytes arrive. A Set drops the repetitions and keeps
    // the order of first occurrence, which leaves eight entries: four phases for the shared
    // VEHICLES package, then the same four for the airport.
    expect([...new Set(seen)]).toEqual(
      ['VEHICLES', 'RCTP'].flatMap((one) =>
        ['downloading', 'verifying', 'installing', 'ready'].map((p) => `${one} ${p}`),
      ),
    );
    const { uri } = (await maps().resourceUrl!({ airport: 'RCTP', path: 'static/map.json' })) as { uri: string };
    const { Capacitor } = await import('@capacitor/core');
    expect(await (await host.fetcher(Capacitor.convertFileSrc(uri))).json()).toEqual([1, 2, 3]);
    await expect(maps().resourceUrl!({ airport: 'RCTP', path: '../record.json' })).rejects.toThrow('缺少檔案');

    await maps().remove!({ airport: 'RCTP' });
    // RCTP was the only airport, so the shared vehicle models go with it, and even their folders
    // must be gone.
    expect(files()).toEqual([]);
    expect(seen.length).toBeGreaterThan(7); // none after the listener was removed
  });

  test('an interrupted or damaged download installs nothing, keeps no incomplete file, and can be continued', async () => {
    const listener = await maps().addListener(
      'progress',
      ({ airport, receivedBytes }: { airport: string; receivedBytes: number }) => {
        // Cancels at the first bytes of the airport itself; the vehicle models come first and are
        // already complete by then.
        if (airport === 'RCTP' && receivedBytes) void maps().cancel!();
      },
    );
    await expect(maps().install!({ airport: 'RCTP', packageVersion: 'v1' })).rejects.toThrow('已取消下載');
    // Without this, the listener would also cancel the installations below.
    await listener.remove();
    expect((await version()).status).toBe('missing');
    const { airports } = (await maps().list!()) as { airports: { partialBytes: number }[] };
    expect(airports[0]!.partialBytes).toBe(7);

    // The fourth argument names the file that arrives damaged, so the check after the download has
    // something to reject.
    host.publish('RCTP', 'v1', { 'airport.json': '{"a":1}', 'static/map.json': '[1,2,3]' }, ['static/map.json']);
    await expect(maps().install!({ airport: 'RCTP', packageVersion: 'v1' })).rejects.toThrow('檔案檢查未通過');
    expect((await version()).status).toBe('missing');
    // The left side gathers partial files and everything inside a versions folder; the right side
    // holds entries of VEHICLES alone. They are equal only if RCTP has neither a partial file nor
    // an installed version, while the vehicle models fetched before may stay.
    expect(files().filter((file) => file.endsWith('.part') || file.includes('versions/'))).toEqual(
      files().filter((file) => file.startsWith('VEHICLES/versions/')),
    );

    host.publish('RCTP', 'v1', { 'airport.json': '{"a":1}', 'static/map.json': '[1,2,3]' });
    await maps().install!({ airport: 'RCTP', packageVersion: 'v1' });
    expect(await version()).toMatchObject({ status: 'ready', packageVersion: 'v1' });
  });

  test('after a failed start, the version that last opened returns; without one, the new version stays', async () => {
    // No version has been marked as opened since v1 was installed, so there is nothing to return
    // to and v1 stays.
    await maps().rollback!({ airport: 'RCTP' });
    expect((await version()).packageVersion).toBe('v1');
    // Marks v1 as the version to return to, so it has to run before v2 replaces it.
    await maps().markOpened!({ airport: 'RCTP' });
    host.publish('RCTP', 'v2', { 'airport.json': '{"a":2}' });
    await maps().install!({ airport: 'RCTP', packageVersion: 'v2' });
    expect((await version()).packageVersion).toBe('v2');
    await maps().rollback!({ airport: 'RCTP' });
    expect(await version()).toMatchObject({ status: 'ready', packageVersion: 'v1' });
  });

  test('after an update, the old vehicle models are incompatible and are downloaded again with any airport', async () => {
    const fits = async () => [
      ((await maps().list!()) as { vehicleAssets: { compatible: boolean } }).vehicleAssets.compatible,
      ((await maps().inspect!({ airport: 'RCTP' })) as { vehicleAssetsReady: boolean }).vehicleAssetsReady,
    ];
    expect(await fits()).toEqual([true, true]);
    // Only the server changes here. The models on disk stay as they are, yet no longer match the
    // published version.
    host.publish('VEHICLES', 'c2', { 'index.json': '{"a":2}' });
    expect(await fits()).toEqual([false, false]);
    // v1 is already installed; asking for it again must still fetch the vehicle models.
    await maps().install!({ airport: 'RCTP', packageVersion: 'v1' });
    expect(await fits()).toEqual([true, true]);
  });

  test('downloads nothing over a metered connection without permission, and nothing while offline', async () => {
    device({ network: 'metered' });
    expect(await maps().connectionInfo!()).toEqual({ online: true, metered: true });
    await expect(maps().install!({ airport: 'RCTP', packageVersion: 'v1' })).rejects.toThrow('計量連線');
    device({ network: 'offline' });
    expect(navigator.onLine).toBe(false);
    await expect(plugin('CapacitorHttp').get!(http('/api/echo'))).rejects.toThrow('no network');
    expect(await maps().catalog!({})).toHaveProperty('entries'); // the previously loaded list
    await expect(maps().catalog!({ requireFresh: true })).rejects.toThrow('沒有可用網路');
  });
});

test('signs a member in with a hashed password, and keeps newer settings instead of older ones', async () => {
  type Answer = { status: number; data: { csrf: string; member?: { settings_version: number }; settings: unknown } };
  const request = (path: string, method = 'GET', csrf = '', data = {}) =>
    plugin('Members').request!({ path, method, csrf, data }) as Promise<Answer>;
  const enter = async (way: string, password: string) =>
    host.fetcher(`/__host/members/${way}`, {
      method: 'POST',
      headers: { 'X-Member-CSRF': (await request('/state')).data.csrf },
      body: JSON.stringify({ email: 'Lin@Example.tw ', password }),
    });

  // The order gives each status its cause: 400 for a password of five characters, 200 for the new
  // account, 409 for registering it again, 401 for a wrong password, and 200 for the right one.
  expect((await enter('register', 'short')).status).toBe(400);
  expect((await enter('register', 'a long secret')).status).toBe(200);
  expect((await enter('register', 'a long secret')).status).toBe(409);
  expect((await enter('login', 'a wrong secret')).status).toBe(401);
  expect((await enter('login', 'a long secret')).status).toBe(200);
  // The longer passwords contain this word, so one stored in plain text would be found.
  expect(readFileSync(join(host.folders.state, 'members/accounts.json'), 'utf8')).not.toContain('secret');

  const { csrf, member } = (await request('/state')).data;
  expect(member).toMatchObject({ email: 'lin@example.tw', settings_version: 0 });
  // Both saves claim to be based on version 0. The first matches and raises the version to 1; the
  // second is then out of date and gets 409 with the stored settings, so 'clear' remains.
  const save = (mode: string) => request('/preferences', 'PUT', csrf, { version: 0, settings: { mode } });
  expect(await save('clear')).toMatchObject({ status: 200, data: { conflict: false, settings_version: 1 } });
  expect(await save('late')).toMatchObject({ status: 409, data: { conflict: true, settings: { mode: 'clear' } } });

  expect((await request('/logout', 'POST', csrf)).status).toBe(200);
  expect((await request('/state')).data.member).toBeUndefined();
});

test('a location session follows the selected track until the system notification ends it', async () => {
  const seen: { coords?: { latitude: number; accuracyAuthorization: string }; session_enabled?: boolean }[] = [];
  const listener = await plugin('AppLocation').addListener('position', (event: never) => seen.push(event));
  // Set before the session starts, because enabling needs a permission: without one, the table
  // above expects an error.
  device({ locationSource: 'rckh-ride', locationPermission: 'precise' });
  expect(await plugin('AppLocation').setEnabled!({ enabled: true })).toEqual({});
  expect(seen.at(-1)?.coords?.latitude).toBeCloseTo(22.5702, 3);
  expect(await plugin('AppLocation').status!()).toMatchObject({ enabled: true, position: seen.at(-1) });

  const session = { told: true, enabled: true, startedAt: Date.now() };
  // Repeats the source, because device replaces the stored state as a whole. With an approximate
  // permission, positions continue but are marked as reduced.
  device({ locationSource: 'rckh-ride', locationPermission: 'approximate', locationSession: session });
  expect(seen.at(-1)?.coords?.accuracyAuthorization).toBe('reduced');
  // Ending the session from the system notification is simulated by clearing enabled in the stored
  // session. The last event then consists of the end alone, with no coordinates.
  device({
    locationSource: 'rckh-ride',
    locationPermission: 'precise',
    locationSession: { ...session, enabled: false },
  });
  expect(seen.at(-1)).toEqual({ session_enabled: false });
  await listener.remove();
});

test.each([
  ['確定', true],
  ['✕', false],
])("a page's question that is closed with %s is answered %j", async (label, value) => {
  // Not awaited yet: the promise settles after a button is pressed further down.
  const answer = plugin('Dialog').confirm!({ message: '移除地圖？' });
  // The dialog may appear later, and it is inside a shadow root, which document.querySelector does
  // not search. waitUntil repeats the lookup until it finds an element, and returns it.
  const layer = await vi.waitUntil(() => document.querySelector('quillbay-host')?.shadowRoot?.querySelector('dialog'));
  expect(layer.textContent).toContain('移除地圖？');
  [...layer.querySelectorAll('button')].find(({ textContent }) => textContent === label)!.click();
  expect(await answer).toEqual({ value });
});

test('a press beside a dialog that ends outside the window does not turn the next answer into a refusal', async () => {
  const answer = plugin('Dialog').confirm!({ message: '移除地圖？' });
  const dialog = await vi.waitUntil(() => document.querySelector('quillbay-host')?.shadowRoot?.querySelector('dialog'));
  dialog.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true })); // no click follows
  const acceptButton = dialog.querySelector<HTMLButtonElement>('button.main')!;
  // click() dispatches no pointerdown, so it is sent separately to imitate a complete press on the
  // button. The earlier press beside it must not affect this one.
  acceptButton.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  acceptButton.click();
  expect(await answer).toEqual({ value: true });
});

test('a page whose browser blocks storage still gets the bridge, and keeps data while it is open', async () => {
  const refused = {
    // Blocked storage throws as soon as the property is read, not on its first use, so the getter
    // does the same.
    get: () => {
      throw new DOMException('Access is denied for this document.', 'SecurityError');
    },
  };
  // Inherits everything else from the real window. The bridge is assigned to this object as its
  // own property, so the one installed for the earlier tests remains in place.
  const page = Object.create(window, { localStorage: refused, sessionStorage: refused });
  installNativeShell({ page, fetcher: host.fetcher, treatsMapsAsInstalled: false });
  const launch = () => page.Capacitor.nativePromise('AppLaunch', 'state');
  const { generation } = await launch();
  // The same generation in both answers shows that the session data survives between calls
  // although nothing can be stored.
  expect([generation, await launch()]).toEqual([ANY_TEXT, { generation }]);
});
