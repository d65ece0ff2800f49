import { BufferAttribute, BufferGeometry } from 'three';

/**
 * The same triangles with each corner stored once. A merged airframe repeats its corners four or five times, and both
 * the phone's memory and its graphics card would pay for each.
 */
export function joinCorners(geometry: BufferGeometry): BufferGeometry {
  const { position, normal } = geometry.attributes;
  if (geometry.index || !position || !normal) return geometry;
  const places = position.array;
  const normals = normal.array;
  const slots = new Int32Array(2 << Math.ceil(Math.log2(position.count + 1))).fill(-1); // which corner stands in a slot
  const last = slots.length - 1;
  const kept = new Uint32Array(position.count); // where each corner was met first, in numbers
  const order = new Uint32Array(position.count);
  let corners = 0;

  const isSame = (a: number, b: number) =>
    places[a] === places[b] &&
    places[a + 1] === places[b + 1] &&
    places[a + 2] === places[b + 2] &&
    normals[a] === normals[b] &&
    normals[a + 1] === normals[b + 1] &&
    normals[a + 2] === normals[b + 2];

  for (let at = 0; at < places.length; at += 3) {
    let slot = slotOf(places[at], places[at + 1], places[at + 2], normals[at] + 2 * normals[at + 2]) & last;
    while (slots[slot] >= 0 && !isSame(kept[slots[slot]], at)) slot = (slot + 1) & last;
    if (slots[slot] < 0) {
      slots[slot] = corners;
      kept[corners++] = at;
    }
    order[at / 3] = slots[slot];
  }

  const pick = (values: ArrayLike<number>) => {
    const picked = new Float32Array(corners * 3);
    for (let corner = 0, to = 0; corner < corners; corner++) {
      for (let from = kept[corner], end = from + 3; from < end; from++) picked[to++] = values[from];
    }
    return new BufferAttribute(picked, 3);
  };
  const joined = new BufferGeometry()
    .setAttribute('position', pick(places))
    .setAttribute('normal', pick(normals))
    .setIndex(new BufferAttribute(corners > 0xffff ? order : Uint16Array.from(order), 1));
  geometry.dispose();
  return joined;
}

/** Of quarter millimetres, so that both zeros come to the same slot. */
function slotOf(x: number, y: number, z: number, lean: number): number {
  const mixed =
    Math.imul(x * 4096, 0x9e3779b1) ^
    Math.imul(y * 4096, 0x85ebca6b) ^
    Math.imul(z * 4096, 0xc2b2ae35) ^
    Math.imul(lean * 256, 0x27d4eb2f);
  return (mixed ^ (mixed >>> 15)) >>> 0;
}
