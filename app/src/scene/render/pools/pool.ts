import {
  BatchedMesh,
  type BufferGeometry,
  DataTexture,
  FloatType,
  type Material,
  MeshDepthMaterial,
  type MeshStandardMaterial,
  RGBAFormat,
  type Sphere,
} from 'three';
import { createDrawList, type Listed } from './draw-list';
import { createPoolMaterial, LOOK_FLOATS, twinOf, writeLook } from './looks';
import { createSight, type Seen, type Sight } from './sight';

/** A part of the scene that stands still: all that is drawn of it shows in the same frames. */
export type StillPart = { shownIn: number; isWaiting: boolean };
/** What a pool needs to know, in every frame, of a mesh that it draws. `bounds` is in the scene's frame. */
export type Drawn = {
  /** Of what stands still, its part tells it. */
  shownIn: number;
  part: StillPart | undefined;
  casts: boolean;
  bounds: Sphere;
  inPicture: Seen;
  inSun: Seen;
};
type Shape = Pick<Listed, 'range'> & { id: number; vertices: number; users: number };
export type Piece = Listed & { pool: Pool; shapeKey: string; drawn: Drawn };
/** How much room a pool's shapes take. */
export type Room = { vertices: number; corners: number };
export type Pool = ReturnType<typeof createPool>;

export const shownIn = ({ part, shownIn }: Drawn): number => (part ? part.shownIn : shownIn);

/** The rows of a texture that every phone allows. */
const MOST_PIECES = 2048;
const FIRST_PIECES = 32;
const GROWTH = 1.5;
/** What was expected may never come: it may have become simpler since. */
const MOST_AHEAD = 4;
/** What is made larger, or loses its gaps, is copied whole: more than this would halt the running page. */
const MOST_COPIED = 20_000; // vertices
/** A small shape must not take the place of an aircraft that comes again. */
const MOST_SPARE = 2;
const LEAST_ROOM = { vertices: 2048, corners: 4096 };
const sun = createSight();
/** The renderer's own is for single meshes, too: it would look its program up anew at every change between the two. */
const depthOfPools = new MeshDepthMaterial();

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
  mesh.customDepthMaterial = sample.alphaTest > 0 ? new MeshDepthMaterial() : depthOfPools; // its picture cuts holes
  const shapes = new Map<string, Shape>();
  /** Vertices of all shapes, without the gaps between them. */
  let held = 0;
  /** In the order of their numbers, in which they are drawn. */
  const pieces: Piece[] = [];
  let lists = { picture: createDrawList(mesh), shadows: createDrawList(mesh) };
  /** Shapes that nobody needs any more. Others take their room: the same types of aircraft come and go all day. */
  const unused: Shape[] = [];
  let frame = 0;

  mesh.onBeforeRender = () => lists.picture.use();
  mesh.onBeforeShadow = (_renderer, _scene, _camera, shadowCamera) => {
    sun.lookThrough(shadowCamera);
    const { shadows } = lists;
    shadows.begin();
    for (const piece of pieces) {
      const { drawn } = piece;
      if (drawn.casts && shownIn(drawn) === frame && sun.sees(drawn.bounds, drawn.inSun)) shadows.add(piece);
    }
    shadows.use();
  };

  /** Some stays free: the next mesh would else have all of it copied and sent to the graphics card again. */
  function roomFor(kind: keyof Room, used: number): number {
    const most = Math.max(used, Math.min(expected?.[kind] ?? 0, used * MOST_AHEAD));
    return Math.max(LEAST_ROOM[kind], Math.ceil(most * GROWTH));
  }

  /** The smallest that is large enough, and not much too large. */
  function unusedFor({ vertices, corners }: Room): Shape | undefined {
    let best: Shape | undefined;
    for (const shape of unused) {
      const { reservedVertexCount, reservedIndexCount } = shape.range;
      if (reservedVertexCount < vertices || reservedIndexCount < corners) continue;
      if (reservedVertexCount > vertices * MOST_SPARE) continue;
      if (!best || reservedVertexCount < best.range.reservedVertexCount) best = shape;
    }
    return best;
  }

  const fits = ({ vertices, corners }: Room): boolean =>
    vertices <= mesh.unusedVertexCount && corners <= mesh.unusedIndexCount;

  function closeGaps(): void {
    for (const { id } of unused.splice(0)) mesh.deleteGeometry(id);
    mesh.optimize();
    for (const { id, range } of shapes.values()) mesh.getGeometryRangeAt(id, range);
  }

  function store(shape: BufferGeometry): Shape {
    const needed = { vertices: shape.attributes['position'].count, corners: shape.index!.count };
    const { vertices, corners } = needed;
    held += vertices;
    const left = unusedFor(needed);
    if (left) {
      unused.splice(unused.indexOf(left), 1);
      mesh.setGeometryAt(left.id, shape);
      return { id: left.id, vertices, users: 0, range: mesh.getGeometryRangeAt(left.id, left.range) };
    }
    if (unused.length > 0 && !fits(needed)) closeGaps();
    if (!fits(needed)) {
      room.vertices = roomFor('vertices', room.vertices - mesh.unusedVertexCount + vertices);
      room.corners = roomFor('corners', room.corners - mesh.unusedIndexCount + corners);
      mesh.setGeometrySize(room.vertices, room.corners);
    }
    const id = mesh.addGeometry(shape);
    return { id, vertices, users: 0, range: mesh.getGeometryRangeAt(id) };
  }

  function makeRoomForPiece(): void {
    if (pieces.length < mesh.maxInstanceCount) return;
    mesh.setInstanceCount(pieces.length * 2);
    disposeLists();
    lists = { picture: createDrawList(mesh), shadows: createDrawList(mesh) };
    if (!ownLooks) return;
    const before = looks.value;
    looks.value = looksFor(mesh.maxInstanceCount);
    (looks.value.image.data as Float32Array).set(before.image.data as Float32Array);
    before.dispose();
  }

  function disposeLists(): void {
    lists.picture.dispose();
    lists.shadows.dispose();
  }

  const pool = {
    mesh,
    ownLooks,
    /** Whether its program is made. Until then it draws nothing. */
    isReady: true,
    isEmpty: () => pieces.length === 0,

    /** While nobody watches, it grows as far as it has to. */
    takes(shapeKey: string, needed: Room, isWatched: boolean): boolean {
      if (pieces.length >= MOST_PIECES) return false;
      if (!isWatched || held <= MOST_COPIED || shapes.has(shapeKey)) return true;
      return fits(needed) || unusedFor(needed) !== undefined;
    },

    /** Pieces with one `shapeKey` share one copy of the shape. */
    add(drawn: Drawn, shapeKey: string, makeShape: () => BufferGeometry): Piece {
      const shape = shapes.get(shapeKey) ?? store(makeShape());
      shape.users++;
      shapes.set(shapeKey, shape);
      makeRoomForPiece();
      looks.value.needsUpdate = true;
      const id = mesh.addInstance(shape.id);
      const piece = { pool, id, range: shape.range, shapeKey, drawn };
      pieces.splice(pieces.findLastIndex((other) => other.id < id) + 1, 0, piece);
      return piece;
    },

    remove(piece: Piece): void {
      pieces.splice(pieces.indexOf(piece), 1);
      mesh.deleteInstance(piece.id);
      const shape = shapes.get(piece.shapeKey)!;
      if (--shape.users > 0) return;
      shapes.delete(piece.shapeKey);
      unused.push(shape);
      held -= shape.vertices;
    },

    /** Lists what the picture of a frame shows, after all that belongs to the frame has been named. */
    list(next: number, view: Sight): void {
      frame = next;
      const { picture } = lists;
      picture.begin();
      mesh.visible = mesh.castShadow = false;
      for (const piece of pieces) {
        const { drawn } = piece;
        if (shownIn(drawn) !== frame) continue;
        if (drawn.casts) mesh.visible = mesh.castShadow = true;
        if (!view.sees(drawn.bounds, drawn.inPicture)) continue;
        mesh.visible = true;
        picture.add(piece);
      }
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
      disposeLists();
      looks.value.dispose();
      material.dispose();
    },
  };
  return pool;
}
