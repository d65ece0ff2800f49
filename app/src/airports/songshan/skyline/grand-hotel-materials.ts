/*
 * Creates the named materials of the Grand Hotel and defines the bundle that its builders pass
 * around: these materials, the shape collector and the size of the walls. The lighting code looks
 * up some materials by their key and changes their emissive intensity or opacity, and meshes are
 * recognised by comparing their material with these objects. Keys and separate objects therefore
 * matter as much as colours.
 */
import { DoubleSide } from 'three';
import type { MergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import { createLightStripMaterial, createMaterial } from './solids';

const MATT = 0.78;

/**
 * `litWindows` is separate from `glazing` so that occupied rooms can glow while the other panes
 * stay dark.
 */
export const createHotelMaterials = () => ({
  vermilion: createMaterial('Grand Hotel vermilion columns', 0xa82b20, MATT, { side: DoubleSide, emissive: 0xe55225 }),
  tiles: createMaterial('Grand Hotel glazed golden roof tiles', 0xd78b25, 0.48, {
    metalness: 0.12,
    side: DoubleSide,
    emissive: 0xffa739,
  }),
  tileRibs: createMaterial('Grand Hotel fine golden tile courses', 0xb87920, 0.6, {
    side: DoubleSide,
    emissive: 0xd99c32,
  }),
  cream: createMaterial('Grand Hotel cream balcony rails', 0xd8c6a0, MATT, { emissive: 0xffd49a }),
  glazing: createMaterial('Grand Hotel recessed room glazing', 0x293d42, 0.35, { metalness: 0.1 }),
  litWindows: createMaterial('Grand Hotel occupied room windows', 0x46545a, MATT, { emissive: 0xffc576 }),
  stone: createMaterial('Grand Hotel hillside stone base', 0x8d8a78, MATT),
  green: createMaterial('Grand Hotel roof ornament green accents', 0x315b4b, MATT),
  gables: createMaterial('Grand Hotel blue and gold gable panels', 0x143b69, MATT, { side: DoubleSide }),
  lightStrips: createLightStripMaterial('Grand Hotel warm eave fixtures', 0xffd298),
});

/** What the hotel's parts are built with. `width` and `depth` are the distances between its outer walls. */
export type Hotel = ReturnType<typeof createHotelMaterials> & { shapes: MergedShapes; width: number; depth: number };
