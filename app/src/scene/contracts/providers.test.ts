/*
 * Checks that providers are found by name or fail with a readable message, that a page without a
 * metro still gets a usable layer, and that source links are merged without duplicates.
 */
import { expect, test } from 'vitest';
import { SCENE_CAPABILITIES } from '../../airports/facts';
import type { MetroLayerOptions } from '../../transit/kit/metro-layer';
import { createNullMetroLayer, mergeSourceLinks, requireProvider, selectMetroLayer } from './providers';

test('an unknown provider throws an error with a text for the page', () => {
  const build = () => 'built';
  expect(requireProvider('taoyuan', { taoyuan: build, songshan: undefined }, '機場建模器')).toBe(build);
  // Three ways to be missing: an entry that is undefined, a name that every object inherits, and a
  // name that is absent.
  for (const name of ['songshan', 'toString', 'elsewhere'])
    expect(() => requireProvider(name, { taoyuan: build, songshan: undefined }, '機場建模器')).toThrow(
      `機場建模器尚未接入：${name}`,
    );
});

test('a page gets its own metro layer, or an empty one', async () => {
  const layer = createNullMetroLayer();
  const options = {} as MetroLayerOptions;
  expect(selectMetroLayer(SCENE_CAPABILITIES.RCSS, { wenhu: () => layer }, options)).toBe(layer);
  // The error is thrown synchronously, not as a rejected promise.
  expect(() => selectMetroLayer(SCENE_CAPABILITIES.RCSS, {}, options)).toThrow('捷運模型尚未接入：wenhu');
  expect((await selectMetroLayer(SCENE_CAPABILITIES.RCMQ, {}, options)).search()).toEqual([]);
});

test('each source is listed once, with the name it had first', () => {
  const link = (title: string, url: string) => ({ title, url });
  const merged = mergeSourceLinks(
    { sources: [link('map', 'https://a')] },
    null,
    { source_links: [link('metro', 'https://b'), link('map again', 'https://a')] },
    [link('bus', 'https://c'), link('metro again', 'https://b')],
  );
  // Links are compared by address, so both "again" entries are dropped although their titles
  // differ.
  expect(merged.map(({ title }) => title)).toEqual(['map', 'metro', 'bus']);
});
