/*
 * Splits a generated ground plane and compares its triangles before and after, whatever tile they
 * end up in. Every vertex carries extra attributes, so that a mixed-up vertex or a lost attribute
 * changes the texts that are compared. Further cases stay below one of the two limits and must
 * come back untouched.
 */
import {
  Box3,
  type BufferGeometry,
  Float32BufferAttribute,
  Group,
  Mesh,
  MeshBasicMaterial,
  PlaneGeometry,
  Uint8BufferAttribute,
} from 'three';
import { expect, test } from 'vitest';
import { splitIntoTiles } from './mesh-tiles';

/** A plane with different colours at neighbouring vertices. */
function ground(acrossM: number, pieces: number) {
  const shape = new PlaneGeometry(acrossM, acrossM, pieces, pieces).rotateX(-Math.PI / 2).translate(500, 0, 0);
  const { count } = shape.getAttribute('position');
  shape.setAttribute(
    'color',
    new Uint8BufferAttribute(
      Array.from({ length: count * 3 }, (_, i) => i % 251),
      3,
      true,
    ),
  );
  // Numbers the vertices, so each has a value of its own in a one-component attribute.
  shape.setAttribute(
    'far',
    new Float32BufferAttribute(
      Array.from({ length: count }, (_, i) => i),
      1,
    ),
  );
  const mesh = Object.assign(new Mesh<BufferGeometry>(shape, new MeshBasicMaterial()), {
    name: 'Ground',
    receiveShadow: true,
  });
  mesh.position.set(0, 7, 0);
  return mesh;
}

/** Returns the attributes of all triangles as texts, in an order that does not depend on the meshes. */
const trianglesOf = (meshes: readonly Mesh[]): string[] =>
  meshes
    .flatMap(({ geometry: { attributes, index } }) =>
      Array.from({ length: (index ?? attributes['position']).count / 3 }, (_, triangle) =>
        [0, 1, 2]
          .map((corner) => index?.getX(triangle * 3 + corner) ?? triangle * 3 + corner)
          .flatMap((at) =>
            Object.values(attributes).flatMap((values) =>
              Array.from({ length: values.itemSize }, (_, part) => values.getComponent(at, part)),
            ),
          )
          .join(),
      ),
    )
    .sort();

// 60 pieces give 60 × 60 × 2 = 7200 triangles and 70 give 9800, both above the minimum of 4000.
test.each([
  ['with', 60],
  ['without', 70],
])('splits wide ground %s an index into tiles with the same triangles', (kind, pieces) => {
  const whole = ground(16_000, pieces);
  if (kind === 'without') whole.geometry = whole.geometry.toNonIndexed();
  const parent = new Group().add(whole);
  const before = trianglesOf([whole]);
  const tiles = splitIntoTiles(whole);
  expect(parent.children).toEqual(tiles);
  expect(trianglesOf(tiles)).toEqual(before);
  for (const tile of tiles) {
    expect(tile).toMatchObject({ name: 'Ground', receiveShadow: true, material: whole.material });
    const { min, max } = new Box3().setFromObject(tile);
    // Tiles are 16,000 / 8 = 2000 m wide, but triangles are assigned by their middle and may stick
    // out by two thirds of a 267 m piece on either side.
    expect(Math.max(max.x - min.x, max.z - min.z)).toBeLessThan(3000);
    // The triangle texts hold local positions, so only this shows that tiles keep the mesh's own
    // height.
    expect(min.y).toBeCloseTo(7);
  }
});

// The small ground has 7200 triangles but spans only 900 m; the coarse one is wide enough but has
// just 200 triangles.
test.each([
  ['small', 900, 60],
  ['coarse', 16_000, 10],
])('does not split %s ground', (_, acrossM, pieces) => {
  const whole = ground(acrossM, pieces);
  const parent = new Group().add(whole);
  expect(splitIntoTiles(whole)).toEqual([whole]);
  expect(parent.children).toEqual([whole]);
});
