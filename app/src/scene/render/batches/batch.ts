import {
  BatchedMesh,
  DataTexture,
  FloatType,
  type Material,
  MeshDepthMaterial,
  type MeshStandardMaterial,
  RGBAFormat,
  Sphere,
} from 'three';
import { type CameraView, createCameraView, type VisibilityTest } from './camera-view';
import { createDrawList, type DrawItem } from './draw-list';
import { copyMaterialForBatch, createBatchMaterial, VALUES_PER_MATERIAL, writeMaterialIfChanged } from './materials';
import { createShapeStore, type StoredShape } from './shape-store';
import type { BufferSize, ShapeSource } from './shapes';

/** A part of the scene that does not move. All its batched meshes are visible in the same frames. */
export type StaticPart = {
  lastShownFrame: number;
  /** Whether the next frame must decide again, for each object of the part, whether a batch draws it. */
  isOutdated: boolean;
};
/** What batches need to know of a mesh in every frame. */
export type BatchedMeshState = {
  /** The last frame in which the mesh was visible. Out of date in a static part: use `lastShownFrameOf` instead. */
  lastShownFrame: number;
  staticPart: StaticPart | undefined;
  castsShadow: boolean;
  bounds: Sphere;
  cameraVisibility: VisibilityTest;
  sunVisibility: VisibilityTest;
};
type BatchShape = StoredShape & { itemCount: number };
/** The copy of a mesh, or of a part of it, in a batch. */
export type BatchItem = DrawItem & { batch: Batch; shapeKey: string; shape: BatchShape; meshState: BatchedMeshState };
export type Batch = ReturnType<typeof createBatch>;

export const lastShownFrameOf = ({ staticPart, lastShownFrame }: BatchedMeshState): number =>
  staticPart ? staticPart.lastShownFrame : lastShownFrame;

/**
 * Maximum number of items in a batch. Each has a row in a texture, and every phone supports textures with this many
 * rows.
 */
const MAX_ITEMS = 2048;
const INITIAL_ITEMS = 32;
const sunView = createCameraView();
/**
 * Draws the shadows of batches. If batches shared three.js's own depth material with the individual meshes, three.js
 * would look up the shader program again whenever it changes from one to the other.
 */
const batchDepthMaterial = new MeshDepthMaterial();

/** Creates a texture with a row of material values for each item. */
const createMaterialTexture = (rows: number) =>
  new DataTexture(new Float32Array(rows * VALUES_PER_MATERIAL), VALUES_PER_MATERIAL / 4, rows, RGBAFormat, FloatType);

/**
 * Creates a mesh that draws many others with one draw call. With `hasMixedMaterials`, each item has its own colour,
 * glow and finish, and only the rest comes from `sample`. Otherwise all items look like `sample`. Space for
 * `expectedSize` is allocated at once.
 */
export function createBatch(sample: Material, hasMixedMaterials: boolean, expectedSize?: BufferSize) {
  const itemMaterials = { value: createMaterialTexture(hasMixedMaterials ? INITIAL_ITEMS : 1) };
  const material = hasMixedMaterials
    ? createBatchMaterial(sample as MeshStandardMaterial, itemMaterials)
    : copyMaterialForBatch(sample);
  const mesh = new BatchedMesh(INITIAL_ITEMS, 0, 0, material); // the shape store allocates the geometry
  Object.assign(mesh, {
    name: 'Pooled meshes',
    frustumCulled: false,
    perObjectFrustumCulled: false,
    sortObjects: false,
    boundingSphere: new Sphere(), // not used, but three.js would compute it
  });
  mesh.matrixAutoUpdate = mesh.matrixWorldAutoUpdate = false;
  // three.js copies the texture and the alpha test into the depth material, so that the shadow gets the same holes.
  mesh.customDepthMaterial = sample.alphaTest > 0 ? new MeshDepthMaterial() : batchDepthMaterial;
  const store = createShapeStore(mesh, expectedSize);
  const shapes = new Map<string, BatchShape>();
  /** Sorted by id. They are drawn in this order. */
  const items: BatchItem[] = [];
  let drawLists = { camera: createDrawList(mesh), shadows: createDrawList(mesh) };
  let frame = 0;

  mesh.onBeforeRender = () => drawLists.camera.use();
  mesh.onBeforeShadow = (_renderer, _scene, _camera, shadowCamera) => {
    sunView.setCamera(shadowCamera);
    const { shadows } = drawLists;
    shadows.begin();
    for (const item of items) {
      const { meshState } = item;
      if (!meshState.castsShadow || lastShownFrameOf(meshState) !== frame) continue;
      if (sunView.contains(meshState.bounds, meshState.sunVisibility)) shadows.add(item);
    }
    shadows.use();
  };

  function ensureRoomForItem(): void {
    if (items.length < mesh.maxInstanceCount) return;
    mesh.setInstanceCount(items.length * 2);
    disposeDrawLists();
    drawLists = { camera: createDrawList(mesh), shadows: createDrawList(mesh) };
    if (!hasMixedMaterials) return;
    const previousTexture = itemMaterials.value;
    itemMaterials.value = createMaterialTexture(mesh.maxInstanceCount);
    (itemMaterials.value.image.data as Float32Array).set(previousTexture.image.data as Float32Array);
    previousTexture.dispose();
  }

  function disposeDrawLists(): void {
    drawLists.camera.dispose();
    drawLists.shadows.dispose();
  }

  const batch = {
    mesh,
    /** Whether the shader program is compiled. Until then, other code must draw the meshes individually. */
    isReady: true,
    isEmpty: () => items.length === 0,

    /**
     * Whether another item can be added. With `canGrow`, the batch gets more space for its shape if necessary. Growing
     * takes long, because it copies everything in the batch and uploads it again.
     */
    hasRoomFor(shapeKey: string, shapeSize: BufferSize, canGrow: boolean): boolean {
      if (items.length >= MAX_ITEMS) return false;
      return canGrow || shapes.has(shapeKey) || store.fits(shapeSize);
    },

    /** Adds a copy of a mesh, or of a part of it. Items with the same `shapeKey` share one copy of their shape. */
    add(meshState: BatchedMeshState, shapeKey: string, source: ShapeSource): BatchItem {
      const shape = shapes.get(shapeKey) ?? { ...store.add(source), itemCount: 0 };
      shape.itemCount++;
      shapes.set(shapeKey, shape);
      ensureRoomForItem();
      itemMaterials.value.needsUpdate = true;
      const id = mesh.addInstance(0);
      const item = { batch, id, range: shape.indices, shapeKey, shape, meshState };
      const previousIndex = items.findLastIndex((other) => other.id < id);
      items.splice(previousIndex + 1, 0, item);
      return item;
    },

    remove(item: BatchItem): void {
      items.splice(items.indexOf(item), 1);
      mesh.deleteInstance(item.id);
      if (--item.shape.itemCount > 0) return;
      shapes.delete(item.shapeKey);
      store.remove(item.shape);
    },

    /** Lists the items that the camera sees in this frame. Call this after all meshes of the scene were updated. */
    listVisibleItems(currentFrame: number, cameraView: CameraView): void {
      frame = currentFrame;
      const { camera: cameraList } = drawLists;
      cameraList.begin();
      mesh.visible = mesh.castShadow = false;
      for (const item of items) {
        const { meshState } = item;
        if (lastShownFrameOf(meshState) !== frame) continue;
        // three.js draws no shadows of hidden meshes.
        if (meshState.castsShadow) mesh.visible = mesh.castShadow = true;
        if (!cameraView.contains(meshState.bounds, meshState.cameraVisibility)) continue;
        mesh.visible = true;
        cameraList.add(item);
      }
    },

    /** Updates the colour, glow and finish of an item if its material has changed. */
    updateMaterialValues({ id }: BatchItem, itemMaterial: Material, receiveShadow: boolean): void {
      if (!hasMixedMaterials) return;
      const values = itemMaterials.value.image.data as Float32Array;
      const start = id * VALUES_PER_MATERIAL;
      if (writeMaterialIfChanged(itemMaterial as MeshStandardMaterial, receiveShadow, values, start))
        itemMaterials.value.needsUpdate = true;
    },

    dispose(): void {
      mesh.removeFromParent();
      mesh.dispose();
      disposeDrawLists();
      itemMaterials.value.dispose();
      material.dispose();
    },
  };
  return batch;
}
