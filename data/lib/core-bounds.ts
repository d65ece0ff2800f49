import {
  lerpPlanPoint,
  midpoint,
  type PlanBounds,
  type PlanPoint,
  type Polyline,
  segmentsOf,
} from '../../app/src/core/plan';
import { roundPoint } from './plan';

/**
 * The part of Taoyuan's scene whose ground, roads and land cover are in the airport's own data. The surroundings file
 * covers everything outside it.
 */
export const TAOYUAN_CORE: PlanBounds = [-4800, 4800, -3400, 3400];

/** Distance in metres from the core rectangle, measured along x or z. Negative inside it. */
export function distanceOutsideCore([x, z]: PlanPoint): number {
  const [minX, maxX, minZ, maxZ] = TAOYUAN_CORE;
  return Math.max(minX - x, x - maxX, minZ - z, z - maxZ);
}

/**
 * Whether a point lies on the border of the core area, where the roads of the airport's data meet those of the
 * surroundings file.
 */
export const isOnCoreBorder = (point: PlanPoint): boolean => Math.abs(distanceOutsideCore(point)) < 0.01;

/** Splits a line where it crosses the border of a rectangle. Adjacent pieces share the point on the border. */
export function splitLineAtBounds(line: Polyline, bounds: PlanBounds): Record<'inside' | 'outside', Polyline[]> {
  const pieces: Record<'inside' | 'outside', PlanPoint[][]> = { inside: [], outside: [] };
  let previousSide: 'inside' | 'outside' | undefined;
  for (let index = 1; index < line.length; index++) {
    const points = addBorderPoints(line[index - 1], line[index], bounds);
    for (const [from, to] of segmentsOf(points)) {
      const side = isWithin(midpoint(from, to), bounds) ? 'inside' : 'outside';
      if (side !== previousSide) pieces[side].push([from]);
      pieces[side].at(-1)!.push(to);
      previousSide = side;
    }
  }
  return pieces;
}

/**
 * Returns the ends of a segment, and between them the points where it crosses the sides of a rectangle or their
 * extensions.
 */
function addBorderPoints(from: PlanPoint, to: PlanPoint, [minX, maxX, minZ, maxZ]: PlanBounds): Polyline {
  const [dx, dz] = [to[0] - from[0], to[1] - from[1]];
  const borderShares = [(minX - from[0]) / dx, (maxX - from[0]) / dx, (minZ - from[1]) / dz, (maxZ - from[1]) / dz]
    .filter((share) => share > 0 && share < 1)
    .sort((left, right) => left - right);
  return [from, ...borderShares.map((share) => roundPoint(lerpPlanPoint(from, to, share))), to];
}

export function isWithin([x, z]: readonly number[], [minX, maxX, minZ, maxZ]: PlanBounds): boolean {
  return x >= minX && x <= maxX && z >= minZ && z <= maxZ;
}
