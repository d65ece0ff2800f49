import { InstancedMesh, type Material, type Mesh, Object3D } from 'three';
import { hasShaderPatch } from '../blocks/geometry/shader-patch';
import { originalMaterial } from './material-proxy';

const OBJECT_HOOKS = ['onBeforeRender', 'onAfterRender', 'onBeforeShadow', 'onAfterShadow'] as const;

/**
 * Returns the mesh's material if the mesh can be merged with others: it has a single opaque material, three.js draws it
 * without special steps, and its `userData` has only `allowedKeys`.
 */
export function mergeableMaterial(object: Object3D, allowedKeys: ReadonlySet<string>): Material | undefined {
  const mesh = object as Mesh;
  if (!mesh.isMesh || mesh instanceof InstancedMesh || mesh.children.length > 0) return undefined;
  const { material } = mesh;
  const isMergeable =
    mesh.visible &&
    !Array.isArray(material) &&
    !material.transparent &&
    usesStandardRendering(mesh) &&
    Object.keys(mesh.userData).every((key) => allowedKeys.has(key));
  if (!isMergeable) return undefined;
  if (mesh.matrixAutoUpdate) mesh.updateMatrix();
  // three.js reverses the faces of mirrored meshes, so these cannot be merged with others.
  return mesh.matrix.determinant() > 0 ? (material as Material) : undefined;
}

export const usesStandardRendering = (mesh: Mesh): boolean =>
  !('isSkinnedMesh' in mesh) &&
  Object.keys(mesh.geometry.morphAttributes).length === 0 &&
  mesh.animations.length === 0 &&
  !mesh.customDepthMaterial &&
  !mesh.customDistanceMaterial &&
  OBJECT_HOOKS.every((hook) => mesh[hook] === Object3D.prototype[hook]);

/** Whether the shader has been changed. For a proxy, this means the shader of the material that it wraps. */
export const isOriginalShaderPatched = (material: Material): boolean => hasShaderPatch(originalMaterial(material));

/** Returns a key for merging. Meshes with the same key differ only in shape and position. */
export function mergeKeyOf(mesh: Mesh): string {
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

/** Copies `userData` and the settings by which a mesh is drawn, but not its shape, position and material. */
export function copyMeshSettings(source: Mesh, target: Mesh): void {
  target.castShadow = source.castShadow;
  target.receiveShadow = source.receiveShadow;
  target.renderOrder = source.renderOrder;
  target.layers.mask = source.layers.mask;
  target.userData = { ...source.userData };
}

/** Whether the material draws a generated facade with windows (see `applyContextFacadeShader`). */
export const hasFacadeShader = ({ userData }: Material): boolean => Boolean(userData['contextFacadePilot']);
