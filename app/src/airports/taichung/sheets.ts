import {
  BoxGeometry,
  type BufferGeometry,
  InstancedMesh,
  type Material,
  Matrix4,
  Mesh,
  type Object3D,
  Quaternion,
  Vector3,
} from 'three';
import type { PlanPoint, Polyline } from '../../core/plan';
import {
  createMergedShapes,
  lerpPoint,
  type MergedShapes,
  type Point,
} from '../../scene/blocks/geometry/merged-shapes';

export type Sheet = ReturnType<typeof createSheet>;
/** A straight bar with a square section. */
export type FrameMember = { a: Point; b: Point; thickness: number };

export const atHeight = ([x, z]: PlanPoint, y: number): Point => [x, y, z];
export const lowerPoint = ([x, y, z]: Point, by: number): Point => [x, y - by, z];
export const raisePoint = ([x, y, z]: Point, by: number): Point => [x, y + by, z];
export const toPlanPoint = ([x, , z]: Point): PlanPoint => [x, z];

/**
 * Collects flat faces, which `finish` turns into one named mesh. A face is visible from the side on which its corners
 * run counter-clockwise.
 */
export function createSheet(parent: Object3D, name: string, material: Material) {
  const shapes = createMergedShapes(parent);
  const quad = (a: Point, b: Point, c: Point, d: Point) => shapes.quad(a, b, c, d, material);
  const addHorizontalFace = (ring: Polyline, y: number, facing: 'up' | 'down' = 'up') => {
    // A mapped polygon faces down. Mirroring its outline and then the finished face turns it over, but moves no corner.
    const zSign = facing === 'up' ? -1 : 1;
    const outline = ring.map(([x, z]): PlanPoint => [x, zSign * z]);
    shapes.mappedPolygon(outline, (x, z) => [x, y, zSign * z], material);
  };
  return {
    quad,
    triangle: (a: Point, b: Point, c: Point) => shapes.triangle(a, b, c, material),
    addHorizontalFace,
    /**
     * Adds a vertical face from the height `foot` up to two points. It is visible from the left of the line from the
     * first point to the second.
     */
    addVerticalFace: (from: Point, to: Point, foot: number) =>
      quad(atHeight(toPlanPoint(from), foot), from, to, atHeight(toPlanPoint(to), foot)),
    /** Adds a solid with this outline. */
    slab: (ring: Polyline, bottom: number, top: number) => shapes.slab(ring, bottom, top, material),
    finish(): Mesh {
      const [mesh = new Mesh(undefined, material)] = shapes.finish();
      mesh.name = name;
      return mesh;
    },
  };
}

/** The height at which a wall begins, or a function that returns it for each point of the wall. */
export type WallBottom = number | ((point: PlanPoint) => number);

/** Adds a vertical face to an edge of a ring. It is visible from outside the ring. */
export function addWall(
  shapes: MergedShapes,
  edge: readonly [from: PlanPoint, to: PlanPoint],
  isRingClockwise: boolean,
  bottom: WallBottom,
  top: number,
  material: Material,
): void {
  const [from, to] = isRingClockwise ? edge : [edge[1], edge[0]]; // a quad is visible from only one side
  const bottomAt = (point: PlanPoint) => atHeight(point, typeof bottom === 'number' ? bottom : bottom(point));
  shapes.quad(bottomAt(from), atHeight(from, top), atHeight(to, top), bottomAt(to), material);
}

/** Adds one mesh with an instance for each matrix, or nothing if there are none. */
export function addInstances(
  parent: Object3D,
  name: string,
  geometry: BufferGeometry,
  material: Material,
  matrices: readonly Matrix4[],
): InstancedMesh | undefined {
  if (matrices.length === 0) return undefined;
  const mesh = new InstancedMesh(geometry, material, matrices.length);
  matrices.forEach((matrix, i) => {
    mesh.setMatrixAt(i, matrix);
  });
  mesh.name = name;
  parent.add(mesh);
  return mesh;
}

export const placementMatrix = (point: Point, yaw = 0): Matrix4 =>
  new Matrix4().makeRotationY(yaw).setPosition(...point);

const UP = new Vector3(0, 1, 0);

/** Adds straight bars as one mesh. */
export function addMembers(parent: Object3D, name: string, material: Material, members: readonly FrameMember[]): void {
  const matrices = members.map(({ a, b, thickness }) => {
    const span = new Vector3(...b).sub(new Vector3(...a));
    const size = new Vector3(thickness, span.length(), thickness);
    return new Matrix4().compose(
      new Vector3(...lerpPoint(a, b, 0.5)),
      new Quaternion().setFromUnitVectors(UP, span.normalize()),
      size,
    );
  });
  addInstances(parent, name, new BoxGeometry(), material, matrices);
}
