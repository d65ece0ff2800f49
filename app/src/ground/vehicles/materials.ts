/*
 * Creates one fixed set of materials at load time; changing one at run time alters every mesh that
 * uses it.
 */
import { MeshStandardMaterial, type MeshStandardMaterialParameters } from 'three';

/**
 * `look` is spread last, so it overrides the default: `metal` gets roughness 0.3, the others keep
 * 0.65.
 */
const createMaterial = (look: MeshStandardMaterialParameters) => new MeshStandardMaterial({ roughness: 0.65, ...look });

/** Shared by all ground vehicles and crews. */
export const SERVICE_MATERIALS = {
  yellow: createMaterial({ color: 0xf4bb34 }),
  white: createMaterial({ color: 0xf0f3f4 }),
  slate: createMaterial({ color: 0x263b48 }),
  rubber: createMaterial({ color: 0x22272c }),
  metal: createMaterial({ color: 0xc3cbd0, metalness: 0.7, roughness: 0.3 }),
  orange: createMaterial({ color: 0xf57427 }),
  skin: createMaterial({ color: 0xeed0af }),
  lime: createMaterial({ color: 0x98dc56 }),
  /** For meshes with vertex colours. */
  mixed: createMaterial({ vertexColors: true }),
};
/**
 * Derived from the keys, so a new material extends this type by itself.
 */
export type ServiceMaterial = keyof typeof SERVICE_MATERIALS;
