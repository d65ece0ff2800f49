import { type Material, MathUtils, type Mesh, type Object3D } from 'three';

export type MaterialFade = {
  /** Sets the opacity: 0 is invisible, 1 is the usual look. */
  set(opacity: number): void;
  /** Restores the original materials of the object. */
  dispose(): void;
};

type Copy = { source: Material; copy: Material };
type PartWithMaterial = Object3D & { material: Material | Material[] };

const CASTS_SHADOW_FROM = 0.5;

/** Opacity of a vehicle that set out `t` seconds ago. */
export const serviceFadeOut = (t: number, start = 5, length = 3): number =>
  1 - MathUtils.smoothstep(t, start, start + length);

/** Fades an object in and out. Uses copies of its materials, because other objects may share them. */
export function createMaterialFade(object: Object3D, { clone = true }: { clone?: boolean } = {}): MaterialFade {
  const copies = new Map<Material, Copy & Pick<Material, 'opacity' | 'transparent' | 'depthWrite'>>();
  const originalMaterials: { node: PartWithMaterial; own: Material | Material[] }[] = [];
  const meshes: { mesh: Mesh; castShadow: boolean }[] = [];
  let disposed = false;
  let shown: number | undefined;

  const copyOf = (source: Material): Material => {
    let entry = copies.get(source);
    if (!entry) {
      const { opacity, transparent, depthWrite } = source;
      entry = { source, copy: clone ? source.clone() : source, opacity, transparent, depthWrite };
      // Otherwise three.js compiles two more shader programs, for back and front faces.
      entry.copy.forceSinglePass = true;
      copies.set(source, entry);
    }
    return entry.copy;
  };
  object.traverse((part) => {
    const mesh = part as Mesh;
    if (mesh.isMesh) meshes.push({ mesh, castShadow: mesh.castShadow });
    const node = part as PartWithMaterial;
    if (!node.material) return;
    originalMaterials.push({ node, own: node.material });
    node.material = Array.isArray(node.material) ? node.material.map(copyOf) : copyOf(node.material);
  });

  function set(opacity: number): void {
    if (disposed) return;
    const share = MathUtils.clamp(opacity, 0, 1);
    object.userData['serviceOpacity'] = share;
    if (share === shown) return;
    shown = share;
    for (const { copy, ...source } of copies.values()) {
      const transparent = source.transparent || share < 1;
      if (copy.transparent !== transparent) copy.needsUpdate = true;
      copy.transparent = transparent;
      copy.opacity = source.opacity * share;
      copy.depthWrite = share < 1 ? false : source.depthWrite;
    }
    for (const { mesh, castShadow } of meshes) mesh.castShadow = castShadow && share >= CASTS_SHADOW_FROM;
  }

  return {
    set,
    dispose() {
      if (disposed) return;
      set(1);
      disposed = true;
      for (const { node, own } of originalMaterials) node.material = own;
      if (clone) for (const { copy } of copies.values()) copy.dispose();
    },
  };
}
