import { Object3D } from 'three';

/**
 * Works out the places of everything under `root` for the last time: what never moves costs nothing in a frame. What is
 * added later is placed in the frame after, and then rests as well.
 */
export function holdStill(root: Object3D): void {
  let isComplete = false;
  const notice = () => {
    isComplete = false;
  };
  const resting = new WeakSet<Object3D>();
  const rest = (part: Object3D) => {
    if (resting.has(part)) return;
    resting.add(part);
    part.matrixAutoUpdate = false;
    part.addEventListener('childadded', notice);
  };
  root.updateMatrixWorld = (force) => {
    if (isComplete && !force) return;
    Object3D.prototype.updateMatrixWorld.call(root, true);
    root.traverse(rest);
    isComplete = true;
  };
  root.updateMatrixWorld(true);
}

/** For the few things that move under a resting root: places one, and what it holds, where it has been put. */
export function placeAnew(part: Object3D): void {
  part.updateMatrix();
  part.updateMatrixWorld(true);
}

/** Spares the parts of a hidden object their matrices, and catches up when it shows again. */
export function restWhileHidden(object: Object3D): void {
  let behind = false;
  object.updateMatrixWorld = (force) => {
    if (object.visible) Object3D.prototype.updateMatrixWorld.call(object, force || behind);
    behind = !object.visible;
  };
}
