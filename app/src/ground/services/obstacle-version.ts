import type { Object3D } from 'three';
import type { PlanPoint } from '../../core/plan';

/**
 * An obstacle counts if it is less than `withinM` metres away. It counts as moved after `cellM` metres, or a turn of
 * `stepRad` radians.
 */
const NOTICED = { withinM: 160, cellM: 2, stepRad: 0.01 };

type ObstacleVersionOptions = {
  aircraft: readonly { object: Object3D }[];
  actors: readonly { object: Object3D }[];
  isOnApron(object: Object3D): boolean;
};

/**
 * Creates a function that returns a version of the obstacles near a point: a text that changes when an aircraft, a
 * vehicle or a person there has moved. Failed path searches are repeated only after such a change.
 */
export function createObstacleVersion({ aircraft, actors, isOnApron }: ObstacleVersionOptions) {
  return ([x, z]: PlanPoint): string => {
    const isNear = ({ position }: Object3D) =>
      Math.abs(position.x - x) < NOTICED.withinM && Math.abs(position.z - z) < NOTICED.withinM;
    let hash = 0;
    for (const { object } of aircraft) if (isNear(object)) hash = addPoseToHash(hash, object);
    for (const { object } of actors) if (isNear(object) && isOnApron(object)) hash = addPoseToHash(hash, object);
    return String(hash);
  };
}

/** Adds a rounded value to a hash. The result is a small integer. */
export const addToHash = (hash: number, value: number): number =>
  (Math.imul(hash, 1_000_003) + Math.round(value)) & 0x3fffffff;

function addPoseToHash(hash: number, { id, position, rotation }: Object3D): number {
  const hashWithId = addToHash(hash, id);
  const hashWithX = addToHash(hashWithId, position.x / NOTICED.cellM);
  const hashWithPoint = addToHash(hashWithX, position.z / NOTICED.cellM);
  return addToHash(hashWithPoint, rotation.y / NOTICED.stepRad);
}
