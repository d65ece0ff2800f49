import type { Camera, LOD, Mesh, Object3D } from 'three';
import { isMovingPart, staticPartsVersion } from '../../contracts/frozen-matrices';
import type { MeshRecord } from './mesh-records';
import type { StaticPart } from './pool';

/**
 * Intervals at which a static part is checked for changes, in frames: its pooled meshes (`mesh`), and everything in it
 * (`part`).
 */
const CHECK_INTERVAL_FRAMES = { mesh: 16, part: 120 };

/** A static part of the scene as it was when its objects were last assigned to pools and three.js. */
type PartRecord = StaticPart & {
  lastAssignedFrame: number;
  /** The part's `staticPartsVersion` at that time. */
  partsVersion: number;
  /** All objects of the part. */
  objects: Object3D[];
  /** Whether each of `objects` was visible. */
  wereVisible: boolean[];
  meshRecords: MeshRecord[];
  lamps: Object3D[];
  lods: LOD[];
  /** Objects in the part that move nevertheless. They are assigned in every frame. */
  movingObjects: Object3D[];
  /** What the part has added to the reader's lists of the same names. */
  unpooled: Object3D[];
  pooledObjects: Object3D[];
  toHide: Object3D[];
};

export type SceneReaderOptions = {
  /**
   * Returns the mesh's record if a pool draws the mesh in this frame. Within a static part, the pool then draws it in
   * all frames in which the part is visible.
   */
  tryShowInPools(mesh: Mesh, part?: StaticPart): MeshRecord | undefined;
  /** Returns true if a pool draws these lamps in this frame. `lamps` is a `Points` object. */
  tryDrawLights(lamps: Object3D): boolean;
  /** Number of meshes that have had to wait for a pool in this frame. */
  getWaitingCount(): number;
};

/**
 * Assigns each object of a scene to the pools or to three.js, which then draw it. For static parts this is done once.
 * Later frames only check whether the same objects are visible.
 */
export function createSceneReader({ tryShowInPools, tryDrawLights, getWaitingCount }: SceneReaderOptions) {
  const partRecords = new WeakMap<Object3D, PartRecord>();
  /** The static part whose objects are being assigned. */
  let currentPart: PartRecord | undefined;
  let frame = 0;
  /**
   * Unchanged static parts are assigned again from time to time, in case a change was missed, but only one of them in
   * each frame. False once this frame has done so.
   */
  let canCheckAnotherPart = false;
  /** Parts that were last assigned before this frame are out of date. */
  let minAssignedFrame = 0;
  let viewCamera: Camera;

  // These lists are refilled in every frame.
  const unpooled = createList();
  /** Objects that pools draw. If three.js must draw a parent of theirs, they are moved to `toHide`. */
  const pooledObjects = createList();
  const toHide = createList();

  // The `assign…` functions decide for each object whether a pool or three.js draws it. They return true if pools draw
  // all objects that they were given. A subtree is an object and everything below it.

  function assignSubtree(root: Object3D): boolean {
    const partsVersion = currentPart ? undefined : staticPartsVersion(root);
    const isStaticPart = partsVersion !== undefined;
    return isStaticPart ? assignStaticPart(root, partsVersion) : assignEachObject(root);
  }

  function assignEachObject(root: Object3D): boolean {
    const isGroup = root.type === 'Group';
    const isOrderedGroup = isGroup && root.renderOrder !== 0;
    if (isOrderedGroup) {
      unpooled.add(root); // three.js applies the order to everything below the group
      return false;
    }

    const unpooledCountBefore = unpooled.count;
    const pooledCountBefore = pooledObjects.count;
    const movingCountBefore = currentPart?.movingObjects.length ?? 0;
    const areChildrenPooled = assignChildren(root);
    // Groups are excluded first: most objects are groups, and `isRelevantToRenderer` is slow for them.
    const isRendered = !isGroup && isRelevantToRenderer(root) && root.layers.test(viewCamera.layers);
    const isSubtreePooled = areChildrenPooled && (!isRendered || tryPool(root));
    if (isSubtreePooled) {
      pooledObjects.replaceAddedSince(pooledCountBefore, root); // hiding it hides its children
    } else if (isRendered) {
      // three.js draws the whole subtree, so what the children have added to the lists does not apply.
      unpooled.replaceAddedSince(unpooledCountBefore, root);
      pooledObjects.moveAddedSince(pooledCountBefore, toHide);
      if (currentPart) currentPart.movingObjects.length = movingCountBefore;
    }
    return isSubtreePooled;
  }

  function assignChildren(object: Object3D): boolean {
    let areAllPooled = true;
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
        areAllPooled = false;
      } else if (!assignSubtree(child)) {
        areAllPooled = false;
      }
    }
    return areAllPooled;
  }

  function tryPool(object: Object3D): boolean {
    if ((object as Mesh).isMesh) {
      const meshRecord = tryShowInPools(object as Mesh, currentPart);
      if (meshRecord) currentPart?.meshRecords.push(meshRecord);
      return meshRecord !== undefined;
    }
    const arePooledLamps = 'isPoints' in object && tryDrawLights(object);
    if (arePooledLamps) currentPart?.lamps.push(object);
    return arePooledLamps;
  }

  function assignStaticPart(root: Object3D, partsVersion: number): boolean {
    let record = partRecords.get(root);
    if (!record) {
      record = createPartRecord();
      partRecords.set(root, record);
    }
    const isCheckDue = canCheckAnotherPart && frame - record.lastAssignedFrame >= CHECK_INTERVAL_FRAMES.part;
    if (isCheckDue) canCheckAnotherPart = false;
    const isOutdated =
      record.mustReassign || record.partsVersion !== partsVersion || record.lastAssignedFrame < minAssignedFrame;
    const isDrawnAsBefore = !isCheckDue && !isOutdated && tryDrawAsBefore(record);
    if (!isDrawnAsBefore) updatePartRecord(root, record, partsVersion);

    let areAllPooled = record.unpooled.length === 0;
    for (const object of record.movingObjects) if (!assignSubtree(object)) areAllPooled = false;
    return areAllPooled;
  }

  /** Assigns all objects of a static part, and stores the results for later frames. */
  function updatePartRecord(root: Object3D, record: PartRecord, partsVersion: number): void {
    clearPartRecord(record);
    const unpooledCountBefore = unpooled.count;
    const pooledCountBefore = pooledObjects.count;
    const toHideCountBefore = toHide.count;
    const previousWaitingCount = getWaitingCount();
    currentPart = record;
    try {
      assignEachObject(root);
    } finally {
      currentPart = undefined;
    }
    record.unpooled = unpooled.itemsAddedSince(unpooledCountBefore);
    record.pooledObjects = pooledObjects.itemsAddedSince(pooledCountBefore);
    record.toHide = toHide.itemsAddedSince(toHideCountBefore);
    record.mustReassign = getWaitingCount() > previousWaitingCount;
    record.partsVersion = partsVersion;
    record.lastAssignedFrame = record.lastShownFrame = frame;
  }

  /**
   * Draws a static part as it was last assigned. Returns false if other objects are visible now, or if pools
   * no longer draw the same meshes.
   */
  function tryDrawAsBefore(record: PartRecord): boolean {
    const { objects, wereVisible } = record;
    for (const lod of record.lods) lod.update(viewCamera); // shows another level of detail if the camera has moved
    for (let at = 0; at < objects.length; at++) if (objects[at].visible !== wereVisible[at]) return false;
    if (!areMeshesStillPooled(record)) return false;

    record.lastShownFrame = frame;
    for (const lamps of record.lamps) tryDrawLights(lamps);
    for (const object of record.unpooled) unpooled.add(object);
    for (const object of record.pooledObjects) pooledObjects.add(object);
    for (const object of record.toHide) toHide.add(object);
    return true;
  }

  /** Checks only some of the meshes in each frame. */
  function areMeshesStillPooled(record: PartRecord): boolean {
    const { meshRecords } = record;
    const firstChecked = frame % CHECK_INTERVAL_FRAMES.mesh;
    for (let at = firstChecked; at < meshRecords.length; at += CHECK_INTERVAL_FRAMES.mesh)
      if (tryShowInPools(meshRecords[at].mesh, record) !== meshRecords[at]) return false;
    return true;
  }

  return {
    /** Objects that three.js must draw, together with everything below them. */
    unpooled,
    /**
     * Pooled objects that lie below `unpooled` ones. They must be hidden while three.js renders, or they would be drawn
     * twice.
     */
    toHide,
    begin(camera: Camera, currentFrame: number): void {
      viewCamera = camera;
      frame = currentFrame;
      canCheckAnotherPart = true;
      unpooled.count = toHide.count = 0;
    },
    /**
     * Makes the next frame assign all static parts again, because meshes that were drawn individually may now fit into
     * a pool.
     */
    reassignAllParts(): void {
      minAssignedFrame = frame + 1;
    },
    assign(object: Object3D): void {
      pooledObjects.count = 0;
      assignSubtree(object);
    },
  };
}

/** Whether three.js handles an object when it renders. Groups, for example, only hold others. */
const isRelevantToRenderer = (object: Object3D): boolean =>
  'isMesh' in object || 'isPoints' in object || 'isLine' in object || 'isSprite' in object || 'isLight' in object;

const createPartRecord = (): PartRecord => ({
  lastShownFrame: 0,
  lastAssignedFrame: 0,
  partsVersion: -1,
  mustReassign: false,
  objects: [],
  wereVisible: [],
  meshRecords: [],
  lamps: [],
  lods: [],
  movingObjects: [],
  unpooled: [],
  pooledObjects: [],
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
