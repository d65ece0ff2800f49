import type { Object3D } from 'three';

/**
 * What an animator remembers of a model. It stands on the model itself under a key that every copy of this code shares,
 * and not in the user data, which is cloned and written out.
 */
export function rigStore<Rig extends object>(name: string) {
  const key = Symbol.for(name);
  type Holder = Object3D & { [rig: symbol]: Rig | undefined };
  return {
    of: (model: Object3D): Rig | undefined => (model as Holder)[key],
    attach(model: Object3D, rig: Rig): Rig {
      (model as Holder)[key] = rig;
      return rig;
    },
  };
}

const MAX_STEP_S = 0.1;

/** The time by which a part moves in one frame: a long pause moves it no further than a slow frame does. */
export function animationStep(dt: number): number {
  return dt > 0 ? Math.min(dt, MAX_STEP_S) : 0; // also 0 for what is not a number
}

/** Takes a part out of the renderer's own upkeep: whoever moves it then calls `updateMatrix`. */
export function disableMatrixUpdates(part: Object3D): void {
  part.updateMatrix();
  part.matrixAutoUpdate = false;
}
