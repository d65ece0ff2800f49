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

  /** Makes room for another shape. Returns the new size. */
  function extendAllocator(kind: keyof ShapeSize, shapeSize: ShapeSize): number {
    const allocator = allocators[kind];
    const neededSize = allocator.usedEnd() + shapeSize[kind];
    allocator.extendTo(Math.max(neededSize, expectedSize?.[kind] ?? 0) + SPARE_SIZE[kind]);
    return allocator.size();
  }

  /** Replaces the geometry with a larger one. Copies all shapes and uploads them again. */
  function growGeometry(shapeSize: ShapeSize, { geometry: shape, attributes }: ShapeSource): void {
    const previousGeometry = mesh.geometry;
    const vertexCount = extendAllocator('vertices', shapeSize);
    const indexCount = extendAllocator('indices', shapeSize);
    mesh.geometry = new BufferGeometry();
    for (const name of attributes) {
      const { itemSize } = shape.attributes[name];
      const values = new Float32Array(vertexCount * itemSize);
      mesh.geometry.setAttribute(name, createGrownAttribute(values, itemSize, previousGeometry.attributes[name]));
    }
    const index = vertexCount > 0xffff ? new Uint32Array(indexCount) : new Uint16Array(indexCount);
    mesh.geometry.setIndex(createGrownAttribute(index, 1, previousGeometry.index));
    previousGeometry.dispose();
  }

  return {
    fits,
    add(source: ShapeSource): StoredShape {
      const size = measureShape(source.mesh, source.range);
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

/** Creates an attribute with `values`, into which it copies those of the smaller `previous` attribute. */
function createGrownAttribute(
  values: TypedArray,
  itemSize: number,
  previous?: { array: TypedArray } | null,
): BufferAttribute {
  if (previous) values.set(previous.array);
  const attribute = new BufferAttribute(values, itemSize);
  // The first upload sends all values. So the ranges that were marked for upload until then are cleared after it.
  // Otherwise they would be sent a second time.
  return attribute.onUpload(attribute.clearUpdateRanges);
}
