/** A place on the ground plan, [x, z] in scene metres; 3D points are [x, y, z] with y up. */
export type PlanPoint = readonly [x: number, z: number];
/** The same, for code that runs every frame and writes into it. */
export type WritablePoint = [x: number, z: number];
export type Polyline = readonly PlanPoint[];
/** Polygons as [outer ring, ...hole rings], without a closing repeat of the first point. */
export type PolygonSet = readonly (readonly Polyline[])[];
/** [minX, maxX, minZ, maxZ] in scene metres. */
export type PlanBounds = readonly [minX: number, maxX: number, minZ: number, maxZ: number];

export const distance = (a: PlanPoint, b: PlanPoint): number => Math.hypot(b[0] - a[0], b[1] - a[1]);

/** The place at a share of the way from a to b. */
export const between = (a: PlanPoint, b: PlanPoint, share: number): PlanPoint => [
  a[0] + (b[0] - a[0]) * share,
  a[1] + (b[1] - a[1]) * share,
];

/** Of the points, not of the area between them. */
export const mean = (points: Polyline): PlanPoint => [
  points.reduce((sum, [x]) => sum + x, 0) / points.length,
  points.reduce((sum, [, z]) => sum + z, 0) / points.length,
];

/** Around a ring, the last corner joined to the first. */
export const edgesOf = <Corner>(ring: readonly Corner[]): (readonly [from: Corner, to: Corner])[] =>
  ring.map((corner, i) => [corner, ring[(i + 1) % ring.length]]);

export function lineLength(line: Polyline): number {
  let length = 0;
  for (let i = 1; i < line.length; i++) length += distance(line[i - 1], line[i]);
  return length;
}

/** Cuts every segment into equal pieces of at most `stepM`. */
export function resample(line: Polyline, stepM: number): PlanPoint[] {
  const samples: PlanPoint[] = line.slice(0, 1);
  for (let i = 1; i < line.length; i++) {
    const pieces = Math.max(1, Math.ceil(distance(line[i - 1], line[i]) / stepM));
    for (let piece = 1; piece <= pieces; piece++) samples.push(between(line[i - 1], line[i], piece / pieces));
  }
  return samples;
}

/** The box around points, `margin` wider on each side. */
export function boundsOf(points: Polyline, margin = 0): PlanBounds {
  let [minX, maxX, minZ, maxZ] = [Infinity, -Infinity, Infinity, -Infinity];
  for (const [x, z] of points) {
    minX = Math.min(minX, x);
    maxX = Math.max(maxX, x);
    minZ = Math.min(minZ, z);
    maxZ = Math.max(maxZ, z);
  }
  return [minX - margin, maxX + margin, minZ - margin, maxZ + margin];
}

/**
 * The plan test of the whole app (even-odd). A square's edges towards smaller x and z count as inside, the others as
 * outside, so a point on a shared edge belongs to exactly one of two neighbours. Allocates nothing.
 */
export function pointInPolygon(ring: Polyline, x: number, z: number): boolean {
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

/** From 0 below `from` to 1 above `to`, without corners. */
export function smoothstep(from: number, to: number, value: number): number {
  const t = Math.min(1, Math.max(0, (value - from) / (to - from)));
  return t * t * (3 - 2 * t);
}
