import {
  CylinderGeometry,
  ExtrudeGeometry,
  Group,
  LOD,
  type Material,
  type Object3D,
  Quaternion,
  Shape,
  SphereGeometry,
  Vector2,
  Vector3,
} from 'three';
import { createMergedShapes, type Point } from '../../../../scene/blocks/geometry/merged-shapes';
import type { Surface } from './palette';
import type { Ring } from './rings';

/** A row of points in space. A loft connects such rows. */
export type Row = readonly Point[];
export type Lift = (x: number, z: number, index: number) => number;

/** Values of the argument `isDetail`. The body casts shadows, while details are drawn only from nearby. */
export const [AS_BODY, AS_DETAIL] = [false, true];

const CYLINDER_SIDES = 12;
const SPHERE_SEGMENTS = [16, 9] as const; // enough for the largest spheres, the crowns of trees
const ARCH = { jambShare: 0.58, segments: 16 };
const MIN_BAR_M = 1e-4;
const LOD_HYSTERESIS = 0.1;
const UP = new Vector3(0, 1, 0);

export type LandmarkShapeBuilder = ReturnType<typeof createShapeBuilder>;

/**
 * Creates a builder that collects shapes and merges them into one mesh for each surface and level of detail. Faces are
 * visible from one side only. List the points of each row clockwise as seen from above, like those of a `Ring`, and the
 * rows of a loft from the bottom up. Then lofts face outward and caps face up.
 */
export function createShapeBuilder(parent: Object3D, materials: Record<Surface, Material>) {
  const details = new Group();
  const [bodyShapes, detailShapes] = [createMergedShapes(parent), createMergedShapes(details)];
  const selectShapes = (isDetail: boolean) => (isDetail ? detailShapes : bodyShapes);
  const [direction, directionBeforeTurn, corner] = [new Vector3(), new Vector3(), new Vector3()];
  const tilt = new Quaternion();

  /** Adds a box. (x, y, z) is the middle of its underside. */
  function block(
    surface: Surface,
    width: number,
    height: number,
    depth: number,
    x: number,
    y: number,
    z: number,
    isDetail = false,
  ): void {
    selectShapes(isDetail).box(width, height, depth, x, y + height / 2, z, materials[surface]);
  }

  function cylinder(
    surface: Surface,
    radius: number,
    height: number,
    x: number,
    y: number,
    z: number,
    isDetail = true,
    topRadius = radius,
  ): void {
    const shape = new CylinderGeometry(topRadius, radius, height, CYLINDER_SIDES);
    selectShapes(isDetail).add(shape.translate(x, y + height / 2, z), materials[surface]);
  }

  function sphere(
    surface: Surface,
    sizeX: number,
    sizeY: number,
    sizeZ: number,
    x: number,
    y: number,
    z: number,
  ): void {
    const shape = new SphereGeometry(0.5, ...SPHERE_SEGMENTS);
    bodyShapes.add(shape.scale(sizeX, sizeY, sizeZ).translate(x, y, z), materials[surface]);
  }

  function bar(surface: Surface, from: Point, to: Point, thickness: number, isDetail = true): void {
    direction.set(to[0] - from[0], to[1] - from[1], to[2] - from[2]);
    const length = direction.length();
    if (length < MIN_BAR_M) return;
    // Tilted first and then turned about the vertical axis, so that the top of a horizontal bar stays horizontal. A
    // single rotation would twist the bar.
    const heading = Math.atan2(direction.x, direction.z);
    directionBeforeTurn.set(0, direction.y, Math.hypot(direction.x, direction.z)).normalize();
    tilt.setFromUnitVectors(UP, directionBeforeTurn);
    selectShapes(isDetail).hexahedron((x, y, z) => {
      corner.set((x - 0.5) * thickness, y * length, (z - 0.5) * thickness);
      corner.applyQuaternion(tilt).applyAxisAngle(UP, heading);
      return [from[0] + corner.x, from[1] + corner.y, from[2] + corner.z];
    }, materials[surface]);
  }

  /** Adds a bar from each point to the next. */
  function rail(surface: Surface, points: Row, thickness: number, isDetail = true): void {
    for (let i = 1; i < points.length; i++) bar(surface, points[i - 1], points[i], thickness, isDetail);
  }

  function prism(
    surface: Surface,
    ring: Ring,
    y: number,
    height: number,
    holes: readonly Ring[] = [],
    isDetail = false,
  ): void {
    selectShapes(isDetail).slab(ring, y, y + height, materials[surface], holes);
  }

  /** Connects each row of points to the next by quads. In closed rows, the last point is followed by the first. */
  function loft(surface: Surface, rows: readonly Row[], isDetail = false, hasClosedRows = true): void {
    for (let row = 1; row < rows.length; row++) {
      const [low, high] = [rows[row - 1], rows[row]];
      const quadCount = hasClosedRows ? low.length : low.length - 1;
      for (let i = 0; i < quadCount; i++) {
        const next = (i + 1) % low.length;
        selectShapes(isDetail).quad(low[i], high[i], high[next], low[next], materials[surface]);
      }
    }
  }

  /** Adds a surface through rows of points. Unlike in `loft`, the last point of a row is not joined to its first. */
  function sheet(surface: Surface, rows: readonly Row[], isDetail = false): void {
    const hasClosedRows = false;
    loft(surface, rows, isDetail, hasClosedRows);
  }

  /** Fills the area within a closed row of points. */
  function cap(surface: Surface, points: Row): void {
    const mean = (axis: number) => points.reduce((sum, point) => sum + point[axis], 0) / points.length;
    const middle: Point = [mean(0), mean(1), mean(2)];
    // All points of this row are the same, so that the loft becomes a fan of triangles.
    const rowOfMiddles = points.map(() => middle);
    loft(surface, [points, rowOfMiddles]);
  }

  /** Adds a wall with an arched opening at its bottom. It is centred on (x, z) and turned about that point by `yaw`. */
  function arch(
    surface: Surface,
    width: number,
    height: number,
    depth: number,
    x: number,
    y: number,
    z: number,
    openingWidth = 0,
    openingHeight = 0,
    isDetail = true,
    yaw = 0,
  ): void {
    const outline = [
      [-width / 2, 0],
      ...createArchOutline(openingWidth, openingHeight),
      [width / 2, 0],
      [width / 2, height],
      [-width / 2, height],
    ];
    const face = new Shape(outline.map(([u, v]) => new Vector2(u, v)));
    const slab = new ExtrudeGeometry(face, { depth, bevelEnabled: false });
    selectShapes(isDetail).add(
      slab
        .translate(0, 0, -depth / 2)
        .rotateY(yaw)
        .translate(x, y, z),
      materials[surface],
    );
  }

  /** Creates the meshes; call it once, at the end. Detail is hidden beyond `detailsVisibleWithinM` from the camera. */
  function flush(detailsVisibleWithinM: number): void {
    bodyShapes.finish();
    for (const mesh of detailShapes.finish()) mesh.castShadow = false;
    if (details.children.length === 0) return;
    const hiddenLevel = new Group();
    // This empty level replaces the details when the camera is far away. Once it is visible, three.js hides it only
    // when the camera is 10 % nearer than that. So it must begin hidden, or the details could be missing at first.
    hiddenLevel.visible = false;
    parent.add(new LOD().addLevel(details, 0).addLevel(hiddenLevel, detailsVisibleWithinM, LOD_HYSTERESIS));
  }

  return { block, cylinder, sphere, bar, rail, prism, loft, sheet, cap, level: ringAtHeight, arch, flush };
}

/** Turns an outline into points at the height `y`, scaled about the origin. `lift` returns extra height for a point. */
export function ringAtHeight(ring: Ring, y: number, scaleX = 1, scaleZ = scaleX, lift?: Lift): Point[] {
  return ring.map(([x, z], index) => [x * scaleX, y + (lift?.(x, z, index) ?? 0), z * scaleZ]);
}

export const raiseRow = (row: Row, by: number): Point[] => row.map(([x, y, z]) => [x, y + by, z]);

/** Returns the points with this index from all rows. They form a line from the first cross-section to the last. */
export const columnOfPoints = (rows: readonly Row[], index: number): Point[] => rows.map((row) => row[index]);

export const closedRow = (row: Row): Point[] => [...row, row[0]];

function createArchOutline(width: number, height: number): number[][] {
  if (width === 0) return [];
  const archFootY = ARCH.jambShare * height;
  const head = Array.from({ length: ARCH.segments + 1 }, (_, k) => {
    const angle = (Math.PI * k) / ARCH.segments;
    return [(-Math.cos(angle) * width) / 2, archFootY + Math.sin(angle) * (height - archFootY)];
  });
  return [[-width / 2, 0], ...head, [width / 2, 0]];
}
