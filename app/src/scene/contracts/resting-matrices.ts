import { Matrix4, Object3D } from 'three';

const NO_PLACE = new Matrix4();

/** How often what `freezeMatrices` was called for has changed. */
const partChanges = new WeakMap<Object3D, number>();
const movers = new WeakSet<Object3D>();

/**
 * A number that changes when a resting root gets or loses a part, or one of them begins to move. Undefined for all that
 * is no such root.
 */
export const partChangesOf = (root: Object3D): number | undefined => partChanges.get(root);

/** Whether an object moves though it is a part of a resting root. */
export const isMover = (object: Object3D): boolean => movers.has(object);

/**
 * Works out the places of everything under `root` for the last time: what never moves costs nothing in a frame. What is
 * added later is placed in the frame after, and then rests as well.
 */
export function freezeMatrices(root: Object3D): void {
  let isComplete = false;
  const count = () => void partChanges.set(root, (partChanges.get(root) ?? 0) + 1);
  const notice = () => {
    isComplete = false;
    count();
  };
  count();
  const resting = new WeakSet<Object3D>();
  const rest = (part: Object3D) => {
    if (resting.has(part)) return;
    resting.add(part);
    part.matrixAutoUpdate = false;
    part.addEventListener('childadded', notice);
    part.addEventListener('childremoved', count);
  };
  /** A parent that works out its own place in every frame forces its parts to follow, moved or not. */
  const hasMoved = watchPlace(root);
  root.updateMatrixWorld = (force) => {
    if (isComplete && !(force && hasMoved())) return;
    Object3D.prototype.updateMatrixWorld.call(root, true);
    root.traverse(rest);
    hasMoved(); // no more
    isComplete = true;
  };
  root.updateMatrixWorld(true);
}

/** For the few things that move under a resting root: places one, and what it holds, where it has been put. */
export function placeAnew(part: Object3D): void {
  if (!movers.has(part)) {
    movers.add(part);
    for (let root: Object3D | null = part; root; root = root.parent) {
      const changes = partChanges.get(root);
      if (changes !== undefined) partChanges.set(root, changes + 1);
    }
  }
  part.updateMatrix();
  part.updateMatrixWorld(true);
}

/**
 * For what mostly stands: its parts follow only when it has moved. One that moves by itself still does. Without this the
 * toolkit places all of them anew in every frame.
 */
export function followMoves(object: Object3D): void {
  const hasMoved = watchPlace(object);
  object.updateMatrixWorld = () => {
    object.updateMatrix();
    if (hasMoved()) Object3D.prototype.updateMatrixWorld.call(object, true);
    else for (const part of object.children) part.updateMatrixWorld();
  };
}

/** Tells whether an object has another place than when it was last asked. */
function watchPlace(object: Object3D): () => boolean {
  const at = new Matrix4().multiplyScalar(0); // no object's place
  const by = new Matrix4();
  return () => {
    const parent = object.parent?.matrixWorld ?? NO_PLACE;
    if (at.equals(object.matrix) && by.equals(parent)) return false;
    at.copy(object.matrix);
    by.copy(parent);
    return true;
  };
}

/** Spares the parts of a hidden object their matrices, and catches up when it shows again. */
export function skipMatricesWhileHidden(object: Object3D): void {
  let behind = false;
  object.updateMatrixWorld = (force) => {
    if (object.visible) Object3D.prototype.updateMatrixWorld.call(object, force || behind);
    behind = !object.visible;
  };
}
