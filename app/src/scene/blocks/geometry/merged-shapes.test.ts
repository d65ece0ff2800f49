/*
 * Draws shapes with the builder and judges them by the triangles that come out. The first test
 * needs each solid to enclose the origin, because it measures direction and volume from there. The
 * second checks how shapes are divided between meshes.
 */
import { Group, MeshBasicMaterial, Triangle, Vector3 } from 'three';
import { expect, test } from 'vitest';
import { createMergedShapes, type MergedShapes } from './merged-shapes';

const material = new MeshBasicMaterial();

// The warped box is 2 wide at z = 0 and 1 at z = 1, so its volume is 1.5 × 1 × 1.
test.each<[string, (shapes: MergedShapes) => void, volume: number]>([
  ['box', (s) => s.box(2, 3, 4, 0, 0, 0, material, 0.7), 24],
  ['warped box', (s) => s.hexahedron((x, y, z) => [(x - 0.5) * (2 - z), y - 0.5, z - 0.5], material), 1.5],
  ['thick strut', (s) => s.strut([-1, -1, 2], [1, 1, -2], 0.5, material), 3.18],
  ['column', (s) => s.column(0, -1, 0, 2, 1, 1, 6, material), 5.2],
])('a %s is closed, and all of its faces look outward', (_, draw, volume) => {
  const shapes = createMergedShapes(new Group());
  draw(shapes);
  const { position, normal } = shapes.finish()[0].geometry.toNonIndexed().attributes;
  const triangle = new Triangle();
  const [facing, middle, stored] = [new Vector3(), new Vector3(), new Vector3()];
  let measured = 0;
  for (let i = 0; i < position.count; i += 3) {
    triangle.setFromAttributeAndIndices(position, i, i + 1, i + 2);
    triangle.getNormal(facing);
    expect(facing.dot(triangle.getMidpoint(middle))).toBeGreaterThan(0);
    // Tube walls store rounded normals, which are 30° off a flat side when there are six (cosine
    // 0.87).
    expect(facing.dot(stored.fromBufferAttribute(normal, i))).toBeGreaterThan(0.5);
    // Adds the tetrahedron between the origin and this triangle, so a missing or doubled face
    // changes the sum.
    measured += (facing.dot(triangle.a) * triangle.getArea()) / 3;
  }
  expect(measured).toBeCloseTo(volume, 1);
});

test('merges all shapes with the same material into one mesh', () => {
  const group = new Group();
  const shapes = createMergedShapes(group);
  const glass = new MeshBasicMaterial({ transparent: true });
  for (let i = 0; i < 100; i++) shapes.box(1, 1, 1, i, 0, 0, material);
  shapes.box(1, 1, 1, 0, 0, 0, glass);
  // Meshes come in the order in which their materials were first used.
  const [solid, pane] = shapes.finish();
  expect(group.children).toEqual([solid, pane]);
  expect(solid.geometry.index!.count).toBe(100 * 6 * 2 * 3);
  expect(solid.geometry.attributes.position.count).toBe(100 * 6 * 4); // the two triangles of a face share vertices
  solid.geometry.computeBoundingBox();
  expect(solid.geometry.boundingBox!.max.x).toBe(99.5);
  expect([solid.castShadow, pane.castShadow]).toEqual([true, false]);
});
