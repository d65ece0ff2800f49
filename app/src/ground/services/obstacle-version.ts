import type { Object3D } from 'three';
import type { PlanPoint } from '../../core/plan';

/** A failed path search is only repeated when something within this distance has moved. */
const NEARBY_M = 160;
/** Positions and directions are rounded to these units. So the version stays the same during smaller movements. */
const ROUNDED_TO = { m: 2, rad: 0.01 };

type ObstacleVersionOptions = {
  aircraft: readonly { object: Object3D }[];
  actors: readonly { object: Object3D }[];
  isPresent(object: Object3D): boolean;
};

/**
 * Creates a function that returns a version of the obstacles near a point: a text that changes when an aircraft, a
 * vehicle or a person there has moved. Failed path searches are repeated only after such a change.
 */
export function createObstacleVersionGetter({ aircraft, actors, isPresent }: ObstacleVersionOptions) {
  return function getObstacleVersion([x, z]: PlanPoint): string {
    const isNear = ({ position }: Object3D) =>
      Math.abs(position.x - x) < NEARBY_M && Math.abs(position.z - z) < NEARBY_M;
    let hash = 0;
    for (const { object } of aircraft) if (isNear(object)) hash = addPoseToHash(hash, object);
    for (const { object } of actors) if (isNear(object) && isPresent(object)) hash = addPoseToHash(hash, object);
    return String(hash);
  };
}

/**
 * Adds a rounded value to a hash. The result stays below 2 ** 30, so that JavaScript engines store it as an integer.
 */
export const addToHash = (hash: number, value: number): number =>
  (Math.imul(hash, 1_000_003) + Math.round(value)) & 0x3fffffff;

function addPoseToHash(hash: number, { id, position, rotation }: Object3D): number {
  const hashWithId = addToHash(hash, id);
  const hashWithX = addToHash(hashWithId, position.x / ROUNDED_TO.m);
  const hashWithPoint = addToHash(hashWithX, position.z / ROUNDED_TO.m);
  return addToHash(hashWithPoint, rotation.y / ROUNDED_TO.rad);
}
