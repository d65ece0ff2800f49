import { DoubleSide, type Material, Mesh, MeshStandardMaterial, type Object3D } from 'three';
import type { NightTags } from './palette';

const WARM_WHITE = 0xffe7c6;
const GLAZING = { opacity: 0.43, nightGlow: 0.025 };

/** Every material below `root` that lights up at night, each once. */
export function collectNightMaterials(root: Object3D): Set<MeshStandardMaterial> {
  const found = new Set<MeshStandardMaterial>();
  root.traverse((object) => {
    if (!(object instanceof Mesh)) return;
    for (const material of [object.material].flat() as Material[]) {
      if (material instanceof MeshStandardMaterial && material.userData.nightGlow) found.add(material);
    }
  });
  return found;
}

/** Turns panes into see-through glass; lit surfaces and interiors stay opaque. */
export function applyTransparentGlazing(materials: Iterable<MeshStandardMaterial>): void {
  for (const material of materials) {
    const tags = material.userData as NightTags;
    if (tags.interiorLight || tags.surfaceLight) continue;
    material.setValues({
      transparent: true,
      opacity: tags.glazingOpacity ?? GLAZING.opacity,
      depthWrite: false,
      side: DoubleSide,
      metalness: 0.12,
      roughness: 0.22,
    });
    material.userData.glazing = true;
    // one program for all glazing
    material.onBeforeCompile = () => {};
    material.customProgramCacheKey = () => 'transparent-glazing-v2';
    material.needsUpdate = true;
  }
}

export function switchNightGlow(materials: Iterable<MeshStandardMaterial>, on: boolean): void {
  for (const material of materials) {
    const { nightColor = WARM_WHITE, nightGlow = 0, glazingNightGlow = GLAZING.nightGlow } = material.userData;
    material.emissive.setHex(on ? nightColor : 0x000000);
    material.emissiveIntensity = on ? (material.userData.glazing ? glazingNightGlow : nightGlow) : 0;
  }
}
