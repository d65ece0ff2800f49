import {
  Material,
  MathUtils,
  type Mesh,
  type Object3D,
  ShaderChunk,
  type WebGLProgramParametersWithUniforms,
} from 'three';
import type { SceneModel } from '../contracts/scene-model';
import { type AnyMaterial, createMaterialProxy, type MaterialProxy, originalMaterial } from './material-proxy';
import { visitBuildingMeshes } from './shadow-casters';

/** Materials that three.js lights with its own shaders, which contain `SHADOW_STEP`. */
const LIT_MATERIALS = ['isMeshStandardMaterial', 'isMeshPhongMaterial', 'isMeshLambertMaterial', 'isMeshToonMaterial'];
const MIN_OPACITY = 0.95;
const SHADER_HOOKS = ['onBeforeCompile', 'onBeforeRender', 'customProgramCacheKey'] as const;

const PROGRAM_KEY = '|airport-architecture-receiver-v1';
const SHADOW_STEP = '#include <shadowmap_vertex>';
const NORMAL_BIAS = 'directionalLightShadows[ i ].shadowNormalBias';
const RECEIVER_BIAS = `( ${NORMAL_BIAS} + airportReceiverBias( directionalShadowMatrix[ i ], directionalLightShadows[ i ].shadowMapSize.x, directionalLightShadows[ i ].shadowRadius, shadowWorldNormal ) )`;
/**
 * The shadow map is coarse, so a sunny surface would shade itself in stripes. To prevent this, the shadow of a point is
 * looked up a little off the surface, along its normal. `airportReceiverBias` returns how far off:
 * - Roofs and two-sided walls need a distance, because the shadow map contains their sunny side.
 * - One-sided walls need none: the shadow map contains their back, so they cannot shade themselves.
 */
const DECLARATIONS = /* glsl */ `
uniform float airportArchitectureReceiverBias;

float airportReceiverBias( mat4 shadowMatrix, float mapSize, float radius, vec3 normal ) {
  vec3 across = vec3( shadowMatrix[ 0 ].x, shadowMatrix[ 1 ].x, shadowMatrix[ 2 ].x );
  vec3 fromSun = normalize( vec3( shadowMatrix[ 0 ].z, shadowMatrix[ 1 ].z, shadowMatrix[ 2 ].z ) );
  float texel = 1.0 / max( length( across ) * mapSize, 1e-6 );
  float reach = ( radius + 0.5 ) * texel * length( cross( normal, fromSun ) );
  float roof = smoothstep( 0.65, 0.9, normal.y ) * max( airportArchitectureReceiverBias, reach );
  #ifdef DOUBLE_SIDED
    if ( roof < reach ) return -reach * sign( dot( normal, fromSun ) );
  #endif
  return roof;
}
`;
const BIASED_STEP = ShaderChunk.shadowmap_vertex.replace(NORMAL_BIAS, RECEIVER_BIAS);
/** Whether three.js's shader code still contains `NORMAL_BIAS`. A later version may not. */
const IS_BIAS_SUPPORTED = BIASED_STEP !== ShaderChunk.shadowmap_vertex;

/**
 * Prevents striped shadows on large flat roofs where the shadow map is coarse. Roofs share their materials with walls,
 * and other code changes these materials. Therefore, each material gets a proxy that differs only in its shader.
 */
export function createArchitectureReceiverBias(model: Pick<SceneModel, 'groups'>) {
  const bias = { value: 0 };
  const proxies = new Map<Material, MaterialProxy>();
  const usedMaterials = new Set<Material>();
  /** Objects that are still to be searched for new materials. */
  const pendingObjects: Object3D[] = [];
  let patchedShaderCount = 0;
  let proxyCount = 0;
  let isDisposed = false;

  const shouldAddBias = (material: AnyMaterial): boolean => !isDisposed && canAddShadowBias(material);

  /** Makes a shader look up shadows a little off the surface, so that the surface does not shade itself. */
  function addBiasToShader(shader: WebGLProgramParametersWithUniforms): void {
    if (!IS_BIAS_SUPPORTED || !shader.vertexShader.includes(SHADOW_STEP)) return;
    shader.uniforms['airportArchitectureReceiverBias'] = bias;
    shader.vertexShader = DECLARATIONS + shader.vertexShader.replace(SHADOW_STEP, BIASED_STEP);
    patchedShaderCount += 1;
  }

  function findOrCreateProxy(material: Material): Material {
    const wrapped = originalMaterial(material) as AnyMaterial;
    const existingProxy = proxies.get(wrapped);
    if (existingProxy) return existingProxy;
    if (!canAddShadowBias(wrapped)) return material;

    const proxy = createMaterialProxy(wrapped);
    proxy.onBeforeCompile = (shader, renderer) => {
      wrapped.onBeforeCompile(shader, renderer);
      if (shouldAddBias(wrapped)) addBiasToShader(shader);
    };
    proxy.customProgramCacheKey = () => wrapped.customProgramCacheKey() + (shouldAddBias(wrapped) ? PROGRAM_KEY : '');
    const disposeProxy = () => proxy.dispose();
    wrapped.addEventListener('dispose', disposeProxy);
    proxy.addEventListener('dispose', () => {
      wrapped.removeEventListener('dispose', disposeProxy);
      if (proxies.get(wrapped) === proxy) proxies.delete(wrapped);
    });
    proxies.set(wrapped, proxy);
    proxyCount += 1;
    return proxy;
  }

  /** Begins another search for new materials. */
  function restartSearch({ buildings, gates }: SceneModel['groups']): void {
    usedMaterials.clear();
    pendingObjects.length = 0;
    if (buildings) pendingObjects.push(buildings);
    if (gates) pendingObjects.push(gates);
  }

  function searchNextObject(): void {
    const object = pendingObjects.pop()!;
    for (const child of object.children) pendingObjects.push(child);
    if ((object as Mesh).isMesh) replaceMaterialsWithProxies(object as Mesh);
  }

  function replaceMaterialsWithProxies(mesh: Mesh): void {
    replaceMaterials(mesh, findOrCreateProxy);
    if (Array.isArray(mesh.material)) for (const material of mesh.material) usedMaterials.add(material);
    else usedMaterials.add(mesh.material);
  }

  function disposeUnusedProxies(): void {
    for (const proxy of proxies.values()) if (!usedMaterials.has(proxy)) proxy.dispose();
  }

  function updateMaterialProxies(maxObjects: number): void {
    if (isDisposed) return;
    if (pendingObjects.length === 0 || maxObjects === Infinity) restartSearch(model.groups);
    for (let count = 0; count < maxObjects && pendingObjects.length > 0; count++) searchNextObject();
    const isSearchComplete = pendingObjects.length === 0;
    if (isSearchComplete) disposeUnusedProxies();
  }

  updateMaterialProxies(Infinity);
  return {
    /**
     * Replaces the materials of new meshes by their proxies, and disposes of proxies that are no longer used. Checks up
     * to `maxObjects` objects, and continues with the next ones in the next call.
     */
    refresh: updateMaterialProxies,
    /** Sets the size of one texel of the shadow map on the ground, metres. */
    setTexel(size: number): void {
      const coarse = MathUtils.clamp((size - 0.6) / 0.6, 0, 1);
      bias.value = MathUtils.clamp(size * 0.85 * coarse, 0.04, 2.5) - 0.04; // metres, chosen by eye
    },
    state: () => ({
      materials: proxyCount,
      activeMaterials: proxies.size,
      compiledVariants: patchedShaderCount,
      extraBias: bias.value,
    }),
    dispose(): void {
      if (isDisposed) return;
      isDisposed = true;
      visitBuildingMeshes(model, (mesh) => replaceMaterials(mesh, originalMaterial));
      for (const proxy of proxies.values()) proxy.dispose();
      bias.value = 0;
    },
  };
}

function replaceMaterials(mesh: Mesh, getReplacement: (material: Material) => Material): void {
  const { material } = mesh;
  if (!Array.isArray(material)) mesh.material = getReplacement(material);
  else if (material.some((entry) => getReplacement(entry) !== entry)) mesh.material = material.map(getReplacement);
}

/** Whether the material is opaque, is lit by shaders of three.js, and no other code has changed its shader. */
function canAddShadowBias(material: AnyMaterial): boolean {
  return (
    !material.transparent &&
    material.opacity > MIN_OPACITY &&
    LIT_MATERIALS.some((kind) => material[kind] === true) &&
    SHADER_HOOKS.every((hook) => material[hook] === Material.prototype[hook])
  );
}
