// Not built yet: plain shapes in place of far city blocks. Every block stays as it is.
import {
  BufferGeometry,
  type Material,
  MeshStandardMaterial,
  type Object3D,
  type PerspectiveCamera,
  type Sphere,
} from 'three';
import type { RenderProfile } from '../render-profile';
import type { GroundHeight } from '../scene-model';
import type { ContextBuilding } from './building-classes';
import type { CityLightingState } from './city-lighting';

/** How an object is drawn as a plain shape from afar. */
export type DistantBlockDefinition = {
  /** In the object's own frame. */
  bounds(): Sphere;
  /** Makes the far shape, when it is first needed. */
  build(): BufferGeometry;
  /** Shows the far shape, or with null the object's detail again. */
  show(geometry: BufferGeometry | null): void;
  enabled?(): boolean;
  batchMaterial?: Material;
};

export function registerDistantBlock(_object: Object3D, _definition: DistantBlockDefinition): void {}

export type FarBuilding = {
  building: ContextBuilding;
  base: number;
  top: number;
  opacity?: number;
  windowUse?: number | undefined;
};

export function buildFarBuildingGeometry(
  _entries: readonly FarBuilding[],
  _paletteOf: (building: ContextBuilding) => { wall: number; roof: number; window: string },
): BufferGeometry {
  return new BufferGeometry();
}

export function createFarBuildingMaterial(color = 0xffffff): {
  material: MeshStandardMaterial;
  lighting(state: CityLightingState): void;
} {
  return { material: new MeshStandardMaterial({ color }), lighting() {} };
}

export type DistantBlockLod = { refresh(): void; update(nowMs: number): void; readonly stats: object };

export function createDistantBlockLod(_options: {
  root: Object3D;
  camera: PerspectiveCamera;
  profile(): RenderProfile;
  isFocused(id: string | undefined): boolean;
  followingAircraft(): boolean;
  viewportHeight(): number;
  terrainHeight: GroundHeight;
}): DistantBlockLod {
  return { refresh() {}, update() {}, stats: {} };
}
