import { midpoint, type PlanBounds, type PlanPoint, type Polyline } from '../../app/src/core/plan';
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

/** Whether a point lies on the border, where the roads of both files meet. */
export const isOnCoreBorder = (point: PlanPoint): boolean => Math.abs(distanceOutsideCore(point)) < 0.01;

/** Splits a line where it crosses the border of a rectangle. Adjacent pieces share the point on the border. */
export function splitLineAtBounds(line: Polyline, bounds: PlanBounds) {
  const pieces = { inside: [] as Polyline[], outside: [] as Polyline[] };
  let current: { inside: boolean; points: PlanPoint[] } | null = null;
  const finishPiece = () => {
    if (current && current.points.length > 1) pieces[current.inside ? 'inside' : 'outside'].push(current.points);
  };
  for (let index = 1; index < line.length; index++) {
    const [ax, az] = line[index - 1];
    const [bx, bz] = line[index];
    const [minX, maxX, minZ, maxZ] = bounds;
    const borderShares = [
      (minX - ax) / (bx - ax),
      (maxX - ax) / (bx - ax),
      (minZ - az) / (bz - az),
      (maxZ - az) / (bz - az),
    ]
      .filter((share) => share > 0 && share < 1)
      .sort((left, right) => left - right);
    const shares = [0, ...borderShares, 1];
    for (let part = 1; part < shares.length; part++) {
      const from = pointAt(shares[part - 1]);
      const to = pointAt(shares[part]);
      const inside = isWithin(midpoint(from, to), bounds);
      if (!current || current.inside !== inside) {
        finishPiece();
        current = { inside, points: [from] };
      }
      current.points.push(to);
    }
    function pointAt(share: number): PlanPoint {
      if (share === 0) return line[index - 1];
      if (share === 1) return line[index];
      return [Math.round((ax + (bx - ax) * share) * 100) / 100, Math.round((az + (bz - az) * share) * 100) / 100];
    }
  }
  finishPiece();
  return pieces;
}

export function isWithin([x, z]: readonly number[], [minX, maxX, minZ, maxZ]: PlanBounds): boolean {
  return x >= minX && x <= maxX && z >= minZ && z <= maxZ;
}
