import type { Object3D } from 'three';

/**
 * Returns a store for the animation data of models, for example of their propellers. The data is attached to the model
 * itself under a global symbol, because userData would be cloned and exported with the model.
 */
export function createRigStore<Rig extends object>(name: string) {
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

/**
 * Returns the record in a model's userData in which an animator reports the state of its parts. It is created at the
 * first call and updated in place, so that later frames allocate nothing.
 */
export function getOrCreateState<State extends object>({ userData }: Object3D, key: string): State {
  userData[key] ??= {};
  return userData[key];
}

const MAX_STEP_S = 0.1;

/** Returns the seconds by which parts move in this frame. After a pause, they move no further than in a slow frame. */
export function animationStep(dt: number): number {
  return dt > 0 ? Math.min(dt, MAX_STEP_S) : 0; // also 0 for NaN
}

/**
 * Stops three.js from updating a part's matrix in every frame. Code that moves the part must call `updateMatrix`
 * itself.
 */
export function disableMatrixUpdates(part: Object3D): void {
  part.updateMatrix();
  part.matrixAutoUpdate = false;
}
