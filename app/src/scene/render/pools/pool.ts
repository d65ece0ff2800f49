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
import { createMaterialWithSameShader, createPoolMaterial, LOOK_FLOATS, writeLookIfChanged } from './looks';
import { createShapeStore, type StoredShape } from './shape-store';
import type { ShapeSize, ShapeSource } from './shapes';

/** A part of the scene that does not move. All its pooled meshes are visible in the same frames. */
export type StaticPart = {
  lastShownFrame: number;
  /** Whether the next frame must decide again which of the part's objects pools draw. */
  mustReassign: boolean;
};
/** The data of a mesh that its pools need in every frame. */
export type PooledMesh = {
  /** The last frame in which the mesh was visible. Out of date in a static part: use `lastShownFrameOf` instead. */
  lastShownFrame: number;
  staticPart: StaticPart | undefined;
  castsShadow: boolean;
  bounds: Sphere;
  cameraVisibility: VisibilityTest;
  sunVisibility: VisibilityTest;
};
type PooledShape = StoredShape & { pieceCount: number };
export type Piece = DrawItem & { pool: Pool; shapeKey: string; shape: PooledShape; pooledMesh: PooledMesh };
export type Pool = ReturnType<typeof createPool>;

export const lastShownFrameOf = ({ staticPart, lastShownFrame }: PooledMesh): number =>
  staticPart ? staticPart.lastShownFrame : lastShownFrame;

/**
 * Maximum number of pieces in a pool. Each has a row in a texture, and every phone supports textures with this many
 * rows.
 */
const MAX_PIECES = 2048;
const INITIAL_PIECES = 32;
const sunView = createCameraView();
/**
 * Draws the shadows of pools. If pools shared three.js's own depth material with the individual meshes, three.js would
 * look up the shader program again whenever it changes from one to the other.
 */
const poolDepthMaterial = new MeshDepthMaterial();

const createLooksTexture = (rows: number) =>
  new DataTexture(new Float32Array(rows * LOOK_FLOATS), LOOK_FLOATS / 4, rows, RGBAFormat, FloatType);

/**
 * Creates a mesh that draws many others with one draw call. With `hasOwnLooks`, each piece has its own colour, glow and
 * finish, and only the rest comes from `sample`. Otherwise all pieces look like `sample`. Space for `expectedSize` is
 * allocated at once.
 */
export function createPool(sample: Material, hasOwnLooks: boolean, expectedSize?: ShapeSize) {
  const looks = { value: createLooksTexture(hasOwnLooks ? INITIAL_PIECES : 1) };
  const material = hasOwnLooks
    ? createPoolMaterial(sample as MeshStandardMaterial, looks)
    : createMaterialWithSameShader(sample);
  const mesh = new BatchedMesh(INITIAL_PIECES, 0, 0, material); // the shape store allocates the geometry
  Object.assign(mesh, {
    name: 'Pooled meshes',
    frustumCulled: false,
    perObjectFrustumCulled: false,
    sortObjects: false,
    boundingSphere: new Sphere(), // not used, but three.js would compute it
  });
  mesh.matrixAutoUpdate = mesh.matrixWorldAutoUpdate = false;
  // three.js copies the texture and the alpha test into the depth material, so that the shadow gets the same holes.
  mesh.customDepthMaterial = sample.alphaTest > 0 ? new MeshDepthMaterial() : poolDepthMaterial;
  const store = createShapeStore(mesh, expectedSize);
  const shapes = new Map<string, PooledShape>();
  /** The copies of meshes in this pool, sorted by id. They are drawn in this order. */
  const pieces: Piece[] = [];
  let drawLists = { camera: createDrawList(mesh), shadows: createDrawList(mesh) };
  let frame = 0;

  mesh.onBeforeRender = () => drawLists.camera.use();
  mesh.onBeforeShadow = (_renderer, _scene, _camera, shadowCamera) => {
    sunView.setCamera(shadowCamera);
    const { shadows } = drawLists;
    shadows.begin();
    for (const piece of pieces) {
      const { pooledMesh } = piece;
      if (!pooledMesh.castsShadow || lastShownFrameOf(pooledMesh) !== frame) continue;
      if (sunView.contains(pooledMesh.bounds, pooledMesh.sunVisibility)) shadows.add(piece);
    }
    shadows.use();
  };

  function ensureRoomForPiece(): void {
    if (pieces.length < mesh.maxInstanceCount) return;
    mesh.setInstanceCount(pieces.length * 2);
    disposeDrawLists();
    drawLists = { camera: createDrawList(mesh), shadows: createDrawList(mesh) };
    if (!hasOwnLooks) return;
    const previousLooks = looks.value;
    looks.value = createLooksTexture(mesh.maxInstanceCount);
    (looks.value.image.data as Float32Array).set(previousLooks.image.data as Float32Array);
    previousLooks.dispose();
  }

  function disposeDrawLists(): void {
    drawLists.camera.dispose();
    drawLists.shadows.dispose();
  }

  const pool = {
    mesh,
    /** Whether the shader program is compiled. Until then, other code must draw the meshes individually. */
    isReady: true,
    isEmpty: () => pieces.length === 0,

    /**
     * Whether another piece can be added. With `canGrow`, the pool gets more space for its shape if necessary. Growing
     * takes long, because it copies everything in the pool and uploads it again.
     */
    hasRoomFor(shapeKey: string, shapeSize: ShapeSize, canGrow: boolean): boolean {
      if (pieces.length >= MAX_PIECES) return false;
      return canGrow || shapes.has(shapeKey) || store.fits(shapeSize);
    },

    /** Adds a copy of a mesh, or of a part of it. Pieces with the same `shapeKey` share one copy of their shape. */
    add(pooledMesh: PooledMesh, shapeKey: string, source: ShapeSource): Piece {
      const shape = shapes.get(shapeKey) ?? { ...store.add(source), pieceCount: 0 };
      shape.pieceCount++;
      shapes.set(shapeKey, shape);
      ensureRoomForPiece();
      looks.value.needsUpdate = true;
      const id = mesh.addInstance(0);
      const piece = { pool, id, range: shape.indices, shapeKey, shape, pooledMesh };
      const previousIndex = pieces.findLastIndex((other) => other.id < id);
      pieces.splice(previousIndex + 1, 0, piece);
      return piece;
    },

    remove(piece: Piece): void {
      pieces.splice(pieces.indexOf(piece), 1);
      mesh.deleteInstance(piece.id);
      if (--piece.shape.pieceCount > 0) return;
      shapes.delete(piece.shapeKey);
      store.remove(piece.shape);
    },

    /** Lists the pieces that the camera sees in this frame. Call this after the whole scene has been read. */
    listVisiblePieces(currentFrame: number, cameraView: CameraView): void {
      frame = currentFrame;
      const { camera: cameraList } = drawLists;
      cameraList.begin();
      mesh.visible = mesh.castShadow = false;
      for (const piece of pieces) {
        const { pooledMesh } = piece;
        if (lastShownFrameOf(pooledMesh) !== frame) continue;
        // three.js draws no shadows of hidden meshes.
        if (pooledMesh.castsShadow) mesh.visible = mesh.castShadow = true;
        if (!cameraView.contains(pooledMesh.bounds, pooledMesh.cameraVisibility)) continue;
        mesh.visible = true;
        cameraList.add(piece);
      }
    },

    /** Updates the colours of a piece if its material has changed. */
    updateLook({ id }: Piece, pieceMaterial: Material, receiveShadow: boolean): void {
      if (!hasOwnLooks) return;
      const data = looks.value.image.data as Float32Array;
      if (writeLookIfChanged(pieceMaterial as MeshStandardMaterial, receiveShadow, data, id * LOOK_FLOATS))
        looks.value.needsUpdate = true;
    },

    dispose(): void {
      mesh.removeFromParent();
      mesh.dispose();
      disposeDrawLists();
      looks.value.dispose();
      material.dispose();
    },
  };
  return pool;
}
