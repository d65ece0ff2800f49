/*
 * Builds the tower without pauses and measures the finished shaft and its placement. The expected
 * widths follow from the formulas in `shaftPoint`, so they change whenever the radii, flare or
 * dent do.
 */
import { Group, type Mesh } from 'three';
import { expect, test } from 'vitest';
import { withoutPauses } from '../../../scene/blocks/geometry/sliced-build';
import { buildControlTowerInSlices } from './control-tower';

const buildControlTower = withoutPauses(buildControlTowerInSlices);

const feature = { id: 'TOWER', kind: 'tower', center: [313, -79] as [number, number] };

test('gives the shaft an elliptical foot, and widens it less on its dented side', () => {
  const tower = buildControlTower(new Group(), feature);
  const shaft = tower.children.find((child) => Array.isArray((child as Mesh).material)) as Mesh;
  const { position } = shaft.geometry.attributes;
  const widthAt = (height: number) => {
    // The exact comparison works because the shaft has a ring of vertices at every whole metre,
    // and whole numbers survive storage as 32-bit floats.
    const ring = Array.from({ length: position.count }, (_, i) => i).filter((i) => position.getY(i) === height);
    const x = ring.map((i) => position.getX(i));
    return [Math.min(...x), Math.max(...x)];
  };
  expect(widthAt(20)).toEqual([expect.closeTo(-5.6), expect.closeTo(5.6)]);
  // Halfway up the flare the radius is 5.6 + 6.5 / 2 = 8.85, and the full dent of 1.35 leaves 7.5
  // on the −x side.
  expect(widthAt(36)).toEqual([expect.closeTo(-7.5), expect.closeTo(8.85)]);
  expect(widthAt(57)).toEqual([expect.closeTo(-11.4), expect.closeTo(11.4)]);
});

test.each([
  [undefined, 8],
  [90, 45],
])("an airport's bearing of %s turns the tower by %d degrees", (bearing, degrees) => {
  const tower = buildControlTower(new Group(), feature, bearing);
  expect((tower.rotation.y * 180) / Math.PI).toBeCloseTo(degrees);
  expect(tower.position.toArray()).toEqual([313, 0, -79]);
});
