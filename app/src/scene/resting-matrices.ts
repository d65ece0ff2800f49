import { Object3D } from 'three';

/**
 * Works out the places of everything under `root` for the last time: what never moves costs no matrices in a frame.
 * What is added later moves as usual.
 */
export function holdStill(root: Object3D): void {
  root.updateMatrixWorld(true);
  root.traverse((part) => {
    part.matrixAutoUpdate = false;
  });
}

/** Spares the parts of a hidden object their matrices, and catches up when it shows again. */
export function restWhileHidden(object: Object3D): void {
  let behind = false;
  object.updateMatrixWorld = (force) => {
    if (object.visible) Object3D.prototype.updateMatrixWorld.call(object, force || behind);
    behind = !object.visible;
  };
}
