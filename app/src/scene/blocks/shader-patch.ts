import type { Material, WebGLProgramParametersWithUniforms } from 'three';

/**
 * Changes a material's shader after the changes that it already has. `key` names the change: materials whose keys and
 * parameters agree share one program.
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
  material.needsUpdate = true;
}
