import { distance, lerpPlanPoint, type PlanPoint, type Polyline } from '../../../core/plan';
import { wrapAngle } from '../motion-units';
import type { RouteStation } from './planner';

/**
 * Returns the index of the first station at or after a distance, but at least 1, so that there is a station before it.
 * Past the end of the route, it is the last one. Returns 0 for a route of one station.
 */
export function stationIndexAfter(stations: readonly { readonly distance: number }[], distance: number): number {
  let low = Math.min(1, stations.length - 1);
  let high = stations.length - 1;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (stations[middle].distance < distance) low = middle + 1;
    else high = middle;
  }
  return low;
}

/**
 * Returns the position on a route at a distance from its start. Before the start and past the end, it is the first or
 * last station.
 */
export function locateOnRoute({ stations }: { stations: readonly RouteStation[] }, distance: number) {
  const index = stationIndexAfter(stations, distance);
  const to = stations[index];
  const from = stations[Math.max(0, index - 1)];
  const gap = to.distance - from.distance;
  const share = gap === 0 ? 0 : Math.min(1, Math.max(0, (distance - from.distance) / gap));
  const point: PlanPoint = [
    from.point[0] + (to.point[0] - from.point[0]) * share,
    from.point[1] + (to.point[1] - from.point[1]) * share,
  ];
  return {
    point,
    yaw: from.yaw + wrapAngle(to.yaw - from.yaw) * share,
    limit: from.limit + (to.limit - from.limit) * share,
  };
}

/** Returns the unit vector along a line at one of its points: from the point before it to the one after it. */
export function directionAt(points: Polyline, index: number): PlanPoint {
  const from = points[Math.max(0, index - 1)];
  const to = points[Math.min(points.length - 1, index + 1)];
  const length = distance(to, from) || 1;
  return [(to[0] - from[0]) / length, (to[1] - from[1]) / length];
}

export const yawOfDirection = ([dx, dz]: PlanPoint): number => Math.atan2(-dz, dx);

const LATERAL_MPS2 = 0.65;
const MIN_CURVATURE = 0.002; // rad/m; a line that bends less counts as straight

/** Returns how sharply a line bends at a point between its ends, in radians per metre. */
export function curvatureAt(points: Polyline, index: number, minLengthM: number): number {
  const before = points[index - 1];
  const point = points[index];
  const after = points[index + 1];
  const ux = point[0] - before[0];
  const uz = point[1] - before[1];
  const vx = after[0] - point[0];
  const vz = after[1] - point[1];
  const turn = Math.abs(Math.atan2(ux * vz - uz * vx, ux * vx + uz * vz));
  return turn / Math.max(minLengthM, (distance(before, point) + distance(point, after)) / 2);
}

const MAX_CURVATURE = 0.12; // rad/m: aircraft need a radius of at least eight metres

/** Whether an aircraft can follow a line after its corners have been rounded. */
export const hasGentleBends = (line: Polyline): boolean =>
  roundCorners(line).every((_, index, points) => {
    return !index || index === points.length - 1 || curvatureAt(points, index, 0) <= MAX_CURVATURE;
  });

/** Returns the maximum speed in a bend, in m/s. `maxYawRate` limits the turn in rad/s. */
export const maxBendSpeed = (curvature: number, maxYawRate = Infinity): number =>
  curvature > MIN_CURVATURE ? Math.min(Math.sqrt(LATERAL_MPS2 / curvature), maxYawRate / curvature) : Infinity;

/** Lowers the speed limits, so that the aircraft stops at the end and slows down in time for every lower limit. */
export function limitSpeedsForBraking(stations: readonly RouteStation[], decelerationMps2: number): void {
  stations[stations.length - 1].limit = 0;
  for (let index = stations.length - 2; index >= 0; index--) {
    const station = stations[index];
    const next = stations[index + 1];
    const gap = next.distance - station.distance;
    station.limit = Math.min(station.limit, Math.sqrt(next.limit ** 2 + 2 * decelerationMps2 * gap));
  }
}

const REPEAT_M = 0.15;
const STRAIGHT_STEP_M = 4;
const CURVE_STEP_M = 3;
const ROUNDING = { maxLengthM: 10, ofLeg: 0.3 };

/** Rounds the corners of a taxi line with short curves, and adds a point every few metres. */
export function roundCorners(line: Polyline, { keepRepeats = false } = {}): PlanPoint[] {
  const corners = line.filter((point, index) => !index || distance(point, line[index - 1]) > REPEAT_M);
  if (!corners.length) return [];
  const points: PlanPoint[] = [corners[0]];
  const addStraight = ([x, z]: PlanPoint) => {
    const [fromX, fromZ] = points[points.length - 1];
    const steps = Math.max(1, Math.ceil(Math.hypot(x - fromX, z - fromZ) / STRAIGHT_STEP_M));
    for (let step = 1; step < steps; step++) {
      points.push([fromX + ((x - fromX) * step) / steps, fromZ + ((z - fromZ) * step) / steps]);
    }
    points.push([x, z]);
  };

  for (let index = 1; index < corners.length - 1; index++) {
    const corner = corners[index];
    const [before, after] = [corners[index - 1], corners[index + 1]];
    const [legBefore, legAfter] = [distance(before, corner), distance(corner, after)];
    const cutM = Math.min(ROUNDING.maxLengthM, ROUNDING.ofLeg * legBefore, ROUNDING.ofLeg * legAfter);
    const start = lerpPlanPoint(corner, before, cutM / legBefore);
    const end = lerpPlanPoint(corner, after, cutM / legAfter);
    addStraight(start);
    const steps = Math.max(3, Math.ceil((2 * cutM) / CURVE_STEP_M));
    for (let step = 1; step <= steps; step++) {
      const t = step / steps;
      const [a, b, c] = [(1 - t) ** 2, 2 * t * (1 - t), t ** 2];
      points.push([a * start[0] + b * corner[0] + c * end[0], a * start[1] + b * corner[1] + c * end[1]]);
    }
  }
  if (corners.length > 1) addStraight(corners[corners.length - 1]);
  return keepRepeats ? points : points.filter((point, index) => !index || distance(points[index - 1], point) > 1e-6);
}
