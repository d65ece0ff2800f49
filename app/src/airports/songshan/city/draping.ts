import type { BufferGeometry } from 'three';
import { distance, lerpPlanPoint, type PlanPoint, type Polyline, ribbonCorners } from '../../../core/plan';
import { buildRibbonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import { markBends } from '../../../scene/blocks/roads/courses';
import type { BasinHeight } from './basin-terrain';
import { ROAD_STEP_M } from './road-network';
import { SAME_POINT_M } from './round-corners';

/** A line in short pieces with the height of each cross-section. */
export type DrapedLine = { points: Polyline; elevations: number[] };
export type DrapedRibbon = DrapedLine & { geometry: BufferGeometry };
/** Above the terrain: one number, or one for each point. */
type Elevation = number | readonly number[];

const CLEARANCE_M = 0.06;
const FIXED_SHARES = [0.25, 0.5, 0.75];

/** A strip that is level across and whose edges clear the terrain everywhere. */
export function drapeRibbonOnTerrain(
  points: Polyline,
  width: number,
  elevation: Elevation,
  height: BasinHeight,
): DrapedRibbon {
  const line = drapeLine(points, width, elevation, height);
  return { ...line, geometry: buildRibbonGeometry(line.points, width, line.elevations) };
}

/** The course of such a strip, for those who draw it otherwise or not at all. */
export function drapeLine(line: Polyline, width: number, elevation: Elevation, height: BasinHeight): DrapedLine {
  const { points, elevations: lifts } = resample(line, elevation);
  const corners = ribbonCorners(points, width, 0);
  const elevations = points.map((point, i) => {
    const [left, right] = [height(corners[i * 6], corners[i * 6 + 2]), height(corners[i * 6 + 3], corners[i * 6 + 5])];
    return Math.max(left, right, height(point[0], point[1])) + lifts[i] + CLEARANCE_M;
  });

  const shares: number[] = [];
  for (let i = 0; i + 1 < points.length; i++) {
    let raise = 0;
    for (let at = i * 6; at <= i * 6 + 3; at += 3) {
      const [x, z] = [corners[at], corners[at + 2]];
      const [dx, dz] = [corners[at + 6] - x, corners[at + 8] - z];
      writeTestedShares(shares, x, z, dx, dz, height.grid);
      for (const share of shares) {
        const needed = height(x + dx * share, z + dz * share) + lifts[i] + (lifts[i + 1] - lifts[i]) * share;
        raise = Math.max(raise, needed + CLEARANCE_M - elevations[i] - (elevations[i + 1] - elevations[i]) * share);
      }
    }
    elevations[i] += raise;
    elevations[i + 1] += raise;
  }
  return { points, elevations };
}

function resample(line: Polyline, elevation: Elevation): DrapedLine {
  const liftAt = (i: number) => (typeof elevation === 'number' ? elevation : elevation[i]);
  const points: PlanPoint[] = [];
  const elevations: number[] = [];
  for (let i = 1; i < line.length; i++) {
    const length = distance(line[i - 1], line[i]);
    if (length <= SAME_POINT_M) continue;
    const pieces = Math.ceil(length / ROAD_STEP_M - 1e-9);
    for (let piece = 0; piece < pieces; piece++) {
      points.push(piece === 0 ? line[i - 1] : lerpPlanPoint(line[i - 1], line[i], piece / pieces));
      elevations.push(liftAt(i - 1) + ((liftAt(i) - liftAt(i - 1)) * piece) / pieces);
    }
  }
  points.push(line[line.length - 1]);
  elevations.push(liftAt(line.length - 1));
  return { points, elevations };
}

/** Where an edge is tested: besides fixed places, wherever it crosses a fold of the terrain. */
function writeTestedShares(shares: number[], x: number, z: number, dx: number, dz: number, grid: BasinHeight['grid']) {
  shares.length = 0;
  shares.push(...FIXED_SHARES);
  if (!grid) return;
  const [u, v] = [(x - grid.left) / grid.step, (z - grid.top) / grid.step];
  addCrossings(shares, u, dx / grid.step);
  addCrossings(shares, v, dz / grid.step);
  addCrossings(shares, u + v, (dx + dz) / grid.step);
}

function addCrossings(shares: number[], from: number, change: number): void {
  const high = Math.max(from, from + change);
  for (let fold = Math.floor(Math.min(from, from + change)) + 1; fold < high; fold++)
    shares.push((fold - from) / change);
}

/** How far the drawn line may leave the draped one. Less in height than the clearance, so nothing sinks in. */
const UNSEEN_M = { plan: 0.12, height: 0.03 };

/** The same line without the points that change nothing: on level ground a straight street keeps only its ends. */
export function thinDrapedLine({ points, elevations }: DrapedLine, height: BasinHeight): DrapedLine {
  // On a slope the sections stay short: the ground beside the line rises and falls by itself.
  let lastKept = points[0];
  const kept = Uint8Array.from(points, (point, i) => {
    const next = points[i + 1];
    const isKept = i === 0 || !next || (height(point[0], point[1]) > 0 && distance(lastKept, next) > ROAD_STEP_M);
    if (isKept) lastKept = point;
    return Number(isKept);
  });
  markBends([points], elevations, kept, UNSEEN_M);
  return { points: points.filter((_, i) => kept[i]), elevations: elevations.filter((_, i) => kept[i]) };
}
