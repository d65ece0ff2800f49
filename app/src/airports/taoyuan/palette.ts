import { type Material, MeshStandardMaterial, type MeshStandardMaterialParameters } from 'three';

/** Colours that the airport's surfaces and buildings share. */
const taoyuanPalette = {
  grass: 0x6b7c45,
  concrete: 0xbfc1c3,
  asphalt: 0x393e45,
  taxi: 0x71767c,
  road: 0x4d535a,
  roof: 0xd2d5da,
  white: 0xe9ebee,
  glass: 0x52768e,
  dark: 0x2c3d4d,
  steel: 0xa6afb9,
  yellow: 0xe1b93d,
  bridge: 0xc5cbd2,
  t3bridge: 0xb5412d,
  light: 0xffecd0,
} as const;

const STRAY_LIGHT = { nightGlow: 0.05, nightColor: 0xffe2bd }; // estimated

export type TaoyuanMaterials = Record<keyof typeof taoyuanPalette, MeshStandardMaterial>;

/**
 * How a material looks at night. Builders set these tags with `tagForNight`, and they are applied when the model is
 * complete. A material with `nightGlow` is treated as a lit window: it glows at night and becomes transparent. With the
 * tag `surfaceLight` or `interiorLight`, it glows but stays opaque.
 */
export type NightTags = {
  /** Brightness at night. Materials without it, or with 0, don't change. */
  nightGlow?: number;
  /** Emissive colour at night. Defaults to warm white. */
  nightColor?: number;
  /** Brightness of the material's own light by day. Defaults to none. */
  dayGlow?: number;
  /** Whether this is a lit surface inside a building, such as a floor, ceiling or lamp. It stays opaque. */
  interiorLight?: boolean;
  /** Whether this is a lit opaque surface outside, such as a roof or panel. */
  surfaceLight?: boolean;
  glazingOpacity?: number;
  /** Brightness at night of transparent glazing. Defaults to a very faint glow. */
  glazingNightGlow?: number;
};

export function tagForNight<T extends Material>(material: T, tags: NightTags): T {
  Object.assign(material.userData, tags);
  return material;
}

export function paletteMaterial(color: number, overrides: MeshStandardMaterialParameters = {}): MeshStandardMaterial {
  return new MeshStandardMaterial({ color, roughness: 0.8, metalness: 0, ...overrides });
}

/** Creates a material that is named after its surface, so that it can be identified when the model is inspected. */
export function namedMaterial(name: string, color: number, roughness: number, metalness = 0.06): MeshStandardMaterial {
  const material = paletteMaterial(color, { roughness, metalness });
  material.name = name;
  return material;
}

/** Creates a new material for each colour of the palette. Two models of the airport don't share materials. */
export function createTaoyuanMaterials(): TaoyuanMaterials {
  const materials = Object.fromEntries(
    Object.entries(taoyuanPalette).map(([key, color]) => [key, paletteMaterial(color)]),
  ) as TaoyuanMaterials;
  const { roof, white, glass, light } = materials;
  tagForNight(roof, { surfaceLight: true, nightGlow: 0.025, nightColor: 0xc5d3e3 });
  // `white` is the colour of paint and of walls, which are lit by the floodlights of the aprons
  tagForNight(white, { surfaceLight: true, ...STRAY_LIGHT });
  tagForNight(glass, { nightGlow: 0.4 }).setValues({ metalness: 0.23, roughness: 0.3 });
  tagForNight(light, { surfaceLight: true, nightGlow: 0.8, nightColor: 0xffe4b5, dayGlow: 0.05 });
  return materials;
}
