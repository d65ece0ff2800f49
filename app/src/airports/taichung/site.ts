import {
  type ColorRepresentation,
  DataTexture,
  LinearFilter,
  LinearMipmapLinearFilter,
  MeshStandardMaterial,
  type Object3D,
  SRGBColorSpace,
} from 'three';
import type { GroundLook } from '../../scene/blocks/geometry/ground-look';
import type { SceneModel } from '../../scene/contracts/scene-model';
import type { PlacedTerminalStudy } from './terminals/terminal-pair';

/** The model of the airport while it is being built, with the data and tools that its builders share. */
export type TaichungSite = Pick<
  SceneModel,
  'root' | 'groups' | 'features' | 'selectables' | 'contextReviewLights' | 'lights' | 'night' | 'setCityLightingState'
> & {
  materials: TaichungMaterials;
  groundLook: GroundLook;
  /** Missing if the data does not describe the terminals. */
  terminalAppearance?: PlacedTerminalStudy;
};
export type TaichungMaterials = ReturnType<typeof createTaichungMaterials>;

export const GRASS = 0x65714e;
/** How far the drawn ground lies below the height of the terrain, to leave room for flat layers. */
export const GROUND_BELOW_M = 0.08;

export const createPlainMaterial = (color: ColorRepresentation, roughness = 0.9): MeshStandardMaterial =>
  new MeshStandardMaterial({ color, roughness });

export function createTaichungMaterials({ addGroundDetail }: GroundLook) {
  return {
    grass: addGroundDetail(createPlainMaterial(GRASS), 'plateau'),
    asphalt: addGroundDetail(createPlainMaterial(0x62676a), 'paving'),
    taxi: createPlainMaterial(0x8d9292),
    concrete: addGroundDetail(createPlainMaterial(0xaab0b2), 'concrete'),
    roof: createPlainMaterial(0x94b1bf),
    wall: createPlainMaterial(0xc1c9cd),
    glazing: createPlainMaterial(0x354c59, 0.35),
    marker: createPlainMaterial(0xdcc36c),
  };
}

/** Marks all parts of an object, so that a tap on any of them selects the feature. */
export function tagFeature(object: Object3D, id: string): void {
  object.traverse((part) => {
    part.userData.featureId = id;
  });
}

export function addSelectable(
  site: Pick<TaichungSite, 'features' | 'selectables'>,
  id: string,
  object: Object3D,
): void {
  site.features.set(id, object);
  site.selectables.push(object);
}

/** Creates a smooth texture from rows of RGBA pixels in sRGB. */
export function createPixelTexture({
  data,
  width,
  height,
}: {
  data: Uint8Array;
  width: number;
  height: number;
}): DataTexture {
  const texture = new DataTexture(data, width, height);
  texture.colorSpace = SRGBColorSpace;
  texture.magFilter = LinearFilter;
  texture.minFilter = LinearMipmapLinearFilter;
  texture.generateMipmaps = texture.needsUpdate = true;
  return texture;
}
