import type Flatbush from 'flatbush';
import { type PlanPoint, type Polyline, pointInPolygon } from '../../app/src/core/plan';
import { indexRings } from './land-use';

/** A rectangle in the plan: `along` is the unit direction of its width. */
export type Lot = { center: PlanPoint; along: PlanPoint; width: number; depth: number };

export function lotCorners({ center: [x, z], along: [ux, uz], width, depth }: Lot): Polyline {
  const corner = (across: number, back: number): PlanPoint => [
    x + ux * across - uz * back,
    z + uz * across + ux * back,
  ];
  return [
    corner(-width / 2, -depth / 2),
    corner(width / 2, -depth / 2),
    corner(width / 2, depth / 2),
    corner(-width / 2, depth / 2),
  ];
}

/** A line that keeps free land on both sides, or the outline of an area (`closed`) that also covers what it holds. */
export type Obstacle = { points: Polyline; clearance: number; closed: boolean };

export function createObstacles(obstacles: readonly Obstacle[]) {
  const index: Flatbush = indexRings(obstacles.map(({ points }) => points));
  const largestClearance = obstacles.reduce((most, { clearance }) => Math.max(most, clearance), 0);
  return {
    isFree(lot: Lot): boolean {
      const [x, z] = lot.center;
      const reach = Math.hypot(lot.width, lot.depth) / 2 + largestClearance;
      return index
        .search(x - reach, z - reach, x + reach, z + reach)
        .every((candidate) => !touches(lot, obstacles[candidate]));
    },
  };
}

/** Lots that were given away, by squares of the plan. */
export function createTakenLots(clearance: number) {
  const cell = 60;
  const cells = new Map<string, Obstacle[]>();
  function* around({ center: [x, z], width, depth }: Lot) {
    const reach = Math.hypot(width, depth) / 2 + clearance;
    for (let column = Math.floor((x - reach) / cell); column <= Math.floor((x + reach) / cell); column++) {
      for (let row = Math.floor((z - reach) / cell); row <= Math.floor((z + reach) / cell); row++)
        yield `${column},${row}`;
    }
  }
  return {
    isFree(lot: Lot): boolean {
      for (const key of around(lot)) {
        if (cells.get(key)?.some((taken) => touches(lot, taken))) return false;
      }
      return true;
    },
    take(lot: Lot): void {
      const obstacle = { points: lotCorners(lot), clearance, closed: true };
      for (const key of around(lot)) {
        const list = cells.get(key);
        if (list) list.push(obstacle);
        else cells.set(key, [obstacle]);
      }
    },
  };
}

function touches(lot: Lot, { points, clearance, closed }: Obstacle): boolean {
  const halfWidth = lot.width / 2 + clearance;
  const halfDepth = lot.depth / 2 + clearance;
  const [x, z] = lot.center;
  const [ux, uz] = lot.along;
  const last = closed ? points.length : points.length - 1;
  for (let index = 0; index < last; index++) {
    const [ax, az] = points[index];
    const [bx, bz] = points[(index + 1) % points.length];
    const fromX = (ax - x) * ux + (az - z) * uz;
    const fromZ = (az - z) * ux - (ax - x) * uz;
    const toX = (bx - x) * ux + (bz - z) * uz;
    const toZ = (bz - z) * ux - (bx - x) * uz;
    if (crossesBox(fromX, fromZ, toX - fromX, toZ - fromZ, halfWidth, halfDepth)) return true;
  }
  return closed && pointInPolygon(points, ...lot.center);
}

/** Whether the piece of a line from (x, z) by (dx, dz) meets the box around the origin. */
function crossesBox(x: number, z: number, dx: number, dz: number, halfWidth: number, halfDepth: number): boolean {
  let enter = 0;
  let leave = 1;
  for (const [start, step, half] of [
    [x, dx, halfWidth],
    [z, dz, halfDepth],
  ]) {
    if (Math.abs(step) < 1e-9) {
      if (Math.abs(start) > half) return false;
      continue;
    }
    const one = (-half - start) / step;
    const other = (half - start) / step;
    enter = Math.max(enter, Math.min(one, other));
    leave = Math.min(leave, Math.max(one, other));
    if (enter > leave) return false;
  }
  return true;
}
