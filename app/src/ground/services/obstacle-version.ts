import type { Object3D } from 'three';
import type { PlanPoint } from '../../core/plan';

/**
 * Minimum size of a move that changes the version, and maximum distance at which it does. Paths away from an aircraft
 * end 100 m from it.
 */
const NOTICED = { withinM: 160, cellM: 2, stepRad: 0.01 };

type ObstacleVersionOptions = {
  aircraft: readonly { object: Object3D }[];
  actors: readonly { object: Object3D }[];
  isPresent(object: Object3D): boolean;
};

/**
 * Returns a text that changes when something has moved near a point. A search that has failed is repeated only after
 * such a change.
 */
export function createObstacleVersion({ aircraft, actors, isPresent }: ObstacleVersionOptions) {
  return ([x, z]: PlanPoint): string => {
    const isNear = ({ position }: Object3D) =>
      Math.abs(position.x - x) < NOTICED.withinM && Math.abs(position.z - z) < NOTICED.withinM;
    let hash = 0;
    for (const { object } of aircraft) if (isNear(object)) hash = addPoseToHash(hash, object);
    for (const { object } of actors) if (isNear(object) && isPresent(object)) hash = addPoseToHash(hash, object);
    return String(hash);
  };
}

/** Adds a value, rounded, to a hash that stays a small integer. */
export const addToHash = (hash: number, value: number): number =>
  (Math.imul(hash, 1_000_003) + Math.round(value)) & 0x3fffffff;

const addPoseToHash = (hash: number, { id, position, rotation }: Object3D): number =>
  addToHash(
    addToHash(addToHash(addToHash(hash, id), position.x / NOTICED.cellM), position.z / NOTICED.cellM),
    rotation.y / NOTICED.stepRad,
  );
