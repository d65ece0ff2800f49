import {
  type BufferGeometry,
  type Camera,
  Group,
  type Mesh,
  type Object3D,
  type Scene,
  type WebGLRenderer,
} from 'three';
import { yieldToMain } from '../../../runtime/page/yield-to-main';
import { createSoftLightPool } from '../../blocks/lights/soft-light-pool';
import { initializePrograms } from '../programs-ahead';
import { type Batch, createBatch, lastShownFrameOf, type StaticPart } from './batch';
import { createCameraView, NOT_TESTED } from './camera-view';
import { moveUnlitSpotlightsToEnd } from './light-order';
import {
  areMaterialsAndGeometryUnchanged,
  createMeshRecord,
  isBatchable,
  type MeshRecord,
  type Submesh,
  shapeVersionOf,
} from './mesh-records';
import { createSceneSplitter } from './scene-splitter';
import type { StoredShape } from './shape-store';
import { asInstancedMesh, type BufferSize, bufferSizeOf } from './shapes';

/**
 * Maximum time for adding meshes to batches in one frame, milliseconds. The remaining meshes are drawn individually
 * until later frames, which is no slower than without batches.
 */
const FRAME_BUDGET_MS = 2;
/** A mesh whose `changeCount` has reached this number is drawn individually. */
const MAX_CHANGES = 3;
const CLEANUP_INTERVAL_FRAMES = 120;

export type SceneBatcher = ReturnType<typeof createSceneBatcher>;

/**
 * Draws the many small meshes of a scene with a few draw calls. A batch is one large mesh that contains copies of many
 * small ones. Other code can move, hide, recolour and remove the small meshes as usual, because the scene is read again
 * in every frame. three.js draws only the batches, and the objects that fit into none.
 */
export function createSceneBatcher(scene: Scene, { clock = () => performance.now() } = {}) {
  const batchGroup = new Group();
  batchGroup.name = 'Draw pools';
  batchGroup.updateMatrixWorld = () => {}; // batches never move
  const lamps = createSoftLightPool();
  batchGroup.add(lamps.points);
  scene.add(batchGroup);

  const meshRecords = new WeakMap<Object3D, MeshRecord>();
  const batchedRecords = new Set<MeshRecord>();
  /** Batches by `batchKey`. A key gets another batch when its first one is full. */
  const batches = new Map<string, Batch[]>();
  /**
   * Id of the first mesh with each `batchKey`. It is drawn individually until a second mesh can share a batch with it.
   * Only for materials that are not mixable (see `isMixableMaterial`).
   */
  const firstMeshIds = new Map<string, number>();
  /** Sizes with which new batches are created, by `batchKey`. Growing later would copy all that a batch contains. */
  let expectedSizes: Map<string, BufferSize> | undefined;
  /** Whether full batches may grow. This takes long, so it is allowed only before the first frame. */
  let canBatchesGrow = false;
  const cameraView = createCameraView();
  let frame = 0;
  /** Time that this frame may still spend on adding meshes to batches, milliseconds. */
  let remainingMs = 0;
  /** Number of meshes that are not yet drawn as they should be, because their batches are not ready. */
  let waitingCount = 0;
  /**
   * Geometries that batches have copied or will copy. Their own GPU buffers are freed when no mesh waits for its batch
   * any more. Until then, three.js may still need them.
   */
  const geometriesToFree = new Set<BufferGeometry>();
  /** New batches in this frame whose shader programs must be compiled. */
  const batchesToCompile: Batch[] = [];
  let compilesNewBatches = false;

  /** Does some work, and subtracts its duration from this frame's remaining time. */
  function runOnBudget<Result>(work: () => Result): Result {
    const startedAt = clock();
    const result = work();
    remainingMs -= clock() - startedAt;
    return result;
  }

  // ── Batches ──

  function findOrCreateBatch(record: MeshRecord, submesh: Submesh): Batch {
    const { batchKey, range } = submesh;
    const shapeKey = shapeKeyOf(record, submesh);
    const size = bufferSizeOf(record.mesh, range);
    const batchWithRoom = batches.get(batchKey)?.find((batch) => batch.hasRoomFor(shapeKey, size, canBatchesGrow));
    if (batchWithRoom) return batchWithRoom;
    const isFirstMeshDrawnIndividually = firstMeshIds.has(batchKey);
    if (isFirstMeshDrawnIndividually) splitter.updateAllPartsInNextFrame(); // so that it joins the new batch
    return addBatch(record.mesh, submesh);
  }

  /** Creates a batch for this submesh and for later ones with the same `batchKey`. */
  function addBatch(mesh: Mesh, { batchKey, assignedMaterial, hasMixableMaterial }: Submesh): Batch {
    const batch = createBatch(assignedMaterial, hasMixableMaterial, expectedSizes?.get(batchKey));
    Object.assign(batch.mesh, { receiveShadow: mesh.receiveShadow, renderOrder: mesh.renderOrder });
    // If the material is not mixable, `batchKey` contains the matrix. So all meshes of the batch have the same one.
    if (!hasMixableMaterial) batch.mesh.matrixWorld.copy(mesh.matrixWorld);
    batches.set(batchKey, [...(batches.get(batchKey) ?? []), batch]);
    batchGroup.add(batch.mesh);
    if (compilesNewBatches) {
      batch.isReady = false;
      batchesToCompile.push(batch);
    }
    return batch;
  }

  /** Compiles a batch's shader program in the background. Otherwise its first draw would block the main thread. */
  async function compileBatch(batch: Batch, renderer: WebGLRenderer, camera: Camera): Promise<void> {
    await yieldToMain(); // three.js is still rendering the current frame
    try {
      await renderer.compileAsync(batch.mesh, camera, scene);
      await initializePrograms(renderer);
    } finally {
      batch.isReady = true;
    }
  }

  // ── Adding meshes to batches, and removing them ──

  /**
   * Returns whether batches should draw the mesh. If its material cannot be mixed with others, a batch is worthwhile
   * only when a second mesh has the same material.
   */
  function checkIfWorthBatching(record: MeshRecord): boolean {
    if (!isBatchable(record)) return false;
    if (record.isBatched) return true;
    for (const { hasMixableMaterial, batchKey } of record.submeshes)
      if (!hasMixableMaterial && checkIfFirstMesh(record.mesh, batchKey)) return false;
    return true;
  }

  /** Returns whether no other mesh has had this `batchKey` yet, and remembers the mesh as the first one. */
  function checkIfFirstMesh({ id }: Mesh, batchKey: string): boolean {
    if (batches.has(batchKey)) return false;
    if (!firstMeshIds.has(batchKey)) firstMeshIds.set(batchKey, id);
    return firstMeshIds.get(batchKey) === id;
  }

  /** Adds the mesh to its batches if this frame has time left. Returns true if they can draw it. */
  function tryAddToBatches(record: MeshRecord): boolean {
    if (!record.isBatched) {
      if (remainingMs <= 0) return false;
      runOnBudget(() => addToBatches(record));
    }
    return tryFinishCopying(record);
  }

  function addToBatches(record: MeshRecord): void {
    const { mesh } = record;
    geometriesToFree.add(mesh.geometry);
    for (const submesh of record.submeshes) {
      const { attributes, range } = submesh;
      const shape = { mesh, geometry: mesh.geometry, attributes, range };
      submesh.item = findOrCreateBatch(record, submesh).add(record, shapeKeyOf(record, submesh), shape);
    }
    record.isBatched = true;
    batchedRecords.add(record);
    updatePlacement(record);
  }

  /** Copies the next parts of a mesh into its batches. Returns true when they have everything and can draw it. */
  function tryFinishCopying({ submeshes }: MeshRecord): boolean {
    for (const { item } of submeshes) {
      const isCopied = continueCopy(item!.shape);
      if (!isCopied || !item!.batch.isReady) return false;
    }
    return true;
  }

  /** Continues to copy a shape for as long as this frame has time. Returns true when the copy is complete. */
  function continueCopy(shape: StoredShape): boolean {
    while (shape.pendingCopy && remainingMs > 0) {
      const { done: isComplete } = runOnBudget(() => shape.pendingCopy!.next());
      if (isComplete) shape.pendingCopy = undefined;
    }
    return !shape.pendingCopy;
  }

  function removeFromBatches(record: MeshRecord): void {
    for (const submesh of record.submeshes) {
      if (submesh.item) submesh.item.batch.remove(submesh.item);
      delete submesh.item;
    }
    record.isBatched = false;
    batchedRecords.delete(record);
    if (record.staticPart) record.staticPart.isOutdated = true; // three.js may have to draw this mesh now
    if (record.replacement) removeFromBatches(record.replacement);
    delete record.replacement;
  }

  /** Records that three.js draws the mesh in this frame, although a batch will draw it later. */
  function noteWaitingMesh(mesh: Mesh): void {
    waitingCount++;
    geometriesToFree.add(mesh.geometry);
  }

  // ── Keeping records of meshes up to date ──

  /** Updates everything that depends on where a batched mesh is. */
  function updatePlacement(record: MeshRecord): void {
    const { mesh, submeshes } = record;
    const boundsOwner = asInstancedMesh(mesh) ?? mesh.geometry;
    if (!boundsOwner.boundingSphere) boundsOwner.computeBoundingSphere();
    record.matrix.copy(mesh.matrixWorld);
    record.bounds.copy(boundsOwner.boundingSphere!).applyMatrix4(record.matrix);
    if (!mesh.frustumCulled) record.bounds.radius = Number.POSITIVE_INFINITY;
    record.cameraVisibility.viewId = record.sunVisibility.viewId = NOT_TESTED;
    // Only batches of mixable materials store a matrix for each item. In others, all items have the matrix of the batch
    // (see `addBatch`).
    for (const { item, hasMixableMaterial } of submeshes)
      if (hasMixableMaterial) item!.batch.mesh.setMatrixAt(item!.id, record.matrix);
  }

  /**
   * Whether the mesh can stay in its batches when it moves. Only batches of mixable materials store a matrix for each
   * item.
   */
  function canMoveInBatches({ submeshes }: MeshRecord): boolean {
    for (const { hasMixableMaterial } of submeshes) if (!hasMixableMaterial) return false;
    return true;
  }

  /**
   * Returns an up-to-date record of the mesh. Returns undefined if three.js must draw the mesh individually, at least
   * in this frame.
   */
  function getUpToDateRecord(mesh: Mesh): MeshRecord | undefined {
    const record = meshRecords.get(mesh);
    if (!record) return createRecordIfTimeRemains(mesh);
    const changesTooOften = record.changeCount >= MAX_CHANGES;
    if (changesTooOften) return undefined;
    if (!areMaterialsAndGeometryUnchanged(record)) return replaceOutdatedRecord(record);
    const cannotBeBatched = record.submeshes.length === 0;
    if (cannotBeBatched) return undefined;

    const hasMoved = !record.matrix.equals(mesh.matrixWorld);
    const isShapeRewritten = record.shapeVersion !== shapeVersionOf(record);
    const mustCopyAgain = isShapeRewritten || (hasMoved && !canMoveInBatches(record));
    if (mustCopyAgain) {
      removeFromBatches(record);
      return createRecordIfTimeRemains(mesh, record.changeCount + 1);
    }
    if (hasMoved && record.isBatched) updatePlacement(record);
    return record;
  }

  /** Returns undefined if the mesh must be drawn individually: in this frame, or always if it changes too often. */
  function createRecordIfTimeRemains(mesh: Mesh, changeCount = 0): MeshRecord | undefined {
    if (remainingMs <= 0) {
      noteWaitingMesh(mesh);
      return undefined;
    }
    const record = runOnBudget(() => createMeshRecord(mesh, changeCount));
    meshRecords.set(mesh, record);
    return changeCount < MAX_CHANGES ? record : undefined;
  }

  function replaceOutdatedRecord(record: MeshRecord): MeshRecord | undefined {
    const { mesh, geometry, changeCount } = record;
    const hasSameGeometry = mesh.geometry === geometry;
    if (hasSameGeometry && record.isBatched) return moveToMatchingBatches(record);
    if (!hasSameGeometry) removeFromBatches(record);
    return createRecordIfTimeRemains(mesh, changeCount);
  }

  /**
   * Moves a mesh whose materials have changed to batches that match them. Until these are ready, the present batches
   * draw it with its old materials. Returns the record that is drawn in this frame.
   */
  function moveToMatchingBatches(drawnRecord: MeshRecord): MeshRecord {
    if (remainingMs <= 0) return keepOldMaterials(drawnRecord);
    const { mesh, changeCount, replacement: earlierReplacement } = drawnRecord;
    const canUseEarlier = earlierReplacement !== undefined && areMaterialsAndGeometryUnchanged(earlierReplacement);
    const replacement = canUseEarlier ? earlierReplacement : runOnBudget(() => createMeshRecord(mesh, changeCount));
    const canBeDrawn = !checkIfWorthBatching(replacement) || tryAddToBatches(replacement);
    if (earlierReplacement && !canUseEarlier) removeFromBatches(earlierReplacement);
    if (canBeDrawn) return replaceRecord(drawnRecord, replacement);
    drawnRecord.replacement = replacement;
    return keepOldMaterials(drawnRecord);
  }

  /**
   * Draws a mesh with its old materials in this frame. Drawing it individually with the new ones would block the main
   * thread, because their shader program would have to be compiled at once.
   */
  function keepOldMaterials(record: MeshRecord): MeshRecord {
    waitingCount++;
    updatePlacement(record);
    return record;
  }

  function replaceRecord(oldRecord: MeshRecord, newRecord: MeshRecord): MeshRecord {
    delete oldRecord.replacement; // otherwise `removeFromBatches` would remove the new record as well
    removeFromBatches(oldRecord);
    if (newRecord.isBatched) updatePlacement(newRecord); // the mesh may have moved in the meantime
    meshRecords.set(oldRecord.mesh, newRecord);
    return newRecord;
  }

  // ── Every frame ──

  /** Lets batches draw the mesh in this frame. Returns its record, or undefined if three.js must draw it. */
  function tryBatchMesh(mesh: Mesh, staticPart?: StaticPart): MeshRecord | undefined {
    const record = getUpToDateRecord(mesh);
    if (!record || !checkIfWorthBatching(record)) return undefined;
    if (!tryAddToBatches(record)) {
      noteWaitingMesh(mesh);
      return undefined;
    }
    for (const { item, material } of record.submeshes)
      item!.batch.updateMaterialValues(item!, material, mesh.receiveShadow);
    record.lastShownFrame = frame;
    record.staticPart = staticPart;
    record.castsShadow = mesh.castShadow;
    return record;
  }

  const splitter = createSceneSplitter({
    tryBatchMesh,
    tryBatchLamps: lamps.tryAdd,
    getWaitingCount: () => waitingCount,
  });

  function updateBatches(camera: Camera, budgetMs: number): void {
    if (waitingCount === 0) freeCopiedGeometries();
    remainingMs = budgetMs;
    waitingCount = 0;
    frame += 1;
    if (frame % CLEANUP_INTERVAL_FRAMES === 0) {
      removeMeshesOutsideScene();
      deleteEmptyBatches();
    }
    cameraView.setCamera(camera);
    lamps.begin();
    splitter.startFrame(camera, frame);
    for (const child of scene.children) if (child.visible && child !== batchGroup) splitter.split(child);
    lamps.end();
    for (const batchesOfKey of batches.values())
      for (const batch of batchesOfKey) batch.listVisibleItems(frame, cameraView);
  }

  function freeCopiedGeometries(): void {
    for (const geometry of geometriesToFree) geometry.dispose();
    geometriesToFree.clear();
  }

  function removeMeshesOutsideScene(): void {
    for (const record of batchedRecords) {
      const wasShownRecently = lastShownFrameOf(record) >= frame - 1;
      if (wasShownRecently) continue;
      let root: Object3D = record.mesh;
      while (root.parent) root = root.parent;
      if (root !== scene) removeFromBatches(record);
    }
  }

  function deleteEmptyBatches(): void {
    for (const [key, batchesOfKey] of batches) {
      const usedBatches = batchesOfKey.filter((batch) => !batch.isEmpty());
      if (usedBatches.length === batchesOfKey.length) continue;
      for (const batch of batchesOfKey) if (batch.isEmpty()) batch.dispose();
      if (usedBatches.length > 0) batches.set(key, usedBatches);
      else batches.delete(key);
    }
    for (const key of firstMeshIds.keys()) if (!batches.has(key)) firstMeshIds.delete(key);
  }

  function prepareFrame(renderer: WebGLRenderer, camera: Camera): void {
    compilesNewBatches = 'compileAsync' in renderer;
    updateBatches(camera, FRAME_BUDGET_MS);
    for (const batch of batchesToCompile.splice(0))
      compileBatch(batch, renderer, camera).catch((cause) =>
        console.warn('Could not compile a shader program in advance', cause),
      );
    replaceSceneChildren();
  }

  scene.onBeforeRender = (renderer, _scene, camera) => prepareFrame(renderer, camera);
  scene.onAfterRender = restoreScene;

  /** The scene's real children while `replaceSceneChildren` has replaced them. */
  let realChildren: Object3D[] | undefined;

  /**
   * While three.js renders, the scene has only the objects that three.js must draw: the batches, and what is in none.
   * So it need not traverse the rest.
   */
  function replaceSceneChildren(): void {
    const { unbatched, toHide } = splitter;
    for (let at = 0; at < toHide.count; at++) toHide.items[at].visible = false;
    unbatched.add(batchGroup);
    unbatched.items.length = unbatched.count;
    moveUnlitSpotlightsToEnd(unbatched.items);
    realChildren = scene.children;
    scene.children = unbatched.items;
  }

  /** Undoes `replaceSceneChildren` after each frame, also if rendering has thrown an error. */
  function restoreScene(): void {
    if (!realChildren) return;
    scene.children = realChildren;
    realChildren = undefined;
    const { toHide } = splitter;
    for (let at = 0; at < toHide.count; at++) toHide.items[at].visible = true;
  }

  // ── Before the first frame ──

  /** Returns the space that the new visible meshes need in each batch, by `batchKey`. */
  function measureBatchesOfNewMeshes(): Map<string, BufferSize> {
    const batchSizes = new Map<string, BufferSize>();
    const countedShapes = new Set<string>();

    function addSize(record: MeshRecord, submesh: Submesh): void {
      const { batchKey, range } = submesh;
      const shapeInBatch = `${batchKey} ${shapeKeyOf(record, submesh)}`;
      if (countedShapes.has(shapeInBatch)) return; // meshes with the same shape share one copy
      countedShapes.add(shapeInBatch);
      const { vertices, indices } = bufferSizeOf(record.mesh, range);
      const batchSize = batchSizes.get(batchKey) ?? { vertices: 0, indices: 0 };
      batchSize.vertices += vertices;
      batchSize.indices += indices;
      batchSizes.set(batchKey, batchSize);
    }

    scene.traverseVisible((object) => {
      const mesh = object as Mesh;
      if (!mesh.isMesh || meshRecords.has(mesh)) return;
      const record = createMeshRecord(mesh);
      meshRecords.set(mesh, record);
      if (isBatchable(record)) for (const submesh of record.submeshes) addSize(record, submesh);
    });
    return batchSizes;
  }

  return {
    restoreScene,
    /** Returns the objects that three.js would draw in this frame, including the batches. */
    listObjectsToDraw(renderer: WebGLRenderer, camera: Camera): Object3D[] {
      prepareFrame(renderer, camera);
      const objects = [...scene.children];
      restoreScene();
      return objects;
    },
    /** Adds visible meshes to batches for up to `budgetMs`, without drawing. Returns true when there are none left. */
    fillBatches(camera: Camera, budgetMs: number): boolean {
      scene.updateMatrixWorld();
      if (!expectedSizes) {
        updateBatches(camera, 0); // selects levels of detail, so that only the visible ones are counted
        expectedSizes = measureBatchesOfNewMeshes();
        return false;
      }
      const countBefore = batchedRecords.size;
      compilesNewBatches = false; // their shader programs are compiled later, with all others
      canBatchesGrow = true;
      updateBatches(camera, budgetMs);
      canBatchesGrow = false;
      const isDone = waitingCount === 0 && batchedRecords.size === countBefore;
      if (isDone) expectedSizes.clear(); // they apply only to batches that are created while the page loads
      return isDone;
    },
  };
}

/** Submeshes with the same key share one copy of their shape. */
const shapeKeyOf = ({ mesh, geometry, shapeVersion }: MeshRecord, { range: { start, count } }: Submesh): string =>
  [asInstancedMesh(mesh)?.id, geometry.id, shapeVersion, start, count].join();
