/*
 * Holds the table of Terminal 2's surface materials and turns such tables into three.js materials.
 * `createT2Materials` hands the table to `createMaterials`, which builds each material from an
 * entry's colour and look, tags it for the night and then names it. The result has the table's own
 * keys, so builders pick a surface as `mats.roof` or `mats.steel`.
 */
import { DoubleSide, type MeshStandardMaterial, type MeshStandardMaterialParameters, type Side } from 'three';
import { type NightTags, paletteMaterial, tagForNight } from '../../palette';

export type MaterialEntry = {
  name?: string;
  color: number;
  look?: MeshStandardMaterialParameters;
  night?: NightTags;
};

/**
 * The lower and upper curtain walls share this colour and roughness. Only their names and night
 * tags differ: cyan at 0.48 below, blue at 0.78 above.
 */
const CURTAIN_WALL = { color: 0x254c61, look: { roughness: 0.4 } };
const CYAN = 0x16b6b5;
const BLUE = 0x1769ee;
const SKYLIGHT = 0x245d87;

/**
 * Tests find surfaces by some of these names, such as 藍色天窗玻璃 for the skylights, so a renamed entry
 * must be renamed there too.
 */
const T2_MATERIALS = {
  roof: { name: '水泥白屋頂', color: 0xf1f0e9 },
  glass: {
    name: 'T2 cyan lower curtain wall',
    ...CURTAIN_WALL,
    night: { nightGlow: 0.48, glazingNightGlow: 0.48, nightColor: CYAN },
  },
  upper: {
    name: 'T2 blue upper curtain wall',
    ...CURTAIN_WALL,
    night: { nightGlow: 0.78, glazingNightGlow: 0.78, nightColor: BLUE },
  },
  green: { name: '連接廊廳垂直玻璃', color: 0x4a7780, night: { nightGlow: 0.25, glazingNightGlow: 0.25 } },
  frame: { name: '玻璃白色網架', color: 0xd6dfe1 },
  steel: { name: '向內折收鋼梁', color: 0x7a8994, look: { metalness: 0.25 } },
  base: { name: '低方形底座', color: 0xb4bdc2 },
  podium: { name: '廊廳實體下部', color: 0xd5d8d3 },
  gold: { name: '擴建金框', color: 0xd4a338 },
  dark: { name: '天窗凹槽', color: 0x183341, night: { nightGlow: 0.12 } },
  road: { name: '車道', color: 0x546169 },
  roofGlass: {
    name: '藍色天窗玻璃',
    color: SKYLIGHT,
    look: { roughness: 0.16, metalness: 0.08, transparent: true, opacity: 0.58, depthWrite: false },
    night: { surfaceLight: true, nightGlow: 0.28, nightColor: SKYLIGHT },
  },
  panels: { name: 'P3 銀灰牆板', color: 0x97a0a6 },
  backWall: { name: 'P3 窗後灰牆', color: 0x37424b },
  windowBand: {
    name: 'P3 內凹藍灰窗帶',
    color: 0x465c69,
    night: { nightGlow: 0.12, glazingNightGlow: 0.12, glazingOpacity: 0.7, nightColor: 0xe2dfd3 },
  },
  wood: { name: 'P4 入口木色包板', color: 0x945f43 },
  redRail: { name: 'P4 車道外緣紅欄杆', color: 0x994e48 },
} satisfies Record<string, MaterialEntry>;

export type T2Materials = Record<keyof typeof T2_MATERIALS, MeshStandardMaterial>;

export const createT2Materials = (): T2Materials => createMaterials(T2_MATERIALS);

/** Creates one material for each entry of a table. */
export function createMaterials<Key extends string>(
  table: Record<Key, MaterialEntry>,
  side: Side = DoubleSide,
): Record<Key, MeshStandardMaterial> {
  const entries = Object.entries<MaterialEntry>(table).map(([key, { name = '', color, look, night = {} }]) => {
    // `look` is spread last, so an entry that sets its own `side` overrides the one for the whole
    // table.
    const material = tagForNight(paletteMaterial(color, { side, ...look }), night);
    material.name = name;
    return [key, material];
  });
  return Object.fromEntries(entries);
}
