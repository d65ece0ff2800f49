import { DoubleSide, MeshStandardMaterial, type Object3D } from 'three';
import type { CityLightingState } from '../../../../scene/blocks/lights/city-lighting';
import { applyWindowLighting, type CityLighting } from '../../../../scene/blocks/lights/window-lighting';
import { type Surface, type SurfaceLook, taipeiLandmarkPalette } from './palette';
import { createShapeBuilder, type LandmarkShapeBuilder } from './shape-builder';

/** Sets the light in the windows, by darkness from 0 to 1 or by the known parts of the city's lighting. */
export type LandmarkLighting = (state?: number | Partial<CityLightingState>) => void;

export type TaipeiLandmarkKit = {
  /** Returns a builder for shapes in the coordinates of `parent`, which the caller positions. */
  createBuilder(parent: Object3D): LandmarkShapeBuilder;
  lighting: LandmarkLighting;
};

const WINDOWS = { range: [7000, 12_000], strength: 1.7 } as const;
/** Shares of homes, offices, shops and hotels that are lit in the evening, if the city's lighting doesn't say. */
const DEFAULT_WINDOWS = [0.14, 0.065, 0.12, 0.09];
const SEE_THROUGH = { transparent: true, opacity: 0.89, depthWrite: false, side: DoubleSide };

/** Creates one set of materials for all landmarks, so that one call lights them all. */
export function createTaipeiLandmarkKit(): TaipeiLandmarkKit {
  const updaters: CityLighting[] = [];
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
    if (windowUse) updaters.push(applyWindowLighting(materials[name], { ...WINDOWS, windowUse }));
  }

  const lighting: LandmarkLighting = (state = 0) => {
    const known = typeof state === 'number' ? { darkness: state } : state;
    const darkness = known.darkness ?? 1 - (known.daylight ?? 1);
    const windows = known.windows ?? (DEFAULT_WINDOWS.map((lit) => lit * darkness) as CityLightingState['windows']);
    const levels = { darkness, windows };
    for (const update of updaters) update(levels);
  };

  return { createBuilder: (parent) => createShapeBuilder(parent, materials), lighting };
}
