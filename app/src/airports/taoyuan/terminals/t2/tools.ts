import type { Material, Object3D } from 'three';
import { boundsOf, edgesOf, pointInPolygon, segmentsOf } from '../../../../core/plan';
import {
  createMergedShapes,
  type FaceOutline,
  type MergedShapes,
  type Point,
} from '../../../../scene/blocks/geometry/merged-shapes';
import type { T2Materials } from './materials';

/** Converts a position (u, v) on a façade to the 3D point `offset` metres in front of its glass. */
export type GlassMapping = (u: number, v: number, offset: number) => Point;

/** Materials and drawing functions for the parts of Terminal 2. They add to one group. */
export type T2Tools = MergedShapes & {
  mats: T2Materials;
  /**
   * Adds a roof slab with its top at a height. Glazed holes get panes, bars and a frame. Outlines are plan points, [x,
   * z].
   */
  addSkylitRoofSlab(
    outline: FaceOutline,
    top: number,
    glazedHoles?: readonly FaceOutline[],
    openHoles?: readonly FaceOutline[],
  ): void;
  /** Adds glass behind a lattice of diagonal bars, with a frame along its edges. */
  addLatticeGlass(outline: FaceOutline, mapping: GlassMapping, material?: Material, spacing?: number): void;
  /** Adds a painted arrow that points along z. */
  addRoadArrow(x: number, y: number, z: number, heading: -1 | 1): void;
};

const SLAB_M = 0.5;
const SKYLIGHT = {
  paneBelow: 0.18,
  barsBelow: 0.08,
  edgeRadius: 0.08,
  barRadius: 0.045,
  barEvery: { x: 2.9, z: 3.2 },
  lastBarGap: 0.2,
};
const LATTICE = { reach: 50, barRadius: 0.065, barOffset: 0.12, edgeRadius: 0.24, edgeOffset: 0.15 };
const ARROW: FaceOutline = [
  [-0.14, 2],
  [0.14, 2],
  [0.14, -0.55],
  [0.7, -0.25],
  [0, -2],
  [-0.7, -0.25],
  [-0.14, -0.55],
];

export function createT2Tools(parent: Object3D, mats: T2Materials): T2Tools {
  const shapes = createMergedShapes(parent);
  const { mappedPolygon, slab, strut } = shapes;

  const addSkylitRoofSlab: T2Tools['addSkylitRoofSlab'] = (outline, top, glazedHoles = [], openHoles = []) => {
    slab(outline, top - SLAB_M, top, mats.roof, [...glazedHoles, ...openHoles]);
    for (const hole of glazedHoles) {
      mappedPolygon(hole, (x, z) => [x, top - SKYLIGHT.paneBelow, z], mats.roofGlass);
      const y = top - SKYLIGHT.barsBelow;
      for (const [a, b] of edgesOf(hole)) {
        strut([a[0], y, a[1]], [b[0], y, b[1]], SKYLIGHT.edgeRadius, mats.frame);
      }
      const [minX, maxX, minZ, maxZ] = boundsOf(hole);
      for (let x = minX + SKYLIGHT.barEvery.x; x < maxX - SKYLIGHT.lastBarGap; x += SKYLIGHT.barEvery.x) {
        strut([x, y, minZ], [x, y, maxZ], SKYLIGHT.barRadius, mats.frame);
      }
      for (let z = minZ + SKYLIGHT.barEvery.z; z < maxZ - SKYLIGHT.lastBarGap; z += SKYLIGHT.barEvery.z) {
        strut([minX, y, z], [maxX, y, z], SKYLIGHT.barRadius, mats.frame);
      }
    }
  };

  const addLatticeGlass: T2Tools['addLatticeGlass'] = (outline, mapping, material = mats.glass, spacing = 3.7) => {
    mappedPolygon(outline, (u, v) => mapping(u, v, 0), material);
    const [minU, maxU] = boundsOf(outline);
    for (const slope of [-1, 1]) {
      for (let startU = minU - LATTICE.reach; startU <= maxU + LATTICE.reach; startU += spacing) {
        for (const [from, to] of clipLineToOutline({ startU, slope }, outline)) {
          const [a, b] = [mapping(...from, LATTICE.barOffset), mapping(...to, LATTICE.barOffset)];
          strut(a, b, LATTICE.barRadius, mats.frame);
        }
      }
    }
    for (const [from, to] of edgesOf(outline)) {
      const [a, b] = [mapping(...from, LATTICE.edgeOffset), mapping(...to, LATTICE.edgeOffset)];
      strut(a, b, LATTICE.edgeRadius, mats.frame);
    }
  };

  const addRoadArrow: T2Tools['addRoadArrow'] = (x, y, z, heading) =>
    mappedPolygon(ARROW, (u, v) => [x - heading * u, y, z - heading * v], mats.roof);

  return { ...shapes, mats, addSkylitRoofSlab, addLatticeGlass, addRoadArrow };
}

export const rectangle = (centreA: number, centreB: number, sizeA: number, sizeB: number): FaceOutline => [
  [centreA - sizeA / 2, centreB - sizeB / 2],
  [centreA + sizeA / 2, centreB - sizeB / 2],
  [centreA + sizeA / 2, centreB + sizeB / 2],
  [centreA - sizeA / 2, centreB + sizeB / 2],
];

type FacePoint = FaceOutline[number];
/** The diagonal line u = startU + slope · v. */
type DiagonalLine = { startU: number; slope: number };

/** Returns the pieces of a line that lie inside an outline. */
function clipLineToOutline({ startU, slope }: DiagonalLine, outline: FaceOutline): [from: FacePoint, to: FacePoint][] {
  const pointAt = (v: number): FacePoint => [startU + slope * v, v];
  const distanceFromLine = ([u, v]: FacePoint) => u - slope * v - startU;
  const crossingsV: number[] = [];
  for (const [from, to] of edgesOf(outline)) {
    const [fromDistance, toDistance] = [distanceFromLine(from), distanceFromLine(to)];
    const isParallel = Math.abs(toDistance - fromDistance) < 1e-8;
    if (isParallel || fromDistance * toDistance > 0) continue;
    crossingsV.push(from[1] + ((to[1] - from[1]) * fromDistance) / (fromDistance - toDistance));
  }
  crossingsV.sort((one, other) => one - other);
  return segmentsOf(crossingsV)
    .filter(([fromV, toV]) => toV - fromV > 0.001 && pointInPolygon(outline, ...pointAt((fromV + toV) / 2)))
    .map(([fromV, toV]) => [pointAt(fromV), pointAt(toV)]);
}
