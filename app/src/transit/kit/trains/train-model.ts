import { type Material, Mesh, MeshBasicMaterial, type MeshStandardMaterial, type Object3D } from 'three';

/**
 * Lengths in metres. `cars` holds the length of each car, front car first; `length` is the whole train's, with
 * couplings.
 */
export type TrainSpec = {
  cars: readonly number[];
  length: number;
  /** Distance between two cars. Defaults to COUPLING_M. */
  gap?: number;
  /**
   * Whether the last car is built with its cab at −x. Otherwise it is built like the first one, with its cab at +x, and
   * rotated by 180° in the train.
   */
  isLastCarBuiltReversed?: boolean;
};

/** Size and colours of the simplified cars that replace a distant train. Metres; `height` is measured from the rail. */
export type FarLook = { width: number; height: number; body: number; stripe: number };

export type TrainModel<Spec extends TrainSpec = TrainSpec> = {
  root: Object3D;
  /** Children of `root`, front car first. Each has +x along the car and y up from the rail. */
  cars: Object3D[];
  spec: Spec;
  look: FarLook;
  /** Disposes the materials that only this train uses. Geometries stay, because all trains of a kind share them. */
  dispose?(): void;
};

const PASSENGER_GLASS = { dark: 0x183442, lit: 0xffe8c7, glow: 1.35 };
const DRIVER_CAB_GLOW = { dark: 0.12, lit: 0.18 };

/** Switches the cabin lights of a train, or of its copy in the underground view. Finds the meshes by their names. */
export function setTrainCabinLights(train: { root: Object3D } | Object3D, on: boolean): void {
  ('root' in train ? train.root : train).traverse((part) => {
    if (!(part instanceof Mesh)) return;
    const material = part.material as MeshStandardMaterial;
    if (part.name === 'interiorLamp') part.visible = on;
    const isPassengerGlass = part.name === 'cabinGlass';
    const isDriverCabGlass = part.name === 'glass';
    if (isPassengerGlass) material.color.setHex(on ? PASSENGER_GLASS.lit : PASSENGER_GLASS.dark);
    if (!material.emissive) return;
    if (isPassengerGlass) material.emissiveIntensity = on ? PASSENGER_GLASS.glow : 0;
    if (isDriverCabGlass) material.emissiveIntensity = on ? DRIVER_CAB_GLOW.lit : DRIVER_CAB_GLOW.dark;
  });
}

/**
 * Replaces the glass materials of a cloned train with copies, so that its lights do not change other trains. Returns a
 * function that disposes the copies.
 */
export function useOwnGlassMaterials(root: Object3D, names: readonly string[] = ['cabinGlass', 'glass']): () => void {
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

/**
 * Maps a train's materials to those of its copy in the underground view. The owner of the map must dispose the copies'
 * materials.
 */
export type GhostMaterials = Map<Material, Material>;

/**
 * Creates a train's copy for the underground view. Its materials are opaque, and unlit because that view has no lights.
 * The copy keeps `userData`, by which taps identify the train.
 */
export function cloneOpaqueGhost(
  object: Object3D,
  { materials = new Map() }: { materials?: GhostMaterials } = {},
): Object3D {
  function unlitCopyOf(source: Material): Material {
    const material = materials.get(source) ?? createUnlitCopy(source);
    materials.set(source, material);
    return material;
  }
  const xrayCopy = object.clone(true);
  xrayCopy.traverse((part) => {
    if (!(part instanceof Mesh)) return;
    part.material = Array.isArray(part.material) ? part.material.map(unlitCopyOf) : unlitCopyOf(part.material);
    part.renderOrder = 0;
    part.castShadow = part.receiveShadow = false;
  });
  return xrayCopy;
}

function createUnlitCopy(source: Material & Partial<Pick<MeshBasicMaterial, 'color' | 'map' | 'alphaMap'>>): Material {
  const { color = 0xffffff, map = null, alphaMap = null, side, alphaTest, vertexColors } = source;
  const material = new MeshBasicMaterial({ color, map, alphaMap, side, alphaTest, vertexColors });
  const lettering = { alphaTest: 0.5, polygonOffset: true, polygonOffsetFactor: -1, polygonOffsetUnits: -1 };
  if (map && source.transparent) material.setValues(lettering);
  return material;
}
