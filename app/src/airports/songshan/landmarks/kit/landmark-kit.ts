import { DoubleSide, MeshStandardMaterial, type Object3D } from 'three';
import type { CityLightingState } from '../../../../scene/blocks/lights/city-lighting';
import { applyWindowLighting, type CityLighting } from '../../../../scene/blocks/lights/window-lighting';
import { type Surface, type SurfaceLook, taipeiLandmarkPalette } from './palette';
import { createShapeBuilder, type LandmarkShapeBuilder } from './shape-builder';

/**
 * Lights the windows. Takes the darkness from 0 to 1, or the state of the city's lighting, of which any part may be
 * missing.
 */
export type LandmarkLighting = (state?: number | Partial<CityLightingState>) => void;

export type TaipeiLandmarkKit = {
  /** Returns a builder for shapes in the coordinates of `parent`, which the caller positions. */
  start(parent: Object3D): LandmarkShapeBuilder;
  lighting: LandmarkLighting;
};

const WINDOWS = { range: [7000, 12_000], strength: 1.7 } as const;
/** Shares of homes, offices, shops and hotels that are lit in the evening, if the city's lighting doesn't say. */
const DEFAULT_WINDOWS = [0.14, 0.065, 0.12, 0.09];
const SEE_THROUGH = { transparent: true, opacity: 0.89, depthWrite: false, side: DoubleSide };

/** Creates one set of materials for all landmarks, so that one call lights them all. */
export function createTaipeiLandmarkKit(): TaipeiLandmarkKit {
  const windowLights: CityLighting[] = [];
  const materials = {} as Record<Surface, MeshStandardMaterial>;
  for (const [name, look] of Object.entries(taipeiLandmarkPalette) as [Surface, SurfaceLook][]) {
    const { color, finish, windowUse, seeThrough } = look;
    materials[name] = new MeshStandardMaterial({
      name,
      color,
      roughness: finish === 'glass' ? 0.38 : 0.79,
      metalness: finish === 'metal' ? 0.25 : 0,
      ...(seeThrough && SEE_THROUGH),
    });
    if (windowUse) windowLights.push(applyWindowLighting(materials[name], { ...WINDOWS, windowUse }));
  }

  const setLighting: LandmarkLighting = (darknessOrState = 0) => {
    const state = typeof darknessOrState === 'number' ? { darkness: darknessOrState } : darknessOrState;
    const completeState = completeLightingState(state);
    for (const setWindowLight of windowLights) setWindowLight(completeState);
  };

  const createBuilder = (parent: Object3D) => createShapeBuilder(parent, materials);
  return { start: createBuilder, lighting: setLighting };
}

/** Derives missing darkness from the daylight, and missing window lights from the darkness. */
function completeLightingState(state: Partial<CityLightingState>): Pick<CityLightingState, 'darkness' | 'windows'> {
  const daylight = state.daylight ?? 1;
  const darkness = state.darkness ?? 1 - daylight;
  const defaultWindows = DEFAULT_WINDOWS.map((litShare) => litShare * darkness) as CityLightingState['windows'];
  return { darkness, windows: state.windows ?? defaultWindows };
}
