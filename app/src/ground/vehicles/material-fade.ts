import { type Material, MathUtils, type Mesh, type Object3D } from 'three';

export type MaterialFade = {
  /** Sets the opacity: 0 is invisible, 1 is the usual look. */
  set(opacity: number): void;
  /** Restores the original materials of the object. */
  dispose(): void;
};

/** A material that can fade, with the values that it has at full opacity. */
type FadableMaterial = { material: Material } & Pick<Material, 'opacity' | 'transparent' | 'depthWrite'>;
type PartWithMaterial = Object3D & { material: Material | Material[] };

const MIN_OPACITY_WITH_SHADOW = 0.5;

/**
 * Returns the opacity of a vehicle that began to leave its aircraft `t` seconds ago. It begins to fade after `start`
 * seconds, and is invisible `length` seconds later.
 */
export const serviceFadeOut = (t: number, start = 5, length = 3): number =>
  1 - MathUtils.smoothstep(t, start, start + length);

/** Fades an object in and out. Uses copies of its materials, because other objects may share them. */
export function createMaterialFade(
  object: Object3D,
  { clone: mustCloneMaterials = true }: { clone?: boolean } = {},
): MaterialFade {
  const fadableMaterials = new Map<Material, FadableMaterial>();
  const originalMaterials: { node: PartWithMaterial; original: Material | Material[] }[] = [];
  const meshes: { mesh: Mesh; castShadow: boolean }[] = [];
  let disposed = false;
  let shownOpacity: number | undefined;

  function fadableMaterialOf(original: Material): Material {
    const known = fadableMaterials.get(original);
    if (known) return known.material;
    const { opacity, transparent, depthWrite } = original;
    const material = mustCloneMaterials ? original.clone() : original;
    // Otherwise three.js compiles two more shader programs, for back and front faces.
    material.forceSinglePass = true;
    fadableMaterials.set(original, { material, opacity, transparent, depthWrite });
    return material;
  }
  object.traverse((part) => {
    const mesh = part as Mesh;
    if (mesh.isMesh) meshes.push({ mesh, castShadow: mesh.castShadow });
    const node = part as PartWithMaterial;
    if (!node.material) return;
    const { material: original } = node;
    originalMaterials.push({ node, original });
    node.material = Array.isArray(original) ? original.map(fadableMaterialOf) : fadableMaterialOf(original);
  });

  function set(opacity: number): void {
    if (disposed) return;
    const share = MathUtils.clamp(opacity, 0, 1);
    object.userData['serviceOpacity'] = share;
    if (share === shownOpacity) return;
    shownOpacity = share;
    const isFaded = share < 1;
    for (const valuesAtFullOpacity of fadableMaterials.values()) {
      const { material } = valuesAtFullOpacity;
      const transparent = valuesAtFullOpacity.transparent || isFaded;
      if (material.transparent !== transparent) material.needsUpdate = true;
      material.transparent = transparent;
      material.opacity = valuesAtFullOpacity.opacity * share;
      material.depthWrite = valuesAtFullOpacity.depthWrite && !isFaded;
    }
    for (const { mesh, castShadow } of meshes) mesh.castShadow = castShadow && share >= MIN_OPACITY_WITH_SHADOW;
  }

  return {
    set,
    dispose() {
      if (disposed) return;
      set(1);
      disposed = true;
      for (const { node, original } of originalMaterials) node.material = original;
      if (mustCloneMaterials) for (const { material } of fadableMaterials.values()) material.dispose();
    },
  };
}
