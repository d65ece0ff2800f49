/*
 * Joins a box and a floor into one unindexed geometry, merges its equal vertices, then expands the
 * result again to compare it with the input.
 */
import { BoxGeometry, PlaneGeometry } from 'three';
import { mergeGeometries } from 'three/addons/utils/BufferGeometryUtils.js';
import { expect, test } from 'vitest';
import { mergeEqualVertices } from './joined-corners';

test('stores each vertex of the same triangles once and keeps edges sharp', () => {
  const [box, floor] = [new BoxGeometry().toNonIndexed(), new PlaneGeometry(8, 8, 4, 4).toNonIndexed()];
  for (const part of [box, floor]) part.deleteAttribute('uv');
  const soup = mergeGeometries([box, floor]);
  const joined = mergeEqualVertices(soup);
  // A box corner stays three vertices, one per face normal, while the floor's 96 triangle corners
  // share 25 grid points.
  expect(joined.attributes['position']!.count).toBe(6 * 4 + 5 * 5);
  const drawn = joined.toNonIndexed().attributes;
  for (const name of ['position', 'normal'] as const)
    expect(drawn[name]!.array.every((value, i) => value === soup.attributes[name]!.array[i])).toBe(true);
});
