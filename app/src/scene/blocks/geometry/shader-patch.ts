import { Material, type WebGLProgramParametersWithUniforms } from 'three';

/**
 * Changes a material's shader after the changes that it already has. `key` names the change: materials whose keys and
 * parameters agree share one program.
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
  positionOnlyMaterials.delete(material);
  material.needsUpdate = true;
}

/** A change that reads nothing of its mesh but its place in the scene: many meshes may then be drawn together. */
export function addScenePositionPatch(
  material: Material,
  key: string,
  patch: (shader: WebGLProgramParametersWithUniforms) => void,
): void {
  const readsOnlyPosition = !hasShaderPatch(material) || readsOnlyScenePosition(material);
  addShaderPatch(material, key, (shader) => {
    addScenePositionVaryings(shader);
    patch(shader);
  });
  if (readsOnlyPosition) markScenePositionOnly(material);
}

const positionOnlyMaterials = new WeakSet<Material>();

/** Says that a changed shader reads nothing of its mesh but what `addScenePositionVaryings` gives: then many meshes may share it. */
export const markScenePositionOnly = (material: Material): void => void positionOnlyMaterials.add(material);
export const readsOnlyScenePosition = (material: Material): boolean => positionOnlyMaterials.has(material);

export const hasShaderPatch = ({ onBeforeCompile }: Material): boolean =>
  onBeforeCompile !== Material.prototype.onBeforeCompile;

/** A copy whose shader is changed in the same way and by the same values. */
export function cloneWithShaderPatch<Kind extends Material>(material: Kind): Kind {
  const copy = material.clone();
  if (!Object.hasOwn(material, 'onBeforeCompile')) return copy;
  copy.onBeforeCompile = material.onBeforeCompile;
  copy.customProgramCacheKey = material.customProgramCacheKey;
  return copy;
}

const SCENE_VARYINGS = 'varying vec3 vScenePlace;\nvarying vec3 vSceneNormal;';

/**
 * Tells fragments where in the scene they lie (`vScenePlace`, metres) and which way their surface faces
 * (`vSceneNormal`, of any length). Every change to a shader that needs it may ask.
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
