import type { Object3D } from 'three';
import { edgesOf, meanPoint, type PlanLine, type PlanPoint, planLine } from '../../../../core/plan';
import type { Point } from '../../../../scene/blocks/geometry/merged-shapes';
import { quadCorners, triangleGeometry } from '../../kit/meshes';
import { addLandmarkPrism, addLandmarkShape, type LandmarkPalette, type LandmarkPlan, relativeTo } from './kit';

// All sizes are metres, estimated by eye. x and z are relative to the site's centre.
const ORIGIN: PlanPoint = [0, 0];
const BASE_M = 7;
const TOWERS = [
  { x: -25, z: -25, height: 62, radius: 27 },
  { x: 37, z: 25, height: 36, radius: 32 },
];
/**
 * Width of a tower's core, as a share of the tower's width. The towers are wider than the mapped base. Without a core
 * that reaches the ground, they would seem to float.
 */
const CORE_SHARE = 0.85;
const TIERS = { count: 3, foot: 8, shift: 3, depthShare: 0.75 };
const HONEYCOMB = {
  cell: 7,
  fromWall: 0.16,
  halfStrip: 0.16,
  halfWidthShare: 0.51,
  halfHeightShare: 0.49,
  minShareOfLastCell: 0.45,
};
const STEPPED_BLOCKS = { count: 4, x: -35, z: 45, pitch: 12, radii: [18, 14], height: 8, rise: 1.6 } as const;
const WATERFRONT = { height: 9, pitchX: 24, pitchZ: 25, radii: [16, 15], plateY: 10, rise: 2, thickness: 0.5 } as const;

function hexagon(x: number, y: number, radiusX: number, radiusY: number, turn = 0): PlanPoint[] {
  return Array.from({ length: 6 }, (_, i) => {
    const angle = turn + (i * Math.PI) / 3;
    return [x + radiusX * Math.cos(angle), y + radiusY * Math.sin(angle)];
  });
}

/**
 * Builds the high and the low tower on their base, the stepped blocks beside them, and the low buildings under
 * hexagonal roofs across the water.
 */
export function buildMusicCentre(
  group: Object3D,
  { points, center, parts }: LandmarkPlan,
  palette: LandmarkPalette,
): void {
  const { stone, purple, musicGlass } = palette;
  addLandmarkPrism(group, stone, points, center, BASE_M);
  for (const { x, z, height, radius } of TOWERS) {
    const core = CORE_SHARE * radius;
    addLandmarkPrism(group, stone, hexagon(x, z, core, TIERS.depthShare * core), ORIGIN, TIERS.foot);
    buildHoneycombTower(group, { ...palette, glass: musicGlass }, x, z, height, radius);
  }
  for (let step = 0; step < STEPPED_BLOCKS.count; step++) {
    const block = hexagon(STEPPED_BLOCKS.x + STEPPED_BLOCKS.pitch * step, STEPPED_BLOCKS.z, ...STEPPED_BLOCKS.radii);
    addLandmarkPrism(group, stone, block, ORIGIN, BASE_M + STEPPED_BLOCKS.height + STEPPED_BLOCKS.rise * step);
  }
  for (const part of parts) {
    addLandmarkPrism(group, stone, part.points, center, WATERFRONT.height);
    const [x, z] = meanPoint(relativeTo(center, part.points));
    for (const row of [-0.5, 0.5]) {
      for (const column of [0, 1, 2]) {
        const plateX = x + (column - 1) * WATERFRONT.pitchX;
        const plate = hexagon(plateX, z + row * WATERFRONT.pitchZ, ...WATERFRONT.radii);
        const plateY = WATERFRONT.plateY + WATERFRONT.rise * column;
        addLandmarkPrism(group, purple, plate, ORIGIN, WATERFRONT.thickness, plateY);
      }
    }
  }
}

function buildHoneycombTower(
  group: Object3D,
  { glass, cyan }: LandmarkPalette,
  x: number,
  z: number,
  height: number,
  radius: number,
): void {
  const tierHeight = height / TIERS.count;
  const strips: Point[] = [];
  for (let tier = 0; tier < TIERS.count; tier++) {
    const ring = hexagon(x + TIERS.shift * tier, z - TIERS.shift * tier, radius, TIERS.depthShare * radius);
    const foot = TIERS.foot + tier * tierHeight;
    addLandmarkPrism(group, glass, ring, ORIGIN, tierHeight, foot);
    for (const [from, to] of edgesOf(ring)) strips.push(...honeycombCorners(planLine(from, to), foot, tierHeight));
  }
  addLandmarkShape(group, cyan, triangleGeometry(strips));
}

/** Returns the corners of flat strips that draw a honeycomb pattern just outside one wall of a tier. */
function honeycombCorners(wall: PlanLine, foot: number, tierHeight: number): Point[] {
  const { cell, halfWidthShare, halfHeightShare, minShareOfLastCell } = HONEYCOMB;
  const countCells = (lengthM: number) => Math.max(2, Math.round(lengthM / cell));
  const rows = countCells(tierHeight);
  const rowHeight = tierHeight / rows;
  const cellWidth = wall.length / countCells(wall.length);
  const corners: Point[] = [];
  for (let row = 0; row < rows; row++) {
    const y = foot + (row + 0.5) * rowHeight;
    const firstAlong = row % 2 ? cellWidth : cellWidth / 2; // every other row is shifted by half a cell
    const lastAlong = wall.length - minShareOfLastCell * cellWidth;
    for (let along = firstAlong; along <= lastAlong; along += cellWidth) {
      const outline = hexagon(along, y, halfWidthShare * cellWidth, halfHeightShare * rowHeight, Math.PI / 6);
      for (const [from, to] of edgesOf(outline)) corners.push(...cornersOfHoneycombStrip(wall, from, to));
    }
  }
  return corners;
}

type WallPoint = readonly [along: number, height: number];

/** Returns the corners of a flat strip just outside a wall, from one point of the wall to another. */
function cornersOfHoneycombStrip(wall: PlanLine, from: WallPoint, to: WallPoint): Point[] {
  // A line on the wall. Its coordinates are metres along the wall and above the ground.
  const { length, toWorld: stripToWall } = planLine(from, to);
  function cornerAt(alongStrip: number, side: -1 | 1): Point {
    const [alongWall, height] = stripToWall(alongStrip, side * HONEYCOMB.halfStrip);
    const [x, z] = wall.toWorld(alongWall, -HONEYCOMB.fromWall);
    return [x, height, z];
  }
  return quadCorners(cornerAt(0, -1), cornerAt(0, 1), cornerAt(length, 1), cornerAt(length, -1));
}
