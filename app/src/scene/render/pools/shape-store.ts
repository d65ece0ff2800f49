import { BufferAttribute, BufferGeometry, type Mesh, type TypedArray } from 'three';
import { copyShape, type Room, roomOf, type Source, type Stretch } from './shapes';
import { createSpace } from './space';

/** Where a shape is stored. While it is being copied there, each `pendingCopy.next()` copies another part. */
export type Stored = { vertices: Stretch; corners: Stretch; rest: Iterator<void> | undefined };

/**
 * Room for later shapes, such as a detailed aircraft. With more, the first upload of a new pool would take too long.
 */
const SPARE: Room = { vertices: 20_000, corners: 90_000 };

/** Stores many shapes in the geometry of `mesh`. `expectedSize` is allocated from the start. */
export function createShapeStore(mesh: Mesh, expected?: Room) {
  const spaces = { vertices: createSpace(), corners: createSpace() };

  const fits = ({ vertices, corners }: Room): boolean => spaces.vertices.fits(vertices) && spaces.corners.fits(corners);

  function extend(kind: keyof Room, needed: Room): number {
    const space = spaces[kind];
    space.extend(Math.max(space.end() + needed[kind], expected?.[kind] ?? 0) + SPARE[kind]);
    return space.size();
  }

  /** Replaces the geometry with a larger one. Copies all shapes and uploads them again. */
  function grow(needed: Room, { geometry, attributes }: Source): void {
    const before = mesh.geometry;
    const vertices = extend('vertices', needed);
    const corners = extend('corners', needed);
    mesh.geometry = new BufferGeometry();
    for (const name of attributes) {
      const { itemSize } = geometry.attributes[name];
      const numbers = new Float32Array(vertices * itemSize);
      mesh.geometry.setAttribute(name, listOf(numbers, itemSize, before.attributes[name]));
    }
    const order = vertices > 0xffff ? new Uint32Array(corners) : new Uint16Array(corners);
    mesh.geometry.setIndex(listOf(order, 1, before.index));
    before.dispose();
  }

  return {
    fits,
    add(source: Source): Stored {
      const needed = roomOf(source.mesh, source.stretch);
      if (!fits(needed)) grow(needed, source);
      const vertices = spaces.vertices.take(needed.vertices);
      const corners = spaces.corners.take(needed.corners);
      const places = { vertices: vertices.start, corners: corners.start };
      return { vertices, corners, rest: copyShape(source, () => mesh.geometry, places) };
    },
    remove({ vertices, corners }: Stored): void {
      spaces.vertices.free(vertices);
      spaces.corners.free(corners);
    },
  };
}

function listOf(numbers: TypedArray, itemSize: number, before?: { array: TypedArray } | null): BufferAttribute {
  if (before) numbers.set(before.array);
  const list = new BufferAttribute(numbers, itemSize);
  // The first upload sends the whole list. Without this, everything written until then would be sent a second time.
  return list.onUpload(list.clearUpdateRanges);
}
