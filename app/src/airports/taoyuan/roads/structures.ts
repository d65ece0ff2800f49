import { type Material, MathUtils, type Object3D } from 'three';
import { distance, lerpPlanPoint, midpoint, type PlanPoint, type Polyline, pointInPolygon } from '../../../core/plan';
import type { MergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import type { BuildOperations } from '../build-operations';
import type { RoadGrid } from './grid';
import { type RoadCourse, roadWidth } from './lines';
import { freeStretches } from './paint';
import { freeSunkenIntervals, type Interval, overlapOf, SUNKEN_BELOW_M } from './underpasses';

/** Roads under the airfield whose roofs open where another cutting crosses them. */
const underpassRoadIds: ReadonlySet<string> = new Set(['895288469', '895288471', '1328358799', '1328354203']);

const DECK_M = 0.7;
const RAISED_ABOVE_M = 0.15;
const KERB_M = 0.08; // how far a deck's sides stand above its road
const PARAPET = { minRise: 1.2, inset: 0.15, thickness: 0.22, foot: 0.1, top: 1 };
const MAX_PIECE_M = 1.5; // of a wall that stands or is left out
const PIER = { width: 1.15, every: 24, minRise: 2 };
const CUTTING = { below: 0.3, top: 0.1, topUnderRoof: -0.6 };
const ROOF = { overhang: 1.2, y: -0.65 };
const PORTAL = { length: 1.2, height: 0.9, overhang: 2.2, y: -0.45 };
const SIDES = [-1, 1] as const;
const WHOLE: readonly Interval[] = [[0, 1]];

type Side = (typeof SIDES)[number];
export type RoadStructureTools = {
  parent: Object3D;
  /** Casts shadows with the faces that are turned from the sun: lit walls would be striped by their own. */
  material: Material;
  decks: MergedShapes;
  walls: MergedShapes;
  /** No pier stands inside it. */
  podium: Polyline | undefined;
} & Pick<BuildOperations, 'box' | 'batchBox'>;

/** What carries a raised road, holds the ground beside a sunken one, and covers one that runs under ground. */
export function buildRoadStructures(course: RoadCourse, grid: RoadGrid, tools: RoadStructureTools): void {
  const { road, elevations } = course;
  if (elevations.some((y) => y > RAISED_ABOVE_M) || road.circulation) {
    buildDeck(course, grid, tools);
    buildParapets(course, grid, tools);
    buildPiers(course, grid, tools);
  }
  if (elevations.some((y) => y < SUNKEN_BELOW_M)) buildCuttingWalls(course, grid, tools);
  if (road.buried) buildUndergroundRoof(course, grid, tools);
}

const piecesOf = (a: PlanPoint, b: PlanPoint) => Math.max(1, Math.ceil(distance(a, b) / MAX_PIECE_M));

function buildDeck(
  { road, elevations, line }: RoadCourse,
  grid: RoadGrid,
  { decks, walls, material }: RoadStructureTools,
): void {
  const edges = SIDES.map((side) => line(side / 2));
  for (let i = 1; i < elevations.length; i++) {
    const [ya, yb] = [elevations[i - 1], elevations[i]];
    const isRaised = Math.max(ya, yb) > RAISED_ABOVE_M;
    // a road that goes round on a roof has an underside everywhere
    if (isRaised || road.circulation) buildCeiling(decks, material, edges, i, [0, 1], [ya - DECK_M, yb - DECK_M]);
    if (!isRaised) continue;
    for (const side of SIDES) {
      const edge = edges[side < 0 ? 0 : 1];
      const [a, b] = [edge[i - 1], edge[i]];
      const isFree = (t: number) =>
        !grid.coveredByOtherRoad(road, ...lerpPlanPoint(a, b, t), MathUtils.lerp(ya, yb, t));
      for (const [from, to] of freeStretches(piecesOf(a, b), isFree)) {
        const [start, end] = [MathUtils.lerp(ya, yb, from), MathUtils.lerp(ya, yb, to)];
        const [feet, tops] = [[start - DECK_M, end - DECK_M] as const, [start + KERB_M, end + KERB_M] as const];
        buildFace(walls, material, lerpPlanPoint(a, b, from), lerpPlanPoint(a, b, to), feet, tops, side);
      }
    }
  }
}

function buildParapets(course: RoadCourse, grid: RoadGrid, { walls, material }: RoadStructureTools): void {
  const { road, elevations, line } = course;
  if (road.frontage) return;
  for (const side of SIDES) {
    const middle = line(side / 2, -side * PARAPET.inset);
    const faces = SIDES.map((face) => line(side / 2, -side * PARAPET.inset + (face * PARAPET.thickness) / 2));
    for (let i = 1; i < middle.length; i++) {
      const [a, b] = [middle[i - 1], middle[i]];
      const [ya, yb] = [elevations[i - 1], elevations[i]];
      if (Math.min(ya, yb) <= PARAPET.minRise) continue;
      const isFree = (t: number) => {
        const [[x, z], y] = [lerpPlanPoint(a, b, t), MathUtils.lerp(ya, yb, t)];
        return !grid.coveredByOtherRoad(road, x, z, y) && !grid.isLane(x, z, y);
      };
      for (const stretch of freeStretches(piecesOf(a, b), isFree)) {
        walls.hexahedron((along, up, across) => {
          const t = stretch[along];
          const [x, z] = lerpPlanPoint(faces[across][i - 1], faces[across][i], t);
          return [x, MathUtils.lerp(ya, yb, t) + (up ? PARAPET.top : PARAPET.foot), z];
        }, material);
      }
    }
  }
}

function buildPiers(
  course: RoadCourse,
  grid: RoadGrid,
  { parent, material, podium, batchBox }: RoadStructureTools,
): void {
  const { road, points, elevations, distances } = course;
  if (road.frontage || road.onPodium) return;
  let next = 0;
  for (let i = 1; i < points.length; i++) {
    const low = Math.min(elevations[i - 1], elevations[i]);
    if (distances[i - 1] < next || low <= PIER.minRise) continue;
    const [x, z] = midpoint(points[i - 1], points[i]);
    if (podium && pointInPolygon(podium, x, z)) continue;
    if (grid.roadPassesBelow(road, x, z, low)) continue;
    const height = (elevations[i - 1] + elevations[i]) / 2 - DECK_M;
    batchBox(parent, PIER.width, height, PIER.width, material, x, height / 2, z);
    next = distances[i - 1] + PIER.every;
  }
}

/** Walls beside a sunken road, open where another road joins it. */
function buildCuttingWalls(
  { road, elevations, line }: RoadCourse,
  grid: RoadGrid,
  { walls, material }: RoadStructureTools,
): void {
  if (road.frontage === 'T1-B1-coaches' || road.earthwork === 'T1-B1-grass-bank') return;
  const top = road.buried ? CUTTING.topUnderRoof : CUTTING.top;
  for (const side of SIDES) {
    const edge = line(side / 2);
    for (let i = 1; i < edge.length; i++) {
      const [a, b] = [edge[i - 1], edge[i]];
      const [ya, yb] = [elevations[i - 1], elevations[i]];
      if (Math.min(ya, yb) >= SUNKEN_BELOW_M) continue;
      const free = freeSunkenIntervals(a, b, ya, yb, grid.joiningSpansAlong(road, a, b));
      for (const [from, to] of overlapOf(free, uncrossedStretches(road, grid, a, b))) {
        const feet = [
          MathUtils.lerp(ya, yb, from) - CUTTING.below,
          MathUtils.lerp(ya, yb, to) - CUTTING.below,
        ] as const;
        const inward = side < 0 ? 1 : -1;
        buildFace(walls, material, lerpPlanPoint(a, b, from), lerpPlanPoint(a, b, to), feet, [top, top], inward);
      }
    }
  }
}

function buildUndergroundRoof(course: RoadCourse, grid: RoadGrid, tools: RoadStructureTools): void {
  const { road, points, line } = course;
  const edges = SIDES.map((side) => line(side / 2, (side * ROOF.overhang) / 2));
  for (let i = 1; i < points.length; i++) {
    for (const stretch of uncrossedStretches(road, grid, points[i - 1], points[i])) {
      buildCeiling(tools.decks, tools.material, edges, i, stretch, [ROOF.y, ROOF.y]);
    }
  }
  const last = points.length - 1;
  for (const [end, neighbour] of [
    [points[0], points[1]],
    [points[last], points[last - 1]],
  ]) {
    if (uncrossedStretches(road, grid, end, end).length === 0) continue;
    const yaw = -Math.atan2(neighbour[1] - end[1], neighbour[0] - end[0]);
    const { length, height, overhang, y } = PORTAL;
    tools.box(tools.parent, length, height, roadWidth(road) + overhang, tools.material, end[0], y, end[1], yaw);
  }
}

function uncrossedStretches(road: RoadCourse['road'], grid: RoadGrid, a: PlanPoint, b: PlanPoint): readonly Interval[] {
  return underpassRoadIds.has(String(road.id)) ? grid.clearOfSunkenCrossings(road, a, b) : WHOLE;
}

/** A face between both edges of a road, seen from below; heights are those of its two ends. */
function buildCeiling(
  shapes: MergedShapes,
  material: Material,
  [left, right]: Polyline[],
  i: number,
  [from, to]: Interval,
  [ya, yb]: readonly [number, number],
): void {
  const corner = (edge: Polyline, t: number, y: number) => {
    const [x, z] = lerpPlanPoint(edge[i - 1], edge[i], t);
    return [x, y, z] as const;
  };
  shapes.quad(corner(left, from, ya), corner(left, to, yb), corner(right, to, yb), corner(right, from, ya), material);
}

/** An upright face over a line; heights are those of its two ends. It faces the side on which (−dz, dx) is positive. */
function buildFace(
  shapes: MergedShapes,
  material: Material,
  a: PlanPoint,
  b: PlanPoint,
  [footA, footB]: readonly [number, number],
  [topA, topB]: readonly [number, number],
  facing: Side,
): void {
  const [lowA, highA] = [[a[0], footA, a[1]] as const, [a[0], topA, a[1]] as const];
  const [lowB, highB] = [[b[0], footB, b[1]] as const, [b[0], topB, b[1]] as const];
  if (facing > 0) shapes.quad(lowA, lowB, highB, highA, material);
  else shapes.quad(lowB, lowA, highA, highB, material);
}
