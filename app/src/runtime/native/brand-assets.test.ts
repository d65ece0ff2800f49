// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import type { AirlineBrand } from '../../flights/airline-brands';
import { type AirportAppRuntime, publishRuntime } from '../runtime-object';
import { installBrandAssets, resolveBrandAssetUrl, sanitizeAirlineBrands } from './brand-assets';

/**
 * `vi.mock` is moved above the imports, so the state that its factory uses must be hoisted too.
 */
const device = vi.hoisted(() => ({ pictures: new Set<string>(), resolve: vi.fn() }));
vi.mock('./native-bridge', () => ({
  registerPlugin: () => ({ resolve: device.resolve }),
  convertFileSrc: (uri: string) => uri.replace('file://', '/device'),
}));

const STORED = 'airport-app-brand-metadata-v1';
const hash = (digit: string) => digit.repeat(64);
const media = (digit: string) => `/media/airlines/${hash(digit)}`;
const local = (digit: string) => `/device/${hash(digit)}`;

let runtime: AirportAppRuntime;
const resolveList = (list: unknown[], cache = false) => runtime.resolveAirlineBrands!(list, { cache });
const store = (...brands: AirlineBrand[]) => localStorage.setItem(STORED, JSON.stringify(brands));

beforeEach(() => {
  localStorage.clear();
  device.pictures = new Set();
  // The plugin object takes `device.resolve` once, when the module loads. The mock is therefore
  // reset in place; a new function would never be called.
  device.resolve.mockReset().mockImplementation(async ({ hash, allowNetwork }) => {
    if (!allowNetwork && !device.pictures.has(hash)) throw new Error('not on the device');
    return { uri: `file:///${hash}` };
  });
  runtime = publishRuntime({ foreground: true, fetch: async () => new Response() } as unknown as AirportAppRuntime);
  installBrandAssets(runtime);
});

// Undefined means that the URL is refused. The path of 301 characters is valid apart from its
// length: 20 before the name, 277 in it and 4 for the ending, one over the limit.
test.each<[string, unknown, string | undefined]>([
  ['a file of the app', '/static/airlines/BR/tail.svg?v=2', '/static/airlines/BR/tail.svg'],
  ['the app’s own origin', 'https://localhost/static/airlines/BR/tail.png', '/static/airlines/BR/tail.png'],
  ['another origin', 'https://example.com/static/airlines/BR/tail.png', undefined],
  ['another origin, written short', '//example.com/static/airlines/BR/tail.png', undefined],
  ['a user name', 'https://me@localhost/static/airlines/BR/tail.png', undefined],
  ['a fragment', '/static/airlines/BR/tail.png#x', undefined],
  ['a nested folder', '/static/airlines/BR/new/tail.png', undefined],
  ['the ending .jpg', '/static/airlines/BR/tail.jpg', undefined],
  ['a way out of the folder', '/static/airlines/BR/../../secret.png', undefined],
  ['a script', 'javascript:alert(1)', undefined],
  ['a digest', media('a'), local('a')],
  ['a digest in capitals', media('A'), undefined],
  ['a digest with a query', `${media('a')}?x`, undefined],
  ['301 characters', `/static/airlines/BR/${'x'.repeat(277)}.png`, undefined],
  ['no text', 7, undefined],
])('the picture of %s', async (_name, url, address) => {
  // With this picture on the device, the digest with a query can fail only because of its form.
  device.pictures.add(hash('a'));
  expect(await resolveBrandAssetUrl(url)).toBe(address);
});

test('two look-ups of one picture ask the device once, and the network only if the user lets it', async () => {
  // Neither call waits before it reaches the map of pending pictures, so the second finds the
  // promise of the first.
  const both = () => Promise.all([resolveBrandAssetUrl(media('b'), true), resolveBrandAssetUrl(media('b'), true)]);
  expect(await both()).toEqual([local('b'), local('b')]);
  expect(device.resolve).toHaveBeenCalledExactlyOnceWith({ hash: hash('b'), allowNetwork: true });
  // The pending entry is removed once the first pair settles, so the device is asked again, now
  // without the network, and it does not have this picture.
  localStorage.setItem('airport-app-online', 'false');
  expect(await both()).toEqual([undefined, undefined]);
});

test('only records of airlines pass, with known fields alone', () => {
  // `name_zh` has the wrong type and `icao` is too long, so both are dropped like the unknown key.
  // A null `tail` is a valid value and stays.
  const brand = { iata: 'BR', evil: 1, name: 'EVA', name_zh: { a: null }, icao: 'x'.repeat(6000), tail: null };
  const list = [{ iata: 'c1' }, null, 'BR', brand, { iata: 'BRX' }];
  expect(sanitizeAirlineBrands(list)).toEqual([{ iata: 'BR', name: 'EVA', tail: null }]);
  expect(sanitizeAirlineBrands(Array(1001).fill({ iata: 'BR' }))).toHaveLength(1000);
});

// Each row gives the received brand, the stored one and the fields expected in the result. A
// stored brand without `paint` shows its tail picture there. The number 7 is read as "#", which
// counts as a tail that cannot be loaded; if it were dropped instead, no replacement would be
// sought.
test.each<[string, AirlineBrand, AirlineBrand | undefined, Partial<AirlineBrand>]>([
  [
    'comes from the record that the device keeps',
    { iata: 'BR', tail: media('1'), name: 'new' },
    { iata: 'BR', tail: media('2'), name: 'kept' },
    { tail: local('2'), paint: local('2'), name: 'kept' },
  ],
  [
    'comes from the app',
    { iata: 'BR', tail: media('1') },
    { iata: 'BR', tail: media('3') },
    { tail: '/static/airlines/BR/tail-source.png', name: 'EVA Air' },
  ],
  [
    'as its address is broken, comes from the record that the device keeps',
    { iata: 'BR', tail: 7 as never },
    { iata: 'BR', tail: media('2') },
    { tail: local('2') },
  ],
  ['is none', { iata: 'QQ', tail: media('1'), actual_tail: true }, undefined, { tail: null, actual_tail: false }],
  ['stays switched off', { iata: 'BR', tail: media('1'), enabled: false }, undefined, { enabled: false }],
])('a tail that cannot be had %s', async (_name, brand, kept, expected) => {
  // Only picture 2 is on the device and the list is resolved without downloads, so the tails with
  // 1 and 3 cannot be had.
  device.pictures.add(hash('2'));
  if (kept) store(kept);
  expect((await resolveList([brand]))[0]).toMatchObject(expected);
});

test('a list is kept as it came, unless it is too long', async () => {
  const brand = { iata: 'BR', tail: media('4') };
  expect(await resolveList([brand], true)).toMatchObject([{ tail: local('4'), paint: local('4') }]);
  // The stored list keeps the server's addresses, not the local ones that are shown, so that they
  // can be resolved again later.
  expect(runtime.cachedAirlineBrands!()).toEqual([brand]);
  // Three texts of 500 characters in 1000 records come to over 1.5 million characters, more than
  // the 1,048,576 allowed. The write is skipped and the earlier list stays.
  const long = 'x'.repeat(500);
  await resolveList(Array(1000).fill({ iata: 'CI', name: long, name_zh: long, logo: long }), true);
  expect(runtime.cachedAirlineBrands!()).toEqual([brand]);
  await resolveList([], true);
  expect(runtime.cachedAirlineBrands!()).toEqual([]);
  // Unreadable storage gives null, which differs from the empty list of a server that sent no
  // airlines.
  localStorage.setItem(STORED, '{');
  expect(runtime.cachedAirlineBrands!()).toBeNull();
});

test('at most four airlines are resolved at once', async () => {
  let running = 0;
  let max = 0;
  device.resolve.mockImplementation(async () => {
    max = Math.max(max, ++running);
    // Holds each call open until a later timer task, so that the calls of all workers overlap and
    // can be counted.
    await new Promise((done) => setTimeout(done));
    running--;
    return { uri: 'file:///x' };
  });
  // Each brand has one picture with its own digest, so no look-ups are merged and running calls
  // equal running airlines. The remainder keeps the codes at two characters, since "A10" would be
  // filtered out.
  const brands = Array.from({ length: 12 }, (_, i) => ({ iata: `A${i % 10}`, tail: media(i.toString(16)) }));
  await resolveList(brands);
  expect(max).toBe(4);
});
