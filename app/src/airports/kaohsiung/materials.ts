import { DoubleSide, MeshStandardMaterial, type MeshStandardMaterialParameters } from 'three';

const ROUGHNESS = 0.84;
const COLORS = {
  grass: 0x84916b,
  asphalt: 0x3e474e,
  taxi: 0x747d7e,
  concrete: 0xbec4c5,
  building: 0xd9dfe0,
  roof: 0xc5ced1,
  paint: 0xf0efdf,
  works: 0xac926b,
  deckEdge: 0xc5ced1,
  parkingAsphalt: 0x677074,
};

/** The basic materials, one for each of `COLORS`. `sharedMaterial` adds others when they are first needed. */
export type KaohsiungMaterials = Record<keyof typeof COLORS, MeshStandardMaterial>;

export const createPlainMaterial = (color: number, roughness = ROUGHNESS) =>
  new MeshStandardMaterial({ color, roughness });

export function createKaohsiungMaterials(): KaohsiungMaterials {
  const entries = Object.entries(COLORS).map(([key, color]) => [key, createPlainMaterial(color)]);
  const materials = Object.fromEntries(entries) as KaohsiungMaterials;
  materials.deckEdge.side = DoubleSide;
  return materials;
}

/** Returns the material with this key. The first call creates it with `look`. */
export function sharedMaterial(
  materials: KaohsiungMaterials,
  key: string,
  look: MeshStandardMaterialParameters,
): MeshStandardMaterial {
  const materialsByKey: Partial<Record<string, MeshStandardMaterial>> = materials;
  return (materialsByKey[key] ??= new MeshStandardMaterial(look));
}
