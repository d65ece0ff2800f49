/*
 * Checks the meshes that `addParkedCars` fills with instances, and the part geometries from
 * `buildCarParts`. A car's type, paint and direction follow from a hash of its spot's index, so
 * the test can read matrices and colours back and expect exact values. The shape test relies on
 * the order of the parts and of the glass vertices.
 */
import { Box3, Color, Group, type InstancedMesh, Matrix4, Vector3 } from 'three';
import { expect, test } from 'vitest';
import { buildCarParts, CAR_PARTS } from './car-shapes';
import { addParkedCars } from './parked-cars';

const spots = (count: number) => Array.from({ length: count }, (_, i) => ({ x: i * 3, z: 0, angle: 0 }));

test('the same list of spots always gets the same cars, in the same directions', () => {
  const group = addParkedCars(new Group(), spots(4));
  const meshes = group.children as InstancedMesh[];
  // The far box is added last. `children` is the group's own array, so `pop` also takes the box
  // out of the group.
  const far = meshes.pop()!; // a plain box for each car
  expect([far.name, far.count]).toEqual(['Parked cars far away', 4]);
  expect(meshes.map(({ name }) => name)).toEqual([...CAR_PARTS, ...CAR_PARTS].map((part) => `Parked car ${part}`));
  const matrix = new Matrix4();
  const color = new Color();
  // Paint is the first of eight parts, so 0 and 8 are the painted bodies of the two car types.
  const cars = [meshes[0], meshes[8]].map((paint) =>
    Array.from({ length: paint.count }, (_, i) => {
      paint.getMatrixAt(i, matrix);
      paint.getColorAt(i, color);
      const facing = new Vector3(0, 0, 1).transformDirection(matrix).z < 0 ? 'turned' : 'straight';
      return [new Vector3().setFromMatrixPosition(matrix).x / 3, color.getHex(), facing];
    }),
  );
  // Car 0 hashes to 17 × 2,654,435,761 modulo 2^32 = 2,175,734,977. The last digit 7 makes it a
  // sedan, the odd value turns it, and (hash >>> 8) % 12 = 0 picks the first paint.
  expect(cars).toEqual([
    [
      [0, 0xf3f1e9, 'turned'],
      [3, 0xd5a448, 'straight'],
    ],
    [
      [1, 0xe3e5e5, 'straight'],
      [2, 0xf3f1e9, 'turned'],
    ],
  ]);
});

test('returns an empty group for an empty car park', () => {
  expect(addParkedCars(new Group(), []).children).toEqual([]);
});

test.each(['sedan', 'suv'] as const)('a %s stands on its tyres, and its windows look outward', (type) => {
  const parts = Object.fromEntries(buildCarParts(type).map((geometry, i) => [CAR_PARTS[i], geometry]));
  for (const geometry of Object.values(parts)) {
    expect([geometry.index, ...Object.keys(geometry.attributes).sort()]).toEqual([null, 'normal', 'position']);
    geometry.computeBoundingBox();
  }
  expect(parts.rubber.boundingBox!.min.y).toBeCloseTo(0.18, 1);
  const whole = new Box3();
  for (const { boundingBox } of Object.values(parts)) whole.union(boundingBox!);
  const { x, z } = whole.getSize(new Vector3());
  expect([x, z]).toEqual(type === 'suv' ? [2.2, 4.8].map(near) : [2.1, 4.7].map(near));

  const { position, normal } = parts.glass.attributes;
  const middle = new Vector3(0, 1.2, 0.2);
  const place = new Vector3();
  const facing = new Vector3();
  for (let i = 0; i < 24; i++) {
    // both screens and the windows of one side
    place.fromBufferAttribute(position, i).sub(middle);
    // A positive dot product means that the normal points away from the middle of the cabin.
    expect(facing.fromBufferAttribute(normal, i).dot(place)).toBeGreaterThan(0);
  }
});
/**
 * Zero digits accept any difference below 0.5.
 */
const near = (size: number) => expect.closeTo(size, 0);
