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

/** Consecutive elements of a geometry's index, or vertices if it has no index. */
export type Stretch = { start: number; count: number };
/**
 * A shape that a pool copies. `geometry` is kept here, because the mesh may get another one before the copy is
 * complete.
 */
export type Source = { mesh: Mesh; geometry: BufferGeometry; attributes: readonly string[]; stretch: Stretch };
/** Numbers of vertices and index elements. */
export type Room = { vertices: number; corners: number };

/** Vertices or index elements that are copied in one step. Writing to newly allocated memory is slow. */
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
 * Copies a shape in small steps to the positions `vertices` and `indices` of a pool's geometry. There all shapes are
 * indexed, and each instance has vertices of its own. `getTarget` returns that geometry, which may be replaced between
 * two steps.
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

/** Returns part of a list for writing, and marks it for upload. */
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
