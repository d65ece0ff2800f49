/*
 * Checks the geometry that `buildPerimeterWall` makes from a plan, the errors it throws for bad
 * input, and its disposal. `plan` gives a valid straight wall of 20 m along x, and a test
 * overrides only the fields that it is about. `place` makes a new empty buildings group each time,
 * so a test can tell from its children whether a wall was added.
 */
import { Box3, Group } from 'three';
import { expect, test, vi } from 'vitest';
import { buildPerimeterWall } from './perimeter-wall';

const plan = (fields: object = {}) => ({
  airport: 'RCTP',
  status: 'proposed-visual-wall',
  surveyed: false,
  height_m: 2.4,
  width_m: 0.25,
  lines: [
    [
      [0, 0],
      [20, 0],
    ],
  ],
  ...fields,
});
const place = () => ({ groups: { buildings: new Group() } });

test('follows the ground in pieces of at most 8 m, and can be disposed twice', () => {
  const model = place();
  // The ground rises from 0 to 2 m along the line. ceil(20 / 8) gives 3 pieces of about 6.7 m, so
  // the top at the far end is at 2 + 2.4 m.
  const wall = buildPerimeterWall(model, plan(), (x) => x / 10);
  expect(wall.root.geometry.getAttribute('position').count).toBe(3 * 3 * 6); // pieces, quads, vertices
  const size = new Box3().setFromObject(wall.root);
  expect([size.min.y, size.max.y]).toEqual([0, expect.closeTo(2 + 2.4)]);
  expect(size.max.z).toBeCloseTo(0.125);
  const normal = wall.root.geometry.getAttribute('normal');
  expect(normal.getZ(0)).toBeCloseTo(1); // the face at +z looks outward

  const released = vi.fn();
  wall.root.geometry.addEventListener('dispose', released);
  wall.dispose();
  wall.dispose();
  expect(released).toHaveBeenCalledOnce();
  expect(model.groups.buildings.children).toHaveLength(0);
});

test.each([
  ['圍牆規劃格式不符', undefined, undefined],
  ['圍牆規劃格式不符', plan({ height_m: 2.5 }), undefined],
  ['圍牆規劃格式不符', plan({ surveyed: true }), undefined],
  ['圍牆規劃格式不符', plan({ status: 'built' }), undefined],
  ['圍牆規劃格式不符', plan({ lines: null }), undefined],
  ['圍牆線段無效', plan({ lines: [[[5, 5], [5, 5]]] }), undefined], // biome-ignore format: a row
  ['圍牆線段無效', plan({ lines: [[[0, 0], [10_001, 0]]] }), undefined], // biome-ignore format: a row
  ['圍牆高度無效', plan(), () => Number.NaN],
])('throws "%s" and builds nothing', (message, given, heightAt) => {
  const model = place();
  // The wall is added to the group as the last step of the build, so an error in the plan, a
  // segment or the ground's height leaves the group empty.
  expect(() => buildPerimeterWall(model, given, heightAt)).toThrow(message);
  expect(model.groups.buildings.children).toHaveLength(0);
});

test('builds an empty wall from a plan without lines', () => {
  expect(buildPerimeterWall(place(), plan({ lines: [] })).root.geometry.getAttribute('position').count).toBe(0);
});
