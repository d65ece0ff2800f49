import type { PlanPoint } from '../../../core/plan';
import { MAX_LEVEL_GAP_M, type RoadSpan } from '../../../scene/blocks/roads/road-index';

/** A stretch of a line, as shares of its length: 0 at its start, 1 at its end. */
export type Interval = readonly [from: number, to: number];

/** Roads lower than this need an opening in the ground. */
export const SUNKEN_BELOW_M = -0.08;
const JOINING_ROOM_M = 0.25;
const MIN_SPAN_M = 1e-4;
const NOTHING = 1e-8;
const WHOLE: Interval = [0, 1];

/** Where `start + slope × s` lies between `low` and `high`. */
function clipInterval(
  interval: Interval | null,
  start: number,
  slope: number,
  low: number,
  high: number,
): Interval | null {
  if (!interval) return null;
  if (Math.abs(slope) < NOTHING) return start >= low - NOTHING && start <= high + NOTHING ? interval : null;
  const atLow = (low - start) / slope;
  const atHigh = (high - start) / slope;
  return shared(interval, Math.min(atLow, atHigh), Math.max(atLow, atHigh));
}

/** Where the point `start + s × way` lies within `radius` of `centre`. */
function clipIntervalToDisc(
  interval: Interval | null,
  start: PlanPoint,
  way: PlanPoint,
  centre: PlanPoint,
  radius: number,
): Interval | null {
  if (!interval) return null;
  const x = start[0] - centre[0];
  const z = start[1] - centre[1];
  const squared = way[0] ** 2 + way[1] ** 2;
  const outside = x * x + z * z - radius * radius;
  if (squared < NOTHING) return outside <= 0 ? interval : null;
  const middle = -(x * way[0] + z * way[1]) / squared;
  const reach = middle * middle - outside / squared;
  return reach < 0 ? null : shared(interval, middle - Math.sqrt(reach), middle + Math.sqrt(reach));
}

function shared([from, to]: Interval, start: number, end: number): Interval | null {
  const [first, last] = [Math.max(from, start), Math.min(to, end)];
  return last - first < NOTHING ? null : [first, last];
}

/** The stretches of a line that lie below the ground and on no other road of the same level. */
export function freeSunkenIntervals(
  a: PlanPoint,
  b: PlanPoint,
  ya: number,
  yb: number,
  others: Iterable<RoadSpan>,
): Interval[] {
  const sunken = clipInterval(WHOLE, ya, yb - ya, -Infinity, SUNKEN_BELOW_M);
  if (!sunken) return [];
  const blocked: Interval[] = [];
  for (const other of others) blocked.push(...joinedStretches(sunken, a, b, ya, yb, other));
  blocked.sort((left, right) => left[0] - right[0]);

  const free: Interval[] = [];
  let [from] = sunken;
  for (const [start, end] of blocked) {
    if (start - from >= NOTHING) free.push([from, start]);
    from = Math.max(from, end);
  }
  if (sunken[1] - from >= NOTHING) free.push([from, sunken[1]]);
  return free;
}

/** Where a line runs over another road: beside its middle line, or round one of its ends. */
function joinedStretches(
  sunken: Interval,
  a: PlanPoint,
  b: PlanPoint,
  ya: number,
  yb: number,
  other: RoadSpan,
): Interval[] {
  const radius = other.width / 2 + JOINING_ROOM_M;
  if (isApart(a, b, other, radius)) return [];
  const [dx, dz] = [other.b[0] - other.a[0], other.b[1] - other.a[1]];
  const length = Math.hypot(dx, dz);
  if (length < MIN_SPAN_M) return [];
  const way: PlanPoint = [b[0] - a[0], b[1] - a[1]];
  const [fromX, fromZ] = [a[0] - other.a[0], a[1] - other.a[1]];

  // place along the other road (0 to 1) and distance from its middle line, at a and on the way to b
  const along = (fromX * dx + fromZ * dz) / length ** 2;
  const alongSlope = (way[0] * dx + way[1] * dz) / length ** 2;
  const aside = (fromZ * dx - fromX * dz) / length;
  const asideSlope = (way[1] * dx - way[0] * dz) / length;
  const otherRise = other.yb - other.ya;
  const above = ya - (other.ya + otherRise * along);
  const aboveSlope = yb - ya - otherRise * alongSlope;

  let body = clipInterval(sunken, along, alongSlope, 0, 1);
  body = clipInterval(body, aside, asideSlope, -radius, radius);
  body = clipInterval(body, above, aboveSlope, -MAX_LEVEL_GAP_M, MAX_LEVEL_GAP_M);
  const roundEnd = (low: number, high: number, end: PlanPoint, height: number) => {
    const beyond = clipInterval(sunken, along, alongSlope, low, high);
    const near = clipIntervalToDisc(beyond, a, way, end, radius);
    return clipInterval(near, ya - height, yb - ya, -MAX_LEVEL_GAP_M, MAX_LEVEL_GAP_M);
  };
  return [
    body,
    other.continuesAtA ? null : roundEnd(-Infinity, 0, other.a, other.ya),
    other.continuesAtB ? null : roundEnd(1, Infinity, other.b, other.yb),
  ].filter((stretch) => stretch !== null);
}

function isApart(a: PlanPoint, b: PlanPoint, other: RoadSpan, margin: number): boolean {
  return [0, 1].some(
    (axis) =>
      Math.max(a[axis], b[axis]) < Math.min(other.a[axis], other.b[axis]) - margin ||
      Math.min(a[axis], b[axis]) > Math.max(other.a[axis], other.b[axis]) + margin,
  );
}

export function overlapOf(left: readonly Interval[], right: readonly Interval[]): Interval[] {
  return left.flatMap((one) => right.map(([from, to]) => shared(one, from, to))).filter((both) => both !== null);
}
