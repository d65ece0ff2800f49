import { type DataTexture, type Material, type Mesh, MeshStandardMaterial } from 'three';
import { canMergeMeshesWith } from '../../blocks/geometry/shader-patch';
import { type AnyMaterial, createMaterialProxy, originalMaterial } from '../material-proxy';
import { isShaderPatched } from '../plain-meshes';

/**
 * How many numbers a pool stores for each piece: colour and roughness (4), glow and metalness (4), opacity (1), unused
 * (3).
 */
export const LOOK_FLOATS = 12;

/** Material properties that are the same for all pieces of a pool. */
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
 * Whether transparent objects with this material need not be sorted by distance. They do not write depth, so none of
 * them can hide another: window panes, and objects that fade out and are drawn in one pass.
 */
export const canDrawInAnyOrder = (material: Material): boolean =>
  material.transparent && !material.depthWrite && (material.forceSinglePass || canMergeMeshesWith(material));

/**
 * Whether the material is a standard one, and its shader depends on nothing of the mesh except the position in the
 * scene. Meshes with such materials can share a pool even if their colours differ.
 */
export function isPlainMaterial(material: Material): material is MeshStandardMaterial {
  const original = originalMaterial(material) as MeshStandardMaterial;
  return (
    original.type === 'MeshStandardMaterial' &&
    (!isShaderPatched(original) || canMergeMeshesWith(original)) &&
    !original.clippingPlanes &&
    !original.stencilWrite &&
    UNSUPPORTED_MAPS.every((name) => !original[name])
  );
}

/**
 * Returns a key for the pool that can draw this material. Leaves out what a pool stores for each piece: colour,
 * roughness, glow, metalness and opacity.
 */
export function plainLookKey(material: MeshStandardMaterial): string {
  const { map, emissiveMap, transparent } = material;
  const original = originalMaterial(material);
  const isProxy = material !== original;
  const patchKey = canMergeMeshesWith(original) && material.customProgramCacheKey();
  const sharedValues = SHARED_PROPERTIES.map((name) => material[name]);
  return [isProxy, map?.id, emissiveMap?.id, patchKey, transparent, ...sharedValues].join();
}

/** Names of the vertex attributes that a plain material reads. */
export function plainAttributes(
  { vertexColors, map, emissiveMap }: MeshStandardMaterial,
  { geometry }: Mesh,
): string[] {
  const names = ['position', 'normal', ...(vertexColors ? ['color'] : []), ...(map || emissiveMap ? ['uv'] : [])];
  return names.filter((name) => geometry.hasAttribute(name));
}

/** Added to the roughness of pieces that receive no shadows. This is how the shader recognizes them. */
const NO_SHADOWS = 2;

/** Writes the current look of a piece into `looks`, from the index `start` on. Returns true if it has changed. */
export function writeLookIfChanged(
  material: MeshStandardMaterial,
  receiveShadow: boolean,
  looks: Float32Array,
  start: number,
): boolean {
  const { color, emissive, emissiveIntensity: glow } = material;
  newLook[0] = color.r;
  newLook[1] = color.g;
  newLook[2] = color.b;
  newLook[3] = receiveShadow ? material.roughness : material.roughness + NO_SHADOWS;
  newLook[4] = emissive.r * glow;
  newLook[5] = emissive.g * glow;
  newLook[6] = emissive.b * glow;
  newLook[7] = material.metalness;
  newLook[8] = material.opacity;
  for (let at = 0; at < LOOK_FLOATS; at++) {
    if (looks[start + at] === newLook[at]) continue;
    looks.set(newLook, start);
    return true;
  }
  return false;
}
const newLook = new Float32Array(LOOK_FLOATS);

/**
 * Creates a material that draws like `sample`, but reads the look of each piece from its row in the texture `looks`.
 */
export function createPoolMaterial(sample: MeshStandardMaterial, looks: { value: DataTexture }): MeshStandardMaterial {
  const { map, emissiveMap, transparent } = sample;
  const sharesTexture = map !== null && map === emissiveMap; // then one texture lookup is enough
  const material = createPlainCopy(sample, { map, emissiveMap: sharesTexture ? null : emissiveMap });
  // The shader may already have been changed: by the shadow bias for roofs, or by the code that built the mesh.
  const isPatched = sample !== originalMaterial(sample) || isShaderPatched(sample);
  material.customProgramCacheKey = () => `pooled-looks-${sharesTexture}-${isPatched && sample.customProgramCacheKey()}`;
  material.onBeforeCompile = (shader, renderer) => {
    if (isPatched) sample.onBeforeCompile(shader, renderer);
    shader.uniforms['poolLooks'] = looks;
    shader.vertexShader = passLookToFragments(shader.vertexShader, transparent);
    shader.fragmentShader = useLookInFragments(shader.fragmentShader, transparent);
    if (sharesTexture) shader.fragmentShader = reuseTextureForGlow(shader.fragmentShader);
  };
  return material;
}

const reuseTextureForGlow = (fragmentShader: string): string =>
  fragmentShader.replace('#include <emissivemap_fragment>', 'totalEmissiveRadiance *= sampledDiffuseColor.rgb;');

function createPlainCopy(
  sample: MeshStandardMaterial,
  maps: Pick<MeshStandardMaterial, 'map' | 'emissiveMap'>,
): MeshStandardMaterial {
  const material = new MeshStandardMaterial(maps);
  for (const name of SHARED_PROPERTIES) Object.assign(material, { [name]: sample[name] });
  if (sample.transparent) Object.assign(material, { transparent: true, forceSinglePass: true });
  return material;
}

const VARYINGS = 'flat varying vec4 vPoolSurface;\nflat varying vec4 vPoolGlow;\n';
const OPACITY_VARYING = 'flat varying float vPoolOpacity;\n';
const lookVaryings = (transparent: boolean) => VARYINGS + (transparent ? OPACITY_VARYING : '');

/** Makes a vertex shader read the look of its piece, and pass it on to the fragment shader. */
function passLookToFragments(vertexShader: string, transparent: boolean): string {
  const shader = `uniform highp sampler2D poolLooks;\n${lookVaryings(transparent)}${vertexShader}`;
  return shader.replace(
    '#include <batching_vertex>',
    /* glsl */ `#include <batching_vertex>
      int poolRow = int(getIndirectIndex(gl_DrawID));
      vPoolSurface = texelFetch(poolLooks, ivec2(0, poolRow), 0);
      vPoolGlow = texelFetch(poolLooks, ivec2(1, poolRow), 0);
      ${transparent ? 'vPoolOpacity = texelFetch(poolLooks, ivec2(2, poolRow), 0).r;' : ''}`,
  );
}

// Where the fragment shader finds the look of its piece, as `writeLookIfChanged` has stored it.
const COLOR = 'vPoolSurface.rgb';
const GLOW = 'vPoolGlow.rgb';
const METALNESS = 'vPoolGlow.a';
const RECEIVES_SHADOWS = `(vPoolSurface.a < ${NO_SHADOWS.toFixed(1)})`;
const ROUGHNESS = `(vPoolSurface.a - (${RECEIVES_SHADOWS} ? 0.0 : ${NO_SHADOWS.toFixed(1)}))`;

/** Replaces the material's uniforms by the look of the piece, wherever a fragment shader uses them. */
function useLookInFragments(fragmentShader: string, transparent: boolean): string {
  // These patterns do not match the declarations of the uniforms, where a type stands before the name.
  const glowUses = /(?<!vec3 )\bemissive\b/g;
  const roughnessUses = /(?<!float )\broughness\b/g;
  const shader = fragmentShader
    .replace(glowUses, GLOW)
    .replace('vec4( diffuse, opacity )', `vec4( ${COLOR}, ${transparent ? 'vPoolOpacity' : 'opacity'} )`)
    .replace('#include <lights_pars_begin>', `$&\n#define receiveShadow ${RECEIVES_SHADOWS}`)
    .replace(roughnessUses, ROUGHNESS)
    .replace('#include <roughnessmap_fragment>', `float roughnessFactor = ${ROUGHNESS};`)
    .replace('#include <metalnessmap_fragment>', `float metalnessFactor = ${METALNESS};`);
  return lookVaryings(transparent) + shader;
}

/**
 * Creates a material that draws exactly like `sample`. If a pool used `sample` itself, three.js would change its shader
 * program in every frame that also draws individual meshes with it.
 */
export function createMaterialWithSameShader(sample: Material): Material {
  const twin = createMaterialProxy(originalMaterial(sample) as AnyMaterial);
  twin.onBeforeCompile = (shader, renderer) => sample.onBeforeCompile(shader, renderer);
  twin.customProgramCacheKey = () => sample.customProgramCacheKey();
  return twin;
}
