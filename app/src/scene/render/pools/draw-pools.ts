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
import { createCameraView, NOT_TESTED } from './camera-view';
import { putDarkSpotsLast } from './light-order';
import {
  createMeshRecord,
  hasSameLook,
  isPoolable,
  type MeshRecord,
  type Section,
  sumOfVersions,
} from './mesh-records';
import { createPool, lastShownFrameOf, type Pool, type StaticPart } from './pool';
import { createSceneReader } from './scene-reader';
import type { StoredShape } from './shape-store';
import { instancesOf, measureShape, type ShapeSize } from './shapes';

/**
 * Maximum time for adding meshes to pools in one frame, milliseconds. The remaining meshes are drawn individually until
 * later frames, which is no slower than without pools.
 */
const POOLING_BUDGET_MS = 2;
/** A mesh whose `changeCount` has reached this number is drawn individually. */
const MAX_CHANGES = 3;
const CLEANUP_INTERVAL_FRAMES = 120;

export type SceneBatcher = ReturnType<typeof createSceneBatcher>;

/**
 * Draws the many small meshes of a scene with a few draw calls: each pool is one large mesh that contains copies of
 * many small ones. Other code can move, hide, recolour and remove the small meshes as usual, because the scene is read
 * again in every frame. three.js then gets only the objects that no pool draws.
 */
export function createSceneBatcher(scene: Scene, { clock = () => performance.now() } = {}) {
  const poolGroup = new Group();
  poolGroup.name = 'Draw pools';
  poolGroup.updateMatrixWorld = () => {}; // pools never move
  const lights = createSoftLightPool();
  poolGroup.add(lights.points);
  scene.add(poolGroup);

  const meshRecords = new WeakMap<Object3D, MeshRecord>();
  const pooledRecords = new Set<MeshRecord>();
  /** Pools by `poolKey`. A key gets another pool when its first one is full. */
  const pools = new Map<string, Pool[]>();
  /**
   * For each material that is not plain (see `isPlainMaterial`), the id of the first mesh that has it, by `poolKey`.
   * That mesh is drawn individually until a second one can share a pool with it.
   */
  const firstMeshIds = new Map<string, number>();
  /** Sizes with which new pools are created, by `poolKey`. Growing later would copy all that a pool contains. */
  let expectedSizes: Map<string, ShapeSize> | undefined;
  /** Whether full pools may grow. This takes long, so it is allowed only before the first frame. */
  let canPoolsGrow = false;
  const cameraView = createCameraView();
  let frame = 0;
  /** Time that this frame may still spend on pools, milliseconds. */
  let remainingMs = 0;
  /** Number of meshes in this frame that pools will draw later. */
  let waitingCount = 0;
  /**
   * Geometries that pools have copied or will copy. While their meshes wait for that, three.js draws them individually.
   * Afterwards their own GPU buffers are freed.
   */
  const replacedGeometries = new Set<BufferGeometry>();
  /** New pools in this frame whose shader programs must be compiled. */
  const poolsToCompile: Pool[] = [];
  let compilesNewPools = false;

  /** Does some work, and subtracts its duration from this frame's remaining time. */
  function spendTime<Result>(work: () => Result): Result {
    const startedAt = clock();
    const result = work();
    remainingMs -= clock() - startedAt;
    return result;
  }

  function removeFromPools(record: MeshRecord): void {
    for (const section of record.sections) {
      if (section.piece) section.piece.pool.remove(section.piece);
      delete section.piece;
    }
    record.isPooled = false;
    pooledRecords.delete(record);
    // Now three.js may have to draw this mesh.
    if (record.staticPart) record.staticPart.mustReassign = true;
    if (record.replacement) removeFromPools(record.replacement);
    delete record.replacement;
  }

  function findOrCreatePool(record: MeshRecord, section: Section): Pool {
    const shapeKey = shapeKeyOf(record, section);
    const shapeSize = measureShape(record.mesh, section.range);
    const poolsOfKey = pools.get(section.poolKey);
    const poolWithRoom = poolsOfKey?.find((pool) => pool.hasRoomFor(shapeKey, shapeSize, canPoolsGrow));
    if (poolWithRoom) return poolWithRoom;
    const wasFirstMeshDrawnIndividually = firstMeshIds.has(section.poolKey);
    if (wasFirstMeshDrawnIndividually) reader.reassignAllParts(); // so that it joins the new pool
    return addPool(record.mesh, section);
  }

  /** Creates a pool for a section of this mesh, and for all others with the same key. */
  function addPool(mesh: Mesh, { poolKey, assignedMaterial, hasPlainMaterial }: Section): Pool {
    const pool = createPool(assignedMaterial, hasPlainMaterial, expectedSizes?.get(poolKey));
    Object.assign(pool.mesh, { receiveShadow: mesh.receiveShadow, renderOrder: mesh.renderOrder });
    // All meshes of this pool have the same matrix, because `poolKey` contains it.
    if (!hasPlainMaterial) pool.mesh.matrixWorld.copy(mesh.matrixWorld);
    pools.set(poolKey, [...(pools.get(poolKey) ?? []), pool]);
    poolGroup.add(pool.mesh);
    if (compilesNewPools) {
      pool.isReady = false;
      poolsToCompile.push(pool);
    }
    return pool;
  }

  /** Compiles a pool's shader program in the background. Otherwise its first draw would block the main thread. */
  async function compilePool(pool: Pool, renderer: WebGLRenderer, camera: Camera): Promise<void> {
    await yieldToMain(); // three.js is still rendering the current frame
    try {
      await renderer.compileAsync(pool.mesh, camera, scene);
      await initializePrograms(renderer);
    } finally {
      pool.isReady = true;
    }
  }

  /** Continues to copy the shapes of a mesh. Returns true when its pools can draw it. */
  function tryPrepareToDraw({ sections }: MeshRecord): boolean {
    for (const { piece } of sections) {
      const isCopied = continueCopy(piece!.shape);
      if (!isCopied || !piece!.pool.isReady) return false;
    }
    return true;
  }

  /** Continues to copy a shape for as long as this frame has time. Returns true when the copy is complete. */
  function continueCopy(shape: StoredShape): boolean {
    while (shape.pendingCopy && remainingMs > 0) {
      const { done: isComplete } = spendTime(() => shape.pendingCopy!.next());
      if (isComplete) shape.pendingCopy = undefined;
    }
    return !shape.pendingCopy;
  }

  /** Returns whether pools should draw the mesh. For a special material, this is so only once a second mesh has it. */
  function checkIfWorthPooling(record: MeshRecord): boolean {
    if (!isPoolable(record)) return false;
    if (record.isPooled) return true;
    const { id } = record.mesh;
    for (const { hasPlainMaterial, poolKey } of record.sections) {
      if (hasPlainMaterial || pools.has(poolKey)) continue;
      if (!firstMeshIds.has(poolKey)) firstMeshIds.set(poolKey, id);
      const isOnlyMeshSoFar = firstMeshIds.get(poolKey) === id;
      if (isOnlyMeshSoFar) return false; // a pool for a single mesh would save no draw call
    }
    return true;
  }

  /** Records that three.js draws the mesh in this frame, although a pool will draw it later. */
  function noteWaitingMesh(mesh: Mesh): void {
    waitingCount++;
    replacedGeometries.add(mesh.geometry);
  }

  function addToPools(record: MeshRecord): void {
    const { mesh } = record;
    replacedGeometries.add(mesh.geometry);
    for (const section of record.sections) {
      const { attributes, range } = section;
      const source = { mesh, geometry: mesh.geometry, attributes, range };
      section.piece = findOrCreatePool(record, section).add(record, shapeKeyOf(record, section), source);
    }
    record.isPooled = true;
    pooledRecords.add(record);
    updateMatrixAndBounds(record);
  }

  /** Creates the records of all new meshes. Returns the sizes of the pools that these meshes need, by `poolKey`. */
  function registerMeshesAndMeasurePools(): Map<string, ShapeSize> {
    const poolSizes = new Map<string, ShapeSize>();
    const countedShapes = new Set<string>();
    scene.traverseVisible((object) => {
      const mesh = object as Mesh;
      if (!mesh.isMesh || meshRecords.has(mesh)) return;
      const record = createMeshRecord(mesh, 0);
      meshRecords.set(mesh, record);
      if (!isPoolable(record)) return;
      for (const section of record.sections) {
        const { poolKey, range } = section;
        const shapeInPool = `${poolKey} ${shapeKeyOf(record, section)}`;
        if (countedShapes.has(shapeInPool)) continue;
        countedShapes.add(shapeInPool);
        const { vertices, indices } = measureShape(mesh, range);
        const poolSize = poolSizes.get(poolKey) ?? { vertices: 0, indices: 0 };
        poolSize.vertices += vertices;
        poolSize.indices += indices;
        poolSizes.set(poolKey, poolSize);
      }
    });
    return poolSizes;
  }

  function updateMatrixAndBounds(record: MeshRecord): void {
    const { mesh, sections } = record;
    const boundsOwner = instancesOf(mesh) ?? mesh.geometry;
    if (!boundsOwner.boundingSphere) boundsOwner.computeBoundingSphere();
    record.matrix.copy(mesh.matrixWorld);
    record.bounds.copy(boundsOwner.boundingSphere!).applyMatrix4(record.matrix);
    if (!mesh.frustumCulled) record.bounds.radius = Number.POSITIVE_INFINITY;
    record.cameraVisibility.viewId = record.sunVisibility.viewId = NOT_TESTED;
    // A pool with a special material has one matrix for all its pieces (see `addPool`).
    for (const { piece, hasPlainMaterial } of sections)
      if (hasPlainMaterial) piece!.pool.mesh.setMatrixAt(piece!.id, record.matrix);
  }

  function hasSpecialMaterial({ sections }: MeshRecord): boolean {
    for (const { hasPlainMaterial } of sections) if (!hasPlainMaterial) return true;
    return false;
  }

  /**
   * Returns an up-to-date record of the mesh. Returns undefined if three.js must draw the mesh individually, at least
   * in this frame.
   */
  function updateRecord(mesh: Mesh): MeshRecord | undefined {
    const record = meshRecords.get(mesh);
    if (!record) return examineMesh(mesh, 0);
    const changesTooOften = record.changeCount >= MAX_CHANGES;
    if (changesTooOften) return undefined;
    if (!hasSameLook(record)) return examineChangedMesh(record);
    const cannotBePooled = record.sections.length === 0;
    if (cannotBePooled) return undefined;

    const hasMoved = !record.matrix.equals(mesh.matrixWorld);
    if (mustCopyAgain(record, hasMoved)) {
      removeFromPools(record);
      return examineMesh(mesh, record.changeCount + 1);
    }
    if (hasMoved && record.isPooled) updateMatrixAndBounds(record);
    return record;
  }

  /** Whether the copies in the pools are out of date. Pools can move only pieces with plain materials. */
  function mustCopyAgain(record: MeshRecord, hasMoved: boolean): boolean {
    const isShapeRewritten = record.versionSum !== sumOfVersions(record);
    return isShapeRewritten || (hasMoved && hasSpecialMaterial(record));
  }

  function examineChangedMesh(record: MeshRecord): MeshRecord | undefined {
    const { mesh, geometry, changeCount } = record;
    const hasSameShape = mesh.geometry === geometry;
    if (hasSameShape && record.isPooled) return replaceLook(record);
    if (!hasSameShape) removeFromPools(record);
    return examineMesh(mesh, changeCount);
  }

  /** Creates the record of a mesh that is in no pool. Returns undefined if the mesh must be drawn individually. */
  function examineMesh(mesh: Mesh, changeCount: number): MeshRecord | undefined {
    if (remainingMs <= 0) {
      noteWaitingMesh(mesh);
      return undefined;
    }
    const record = spendTime(() => createMeshRecord(mesh, changeCount));
    meshRecords.set(mesh, record);
    return changeCount < MAX_CHANGES ? record : undefined;
  }

  /**
   * Moves a pooled mesh whose materials have changed to the pools for its new look. Returns the record that is drawn in
   * this frame: the one that is shown already, until these pools are ready.
   */
  function replaceLook(shownRecord: MeshRecord): MeshRecord {
    if (remainingMs <= 0) return keepShownRecord(shownRecord);
    const { mesh, changeCount, replacement: earlierReplacement } = shownRecord;
    const canUseEarlier = earlierReplacement !== undefined && hasSameLook(earlierReplacement);
    const replacement = canUseEarlier ? earlierReplacement : spendTime(() => createMeshRecord(mesh, changeCount));
    const canBeDrawn = !checkIfWorthPooling(replacement) || tryAddToPools(replacement);
    if (earlierReplacement && !canUseEarlier) removeFromPools(earlierReplacement);
    if (canBeDrawn) return showReplacement(shownRecord, replacement);
    shownRecord.replacement = replacement;
    return keepShownRecord(shownRecord);
  }

  function showReplacement(shownRecord: MeshRecord, replacement: MeshRecord): MeshRecord {
    delete shownRecord.replacement; // otherwise `removeFromPools` would remove the replacement as well
    removeFromPools(shownRecord);
    if (replacement.isPooled) updateMatrixAndBounds(replacement); // the mesh may have moved in the meantime
    meshRecords.set(shownRecord.mesh, replacement);
    return replacement;
  }

  /** Adds the mesh to its pools if this frame has time left. Returns true if they can draw it. */
  function tryAddToPools(record: MeshRecord): boolean {
    if (!record.isPooled) {
      if (remainingMs <= 0) return false;
      spendTime(() => addToPools(record));
    }
    return tryPrepareToDraw(record);
  }

  /**
   * Lets the pools go on drawing a mesh with its previous look until others can draw the new one. Drawn individually,
   * the mesh would need a new shader program at once.
   */
  function keepShownRecord(shownRecord: MeshRecord): MeshRecord {
    waitingCount++;
    updateMatrixAndBounds(shownRecord);
    return shownRecord;
  }

  /** Returns the mesh's record if a pool draws the mesh in this frame. */
  function tryShowInPools(mesh: Mesh, staticPart?: StaticPart): MeshRecord | undefined {
    const record = updateRecord(mesh);
    if (!record || !checkIfWorthPooling(record)) return undefined;
    if (!tryAddToPools(record)) {
      noteWaitingMesh(mesh);
      return undefined;
    }
    for (const { piece, material } of record.sections) piece!.pool.updateLook(piece!, material, mesh.receiveShadow);
    record.lastShownFrame = frame;
    record.staticPart = staticPart;
    record.castsShadow = mesh.castShadow;
    return record;
  }

  const reader = createSceneReader({
    tryShowInPools,
    tryDrawLights: lights.tryAdd,
    getWaitingCount: () => waitingCount,
  });

  /** Removes meshes that have left the scene from their pools, and deletes empty pools. */
  function removeUnused(): void {
    for (const record of pooledRecords) {
      if (lastShownFrameOf(record) >= frame - 1) continue;
      let root: Object3D = record.mesh;
      while (root.parent) root = root.parent;
      if (root !== scene) removeFromPools(record);
    }
    for (const [key, poolsOfKey] of pools) {
      const usedPools = poolsOfKey.filter((pool) => !pool.isEmpty());
      if (usedPools.length === poolsOfKey.length) continue;
      for (const pool of poolsOfKey) if (pool.isEmpty()) pool.dispose();
      if (usedPools.length > 0) pools.set(key, usedPools);
      else pools.delete(key);
    }
    for (const key of firstMeshIds.keys()) if (!pools.has(key)) firstMeshIds.delete(key);
  }

  function freeReplacedGeometries(): void {
    for (const geometry of replacedGeometries) geometry.dispose();
    replacedGeometries.clear();
  }

  function updatePools(camera: Camera, budgetMs: number): void {
    if (waitingCount === 0) freeReplacedGeometries();
    remainingMs = budgetMs;
    waitingCount = 0;
    frame += 1;
    if (frame % CLEANUP_INTERVAL_FRAMES === 0) removeUnused();
    cameraView.setCamera(camera);
    lights.begin();
    reader.begin(camera, frame);
    for (const child of scene.children) if (child.visible && child !== poolGroup) reader.assign(child);
    lights.end();
    for (const poolsOfKey of pools.values()) for (const pool of poolsOfKey) pool.listVisiblePieces(frame, cameraView);
  }

  function prepareFrame(renderer: WebGLRenderer, camera: Camera): void {
    compilesNewPools = 'compileAsync' in renderer;
    updatePools(camera, POOLING_BUDGET_MS);
    for (const pool of poolsToCompile.splice(0))
      compilePool(pool, renderer, camera).catch((cause) =>
        console.warn('Could not compile a shader program in advance', cause),
      );
    leaveOnlyUnpooledObjects();
  }

  scene.onBeforeRender = (renderer, _scene, camera) => prepareFrame(renderer, camera);
  scene.onAfterRender = restoreScene;

  /** The scene's real children while `leaveOnlyUnpooledObjects` has replaced them. */
  let sceneChildren: Object3D[] | undefined;

  /**
   * Replaces the scene's children by the objects that no pool draws, and the pools themselves, so that three.js does
   * not traverse everything else. Pooled objects below one of these children are hidden.
   */
  function leaveOnlyUnpooledObjects(): void {
    const { unpooled, toHide } = reader;
    for (let at = 0; at < toHide.count; at++) toHide.items[at].visible = false;
    unpooled.add(poolGroup);
    unpooled.items.length = unpooled.count;
    putDarkSpotsLast(unpooled.items);
    sceneChildren = scene.children;
    scene.children = unpooled.items;
  }

  /** Undoes `leaveOnlyUnpooledObjects` after each frame, also if rendering has thrown an error. */
  function restoreScene(): void {
    if (!sceneChildren) return;
    scene.children = sceneChildren;
    sceneChildren = undefined;
    const { toHide } = reader;
    for (let at = 0; at < toHide.count; at++) toHide.items[at].visible = true;
  }

  return {
    restoreScene,
    /** Returns the objects that three.js would draw in this frame, including the pools. */
    listObjectsToDraw(renderer: WebGLRenderer, camera: Camera): Object3D[] {
      prepareFrame(renderer, camera);
      const objects = [...scene.children];
      restoreScene();
      return objects;
    },
    /** Adds visible meshes to pools for up to `budgetMs`, without drawing. Returns true when there are none left. */
    fillBatches(camera: Camera, budgetMs: number): boolean {
      scene.updateMatrixWorld();
      if (!expectedSizes) {
        updatePools(camera, 0); // selects levels of detail, so that only the visible ones are counted
        expectedSizes = registerMeshesAndMeasurePools();
        return false;
      }
      const countBefore = pooledRecords.size;
      compilesNewPools = false; // their shader programs are compiled later, with all others
      canPoolsGrow = true;
      updatePools(camera, budgetMs);
      canPoolsGrow = false;
      const isDone = waitingCount === 0 && pooledRecords.size === countBefore;
      if (isDone) expectedSizes.clear(); // they do not apply to pools that are created while the page is in use
      return isDone;
    },
  };
}

/** Pieces with the same key share one copy of their shape. */
const shapeKeyOf = ({ mesh, geometry, versionSum }: MeshRecord, { range: { start, count } }: Section): string =>
  [instancesOf(mesh)?.id, geometry.id, versionSum, start, count].join();
