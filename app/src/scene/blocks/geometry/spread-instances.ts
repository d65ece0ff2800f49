import { InstancedMesh, type Matrix4, type Mesh, type Object3D } from 'three';
import { groupBy } from '../../../core/group-by';

const TILE_M = 1500;

/**
 * One shape at many places of a town: a mesh for each tile, so that what is out of sight costs nothing. Without a
 * graphics card, each place of an instanced mesh is a draw of its own.
 */
export function spreadInstances(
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
