import type { Object3D, Vector3 } from 'three';
import { buildAircraftModel } from '../../../aircraft/aircraft-model';
import { boundsOfParts, type Footprint, type PlanBox } from '../../../aircraft/placement/footprints';
import { disposeAircraftModel } from '../../../aircraft/placement/model-placement';
import { boundsOf, type PlanPoint, type Polyline } from '../../../core/plan';
import type { SceneModel } from '../../../scene/contracts/scene-model';
import { createPlanCells } from '../../routing/plan-cells';
import { forEachTriangle } from '../../routing/static-collision';
import { type KaohsiungStandLayout, NO_FOOTPRINTS } from './stand-layout';
import { CELL_M, PAVING_TOP_M } from './structure-boxes';
import { createFootprintPlacer } from './turboprop-envelope';

export type KaohsiungPoseClearance = {
  paved(point: Readonly<PlanPoint>): boolean;
  /**
   * Whether an aircraft fits at a pose. It must touch no building and no footprint in `occupied`, keep off the runway,
   * and have every wheel on paving.
   */
  clear(model: string, point: Readonly<PlanPoint>, yaw: number, occupied?: readonly Footprint[]): boolean;
};

/**
 * The area around the runway that simulated aircraft on the ground must not enter: 3370 m by 292 m, in scene
 * coordinates.
 */
const kaohsiungRunwayExclusion: Polyline = [
  [-1689.0404546403417, -215.78612900146828],
  [1679.0804022163686, -103.26104910006272],
  [1669.3304546403417, 188.57612900146825],
  [-1698.7904022163686, 76.05104910006271],
];

/**
 * The ground is tested at nine points around each wheel, which lie this far from it along both axes of the aircraft.
 */
const PROBES_M = [-0.25, 0, 0.25];

export function createKaohsiungPoseClearance({
  layout,
  model: { groups },
}: {
  layout: Pick<KaohsiungStandLayout, 'clear'>;
  model: Pick<SceneModel, 'groups'>;
}): KaohsiungPoseClearance {
  const isPaved = createPavingTest(groups.airfield);
  const footprintAt = createFootprintPlacer();
  return {
    paved: (point) => isPaved(point[0], point[1]),
    clear(model, point, yaw, occupied = NO_FOOTPRINTS) {
      const x = point[0];
      const z = point[1];
      const ux = Math.cos(yaw);
      const uz = -Math.sin(yaw);
      const footprint = footprintAt(model, x, z, ux, uz);
      if (!layout.clear(footprint, occupied) || reachesRunway(footprint)) return false;
      for (const wheel of gearContactPoints(model)) {
        for (const probeAhead of PROBES_M) {
          for (const probeAside of PROBES_M) {
            const ahead = wheel[0] + probeAhead;
            const aside = wheel[1] + probeAside;
            if (!isPaved(x + ahead * ux - aside * uz, z + ahead * uz + aside * ux)) return false;
          }
        }
      }
      return true;
    },
  };
}

// ── The runway ──

/**
 * The axes for the separating axis test below: those at right angles to the sides of the runway area, and those of the
 * scene.
 */
const SEPARATING_AXES: Polyline = [
  ...kaohsiungRunwayExclusion.map(([x, z], index, corners): PlanPoint => {
    const [nextX, nextZ] = corners[(index + 1) % corners.length];
    return [z - nextZ, nextX - x];
  }),
  [1, 0],
  [0, 1],
];
/** Where the runway area begins and ends along each axis. */
const RUNWAY_AREA_PROJECTIONS = SEPARATING_AXES.map(([axisX, axisZ]) => {
  const corners = kaohsiungRunwayExclusion.map(([x, z]) => x * axisX + z * axisZ);
  return { axisX, axisZ, areaBegins: Math.min(...corners), areaEnds: Math.max(...corners) };
});

/** Whether a rectangle overlaps or touches the area around the runway. */
export function overlapsRunwayArea({ minX, maxX, minZ, maxZ }: Readonly<PlanBox>): boolean {
  for (const { axisX, axisZ, areaBegins, areaEnds } of RUNWAY_AREA_PROJECTIONS) {
    // the nearest and the farthest corner of the rectangle along this axis
    const boxBegins = Math.min(minX * axisX, maxX * axisX) + Math.min(minZ * axisZ, maxZ * axisZ);
    const boxEnds = Math.max(minX * axisX, maxX * axisX) + Math.max(minZ * axisZ, maxZ * axisZ);
    const hasGapOnAxis = boxEnds < areaBegins || boxBegins > areaEnds;
    if (hasGapOnAxis) return false;
  }
  return true;
}

const scratchBounds: PlanBox = { minX: 0, maxX: 0, minZ: 0, maxZ: 0 };

/** Whether a footprint touches the runway area. */
function reachesRunway(footprint: Footprint): boolean {
  // A quick test comes first. It can wrongly find an overlap, because the stored bounds may be a little too large.
  const { bounds: roughBounds } = footprint;
  if (!overlapsRunwayArea(roughBounds)) return false;
  const exactBounds = boundsOfParts(footprint.parts, scratchBounds);
  return overlapsRunwayArea(exactBounds);
}

// ── The paving ──

type PavedTriangle = PlanBox & { ax: number; az: number; bx: number; bz: number; cx: number; cz: number };

const PAVING = { minHeightM: -0.01, levelM: 1e-5, minDoubleAreaM2: 1e-7 };
/**
 * Rounding tolerance for `containsPoint`, which compares the doubled areas of triangles. Because of it, points just
 * outside an edge count as inside.
 */
const EDGE_TOLERANCE_M2 = 1e-7;
const ROUNDING_M = 1e-8;

/** Returns a function that tells whether a point lies on paving. */
function createPavingTest(airfield: Object3D): (x: number, z: number) => boolean {
  const cells = collectPavedTriangles(airfield);
  // The triangle that contained the last point is tested first, because successive points are close together.
  let lastTriangle: PavedTriangle | undefined;
  return (x, z) => {
    if (lastTriangle && containsPoint(lastTriangle, x, z)) return true;
    const cell = cells.at(x, z);
    if (!cell) return false;
    for (const triangle of cell) {
      if (!containsPoint(triangle, x, z)) continue;
      lastTriangle = triangle;
      return true;
    }
    return false;
  };
}

/** Returns a grid in which each cell lists the triangles of the paving that overlap it. */
function collectPavedTriangles(airfield: Object3D) {
  const cells = createPlanCells(CELL_M, (): PavedTriangle[] => []);
  const addIfPaving = (a: Vector3, b: Vector3, c: Vector3) => {
    const doubleAreaM2 = Math.abs((b.x - a.x) * (c.z - a.z) - (b.z - a.z) * (c.x - a.x));
    const isPaving = isAtPavingHeight(a, b, c) && doubleAreaM2 >= PAVING.minDoubleAreaM2;
    if (!isPaving) return;
    const corners = [a, b, c].map(({ x, z }): PlanPoint => [x, z]);
    const bounds = boundsOf(corners);
    const boundsWithTolerance = boundsOf(corners, edgeToleranceM(doubleAreaM2, bounds));
    const [minX, maxX, minZ, maxZ] = boundsWithTolerance; // `containsPoint` ignores all points outside them
    const triangle = { minX, maxX, minZ, maxZ, ax: a.x, az: a.z, bx: b.x, bz: b.z, cx: c.x, cz: c.z };
    for (const cell of cells.overlapping(bounds)) cell.push(triangle);
  };

  airfield.updateWorldMatrix(true, true);
  for (const object of airfield.children) {
    const repeatsOtherMeshes = object.userData['drawnTogether']; // the other meshes are children of `airfield`, too
    if (!repeatsOtherMeshes) forEachTriangle(object, addIfPaving);
  }
  return cells;
}

/** Whether a triangle is level, and at the height of the paved ground. */
function isAtPavingHeight(a: Vector3, b: Vector3, c: Vector3): boolean {
  const low = Math.min(a.y, b.y, c.y);
  const high = Math.max(a.y, b.y, c.y);
  const isLevel = high - low <= PAVING.levelM;
  return isLevel && low >= PAVING.minHeightM && high <= PAVING_TOP_M;
}

/** Returns how far outside a triangle a point may lie so that `containsPoint` still returns true. */
function edgeToleranceM(doubleArea: number, [minX, maxX, minZ, maxZ]: ReturnType<typeof boundsOf>): number {
  const longerSideM = Math.max(maxX - minX, maxZ - minZ);
  return ((2 * EDGE_TOLERANCE_M2) / doubleArea) * longerSideM + ROUNDING_M;
}

function containsPoint(triangle: PavedTriangle, x: number, z: number): boolean {
  if (x < triangle.minX || x > triangle.maxX || z < triangle.minZ || z > triangle.maxZ) return false;
  const { ax, az, bx, bz, cx, cz } = triangle;
  // Twice the areas of the triangles that the point forms with each edge. Inside, all have the same sign.
  const areaAtAB = (bx - ax) * (z - az) - (bz - az) * (x - ax);
  const areaAtBC = (cx - bx) * (z - bz) - (cz - bz) * (x - bx);
  const areaAtCA = (ax - cx) * (z - cz) - (az - cz) * (x - cx);
  const smallestArea = Math.min(areaAtAB, areaAtBC, areaAtCA);
  const largestArea = Math.max(areaAtAB, areaAtBC, areaAtCA);
  const haveAllPositiveSign = smallestArea >= -EDGE_TOLERANCE_M2;
  const haveAllNegativeSign = largestArea <= EDGE_TOLERANCE_M2;
  return haveAllPositiveSign || haveAllNegativeSign;
}

// ── The wheels ──

const TOUCHING_M = 0.01;
/** The contact points of each aircraft type, kept while the page is open. */
const contactPoints = new Map<string, Polyline>();

/**
 * Returns the points where the tyres of an aircraft type touch the ground, as metres ahead of the aircraft's middle and
 * metres to its right.
 */
function gearContactPoints(model: string): Polyline {
  const knownPoints = contactPoints.get(model);
  if (knownPoints) return knownPoints;
  const points = measureGearContacts(model);
  contactPoints.set(model, points);
  return points;
}

function measureGearContacts(model: string): PlanPoint[] {
  const object = buildAircraftModel(model);
  object.updateMatrixWorld(true);
  const corners: Vector3[] = [];
  forEachTriangle(object.userData.gear, (a, b, c) => corners.push(a.clone(), b.clone(), c.clone()));
  disposeAircraftModel(object);
  const groundY = corners.reduce((lowest, { y }) => Math.min(lowest, y), Infinity);
  const points = corners
    .filter(({ y }) => y <= groundY + TOUCHING_M)
    .map(({ x, z }): PlanPoint => [Number(x.toFixed(5)), Number(z.toFixed(5))]);
  const withoutDuplicates = new Map(points.map((point) => [point.join(), point]));
  return [...withoutDuplicates.values()];
}
