import type { PlanPoint, PolygonSet } from './surface-geometry';

/**
 * The plan test of the whole app (even-odd). A square's edges towards smaller x and z count as inside, the others as
 * outside, so a point on a shared edge belongs to exactly one of two neighbours. Allocates nothing.
 */
export function pointInPolygon(ring: readonly PlanPoint[], x: number, z: number): boolean {
  let inside = false;
  for (let i = 0, j = ring.length - 1; i < ring.length; j = i++) {
    const zi = ring[i][1];
    const zj = ring[j][1];
    if (zi > z === zj > z) continue;
    const xi = ring[i][0];
    if (x < ((ring[j][0] - xi) * (z - zi)) / (zj - zi) + xi) inside = !inside;
  }
  return inside;
}

/** Inside the outer ring of some polygon and in none of its holes. Allocates nothing. */
export function pointInPolygonSet(polygons: PolygonSet, x: number, z: number): boolean {
  for (const rings of polygons) {
    if (rings.length === 0 || !pointInPolygon(rings[0], x, z)) continue;
    let hole = 1;
    while (hole < rings.length && !pointInPolygon(rings[hole], x, z)) hole++;
    if (hole === rings.length) return true;
  }
  return false;
}

/** Where on the line from a to b the place nearest to (x, z) lies: 0 at a, 1 at b. Allocates nothing. */
export function nearestOnSegment(a: PlanPoint, b: PlanPoint, x: number, z: number): number {
  const dx = b[0] - a[0];
  const dz = b[1] - a[1];
  const squared = dx * dx + dz * dz;
  if (squared === 0) return 0;
  return Math.min(1, Math.max(0, ((x - a[0]) * dx + (z - a[1]) * dz) / squared));
}

export function distanceToSegment(a: PlanPoint, b: PlanPoint, x: number, z: number): number {
  const t = nearestOnSegment(a, b, x, z);
  return Math.hypot(a[0] + (b[0] - a[0]) * t - x, a[1] + (b[1] - a[1]) * t - z);
}
