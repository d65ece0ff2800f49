// Trains of the Taipei and Kaohsiung metros. All trains of a kind are clones of one model, made when first needed.
import { Mesh, type MeshStandardMaterial, type Object3D } from 'three';
import { useBundledGeometry } from '../../../runtime/packages/vehicle-geometry';
import { carCentresInModel } from './car-poses';
import type { DisplayedTrain } from './train-display';
import {
  cloneOpaqueGhost,
  type FarLook,
  type GhostMaterials,
  type TrainModel,
  type TrainSpec,
  useOwnGlassMaterials,
} from './train-model';

export type CityTrainModel = TrainModel & { night(isNight: boolean): void };

export type CityTrainKind = {
  /** Key of the model's stored geometries, see `useBundledGeometry`. */
  key: string;
  spec: TrainSpec;
  look: FarLook;
  /**
   * For the meshes named "glass": their colours in a dark and in a lit train, and their emissive intensity in a lit
   * one.
   */
  windows: { dark: number; lit: number; glow: number };
  /** Names of the meshes that are visible only while the train is lit. */
  nightLamps?: readonly string[];
  /** Builds the model that all trains of this kind clone. Its children are the cars, front car first. Called once. */
  buildTemplate(): Object3D;
};

const templates = new WeakMap<CityTrainKind, Object3D>();

function meshesOf(root: Object3D): Mesh[] {
  const meshes: Mesh[] = [];
  root.traverse((part) => {
    if (part instanceof Mesh) meshes.push(part);
  });
  return meshes;
}

/**
 * Creates a train with its lights off. The x axis runs along it. Except for its glass, it shares geometries and
 * materials with the other trains of its kind.
 */
export function createCityTrain(kind: CityTrainKind): CityTrainModel {
  const { key, spec, look, windows, nightLamps = [] } = kind;
  if (!templates.has(kind)) templates.set(kind, kind.buildTemplate());
  const root = useBundledGeometry(templates.get(kind)!.clone(), key);
  useOwnGlassMaterials(root, ['glass']);
  const cars = [...root.children];
  for (const [i, x] of carCentresInModel(spec).entries()) cars[i].position.x = x;
  if (!spec.isLastCarBuiltReversed) cars[cars.length - 1].rotation.y = Math.PI;
  const meshes = meshesOf(root);
  const glass = meshes.find(({ name }) => name === 'glass')!.material as MeshStandardMaterial;

  function setNight(isNight: boolean): void {
    glass.color.setHex(isNight ? windows.lit : windows.dark);
    glass.emissiveIntensity = isNight ? windows.glow : 0;
    for (const mesh of meshes) if (nightLamps.includes(mesh.name)) mesh.visible = isNight;
  }
  setNight(false);
  return { root, cars, spec, look, night: setNight, dispose: () => glass.dispose() };
}

/** A train's model, and its copy for the underground view. Both are missing until `addTrainModel` is called. */
export type TrainWithModel = DisplayedTrain & {
  model?: CityTrainModel;
  meshes?: Mesh[];
  ghostMeshes?: Mesh[];
  ghostMaterials?: GhostMaterials;
};

/** Gives a train its model, and a copy of it for the underground view. Taps identify the train by `id`. */
export function addTrainModel(train: TrainWithModel, id: string, model: CityTrainModel): void {
  model.root.userData['metroTrain'] = id;
  const xrayMaterials: GhostMaterials = new Map();
  const xrayModel = cloneOpaqueGhost(model.root, { materials: xrayMaterials });
  Object.assign(train, {
    model,
    meshes: meshesOf(model.root),
    ghost: xrayModel,
    ghostMeshes: meshesOf(xrayModel),
    ghostMaterials: xrayMaterials,
    cabinLit: false,
  } satisfies TrainWithModel);
}

/** Switches the lights of a train, also in the underground view. */
export function setTrainLights(train: TrainWithModel, on: boolean): void {
  const { model, meshes, ghostMeshes: xrayMeshes } = train;
  if (on === train.cabinLit || !model || !meshes || !xrayMeshes) return;
  train.cabinLit = on;
  model.night(on);
  for (let i = 0; i < meshes.length; i++) {
    (xrayMeshes[i].material as MeshStandardMaterial).color.copy((meshes[i].material as MeshStandardMaterial).color);
    xrayMeshes[i].visible = meshes[i].visible;
  }
}

/** Shows or hides a train. `inXray` decides whether the underground view shows it, too. */
export function setTrainVisible({ model, ghost: xrayModel }: DisplayedTrain, on: boolean, inXray = on): void {
  if (model) model.root.visible = on;
  if (xrayModel) xrayModel.visible = on && inXray;
}

/** Removes a train from the scene and disposes the materials that only this train uses. */
export function disposeTrain({ model, ghost: xrayModel, ghostMaterials: xrayMaterials }: TrainWithModel): void {
  model?.root.removeFromParent();
  xrayModel?.removeFromParent();
  for (const material of xrayMaterials?.values() ?? []) material.dispose();
  model?.dispose?.();
}
