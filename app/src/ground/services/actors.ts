import type { Object3D } from 'three';
import type { Footprint } from '../../aircraft/placement/footprints';
import { skipMatricesWhileHidden } from '../../scene/contracts/frozen-matrices';
import { DEFAULT_MARGIN_M, type OrientedBox, serviceObstacleFootprint } from '../routing/boxes';
import { baggageTrainState, serviceBoxesOf } from '../vehicles/baggage-train';
import { SERVICE_KINDS, type ServiceModelName, type ServiceVehicleKind } from '../vehicles/kinds';
import { groundPoseOf } from '../vehicles/motion';
import { createServiceModel } from '../vehicles/service-models';
import type { BaggageTrainState } from '../vehicles/train-kinematics';

/**
 * A vehicle or person of the ground services. `boxes` and `footprint` are cached, and belong to the pose in `measured`.
 */
export type Actor = {
  object: Object3D;
  kind: ServiceVehicleKind;
  measured: { x: number; z: number; yaw: number; train: BaggageTrainState | null };
  boxes: OrientedBox[] | null;
  footprint: Footprint | null;
};

/**
 * Copied into the userData of a vehicle or person. A tap on it then selects the aircraft that it serves. `boardingKey` is
 * the key of a parked aircraft's flight, and `flightId` the id of an observed aircraft.
 */
export type OwnerTags = { boardingKey: string } | { flightId: string };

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
    createModel(name: ServiceModelName): Object3D {
      const object = createServiceModel(name);
      skipMatricesWhileHidden(object);
      const kind = kinds.find((one) => SERVICE_KINDS[one].model === name)!;
      const measured = { x: 0, z: 0, yaw: 0, train: null };
      all.push({ object, kind, measured, boxes: null, footprint: null });
      return object;
    },
    forget(object: Object3D): void {
      const index = all.findIndex((actor) => actor.object === object);
      if (index >= 0) all.splice(index, 1);
    },
  };
}

/** Returns the boxes that a vehicle or person covers on the ground. Computes them again only after it has moved. */
export function boxesOf(actor: Actor): readonly OrientedBox[] {
  const { object, measured, boxes } = actor;
  const { x, z } = object.position;
  const yaw = object.rotation.y;
  const train = actor.kind === 'baggage' ? baggageTrainState(object) : null;
  const hasMoved = x !== measured.x || z !== measured.z || yaw !== measured.yaw || train !== measured.train;
  if (boxes && !hasMoved) return boxes;
  measured.x = x;
  measured.z = z;
  measured.yaw = yaw;
  measured.train = train;
  actor.footprint = null;
  const reusedBoxes = boxes ?? undefined;
  actor.boxes = serviceBoxesOf(object, actor.kind, DEFAULT_MARGIN_M, reusedBoxes);
  return actor.boxes;
}

export function footprintOf(actor: Actor): Footprint {
  const boxes = boxesOf(actor);
  if (!actor.footprint) {
    const { point, yaw } = groundPoseOf(actor.object);
    actor.footprint = serviceObstacleFootprint(point, yaw, actor.kind, boxes);
  }
  return actor.footprint;
}

export function tagOwner(root: Object3D, tags: OwnerTags): void {
  root.traverse(({ userData }) => {
    delete userData.boardingKey;
    delete userData.flightId;
    Object.assign(userData, tags);
  });
}

/**
 * Whether a vehicle or person serves an aircraft. `aircraftKey` is "parked:" and the key of the aircraft's flight, or
 * "flight:" and the id of its position reports.
 */
export function isOwnedBy({ userData }: Object3D, aircraftKey: string): boolean {
  const { boardingKey: parkedFlightKey, flightId: observedId } = userData as Partial<Record<string, string>>;
  if (parkedFlightKey !== undefined) return equalsJoined(aircraftKey, 'parked:', parkedFlightKey);
  return observedId !== undefined && equalsJoined(aircraftKey, 'flight:', observedId);
}

/** The same as `text === start + end`, but creates no new text, because it is called very often. */
const equalsJoined = (text: string, start: string, end: string): boolean =>
  text.length === start.length + end.length && text.startsWith(start) && text.endsWith(end);
