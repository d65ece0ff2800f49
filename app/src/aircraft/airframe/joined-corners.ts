import { BufferAttribute, BufferGeometry } from 'three';

/**
 * Returns the same triangles with each vertex stored once. A merged airframe repeats its vertices four or five times,
 * which would cost main memory and graphics memory.
 */
export function joinCorners(geometry: BufferGeometry): BufferGeometry {
  const { position, normal } = geometry.attributes;
  if (geometry.index || !position || !normal) return geometry;
  const columns = Object.entries(geometry.attributes).map(([name, { array, itemSize }]) => ({ name, array, itemSize }));
  const places = position.array;
  const normals = normal.array;
  // hash table of indices into `firstCorners`, -1 where free
  const slots = new Int32Array(2 << Math.ceil(Math.log2(position.count + 1))).fill(-1);
  const last = slots.length - 1;
  const kept = new Uint32Array(position.count); // of each distinct vertex, the first corner that has it
  const order = new Uint32Array(position.count);
  let corners = 0;

  function isSame(one: number, other: number): boolean {
    for (const { array, itemSize } of columns)
      for (let k = 0; k < itemSize; k++) if (array[one * itemSize + k] !== array[other * itemSize + k]) return false;
    return true;
  }

  for (let corner = 0, at = 0; corner < order.length; corner++, at += 3) {
    let slot = slotOf(places[at], places[at + 1], places[at + 2], normals[at] + 2 * normals[at + 2]) & last;
    while (slots[slot] >= 0 && !isSame(kept[slots[slot]], corner)) slot = (slot + 1) & last;
    if (slots[slot] < 0) {
      slots[slot] = corners;
      kept[corners++] = corner;
    }
    order[corner] = slots[slot];
  }

  const joined = new BufferGeometry();
  for (const { name, array, itemSize } of columns) {
    const picked = new Float32Array(corners * itemSize);
    for (let to = 0; to < picked.length; to++)
      picked[to] = array[kept[(to / itemSize) | 0] * itemSize + (to % itemSize)];
    joined.setAttribute(name, new BufferAttribute(picked, itemSize));
  }
  joined.setIndex(new BufferAttribute(corners > 0xffff ? order : Uint16Array.from(order), 1));
  geometry.dispose();
  return joined;
}

/**
 * Hashes a position and a value from its normal. The position is rounded to quarter millimetres, because 0 and -0 must
 * have the same hash.
 */
function slotOf(x: number, y: number, z: number, lean: number): number {
  const mixed =
    Math.imul(x * 4096, 0x9e3779b1) ^
    Math.imul(y * 4096, 0x85ebca6b) ^
    Math.imul(z * 4096, 0xc2b2ae35) ^
    Math.imul(lean * 256, 0x27d4eb2f);
  return (mixed ^ (mixed >>> 15)) >>> 0;
}
