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
import { createDrawList, type Listed } from './draw-list';
import { createPoolMaterial, LOOK_FLOATS, twinOf, writeLook } from './looks';
import { createShapeStore, type Stored } from './shape-store';
import type { Room, Source } from './shapes';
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
type Shape = Stored & { users: number };
export type Piece = Listed & { pool: Pool; shapeKey: string; shape: Shape; drawn: Drawn };
export type Pool = ReturnType<typeof createPool>;

export const shownIn = ({ part, shownIn }: Drawn): number => (part ? part.shownIn : shownIn);

/** The rows of a texture that every phone allows. */
const MAX_PIECES = 2048;
const FIRST_PIECES = 32;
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
  const mesh = new BatchedMesh(FIRST_PIECES, 0, 0, material); // the store sees to its shapes
  Object.assign(mesh, {
    name: 'Pooled meshes',
    frustumCulled: false,
    perObjectFrustumCulled: false,
    sortObjects: false,
    boundingSphere: new Sphere(), // nobody asks for it
  });
  mesh.matrixAutoUpdate = mesh.matrixWorldAutoUpdate = false;
  mesh.customDepthMaterial = sample.alphaTest > 0 ? new MeshDepthMaterial() : depthOfPools; // its picture cuts holes
  const store = createShapeStore(mesh, expected);
  const shapes = new Map<string, Shape>();
  /** In the order of their numbers, in which they are drawn. */
  const pieces: Piece[] = [];
  let lists = { picture: createDrawList(mesh), shadows: createDrawList(mesh) };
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

    /** It grows only while nobody watches: all that it holds would be copied, and sent to the graphics card anew. */
    takes(shapeKey: string, needed: Room, isWatched: boolean): boolean {
      if (pieces.length >= MAX_PIECES) return false;
      return !isWatched || shapes.has(shapeKey) || store.fits(needed);
    },

    /** Pieces with one `shapeKey` share one copy of the shape. */
    add(drawn: Drawn, shapeKey: string, source: Source): Piece {
      const shape = shapes.get(shapeKey) ?? { ...store.add(source), users: 0 };
      shape.users++;
      shapes.set(shapeKey, shape);
      makeRoomForPiece();
      looks.value.needsUpdate = true;
      const id = mesh.addInstance(0);
      const piece = { pool, id, range: shape.corners, shapeKey, shape, drawn };
      pieces.splice(pieces.findLastIndex((other) => other.id < id) + 1, 0, piece);
      return piece;
    },

    remove(piece: Piece): void {
      pieces.splice(pieces.indexOf(piece), 1);
      mesh.deleteInstance(piece.id);
      if (--piece.shape.users > 0) return;
      shapes.delete(piece.shapeKey);
      store.remove(piece.shape);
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
