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

/** A value that changes evenly along a line: the value at the line's start, and its change up to the line's end. */
type LinearValue = { atStart: number; change: number };

/** Returns the part of `interval` in which a value that changes evenly along the line lies between `min` and `max`. */
function clipInterval(
  interval: Interval | null,
  { atStart, change }: LinearValue,
  min: number,
  max: number,
): Interval | null {
  if (!interval) return null;
  const isConstant = Math.abs(change) < EPSILON;
  if (isConstant) return atStart >= min - EPSILON && atStart <= max + EPSILON ? interval : null;
  const shareAtMin = (min - atStart) / change;
  const shareAtMax = (max - atStart) / change;
  return intersectInterval(interval, Math.min(shareAtMin, shareAtMax), Math.max(shareAtMin, shareAtMax));
}

/**
 * Returns the part of an interval of a line that lies within `radius` of `centre`. The line begins at `start`, and the
 * vector `startToEnd` leads from there to its end.
 */
function clipIntervalToDisc(
  interval: Interval | null,
  start: PlanPoint,
  startToEnd: PlanPoint,
  centre: PlanPoint,
  radius: number,
): Interval | null {
  if (!interval) return null;
  const [x, z] = [start[0] - centre[0], start[1] - centre[1]];
  const squaredLength = startToEnd[0] ** 2 + startToEnd[1] ** 2;
  const squaredDistanceMinusSquaredRadius = x * x + z * z - radius * radius; // negative if `start` lies within the disc
  if (squaredLength < EPSILON) return squaredDistanceMinusSquaredRadius <= 0 ? interval : null;
  // Where the line crosses the circle, as the solutions of a quadratic equation.
  const shareNearestToCentre = -(x * startToEnd[0] + z * startToEnd[1]) / squaredLength;
  const discriminant = shareNearestToCentre * shareNearestToCentre - squaredDistanceMinusSquaredRadius / squaredLength;
  if (discriminant < 0) return null;
  const halfChord = Math.sqrt(discriminant);
  return intersectInterval(interval, shareNearestToCentre - halfChord, shareNearestToCentre + halfChord);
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
  const sunken = clipInterval(WHOLE, { atStart: startY, change: endY - startY }, -Infinity, SUNKEN_BELOW_M);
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

/**
 * Returns where the line from `start` to `end` lies on another road at about the same height, but only within the
 * interval `sunken`. The other road's area is a strip with rounded ends.
 */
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
  const startToEnd: PlanPoint = [end[0] - start[0], end[1] - start[1]];
  const [fromX, fromZ] = [start[0] - other.a[0], start[1] - other.a[1]];

  /** Position along the other road: 0 at its start, 1 at its end. */
  const shareOfOther: LinearValue = {
    atStart: (fromX * dx + fromZ * dz) / length ** 2,
    change: (startToEnd[0] * dx + startToEnd[1] * dz) / length ** 2,
  };
  const distanceFromMiddle: LinearValue = {
    atStart: (fromZ * dx - fromX * dz) / length,
    change: (startToEnd[1] * dx - startToEnd[0] * dz) / length,
  };
  const otherRise = other.yb - other.ya;
  const heightAboveOther: LinearValue = {
    atStart: startY - (other.ya + otherRise * shareOfOther.atStart),
    change: endY - startY - otherRise * shareOfOther.change,
  };
  const clipToSimilarHeight = (interval: Interval | null, heightDifference: LinearValue) =>
    clipInterval(interval, heightDifference, -MAX_LEVEL_GAP_M, MAX_LEVEL_GAP_M);

  const clipToRoundedRoadEnd = (interval: Interval | null, endPoint: PlanPoint, endHeight: number) => {
    const heightAboveEnd = { atStart: startY - endHeight, change: endY - startY };
    return clipToSimilarHeight(clipIntervalToDisc(interval, start, startToEnd, endPoint, radius), heightAboveEnd);
  };

  const betweenEnds = clipInterval(sunken, shareOfOther, 0, 1);
  const onStraightPart = clipInterval(betweenEnds, distanceFromMiddle, -radius, radius);
  const overlaps = [clipToSimilarHeight(onStraightPart, heightAboveOther)];
  if (!other.continuesAtA) {
    const beforeA = clipInterval(sunken, shareOfOther, -Infinity, 0);
    overlaps.push(clipToRoundedRoadEnd(beforeA, other.a, other.ya));
  }
  if (!other.continuesAtB) {
    const beyondB = clipInterval(sunken, shareOfOther, 1, Infinity);
    overlaps.push(clipToRoundedRoadEnd(beyondB, other.b, other.yb));
  }
  return overlaps.filter((overlap) => overlap !== null);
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
