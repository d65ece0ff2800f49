import { distance, type PlanPoint } from '../../../core/plan';

// Points closer together than this count as one, metres.
const SAME_POINT_M = 0.01;
/** At corners whose cosine is larger, the line counts as straight. */
const STRAIGHT_COS = 0.99999;
/** Corners that turn by less than this are not rounded, radians. */
const MIN_TURN = 0.001;
// No aircraft or vehicle can follow a sharper turn. Radians.
const MAX_TURN = 0.94 * Math.PI;
// Each arc takes less than half of a leg, so that neighbouring arcs cannot overlap.
const MAX_LEG_SHARE = 0.45;
const MAX_ARC_STEP = 0.035; // about 2°

const TURN_RADIUS_M = { perLength: 0.55, min: 18, max: 42, usualLength: 44 };

/**
 * Rounds the corners of a line with circular arcs. Its points are at most `spacing` metres apart. Returns null if the
 * line turns back on itself or contains an invalid point.
 */
export function filletPolyline(
  points: readonly (PlanPoint | null | undefined)[],
  { radius = 24, spacing = 2 }: { radius?: number; spacing?: number } = {},
): PlanPoint[] | null {
  const corners = copyWithoutRedundantPoints(points);
  if (!corners || corners.length < 2) return corners;

  const line: PlanPoint[] = [corners[0]];
  const addPoint = (x: number, z: number) => {
    const point: PlanPoint = [x, z];
    if (distance(line[line.length - 1], point) > 1e-7) line.push(point);
  };
  const addStraight = (x: number, z: number) => {
    const [fromX, fromZ] = line[line.length - 1];
    const steps = Math.max(1, Math.ceil(Math.hypot(x - fromX, z - fromZ) / spacing));
    for (let step = 1; step < steps; step++) {
      addPoint(fromX + ((x - fromX) * step) / steps, fromZ + ((z - fromZ) * step) / steps);
    }
    addPoint(x, z);
  };

  for (let index = 1; index < corners.length - 1; index++) {
    const [x, z] = corners[index];
    const [beforeX, beforeZ] = corners[index - 1];
    const [afterX, afterZ] = corners[index + 1];
    const legBefore = Math.hypot(x - beforeX, z - beforeZ);
    const legAfter = Math.hypot(afterX - x, afterZ - z);
    const [ux, uz] = [(x - beforeX) / legBefore, (z - beforeZ) / legBefore];
    const [vx, vz] = [(afterX - x) / legAfter, (afterZ - z) / legAfter];
    const turn = Math.acos(Math.min(1, Math.max(-1, ux * vx + uz * vz)));
    const side = Math.sign(ux * vz - uz * vx);
    if (turn < MIN_TURN) {
      addStraight(x, z);
      continue;
    }
    if (turn > MAX_TURN || side === 0) return null;

    const tangent = Math.min(radius * Math.tan(turn / 2), MAX_LEG_SHARE * legBefore, MAX_LEG_SHARE * legAfter);
    const arcRadius = tangent / Math.tan(turn / 2);
    const [startX, startZ] = [x - ux * tangent, z - uz * tangent];
    const [centerX, centerZ] = [startX - side * arcRadius * uz, startZ + side * arcRadius * ux];
    const startAngle = Math.atan2(startZ - centerZ, startX - centerX);
    addStraight(startX, startZ);
    const steps = Math.max(3, Math.ceil(turn / MAX_ARC_STEP), Math.ceil((arcRadius * turn) / spacing));
    for (let step = 1; step < steps; step++) {
      const angle = startAngle + (side * turn * step) / steps;
      addPoint(centerX + arcRadius * Math.cos(angle), centerZ + arcRadius * Math.sin(angle));
    }
    addPoint(x + vx * tangent, z + vz * tangent);
  }
  addStraight(...corners[corners.length - 1]);
  return line;
}

/**
 * Copies the points without repeated ones and without those in the middle of a straight. Returns null if a point is
 * invalid.
 */
function copyWithoutRedundantPoints(points: readonly (PlanPoint | null | undefined)[]): PlanPoint[] | null {
  const kept: PlanPoint[] = [];
  for (const point of points) {
    if (!point || !Number.isFinite(point[0]) || !Number.isFinite(point[1])) return null;
    const last = kept[kept.length - 1];
    if (last && distance(point, last) <= SAME_POINT_M) continue;
    kept.push([point[0], point[1]]);
    while (kept.length > 2 && isStraight(kept[kept.length - 3], kept[kept.length - 2], kept[kept.length - 1])) {
      kept.splice(-2, 1);
    }
  }
  return kept;
}

function isStraight(a: PlanPoint, b: PlanPoint, c: PlanPoint): boolean {
  const [ux, uz, vx, vz] = [b[0] - a[0], b[1] - a[1], c[0] - b[0], c[1] - b[1]];
  return ux * vx + uz * vz >= STRAIGHT_COS * Math.hypot(ux, uz) * Math.hypot(vx, vz);
}

/** Returns the radius in metres in which an aircraft of this length turns on a taxiway. */
export function taxiTurnRadius(length: number | null | undefined): number {
  const radius = TURN_RADIUS_M.perLength * (length ?? TURN_RADIUS_M.usualLength);
  return Math.min(TURN_RADIUS_M.max, Math.max(TURN_RADIUS_M.min, radius));
}

const ON_LINE_M = 0.05;
const PARALLEL_SLOPE = 0.02;
const MAX_REACH_M = 250;

/** Returns how far a movement by [x, z] leads away from a line, to the right of its direction. */
const acrossLine = ([ux, uz]: PlanPoint, x: number, z: number): number => z * ux - x * uz;

/**
 * Extends a leg backwards beyond its start, and returns where it meets a line. This is how the start of a turn-off on
 * the runway's centre line is found. `lineDirection` is a unit vector. Returns null if leg and line are parallel, or if
 * they meet ahead of the leg's start or too far behind it.
 */
export function backProjectOntoLine(
  linePoint: PlanPoint,
  lineDirection: PlanPoint,
  legStart: PlanPoint,
  legEnd: PlanPoint,
): PlanPoint | null {
  const legLength = distance(legEnd, legStart);
  if (legLength < 0.01) return null;
  const [legX, legZ] = [(legEnd[0] - legStart[0]) / legLength, (legEnd[1] - legStart[1]) / legLength];
  const startFromLineM = acrossLine(lineDirection, legStart[0] - linePoint[0], legStart[1] - linePoint[1]);
  if (Math.abs(startFromLineM) < ON_LINE_M) return [legStart[0], legStart[1]];
  // How much the distance from the line grows with each metre along the leg. Going back, it shrinks at the same rate.
  const awayFromLinePerMetre = acrossLine(lineDirection, legX, legZ);
  const isParallel = Math.abs(awayFromLinePerMetre) < PARALLEL_SLOPE;
  if (isParallel) return null;
  const metresBeforeStart = startFromLineM / awayFromLinePerMetre;
  if (metresBeforeStart < 0 || metresBeforeStart > MAX_REACH_M) return null;
  return [legStart[0] - legX * metresBeforeStart, legStart[1] - legZ * metresBeforeStart];
}
