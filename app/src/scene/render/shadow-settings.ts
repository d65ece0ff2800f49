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

/** By renderer: one whose context was lost and came back has a new `shadowMap`. */
const applied = new WeakMap<ShadowRenderer, ShadowProfile>();

/** The shadow profile that the renderer was last given. */
export const currentShadowProfile = (renderer: ShadowRenderer): ShadowProfile | undefined => applied.get(renderer);

/** Answers whether anything changed that costs a redraw. */
export function applyShadowProfile(
  renderer: ShadowRenderer,
  scene: Object3D,
  profile: Pick<RenderProfile, 'shadows'> & { shadowProfile?: ShadowProfile },
): boolean {
  const { shadowMap } = renderer;
  const wanted = profile.shadowProfile ?? shadowProfileFor(profile.shadows ? 'quality' : 'auto', 2);
  const filter = FILTERS[wanted.style];
  const typeChanged = shadowMap.enabled !== profile.shadows || shadowMap.type !== filter;
  const sizeChanged = applied.get(renderer)?.mapSize !== wanted.mapSize;
  shadowMap.enabled = profile.shadows;
  shadowMap.type = filter;
  applied.set(renderer, wanted);
  if (!typeChanged && !sizeChanged) return false;

  scene.traverse((object) => {
    if (typeChanged) for (const material of materialsOf(object)) material.needsUpdate = true;
    // A sun below the horizon casts nothing now, and must come back with the right map.
    const light = object as DirectionalLight;
    if (!(object as Light).isLight || !light.shadow) return;
    if (!profile.shadows || sizeChanged) {
      light.shadow.dispose();
      light.shadow.map = null;
      light.shadow.mapPass = null;
    }
    if (light.isDirectionalLight) light.shadow.mapSize.setScalar(wanted.mapSize);
    light.shadow.needsUpdate = true;
  });
  return true;
}

function materialsOf(object: Object3D): readonly Material[] {
  const { material } = object as Partial<Mesh>;
  return material ? [material].flat() : [];
}
