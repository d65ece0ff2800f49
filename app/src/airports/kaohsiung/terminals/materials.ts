/*
 * Turns fixed looks for glass, metal and roofs into getters. Each getter passes its own key and
 * look to `sharedMaterial`, together with the materials that the caller hands in.
 * `doubleSidedCopy` stands apart from them, and derives a new material from an existing one.
 */
import { DoubleSide, type MeshStandardMaterial, type MeshStandardMaterialParameters } from 'three';
import { type KaohsiungMaterials, sharedMaterial } from '../materials';

// The first detail that uses a material creates it, so that the details can be built in any order.
const createMaterialGetter = (key: string, look: MeshStandardMaterialParameters) => (materials: KaohsiungMaterials) =>
  sharedMaterial(materials, key, look);

// The airport's night lighting makes these three glow.
export const concourseGlass = createMaterialGetter('concourseGlass', {
  color: 0x548ba4,
  roughness: 0.3,
  metalness: 0.25,
});
export const terminalGlass = createMaterialGetter('terminalGlass', {
  color: 0x4c8590,
  roughness: 0.34,
  metalness: 0.22,
});
export const domesticGlass = createMaterialGetter('domesticGlass', {
  color: 0x49757b,
  roughness: 0.32,
  metalness: 0.2,
});

export const connectorGlass = createMaterialGetter('connectorGlass', {
  color: 0x7c9ba3,
  roughness: 0.48,
  metalness: 0.18,
});
export const louverCanopyGlass = createMaterialGetter('louverCanopyGlass', {
  color: 0x819e9f,
  roughness: 0.35,
  metalness: 0.2,
});
export const domesticMetal = createMaterialGetter('domesticMetal', { color: 0xaeb9bd, roughness: 0.5, metalness: 0.3 });
export const domesticBlueSteel = createMaterialGetter('domesticBlueSteel', { color: 0x6b97a6, roughness: 0.6 });
/**
 * Both sides are drawn, so that a single sheet of roof is also visible from below.
 */
export const domesticCreamRoof = createMaterialGetter('domesticCreamRoof', {
  color: 0xdadbc9,
  roughness: 0.8,
  side: DoubleSide,
});

/**
 * Cloning keeps the change of `side` away from other meshes that use the original. Each call makes
 * another material, so keep the result if several meshes need it.
 */
export function doubleSidedCopy(material: MeshStandardMaterial): MeshStandardMaterial {
  const copy = material.clone();
  copy.side = DoubleSide;
  return copy;
}
