import type { PlanPoint } from '../../../core/plan';
import { MAX_LEVEL_GAP_M, type RoadSpan } from '../../../scene/blocks/roads/road-index';

/** Part of a line, as shares of its length: 0 is its start, 1 its end. */
export type Interval = readonly [from: number, to: number];

/** Roads below this height need an opening in the ground. */
export const SUNKEN_BELOW_M = -0.08;
const JOINING_ROOM_M = 0.25;
const MIN_SPAN_M = 1e-4;
const EPSILON = 1e-8;
const WHOLE: Interval = [0, 1];

/** Returns the part of an interval of `s` in which `start + slope × s` lies between `min` and `max`. */
function clipInterval(
  interval: Interval | null,
  start: number,
  slope: number,
  min: number,
  max: number,
): Interval | null {
  if (!interval) return null;
  if (Math.abs(slope) < EPSILON) return start >= min - EPSILON && start <= max + EPSILON ? interval : null;
  const atMin = (min - start) / slope;
  const atMax = (max - start) / slope;
  return intersectInterval(interval, Math.min(atMin, atMax), Math.max(atMin, atMax));
}

/** Returns the part of an interval of `s` in which the point `start + s × change` lies within `radius` of `centre`. */
function clipIntervalToDisc(
  interval: Interval | null,
  start: PlanPoint,
  change: PlanPoint,
  centre: PlanPoint,
  radius: number,
): Interval | null {
  if (!interval) return null;
  const [x, z] = [start[0] - centre[0], start[1] - centre[1]];
  const squaredLength = change[0] ** 2 + change[1] ** 2;
  const squaredGap = x * x + z * z - radius * radius; // negative if `start` lies within the disc
  if (squaredLength < EPSILON) return squaredGap <= 0 ? interval : null;
  const middle = -(x * change[0] + z * change[1]) / squaredLength;
  const squaredHalf = middle * middle - squaredGap / squaredLength;
  if (squaredHalf < 0) return null;
  const half = Math.sqrt(squaredHalf);
  return intersectInterval(interval, middle - half, middle + half);
}

function intersectInterval([from, to]: Interval, start: number, end: number): Interval | null {
  const [first, last] = [Math.max(from, start), Math.min(to, end)];
  return last - first < EPSILON ? null : [first, last];
}

/** Returns the parts of a line that lie below ground and outside all other roads at the same height. */
export function freeSunkenIntervals(
  start: PlanPoint,
  end: PlanPoint,
  startY: number,
  endY: number,
  others: Iterable<RoadSpan>,
): Interval[] {
  const sunken = clipInterval(WHOLE, startY, endY - startY, -Infinity, SUNKEN_BELOW_M);
  if (!sunken) return [];
  const blocked: Interval[] = [];
  for (const other of others) blocked.push(...findOverlaps(sunken, start, end, startY, endY, other));
  blocked.sort((left, right) => left[0] - right[0]);

  const free: Interval[] = [];
  let [from] = sunken;
  for (const [blockedFrom, blockedTo] of blocked) {
    if (blockedFrom - from >= EPSILON) free.push([from, blockedFrom]);
    from = Math.max(from, blockedTo);
  }
  if (sunken[1] - from >= EPSILON) free.push([from, sunken[1]]);
  return free;
}

/** Returns the parts of a line that lie on another road: beside its centre line, or around its rounded ends. */
function findOverlaps(
  sunken: Interval,
  start: PlanPoint,
  end: PlanPoint,
  startY: number,
  endY: number,
  other: RoadSpan,
): Interval[] {
  const radius = other.width / 2 + JOINING_ROOM_M;
  if (isApart(start, end, other, radius)) return [];
  const [dx, dz] = [other.b[0] - other.a[0], other.b[1] - other.a[1]];
  const length = Math.hypot(dx, dz);
  if (length < MIN_SPAN_M) return [];
  const change: PlanPoint = [end[0] - start[0], end[1] - start[1]];
  const [fromX, fromZ] = [start[0] - other.a[0], start[1] - other.a[1]];

  // Values at `start`, and how they change until `end`: position along the other road (0 to 1), distance from its
  // centre line, and height above it.
  const along = (fromX * dx + fromZ * dz) / length ** 2;
  const alongChange = (change[0] * dx + change[1] * dz) / length ** 2;
  const aside = (fromZ * dx - fromX * dz) / length;
  const asideChange = (change[1] * dx - change[0] * dz) / length;
  const otherRise = other.yb - other.ya;
  const above = startY - (other.ya + otherRise * along);
  const aboveChange = endY - startY - otherRise * alongChange;
  const withinEnds = clipInterval(sunken, along, alongChange, 0, 1);
  const withinWidth = clipInterval(withinEnds, aside, asideChange, -radius, radius);
  const besideRoad = clipInterval(withinWidth, above, aboveChange, -MAX_LEVEL_GAP_M, MAX_LEVEL_GAP_M);
  const clipToRoundEnd = (minAlong: number, maxAlong: number, endPoint: PlanPoint, endHeight: number) => {
    const pastEnd = clipInterval(sunken, along, alongChange, minAlong, maxAlong);
    const withinRadius = clipIntervalToDisc(pastEnd, start, change, endPoint, radius);
    return clipInterval(withinRadius, startY - endHeight, endY - startY, -MAX_LEVEL_GAP_M, MAX_LEVEL_GAP_M);
  };
  return [
    besideRoad,
    other.continuesAtA ? null : clipToRoundEnd(-Infinity, 0, other.a, other.ya),
    other.continuesAtB ? null : clipToRoundEnd(1, Infinity, other.b, other.yb),
  ].filter((stretch) => stretch !== null);
}

function isApart(start: PlanPoint, end: PlanPoint, other: RoadSpan, margin: number): boolean {
  return [0, 1].some(
    (axis) =>
      Math.max(start[axis], end[axis]) < Math.min(other.a[axis], other.b[axis]) - margin ||
      Math.min(start[axis], end[axis]) > Math.max(other.a[axis], other.b[axis]) + margin,
  );
}

export function intersectIntervals(left: readonly Interval[], right: readonly Interval[]): Interval[] {
  return left
    .flatMap((one) => right.map(([from, to]) => intersectInterval(one, from, to)))
    .filter((both) => both !== null);
}
