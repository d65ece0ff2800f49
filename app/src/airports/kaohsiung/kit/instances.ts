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
const MIN_STRIP_M = 0.001;

/** Returns the matrix that scales a unit shape, turns it about the vertical axis and moves its centre to (x, y, z). */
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

/** Returns the yaw that turns the x axis of a shape into the direction from one point to another. */
const yawBetween = (from: PlanPoint, to: PlanPoint): number => Math.atan2(from[1] - to[1], to[0] - from[0]);

/** Adds one mesh with an instance for each matrix, or nothing if there are none. */
export function addInstancedMesh(
  group: Object3D,
  name: string,
  geometry: BufferGeometry,
  material: Material,
  matrices: readonly Matrix4[],
): InstancedMesh | undefined {
  if (matrices.length === 0) return undefined;
  const mesh = createInstancedMesh(name, geometry, material, matrices);
  group.add(mesh);
  return mesh;
}

function createInstancedMesh(
  name: string,
  geometry: BufferGeometry,
  material: Material,
  matrices: readonly Matrix4[],
): InstancedMesh {
  const mesh = new InstancedMesh(geometry, material, matrices.length);
  for (const [i, matrix] of matrices.entries()) mesh.setMatrixAt(i, matrix);
  mesh.name = name;
  mesh.castShadow = mesh.receiveShadow = true;
  return mesh;
}

/** Adds the matrix that makes a unit box a painted line on the ground. */
export function pushPaintStrip(
  matrices: Matrix4[],
  from: PlanPoint,
  to: PlanPoint,
  height: number,
  width: number,
): void {
  const length = distance(from, to);
  if (length <= MIN_STRIP_M) return;
  const [x, z] = midpoint(from, to);
  matrices.push(boxInstanceMatrix(x, height, z, length, PAINT_THICKNESS_M, width, yawBetween(from, to)));
}

export type BeamBatch = {
  /**
   * Adds a beam. `width` and `depth` are those of its cross-section: in an upright beam, `width` lies along x and
   * `depth` along z. `depth` defaults to `width`.
   */
  beam(from: Point, to: Point, width: number, depth?: number): void;
  /** Adds all beams to the group as one mesh, even if there are none. */
  finish(name: string): InstancedMesh;
};

export function createBeamBatch(group: Object3D, material: Material): BeamBatch {
  const matrices: Matrix4[] = [];
  return {
    beam(from, to, width, depth = width) {
      const span = new Vector3(to[0] - from[0], to[1] - from[1], to[2] - from[2]);
      const middle = new Vector3(...from).addScaledVector(span, 0.5);
      const size = new Vector3(width, span.length(), depth);
      matrices.push(new Matrix4().compose(middle, new Quaternion().setFromUnitVectors(UP, span.normalize()), size));
    },
    finish(name) {
      const mesh = createInstancedMesh(name, UNIT_BOX, material, matrices);
      group.add(mesh);
      return mesh;
    },
  };
}
