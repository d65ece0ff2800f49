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

/** Consecutive elements of a geometry's index, or consecutive vertices if it has no index. */
export type ElementRange = { start: number; count: number };
/**
 * A shape that is to be copied into a pool. `geometry` is kept here, because the mesh may get another one before the
 * copy is complete.
 */
export type ShapeSource = { mesh: Mesh; geometry: BufferGeometry; attributes: readonly string[]; range: ElementRange };
/** Numbers of vertices and index elements. */
export type ShapeSize = { vertices: number; indices: number };

/** How many vertices or index elements are copied in one step. Writing to newly allocated memory is slow. */
const COPY_STEP = 1024;

const instanceMatrix = new Matrix4();
const normalMatrix = new Matrix3();

export const instancesOf = (mesh: Mesh): InstancedMesh | undefined =>
  (mesh as InstancedMesh).isInstancedMesh ? (mesh as InstancedMesh) : undefined;

export function measureShape(mesh: Mesh, { count }: ElementRange): ShapeSize {
  const copies = instancesOf(mesh)?.count ?? 1;
  const { index, attributes } = mesh.geometry;
  return { vertices: copies * (index ? attributes['position'].count : count), indices: copies * count };
}

/**
 * Copies a shape into a pool's geometry in small steps. `getTarget` returns that geometry, which may be replaced
 * between two steps. The copy always has an index, and each instance of an `InstancedMesh` gets vertices of its own.
 */
export function* copyShape(
  { mesh, geometry, attributes: names, range: { start, count } }: ShapeSource,
  getTarget: () => BufferGeometry,
  { vertices, indices }: ShapeSize,
): Generator<void> {
  const { attributes, index } = geometry;
  const instances = instancesOf(mesh);
  const vertexCount = index ? attributes['position'].count : count;
  const first = index ? 0 : start;
  for (let instance = 0; instance < (instances?.count ?? 1); instance++) {
    const firstVertex = vertices + instance * vertexCount;
    for (const name of names)
      for (let from = 0; from < vertexCount; from += COPY_STEP) {
        const list = getTarget().attributes[name] as BufferAttribute;
        const numbers = openForWriting(
          list,
          firstVertex + from,
          Math.min(COPY_STEP, vertexCount - from),
        ) as Float32Array;
        copyAttributeValues(numbers, attributes[name], first + from);
        if (instances) applyInstanceMatrix(name, numbers, instances, instance);
        yield;
      }
    for (let from = 0; from < count; from += COPY_STEP) {
      const order = openForWriting(
        getTarget().index!,
        indices + instance * count + from,
        Math.min(COPY_STEP, count - from),
      );
      for (let at = 0; at < order.length; at++)
        order[at] = firstVertex + (index ? index.array[start + from + at] : from + at);
      yield;
    }
  }
}

/** Returns a part of the attribute's array for writing, and marks it for upload. */
function openForWriting(list: BufferAttribute, first: number, count: number) {
  const { itemSize } = list;
  list.addUpdateRange(first * itemSize, count * itemSize);
  list.needsUpdate = true;
  return list.array.subarray(first * itemSize, (first + count) * itemSize);
}

function copyAttributeValues(
  target: Float32Array,
  source: BufferAttribute | InterleavedBufferAttribute,
  first: number,
): void {
  const { itemSize } = source;
  if ('data' in source) {
    for (let at = 0; at < target.length; at++)
      target[at] = source.getComponent(first + Math.floor(at / itemSize), at % itemSize);
    return;
  }
  target.set(source.array.subarray(first * itemSize, first * itemSize + target.length));
  if (!source.normalized) return;
  const unit = MathUtils.denormalize(1, source.array as Float32Array);
  for (let at = 0; at < target.length; at++) target[at] = Math.max(target[at] * unit, -1);
}

function applyInstanceMatrix(name: string, numbers: Float32Array, instances: InstancedMesh, instance: number): void {
  instances.getMatrixAt(instance, instanceMatrix);
  if (name === 'position') new BufferAttribute(numbers, 3).applyMatrix4(instanceMatrix);
  if (name === 'normal')
    new BufferAttribute(numbers, 3).applyNormalMatrix(normalMatrix.getNormalMatrix(instanceMatrix));
}
