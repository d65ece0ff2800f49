import { type Material, MathUtils, type Object3D } from 'three';
import { distance, lerpPlanPoint, midpoint, type PlanPoint, type Polyline, pointInPolygon } from '../../../core/plan';
import type { MergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import type { BuildOperations } from '../build-operations';
import type { RoadGrid } from './grid';
import { isParkingRoofRoad, type RoadGeometry, roadWidth } from './lines';
import { joinFreePieces } from './paint';
import { freeSunkenIntervals, type Interval, intersectIntervals, SUNKEN_BELOW_M } from './underpasses';

/**
 * Ids of the roads below the airfield. Their roofs and walls have gaps where the open cutting of another road crosses.
 */
const underpassRoadIds: ReadonlySet<string> = new Set(['895288469', '895288471', '1328358799', '1328354203']);

const DECK_M = 0.7;
const RAISED_ABOVE_M = 0.15;
const KERB_M = 0.08; // height of a deck's sides above its road
const PARAPET = { minRise: 1.2, inset: 0.15, thickness: 0.22, foot: 0.1, top: 1 };
const MAX_PIECE_M = 1.5; // Parapets and deck sides are built or left out in pieces of at most this length
const PIER = { width: 1.15, every: 24, minRise: 2 };
const CUTTING = { below: 0.3, top: 0.1, topUnderRoof: -0.6 };
const ROOF = { overhang: 1.2, y: -0.65 };
const PORTAL = { length: 1.2, height: 0.9, overhang: 2.2, y: -0.45 };
const WHOLE_LENGTH: readonly Interval[] = [[0, 1]];

type Side = (typeof BOTH_SIDES)[number];
export type RoadStructureTools = {
  parent: Object3D;
  /** Its back faces cast the shadows. If its front faces did, sunlit walls would get stripes from their own shadows. */
  material: Material;
  decks: MergedShapes;
  walls: MergedShapes;
  /** Outline of the parking podium, inside which no piers are built. */
  podium: Polyline | undefined;
} & Pick<BuildOperations, 'box' | 'batchBox'>;

/**
 * Builds what a road needs besides its surface: deck, parapets and piers if it is raised, retaining walls if it is
 * sunken, and a roof if it is underground.
 */
export function buildRoadStructures(geometry: RoadGeometry, grid: RoadGrid, tools: RoadStructureTools): void {
  const { road, elevations } = geometry;
  const isRaised = elevations.some((y) => y > RAISED_ABOVE_M);
  if (isRaised || isParkingRoofRoad(road)) {
    buildDeck(geometry, grid, tools);
    buildParapets(geometry, grid, tools);
    buildPiers(geometry, grid, tools);
  }
  if (elevations.some((y) => y < SUNKEN_BELOW_M)) buildCuttingWalls(geometry, grid, tools);
  if (road.buried) {
    buildTunnelRoof(geometry, grid, tools);
    buildTunnelPortals(geometry, grid, tools);
  }
}

const countPieces = (start: PlanPoint, end: PlanPoint) => Math.max(1, Math.ceil(distance(start, end) / MAX_PIECE_M));

function buildDeck(
  { road, elevations, offsetLine }: RoadGeometry,
  grid: RoadGrid,
  { decks, walls, material }: RoadStructureTools,
): void {
  const edges = BOTH_SIDES.map((side) => offsetLine(side / 2));
  for (let i = 1; i < elevations.length; i++) {
    const [startY, endY] = [elevations[i - 1], elevations[i]];
    const isRaised = Math.max(startY, endY) > RAISED_ABOVE_M;
    // the road around the podium's roof needs an underside everywhere
    if (isRaised || isParkingRoofRoad(road))
      addFaceBetweenEdges(decks, material, edges, i, [0, 1], [startY - DECK_M, endY - DECK_M]);
    if (!isRaised) continue;
    for (const side of BOTH_SIDES) {
      const edge = edges[side < 0 ? 0 : 1];
      const [start, end] = [edge[i - 1], edge[i]];
      const isFree = (share: number) =>
        !grid.coveredByOtherRoad(road, ...lerpPlanPoint(start, end, share), MathUtils.lerp(startY, endY, share));
      for (const [from, to] of joinFreePieces(countPieces(start, end), isFree)) {
        const [fromY, toY] = [MathUtils.lerp(startY, endY, from), MathUtils.lerp(startY, endY, to)];
        const feetY = [fromY - DECK_M, toY - DECK_M] as const;
        const topsY = [fromY + KERB_M, toY + KERB_M] as const;
        addUprightFace(
          walls,
          material,
          lerpPlanPoint(start, end, from),
          lerpPlanPoint(start, end, to),
          feetY,
          topsY,
          side,
        );
      }
    }
  }
}

function buildParapets(geometry: RoadGeometry, grid: RoadGrid, { walls, material }: RoadStructureTools): void {
  const { road, elevations, offsetLine } = geometry;
  if (road.frontage) return;
  for (const side of BOTH_SIDES) {
    const middle = offsetLine(side / 2, -side * PARAPET.inset);
    const faces = BOTH_SIDES.map((face) =>
      offsetLine(side / 2, -side * PARAPET.inset + (face * PARAPET.thickness) / 2),
    );
    for (let i = 1; i < middle.length; i++) {
      const [start, end] = [middle[i - 1], middle[i]];
      const [startY, endY] = [elevations[i - 1], elevations[i]];
      if (Math.min(startY, endY) <= PARAPET.minRise) continue;
      const isFree = (share: number) => {
        const [[x, z], y] = [lerpPlanPoint(start, end, share), MathUtils.lerp(startY, endY, share)];
        return !grid.coveredByOtherRoad(road, x, z, y) && !grid.isLane(x, z, y);
      };
      for (const stretch of joinFreePieces(countPieces(start, end), isFree)) {
        // Each of the three is 0 or 1: the stretch's start or end, the wall's foot or top, and one or the other face.
        walls.hexahedron((endIndex, levelIndex, faceIndex) => {
          const share = stretch[endIndex];
          const face = faces[faceIndex];
          const [x, z] = lerpPlanPoint(face[i - 1], face[i], share);
          const heightAboveRoad = levelIndex === 1 ? PARAPET.top : PARAPET.foot;
          return [x, MathUtils.lerp(startY, endY, share) + heightAboveRoad, z];
        }, material);
      }
    }
  }
}

function buildPiers(
  geometry: RoadGeometry,
  grid: RoadGrid,
  { parent, material, podium, batchBox }: RoadStructureTools,
): void {
  const { road, points, elevations, distances } = geometry;
  if (road.frontage || road.onPodium) return;
  let nextPierAt = 0;
  for (let i = 1; i < points.length; i++) {
    const low = Math.min(elevations[i - 1], elevations[i]);
    if (distances[i - 1] < nextPierAt || low <= PIER.minRise) continue;
    const [x, z] = midpoint(points[i - 1], points[i]);
    if (podium && pointInPolygon(podium, x, z)) continue;
    if (grid.roadPassesBelow(road, x, z, low)) continue;
    const height = (elevations[i - 1] + elevations[i]) / 2 - DECK_M;
    batchBox(parent, PIER.width, height, PIER.width, material, x, height / 2, z);
    nextPierAt = distances[i - 1] + PIER.every;
  }
}

/** Adds retaining walls beside a sunken road, with openings where other roads join. */
function buildCuttingWalls(
  { road, elevations, offsetLine }: RoadGeometry,
  grid: RoadGrid,
  { walls, material }: RoadStructureTools,
): void {
  if (road.frontage === 'T1-B1-coaches' || road.earthwork === 'T1-B1-grass-bank') return;
  const top = road.buried ? CUTTING.topUnderRoof : CUTTING.top;
  for (const side of BOTH_SIDES) {
    const edge = offsetLine(side / 2);
    for (let i = 1; i < edge.length; i++) {
      const [start, end] = [edge[i - 1], edge[i]];
      const [startY, endY] = [elevations[i - 1], elevations[i]];
      if (Math.min(startY, endY) >= SUNKEN_BELOW_M) continue;
      const free = freeSunkenIntervals(start, end, startY, endY, grid.findNearbySpans(road, start, end));
      for (const [from, to] of intersectIntervals(free, findIntervalsOutsideOtherCuttings(road, grid, start, end))) {
        const feet = [
          MathUtils.lerp(startY, endY, from) - CUTTING.below,
          MathUtils.lerp(startY, endY, to) - CUTTING.below,
        ] as const;
        const inward = side < 0 ? 1 : -1;
        addUprightFace(
          walls,
          material,
          lerpPlanPoint(start, end, from),
          lerpPlanPoint(start, end, to),
          feet,
          [top, top],
          inward,
        );
      }
    }
  }
}

function buildTunnelRoof(
  { road, points, offsetLine }: RoadGeometry,
  grid: RoadGrid,
  { decks, material }: RoadStructureTools,
): void {
  const edges = BOTH_SIDES.map((side) => offsetLine(side / 2, (side * ROOF.overhang) / 2));
  for (let i = 1; i < points.length; i++) {
    for (const stretch of findIntervalsOutsideOtherCuttings(road, grid, points[i - 1], points[i])) {
      addFaceBetweenEdges(decks, material, edges, i, stretch, [ROOF.y, ROOF.y]);
    }
  }
}

/** Adds a portal at each end of a tunnel, unless this end lies in the open cutting of another road. */
function buildTunnelPortals(
  { road, points }: RoadGeometry,
  grid: RoadGrid,
  { box, parent, material }: RoadStructureTools,
): void {
  const last = points.length - 1;
  for (const [end, neighbour] of [
    [points[0], points[1]],
    [points[last], points[last - 1]],
  ]) {
    if (isInCuttingOfAnotherRoad(road, grid, end)) continue;
    const yaw = -Math.atan2(neighbour[1] - end[1], neighbour[0] - end[0]);
    const { length, height, overhang, y } = PORTAL;
    box(parent, length, height, roadWidth(road) + overhang, material, end[0], y, end[1], yaw);
  }
}

const isInCuttingOfAnotherRoad = (road: RoadGeometry['road'], grid: RoadGrid, point: PlanPoint): boolean =>
  findIntervalsOutsideOtherCuttings(road, grid, point, point).length === 0;

/** Returns the parts of a segment that no other road's cutting crosses, as shares of its length. */
function findIntervalsOutsideOtherCuttings(
  road: RoadGeometry['road'],
  grid: RoadGrid,
  start: PlanPoint,
  end: PlanPoint,
): readonly Interval[] {
  return underpassRoadIds.has(String(road.id)) ? grid.clearOfSunkenCrossings(road, start, end) : WHOLE_LENGTH;
}

/**
 * Adds a face that spans the road's width, over a part of the segment that ends at point `segmentEnd`. `startY` and
 * `endY` are the heights at the ends of that part.
 */
function addFaceBetweenEdges(
  shapes: MergedShapes,
  material: Material,
  [left, right]: Polyline[],
  segmentEnd: number,
  [fromShare, toShare]: Interval,
  [startY, endY]: readonly [number, number],
): void {
  const corner = (edge: Polyline, share: number, y: number) => {
    const [x, z] = lerpPlanPoint(edge[segmentEnd - 1], edge[segmentEnd], share);
    return [x, y, z] as const;
  };
  shapes.quad(
    corner(left, fromShare, startY),
    corner(left, toShare, endY),
    corner(right, toShare, endY),
    corner(right, fromShare, startY),
    material,
  );
}

/**
 * Adds an upright wall above a line, with a foot and a top height for each end. It is visible from the right of the
 * line if `facing` is 1, and from the left if it is −1.
 */
function addUprightFace(
  shapes: MergedShapes,
  material: Material,
  start: PlanPoint,
  end: PlanPoint,
  [startFoot, endFoot]: readonly [number, number],
  [startTop, endTop]: readonly [number, number],
  facing: Side,
): void {
  const [startLow, startHigh] = [[start[0], startFoot, start[1]] as const, [start[0], startTop, start[1]] as const];
  const [endLow, endHigh] = [[end[0], endFoot, end[1]] as const, [end[0], endTop, end[1]] as const];
  if (facing > 0) shapes.quad(startLow, endLow, endHigh, startHigh, material);
  else shapes.quad(endLow, startLow, startHigh, endHigh, material);
}
