import type { Camera, LOD, Mesh, Object3D } from 'three';
import { isMovingPart, staticPartsVersion } from '../../contracts/frozen-matrices';
import type { StaticPart } from './batch';
import type { MeshRecord } from './mesh-records';

/** Each batched mesh of a static part is checked for changes once in this many frames. */
const MESH_CHECK_FRAMES = 16;
/** After this many frames, a static part is updated even if no change was noticed. */
const PART_UPDATE_FRAMES = 120;

/** A static part of the scene, with the objects that batches draw and those that three.js draws individually. */
type PartRecord = StaticPart & {
  /** The frame in which this record was last updated. */
  lastUpdateFrame: number;
  /** The part's `staticPartsVersion` in that frame. */
  partsVersion: number;
  /** All objects of the part, and whether each was visible in that frame. */
  objects: Object3D[];
  wereVisible: boolean[];
  meshRecords: MeshRecord[];
  lamps: Object3D[];
  lods: LOD[];
  /** Objects that move although the part is static. Each frame checks again whether batches can draw them. */
  movingObjects: Object3D[];
  /** The objects of this part in the splitter's lists of the same names, `unbatched`, `batched` and `toHide`. */
  unbatched: Object3D[];
  batched: Object3D[];
  toHide: Object3D[];
};

export type SceneSplitterOptions = {
  /**
   * Lets batches draw a mesh in this frame. Returns its record, or undefined if three.js must draw it individually. If
   * the mesh belongs to a static part, the batches draw it whenever that part is visible.
   */
  tryBatchMesh(mesh: Mesh, part?: StaticPart): MeshRecord | undefined;
  /** Lets a batch draw a `Points` object with lamps in this frame. Returns false if three.js must draw it. */
  tryBatchLamps(lamps: Object3D): boolean;
  /** Number of meshes that are drawn individually in this frame because they are not in a batch yet. */
  getWaitingCount(): number;
};

/**
 * Divides the objects of a scene into those that batches draw and those that three.js must draw individually. For
 * static parts, this is done once. Later frames only check whether the same objects are visible.
 */
export function createSceneSplitter({ tryBatchMesh, tryBatchLamps, getWaitingCount }: SceneSplitterOptions) {
  const partRecords = new WeakMap<Object3D, PartRecord>();
  /** The record that is being updated. */
  let currentPart: PartRecord | undefined;
  let frame = 0;
  /**
   * Whether this frame may still update a static part that seems unchanged. Each frame updates at most one of them, in
   * case a change was not noticed.
   */
  let canUpdateUnchangedPart = false;
  /** Records of static parts that were last updated before this frame are outdated. */
  let minUpdateFrame = 0;
  let viewCamera: Camera;

  // These lists are refilled in every frame.
  const unbatched = createList();
  const batched = createList();
  const toHide = createList();

  // Each of the following functions returns true if batches draw all objects passed to it. If not, it adds the others
  // to `unbatched`, and three.js draws them. A subtree is an object and everything below it.

  function tryBatchSubtree(root: Object3D): boolean {
    const partsVersion = currentPart ? undefined : staticPartsVersion(root);
    const isStaticPart = partsVersion !== undefined;
    return isStaticPart ? tryBatchStaticPart(root, partsVersion) : tryBatchEachObject(root);
  }

  function tryBatchEachObject(root: Object3D): boolean {
    const isGroup = root.type === 'Group';
    const isOrderedGroup = isGroup && root.renderOrder !== 0;
    if (isOrderedGroup) {
      unbatched.add(root); // three.js applies the order to everything below the group
      return false;
    }

    const unbatchedCountBefore = unbatched.count;
    const batchedCountBefore = batched.count;
    const movingCountBefore = currentPart?.movingObjects.length ?? 0;
    const areChildrenBatched = tryBatchChildren(root);
    // Groups are excluded first: most objects are groups, and `isDrawable` is slow for them.
    const mustBeDrawn = !isGroup && isDrawable(root) && root.layers.test(viewCamera.layers);
    const isSubtreeBatched = areChildrenBatched && (!mustBeDrawn || tryBatchObject(root));
    if (isSubtreeBatched) {
      // The root replaces its children in `batched`, because hiding the root hides them, too.
      batched.replaceAddedSince(batchedCountBefore, root);
    } else if (mustBeDrawn) {
      // three.js draws an object with everything below it. So the root replaces its children in `unbatched`, and its
      // batched children must be hidden.
      unbatched.replaceAddedSince(unbatchedCountBefore, root);
      batched.moveAddedSince(batchedCountBefore, toHide);
      if (currentPart) currentPart.movingObjects.length = movingCountBefore;
    }
    return isSubtreeBatched;
  }

  function tryBatchChildren(object: Object3D): boolean {
    let areAllBatched = true;
    if (object.type === 'LOD' && (object as LOD).autoUpdate) {
      (object as LOD).update(viewCamera);
      currentPart?.lods.push(object as LOD);
    }
    for (const child of object.children) {
      currentPart?.objects.push(child);
      currentPart?.wereVisible.push(child.visible);
      if (!child.visible) continue;
      if (currentPart && isMovingPart(child)) {
        currentPart.movingObjects.push(child);
        areAllBatched = false;
      } else if (!tryBatchSubtree(child)) {
        areAllBatched = false;
      }
    }
    return areAllBatched;
  }

  function tryBatchObject(object: Object3D): boolean {
    if ((object as Mesh).isMesh) {
      const meshRecord = tryBatchMesh(object as Mesh, currentPart);
      if (meshRecord) currentPart?.meshRecords.push(meshRecord);
      return meshRecord !== undefined;
    }
    const areBatchedLamps = 'isPoints' in object && tryBatchLamps(object);
    if (areBatchedLamps) currentPart?.lamps.push(object);
    return areBatchedLamps;
  }

  function tryBatchStaticPart(root: Object3D, partsVersion: number): boolean {
    let record = partRecords.get(root);
    if (!record) {
      record = createPartRecord();
      partRecords.set(root, record);
    }
    const hasChanged =
      record.isOutdated || record.partsVersion !== partsVersion || record.lastUpdateFrame < minUpdateFrame;
    const isUpdateDue = canUpdateUnchangedPart && frame - record.lastUpdateFrame >= PART_UPDATE_FRAMES;
    if (isUpdateDue) canUpdateUnchangedPart = false;
    const isDrawnAsBefore = !hasChanged && !isUpdateDue && tryDrawAsBefore(record);
    if (!isDrawnAsBefore) updatePartRecord(root, record, partsVersion);

    let areAllBatched = record.unbatched.length === 0;
    for (const object of record.movingObjects) if (!tryBatchSubtree(object)) areAllBatched = false;
    return areAllBatched;
  }

  /**
   * Sorts the objects of a static part into those that batches draw and those that three.js must draw one by one.
   * Stores the result for later frames.
   */
  function updatePartRecord(root: Object3D, record: PartRecord, partsVersion: number): void {
    clearPartRecord(record);
    const unbatchedCountBefore = unbatched.count;
    const batchedCountBefore = batched.count;
    const toHideCountBefore = toHide.count;
    const waitingCountBefore = getWaitingCount();
    currentPart = record;
    try {
      tryBatchEachObject(root);
    } finally {
      currentPart = undefined;
    }
    record.unbatched = unbatched.itemsAddedSince(unbatchedCountBefore);
    record.batched = batched.itemsAddedSince(batchedCountBefore);
    record.toHide = toHide.itemsAddedSince(toHideCountBefore);
    const hasWaitingMeshes = getWaitingCount() > waitingCountBefore;
    record.isOutdated = hasWaitingMeshes; // the next frame may add them to batches
    record.partsVersion = partsVersion;
    record.lastUpdateFrame = record.lastShownFrame = frame;
  }

  /**
   * Draws a static part as in the last frame: the same objects in batches, and the same ones individually. Returns
   * false if other objects are visible now, or if a mesh has changed.
   */
  function tryDrawAsBefore(record: PartRecord): boolean {
    const { objects, wereVisible } = record;
    for (const lod of record.lods) lod.update(viewCamera); // shows another level of detail if the camera has moved
    for (let at = 0; at < objects.length; at++) if (objects[at].visible !== wereVisible[at]) return false;
    if (!tryUpdateSomeMeshes(record)) return false;

    record.lastShownFrame = frame;
    for (const lamps of record.lamps) tryBatchLamps(lamps);
    for (const object of record.unbatched) unbatched.add(object);
    for (const object of record.batched) batched.add(object);
    for (const object of record.toHide) toHide.add(object);
    return true;
  }

  /**
   * Updates some of the batched meshes of a static part. Each frame updates different ones. Returns false if one of
   * them has left its batch.
   */
  function tryUpdateSomeMeshes(record: PartRecord): boolean {
    const { meshRecords } = record;
    for (let at = frame % MESH_CHECK_FRAMES; at < meshRecords.length; at += MESH_CHECK_FRAMES)
      if (tryBatchMesh(meshRecords[at].mesh, record) !== meshRecords[at]) return false;
    return true;
  }

  return {
    /** Objects that three.js must draw individually. It also draws everything below them, except `toHide`. */
    unbatched,
    /** Batched objects below `unbatched` ones. Hide them while three.js renders, or they are drawn twice. */
    toHide,
    startFrame(camera: Camera, currentFrame: number): void {
      viewCamera = camera;
      frame = currentFrame;
      canUpdateUnchangedPart = true;
      unbatched.count = toHide.count = 0;
    },
    /**
     * Lets the next frame check all static parts again: which meshes batches can draw, and which three.js must draw.
     */
    updateAllPartsInNextFrame(): void {
      minUpdateFrame = frame + 1;
    },
    /** Lets batches draw as much as possible of a child of the scene, and adds the rest to `unbatched`. */
    split(child: Object3D): void {
      batched.count = 0;
      tryBatchSubtree(child);
    },
  };
}

/** Whether an object itself is something to draw, or a light. Groups, for example, only hold others. */
const isDrawable = (object: Object3D): boolean =>
  'isMesh' in object || 'isPoints' in object || 'isLine' in object || 'isSprite' in object || 'isLight' in object;

const createPartRecord = (): PartRecord => ({
  lastShownFrame: 0,
  lastUpdateFrame: 0,
  partsVersion: -1,
  isOutdated: false,
  objects: [],
  wereVisible: [],
  meshRecords: [],
  lamps: [],
  lods: [],
  movingObjects: [],
  unbatched: [],
  batched: [],
  toHide: [],
});

function clearPartRecord(record: PartRecord): void {
  const { objects, wereVisible, meshRecords, lamps, lods, movingObjects } = record;
  for (const meshRecord of meshRecords) if (meshRecord.staticPart === record) meshRecord.staticPart = undefined;
  for (const list of [objects, wereVisible, meshRecords, lamps, lods, movingObjects]) list.length = 0;
}

/** A list that is refilled in every frame without allocating memory. Only its first `count` items are valid. */
function createList() {
  const list = {
    items: [] as Object3D[],
    count: 0,
    add(object: Object3D): void {
      list.items[list.count++] = object;
    },
    itemsAddedSince: (start: number): Object3D[] => list.items.slice(start, list.count),
    replaceAddedSince(start: number, object: Object3D): void {
      list.count = start;
      list.add(object);
    },
    moveAddedSince(start: number, target: { add(object: Object3D): void }): void {
      for (let at = start; at < list.count; at++) target.add(list.items[at]);
      list.count = start;
    },
  };
  return list;
}
