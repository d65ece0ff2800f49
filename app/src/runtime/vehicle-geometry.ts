// Not built yet: stored geometry in place of what the vehicle builders made.
import type { BufferGeometry, Object3D } from 'three';
import type { AppConfig } from './app-config';
import type { MapPackagesPlugin } from './map-packages';

export async function installVehicleAssets(
  _maps: MapPackagesPlugin,
  _config: AppConfig,
  _fetcher: typeof fetch = fetch,
): Promise<void> {}

export function useBundledGeometry<Model extends Object3D | BufferGeometry[]>(model: Model, _key: string): Model {
  return model;
}
