import { type Material, Mesh, MeshBasicMaterial, type MeshStandardMaterial, type Object3D } from 'three';

/** Lengths in metres, the front car first; `length` includes the couplings. */
export type TrainSpec = {
  cars: readonly number[];
  length: number;
  /** Between two cars, where it is not the usual coupling. */
  gap?: number;
  /** The last car is built with its cab at −x, and is not turned. */
  hasRearCab?: boolean;
};

/** What is left of a train's cars from afar. Sizes in metres, the height from the rail. */
export type FarLook = { width: number; height: number; body: number; stripe: number };

export type TrainModel<Spec extends TrainSpec = TrainSpec> = {
  root: Object3D;
  /** Children of the root, the front car first; +x along the car, y up from the rail. */
  cars: Object3D[];
  spec: Spec;
  look: FarLook;
  /** Releases what this train alone owns; never a geometry, which all trains of a kind share. */
  dispose?(): void;
};

const CABIN = { dark: 0x183442, lit: 0xffe8c7, glow: 1.35 };
const CAB_GLOW = { dark: 0.12, lit: 0.18 };

/** Goes by the meshes' names, so it serves a ghost as well. */
export function setTrainCabinLights(train: { root: Object3D } | Object3D, on: boolean): void {
  ('root' in train ? train.root : train).traverse((part) => {
    if (!(part instanceof Mesh)) return;
    const material = part.material as MeshStandardMaterial;
    if (part.name === 'interiorLamp') part.visible = on;
    if (part.name === 'cabinGlass') material.color.setHex(on ? CABIN.lit : CABIN.dark);
    if (!material.emissive) return;
    if (part.name === 'cabinGlass') material.emissiveIntensity = on ? CABIN.glow : 0;
    if (part.name === 'glass') material.emissiveIntensity = on ? CAB_GLOW.lit : CAB_GLOW.dark;
  });
}

/** Gives a train of cloned cars its own glass, so that lighting it lights no other. Answers how to release that. */
export function giveOwnGlass(root: Object3D, names: readonly string[] = ['cabinGlass', 'glass']): () => void {
  const copies = new Map<Material, Material>();
  root.traverse((part) => {
    if (!(part instanceof Mesh) || !names.includes(part.name)) return;
    const copy = copies.get(part.material) ?? part.material.clone();
    copies.set(part.material, copy);
    part.material = copy;
  });
  return () => {
    for (const copy of copies.values()) copy.dispose();
  };
}

/** From each source material to its ghost's; whoever keeps it disposes the values. */
export type GhostMaterials = Map<Material, Material>;

/** A copy for the underground view, which has no lights: opaque, unlit, with the same picking keys. */
export function cloneOpaqueGhost(
  object: Object3D,
  { materials = new Map() }: { materials?: GhostMaterials } = {},
): Object3D {
  function unlit(source: Material): Material {
    const material = materials.get(source) ?? createUnlitCopy(source);
    materials.set(source, material);
    return material;
  }
  const ghost = object.clone(true);
  ghost.traverse((part) => {
    if (!(part instanceof Mesh)) return;
    part.material = Array.isArray(part.material) ? part.material.map(unlit) : unlit(part.material);
    part.renderOrder = 0;
    part.castShadow = part.receiveShadow = false;
  });
  return ghost;
}

function createUnlitCopy(source: Material & Partial<Pick<MeshBasicMaterial, 'color' | 'map' | 'alphaMap'>>): Material {
  const { color = 0xffffff, map = null, alphaMap = null, side, alphaTest, vertexColors } = source;
  const material = new MeshBasicMaterial({ color, map, alphaMap, side, alphaTest, vertexColors });
  const lettering = { alphaTest: 0.5, polygonOffset: true, polygonOffsetFactor: -1, polygonOffsetUnits: -1 };
  if (map && source.transparent) material.setValues(lettering);
  return material;
}
