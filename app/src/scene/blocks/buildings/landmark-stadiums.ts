import { boundsCentre, distance, edgesOf, lerpPlanPoint, type PlanPoint, type Polyline } from '../../../core/plan';
import type { GroundHeight } from '../../contracts/scene-model';
import { extrudeOutline } from '../geometry/extrude-outline';
import type { MergedShapes, Point } from '../geometry/merged-shapes';
import { buildRibbonGeometry } from '../geometry/surface-geometry';
import type { ContextFeature } from './context-landmarks';
import type { LandmarkMaterial, LandmarkMaterials } from './landmark-materials';

const TRACK = { radius: 42, halfStraight: 40, outerRadius: 53, laneWidth: 1.25, lanes: 8 };
/**
 * The hump in the athletics stadium's roof. `center` is its position along the field, 0 in the middle of the field.
 */
const ROOF_HUMP_M = { height: 8, center: -30, width: 118 };

/**
 * Builds a stadium with a running track. A roof of solar panels covers the stands (`points`), but not the field
 * (`pitch`).
 */
export function buildAthleticsStadium(
  shapes: MergedShapes,
  materials: LandmarkMaterials,
  feature: ContextFeature,
  heightAt: GroundHeight,
): void {
  const { points, pitch = points } = feature;
  const ground = heightAt(...boundsCentre(points));
  const [middleX, middleZ] = boundsCentre(pitch);
  const [from, to] = edgesOf(pitch).reduce((longest, [a, b]) =>
    distance(a, b) > distance(longest[0], longest[1]) ? [a, b] : longest,
  );
  const axis = Math.atan2(to[1] - from[1], to[0] - from[0]);
  const [cos, sin] = [Math.cos(axis), Math.sin(axis)];

  const createTrackOutline = (radius: number): PlanPoint[] =>
    Array.from({ length: 64 }, (_, i) => {
      const angle = (i * Math.PI) / 32;
      const bendCentre = Math.cos(angle) >= 0 ? TRACK.halfStraight : -TRACK.halfStraight;
      const along = bendCentre + radius * Math.cos(angle);
      const across = radius * Math.sin(angle);
      return [middleX + along * cos - across * sin, middleZ + along * sin + across * cos];
    });
  const track = createTrackOutline(TRACK.outerRadius);
  const level = Math.max(ground, heightAt(middleX, middleZ), ...track.map(([x, z]) => heightAt(x, z))) + 0.24;
  shapes.surface(track, level, materials.track);
  shapes.surface(createTrackOutline(TRACK.radius), level + 0.08, materials.green);
  for (let lane = 1; lane <= TRACK.lanes; lane += 1) {
    const line = createTrackOutline(TRACK.radius + TRACK.laneWidth * lane);
    shapes.add(buildRibbonGeometry([...line, line[0]!], 0.11, level + 0.04), materials.silver);
  }

  function getRoofRise(x: number, z: number): number {
    const positionAlongRoof = (x - middleX) * cos + (z - middleZ) * sin;
    const distanceFromHump = positionAlongRoof - ROOF_HUMP_M.center;
    return ROOF_HUMP_M.height * Math.exp(-((distanceFromHump / ROOF_HUMP_M.width) ** 2));
  }
  shapes.slab(points, ground, ground + 10, materials.stone);
  const roof = extrudeOutline(points, 1.65, ground + 23);
  const position = roof.getAttribute('position');
  for (let vertex = 0; vertex < position.count; vertex += 1) {
    position.setY(vertex, position.getY(vertex) + getRoofRise(position.getX(vertex), position.getZ(vertex)));
  }
  roof.computeVertexNormals();
  shapes.add(roof, materials.solar);
  for (let i = 0; i < points.length; i += 3) {
    const [x, z] = points[i]!;
    const height = 13 + getRoofRise(x, z);
    shapes.box(1.2, height, 1.2, x, ground + 10 + height / 2, z, materials.silver);
  }
}

/** Position of the home plate in Taoyuan's baseball stadium, and the direction from there to centre field. */
const HOME_PLATE: PlanPoint = [-7635, 4909];
const TO_CENTRE: PlanPoint = [7 / Math.hypot(7, 127), -127 / Math.hypot(7, 127)];
// first base lies this far to the right of the home plate, and as far towards centre field
const BASE_M = 27.43 / Math.SQRT2;
const SECTORS = 72;
const SCOREBOARD_M = { fromHomePlate: 134, width: 24, height: 8, depth: 1.3, middleY: 12 };
const STANDS = { rows: 12, lowRows: 6, wallM: 2.5, stepM: 0.91 };

/** Builds a baseball stadium: the field, and stands from the field's edge to the outer wall. */
export function buildBallPark(
  shapes: MergedShapes,
  materials: LandmarkMaterials,
  feature: ContextFeature,
  heightAt: GroundHeight,
): void {
  const { points, pitch: fieldOutline = points } = feature;
  const ground = heightAt(...boundsCentre(points));
  const level = Math.max(ground, ...fieldOutline.map(([x, z]) => heightAt(x, z))) + 0.32;
  buildDiamond(shapes, materials, fieldOutline, level);
  buildStands(shapes, materials, fieldOutline, points, level);
  const { fromHomePlate, width, height, depth, middleY } = SCOREBOARD_M;
  const [x, z] = pointOnField(0, fromHomePlate);
  const yawToHomePlate = Math.atan2(-TO_CENTRE[0], -TO_CENTRE[1]);
  shapes.box(width, height, depth, x, level + middleY, z, materials.scoreboard, yawToHomePlate);
}

/** Returns the point `across` metres to the right and `out` metres towards centre field, seen from the home plate. */
const pointOnField = (across: number, out: number): PlanPoint => [
  HOME_PLATE[0] + out * TO_CENTRE[0] - across * TO_CENTRE[1],
  HOME_PLATE[1] + out * TO_CENTRE[1] + across * TO_CENTRE[0],
];

function buildDiamond(
  shapes: MergedShapes,
  { green, clay, silver }: LandmarkMaterials,
  fieldOutline: Polyline,
  level: number,
): void {
  shapes.surface(fieldOutline, level, green);
  const infield = Array.from({ length: 31 }, (_, k): PlanPoint => {
    const angle = ((k / 30 - 0.5) * Math.PI) / 2;
    return pointOnField(49.6 * Math.sin(angle), 16 + 32 * Math.cos(angle));
  });
  shapes.surface([HOME_PLATE, ...infield], level + 0.05, clay);

  const bases = [
    [0, 0],
    [BASE_M, BASE_M],
    [0, 2 * BASE_M],
    [-BASE_M, BASE_M],
  ] as const;
  // the grass is smaller than the diamond, to keep clear of the paths between the bases
  const grass = bases.map(([across, out]) => pointOnField(across * 0.82, out * 0.82 + 2 * BASE_M * 0.09));
  shapes.surface(grass, level + 0.09, green);
  const mound = Array.from({ length: 32 }, (_, i) => {
    const angle = (i * Math.PI) / 16;
    return pointOnField(2.75 * Math.cos(angle), 18.44 + 2.75 * Math.sin(angle));
  });
  shapes.surface(mound, level + 0.13, clay);
  for (const [across, out] of bases) {
    const corners = [
      [0.35, 0],
      [0, 0.35],
      [-0.35, 0],
      [0, -0.35],
    ] as const;
    const base = corners.map(([right, on]) => pointOnField(across + right, out + on));
    shapes.surface(base, level + 0.18, silver);
  }
  for (const side of [-69, 69]) {
    shapes.add(buildRibbonGeometry([HOME_PLATE, pointOnField(side, 69)], 0.22, level + 0.16), silver);
  }
}

/**
 * A line in a sector of the stands, parallel to the edge of the field. `depth` is 0 at the field and 1 at the outer
 * wall, `y` is the height.
 */
type SectorEdge = { depth: number; y: number };

function buildStands(
  shapes: MergedShapes,
  materials: LandmarkMaterials,
  fieldOutline: Polyline,
  outerWall: Polyline,
  level: number,
): void {
  const middle = boundsCentre(fieldOutline);
  const edges = Array.from({ length: SECTORS + 1 }, (_, k) => {
    const angle = (2 * Math.PI * k) / SECTORS;
    return { inner: findRayHit(middle, angle, fieldOutline), outer: findRayHit(middle, angle, outerWall) };
  });

  for (let k = 0; k < SECTORS; k += 1) {
    const [start, end] = [edges[k]!, edges[k + 1]!];
    if (!start.inner || !start.outer || !end.inner || !end.outer) continue;
    const { inner: startInner, outer: startOuter } = start;
    const { inner: endInner, outer: endOuter } = end;
    const getEnds = ({ depth, y }: SectorEdge): [Point, Point] => [
      toPoint(lerpPlanPoint(startInner, startOuter, depth), y),
      toPoint(lerpPlanPoint(endInner, endOuter, depth), y),
    ];
    /** Adds a surface between two edges of this sector. */
    function addSurface(material: LandmarkMaterial, firstEdge: SectorEdge, secondEdge: SectorEdge): void {
      const [firstStart, firstEnd] = getEnds(firstEdge);
      const [secondStart, secondEnd] = getEnds(secondEdge);
      shapes.quad(firstStart, firstEnd, secondEnd, secondStart, materials[material]);
    }

    const isMainStand = Math.sin(((k + 0.5) * 2 * Math.PI) / SECTORS) > 0.05;
    const rowCount = isMainStand ? STANDS.rows : STANDS.lowRows;
    const isStairs = k % 6 === 0;
    const seatMaterial = isMainStand || k % 14 < 7 ? 'track' : 'redTile';
    const top = level + STANDS.wallM + STANDS.stepM * rowCount;
    addSurface('green', { depth: 0, y: level }, { depth: 0, y: level + STANDS.wallM });
    for (let row = 0; row < rowCount; row += 1) {
      const rowY = level + STANDS.wallM + STANDS.stepM * row;
      const [front, back] = [row / rowCount, (row + 1) / rowCount];
      addSurface(isStairs ? 'stone' : seatMaterial, { depth: front, y: rowY }, { depth: back, y: rowY });
      addSurface('stone', { depth: back, y: rowY }, { depth: back, y: rowY + STANDS.stepM });
    }
    addSurface('stone', { depth: 1, y: level }, { depth: 1, y: top });
    if (!isMainStand) continue;
    addSurface('silver', { depth: 0.53, y: top + 5.7 }, { depth: 1, y: top + 4.5 }); // the roof
    if (k % 4 === 0) {
      const [x, z] = lerpPlanPoint(startInner, startOuter, 0.94);
      shapes.column(x, top - 0.8, z, 5.8, 0.32, 0.42, 6, materials.silver);
    }
  }
}

const toPoint = ([x, z]: PlanPoint, y: number): Point => [x, y, z];

/** Returns the first point at which a ray from a point meets the ring. */
function findRayHit([x, z]: PlanPoint, angle: number, ring: Polyline): PlanPoint | undefined {
  const [dirX, dirZ] = [Math.cos(angle), Math.sin(angle)];
  let minDistance = Infinity;
  for (const [from, to] of edgesOf(ring)) {
    const [edgeX, edgeZ] = [to[0] - from[0], to[1] - from[1]];
    const [toEdgeX, toEdgeZ] = [from[0] - x, from[1] - z];
    const crossProduct = dirX * edgeZ - dirZ * edgeX;
    const distance = (toEdgeX * edgeZ - toEdgeZ * edgeX) / crossProduct; // along the ray
    const shareOfEdge = (toEdgeX * dirZ - toEdgeZ * dirX) / crossProduct;
    const meetsEdge = distance > 0 && shareOfEdge >= 0 && shareOfEdge <= 1;
    if (meetsEdge && distance < minDistance) minDistance = distance;
  }
  return minDistance < Infinity ? [x + dirX * minDistance, z + dirZ * minDistance] : undefined;
}
