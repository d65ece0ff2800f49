import {
  BasicShadowMap,
  type DirectionalLight,
  type Light,
  type Material,
  type Mesh,
  type Object3D,
  PCFShadowMap,
  type WebGLRenderer,
} from 'three';
import { type RenderProfile, type ShadowProfile, shadowProfileFor } from '../contracts/render-profile';

const FILTERS = { soft: PCFShadowMap, hard: BasicShadowMap } satisfies Record<ShadowProfile['style'], number>;

type ShadowRenderer = Pick<WebGLRenderer, 'shadowMap'>;

/**
 * The profile of each renderer. It cannot be stored in `shadowMap`, which is replaced when a lost graphics context is
 * restored.
 */
const appliedProfiles = new WeakMap<ShadowRenderer, ShadowProfile>();

/** Returns the shadow profile that was last applied to the renderer. */
export const currentShadowProfile = (renderer: ShadowRenderer): ShadowProfile | undefined =>
  appliedProfiles.get(renderer);

/**
 * Applies the profile's shadow settings to the renderer and all lights. Returns whether the scene must be drawn again.
 */
export function applyShadowProfile(
  renderer: ShadowRenderer,
  scene: Object3D,
  profile: Pick<RenderProfile, 'shadows'> & { shadowProfile?: ShadowProfile },
): boolean {
  const { shadowMap } = renderer;
  const newProfile = profile.shadowProfile ?? shadowProfileFor(profile.shadows ? 'quality' : 'auto', 2);
  const filter = FILTERS[newProfile.style];
  const typeChanged = shadowMap.enabled !== profile.shadows || shadowMap.type !== filter;
  const sizeChanged = appliedProfiles.get(renderer)?.mapSize !== newProfile.mapSize;
  shadowMap.enabled = profile.shadows;
  shadowMap.type = filter;
  appliedProfiles.set(renderer, newProfile);
  if (!typeChanged && !sizeChanged) return false;

  scene.traverse((object) => {
    if (typeChanged) for (const material of materialsOf(object)) material.needsUpdate = true;
    // Lights that cast no shadows at the moment are included: when the sun rises, its shadow map must have the right
    // size.
    const light = object as DirectionalLight;
    if (!(object as Light).isLight || !light.shadow) return;
    if (!profile.shadows || sizeChanged) {
      light.shadow.dispose();
      light.shadow.map = null;
      light.shadow.mapPass = null;
    }
    if (light.isDirectionalLight) light.shadow.mapSize.setScalar(newProfile.mapSize);
    light.shadow.needsUpdate = true;
  });
  return true;
}

function materialsOf(object: Object3D): readonly Material[] {
  const { material } = object as Partial<Mesh>;
  return material ? [material].flat() : [];
}
