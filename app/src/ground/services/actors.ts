import type { Object3D } from 'three';
import type { Footprint } from '../../aircraft/placement/footprints';
import { updateMatricesOnlyWhileVisible } from '../../scene/contracts/frozen-matrices';
import { DEFAULT_MARGIN_M, type OrientedBox, serviceObstacleFootprint } from '../routing/boxes';
import { baggageTrainState, serviceBoxesOf } from '../vehicles/baggage-train';
import { SERVICE_KINDS, type ServiceModelName, type ServiceVehicleKind } from '../vehicles/kinds';
import { groundPoseOf } from '../vehicles/motion';
import { createServiceModel } from '../vehicles/service-models';
import type { BaggageTrainState } from '../vehicles/train-kinematics';

/**
 * A vehicle or person of the ground services. The cached boxes and the cached footprint are those at `cachedPose`.
 */
export type Actor = {
  object: Object3D;
  kind: ServiceVehicleKind;
  cachedPose: { x: number; z: number; yaw: number; train: BaggageTrainState | null };
  cachedBoxes: OrientedBox[] | null;
  cachedFootprint: Footprint | null;
};

/**
 * Copied into the userData of a vehicle or person. A tap on it then selects the aircraft that it serves. `boardingKey`
 * is the key of a parked aircraft's flight, and `flightId` the id of an observed aircraft.
 */
export type AircraftTags = { boardingKey: string } | { flightId: string };

export type ApronActors = ReturnType<typeof createApronActors>;

/**
 * Creates the models of the ground services, and keeps a list of them. Vehicles and people use this list to keep clear
 * of each other.
 */
export function createApronActors() {
  const all: Actor[] = [];
  const kinds = Object.keys(SERVICE_KINDS) as ServiceVehicleKind[];
  return {
    all: all as readonly Actor[],
    /** Creates the model of a vehicle or person, and adds it to the list. */
    addActor(name: ServiceModelName): Object3D {
      const object = createServiceModel(name);
      updateMatricesOnlyWhileVisible(object);
      const kind = kinds.find((one) => SERVICE_KINDS[one].model === name)!;
      const cachedPose = { x: 0, z: 0, yaw: 0, train: null };
      all.push({ object, kind, cachedPose, cachedBoxes: null, cachedFootprint: null });
      return object;
    },
    removeActor(object: Object3D): void {
      const index = all.findIndex((actor) => actor.object === object);
      if (index >= 0) all.splice(index, 1);
    },
  };
}

/** Computes the boxes of a vehicle or person again if it has moved. Its cached footprint is then no longer valid. */
function updateCacheAfterMove(actor: Actor): void {
  const { object, cachedPose, cachedBoxes } = actor;
  const { x, z } = object.position;
  const yaw = object.rotation.y;
  const train = actor.kind === 'baggage' ? baggageTrainState(object) : null;
  const hasMoved = x !== cachedPose.x || z !== cachedPose.z || yaw !== cachedPose.yaw || train !== cachedPose.train;
  if (cachedBoxes && !hasMoved) return;
  cachedPose.x = x;
  cachedPose.z = z;
  cachedPose.yaw = yaw;
  cachedPose.train = train;
  actor.cachedFootprint = null;
  const reusedBoxes = cachedBoxes ?? undefined;
  actor.cachedBoxes = serviceBoxesOf(object, actor.kind, DEFAULT_MARGIN_M, reusedBoxes);
}

/** Returns the boxes that a vehicle or person covers on the ground. */
export function boxesOf(actor: Actor): readonly OrientedBox[] {
  updateCacheAfterMove(actor);
  return actor.cachedBoxes!;
}

export function footprintOf(actor: Actor): Footprint {
  updateCacheAfterMove(actor);
  if (!actor.cachedFootprint) {
    const { point, yaw } = groundPoseOf(actor.object);
    actor.cachedFootprint = serviceObstacleFootprint(point, yaw, actor.kind, actor.cachedBoxes!);
  }
  return actor.cachedFootprint;
}

/** Marks the model of a vehicle or person, and all its parts, with the aircraft that it serves. */
export function tagWithAircraft(root: Object3D, tags: AircraftTags): void {
  const ownerKey = 'boardingKey' in tags ? `parked:${tags.boardingKey}` : `flight:${tags.flightId}`;
  root.traverse(({ userData }) => {
    delete userData.boardingKey;
    delete userData.flightId;
    Object.assign(userData, tags, { ownerKey });
  });
}

/**
 * Whether a vehicle or person serves an aircraft. `aircraftKey` is `parked:<flight key>` for a parked aircraft from the
 * schedule, and `flight:<report id>` for one with position reports.
 */
export const isTaggedWith = ({ userData }: Object3D, aircraftKey: string): boolean => userData.ownerKey === aircraftKey;
