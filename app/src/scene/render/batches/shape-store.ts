import { BufferAttribute, BufferGeometry, type Mesh, type TypedArray } from 'three';
import { createRangeAllocator } from './range-allocator';
import { type BufferSize, bufferSizeOf, copyShape, type ElementRange, type ShapeSource } from './shapes';

/**
 * Where a shape is stored in a batch's geometry. While it is still being copied, each `pendingCopy.next()` copies
 * another part of it.
 */
export type StoredShape = { vertices: ElementRange; indices: ElementRange; pendingCopy: Iterator<void> | undefined };

/**
 * Space for shapes that are added later, such as a detailed aircraft. With more, the first upload of a new batch would
 * take too long.
 */
const SPARE_SIZE: BufferSize = { vertices: 20_000, indices: 90_000 };

/** Stores many shapes in the geometry of `mesh`. Space for `expectedSize` is allocated with the first one. */
export function createShapeStore(mesh: Mesh, expectedSize?: BufferSize) {
  const allocators = { vertices: createRangeAllocator(), indices: createRangeAllocator() };

  const fits = ({ vertices, indices }: BufferSize): boolean =>
    allocators.vertices.fits(vertices) && allocators.indices.fits(indices);

  /** Makes room for another shape. Returns the new size. */
  function extendAllocator(kind: keyof BufferSize, shapeSize: number): number {
    const allocator = allocators[kind];
    const neededSize = allocator.usedEnd() + shapeSize;
    allocator.extendTo(Math.max(neededSize, expectedSize?.[kind] ?? 0) + SPARE_SIZE[kind]);
    return allocator.size();
  }

  /** Replaces the geometry with a larger one. Copies all shapes and uploads them again. */
  function growGeometry(shapeSize: BufferSize, { geometry: shape, attributes }: ShapeSource): void {
    const previousGeometry = mesh.geometry;
    const vertexCount = extendAllocator('vertices', shapeSize.vertices);
    const indexCount = extendAllocator('indices', shapeSize.indices);
    mesh.geometry = new BufferGeometry();
    for (const name of attributes) {
      const { itemSize } = shape.attributes[name];
      const values = new Float32Array(vertexCount * itemSize);
      mesh.geometry.setAttribute(name, createLargerAttribute(values, itemSize, previousGeometry.attributes[name]));
    }
    const index = vertexCount > 0xffff ? new Uint32Array(indexCount) : new Uint16Array(indexCount);
    mesh.geometry.setIndex(createLargerAttribute(index, 1, previousGeometry.index));
    previousGeometry.dispose();
  }

  return {
    fits,
    add(source: ShapeSource): StoredShape {
      const size = bufferSizeOf(source.mesh, source.range);
      if (!fits(size)) growGeometry(size, source);
      const vertices = allocators.vertices.allocate(size.vertices);
      const indices = allocators.indices.allocate(size.indices);
      const pendingCopy = copyShape(source, () => mesh.geometry, vertices.start, indices.start);
      return { vertices, indices, pendingCopy };
    },
    remove({ vertices, indices }: StoredShape): void {
      allocators.vertices.free(vertices);
      allocators.indices.free(indices);
    },
  };
}

/** Copies the values of `previous` to the start of `largerArray`, and returns an attribute that uses this array. */
function createLargerAttribute(
  largerArray: TypedArray,
  itemSize: number,
  previous?: { array: TypedArray } | null,
): BufferAttribute {
  if (previous) largerArray.set(previous.array);
  const attribute = new BufferAttribute(largerArray, itemSize);
  // The first upload sends all values. So the ranges that were marked for upload until then are cleared after it.
  // Otherwise they would be sent a second time.
  return attribute.onUpload(attribute.clearUpdateRanges);
}
