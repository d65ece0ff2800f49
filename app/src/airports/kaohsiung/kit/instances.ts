import {
  BoxGeometry,
  type BufferGeometry,
  InstancedMesh,
  type Material,
  Matrix4,
  type Object3D,
  Quaternion,
  Vector3,
} from 'three';
import { distance, midpoint, type PlanPoint } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';

export const UNIT_BOX = new BoxGeometry(1, 1, 1);

const UP = new Vector3(0, 1, 0);
const PAINT_THICKNESS_M = 0.012;
const MIN_MARK_M = 0.001;

/** Scales a unit shape, turns it about the vertical axis and moves its middle to (x, y, z). */
export function boxInstanceMatrix(
  x: number,
  y: number,
  z: number,
  sx: number,
  sy: number,
  sz: number,
  yaw = 0,
): Matrix4 {
  return new Matrix4()
    .makeRotationY(yaw)
    .scale(new Vector3(sx, sy, sz))
    .setPosition(x, y, z);
}

/** The turn that lays a shape's x axis along the line from one place to another. */
const yawAlong = (from: PlanPoint, to: PlanPoint): number => Math.atan2(from[1] - to[1], to[0] - from[0]);

/** One mesh for all the places; none for an empty list. */
export function addInstancedMesh(
  group: Object3D,
  name: string,
  geometry: BufferGeometry,
  material: Material,
  matrices: readonly Matrix4[],
): InstancedMesh | undefined {
  return matrices.length > 0 ? addInstances(group, name, geometry, material, matrices) : undefined;
}

function addInstances(
  group: Object3D,
  name: string,
  geometry: BufferGeometry,
  material: Material,
  matrices: readonly Matrix4[],
): InstancedMesh {
  const mesh = new InstancedMesh(geometry, material, matrices.length);
  for (const [i, matrix] of matrices.entries()) mesh.setMatrixAt(i, matrix);
  mesh.name = name;
  mesh.castShadow = mesh.receiveShadow = true;
  group.add(mesh);
  return mesh;
}

/** A painted line on the ground, as the place of a unit box. */
export function pushPaintStrip(list: Matrix4[], from: PlanPoint, to: PlanPoint, height: number, width: number): void {
  const length = distance(from, to);
  if (length <= MIN_MARK_M) return;
  const [x, z] = midpoint(from, to);
  list.push(boxInstanceMatrix(x, height, z, length, PAINT_THICKNESS_M, width, yawAlong(from, to)));
}

export type BeamBatch = {
  /** A member of section a × b. An upright one has a along x and b along z; the section turns with the member. */
  beam(from: Point, to: Point, a: number, b?: number): void;
  /** Adds all members as one mesh, also when there are none. */
  finish(name: string): InstancedMesh;
};

export function createBeamBatch(group: Object3D, material: Material): BeamBatch {
  const members: Matrix4[] = [];
  return {
    beam(from, to, a, b = a) {
      const along = new Vector3(to[0] - from[0], to[1] - from[1], to[2] - from[2]);
      const middle = new Vector3(...from).addScaledVector(along, 0.5);
      const size = new Vector3(a, along.length(), b);
      members.push(new Matrix4().compose(middle, new Quaternion().setFromUnitVectors(UP, along.normalize()), size));
    },
    finish: (name) => addInstances(group, name, UNIT_BOX, material, members),
  };
}
