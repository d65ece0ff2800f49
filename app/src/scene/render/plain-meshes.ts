import { InstancedMesh, type Material, type Mesh, Object3D } from 'three';
import { hasShaderPatch } from '../blocks/geometry/shader-patch';
import { originalMaterial } from './stand-in';

const OBJECT_HOOKS = ['onBeforeRender', 'onAfterRender', 'onBeforeShadow', 'onAfterShadow'] as const;

/**
 * The mesh's one material, if the mesh is drawn in the usual way and nobody has marked it for anything but `marks`;
 * only then may it be drawn together with others.
 */
export function plainMaterial(object: Object3D, marks: ReadonlySet<string>): Material | undefined {
  const mesh = object as Mesh;
  if (!mesh.isMesh || mesh instanceof InstancedMesh || mesh.children.length > 0) return undefined;
  const { material } = mesh;
  const plain =
    mesh.visible &&
    !Array.isArray(material) &&
    !material.transparent &&
    isDrawnAsUsual(mesh) &&
    Object.keys(mesh.userData).every((mark) => marks.has(mark));
  if (!plain) return undefined;
  if (mesh.matrixAutoUpdate) mesh.updateMatrix();
  return mesh.matrix.determinant() > 0 ? (material as Material) : undefined; // a mirrored mesh turns its faces
}

export const isDrawnAsUsual = (mesh: Mesh): boolean =>
  !('isSkinnedMesh' in mesh) &&
  Object.keys(mesh.geometry.morphAttributes).length === 0 &&
  mesh.animations.length === 0 &&
  !mesh.customDepthMaterial &&
  !mesh.customDistanceMaterial &&
  OBJECT_HOOKS.every((hook) => mesh[hook] === Object3D.prototype[hook]);

export const isShaderPatched = (material: Material): boolean => hasShaderPatch(originalMaterial(material));

/** Meshes with the same text differ in nothing but their shape and place. */
export function drawingKey(mesh: Mesh): string {
  const { castShadow, receiveShadow, renderOrder, layers, userData } = mesh;
  return [
    (mesh.material as Material).uuid,
    castShadow,
    receiveShadow,
    renderOrder,
    layers.mask,
    userData['featureId'],
  ].join('|');
}

/** Makes `into` look like `mesh` in all but shape and place. */
export function copyDrawing(mesh: Mesh, into: Mesh): void {
  into.castShadow = mesh.castShadow;
  into.receiveShadow = mesh.receiveShadow;
  into.renderOrder = mesh.renderOrder;
  into.layers.mask = mesh.layers.mask;
  into.userData = { ...mesh.userData };
}
