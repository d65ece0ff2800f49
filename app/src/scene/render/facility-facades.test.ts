/*
 * Checks which buildings qualify for a facade, which building type they are given, and which
 * coordinates the facade attributes contain. The cases share a footprint of 20 by 12 m around the
 * origin and replace single fields of it.
 */
import { BoxGeometry } from 'three';
import { expect, test } from 'vitest';
import type { SceneFeature } from '../contracts/scene-data';
import {
  addFacilityFacadeAttributes,
  classifyFacilityBuilding,
  type Facility,
  isFacadeFacility,
} from './facility-facades';

const hall = (name: string, more: Partial<SceneFeature> = {}) =>
  ({
    id: 'B1',
    kind: 'building',
    name,
    center: [0, 0],
    points: [
      [-10, -6],
      [10, -6],
      [10, 6],
      [-10, 6],
    ],
    ...more,
  }) as Facility;

// The rows with `MFB`, `terminal` and two points share the word 倉庫 with the accepted first row, so
// the id, the kind or the footprint has to decide. Two points enclose no area.
test.each([
  [hall('貨運倉庫'), true],
  [hall('第二航廈'), false],
  [hall('塔台'), false],
  [hall('倉庫', { id: 'MFB' }), false],
  [hall('倉庫', { kind: 'terminal' }), false],
  [
    hall('倉庫', {
      points: [
        [0, 0],
        [1, 0],
      ],
    }),
    false,
  ],
])('%o gets a facade: %s', (feature, expected) => {
  expect(isFacadeFacility(feature)).toBe(expected);
});

// The kind outweighs the name: the same name gives `office` for a building and `industrial` for a
// hangar. A hotel tag leaves the type undefined despite a warehouse name.
test.each([
  [hall('貨運倉庫'), 'industrial'],
  [hall('長榮航空'), 'office'],
  [hall('長榮航空', { kind: 'hangar' }), 'industrial'],
  [hall('倉庫', { tags: { building: 'hotel' } }), undefined],
  [hall('涼亭'), undefined],
])('%o has the building type %s', (feature, type) => {
  expect(classifyFacilityBuilding(feature).building_type).toBe(type);
});

test('tags a radar as such', () => {
  expect(classifyFacilityBuilding(hall('雷達')).tags).toEqual({ man_made: 'radar' });
});

test("fits whole windows on each wall, and measures roofs from the building's front", () => {
  const box = new BoxGeometry(20, 8, 12).translate(0, 4.2, 0);
  const geometry = addFacilityFacadeAttributes(box, hall('倉庫'));
  const [position, normal] = [geometry.getAttribute('position'), geometry.getAttribute('normal')];
  // Heights count from the bottom of the box, which stands at 0.2, so the walls run from 0 to 8.
  const local = geometry.getAttribute('contextFacadeLocal');
  // Rounding to a tenth hides floating-point noise, and adding 0 turns -0 into 0, which `toEqual`
  // tells apart.
  const corners = (wanted: (vertex: number) => boolean) =>
    Array.from({ length: position.count }, (_, vertex) => vertex)
      .filter(wanted)
      .map((vertex) => [0, 1, 2].map((axis) => Math.round(local.getComponent(vertex, axis) * 10) / 10 + 0));
  // 20 m of wall are four windows of 5.5 m, and 12 m are two
  expect(corners((vertex) => normal.getZ(vertex) === -1)).toEqual(
    expect.arrayContaining([
      [0, 0, 1],
      [22, 0, 1],
      [0, 8, 1],
      [22, 8, 1],
    ]),
  );
  expect(corners((vertex) => normal.getX(vertex) === 1)).toEqual(
    expect.arrayContaining([
      [0, 0, 1],
      [11, 0, 1],
    ]),
  );
  const roof = corners((vertex) => normal.getY(vertex) === 1);
  expect(roof).toEqual(
    expect.arrayContaining([
      [-10, 0, 0],
      [10, -12, 0],
    ]),
  );
  expect(geometry.getAttribute('contextFacadeMeta').getZ(0)).toBe(2);
});
