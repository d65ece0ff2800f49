import { type Mesh, type Object3D, Vector3 } from 'three';
import { boundsOf, type PlanPoint } from '../../core/plan';
import { listWorldMatrices } from '../../scene/blocks/geometry/scene-objects';
import type { SlicedBuild } from '../../scene/blocks/geometry/sliced-build';
import { boxOverlapsPolygon, type OrientedBox } from './boxes';
import { createPlanCells } from './plan-cells';

type StaticCollisionIndex = {
  /** Identifies the model of the buildings and its position. If it has changed, the index is built again. */
  stamp: string;
  /**
   * Whether a box on the plan touches no triangle of a building. Triangles that are completely above `maxY` are
   * ignored. With `ignoresWalls`, vertical triangles are ignored as well.
   */
  clear(box: OrientedBox, maxY?: number, ignoresWalls?: boolean): boolean;
};

const CELL_M = 8;
const MAX_PAVING_HEIGHT_M = 0.25; // lower triangles belong to paving and markings, which are no obstacles
const MIN_DOUBLED_PLAN_AREA = 1e-8; // triangles with a smaller area on the plan are walls
/**
 * Layout of the numbers of one triangle in `triangles`. The first six are the plan coordinates of the three corners.
 * The lowest height and `isWall` (0 or 1) follow at these offsets.
 */
const TRIANGLE = { lowestOffset: 6, isWallOffset: 7, numberCount: 8 };

/** The collision indexes of all airports. The key is the airport's scene data. */
const collisionIndexes = new WeakMap<object, StaticCollisionIndex>();

/** Returns the collision index of an airport's buildings, or null if it has not been built. */
export const serviceStructuresFor = (airport: object): StaticCollisionIndex | null =>
  collisionIndexes.get(airport) ?? null;

/**
 * Builds the collision index of an airport's buildings, unless it exists already. Vehicles use the index to keep clear
 * of the buildings.
 */
export function* registerServiceStructuresInSlices(
  airport: object,
  buildings: Object3D,
): SlicedBuild<StaticCollisionIndex> {
  buildings.updateWorldMatrix(true, true);
  const modelAndPosition = `${buildings.uuid}|${buildings.matrixWorld.elements.join(',')}`;
  const existingIndex = collisionIndexes.get(airport);
  const isUpToDate = existingIndex?.stamp === modelAndPosition;
  if (isUpToDate) return existingIndex;
  const index = yield* createCollisionIndexInSlices(buildings, modelAndPosition);
  collisionIndexes.set(airport, index);
  return index;
}

function* createCollisionIndexInSlices(buildings: Object3D, stamp: string): SlicedBuild<StaticCollisionIndex> {
  /** The data of all triangles in one flat list. TRIANGLE describes the layout. */
  const triangles: number[] = [];
  /** For each cell, the indexes in `triangles` at which its triangles begin. */
  const cells = createPlanCells(CELL_M, (): number[] => []);
  const addTriangle = (a: Vector3, b: Vector3, c: Vector3) => {
    const highestY = Math.max(a.y, b.y, c.y);
    if (highestY <= MAX_PAVING_HEIGHT_M) return;
    const lowestY = Math.min(a.y, b.y, c.y);
    const points = [a, b, c].map(({ x, z }): PlanPoint => [x, z]);
    const doubledPlanArea = Math.abs((b.z - c.z) * (a.x - c.x) + (c.x - b.x) * (a.z - c.z));
    const isWall = doubledPlanArea < MIN_DOUBLED_PLAN_AREA;
    const triangleOffset = triangles.length;
    for (const cell of cells.overlapping(boundsOf(points))) cell.push(triangleOffset);
    triangles.push(...points.flat(), lowestY, Number(isWall));
  };
  const meshes: Mesh[] = [];
  buildings.traverse((part) => {
    if ((part as Mesh).isMesh) meshes.push(part as Mesh);
  });
  for (const mesh of meshes) {
    readTriangles(mesh, addTriangle);
    yield;
  }

  let queryNumber = 0;
  /** The query in which each triangle was last tested. A triangle may be in several cells, but is tested only once. */
  const lastQueryOf = new Uint32Array(triangles.length / TRIANGLE.numberCount);
  const corners: [number, number][] = [
    [0, 0],
    [0, 0],
    [0, 0],
  ];

  function isBoxClear(box: OrientedBox, maxY = Infinity, ignoresWalls = false): boolean {
    queryNumber++;
    for (const cell of cells.under(box)) {
      for (const triangleOffset of cell) {
        const triangleNumber = triangleOffset / TRIANGLE.numberCount;
        const wasTested = lastQueryOf[triangleNumber] === queryNumber;
        if (wasTested || !isObstacle(triangleOffset, maxY, ignoresWalls)) continue;
        lastQueryOf[triangleNumber] = queryNumber;
        if (overlapsTriangle(box, triangleOffset)) return false;
      }
    }
    return true;
  }

  function isObstacle(triangleOffset: number, maxY: number, ignoresWalls: boolean): boolean {
    const isWall = triangles[triangleOffset + TRIANGLE.isWallOffset] === 1;
    if (isWall && ignoresWalls) return false;
    const lowestY = triangles[triangleOffset + TRIANGLE.lowestOffset];
    return lowestY <= maxY;
  }

  function overlapsTriangle(box: OrientedBox, triangleOffset: number): boolean {
    for (let corner = 0; corner < 3; corner++) {
      corners[corner][0] = triangles[triangleOffset + 2 * corner];
      corners[corner][1] = triangles[triangleOffset + 2 * corner + 1];
    }
    return boxOverlapsPolygon(box, corners);
  }

  return { stamp, clear: isBoxClear };
}

type TriangleVisitor = (a: Vector3, b: Vector3, c: Vector3) => void;

/**
 * Calls `visit` with the corners of each triangle, in scene coordinates. The next call overwrites the three vectors.
 */
export function forEachTriangle(group: Object3D, visit: TriangleVisitor): void {
  group.traverse((part) => {
    if ((part as Mesh).isMesh) readTriangles(part as Mesh, visit);
  });
}

function readTriangles(mesh: Mesh, visit: TriangleVisitor): void {
  const { index, attributes } = mesh.geometry;
  const { position } = attributes;
  if (!position) return;
  const cornerCount = (index ?? position).count;
  const a = new Vector3();
  const b = new Vector3();
  const c = new Vector3();
  for (const matrix of listWorldMatrices(mesh)) {
    const readCorner = (corner: number, into: Vector3) => {
      const vertex = index ? index.getX(corner) : corner;
      return into.fromBufferAttribute(position, vertex).applyMatrix4(matrix);
    };
    for (let firstCorner = 0; firstCorner + 2 < cornerCount; firstCorner += 3) {
      visit(readCorner(firstCorner, a), readCorner(firstCorner + 1, b), readCorner(firstCorner + 2, c));
    }
  }
}
