// What the trains of the two cities' metros share: they are copies of one pattern, and get a body only when needed.
import { Mesh, type MeshStandardMaterial, type Object3D } from 'three';
import { useBundledGeometry } from '../../../runtime/packages/vehicle-geometry';
import { carCentreDistances } from './car-poses';
import type { DisplayedTrain } from './train-display';
import {
  cloneOpaqueGhost,
  type FarLook,
  type GhostMaterials,
  giveOwnGlass,
  type TrainModel,
  type TrainSpec,
} from './train-model';

export type CityTrainModel = TrainModel & { night(on: boolean): void };

export type CityTrainKind = {
  /** In the package of vehicles. */
  key: string;
  spec: TrainSpec;
  look: FarLook;
  /** The colours of the meshes called "glass", and how brightly they glow when lit. */
  windows: { dark: number; lit: number; glow: number };
  /** The meshes that show only while the train is lit. */
  nightLamps?: readonly string[];
  /** Its children are the cars, the front one first. It is built once. */
  buildPattern(): Object3D;
};

const patterns = new WeakMap<CityTrainKind, Object3D>();

function meshesOf(root: Object3D): Mesh[] {
  const meshes: Mesh[] = [];
  root.traverse((part) => part instanceof Mesh && meshes.push(part));
  return meshes;
}

/** A train by day, along x. It owns its glass alone: shapes and all other paints are those of its kind. */
export function createCityTrain(kind: CityTrainKind): CityTrainModel {
  const { key, spec, look, windows, nightLamps = [] } = kind;
  if (!patterns.has(kind)) patterns.set(kind, kind.buildPattern());
  const root = useBundledGeometry(patterns.get(kind)!.clone(), key);
  giveOwnGlass(root, ['glass']);
  const cars = [...root.children];
  for (const [i, x] of carCentreDistances(spec, spec.length / 2, 'S').entries()) cars[i].position.x = x;
  if (!spec.hasRearCab) cars[cars.length - 1].rotation.y = Math.PI;
  const meshes = meshesOf(root);
  const glass = meshes.find(({ name }) => name === 'glass')!.material as MeshStandardMaterial;

  function night(on: boolean): void {
    glass.color.setHex(on ? windows.lit : windows.dark);
    glass.emissiveIntensity = on ? windows.glow : 0;
    for (const mesh of meshes) if (nightLamps.includes(mesh.name)) mesh.visible = on;
  }
  night(false);
  return { root, cars, spec, look, night, dispose: () => glass.dispose() };
}

/** A train's model and ghost, once it has them. */
export type TrainBody = DisplayedTrain & {
  model?: CityTrainModel;
  meshes?: Mesh[];
  ghostMeshes?: Mesh[];
  ghostMaterials?: GhostMaterials;
};

/** Gives a train its model and a copy for the underground view; a tap knows both as the train `id`. */
export function embodyTrain(train: TrainBody, id: string, model: CityTrainModel): void {
  model.root.userData['metroTrain'] = id;
  train.model = model;
  train.ghostMaterials = new Map();
  train.ghost = cloneOpaqueGhost(model.root, { materials: train.ghostMaterials });
  train.meshes = meshesOf(model.root);
  train.ghostMeshes = meshesOf(train.ghost);
  train.cabinLit = false;
}

/** The ghost takes the model's colours and lamps. */
export function lightTrain(train: TrainBody, on: boolean): void {
  const { model, meshes, ghostMeshes } = train;
  if (on === train.cabinLit || !model || !meshes || !ghostMeshes) return;
  train.cabinLit = on;
  model.night(on);
  for (let i = 0; i < meshes.length; i++) {
    (ghostMeshes[i].material as MeshStandardMaterial).color.copy((meshes[i].material as MeshStandardMaterial).color);
    ghostMeshes[i].visible = meshes[i].visible;
  }
}

export function showTrain({ model, ghost }: DisplayedTrain, on: boolean, ghostOn = on): void {
  if (model) model.root.visible = on;
  if (ghost) ghost.visible = on && ghostOn;
}

/** Takes a train out of the scene and releases what it alone owns. */
export function releaseTrain({ model, ghost, ghostMaterials }: TrainBody): void {
  model?.root.removeFromParent();
  ghost?.removeFromParent();
  for (const material of ghostMaterials?.values() ?? []) material.dispose();
  model?.dispose?.();
}
