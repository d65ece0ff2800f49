import { type Material, MeshStandardMaterial, type MeshStandardMaterialParameters } from 'three';

/** The colours that the airport's surfaces and buildings share. */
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

const STRAY_LIGHT = { nightGlow: 0.05, nightColor: 0xffe2bd }; // by eye

export type TaoyuanMaterials = Record<keyof typeof taoyuanPalette, MeshStandardMaterial>;

/**
 * How a material looks at night. Builders mark their materials with these tags (`tagForNight`) and the assembler acts
 * on them once the model is complete: what carries `nightGlow` lights up, and becomes see-through glazing unless it is
 * a surface light or an interior light.
 */
export type NightTags = {
  /** Above 0: the material takes part. */
  nightGlow?: number;
  /** Its emissive colour at night; warm white by default. */
  nightColor?: number;
  /** How strongly an opaque surface glows by day. */
  dayGlow?: number;
  /** A lit surface inside a building (floor, ceiling, lamp): stays opaque. */
  interiorLight?: boolean;
  /** A lit opaque surface (roof, lit panel). */
  surfaceLight?: boolean;
  glazingOpacity?: number;
  /** How strongly the material glows once it is glazing; plain glazing hardly does. */
  glazingNightGlow?: number;
};

export function tagForNight<T extends Material>(material: T, tags: NightTags): T {
  Object.assign(material.userData, tags);
  return material;
}

export function paletteMaterial(color: number, overrides: MeshStandardMaterialParameters = {}): MeshStandardMaterial {
  return new MeshStandardMaterial({ color, roughness: 0.8, metalness: 0, ...overrides });
}

/** Names tell people who look into the model what a surface is. */
export function namedMaterial(name: string, color: number, roughness: number, metalness = 0.06): MeshStandardMaterial {
  const material = paletteMaterial(color, { roughness, metalness });
  material.name = name;
  return material;
}

/** One material for each colour of the palette, made anew for each model. */
export function createTaoyuanMaterials(): TaoyuanMaterials {
  const materials = Object.fromEntries(
    Object.entries(taoyuanPalette).map(([key, color]) => [key, paletteMaterial(color)]),
  ) as TaoyuanMaterials;
  const { roof, white, glass, light } = materials;
  tagForNight(roof, { surfaceLight: true, nightGlow: 0.025, nightColor: 0xc5d3e3 });
  tagForNight(white, { surfaceLight: true, ...STRAY_LIGHT }); // walls before the floodlit aprons, and paint
  tagForNight(glass, { nightGlow: 0.4 }).setValues({ metalness: 0.23, roughness: 0.3 });
  tagForNight(light, { surfaceLight: true, nightGlow: 0.8, nightColor: 0xffe4b5, dayGlow: 0.05 });
  return materials;
}
