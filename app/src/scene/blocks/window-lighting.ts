// Not built yet: facades with windows. Without the shader, buildings keep their plain walls.
import type { Material } from 'three';
import type { CityLightingState } from './city-lighting';

export type FacadeHandle = {
  readonly enabled: boolean;
  setEnabled(on: boolean): void;
  lighting(state: CityLightingState): void;
};

export const applyContextFacadeShader = undefined as
  | ((material: Material, options?: { enabled?: boolean }) => FacadeHandle)
  | undefined;
