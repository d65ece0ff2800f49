/*
 * Assembles a train from instanced meshes and moves it along a path. The leading cab, the middle
 * cars and the rear cab form three groups, whose meshes hold one instance per car. Placing the
 * train samples the path around each car, turns the result into a matrix, and shows the car in
 * either the normal or the cutaway meshes. Materials and scratch objects are shared by all trains,
 * so a change to a material would affect every one of them.
 */
import {
  DoubleSide,
  Group,
  InstancedMesh,
  type Material,
  MeshBasicMaterial,
  MeshStandardMaterial,
  Object3D,
  Vector3,
} from 'three';
import type { TrackPoint } from '../../kit/network-data';
import type { SampledPath } from '../../kit/track-path';
import { buildNationalCarGeometry } from './car-geometry';
import { type NationalTrainType, nationalTrainCatalogue, nationalTrainLength, TRAIN_COLOURS } from './catalogue';

export type NationalTrainModel = {
  model: NationalTrainType;
  root: Group;
  /**
   * Contains the cars that are in a tunnel, and is drawn even where the ground covers it. `root` then contains the
   * others. Undefined for trains that are always drawn as a whole.
   */
  cutawayRoot: Group | undefined;
  length: number;
  /** Position of the train's label in the scene. Updated by `place`. */
  labelPosition: Vector3;
  /** Places all cars on a path. `signTowardsRear` is 1 if distances increase from the head to the rear, else −1. */
  place(path: SampledPath, center: number, signTowardsRear?: number, inTunnel?: (distance: number) => boolean): void;
  night(on: boolean): void;
};

const LABEL = { behindHeadM: 4, aboveM: 6 };
const ORDER = { body: 2, lamps: 3 };
/**
 * The painter mirrors side bands across the car without reversing their vertex order, so the bands
 * on one side face inwards. Single-sided materials would hide them.
 */
const side = DoubleSide;
const MATERIALS = {
  body: new MeshStandardMaterial({ vertexColors: true, roughness: 0.65, metalness: 0.12, side }),
  unlitBody: new MeshBasicMaterial({ vertexColors: true, side }),
  lamps: new MeshBasicMaterial({ vertexColors: true, toneMapped: false, side }),
  glass: new MeshStandardMaterial({ color: TRAIN_COLOURS.glass, roughness: 0.25, metalness: 0.12, side }),
  litGlass: new MeshBasicMaterial({ color: TRAIN_COLOURS.litWindow, side }),
};

const pose = new Object3D();
pose.rotation.order = 'YZX'; // yaw first, then pitch about the car's own transverse axis
const here: TrackPoint = [0, 0, 0];
const behind: TrackPoint = [0, 0, 0];
const ahead: TrackPoint = [0, 0, 0];

export function createNationalTrainModel(type: NationalTrainType, { hasCutawayRoot = false } = {}): NationalTrainModel {
  const { cars, cab, car } = nationalTrainCatalogue[type];
  const length = nationalTrainLength(type);
  const root = Object.assign(new Group(), { name: `${type} 列車外觀示意`, userData: { model: type, cars } });
  const cutawayRoot = hasCutawayRoot
    ? Object.assign(new Group(), { name: `${type} 隧道車廂`, visible: false })
    : undefined;
  const labelPosition = new Vector3();

  /** Creates the cars of one kind. `offsets` are the distances of their middles from the train's middle. */
  function createCarGroup(offsets: number[], hasCab: boolean, isLeadingCab: boolean) {
    const shapes = buildNationalCarGeometry(type, hasCab, isLeadingCab);
    function addCarMeshes(parent: Group, bodyMaterial: Material, glassMaterial: Material): InstancedMesh[] {
      const windows = Object.assign(new InstancedMesh(shapes.windows, glassMaterial, offsets.length), {
        name: 'passenger-windows',
      });
      // The windows must stay first, because `night` swaps the material of `meshes[0]`.
      const meshes = [windows, new InstancedMesh(shapes.body, bodyMaterial, offsets.length)];
      if (shapes.lights) meshes.push(new InstancedMesh(shapes.lights, MATERIALS.lamps, offsets.length));
      for (const mesh of meshes) {
        mesh.renderOrder = mesh.geometry === shapes.lights ? ORDER.lamps : ORDER.body;
        // The meshes themselves never move; the instance matrices alone hold the cars' positions.
        mesh.matrixAutoUpdate = false;
      }
      parent.add(...meshes);
      return meshes;
    }
    // Noses point towards −x in the geometry, so the rear cab is turned round with −1 to point
    // away from the train.
    return {
      offsets,
      facing: hasCab && !isLeadingCab ? -1 : 1,
      meshes: addCarMeshes(root, MATERIALS.body, MATERIALS.glass),
      cutawayMeshes: cutawayRoot ? addCarMeshes(cutawayRoot, MATERIALS.unlitBody, MATERIALS.litGlass) : [],
    };
  }
  // For the 700T, the length is 2 × 27 + 10 × 25 = 304 m, so the first middle car lies at −152 +
  // 27 + 12.5 = −112.5 m. Negative offsets are on the head's side.
  const middleCarOffsets = Array.from({ length: cars - 2 }, (_, index) => -length / 2 + cab + (index + 0.5) * car);
  const carGroups = [
    createCarGroup([-length / 2 + cab / 2], true, true),
    createCarGroup(middleCarOffsets, false, false),
    createCarGroup([length / 2 - cab / 2], true, false),
  ];

  // A hidden car keeps its instance but shrinks to nothing, so indices and instance counts stay
  // fixed. Position and rotation must already be set in `pose`.
  function writeInstance(meshes: readonly InstancedMesh[], index: number, isShown: boolean): void {
    pose.scale.setScalar(isShown ? 1 : 0);
    pose.updateMatrix();
    for (const mesh of meshes) mesh.setMatrixAt(index, pose.matrix);
  }

  /** Updates the bounds, too. Otherwise, a train that has moved would be culled and could not be selected. */
  function updateInstances(meshes: readonly InstancedMesh[]): void {
    for (const mesh of meshes) {
      mesh.instanceMatrix.needsUpdate = true;
      mesh.computeBoundingSphere();
    }
  }

  const place: NationalTrainModel['place'] = (path, center, signTowardsRear = 1, inTunnel) => {
    labelPosition.fromArray(path.sample(center - signTowardsRear * (length / 2 - LABEL.behindHeadM), here)).y +=
      LABEL.aboveM;
    let isAnyInTunnel = false;
    for (const { offsets, facing, meshes, cutawayMeshes } of carGroups) {
      for (let index = 0; index < offsets.length; index++) {
        const distance = center + signTowardsRear * offsets[index];
        pose.position.fromArray(path.sample(distance, here));
        // Samples 1 m to either side of the car's middle give its direction. `ahead` lies on the
        // side of the car's +x end, which is opposite the nose.
        path.sample(distance - signTowardsRear * facing, behind);
        path.sample(distance + signTowardsRear * facing, ahead);
        const dx = ahead[0] - behind[0];
        const dz = ahead[2] - behind[2];
        pose.rotation.set(0, -Math.atan2(dz, dx), Math.atan2(ahead[1] - behind[1], Math.hypot(dx, dz)));
        const isOnPath = distance >= 0 && distance <= path.length;
        // The car's middle decides for the whole car. Without a cutaway group or an `inTunnel`
        // callback, it stays in `root`; beyond either end of the path, it is hidden in both.
        const isInTunnel = isOnPath && cutawayRoot !== undefined && inTunnel?.(distance) === true;
        isAnyInTunnel ||= isInTunnel;
        writeInstance(meshes, index, isOnPath && !isInTunnel);
        writeInstance(cutawayMeshes, index, isInTunnel);
      }
      updateInstances(meshes);
      updateInstances(cutawayMeshes);
    }
    if (cutawayRoot) cutawayRoot.visible = isAnyInTunnel;
  };

  function night(on: boolean): void {
    // Swaps the mesh's material instead of editing the shared one, so trains can differ. Cutaway
    // cars are left out, as their windows are always lit.
    for (const { meshes } of carGroups) meshes[0].material = on ? MATERIALS.litGlass : MATERIALS.glass;
  }

  return { model: type, root, cutawayRoot, length, labelPosition, place, night };
}
