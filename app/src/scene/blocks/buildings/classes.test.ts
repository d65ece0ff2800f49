/*
 * Checks that a building's class follows from its tags, shape and size, and that its look follows
 * from its id alone once the class is known. The palette's shader source is run as script here, so
 * that both ways of choosing a colour can be compared building by building. The last test covers
 * how reviewed facts are matched to mapped records.
 */
import { Color } from 'three';
import { expect, test } from 'vitest';
import type { PlanPoint } from '../../../core/plan';
import {
  type ContextBuilding,
  chooseWindowStyle,
  classifyBuilding,
  classifyWindowFacade,
  deriveRandom,
  facadeSeed,
  hashUnit,
  resolveRoofMaterial,
  roofMaterials,
} from './classes';
import { facadePaletteShaderSource } from './facade-shader';
import { computeFacadePalette, pickFacadePalette } from './palettes';
import { applyBuildingReview } from './review';

const box = (width: number, depth: number): PlanPoint[] => [
  [0, 0],
  [width, 0],
  [width, depth],
  [0, depth],
];
/**
 * Twelve corners about 30° apart on a circle of radius 9. Their roundness is about 0.98, above the
 * limit of 0.86, and twelve points are more than the eight that `isRound` requires.
 */
const ROUND = Array.from({ length: 12 }, (_, i): PlanPoint => [Math.cos(i / 1.91) * 9, Math.sin(i / 1.91) * 9]);
const house = (more: Partial<ContextBuilding> = {}): ContextBuilding => ({
  id: 'abc',
  points: box(10, 10),
  center: [5, 5],
  height: 10,
  ...more,
});

// The three boxes of 40 by 25 have 1000 m², more than the 900 m² of a hall. At 12 m and tagged
// `yes` such a box becomes industrial, at 30 m it is too high and becomes residential, and without
// any tag it gets no windows at all.
test.each<[Partial<ContextBuilding>, number, string]>([
  [{ building: 'apartments' }, 0, 'source-tag'],
  [{ building_type: 'warehouse', tags: { building: 'yes' } }, 2, 'source-tag'], // tags: windows; building_type: class
  [{ tags: { building: 'office', man_made: 'radar' } }, 3, 'source-infrastructure'],
  [{ tags: { building: 'office', historic: 'yes' } }, 3, 'source-historic-or-museum'],
  [{ tags: { building: 'yes', power: 'substation' } }, 3, 'source-infrastructure'],
  [{ tags: { building: 'temple' } }, 3, 'source-special-structure'],
  [{ tags: { building: 'bunker' } }, 3, 'source-special-structure'],
  [{ points: ROUND, building: 'yes' }, 3, 'uncertain-round-structure'],
  [{ points: ROUND, building: 'office' }, 1, 'source-tag'],
  [{ points: box(40, 25), height: 12 }, 3, 'unverified-no-windows'],
  [{ points: box(40, 25), height: 12, tags: { building: 'yes' } }, 2, 'illustrative-inference'],
  [{ points: box(40, 25), height: 30, tags: { building: 'yes' } }, 0, 'illustrative-inference'],
  [{ tags: { building: 'yes' }, lighting_use: 2 }, 1, 'illustrative-inference'],
  [{ landmarkReview: {}, building: 'office' }, 4, 'reserved-landmark'],
])('classifies %o as kind %i: %s', (facts, kind, basis) => {
  expect(classifyBuilding(house(facts))).toMatchObject({ kind, basis });
  // Kinds 0 to 2 are homes, offices and industry. Infrastructure and landmarks, 3 and 4, must be
  // without windows in both functions.
  expect(classifyWindowFacade(house(facts)).windows).toBe(kind < 3);
});

// The hash of `abc` is about 0.10266. Times 211 it leaves a fraction of 0.66, too little for a
// tiled roof (0.8); times 73 it leaves 0.49, enough for grilles (0.4). At 23 m the building is
// above the 22 m limit for grilles, whatever its hash.
test('the same building always looks the same', () => {
  expect(hashUnit('abc')).toBe(0x1a47e90b / 2 ** 32);
  const apartments = house({ building: 'apartments' });
  expect(resolveRoofMaterial(apartments)).toBe('concrete');
  expect(chooseWindowStyle(apartments)).toBe('grille');
  expect(chooseWindowStyle({ ...apartments, height: 23 })).toBe('standard');
  expect(pickFacadePalette({ ...apartments, id: 'OSM-429086418' }).roof).toBe(0x4b514a);
});

test('script and shader choose the same colours', () => {
  // Turns the shader source into valid script: `vec3(a, b, c)` becomes an array and `abs` the
  // function of `Math`. Any other shader-only syntax added to that source needs a replacement here
  // too.
  const source = facadePaletteShaderSource()
    .replace(/vec3\(([^)]+)\)/g, '[$1]')
    .replaceAll('abs(', 'Math.abs(');
  const shader = new Function(
    'kind',
    'roofMaterial',
    'seeds',
    `let wall, trim, glass, roof;\n${source}\nreturn { wall, trim, glass, roof };`,
  );
  const types = ['apartments', 'office', 'warehouse', 'temple'];
  for (let id = 0; id < 400; id += 1) {
    const building = house({ id, building: types[id % types.length]! });
    const seed = facadeSeed(building);
    const [x, y, z, w] = [17, 31, 47, 73].map((factor) => deriveRandom(seed, factor)) as [
      number,
      number,
      number,
      number,
    ];
    const material = roofMaterials.indexOf(resolveRoofMaterial(building));
    const { wall, roof } = shader(classifyBuilding(building).kind, material, { x, y, z, w });
    const tint = [0.012, 0.008, -0.008];
    const expectColour = (hex: number, parts: number[]) => {
      // The shader's parts are linear, while the palette holds sRGB hex values, so both are
      // compared as sRGB. Rounding to 8 bits shifts a channel by up to 0.002; the tolerance is
      // still below one step of 1/255.
      const wanted = new Color(...(parts as [number, number, number])).convertLinearToSRGB().toArray();
      const shown = new Color(hex).convertLinearToSRGB().toArray();
      for (const axis of [0, 1, 2]) expect(Math.abs(shown[axis]! - wanted[axis]!)).toBeLessThan(0.003);
    };
    const palette = computeFacadePalette(building);
    expectColour(
      palette.wall,
      wall.map((part: number, axis: number) => part * (0.9 + 0.18 * z) + (w - 0.5) * tint[axis]!),
    );
    expectColour(
      palette.roof,
      roof.map((part: number) => part * (0.88 + 0.2 * deriveRandom(seed, 109))),
    );
  }
});

// A way is found by `OSM-WAY-123`, `123` or `OSM-123`, and a name in the record's own tags wins
// over the reviewed one. The id `constructor` must not find the property that every plain object
// inherits. An empty landmark review still marks its building.
test('applies a review to the building with the same id', () => {
  const tags = { w123: { name: 'way' }, w9: { name: 'other way' }, r9: { name: 'relation', building: 'hotel' } };
  const records = [
    house({ osm_id: 'OSM-WAY-123' }),
    house({ id: 123 }),
    house({ id: 'OSM-123', tags: { name: 'own' } }),
    house({ id: 'OSM-RELATION-9', osm_id: 'r9' }),
    house({ id: 'constructor' }),
  ];
  applyBuildingReview(records, { tags, landmarks: { r9: {} } });
  expect(records.map((record) => record.tags?.['name'])).toEqual(['way', 'way', 'own', 'relation', undefined]);
  expect(records.map(({ landmarkReview }) => landmarkReview !== undefined)).toEqual([false, false, false, true, false]);
});
