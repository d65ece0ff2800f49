// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import type { AirlineBrand } from '../../flights/airline-brands';
import { type AirportAppRuntime, publishRuntime } from '../runtime-object';
import { installBrandAssets, resolveBrandAssetUrl, sanitizeAirlineBrands } from './brand-assets';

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
  device.resolve.mockReset().mockImplementation(async ({ hash, allowNetwork }) => {
    if (!allowNetwork && !device.pictures.has(hash)) throw new Error('not on the device');
    return { uri: `file:///${hash}` };
  });
  runtime = publishRuntime({ foreground: true, fetch: async () => new Response() } as unknown as AirportAppRuntime);
  installBrandAssets(runtime);
});

test.each<[string, unknown, string | undefined]>([
  ['a bundled file', '/static/airlines/BR/tail.svg?v=2', '/static/airlines/BR/tail.svg'],
  [
    'a bundled file with the app’s origin',
    'https://localhost/static/airlines/BR/tail.png',
    '/static/airlines/BR/tail.png',
  ],
  ['another origin', 'https://example.com/static/airlines/BR/tail.png', undefined],
  ['another origin without a scheme', '//example.com/static/airlines/BR/tail.png', undefined],
  ['credentials', 'https://me@localhost/static/airlines/BR/tail.png', undefined],
  ['a fragment', '/static/airlines/BR/tail.png#x', undefined],
  ['a nested folder', '/static/airlines/BR/new/tail.png', undefined],
  ['the ending .jpg', '/static/airlines/BR/tail.jpg', undefined],
  ['a path outside the folder', '/static/airlines/BR/../../secret.png', undefined],
  ['a script', 'javascript:alert(1)', undefined],
  ['a digest', media('a'), local('a')],
  ['a digest in upper case', media('A'), undefined],
  ['a digest with a query', `${media('a')}?x`, undefined],
  ['a URL of 301 characters', `/static/airlines/BR/${'x'.repeat(277)}.png`, undefined],
  ['a number', 7, undefined],
])('resolves a picture URL: %s', async (_name, url, address) => {
  device.pictures.add(hash('a'));
  expect(await resolveBrandAssetUrl(url)).toBe(address);
});

test('concurrent look-ups of a picture share one request, and need live data to use the network', async () => {
  const both = () => Promise.all([resolveBrandAssetUrl(media('b'), true), resolveBrandAssetUrl(media('b'), true)]);
  expect(await both()).toEqual([local('b'), local('b')]);
  expect(device.resolve).toHaveBeenCalledExactlyOnceWith({ hash: hash('b'), allowNetwork: true });
  localStorage.setItem('airport-app-online', 'false');
  expect(await both()).toEqual([undefined, undefined]);
});

test('keeps only records with an IATA code, and only their known fields', () => {
  const brand = { iata: 'BR', evil: 1, name: 'EVA', name_zh: { a: null }, icao: 'x'.repeat(6000), tail: null };
  const list = [{ iata: 'c1' }, null, 'BR', brand, { iata: 'BRX' }];
  expect(sanitizeAirlineBrands(list)).toEqual([{ iata: 'BR', name: 'EVA', tail: null }]);
  expect(sanitizeAirlineBrands(Array(1001).fill({ iata: 'BR' }))).toHaveLength(1000);
});

test.each<[string, AirlineBrand, AirlineBrand | undefined, Partial<AirlineBrand>]>([
  [
    'uses the cached record',
    { iata: 'BR', tail: media('1'), name: 'new' },
    { iata: 'BR', tail: media('2'), name: 'kept' },
    { tail: local('2'), paint: local('2'), name: 'kept' },
  ],
  [
    'uses the built-in record',
    { iata: 'BR', tail: media('1') },
    { iata: 'BR', tail: media('3') },
    { tail: '/static/airlines/BR/tail-source.png', name: 'EVA Air' },
  ],
  [
    'uses the cached record if its URL is invalid',
    { iata: 'BR', tail: 7 as never },
    { iata: 'BR', tail: media('2') },
    { tail: local('2') },
  ],
  [
    'has no tail if there is no other record',
    { iata: 'QQ', tail: media('1'), actual_tail: true },
    undefined,
    { tail: null, actual_tail: false },
  ],
  ['stays disabled', { iata: 'BR', tail: media('1'), enabled: false }, undefined, { enabled: false }],
])('a brand without its tail picture %s', async (_name, brand, kept, expected) => {
  device.pictures.add(hash('2'));
  if (kept) store(kept);
  expect((await resolveList([brand]))[0]).toMatchObject(expected);
});

test('caches the list as the server sent it, unless it is too long', async () => {
  const brand = { iata: 'BR', tail: media('4') };
  expect(await resolveList([brand], true)).toMatchObject([{ tail: local('4'), paint: local('4') }]);
  expect(runtime.cachedAirlineBrands!()).toEqual([brand]);
  const long = 'x'.repeat(500);
  await resolveList(Array(1000).fill({ iata: 'CI', name: long, name_zh: long, logo: long }), true);
  expect(runtime.cachedAirlineBrands!()).toEqual([brand]);
  await resolveList([], true);
  expect(runtime.cachedAirlineBrands!()).toEqual([]);
  localStorage.setItem(STORED, '{');
  expect(runtime.cachedAirlineBrands!()).toBeNull();
});

test('resolves at most four airlines at a time', async () => {
  let running = 0;
  let maxRunning = 0;
  device.resolve.mockImplementation(async () => {
    maxRunning = Math.max(maxRunning, ++running);
    await new Promise((done) => setTimeout(done));
    running--;
    return { uri: 'file:///x' };
  });
  const brands = Array.from({ length: 12 }, (_, i) => ({ iata: `A${i % 10}`, tail: media(i.toString(16)) }));
  await resolveList(brands);
  expect(maxRunning).toBe(4);
});
