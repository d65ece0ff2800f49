/*
 * Checks the plan geometry and the placement that the terminals rely on: which points a polygon
 * contains, how terminal frames convert coordinates, and how shrubs share resources. The
 * conversion is compared with three's own transform of a placed object, so formulas and scene
 * graph can't drift apart unnoticed.
 */
import { MeshStandardMaterial, Object3D } from 'three';
import { expect, test } from 'vitest';
import { type PlanPoint, pointInPolygon, pointInPolygonSet } from '../../../core/plan';
import { createShrub } from '../roads/shrubs';
import { placeInTerminalFrame, sceneToTerminal, type TerminalFrameName, terminalToScene } from './terminal-frames';

const square: PlanPoint[] = [
  [0, 0],
  [10, 0],
  [10, 10],
  [0, 10],
];

test('points on the edges towards smaller x and z are inside, those on the others outside, whichever way the ring runs', () => {
  // The same square forwards, backwards, and closed by repeating its first point.
  for (const ring of [square, [...square].reverse(), [...square, square[0]]]) {
    for (const [x, z] of [
      [5, 5],
      [0, 5],
      [5, 0],
    ])
      expect(pointInPolygon(ring, x, z)).toBe(true);
    for (const [x, z] of [
      [10, 5],
      [5, 10],
      [-1, 5],
    ])
      expect(pointInPolygon(ring, x, z)).toBe(false);
  }
  const kite: PlanPoint[] = [
    [0, 5],
    [5, 0],
    [10, 5],
    [5, 10],
  ];
  expect(pointInPolygon(kite, 5, 5)).toBe(true); // the test line runs through two vertices
  expect(pointInPolygon(kite, -1, 5)).toBe(false);
  // Fewer than three points enclose no area, so even a point on a corner is outside.
  for (const ring of [[], [square[0]], square.slice(0, 2)]) expect(pointInPolygon(ring, 0, 0)).toBe(false);
});

test('a hole of a polygon set is outside, an island in the hole inside', () => {
  const hole: PlanPoint[] = [
    [2, 2],
    [8, 2],
    [8, 8],
    [2, 8],
  ];
  const island: PlanPoint[] = [
    [4, 4],
    [6, 4],
    [6, 6],
    [4, 6],
  ];
  const set = [[square, hole], [island]];
  // Each polygon is an outer ring followed by its holes. Along z = 5, the points lie in the
  // square, the hole, the island and outside.
  expect([1, 3, 5, 11].map((x) => pointInPolygonSet(set, x, 5))).toEqual([true, false, true, false]);
});

test('converts between scene and terminal coordinates in both ways, like an object placed in them', () => {
  expect(sceneToTerminal('T2', 29, -16)).toEqual([0, 0]);
  const [x, z] = terminalToScene('T3', 100, 0);
  // -727 + 100 · cos 0.068 ≈ -627.23, and 42 - 100 · sin 0.068 ≈ 35.21.
  expect(x).toBeCloseTo(-627.23, 2);
  expect(z).toBeCloseTo(35.21, 2);

  const scenePoint = terminalToScene('T1', 12, -34);
  const [localX, localZ] = sceneToTerminal('T1', ...scenePoint);
  expect(localX).toBeCloseTo(12);
  expect(localZ).toBeCloseTo(-34);
  const child = new Object3D();
  child.position.set(12, 3, -34);
  const building = placeInTerminalFrame(new Object3D().add(child), 'T1');
  building.updateMatrixWorld();
  const world = child.getWorldPosition(child.position.clone());
  expect(world.x).toBeCloseTo(scenePoint[0]);
  expect(world.z).toBeCloseTo(scenePoint[1]);

  // The cast gets the unknown name past the compiler, so that the check at run time is reached.
  expect(() => terminalToScene('T4' as TerminalFrameName, 0, 0)).toThrow();
});

test('shrubs share one geometry, and one material copy for each source material', () => {
  const green = new MeshStandardMaterial({ color: 0x446633 });
  const first = createShrub(6, green);
  const second = createShrub(2, green, 5);
  expect(first.scale.toArray()).toEqual([6, 6, 6]);
  expect(first.rotation.y).toBe(0);
  expect(second.geometry).toBe(first.geometry);
  expect(second.material).toBe(first.material);
  expect(green.vertexColors).toBe(false);
  // An equal-looking clone is a different source, so it gets its own copy.
  expect(createShrub(1, green.clone()).material).not.toBe(first.material);
});
