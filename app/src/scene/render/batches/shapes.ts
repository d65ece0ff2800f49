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
 * A shape that is to be copied into a batch. `geometry` is kept here, because the mesh may get another one before the
 * copy is complete.
 */
export type ShapeSource = { mesh: Mesh; geometry: BufferGeometry; attributes: readonly string[]; range: ElementRange };
/** Numbers of vertices and index elements. */
export type BufferSize = { vertices: number; indices: number };

/** How many vertices or index elements are copied in one step. Writing to newly allocated memory is slow. */
const COPY_STEP = 1024;

const instanceMatrix = new Matrix4();
const normalMatrix = new Matrix3();

export const asInstancedMesh = (mesh: Mesh): InstancedMesh | undefined =>
  (mesh as InstancedMesh).isInstancedMesh ? (mesh as InstancedMesh) : undefined;

/** Returns the space that a part of a mesh needs in a batch. */
export function bufferSizeOf(mesh: Mesh, { count }: ElementRange): BufferSize {
  const instanceCount = asInstancedMesh(mesh)?.count ?? 1;
  const { index, attributes } = mesh.geometry;
  const vertexCount = index ? attributes['position'].count : count;
  return { vertices: instanceCount * vertexCount, indices: instanceCount * count };
}

/**
 * Copies a shape into a batch's geometry in small steps. `getTarget` returns that geometry, which may be replaced
 * between two steps. The copy always has an index, and each instance of an `InstancedMesh` gets vertices of its own.
 */
export function* copyShape(
  { mesh, geometry, attributes, range }: ShapeSource,
  getTarget: () => BufferGeometry,
  firstTargetVertex: number,
  firstTargetIndex: number,
): Generator<void> {
  const { index } = geometry;
  const instances = asInstancedMesh(mesh);
  const instanceCount = instances?.count ?? 1;
  const vertexCount = index ? geometry.attributes['position'].count : range.count;
  const firstSourceVertex = index ? 0 : range.start;
  for (let instance = 0; instance < instanceCount; instance++) {
    const firstVertex = firstTargetVertex + instance * vertexCount;
    for (const name of attributes)
      for (const { offset, length } of splitIntoSteps(vertexCount)) {
        const target = getTarget().attributes[name] as BufferAttribute;
        const values = openForWriting(target, firstVertex + offset, length) as Float32Array;
        copyAttributeValues(values, geometry.attributes[name], firstSourceVertex + offset);
        if (instances) applyInstanceMatrix(name, values, instances, instance);
        yield;
      }

    const firstIndex = firstTargetIndex + instance * range.count;
    for (const { offset, length } of splitIntoSteps(range.count)) {
      const vertexNumbers = openForWriting(getTarget().index!, firstIndex + offset, length);
      for (let at = 0; at < length; at++) {
        const vertexOfShape = index ? index.array[range.start + offset + at] : offset + at;
        vertexNumbers[at] = firstVertex + vertexOfShape;
      }
      yield;
    }
  }
}

function* splitIntoSteps(count: number): Generator<{ offset: number; length: number }> {
  for (let offset = 0; offset < count; offset += COPY_STEP)
    yield { offset, length: Math.min(COPY_STEP, count - offset) };
}

/** Returns a part of the attribute's array for writing, and marks it for upload. */
function openForWriting(attribute: BufferAttribute, first: number, count: number) {
  const { itemSize } = attribute;
  attribute.addUpdateRange(first * itemSize, count * itemSize);
  attribute.needsUpdate = true;
  return attribute.array.subarray(first * itemSize, (first + count) * itemSize);
}

/** Fills `target` with the values of an attribute, beginning with those of `firstVertex`. */
function copyAttributeValues(
  target: Float32Array,
  source: BufferAttribute | InterleavedBufferAttribute,
  firstVertex: number,
): void {
  const { itemSize } = source;
  const isInterleaved = 'data' in source;
  if (isInterleaved) {
    for (let at = 0; at < target.length; at++)
      target[at] = source.getComponent(firstVertex + Math.floor(at / itemSize), at % itemSize);
    return;
  }
  const start = firstVertex * itemSize;
  target.set(source.array.subarray(start, start + target.length));
  if (source.normalized) convertToFractions(target, source.array as Float32Array);
}

/**
 * Normalized attributes store fractions from −1 to 1 as integers. Converts such integers to fractions, in place.
 * `attributeArray` is the array that they come from. Only its type matters, such as `Int8Array`.
 */
function convertToFractions(values: Float32Array, attributeArray: Float32Array): void {
  const fractionPerUnit = MathUtils.denormalize(1, attributeArray);
  const minFraction = -1; // the smallest integer would give slightly less, such as −128 / 127
  for (let at = 0; at < values.length; at++) values[at] = Math.max(values[at] * fractionPerUnit, minFraction);
}

/** Moves copied positions and normals to where one instance of the mesh is. */
function applyInstanceMatrix(
  attributeName: string,
  values: Float32Array,
  instances: InstancedMesh,
  instance: number,
): void {
  instances.getMatrixAt(instance, instanceMatrix);
  if (attributeName === 'position') new BufferAttribute(values, 3).applyMatrix4(instanceMatrix);
  if (attributeName === 'normal')
    new BufferAttribute(values, 3).applyNormalMatrix(normalMatrix.getNormalMatrix(instanceMatrix));
}
