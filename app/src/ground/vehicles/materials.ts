import { MeshStandardMaterial, type MeshStandardMaterialParameters } from 'three';

const finish = (look: MeshStandardMaterialParameters) => new MeshStandardMaterial({ roughness: 0.65, ...look });

/** Shared by all ground vehicles and crews. */
export const SERVICE_MATERIALS = {
  yellow: finish({ color: 0xf4bb34 }),
  white: finish({ color: 0xf0f3f4 }),
  slate: finish({ color: 0x263b48 }),
  rubber: finish({ color: 0x22272c }),
  metal: finish({ color: 0xc3cbd0, metalness: 0.7, roughness: 0.3 }),
  orange: finish({ color: 0xf57427 }),
  skin: finish({ color: 0xeed0af }),
  lime: finish({ color: 0x98dc56 }),
  /** For meshes with vertex colours. */
  mixed: finish({ vertexColors: true }),
};
export type ServiceMaterial = keyof typeof SERVICE_MATERIALS;
