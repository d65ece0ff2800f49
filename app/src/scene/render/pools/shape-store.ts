import { BufferAttribute, BufferGeometry, type Mesh, type TypedArray } from 'three';
import { createRangeAllocator } from './range-allocator';
import { copyShape, type ElementRange, measureShape, type ShapeSize, type ShapeSource } from './shapes';

/**
 * Where a shape is stored in a pool's geometry. While it is still being copied, each `pendingCopy.next()` copies
 * another part of it.
 */
export type StoredShape = { vertices: ElementRange; indices: ElementRange; pendingCopy: Iterator<void> | undefined };

/**
 * Space for shapes that are added later, such as a detailed aircraft. With more, the first upload of a new pool would
 * take too long.
 */
const SPARE_SIZE: ShapeSize = { vertices: 20_000, indices: 90_000 };

/** Stores many shapes in the geometry of `mesh`. Space for `expectedSize` is allocated with the first one. */
export function createShapeStore(mesh: Mesh, expectedSize?: ShapeSize) {
  const allocators = { vertices: createRangeAllocator(), indices: createRangeAllocator() };

  const fits = ({ vertices, indices }: ShapeSize): boolean =>
    allocators.vertices.fits(vertices) && allocators.indices.fits(indices);

  function extendAllocator(kind: keyof ShapeSize, needed: ShapeSize): number {
    const allocator = allocators[kind];
    allocator.extendTo(Math.max(allocator.usedEnd() + needed[kind], expectedSize?.[kind] ?? 0) + SPARE_SIZE[kind]);
    return allocator.size();
  }

  /** Replaces the geometry with a larger one. Copies all shapes and uploads them again. */
  function growGeometry(needed: ShapeSize, { geometry, attributes }: ShapeSource): void {
    const before = mesh.geometry;
    const vertices = extendAllocator('vertices', needed);
    const indices = extendAllocator('indices', needed);
    mesh.geometry = new BufferGeometry();
    for (const name of attributes) {
      const { itemSize } = geometry.attributes[name];
      const numbers = new Float32Array(vertices * itemSize);
      mesh.geometry.setAttribute(name, createGrownAttribute(numbers, itemSize, before.attributes[name]));
    }
    const order = vertices > 0xffff ? new Uint32Array(indices) : new Uint16Array(indices);
    mesh.geometry.setIndex(createGrownAttribute(order, 1, before.index));
    before.dispose();
  }

  return {
    fits,
    add(source: ShapeSource): StoredShape {
      const size = measureShape(source.mesh, source.range);
      if (!fits(size)) growGeometry(size, source);
      const vertices = allocators.vertices.allocate(size.vertices);
      const indices = allocators.indices.allocate(size.indices);
      const places = { vertices: vertices.start, indices: indices.start };
      return { vertices, indices, pendingCopy: copyShape(source, () => mesh.geometry, places) };
    },
    remove({ vertices, indices }: StoredShape): void {
      allocators.vertices.free(vertices);
      allocators.indices.free(indices);
    },
  };
}

function createGrownAttribute(
  numbers: TypedArray,
  itemSize: number,
  previous?: { array: TypedArray } | null,
): BufferAttribute {
  if (previous) numbers.set(previous.array);
  const attribute = new BufferAttribute(numbers, itemSize);
  // The first upload sends all values. Otherwise, those that have been written until then would be sent a second time.
  return attribute.onUpload(attribute.clearUpdateRanges);
}
