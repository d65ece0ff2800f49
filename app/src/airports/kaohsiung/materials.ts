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

/** What every part of the model may use; `sharedMaterial` adds further ones where they are needed. */
export type KaohsiungMaterials = Record<keyof typeof COLORS, MeshStandardMaterial>;

export const plainMaterial = (color: number, roughness = ROUGHNESS) => new MeshStandardMaterial({ color, roughness });

export function createKaohsiungMaterials(): KaohsiungMaterials {
  const entries = Object.entries(COLORS).map(([key, color]) => [key, plainMaterial(color)]);
  const materials = Object.fromEntries(entries) as KaohsiungMaterials;
  materials.deckEdge.side = DoubleSide;
  return materials;
}

/** The material under a key, made by whichever builder asks for it first. */
export function sharedMaterial(
  materials: KaohsiungMaterials,
  key: string,
  look: MeshStandardMaterialParameters,
): MeshStandardMaterial {
  const made: Partial<Record<string, MeshStandardMaterial>> = materials;
  return (made[key] ??= new MeshStandardMaterial(look));
}
