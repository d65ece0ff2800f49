import { type BufferGeometry, Group, InstancedMesh, type Material, Matrix4, Mesh, type Object3D } from 'three';

/** Loop over these factors to place a part on both sides, or at both ends, of an object. */
export const BOTH_SIDES = [-1, 1] as const;

export function addGroup(parent: Object3D, name = '', userData: Object3D['userData'] = {}): Group {
  const group = new Group();
  group.name = name;
  group.userData = userData;
  parent.add(group);
  return group;
}

/** Adds a mesh that receives shadows and casts none, such as a surface on the ground. */
export function addSurface(parent: Object3D, name: string, geometry: BufferGeometry, material: Material): Mesh {
  const mesh = new Mesh(geometry, material);
  mesh.name = name;
  mesh.receiveShadow = true;
  parent.add(mesh);
  return mesh;
}

/** Returns the matrix that places a mesh in the scene, or one for each instance of an `InstancedMesh`. */
export function listWorldMatrices(mesh: Mesh): Matrix4[] {
  if (!(mesh instanceof InstancedMesh)) return [mesh.matrixWorld];
  return Array.from({ length: mesh.count }, (_, instance) => {
    const matrix = new Matrix4();
    mesh.getMatrixAt(instance, matrix);
    return matrix.premultiply(mesh.matrixWorld);
  });
}
