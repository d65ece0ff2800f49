import { type DataTexture, type Material, type Mesh, MeshStandardMaterial } from 'three';
import { canMergeMeshesWith } from '../../blocks/geometry/shader-patch';
import { type AnyMaterial, createMaterialProxy, originalMaterial } from '../material-proxy';
import { isOriginalShaderPatched } from '../plain-meshes';

/**
 * How many numbers a batch stores for the material of each item: colour and roughness (4), glow and metalness (4),
 * opacity (1), unused (3).
 */
export const VALUES_PER_MATERIAL = 12;

/** Material properties that must be equal for meshes to be drawn together in one batch. */
const SHARED_PROPERTIES = [
  'side',
  'shadowSide',
  'flatShading',
  'fog',
  'toneMapped',
  'dithering',
  'alphaTest',
  'depthTest',
  'depthWrite',
  'depthFunc',
  'colorWrite',
  'polygonOffset',
  'polygonOffsetFactor',
  'polygonOffsetUnits',
  'vertexColors',
] as const;
const UNSUPPORTED_MAPS = [
  'alphaMap',
  'aoMap',
  'bumpMap',
  'displacementMap',
  'envMap',
  'lightMap',
  'metalnessMap',
  'normalMap',
  'roughnessMap',
] as const;

/**
 * Whether transparent objects with this material must be drawn in the order of their distances. Window panes
 * (`canMergeMeshesWith`) and fading objects (`forceSinglePass`) can be drawn in any order if they write no depth: then
 * none of them hides another.
 */
export const needsSorting = (material: Material): boolean =>
  material.depthWrite || !(material.forceSinglePass || canMergeMeshesWith(material));

/**
 * Whether a batch can draw meshes with this material together with others, even if their colours differ. The material
 * must be a standard one, and its shader must not use any data of the mesh except its position in the scene.
 */
export function isMixableMaterial(material: Material): material is MeshStandardMaterial {
  const original = originalMaterial(material) as MeshStandardMaterial;
  return (
    original.type === 'MeshStandardMaterial' &&
    (!isOriginalShaderPatched(original) || canMergeMeshesWith(original)) &&
    !original.clippingPlanes &&
    !original.stencilWrite &&
    UNSUPPORTED_MAPS.every((name) => !original[name])
  );
}

/**
 * Returns a key that is equal for materials that one batch can draw. It does not contain what a batch stores for each
 * item: colour, roughness, glow, metalness and opacity.
 */
export function mixableMaterialKey(material: MeshStandardMaterial): string {
  const { map, emissiveMap, transparent } = material;
  const original = originalMaterial(material);
  const isProxy = material !== original;
  const patchKey = canMergeMeshesWith(original) && material.customProgramCacheKey();
  const sharedValues = SHARED_PROPERTIES.map((name) => material[name]);
  return [isProxy, map?.id, emissiveMap?.id, patchKey, transparent, ...sharedValues].join();
}

/** Returns the names of the vertex attributes that the material reads and the mesh has. Only for mixable materials. */
export function listUsedAttributes(
  { vertexColors, map, emissiveMap }: MeshStandardMaterial,
  { geometry }: Mesh,
): string[] {
  const names = ['position', 'normal', ...(vertexColors ? ['color'] : []), ...(map || emissiveMap ? ['uv'] : [])];
  return names.filter((name) => geometry.hasAttribute(name));
}

/** Added to the roughness of items that receive no shadows. This is how the shader recognizes them. */
const NO_SHADOWS_MARK = 2;

/** Writes an item's material to `values`, from the index `start` on. Returns true if it has changed. */
export function writeMaterialIfChanged(
  material: MeshStandardMaterial,
  receiveShadow: boolean,
  values: Float32Array,
  start: number,
): boolean {
  const { color, emissive, emissiveIntensity: glow } = material;
  newValues[0] = color.r;
  newValues[1] = color.g;
  newValues[2] = color.b;
  newValues[3] = material.roughness + (receiveShadow ? 0 : NO_SHADOWS_MARK);
  newValues[4] = emissive.r * glow;
  newValues[5] = emissive.g * glow;
  newValues[6] = emissive.b * glow;
  newValues[7] = material.metalness;
  newValues[8] = material.opacity;
  for (let at = 0; at < VALUES_PER_MATERIAL; at++) {
    if (values[start + at] === newValues[at]) continue;
    values.set(newValues, start);
    return true;
  }
  return false;
}
const newValues = new Float32Array(VALUES_PER_MATERIAL);

/**
 * Creates the material of a batch. It draws like `sample`, but reads the colour and the other values of each item from
 * the item's row in the texture `itemMaterials`.
 */
export function createBatchMaterial(
  sample: MeshStandardMaterial,
  itemMaterials: { value: DataTexture },
): MeshStandardMaterial {
  const { map, emissiveMap, transparent } = sample;
  const sharesTexture = map !== null && map === emissiveMap; // then one texture lookup is enough
  const material = createStandardMaterial(sample, { map, emissiveMap: sharesTexture ? null : emissiveMap });
  // The shader may already have been changed: by the shadow bias for roofs, or by the code that built the mesh.
  const isPatched = sample !== originalMaterial(sample) || isOriginalShaderPatched(sample);
  material.customProgramCacheKey = () => `batched-${sharesTexture}-${isPatched && sample.customProgramCacheKey()}`;
  material.onBeforeCompile = (shader, renderer) => {
    if (isPatched) sample.onBeforeCompile(shader, renderer);
    shader.uniforms['itemMaterials'] = itemMaterials;
    shader.vertexShader = passItemMaterialToFragments(shader.vertexShader, transparent);
    shader.fragmentShader = useItemMaterialInFragments(shader.fragmentShader, transparent);
    if (sharesTexture) shader.fragmentShader = reuseTextureForGlow(shader.fragmentShader);
  };
  return material;
}

const reuseTextureForGlow = (fragmentShader: string): string =>
  fragmentShader.replace('#include <emissivemap_fragment>', 'totalEmissiveRadiance *= sampledDiffuseColor.rgb;');

/** Creates a material with these textures, and with the `SHARED_PROPERTIES` of `sample`. */
function createStandardMaterial(
  sample: MeshStandardMaterial,
  maps: Pick<MeshStandardMaterial, 'map' | 'emissiveMap'>,
): MeshStandardMaterial {
  const material = new MeshStandardMaterial(maps);
  for (const name of SHARED_PROPERTIES) Object.assign(material, { [name]: sample[name] });
  if (sample.transparent) Object.assign(material, { transparent: true, forceSinglePass: true });
  return material;
}

const VARYINGS = 'flat varying vec4 vItemSurface;\nflat varying vec4 vItemGlow;\n';
const OPACITY_VARYING = 'flat varying float vItemOpacity;\n';
const declareVaryings = (transparent: boolean) => VARYINGS + (transparent ? OPACITY_VARYING : '');

/** Makes a vertex shader read the material of the item that it draws, and pass it on to the fragment shader. */
function passItemMaterialToFragments(vertexShader: string, transparent: boolean): string {
  const shader = `uniform highp sampler2D itemMaterials;\n${declareVaryings(transparent)}${vertexShader}`;
  return shader.replace(
    '#include <batching_vertex>',
    /* glsl */ `#include <batching_vertex>
      int itemRow = int(getIndirectIndex(gl_DrawID));
      vItemSurface = texelFetch(itemMaterials, ivec2(0, itemRow), 0);
      vItemGlow = texelFetch(itemMaterials, ivec2(1, itemRow), 0);
      ${transparent ? 'vItemOpacity = texelFetch(itemMaterials, ivec2(2, itemRow), 0).r;' : ''}`,
  );
}

// Shader code for the values of an item's material, in the order in which `writeMaterialIfChanged` stores them.
const COLOR = 'vItemSurface.rgb';
const RECEIVES_SHADOWS = `(vItemSurface.a < ${NO_SHADOWS_MARK.toFixed(1)})`;
const ROUGHNESS = `(vItemSurface.a - (${RECEIVES_SHADOWS} ? 0.0 : ${NO_SHADOWS_MARK.toFixed(1)}))`;
const GLOW = 'vItemGlow.rgb';
const METALNESS = 'vItemGlow.a';

/** Makes a fragment shader use the values of the item's material instead of the uniforms of the batch's material. */
function useItemMaterialInFragments(fragmentShader: string, transparent: boolean): string {
  // These patterns do not match the declarations of the uniforms, where a type stands before the name.
  const glowUses = /(?<!vec3 )\bemissive\b/g;
  const roughnessUses = /(?<!float )\broughness\b/g;
  const shader = fragmentShader
    .replace(glowUses, GLOW)
    .replace('vec4( diffuse, opacity )', `vec4( ${COLOR}, ${transparent ? 'vItemOpacity' : 'opacity'} )`)
    .replace('#include <lights_pars_begin>', `$&\n#define receiveShadow ${RECEIVES_SHADOWS}`)
    .replace(roughnessUses, ROUGHNESS)
    .replace('#include <roughnessmap_fragment>', `float roughnessFactor = ${ROUGHNESS};`)
    .replace('#include <metalnessmap_fragment>', `float metalnessFactor = ${METALNESS};`);
  return declareVaryings(transparent) + shader;
}

/**
 * Creates a material that draws exactly like `material`, for a batch. Batches and individual meshes need different
 * shader programs. If they shared one material, three.js would switch its program back and forth in every frame.
 */
export function copyMaterialForBatch(material: Material): Material {
  const copy = createMaterialProxy(originalMaterial(material) as AnyMaterial);
  copy.onBeforeCompile = (shader, renderer) => material.onBeforeCompile(shader, renderer);
  copy.customProgramCacheKey = () => material.customProgramCacheKey();
  return copy;
}
