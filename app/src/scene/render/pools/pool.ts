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

/** A part of the scene that does not move. All its pooled meshes are visible in the same frames. */
export type StillPart = { shownIn: number; isWaiting: boolean };
/** What a pool reads in every frame of a mesh that it draws. `bounds` is in scene coordinates. */
export type Drawn = {
  /**
   * The last frame in which the mesh was visible. Static parts have one number for all their meshes: use
   * `lastShownFrameOf`.
   */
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

/** Every phone supports textures with this number of rows. */
const MAX_PIECES = 2048;
const FIRST_PIECES = 32;
const sun = createSight();
/**
 * three.js uses its own depth material for individual meshes, too. If pools shared it, every change between the two
 * would look up the shader program again.
 */
const depthOfPools = new MeshDepthMaterial();

const looksFor = (rows: number) =>
  new DataTexture(new Float32Array(rows * LOOK_FLOATS), LOOK_FLOATS / 4, rows, RGBAFormat, FloatType);

/**
 * Draws many meshes with one draw call. With `ownLooks`, each piece has its own colour, glow and finish, and the rest
 * comes from `sample`. Otherwise all pieces look like `sample`. `expectedSize` is allocated from the start.
 */
export function createPool(sample: Material, ownLooks: boolean, expected?: Room) {
  const looks = { value: looksFor(ownLooks ? FIRST_PIECES : 1) };
  const material = ownLooks ? createPoolMaterial(sample as MeshStandardMaterial, looks) : twinOf(sample);
  const mesh = new BatchedMesh(FIRST_PIECES, 0, 0, material); // the shape store allocates the geometry
  Object.assign(mesh, {
    name: 'Pooled meshes',
    frustumCulled: false,
    perObjectFrustumCulled: false,
    sortObjects: false,
    boundingSphere: new Sphere(), // not used, but three.js would compute it
  });
  mesh.matrixAutoUpdate = mesh.matrixWorldAutoUpdate = false;
  // its texture cuts holes into the shadow
  mesh.customDepthMaterial = sample.alphaTest > 0 ? new MeshDepthMaterial() : depthOfPools;
  const store = createShapeStore(mesh, expected);
  const shapes = new Map<string, Shape>();
  /** Sorted by id, which is the order in which they are drawn. */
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
    /** Whether the shader program is compiled. Until then, the pool draws nothing. */
    isReady: true,
    isEmpty: () => pieces.length === 0,

    /**
     * Whether the pool has room for another piece. It may grow only while nothing is on screen yet, because growing
     * copies all its contents and uploads them again.
     */
    takes(shapeKey: string, needed: Room, isWatched: boolean): boolean {
      if (pieces.length >= MAX_PIECES) return false;
      return !isWatched || shapes.has(shapeKey) || store.fits(needed);
    },

    /** Pieces with the same `shapeKey` share one copy of the shape. */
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

    /** Lists the pieces that are visible in a frame. Call this after the whole scene has been read. */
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

    /** Copies the current look of the piece's material. */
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
