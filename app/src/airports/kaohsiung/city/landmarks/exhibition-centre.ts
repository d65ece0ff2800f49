import { DoubleSide, type Material, MathUtils, type Object3D } from 'three';
import { boundsCentre, clipToXRange, evenlySpaced, range, segmentsOf } from '../../../../core/plan';
import type { Point } from '../../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../../../scene/blocks/geometry/scene-objects';
import { buildSmoothSurface, type Quad } from '../../kit/profiles';
import {
  addLandmarkBox,
  addLandmarkPrism,
  addLandmarkShape,
  addLandmarkStrut,
  extentsOf,
  type LandmarkPalette,
  type LandmarkPlan,
} from './kit';

// Metres, estimated by eye.
const HALL_HEIGHT_M = 9;
const PASSAGE = {
  halfWidth: 8,
  paving: { width: 14, height: 0.25, y: 0.2 },
  glowingWall: { width: 0.3, height: 8, y: 4.5 },
};
const ROOF = { lengthShare: 0.92, depthShare: 0.94, eaves: 10, rise: 17, undulation: 0.12, stepsX: 20, stepsZ: 24 };
const RIBS = { spacing: 12, lift: 0.15, radius: 0.18, pieces: 20 };
const BRACING = { bands: 8, lift: 0.24, radius: 0.18, pieces: 20 };
const EDGE_TUBES = { out: 0.05, lift: 0, radius: 0.22, pieces: 40 };

/** Returns a point on a roof, at a share of the roof's length and `across` metres from its centre line. */
type RoofPointFunction = (share: number, across: number, lift?: number) => Point;

/** Builds two halls with wave-shaped roofs, and the public passage between them. x runs along the site's long side. */
export function buildExhibitionCentre(
  group: Object3D,
  { points, center }: LandmarkPlan,
  palette: LandmarkPalette,
): void {
  const { spanX, spanZ } = extentsOf(points);
  const [x, z] = boundsCentre(points);
  const [length, depth] = [ROOF.lengthShare * spanX, ROOF.depthShare * spanZ];
  const { paving, glowingWall } = PASSAGE;
  const addBox = (material: Material, size: Point, centre: Point) =>
    addLandmarkBox(group, material, ...size, ...centre);
  palette.silver.side = DoubleSide;
  for (const side of BOTH_SIDES) {
    const isWesternHall = side < 0;
    const passageX = x + side * PASSAGE.halfWidth;
    const outerX = x + (side * length) / 2;
    const hall = isWesternHall ? clipToXRange(points, -Infinity, passageX) : clipToXRange(points, passageX, Infinity);
    addLandmarkPrism(group, palette.glass, hall, center, HALL_HEIGHT_M);
    addBox(palette.warm, [glowingWall.width, glowingWall.height, depth], [passageX, glowingWall.y, z]);
    const [roofWest, roofEast] = isWesternHall ? [outerX, passageX] : [passageX, outerX];
    addRoof(group, createRoofPointFunction(roofWest, roofEast, z, depth), depth / 2, palette);
  }
  addBox(palette.stone, [paving.width, paving.height, depth], [x, paving.y, z]);
}

/** Returns the function for the points of a roof: an arch from west to east, whose height varies in a wave along z. */
function createRoofPointFunction(west: number, east: number, centreZ: number, depth: number): RoofPointFunction {
  return (share, across, lift = 0) => {
    const wave = 1 - ROOF.undulation + ROOF.undulation * Math.cos((2 * Math.PI * across) / depth);
    const y = ROOF.eaves + ROOF.rise * Math.sin(Math.PI * share) * wave + lift;
    return [MathUtils.lerp(west, east, share), y, centreZ + across];
  };
}

function addRoof(
  group: Object3D,
  roofPoint: RoofPointFunction,
  halfDepth: number,
  { silver, steel, cyan }: LandmarkPalette,
): void {
  const rows = segmentsOf(evenlySpaced(-halfDepth, halfDepth, ROOF.stepsZ));
  const columns = segmentsOf(evenlySpaced(0, 1, ROOF.stepsX));
  const quads = rows.flatMap(([near, far]) =>
    columns.map(
      ([from, to]): Quad => [roofPoint(from, far), roofPoint(to, far), roofPoint(to, near), roofPoint(from, near)],
    ),
  );
  addLandmarkShape(group, silver, buildSmoothSurface(quads));

  /**
   * Adds a tube that follows the roof's arch from one end to the other. `acrossAtStart` and `acrossAtEnd` are the
   * distances of its ends from the roof's centre line.
   */
  function addTube(
    material: Material,
    acrossAtStart: number,
    acrossAtEnd: number,
    tube: { lift: number; radius: number; pieces: number },
  ): void {
    const centreLine = evenlySpaced(0, 1, tube.pieces).map((share) =>
      roofPoint(share, MathUtils.lerp(acrossAtStart, acrossAtEnd, share), tube.lift),
    );
    for (const [a, b] of segmentsOf(centreLine)) addLandmarkStrut(group, material, a, b, tube.radius);
  }
  for (const across of range(-halfDepth, halfDepth, RIBS.spacing)) addTube(steel, across, across, RIBS);
  segmentsOf(evenlySpaced(-halfDepth, halfDepth, BRACING.bands)).forEach(([near, far], band) => {
    const [from, to] = band % 2 === 0 ? [near, far] : [far, near]; // the braces make a zigzag
    addTube(steel, from, to, BRACING);
  });
  for (const side of BOTH_SIDES) {
    const edge = side * (halfDepth + EDGE_TUBES.out);
    addTube(cyan, edge, edge, EDGE_TUBES);
  }
}
