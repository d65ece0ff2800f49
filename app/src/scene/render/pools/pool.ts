import {
  BatchedMesh,
  type BufferGeometry,
  type Camera,
  DataTexture,
  FloatType,
  Frustum,
  type Material,
  Matrix4,
  MeshDepthMaterial,
  type MeshStandardMaterial,
  RGBAFormat,
  type Sphere,
} from 'three';
import { createPoolMaterial, LOOK_FLOATS, twinOf, writeLook } from './looks';

/** What a pool needs to know, in every frame, of a mesh that it draws. `bounds` is in the scene's frame. */
export type Drawn = { shownIn: number; inView: boolean; casts: boolean; bounds: Sphere };
export type Piece = { pool: Pool; id: number; shapeKey: string; drawn: Drawn };
/** How much room a pool's shapes take. */
export type Room = { vertices: number; corners: number };
export type Pool = ReturnType<typeof createPool>;

/** The rows of a texture that every phone allows. */
const MOST_PIECES = 2048;
const FIRST_PIECES = 32;
const GROWTH = 1.5;
/** What was expected may never come: it may have become simpler since. */
const MOST_AHEAD = 4;
/** What is made larger, or loses its gaps, is copied whole: more than this would halt the running page. */
const MOST_COPIED = 40_000; // vertices
const LEAST_ROOM = { vertices: 2048, corners: 4096 };
const shadowView = new Frustum();
const toClip = new Matrix4();
/** The renderer's own is for single meshes, too: it would look its program up anew at every change between the two. */
const depthOfPools = new MeshDepthMaterial();

export const frustumOf = (camera: Camera, into: Frustum): Frustum =>
  into.setFromProjectionMatrix(toClip.multiplyMatrices(camera.projectionMatrix, camera.matrixWorldInverse));

const looksFor = (rows: number) =>
  new DataTexture(new Float32Array(rows * LOOK_FLOATS), LOOK_FLOATS / 4, rows, RGBAFormat, FloatType);

/**
 * Many meshes in one draw. With `ownLooks` each piece keeps its colour, glow and finish, and `sample` gives the rest;
 * without, all look as `sample` does. It makes room for what is `expected`.
 */
export function createPool(sample: Material, ownLooks: boolean, expected?: Room) {
  const looks = { value: looksFor(ownLooks ? FIRST_PIECES : 1) };
  const material = ownLooks ? createPoolMaterial(sample as MeshStandardMaterial, looks) : twinOf(sample);
  const room = { vertices: 1, corners: 1 };
  const mesh = new BatchedMesh(FIRST_PIECES, room.vertices, room.corners, material);
  Object.assign(mesh, {
    name: 'Pooled meshes',
    frustumCulled: false,
    perObjectFrustumCulled: false,
    sortObjects: false,
  });
  mesh.matrixAutoUpdate = mesh.matrixWorldAutoUpdate = false;
  mesh.customDepthMaterial = depthOfPools;
  const shapes = new Map<string, { id: number; vertices: number; users: number }>();
  /** Vertices of all shapes, without the gaps between them. */
  let held = 0;
  const pieces: Piece[] = [];
  let hasGaps = false;
  let frame = 0;

  mesh.onBeforeRender = (renderer, scene, camera, geometry, worn, group) => {
    for (const { id, drawn } of pieces) mesh.setVisibleAt(id, drawn.shownIn === frame && drawn.inView);
    BatchedMesh.prototype.onBeforeRender.call(mesh, renderer, scene, camera, geometry, worn, group);
  };
  mesh.onBeforeShadow = (renderer, scene, camera, shadowCamera, geometry, depth, group) => {
    frustumOf(shadowCamera, shadowView);
    for (const { id, drawn } of pieces)
      mesh.setVisibleAt(id, drawn.shownIn === frame && drawn.casts && shadowView.intersectsSphere(drawn.bounds));
    BatchedMesh.prototype.onBeforeShadow.call(mesh, renderer, scene, camera, shadowCamera, geometry, depth, group);
  };

  /** Some stays free: the next mesh would else have all of it copied and sent to the graphics card again. */
  function roomFor(kind: keyof Room, used: number): number {
    const most = Math.max(used, Math.min(expected?.[kind] ?? 0, used * MOST_AHEAD));
    return Math.max(LEAST_ROOM[kind], Math.ceil(most * GROWTH));
  }

  function store(shape: BufferGeometry) {
    const [vertices, corners] = [shape.attributes['position'].count, shape.index!.count];
    const fits = () => vertices <= mesh.unusedVertexCount && corners <= mesh.unusedIndexCount;
    if (hasGaps && !fits()) {
      mesh.optimize();
      hasGaps = false;
    }
    if (!fits()) {
      room.vertices = roomFor('vertices', room.vertices - mesh.unusedVertexCount + vertices);
      room.corners = roomFor('corners', room.corners - mesh.unusedIndexCount + corners);
      mesh.setGeometrySize(room.vertices, room.corners);
    }
    held += vertices;
    return { id: mesh.addGeometry(shape), vertices, users: 0 };
  }

  function makeRoomForPiece(): void {
    if (pieces.length < mesh.maxInstanceCount) return;
    mesh.setInstanceCount(pieces.length * 2);
    if (!ownLooks) return;
    const before = looks.value;
    looks.value = looksFor(mesh.maxInstanceCount);
    (looks.value.image.data as Float32Array).set(before.image.data as Float32Array);
    before.dispose();
  }

  const pool = {
    mesh,
    ownLooks,
    /** Whether its program is made. Until then it draws nothing. */
    isReady: true,
    isEmpty: () => pieces.length === 0,

    /** While nobody watches, it grows as far as it has to. */
    takes(shapeKey: string, { vertices, corners }: Room, isWatched: boolean): boolean {
      if (pieces.length >= MOST_PIECES) return false;
      if (!isWatched || held <= MOST_COPIED || shapes.has(shapeKey)) return true;
      return vertices <= mesh.unusedVertexCount && corners <= mesh.unusedIndexCount;
    },

    /** Pieces with one `shapeKey` share one copy of the shape. */
    add(drawn: Drawn, shapeKey: string, makeShape: () => BufferGeometry): Piece {
      const shape = shapes.get(shapeKey) ?? store(makeShape());
      shape.users++;
      shapes.set(shapeKey, shape);
      makeRoomForPiece();
      looks.value.needsUpdate = true;
      const piece = { pool, id: mesh.addInstance(shape.id), shapeKey, drawn };
      pieces.push(piece);
      return piece;
    },

    remove(piece: Piece): void {
      pieces.splice(pieces.indexOf(piece), 1);
      mesh.deleteInstance(piece.id);
      const shape = shapes.get(piece.shapeKey)!;
      if (--shape.users > 0) return;
      shapes.delete(piece.shapeKey);
      mesh.deleteGeometry(shape.id);
      held -= shape.vertices;
      hasGaps = true;
    },

    beginFrame(next: number): void {
      frame = next;
      mesh.visible = mesh.castShadow = false;
    },

    /** One of its pieces belongs to this frame's picture, or to its shadows. */
    show({ casts, inView }: Drawn): void {
      if (casts) mesh.visible = mesh.castShadow = true;
      else if (inView) mesh.visible = true;
    },

    /** Takes over what the piece's material looks like now. */
    paint({ id }: Piece, worn: Material, receiveShadow: boolean): void {
      if (!ownLooks) return;
      const data = looks.value.image.data as Float32Array;
      if (writeLook(worn as MeshStandardMaterial, receiveShadow, data, id * LOOK_FLOATS))
        looks.value.needsUpdate = true;
    },

    dispose(): void {
      mesh.removeFromParent();
      mesh.dispose();
      looks.value.dispose();
      material.dispose();
    },
  };
  return pool;
}
