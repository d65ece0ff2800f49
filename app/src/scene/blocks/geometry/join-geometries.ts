import { BufferAttribute, BufferGeometry, type TypedArray } from 'three';
import { compactIndex } from './surface-geometry';

/**
 * Merges geometries into one and disposes them. All must have the same attributes. Either all or none of them must have
 * an index.
 */
export function mergeAndDispose(parts: readonly BufferGeometry[]): BufferGeometry {
  const merged = new BufferGeometry();
  for (const [name, { itemSize, normalized }] of Object.entries(parts[0].attributes)) {
    const arrays = parts.map((part) => part.getAttribute(name).array);
    merged.setAttribute(name, new BufferAttribute(concatenateArrays(arrays), itemSize, normalized));
  }
  if (parts[0].index) merged.setIndex(mergeIndices(parts));
  for (const part of parts) part.dispose();
  return merged;
}

/**
 * Removes the index, the groups and all attributes but position and normal, so that geometries of different origin can
 * be merged. May change the given geometry.
 */
export function keepPositionAndNormal(geometry: BufferGeometry): BufferGeometry {
  const plain = geometry.index ? geometry.toNonIndexed() : geometry;
  for (const name of Object.keys(plain.attributes)) {
    if (name !== 'position' && name !== 'normal') plain.deleteAttribute(name);
  }
  plain.clearGroups();
  return plain;
}

/** Concatenates typed arrays, which must all have the same type. */
export function concatenateArrays<Numbers extends TypedArray>(arrays: readonly Numbers[]): Numbers {
  const ArrayType = arrays[0].constructor as new (length: number) => Numbers;
  const merged = new ArrayType(arrays.reduce((sum, array) => sum + array.length, 0));
  let offset = 0;
  for (const array of arrays) {
    merged.set(array, offset);
    offset += array.length;
  }
  return merged;
}

function mergeIndices(parts: readonly BufferGeometry[]): BufferAttribute {
  const merged = new Uint32Array(parts.reduce((sum, { index }) => sum + index!.count, 0));
  let offset = 0;
  let vertexCount = 0;
  for (const { index, attributes } of parts) {
    const { array } = index!;
    for (let i = 0; i < array.length; i++) merged[offset++] = vertexCount + array[i];
    vertexCount += attributes.position.count;
  }
  return compactIndex(merged, vertexCount);
}
