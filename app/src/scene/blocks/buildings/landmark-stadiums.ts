import { boundsCentre, distance, edgesOf, lerpPlanPoint, type PlanPoint, type Polyline } from '../../../core/plan';
import type { GroundHeight } from '../../contracts/scene-model';
import { extrudeOutline } from '../geometry/extrude-outline';
import type { MergedShapes, Point } from '../geometry/merged-shapes';
import { buildRibbonGeometry } from '../geometry/surface-geometry';
import type { ContextFeature } from './context-landmarks';
import type { LandmarkMaterial, LandmarkMaterials } from './landmark-materials';

const TRACK = { radius: 42, halfStraight: 40, outerRadius: 53, laneWidth: 1.25, lanes: 8 };

/** A bowl under a roof of solar panels that swells along the field. */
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

  const racetrack = (radius: number): PlanPoint[] =>
    Array.from({ length: 64 }, (_, i) => {
      const angle = (i * Math.PI) / 32;
      const along = radius * Math.cos(angle) + (Math.cos(angle) >= 0 ? TRACK.halfStraight : -TRACK.halfStraight);
      const across = radius * Math.sin(angle);
      return [middleX + along * cos - across * sin, middleZ + along * sin + across * cos];
    });
  const track = racetrack(TRACK.outerRadius);
  const level = Math.max(ground, heightAt(middleX, middleZ), ...track.map(([x, z]) => heightAt(x, z))) + 0.24;
  shapes.surface(track, level, materials.track);
  shapes.surface(racetrack(TRACK.radius), level + 0.08, materials.green);
  for (let lane = 1; lane <= TRACK.lanes; lane += 1) {
    const line = racetrack(TRACK.radius + TRACK.laneWidth * lane);
    shapes.add(buildRibbonGeometry([...line, line[0]!], 0.11, level + 0.04), materials.silver);
  }

  const swell = (x: number, z: number) =>
    8 * Math.exp(-((((x - middleX) * cos + (z - middleZ) * sin + 30) / 118) ** 2));
  shapes.slab(points, ground, ground + 10, materials.stone);
  const roof = extrudeOutline(points, 1.65, ground + 23);
  const position = roof.getAttribute('position');
  for (let vertex = 0; vertex < position.count; vertex += 1) {
    position.setY(vertex, position.getY(vertex) + swell(position.getX(vertex), position.getZ(vertex)));
  }
  roof.computeVertexNormals();
  shapes.add(roof, materials.solar);
  for (let i = 0; i < points.length; i += 3) {
    const [x, z] = points[i]!;
    const height = 13 + swell(x, z);
    shapes.box(1.2, height, 1.2, x, ground + 10 + height / 2, z, materials.silver);
  }
}

/** Home plate of Taoyuan's ball park, and the way to centre field. */
const HOME: PlanPoint = [-7635, 4909];
const TO_CENTRE: PlanPoint = [7 / Math.hypot(7, 127), -127 / Math.hypot(7, 127)];
const BASE_M = 27.43 / Math.SQRT2; // from home to first base, along each axis of the diamond
const SECTORS = 72;
const STANDS = { rows: 12, lowRows: 6, wallM: 2.5, stepM: 0.91 };

/** A ball park: the field around its diamond, and stands from the field's edge to the outer ring. */
export function buildBallPark(
  shapes: MergedShapes,
  materials: LandmarkMaterials,
  feature: ContextFeature,
  heightAt: GroundHeight,
): void {
  const { points, pitch = points } = feature;
  const ground = heightAt(...boundsCentre(points));
  const level = Math.max(ground, ...pitch.map(([x, z]) => heightAt(x, z))) + 0.32;
  buildDiamond(shapes, materials, pitch, level);
  buildStands(shapes, materials, pitch, points, level);
  const [x, z] = onField(0, 134);
  shapes.box(24, 8, 1.3, x, level + 12, z, materials.scoreboard, Math.atan2(-TO_CENTRE[0], -TO_CENTRE[1]));
}

/** Metres across the field and towards centre field, from home plate. */
const onField = (across: number, out: number): PlanPoint => [
  HOME[0] + out * TO_CENTRE[0] - across * TO_CENTRE[1],
  HOME[1] + out * TO_CENTRE[1] + across * TO_CENTRE[0],
];

function buildDiamond(
  shapes: MergedShapes,
  { green, clay, silver }: LandmarkMaterials,
  pitch: Polyline,
  level: number,
): void {
  shapes.surface(pitch, level, green);
  const infield = Array.from({ length: 31 }, (_, k): PlanPoint => {
    const angle = ((k / 30 - 0.5) * Math.PI) / 2;
    return onField(49.6 * Math.sin(angle), 16 + 32 * Math.cos(angle));
  });
  shapes.surface([HOME, ...infield], level + 0.05, clay);

  const bases = [
    [0, 0],
    [BASE_M, BASE_M],
    [0, 2 * BASE_M],
    [-BASE_M, BASE_M],
  ] as const;
  // 9 % of the way to second base and 9 % of that to home: the grass keeps clear of the paths between the bases
  const grass = bases.map(([across, out]) => onField(across * 0.82, out * 0.82 + 2 * BASE_M * 0.09));
  shapes.surface(grass, level + 0.09, green);
  const mound = Array.from({ length: 32 }, (_, i) => {
    const angle = (i * Math.PI) / 16;
    return onField(2.75 * Math.cos(angle), 18.44 + 2.75 * Math.sin(angle));
  });
  shapes.surface(mound, level + 0.13, clay);
  for (const [across, out] of bases) {
    const corners = [
      [0.35, 0],
      [0, 0.35],
      [-0.35, 0],
      [0, -0.35],
    ] as const;
    const base = corners.map(([right, on]) => onField(across + right, out + on));
    shapes.surface(base, level + 0.18, silver);
  }
  for (const side of [-69, 69]) {
    shapes.add(buildRibbonGeometry([HOME, onField(side, 69)], 0.22, level + 0.16), silver);
  }
}

function buildStands(
  shapes: MergedShapes,
  materials: LandmarkMaterials,
  pitch: Polyline,
  outline: Polyline,
  level: number,
): void {
  const middle = boundsCentre(pitch);
  const edges = Array.from({ length: SECTORS + 1 }, (_, k) => {
    const angle = (2 * Math.PI * k) / SECTORS;
    return { inner: crossingFrom(middle, angle, pitch), outer: crossingFrom(middle, angle, outline) };
  });

  for (let k = 0; k < SECTORS; k += 1) {
    const [start, end] = [edges[k]!, edges[k + 1]!];
    if (!start.inner || !start.outer || !end.inner || !end.outer) continue;
    const startAt = (share: number) => lerpPlanPoint(start.inner!, start.outer!, share);
    const endAt = (share: number) => lerpPlanPoint(end.inner!, end.outer!, share);
    /** A sheet across the sector, from one share of the way out and height to another. */
    const sheet = (material: LandmarkMaterial, from: number, fromY: number, to: number, toY: number) =>
      shapes.quad(
        at(startAt(from), fromY),
        at(endAt(from), fromY),
        at(endAt(to), toY),
        at(startAt(to), toY),
        materials[material],
      );

    const isMain = Math.sin(((k + 0.5) * 2 * Math.PI) / SECTORS) > 0.05;
    const rows = isMain ? STANDS.rows : STANDS.lowRows;
    const seats = k % 6 === 0 ? 'stone' : isMain || k % 14 < 7 ? 'track' : 'redTile';
    const top = level + STANDS.wallM + STANDS.stepM * rows;
    sheet('green', 0, level, 0, level + STANDS.wallM);
    for (let row = 0; row < rows; row += 1) {
      const height = level + STANDS.wallM + STANDS.stepM * row;
      const [from, to] = [row / rows, (row + 1) / rows];
      sheet(seats, from, height, to, height);
      sheet('stone', to, height, to, height + STANDS.stepM);
    }
    sheet('stone', 1, level, 1, top);
    if (!isMain) continue;
    sheet('silver', 0.53, top + 5.7, 1, top + 4.5);
    if (k % 4 === 0) {
      const [x, z] = startAt(0.94);
      shapes.column(x, top - 0.8, z, 5.8, 0.32, 0.42, 6, materials.silver);
    }
  }
}

const at = ([x, z]: PlanPoint, y: number): Point => [x, y, z];

/** Where a ray in the plan first meets the ring. */
function crossingFrom([x, z]: PlanPoint, angle: number, ring: Polyline): PlanPoint | undefined {
  const [dirX, dirZ] = [Math.cos(angle), Math.sin(angle)];
  let nearest = Infinity;
  for (const [from, to] of edgesOf(ring)) {
    const [sideX, sideZ] = [to[0] - from[0], to[1] - from[1]];
    const [offX, offZ] = [from[0] - x, from[1] - z];
    const cross = dirX * sideZ - dirZ * sideX;
    const reach = (offX * sideZ - offZ * sideX) / cross;
    const share = (offX * dirZ - offZ * dirX) / cross;
    if (reach > 0 && share >= 0 && share <= 1 && reach < nearest) nearest = reach;
  }
  return nearest < Infinity ? [x + dirX * nearest, z + dirZ * nearest] : undefined;
}
