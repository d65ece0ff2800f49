import { Group, type Material, MathUtils, ShapeUtils, Vector2 } from 'three';
import {
  clipToXRange,
  edgesOf,
  lerpPlanPoint,
  type PlanPoint,
  type Polyline,
  rangeInclusive,
  segmentsOf,
  signedArea,
} from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { createSheet, type Sheet } from '../sheets';
import type { DomesticRecord } from './appearance';
import { checkDomesticRoof } from './appearance-checks';

export type DomesticMaterials = Record<'roof' | 'wall' | 'glazing', Material>;

/** Height of the domestic terminal's floor, from which its other heights are measured. */
export const DOMESTIC_BASE_M = 0.05;
const TOLERANCE = 1e-8;

/**
 * Builds a sawtooth roof of equal bays. Each bay rises like a quarter of a sine wave, and drops back to the eave at a
 * clerestory.
 */
export function buildDomesticCurvedRoof(record: DomesticRecord, materials: DomesticMaterials): Group {
  checkDomesticRoof(record);
  const roofShape = createSawtoothShape(record);
  const group = new Group();
  group.name = 'Domestic curved roof / clerestory · model estimates';
  const [roof, wall, glazing] = (['roof', 'wall', 'glazing'] as const).map((key) =>
    createSheet(group, `Estimated domestic ${key}`, materials[key]),
  );
  addRoofFacets(roof, roofShape);
  addFacades(wall, glazing, roofShape, record);
  addClerestories(glazing, roofShape, record);
  for (const sheet of [roof, wall, glazing]) sheet.finish();
  return group;
}

type SawtoothShape = ReturnType<typeof createSawtoothShape>;

/** Returns the conversions between terminal coordinates and the roof's: [along the roof's axis, across it]. */
function createRoofAxes([originX, originZ]: PlanPoint, axisDegrees: number) {
  const angle = MathUtils.degToRad(axisDegrees);
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  return {
    toRoof([x, z]: PlanPoint): PlanPoint {
      const [dx, dz] = [x - originX, z - originZ];
      return [dx * cos + dz * sin, dz * cos - dx * sin];
    },
    toTerminal: ([along, across]: PlanPoint, y: number): Point => [
      originX + along * cos - across * sin,
      y + DOMESTIC_BASE_M,
      originZ + along * sin + across * cos,
    ],
  };
}

/**
 * Returns the shape of the roof. Its plan points are [along the roof's axis, across it], from the first corner of the
 * footprint. `foldPositions` are the distances along the axis at which one flat facet meets the next.
 */
function createSawtoothShape({ height: ridge, points, roof_study }: DomesticRecord) {
  const { bays, segments_per_bay: facetsPerBay, eave_height_m: eave, axis_degrees } = roof_study;
  const { toRoof, toTerminal } = createRoofAxes(points[0], axis_degrees);
  const outline = points.map(toRoof);
  const distancesAlong = outline.map(([along]) => along);
  const [start, end] = [Math.min(...distancesAlong), Math.max(...distancesAlong)];
  const bayLength = (end - start) / bays;
  if (!(bayLength > 0)) throw new Error('Degenerate domestic roof footprint');
  if (signedArea(outline) < 0) outline.reverse();
  const foldPositions = rangeInclusive(0, bays * facetsPerBay).map((fold) => start + (bayLength * fold) / facetsPerBay);
  const heightOfFoldInBay = (foldInBay: number) =>
    eave + (ridge - eave) * Math.sin(((Math.PI / 2) * foldInBay) / facetsPerBay);

  /**
   * Returns the point of the roof above a plan point. `bay` says which bay's roof is meant, because two neighbouring
   * bays have different heights where they meet at a clerestory.
   */
  function roofPoint([along, across]: PlanPoint, bay: number): Point {
    const facetsFromBayStart = MathUtils.clamp((along - start) / bayLength - bay, 0, 1) * facetsPerBay;
    const facet = Math.min(facetsPerBay - 1, Math.floor(facetsFromBayStart));
    const shareOfFacet = facetsFromBayStart - facet;
    const height = MathUtils.lerp(heightOfFoldInBay(facet), heightOfFoldInBay(facet + 1), shareOfFacet);
    return toTerminal([along, across], height);
  }
  return { outline, bays, facetsPerBay, start, bayLength, foldPositions, toTerminal, roofPoint };
}

/** Cuts the footprint along the folds, and lifts each piece to the roof. */
function addRoofFacets(roof: Sheet, { outline, foldPositions, facetsPerBay, roofPoint }: SawtoothShape): void {
  const shape = outline.map((corner) => new Vector2(...corner));
  for (const cornerIndices of ShapeUtils.triangulateShape(shape, [])) {
    const triangle = cornerIndices.map((i) => outline[i]);
    segmentsOf(foldPositions).forEach(([from, to], facet) => {
      const bay = Math.floor(facet / facetsPerBay);
      for (const piece of splitIntoTriangles(clipToXRange(triangle, from, to))) {
        const [a, b, c] = piece.map((corner) => roofPoint(corner, bay));
        roof.triangle(a, b, c);
      }
    });
  }
}

/** Divides a convex polygon into triangles that face up. Leaves out those without an area. */
function splitIntoTriangles([first, ...others]: Polyline): Polyline[] {
  return segmentsOf(others).flatMap(([second, third]) => {
    const area = signedArea([first, second, third]);
    if (Math.abs(2 * area) < TOLERANCE) return [];
    return [area > 0 ? [first, third, second] : [first, second, third]];
  });
}

/** Adds the walls below the roof, with a band of windows. */
function addFacades(wall: Sheet, glazing: Sheet, roofShape: SawtoothShape, { roof_study }: DomesticRecord): void {
  const { outline, bays, start, bayLength, toTerminal, roofPoint } = roofShape;
  const { facade_glass_bottom_m: sill, facade_glass_top_m: lintel } = roof_study;
  for (const [from, to] of edgesOf(outline)) {
    wall.addVerticalFace(toTerminal(from, sill), toTerminal(to, sill), DOMESTIC_BASE_M);
    glazing.addVerticalFace(toTerminal(from, lintel), toTerminal(to, lintel), DOMESTIC_BASE_M + sill);
    for (const [a, b] of segmentsOf(splitAtFolds(from, to, roofShape))) {
      const middleAlong = (a[0] + b[0]) / 2;
      const bay = MathUtils.clamp(Math.floor((middleAlong - start) / bayLength), 0, bays - 1);
      wall.addVerticalFace(roofPoint(a, bay), roofPoint(b, bay), DOMESTIC_BASE_M + lintel);
    }
  }
}

/** Returns both ends of a wall, and between them the points at which the roof above it folds. */
function splitAtFolds(from: PlanPoint, to: PlanPoint, { foldPositions }: SawtoothShape): PlanPoint[] {
  const run = to[0] - from[0];
  const foldShares = Math.abs(run) > TOLERANCE ? foldPositions.map((fold) => (fold - from[0]) / run) : [];
  const innerFoldShares = foldShares.filter((share) => share > TOLERANCE && share < 1 - TOLERANCE);
  const shares = [0, ...innerFoldShares.sort((one, other) => one - other), 1];
  return shares.map((share) => lerpPlanPoint(from, to, share));
}

/** Adds the glass between each ridge and the eave of the next bay, wherever it lies within the footprint. */
function addClerestories(
  glazing: Sheet,
  { outline, bays, start, bayLength, toTerminal }: SawtoothShape,
  { height: ridge, roof_study }: DomesticRecord,
): void {
  for (let bay = 1; bay < bays; bay++) {
    const along = start + bay * bayLength;
    const isBefore = ([pointAlong]: PlanPoint) => pointAlong <= along;
    const crossings = edgesOf(outline)
      .filter(([from, to]) => isBefore(from) !== isBefore(to))
      .map(([from, to]) => lerpPlanPoint(from, to, (along - from[0]) / (to[0] - from[0])))
      .sort((one, other) => one[1] - other[1]);
    for (let i = 1; i < crossings.length; i += 2) {
      const [from, to] = [crossings[i - 1], crossings[i]];
      glazing.addVerticalFace(
        toTerminal(from, ridge),
        toTerminal(to, ridge),
        DOMESTIC_BASE_M + roof_study.eave_height_m,
      );
    }
  }
}
