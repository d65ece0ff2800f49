import type { Camera, LOD, Mesh, Object3D } from 'three';
import { isMovingPart, partChangeCount } from '../../contracts/frozen-matrices';
import type { MeshRecord } from './mesh-records';
import type { StaticPart } from './pool';

/**
 * How often static parts of the scene are checked, in frames: each of their pooled meshes (`mesh`), and all of a part
 * (`part`).
 */
const CHECK_INTERVAL_FRAMES = { mesh: 16, part: 120 };

/** What the last reading of a static part has found. */
type PartRecord = StaticPart & {
  lastReadFrame: number;
  changeCount: number;
  /** All objects of the part, and whether each one was visible. */
  objects: Object3D[];
  wereVisible: boolean[];
  meshRecords: MeshRecord[];
  lamps: Object3D[];
  lods: LOD[];
  /** Objects in the part that move nevertheless. They are read in every frame. */
  movingObjects: Object3D[];
  unpooled: Object3D[];
  pooledObjects: Object3D[];
  toHide: Object3D[];
};

export type SceneReaderOptions = {
  /**
   * Returns the mesh's record if a pool draws the mesh in this frame. Within a static part, the pool then draws it in
   * all frames in which the part is visible.
   */
  tryDrawMesh(mesh: Mesh, part?: StaticPart): MeshRecord | undefined;
  /** Returns true if a pool draws these lamps in this frame. `lamps` is a `Points` object. */
  tryDrawLights(lamps: Object3D): boolean;
  /** Number of meshes that have had to wait for a pool in this frame. */
  getWaitingCount(): number;
};

/**
 * Separates what pools draw in a scene from what three.js must draw. Static parts are read once. Later frames only
 * check whether the same objects are visible.
 */
export function createSceneReader({ tryDrawMesh, tryDrawLights, getWaitingCount }: SceneReaderOptions) {
  const partRecords = new WeakMap<Object3D, PartRecord>();
  /** The static part that is being read. */
  let currentPart: PartRecord | undefined;
  let frame = 0;
  /** Whether this frame may still read an unchanged part again. Reading one of them in each frame is enough. */
  let canReread = false;
  let rereadAllFrom = 0;
  let viewCamera: Camera;

  // Rewritten in every frame
  const unpooled = createList();
  /** Objects that pools draw. If three.js must draw a parent of theirs, they are moved to `toHide`. */
  const pooledObjects = createList();
  const toHide = createList();

  function readObject(object: Object3D): void {
    const changeCount = currentPart ? undefined : partChangeCount(object);
    if (changeCount === undefined) classifyObject(object);
    else readStaticPart(object, changeCount);
  }

  const countMovingObjects = () => (currentPart ? currentPart.movingObjects.length : 0);

  function classifyObject(object: Object3D): void {
    // `type` is checked first, because most objects are groups, and testing for missing properties is slow
    const { type } = object;
    const unpooledBefore = unpooled.count;
    const pooledBefore = pooledObjects.count;
    const movingBefore = countMovingObjects();
    // Its `renderOrder` applies to everything below it, so three.js must draw the whole group.
    let isUnpooled = type === 'Group' && object.renderOrder !== 0;
    if (!isUnpooled) {
      if (type === 'LOD' && (object as LOD).autoUpdate) {
        (object as LOD).update(viewCamera);
        currentPart?.lods.push(object as LOD);
      }
      for (const child of object.children) {
        currentPart?.objects.push(child);
        currentPart?.wereVisible.push(child.visible);
        if (!child.visible) continue;
        if (currentPart && isMovingPart(child)) currentPart.movingObjects.push(child);
        else readObject(child);
      }
      if (type !== 'Group' && isDrawn(object) && object.layers.test(viewCamera.layers))
        isUnpooled = unpooled.count > unpooledBefore || countMovingObjects() > movingBefore || !tryPool(object);
    }
    if (isUnpooled) {
      unpooled.count = unpooledBefore; // three.js draws them as descendants of this object
      unpooled.add(object);
      for (let at = pooledBefore; at < pooledObjects.count; at++) toHide.add(pooledObjects.items[at]);
      pooledObjects.count = pooledBefore;
      if (currentPart) currentPart.movingObjects.length = movingBefore;
    } else if (unpooled.count === unpooledBefore && countMovingObjects() === movingBefore) {
      pooledObjects.count = pooledBefore;
      pooledObjects.add(object);
    }
  }

  function tryPool(object: Object3D): boolean {
    if ((object as Mesh).isMesh) {
      const meshRecord = tryDrawMesh(object as Mesh, currentPart);
      if (meshRecord) currentPart?.meshRecords.push(meshRecord);
      return meshRecord !== undefined;
    }
    const isPooledLight = 'isPoints' in object && tryDrawLights(object);
    if (isPooledLight) currentPart?.lamps.push(object);
    return isPooledLight;
  }

  function readStaticPart(object: Object3D, changeCount: number): void {
    let record = partRecords.get(object);
    if (!record) {
      record = createPartRecord();
      partRecords.set(object, record);
    }
    const isDueForReread = canReread && frame - record.lastReadFrame >= CHECK_INTERVAL_FRAMES.part;
    if (isDueForReread) canReread = false;
    const isOutdated =
      isDueForReread ||
      record.hasWaitingMeshes ||
      record.changeCount !== changeCount ||
      record.lastReadFrame < rereadAllFrom;
    if (isOutdated || !reuseRecord(record)) readStaticObjects(object, record, changeCount);
    for (const mover of record.movingObjects) readObject(mover);
  }

  function readStaticObjects(object: Object3D, record: PartRecord, changeCount: number): void {
    const { objects, wereVisible, meshRecords, lamps, lods, movingObjects } = record;
    for (const meshRecord of meshRecords) if (meshRecord.part === record) meshRecord.part = undefined;
    for (const list of [objects, wereVisible, meshRecords, lamps, lods, movingObjects]) list.length = 0;
    const waitingBefore = getWaitingCount();
    const [unpooledBefore, pooledBefore, toHideBefore] = [unpooled.count, pooledObjects.count, toHide.count];
    currentPart = record;
    try {
      classifyObject(object);
    } finally {
      currentPart = undefined;
    }
    unpooled.copy(unpooledBefore, record.unpooled);
    pooledObjects.copy(pooledBefore, record.pooledObjects);
    toHide.copy(toHideBefore, record.toHide);
    record.hasWaitingMeshes = getWaitingCount() > waitingBefore;
    record.changeCount = changeCount;
    record.lastReadFrame = record.lastShownFrame = frame;
  }

  /** Uses the results of the last read again. Returns false if the part has changed and must be read. */
  function reuseRecord(record: PartRecord): boolean {
    const { objects, wereVisible, meshRecords } = record;
    for (const lod of record.lods) lod.update(viewCamera);
    for (let at = 0; at < objects.length; at++) if (objects[at].visible !== wereVisible[at]) return false;
    for (let at = frame % CHECK_INTERVAL_FRAMES.mesh; at < meshRecords.length; at += CHECK_INTERVAL_FRAMES.mesh)
      if (tryDrawMesh(meshRecords[at].mesh, record) !== meshRecords[at]) return false;
    record.lastShownFrame = frame;
    for (const lamps of record.lamps) tryDrawLights(lamps);
    for (const object of record.unpooled) unpooled.add(object);
    for (const object of record.pooledObjects) pooledObjects.add(object);
    for (const object of record.toHide) toHide.add(object);
    return true;
  }

  return {
    /** Objects that three.js must draw, together with everything below them. */
    unpooled,
    /** Objects below the `unpooled` ones that pools draw. They must be hidden while three.js renders. */
    toHide,
    begin(camera: Camera, currentFrame: number): void {
      viewCamera = camera;
      frame = currentFrame;
      canReread = true;
      unpooled.count = toHide.count = 0;
    },
    /**
     * Makes the next frame read all static parts again, because meshes that were drawn individually may now fit into a
     * pool.
     */
    rereadAllParts(): void {
      rereadAllFrom = frame + 1;
    },
    read(object: Object3D): void {
      pooledObjects.count = 0;
      readObject(object);
    },
  };
}

const isDrawn = (object: Object3D): boolean =>
  'isMesh' in object || 'isPoints' in object || 'isLine' in object || 'isSprite' in object || 'isLight' in object;

const createPartRecord = (): PartRecord => ({
  lastShownFrame: 0,
  lastReadFrame: 0,
  changeCount: -1,
  hasWaitingMeshes: false,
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

/** A list that is refilled in every frame without allocating memory. Only its first `count` items are valid. */
function createList() {
  const list = {
    items: [] as Object3D[],
    count: 0,
    add(object: Object3D): void {
      list.items[list.count++] = object;
    },
    copy(from: number, into: Object3D[]): void {
      into.length = 0;
      for (let at = from; at < list.count; at++) into.push(list.items[at]);
    },
  };
  return list;
}
