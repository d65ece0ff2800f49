import type { PlanPoint, PolygonSet } from '../../scene/blocks/surface-geometry';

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
