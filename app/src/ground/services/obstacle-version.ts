import type { Object3D } from 'three';
import type { PlanPoint } from '../../core/plan';

/**
 * Which moves count as a change: those by more than `cellM` metres or `stepRad` radians, within `withinM` metres of the
 * given point. That covers all paths away from an aircraft, which end 100 m from it.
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
