/*
 * Holds the colours of the airport's surfaces and turns them into one set of three.js materials.
 * The table's keys give the set its type, so a new row in the table reaches every holder of the
 * set. Switching between day and night changes these same material objects in place, so meshes
 * that already use them need no new material.
 */
import { MeshStandardMaterial, type MeshStandardMaterialParameters } from 'three';

const RIVER = { day: 0x497d86, night: 0x203f4d };

const PALETTE = {
  garageStone: { color: 0x8c8b82 },
  grass: { color: 0x84916b },
  concrete: { color: 0xbec4c5 },
  asphalt: { color: 0x3e474e },
  taxi: { color: 0x747d7e },
  roof: { color: 0xcdd3d5 },
  white: { color: 0xe4e7e4 },
  paint: { color: 0xe4e7e4 },
  glass: { color: 0x426475, metalness: 0.25, roughness: 0.32, emissive: 0xffdba6 },
  dark: { color: 0x354954 },
  yellow: { color: 0xe4bd62 },
  gold: { color: 0xe5b32e, emissive: 0xffcc38 },
  brick: { color: 0x7f4c3e, emissive: 0x6e3f23 },
  deck: { color: 0x645347 },
  river: { color: RIVER.day, metalness: 0.25, roughness: 0.28 },
} satisfies Record<string, MeshStandardMaterialParameters>;

export type SongshanMaterials = Record<keyof typeof PALETTE, MeshStandardMaterial>;

/**
 * Creates a standard material for each row of a table. `shared` holds the defaults of all rows. Emissive materials
 * start dark.
 */
export function createMaterials<Key extends string>(
  table: Record<Key, MeshStandardMaterialParameters>,
  shared: MeshStandardMaterialParameters = {},
): Record<Key, MeshStandardMaterial> {
  // Later spreads win: a row overrides `shared`, and both override the zero emissive intensity.
  // For example, `glass` keeps its own roughness of 0.32 although the shared one is 0.82.
  const rows = Object.entries<MeshStandardMaterialParameters>(table);
  return Object.fromEntries(
    rows.map(([key, row]) => [key, new MeshStandardMaterial({ emissiveIntensity: 0, ...shared, ...row })]),
  ) as Record<Key, MeshStandardMaterial>;
}

export const createSongshanMaterials = (): SongshanMaterials => createMaterials(PALETTE, { roughness: 0.82 });

export function setPaletteNight(mats: SongshanMaterials, night: boolean): void {
  mats.gold.emissiveIntensity = night ? 1.6 : 0;
  mats.brick.emissiveIntensity = night ? 0.22 : 0;
  mats.glass.emissiveIntensity = night ? 1.15 : 0;
  // The river has no emissive colour to raise, so its base colour is swapped instead.
  mats.river.color.setHex(night ? RIVER.night : RIVER.day);
}
