import { BufferAttribute, BufferGeometry } from 'three';

/**
 * Returns the same triangles with each vertex stored once. A merged airframe repeats its vertices four or five times,
 * which would cost main memory and graphics memory.
 */
export function mergeEqualVertices(geometry: BufferGeometry): BufferGeometry {
  const { position, normal } = geometry.attributes;
  if (geometry.index || !position || !normal) return geometry;
  const attributes = Object.entries(geometry.attributes).map(([name, { array, itemSize }]) => ({
    name,
    array,
    itemSize,
  }));
  const positions = position.array;
  const normals = normal.array;
  // hash table of indices into `firstCorners`, -1 where free
  const slots = new Int32Array(2 << Math.ceil(Math.log2(position.count + 1))).fill(-1);
  const slotMask = slots.length - 1;
  const firstCorners = new Uint32Array(position.count); // for each distinct vertex, the first corner that has it
  const indices = new Uint32Array(position.count);
  let vertexCount = 0;

  function haveSameAttributes(vertexA: number, vertexB: number): boolean {
    for (const { array, itemSize } of attributes)
      for (let k = 0; k < itemSize; k++)
        if (array[vertexA * itemSize + k] !== array[vertexB * itemSize + k]) return false;
    return true;
  }

  for (let corner = 0, offset = 0; corner < indices.length; corner++, offset += 3) {
    let slot =
      hashVertex(
        positions[offset],
        positions[offset + 1],
        positions[offset + 2],
        normals[offset] + 2 * normals[offset + 2],
      ) & slotMask;
    while (slots[slot] >= 0 && !haveSameAttributes(firstCorners[slots[slot]], corner)) slot = (slot + 1) & slotMask;
    if (slots[slot] < 0) {
      slots[slot] = vertexCount;
      firstCorners[vertexCount++] = corner;
    }
    indices[corner] = slots[slot];
  }

  const joined = new BufferGeometry();
  for (const { name, array, itemSize } of attributes) {
    const values = new Float32Array(vertexCount * itemSize);
    for (let to = 0; to < values.length; to++)
      values[to] = array[firstCorners[(to / itemSize) | 0] * itemSize + (to % itemSize)];
    joined.setAttribute(name, new BufferAttribute(values, itemSize));
  }
  joined.setIndex(new BufferAttribute(vertexCount > 0xffff ? indices : Uint16Array.from(indices), 1));
  geometry.dispose();
  return joined;
}

/**
 * Hashes a position and a weighted sum of the components of its normal. Math.imul truncates the scaled coordinates to
 * integers (quarter millimetres), so that 0 and -0 have the same hash.
 */
function hashVertex(x: number, y: number, z: number, normalSum: number): number {
  const hash =
    Math.imul(x * 4096, 0x9e3779b1) ^
    Math.imul(y * 4096, 0x85ebca6b) ^
    Math.imul(z * 4096, 0xc2b2ae35) ^
    Math.imul(normalSum * 256, 0x27d4eb2f);
  return (hash ^ (hash >>> 15)) >>> 0;
}
