/*
 * Checks the colours of the runway lights by building them for one 3000 m runway and reading back
 * the point at a given place.
 */
import { Color, Group, type Points } from 'three';
import { expect, test } from 'vitest';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import { buildKaohsiungRunwayLights } from './runway-lights';

// biome-ignore format: one record
const RUNWAY: SceneFeature = {
  id: 'RWY', kind: 'runway', center: [0, 0], width: 60, points: [[0, 0], [3000, 0]],
  thresholds: [{ ref: '09', point: [300, 0] }, { ref: '27', point: [3000, 0] }],
};

test.each([
  ['red before the displaced threshold', 240, 31, 0xff3024],
  ['yellow in the first 600 m after it', 840, 31, 0xffcc64],
  ['white between', 900, -31, 0xfff1d7],
  ['red on the centre line near an end', 285, 0, 0xff3024],
  ['alternating up to 900 m', 885, 0, 0xff3024],
  ['and white in turn', 870, 0, 0xfff3df],
])('runway lights are %s', (_, x, z, color) => {
  const { root } = buildKaohsiungRunwayLights(new Group(), [RUNWAY]);
  const { position, lightColor } = (root.children[0] as Points).geometry.attributes;
  const at = Array.from({ length: position.count }, (_, i) => i).find(
    (i) => position.getX(i) === x && position.getZ(i) === z,
  )!;
  expect(new Color().fromBufferAttribute(lightColor, at).getHex()).toBe(color);
});
