import { Material, type WebGLProgramParametersWithUniforms } from 'three';

/**
 * Changes a material's shader, in addition to earlier changes. `key` identifies the change: materials with the same
 * keys and parameters share a shader program.
 */
export function addShaderPatch(
  material: Material,
  key: string,
  patch: (shader: WebGLProgramParametersWithUniforms) => void,
): void {
  const wasPatched = Object.hasOwn(material, 'onBeforeCompile');
  const earlierPatch = material.onBeforeCompile;
  const earlierKey = wasPatched ? `${material.customProgramCacheKey()}|` : '';
  material.onBeforeCompile = (shader, renderer) => {
    if (wasPatched) earlierPatch.call(material, shader, renderer);
    patch(shader);
  };
  material.customProgramCacheKey = () => earlierKey + key;
  materialsSafeToMerge.delete(material); // the new patch may use data that merging changes
  material.needsUpdate = true;
}

/**
 * Changes a shader like `addShaderPatch`. The added code may use the position in the scene, but no other data of the
 * mesh, so that meshes with this material can be merged.
 */
export function addShaderPatchWithScenePosition(
  material: Material,
  key: string,
  patch: (shader: WebGLProgramParametersWithUniforms) => void,
): void {
  const couldMeshesBeMerged = !hasShaderPatch(material) || canMergeMeshesWith(material);
  addShaderPatch(material, key, (shader) => {
    addScenePositionVaryings(shader);
    patch(shader);
  });
  if (couldMeshesBeMerged) allowMergingMeshesWith(material); // `addShaderPatch` has withdrawn the permission
}

const materialsSafeToMerge = new WeakSet<Material>();

/**
 * Records that the material's shader patch reads nothing from the mesh except what `addScenePositionVaryings` provides.
 * Meshes with this material therefore look the same after they are merged.
 */
export function allowMergingMeshesWith(material: Material): void {
  materialsSafeToMerge.add(material);
}
export const canMergeMeshesWith = (material: Material): boolean => materialsSafeToMerge.has(material);

export const hasShaderPatch = ({ onBeforeCompile }: Material): boolean =>
  onBeforeCompile !== Material.prototype.onBeforeCompile;

/** Clones a material with its shader changes. Both share the uniforms of these changes. */
export function cloneWithShaderPatch<Kind extends Material>(material: Kind): Kind {
  const copy = material.clone();
  if (!Object.hasOwn(material, 'onBeforeCompile')) return copy;
  copy.onBeforeCompile = material.onBeforeCompile;
  copy.customProgramCacheKey = material.customProgramCacheKey;
  return copy;
}

const SCENE_VARYINGS = 'varying vec3 vScenePlace;\nvarying vec3 vSceneNormal;';

/**
 * Provides a fragment's position in the scene (`vScenePlace`, metres) and the direction that its surface faces
 * (`vSceneNormal`, not normalized). May be called repeatedly for one shader.
 */
export function addScenePositionVaryings(shader: WebGLProgramParametersWithUniforms): void {
  if (shader.vertexShader.includes(SCENE_VARYINGS)) return;
  const declared = `#include <common>\n${SCENE_VARYINGS}`;
  shader.fragmentShader = shader.fragmentShader.replace('#include <common>', declared);
  shader.vertexShader = shader.vertexShader.replace('#include <common>', declared).replace(
    '#include <project_vertex>',
    /* glsl */ `#include <project_vertex>
    mat4 sceneMatrix = modelMatrix;
    #ifdef USE_BATCHING
      sceneMatrix = sceneMatrix * batchingMatrix;
    #endif
    #ifdef USE_INSTANCING
      sceneMatrix = sceneMatrix * instanceMatrix;
    #endif
    vScenePlace = (sceneMatrix * vec4(transformed, 1.0)).xyz;
    vSceneNormal = mat3(sceneMatrix) * objectNormal;`,
  );
}
