import { BufferAttribute, BufferGeometry } from 'three';
import { compactIndex } from './surface-geometry';

/** Merges geometries into one and disposes them. All need the same attributes, and either all or none an index. */
export function mergeAndDispose(parts: readonly BufferGeometry[]): BufferGeometry {
  const merged = new BufferGeometry();
  for (const [name, { itemSize, normalized }] of Object.entries(parts[0].attributes)) {
    const arrays = parts.map((part) => part.getAttribute(name).array as Float32Array);
    merged.setAttribute(name, new BufferAttribute(joinArrays(arrays), itemSize, normalized));
  }
  if (parts[0].index) merged.setIndex(joinedIndex(parts));
  for (const part of parts) part.dispose();
  return merged;
}

/** Shapes of different making merge only when they carry the same attributes, without an index. */
export function bare(geometry: BufferGeometry): BufferGeometry {
  const plain = geometry.index ? geometry.toNonIndexed() : geometry;
  for (const name of Object.keys(plain.attributes)) {
    if (name !== 'position' && name !== 'normal') plain.deleteAttribute(name);
  }
  plain.clearGroups();
  return plain;
}

/** Of the kind of the first. */
export function joinArrays(arrays: readonly Float32Array[]): Float32Array {
  const Kind = arrays[0].constructor as Float32ArrayConstructor;
  const whole = new Kind(arrays.reduce((sum, array) => sum + array.length, 0));
  let at = 0;
  for (const array of arrays) {
    whole.set(array, at);
    at += array.length;
  }
  return whole;
}

function joinedIndex(parts: readonly BufferGeometry[]): BufferAttribute {
  const whole = new Uint32Array(parts.reduce((sum, { index }) => sum + index!.count, 0));
  let at = 0;
  let corners = 0;
  for (const { index, attributes } of parts) {
    const { array } = index!;
    for (let i = 0; i < array.length; i++) whole[at++] = corners + array[i];
    corners += attributes.position.count;
  }
  return compactIndex(whole, corners);
}
