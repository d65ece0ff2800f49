import { Matrix4, Object3D } from 'three';

const IDENTITY = new Matrix4();

/** For each frozen root (an object passed to `freezeMatrices`), how often the list of its static parts has changed. */
const staticPartsVersions = new WeakMap<Object3D, number>();
const movingParts = new WeakSet<Object3D>();

/**
 * Version of the list of static parts below an object that was passed to `freezeMatrices`. It changes when a part is
 * added, removed or begins to move. Undefined for other objects.
 */
export const staticPartsVersion = (root: Object3D): number | undefined => staticPartsVersions.get(root);

/** Changes the root's `staticPartsVersion`, so that code with a list of the static parts creates it again. */
function invalidateStaticPartLists(root: Object3D): void {
  staticPartsVersions.set(root, (staticPartsVersions.get(root) ?? 0) + 1);
}

/** Whether an object moves although `freezeMatrices` has made the other parts of its model static. */
export const isMovingPart = (object: Object3D): boolean => movingParts.has(object);

/**
 * Makes everything under `root` static: its matrices are computed once and cost no time in later frames. Parts that are
 * added later get their matrices in the next frame and are then static as well.
 */
export function freezeMatrices(root: Object3D): void {
  let areAllPartsFrozen = false;
  const onPartAdded = () => {
    areAllPartsFrozen = false;
    invalidateStaticPartLists(root);
  };
  const onPartRemoved = () => invalidateStaticPartLists(root);
  invalidateStaticPartLists(root);
  const frozenParts = new WeakSet<Object3D>();
  const freezePart = (part: Object3D) => {
    if (frozenParts.has(part)) return;
    frozenParts.add(part);
    part.matrixAutoUpdate = false;
    part.addEventListener('childadded', onPartAdded);
    part.addEventListener('childremoved', onPartRemoved);
  };
  /**
   * A parent that computes its matrices in every frame passes `force` to this root. The root then recomputes its own
   * only if it has really moved.
   */
  const hasMoved = createMovementCheck(root);
  root.updateMatrixWorld = (force) => {
    if (areAllPartsFrozen && !(force && hasMoved())) return;
    Object3D.prototype.updateMatrixWorld.call(root, true);
    root.traverse(freezePart);
    hasMoved(); // stores the present position for the next comparison
    areAllPartsFrozen = true;
  };
  root.updateMatrixWorld(true);
}

/**
 * Updates the matrices of a part that has moved, and of its children. Needed below an object that was passed to
 * `freezeMatrices`, where three.js no longer does so.
 */
export function updatePartMatrices(part: Object3D): void {
  if (!movingParts.has(part)) markAsMoving(part);
  part.updateMatrix();
  part.updateMatrixWorld(true);
}

/** Marks a part as moving, and invalidates the lists of static parts that may still contain it. */
function markAsMoving(part: Object3D): void {
  movingParts.add(part);
  for (let object: Object3D | null = part; object; object = object.parent) {
    const isFrozenRoot = staticPartsVersions.has(object);
    if (isFrozenRoot) invalidateStaticPartLists(object);
  }
}

/**
 * Updates the matrices of an object's parts only when the object or the part itself has moved. By default three.js
 * computes them in every frame. Suits objects that rarely move.
 */
export function updateMatricesOnlyWhenMoved(object: Object3D): void {
  const hasMoved = createMovementCheck(object);
  object.updateMatrixWorld = () => {
    object.updateMatrix();
    if (hasMoved()) Object3D.prototype.updateMatrixWorld.call(object, true);
    else for (const part of object.children) part.updateMatrixWorld();
  };
}

/** Returns a function that reports whether an object has moved since the previous call. */
function createMovementCheck(object: Object3D): () => boolean {
  const lastMatrix = new Matrix4().multiplyScalar(0); // differs from every object's matrix
  const lastParentMatrix = new Matrix4();
  return () => {
    const parent = object.parent?.matrixWorld ?? IDENTITY;
    if (lastMatrix.equals(object.matrix) && lastParentMatrix.equals(parent)) return false;
    lastMatrix.copy(object.matrix);
    lastParentMatrix.copy(parent);
    return true;
  };
}

/**
 * Skips the matrices of an object's parts while the object is hidden, and updates them when it becomes visible again.
 */
export function updateMatricesOnlyWhileVisible(object: Object3D): void {
  let wasHidden = false;
  object.updateMatrixWorld = (force) => {
    if (object.visible) Object3D.prototype.updateMatrixWorld.call(object, force || wasHidden);
    wasHidden = !object.visible;
  };
}
