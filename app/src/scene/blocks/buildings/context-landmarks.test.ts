/*
 * Builds small sets of landmarks on level ground, runs the sliced builder to its end and checks
 * the finished scene graph. Each test passes its features through `build`, then finds the
 * resulting groups and meshes by name, child order or material colour. Heights come from bounding
 * boxes or vertices, relative to the ground.
 */
import { Box3, Group, type Mesh, type Object3D } from 'three';
import { expect, test } from 'vitest';
import type { PlanPoint } from '../../../core/plan';
import { finishNow } from '../geometry/sliced-build';
import { buildContextLandmarksInSlices, type ContextFeature } from './context-landmarks';

/**
 * Not zero, so a height that leaves out the ground ends up 5 m off.
 */
const GROUND_M = 5;
const square = (x = 0, z = 0, half = 20): PlanPoint[] => [
  [x - half, z - half],
  [x + half, z - half],
  [x + half, z + half],
  [x - half, z + half],
];

function build(features: ContextFeature[]) {
  const groups = { terrain: new Group(), roads: new Group(), buildings: new Group() };
  const model = { groups, features: new Map<string, Object3D>(), selectables: [] as Object3D[] };
  return { ...model, places: finishNow(buildContextLandmarksInSlices(model, features, () => GROUND_M)) };
}
const colourOf = (object: Object3D) => ((object as Mesh).material as { color?: { getHex(): number } }).color?.getHex();
const heights = (object: Object3D) => {
  const { min, max } = new Box3().setFromObject(object);
  return [min.y, max.y].map((height) => Math.round((height - GROUND_M) * 100) / 100);
};

test.each<[string, Partial<ContextFeature>, number, number]>([
  ['station', { height: 10 }, 0, 10],
  ['gangshan-station', { height: 10 }, 0, 10.55],
  ['station-office', { levels: 10 }, 0, 6 + 38 - 0.22 + 0.85],
  ['museum', { height: 12 }, 0, 15.4],
  ['tra-hall', {}, -0.15, 18 + 5 * Math.sin(0.4 * Math.PI) + 0.18], // its columns reach up to the arch
])('a %s with %o reaches from %f to %f m above the ground', (kind, facts, lowest, highest) => {
  const { groups } = build([{ kind, name: 'it', points: square(), ...facts }]);
  const [bottom, top] = heights(groups.buildings.getObjectByName('it')!);
  expect(bottom).toBeCloseTo(lowest);
  expect(top).toBeCloseTo(highest);
});

test('a plain block has a band of glass for each storey, and at least one', () => {
  const bands = (height: number) => {
    const { groups } = build([{ kind: 'station', name: 'it', points: square(), height }]);
    const glass = groups.buildings.children[0]!.children.find((part) => colourOf(part) === 0x567785) as Mesh;
    const position = glass.geometry.getAttribute('position');
    const feet = Array.from({ length: position.count }, (_, i) => Math.round(position.getY(i) * 100) / 100 - GROUND_M);
    // Each band has two distinct heights, bottom and top, so the even positions are the bottoms:
    // 2.75, 4.15, 7.75, 9.15 gives 2.75 and 7.75.
    return [...new Set(feet)].sort((a, b) => a - b).filter((_, i) => i % 2 === 0);
  };
  // floor(10 / 4.4) gives 2 storeys of 5 m, with glass from 0.55 of the way up each. At 3 m the
  // division gives 0, which is raised to 1.
  expect(bands(10)).toEqual([2.75, 7.75]);
  expect(bands(3)).toHaveLength(1);
});

test('flat features have the colour of their surface', () => {
  const { groups } = build([
    { kind: 'field', name: 'clay', points: square(), surface: '' },
    { kind: 'field', name: 'grass', points: square(), surface: 'grass' },
    { kind: 'park', name: 'park', points: square() },
    { kind: 'urban', name: 'nothing', points: square() },
  ]);
  // Four features give three groups, because 'urban' is skipped before a group is made.
  expect(groups.terrain.children.map((group) => colourOf(group.children[0]!))).toEqual([0xb7805e, 0x67835c, 0x67835c]);
  expect(groups.buildings.children).toHaveLength(0);
});

test('a landmark with a `place` can be selected', () => {
  const place = { id: 'PLACE-1', name: 'Gallery' };
  const built = build([{ kind: 'gallery', name: 'Gallery', points: square(100, 50), height: 12, place }]);
  // The focus height is the ground plus half of the 12 m building, and 650 is the default because
  // `place` sets no distance.
  expect(built.places).toEqual([
    { ...place, kind: 'place', center: [100, 50], focus_height: GROUND_M + 6, focus_distance: 650 },
  ]);
  const group = built.features.get('PLACE-1')!;
  expect(built.selectables).toEqual([group]);
  expect(group.children.every(({ userData }) => userData['featureId'] === 'PLACE-1')).toBe(true);
});

test('merges roads by the tile that contains their middle', () => {
  const road = (x: number, paint = false): ContextFeature => ({
    kind: 'road',
    name: 'road',
    height: 7,
    paint,
    points: [
      [x - 50, 100],
      [x + 50, 100],
    ],
  });
  // Tiles are 2000 m wide. The road at 1990 runs on to 2040 but stays in tile 0, and the one at
  // 2010 starts at 1960 but belongs to tile 1. Only the road at 1900 is painted, so tile 1,0 gets
  // no markings.
  const { groups } = build([road(1990), road(1900, true), road(2010)]);
  expect(groups.roads.children.map(({ name }) => name)).toEqual([
    'Context roads 0,0',
    'Context road markings 0,0',
    'Context roads 1,0',
  ]);
});

test('the baseball stadium has stands around the field, and a scoreboard beyond centre field', () => {
  const { groups } = build([
    { kind: 'stadium', name: 'park', pitch: square(-7632, 4855, 60), points: square(-7632, 4855, 100) },
  ]);
  const park = groups.buildings.getObjectByName('park')!;
  expect(heights(park)[1]).toBeCloseTo(0.32 + 2.5 + 0.91 * 12 + 5.7);
  const scoreboard = new Box3().setFromObject(park.children.find((part) => colourOf(part) === 0x243338)!);
  // The pitch ends at z = 4795, so a limit of 4779 keeps the whole scoreboard more than 16 m
  // outside it.
  expect(scoreboard.max.z).toBeLessThan(4909 - 130);
});
