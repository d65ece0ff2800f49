import {
  BufferAttribute,
  type BufferGeometry,
  type InstancedMesh,
  type InterleavedBufferAttribute,
  MathUtils,
  Matrix3,
  Matrix4,
  type Mesh,
} from 'three';

/** The stretch of a mesh's geometry that one material draws: corners of its index, or vertices where it has none. */
export type Stretch = { start: number; count: number };
/** What a pool takes in of a mesh, which may wear another geometry before all of this one has been copied. */
export type Source = { mesh: Mesh; geometry: BufferGeometry; attributes: readonly string[]; stretch: Stretch };
/** How much room shapes take. */
export type Room = { vertices: number; corners: number };

/** Vertices or corners that are copied at once: memory that is used for the first time is slow. */
const BIT = 1024;

const placement = new Matrix4();
const turning = new Matrix3();

export const instancesOf = (mesh: Mesh): InstancedMesh | undefined =>
  (mesh as InstancedMesh).isInstancedMesh ? (mesh as InstancedMesh) : undefined;

export function roomOf(mesh: Mesh, { count }: Stretch): Room {
  const copies = instancesOf(mesh)?.count ?? 1;
  const { index, attributes } = mesh.geometry;
  return { vertices: copies * (index ? attributes['position'].count : count), corners: copies * count };
}

/**
 * Copies a shape bit by bit to where `vertices` and `corners` start. There it has the one form that all shapes of a pool
 * have: indexed, and with all instances put in place. `geometryNow` may be another one for each bit.
 */
export function* copyShape(
  { mesh, geometry, attributes: names, stretch: { start, count } }: Source,
  geometryNow: () => BufferGeometry,
  { vertices, corners }: Room,
): Generator<void> {
  const { attributes, index } = geometry;
  const instances = instancesOf(mesh);
  const copied = index ? attributes['position'].count : count;
  const first = index ? 0 : start;
  for (let copy = 0; copy < (instances?.count ?? 1); copy++) {
    const firstVertex = vertices + copy * copied;
    for (const name of names)
      for (let from = 0; from < copied; from += BIT) {
        const list = geometryNow().attributes[name] as BufferAttribute;
        const numbers = open(list, firstVertex + from, Math.min(BIT, copied - from)) as Float32Array;
        readInto(numbers, attributes[name], first + from);
        if (instances) put(name, numbers, instances, copy);
        yield;
      }
    for (let from = 0; from < count; from += BIT) {
      const order = open(geometryNow().index!, corners + copy * count + from, Math.min(BIT, count - from));
      for (let at = 0; at < order.length; at++)
        order[at] = firstVertex + (index ? index.array[start + from + at] : from + at);
      yield;
    }
  }
}

/** A part of the list, to be written and then sent to the graphics card. */
function open(list: BufferAttribute, first: number, count: number) {
  const { itemSize } = list;
  list.addUpdateRange(first * itemSize, count * itemSize);
  list.needsUpdate = true;
  return list.array.subarray(first * itemSize, (first + count) * itemSize);
}

function readInto(numbers: Float32Array, source: BufferAttribute | InterleavedBufferAttribute, first: number): void {
  const { itemSize } = source;
  if ('data' in source) {
    for (let at = 0; at < numbers.length; at++)
      numbers[at] = source.getComponent(first + Math.floor(at / itemSize), at % itemSize);
    return;
  }
  numbers.set(source.array.subarray(first * itemSize, first * itemSize + numbers.length));
  if (!source.normalized) return;
  const unit = MathUtils.denormalize(1, source.array as Float32Array);
  for (let at = 0; at < numbers.length; at++) numbers[at] = Math.max(numbers[at] * unit, -1);
}

function put(name: string, numbers: Float32Array, instances: InstancedMesh, copy: number): void {
  instances.getMatrixAt(copy, placement);
  if (name === 'position') new BufferAttribute(numbers, 3).applyMatrix4(placement);
  if (name === 'normal') new BufferAttribute(numbers, 3).applyNormalMatrix(turning.getNormalMatrix(placement));
}
