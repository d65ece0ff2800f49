import { expect, test } from 'vitest';
import { SCENE_CAPABILITIES } from '../../airports/facts';
import type { MetroLayerOptions } from '../../transit/kit/metro-layer';
import { createNullMetroLayer, mergeSourceLinks, requireProvider, selectMetroLayer } from './providers';

test('a name without a function of its own fails with the sentence for the page', () => {
  const build = () => 'built';
  expect(requireProvider('taoyuan', { taoyuan: build, songshan: undefined }, '機場建模器')).toBe(build);
  for (const name of ['songshan', 'toString', 'elsewhere'])
    expect(() => requireProvider(name, { taoyuan: build, songshan: undefined }, '機場建模器')).toThrow(
      `機場建模器尚未接入：${name}`,
    );
});

test('a page has the metro that it names, or one that does nothing', async () => {
  const layer = createNullMetroLayer();
  const options = {} as MetroLayerOptions;
  expect(selectMetroLayer(SCENE_CAPABILITIES.RCSS, { wenhu: () => layer }, options)).toBe(layer);
  expect(() => selectMetroLayer(SCENE_CAPABILITIES.RCSS, {}, options)).toThrow('捷運模型尚未接入：wenhu');
  expect((await selectMetroLayer(SCENE_CAPABILITIES.RCMQ, {}, options)).search()).toEqual([]);
});

test('every source is listed once, as it was first named', () => {
  const link = (title: string, url: string) => ({ title, url });
  const merged = mergeSourceLinks(
    { sources: [link('map', 'https://a')] },
    null,
    { source_links: [link('metro', 'https://b'), link('map again', 'https://a')] },
    [link('bus', 'https://c'), link('metro again', 'https://b')],
  );
  expect(merged.map(({ title }) => title)).toEqual(['map', 'metro', 'bus']);
});
