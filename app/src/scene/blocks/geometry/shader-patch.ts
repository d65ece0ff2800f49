import { Material, type WebGLProgramParametersWithUniforms } from 'three';

/**
 * Adds a change to a material's shader, after the changes that it already has. `key` identifies the change: materials with the
 * same keys and parameters share a shader program.
 */
export function addShaderPatch(
  material: Material,
  key: string,
  patch: (shader: WebGLProgramParametersWithUniforms) => void,
): void {
  const patched = Object.hasOwn(material, 'onBeforeCompile');
  const earlierPatch = material.onBeforeCompile;
  const earlierKey = patched ? `${material.customProgramCacheKey()}|` : '';
  material.onBeforeCompile = (shader, renderer) => {
    if (patched) earlierPatch.call(material, shader, renderer);
    patch(shader);
  };
  material.customProgramCacheKey = () => earlierKey + key;
  placeReaders.delete(material);
  material.needsUpdate = true;
}

/** Adds a change that uses only the scene position of a fragment. Meshes with such materials may be drawn in one batch. */
export function addPositionPatch(
  material: Material,
  key: string,
  patch: (shader: WebGLProgramParametersWithUniforms) => void,
): void {
  const readsNoMore = !hasShaderPatch(material) || isScenePlaceReader(material);
  addShaderPatch(material, key, (shader) => {
    passScenePosition(shader);
    patch(shader);
  });
  if (readsNoMore) readsOnlyScenePlace(material);
}

const placeReaders = new WeakSet<Material>();

/** Marks a changed shader that uses nothing of its mesh but the values of `passScenePosition`, so that meshes may be batched. */
export const readsOnlyScenePlace = (material: Material): void => void placeReaders.add(material);
export const isScenePlaceReader = (material: Material): boolean => placeReaders.has(material);

export const hasShaderPatch = ({ onBeforeCompile }: Material): boolean =>
  onBeforeCompile !== Material.prototype.onBeforeCompile;

/** Clones a material with the changes of its shader, which then share their uniforms. */
export function copyPatched<Kind extends Material>(material: Kind): Kind {
  const copy = material.clone();
  if (!Object.hasOwn(material, 'onBeforeCompile')) return copy;
  copy.onBeforeCompile = material.onBeforeCompile;
  copy.customProgramCacheKey = material.customProgramCacheKey;
  return copy;
}

const SCENE_PLACE = 'varying vec3 vScenePlace;\nvarying vec3 vSceneNormal;';

/**
 * Passes the scene position (`vScenePlace`, metres) and the surface normal (`vSceneNormal`, of any length) to the fragment
 * shader. May be called by several changes of one shader.
 */
export function passScenePosition(shader: WebGLProgramParametersWithUniforms): void {
  if (shader.vertexShader.includes(SCENE_PLACE)) return;
  const declared = `#include <common>\n${SCENE_PLACE}`;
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
