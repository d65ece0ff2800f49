import { BufferAttribute, BufferGeometry, type Mesh, type TypedArray } from 'three';
import { copyShape, type Room, roomOf, type Source, type Stretch } from './shapes';
import { createSpace } from './space';

/** A shape's places. Until it has been copied there, `rest` does the next bit of that. */
export type Stored = { vertices: Stretch; corners: Stretch; rest: Iterator<void> | undefined };

/** For what comes later: an aircraft in full detail. More would take long to send when a new pool first shows. */
const SPARE: Room = { vertices: 20_000, corners: 90_000 };

/** Keeps many shapes in the one geometry of `mesh`, and makes room for what is `expected`. */
export function createShapeStore(mesh: Mesh, expected?: Room) {
  const spaces = { vertices: createSpace(), corners: createSpace() };

  const fits = ({ vertices, corners }: Room): boolean => spaces.vertices.fits(vertices) && spaces.corners.fits(corners);

  function extend(kind: keyof Room, needed: Room): number {
    const space = spaces[kind];
    space.extend(Math.max(space.end() + needed[kind], expected?.[kind] ?? 0) + SPARE[kind]);
    return space.size();
  }

  /** Copies all that is stored, and the graphics card gets it anew. */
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
  // The first upload sends all, and would leave what has been written until then to be sent again.
  return list.onUpload(list.clearUpdateRanges);
}
