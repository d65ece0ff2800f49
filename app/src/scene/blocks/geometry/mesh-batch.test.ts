/*
 * Builds three houses in separate groups, batches them under their common parent, and looks down
 * on each with a ray. The camera's layer must hit the merged mesh, and the tap layer the original
 * house.
 */
import { BoxGeometry, Group, type Intersection, Mesh, MeshBasicMaterial, Raycaster, Vector3 } from 'three';
import { expect, test } from 'vitest';
import { createMeshBatch, TAP_LAYER } from './mesh-batch';

test('houses that are drawn as one mesh can be tapped and hidden one by one', () => {
  const town = new Group();
  const material = new MeshBasicMaterial();
  const houses = [0, 10, 20].map((x) => {
    const plot = new Group();
    plot.position.x = x;
    const shape = new BoxGeometry(2, 2, 2);
    // The middle house has neither index nor uv, so the batch must number its vertices and drop uv
    // from the others.
    const house = new Mesh(x === 10 ? shape.toNonIndexed().deleteAttribute('uv') : shape, material);
    plot.add(house);
    town.add(plot);
    return house;
  });
  const together = createMeshBatch(town, 'Houses');
  for (const house of houses) together.add(house);
  together.refresh();
  const drawn = town.getObjectByName('Houses') as Mesh;

  /** Returns what a vertical ray at x hits in a layer: the camera's (0) or that of taps. */
  const lookDown = (x: number, layer: number) => {
    const ray = new Raycaster(new Vector3(x, 50, 0), new Vector3(0, -1, 0));
    ray.layers.set(layer);
    return ray.intersectObject(town).map(({ object }: Intersection) => object);
  };
  town.updateMatrixWorld(true);
  for (const [i, x] of [0, 10, 20].entries()) {
    expect(new Set(lookDown(x, 0))).toEqual(new Set([drawn]));
    expect(new Set(lookDown(x, TAP_LAYER))).toEqual(new Set([houses[i]]));
  }

  // No member is new, so this refresh only rewrites the index and the draw range.
  houses[1]!.visible = false;
  together.refresh();
  expect([0, 10, 20].map((x) => lookDown(x, 0).length > 0)).toEqual([true, false, true]);
});
