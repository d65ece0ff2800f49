import { InstancedMesh, type Material, type Mesh, Object3D } from 'three';
import { hasShaderPatch } from '../blocks/geometry/shader-patch';
import { originalMaterial } from './stand-in';

const OBJECT_HOOKS = ['onBeforeRender', 'onAfterRender', 'onBeforeShadow', 'onAfterShadow'] as const;

/**
 * Returns the mesh's material if the mesh can be merged with others: it has one opaque material, is drawn in the
 * standard way, and has no `userData` except `allowedKeys`.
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
  // three.js reverses the faces of mirrored meshes
  return mesh.matrix.determinant() > 0 ? (material as Material) : undefined;
}

export const isDrawnAsUsual = (mesh: Mesh): boolean =>
  !('isSkinnedMesh' in mesh) &&
  Object.keys(mesh.geometry.morphAttributes).length === 0 &&
  mesh.animations.length === 0 &&
  !mesh.customDepthMaterial &&
  !mesh.customDistanceMaterial &&
  OBJECT_HOOKS.every((hook) => mesh[hook] === Object3D.prototype[hook]);

export const isShaderPatched = (material: Material): boolean => hasShaderPatch(originalMaterial(material));

/** Meshes with the same key differ only in shape and position. */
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

/** Makes `target` look like `source`, except for its shape and position. */
export function copyDrawing(mesh: Mesh, into: Mesh): void {
  into.castShadow = mesh.castShadow;
  into.receiveShadow = mesh.receiveShadow;
  into.renderOrder = mesh.renderOrder;
  into.layers.mask = mesh.layers.mask;
  into.userData = { ...mesh.userData };
}
