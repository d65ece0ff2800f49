import { InstancedMesh, type Matrix4, type Mesh, type Object3D, Vector3 } from 'three';
import { groupBy } from '../../../core/group-by';

const TILE_M = 1500;

/**
 * Adds instances of a mesh, grouped into one instanced mesh for each tile, so that tiles out of view are not drawn.
 * This helps most without a graphics card, where each instance costs as much as a draw call.
 */
export function addTiledInstances(
  parent: Object3D,
  { geometry, material, name }: Mesh,
  matrices: readonly Matrix4[],
  tileM = TILE_M,
): InstancedMesh[] {
  const getTileKey = (matrix: Matrix4) => {
    const { x, z } = new Vector3().setFromMatrixPosition(matrix);
    return `${Math.floor(x / tileM)},${Math.floor(z / tileM)}`;
  };
  return [...groupBy(matrices, getTileKey).values()].map((tileMatrices) => {
    const mesh = new InstancedMesh(geometry, material, tileMatrices.length);
    for (const [i, matrix] of tileMatrices.entries()) mesh.setMatrixAt(i, matrix);
    mesh.name = name;
    parent.add(mesh);
    return mesh;
  });
}
