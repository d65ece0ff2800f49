import {
  BufferAttribute,
  BufferGeometry,
  type InstancedMesh,
  MathUtils,
  Matrix3,
  Matrix4,
  type Mesh,
  Sphere,
} from 'three';

/** The stretch of a mesh's geometry that one material draws: corners of its index, or vertices where it has none. */
export type Stretch = { start: number; count: number };

const placement = new Matrix4();
const turning = new Matrix3();

export const instancesOf = (mesh: Mesh): InstancedMesh | undefined =>
  (mesh as InstancedMesh).isInstancedMesh ? (mesh as InstancedMesh) : undefined;

/**
 * The one form that a pool takes in: indexed, with only `names`, and with all instances put in place. What has that form
 * already is not copied.
 */
export function poolShapeOf(mesh: Mesh, names: readonly string[], { start, count }: Stretch): BufferGeometry {
  const { attributes, index } = mesh.geometry;
  const instances = instancesOf(mesh);
  const copies = instances?.count ?? 1;
  const corners = index ? index.array.subarray(start, start + count) : undefined;
  const vertices = corners ? attributes['position'].count : count;
  const first = corners ? 0 : start;

  const shape = new BufferGeometry();
  for (const name of names) {
    const source = attributes[name];
    const { itemSize } = source;
    if (source.array instanceof Float32Array && !('data' in source) && !instances) {
      const numbers = source.array.subarray(first * itemSize, (first + vertices) * itemSize);
      shape.setAttribute(name, new BufferAttribute(numbers, itemSize));
      continue;
    }
    const values = new Float32Array(vertices * copies * itemSize);
    if ('data' in source) {
      for (let vertex = 0; vertex < vertices; vertex++)
        for (let part = 0; part < itemSize; part++)
          values[vertex * itemSize + part] = source.getComponent(first + vertex, part);
    } else {
      values.set(source.array.subarray(first * itemSize, (first + vertices) * itemSize));
      if (source.normalized) {
        const unit = MathUtils.denormalize(1, source.array as Float32Array);
        for (let at = 0; at < vertices * itemSize; at++) values[at] = Math.max(values[at] * unit, -1);
      }
    }
    for (let copy = 1; copy < copies; copy++) values.copyWithin(copy * vertices * itemSize, 0, vertices * itemSize);
    shape.setAttribute(name, new BufferAttribute(values, itemSize));
  }
  shape.setIndex(new BufferAttribute(corners && !instances ? corners : orderOf(corners, count, copies, vertices), 1));
  if (instances) placeCopies(shape, instances, vertices);
  shape.boundingSphere = new Sphere(); // the pool's own culling is not used
  return shape;
}

function orderOf(corners: ArrayLike<number> | undefined, count: number, copies: number, vertices: number) {
  const order = new Uint32Array(count * copies);
  if (corners) order.set(corners);
  else for (let corner = 0; corner < count; corner++) order[corner] = corner;
  for (let at = count; at < order.length; at++) order[at] = order[at - count] + vertices;
  return order;
}

function placeCopies({ attributes }: BufferGeometry, instances: InstancedMesh, vertices: number): void {
  for (let copy = 0; copy < instances.count; copy++) {
    const part = (name: string) =>
      new BufferAttribute(attributes[name].array.subarray(copy * vertices * 3, (copy + 1) * vertices * 3), 3);
    instances.getMatrixAt(copy, placement);
    part('position').applyMatrix4(placement);
    if (attributes['normal']) part('normal').applyNormalMatrix(turning.getNormalMatrix(placement));
  }
}
