import { InstancedMesh, type Matrix4, type Mesh, type Object3D } from 'three';
import { groupBy } from '../../../core/group-by';

const TILE_M = 1500;

/**
 * Adds one shape at many places, with an instanced mesh for each tile, so that tiles outside the view are not drawn. Without
 * a graphics card, each instance is a draw call of its own.
 */
export function addTiledInstances(
  parent: Object3D,
  { geometry, material, name }: Mesh,
  places: readonly Matrix4[],
  tileM = TILE_M,
): InstancedMesh[] {
  const tileOf = ({ elements }: Matrix4) => [12, 14].map((axis) => Math.floor(elements[axis] / tileM)).join();
  return [...groupBy(places, tileOf).values()].map((near) => {
    const mesh = new InstancedMesh(geometry, material, near.length);
    for (const [i, place] of near.entries()) mesh.setMatrixAt(i, place);
    mesh.name = name;
    parent.add(mesh);
    return mesh;
  });
}
