/** A point of the ground plan, [x, z] in scene metres. 3D points are [x, y, z] with y up. */
export type PlanPoint = readonly [x: number, z: number];
/** A plan point that per-frame code may write into, so that it allocates nothing. */
export type WritablePoint = [x: number, z: number];
export type Polyline = readonly PlanPoint[];
/**
 * Polygons, each with its outer ring first and then the rings of its holes. Rings do not repeat their first point at
 * the end.
 */
export type PolygonSet = readonly (readonly Polyline[])[];
/** [minX, maxX, minZ, maxZ] in scene metres. */
export type PlanBounds = readonly [minX: number, maxX: number, minZ: number, maxZ: number];

export const isPlanPoint = (value: unknown): value is PlanPoint =>
  Array.isArray(value) && value.length === 2 && value.every(Number.isFinite);

/** Avoids `Math.hypot`, which takes twice as long: route searches call this function millions of times. */
export const distance = (a: PlanPoint, b: PlanPoint): number => Math.sqrt((b[0] - a[0]) ** 2 + (b[1] - a[1]) ** 2);

/** Interpolates from a (share 0) to b (share 1). */
export const lerpPlanPoint = (a: PlanPoint, b: PlanPoint, share: number): PlanPoint => [
  a[0] + (b[0] - a[0]) * share,
  a[1] + (b[1] - a[1]) * share,
];

export const midpoint = (a: PlanPoint, b: PlanPoint): PlanPoint => lerpPlanPoint(a, b, 0.5);

/** The mean of the points. For the centre of an area, see `centroid`. */
export const meanPoint = (points: Polyline): PlanPoint => [
  points.reduce((sum, [x]) => sum + x, 0) / points.length,
  points.reduce((sum, [, z]) => sum + z, 0) / points.length,
];

/** The edges of a closed ring, including the one from the last corner to the first. */
export const edgesOf = <Corner>(ring: readonly Corner[]): (readonly [from: Corner, to: Corner])[] =>
  ring.map((corner, i) => [corner, ring[(i + 1) % ring.length]]);

/** The segments of an open line: each point with the next one. */
export const segmentsOf = <Place>(line: readonly Place[]): (readonly [from: Place, to: Place])[] =>
  edgesOf(line).slice(0, -1);

/** Moves a point `ahead` metres along the unit direction [dx, dz], and `right` metres to the right of it. */
export const offsetPoint = ([x, z]: PlanPoint, [dx, dz]: PlanPoint, ahead: number, right = 0): PlanPoint => [
  x + dx * ahead - dz * right,
  z + dz * ahead + dx * right,
];

/**
 * A straight line with coordinates of its own: metres `along` it from its start, and metres `across`, to the right of
 * its direction. Its methods convert them from and to scene coordinates.
 */
export type PlanLine = {
  /** The unit direction. */
  ux: number;
  uz: number;
  length: number;
  /** Rotation about the vertical axis that turns the x axis of a shape into the line's direction. */
  yaw: number;
  toLocal(point: PlanPoint): [along: number, across: number];
  toWorld(along: number, across?: number): PlanPoint;
};

export function planLine(from: PlanPoint, to: PlanPoint): PlanLine {
  const length = distance(from, to);
  const direction: PlanPoint = [(to[0] - from[0]) / (length || 1), (to[1] - from[1]) / (length || 1)];
  const [ux, uz] = direction;
  return {
    ux,
    uz,
    length,
    yaw: Math.atan2(-uz, ux),
    toLocal([x, z]) {
      const dx = x - from[0];
      const dz = z - from[1];
      const along = dx * ux + dz * uz;
      const across = dz * ux - dx * uz;
      return [along, across];
    },
    toWorld: (along, across) => offsetPoint(from, direction, along, across),
  };
}

/** For each segment of an open line, a `PlanLine` with its length, its direction and coordinates along it. */
export const planLinesOfSegments = (polyline: Polyline): PlanLine[] =>
  segmentsOf(polyline).map(([from, to]) => planLine(from, to));

export const scaleAbout = (points: Polyline, [x, z]: PlanPoint, factor: number): PlanPoint[] =>
  points.map((point) => [x + (point[0] - x) * factor, z + (point[1] - z) * factor]);

export function polylineLength(line: Polyline): number {
  let length = 0;
  for (let i = 1; i < line.length; i++) length += distance(line[i - 1], line[i]);
  return length;
}

/** For each point of a line, its distance from the start along the line. */
export function distancesAlong(line: Polyline): number[] {
  const distances = [0];
  for (let i = 1; i < line.length; i++) distances.push(distances[i - 1] + distance(line[i - 1], line[i]));
  return distances;
}

/**
 * Returns the point at a distance along a line, and the index of its segment. Beyond its ends the line continues
 * straight. Callers that need many points of one line pass its `distances`, which are then calculated only once.
 */
export function pointAlongPolyline(
  line: Polyline,
  metres: number,
  distances: readonly number[] = distancesAlong(line),
): { point: PlanPoint; segment: number } {
  // A binary search. When it ends, `start` and `end` are the indexes of neighbouring points, one before and one after
  // the wanted point.
  let start = 0;
  let end = line.length - 1;
  while (end - start > 1) {
    const middle = Math.floor((start + end) / 2);
    if (distances[middle] <= metres) start = middle;
    else end = middle;
  }
  const segmentLength = distances[end] - distances[start];
  const share = (metres - distances[start]) / (segmentLength || 1);
  return { point: lerpPlanPoint(line[start], line[end], share), segment: start };
}

/** A point on a line, with the unit direction and the ends of its segment. */
export type PointOnLine = { point: PlanPoint; direction: PlanPoint; from: PlanPoint; to: PlanPoint };

/** Yields a point every `everyM` metres along a line, starting at `firstM`. */
export function* pointsAlongPolyline(line: Polyline, firstM: number, everyM: number): Generator<PointOnLine> {
  let untilNextM = firstM; // Distance from the start of the current segment to the next point.
  for (let i = 1; i < line.length; i++) {
    const [from, to] = [line[i - 1], line[i]];
    const length = distance(from, to);
    if (length === 0) continue;
    const direction: PlanPoint = [(to[0] - from[0]) / length, (to[1] - from[1]) / length];
    for (; untilNextM <= length; untilNextM += everyM)
      yield { point: offsetPoint(from, direction, untilNextM), direction, from, to };
    untilNextM -= length;
  }
}

/**
 * Finds the point of a line that is nearest to `point`. `distance` is its distance from `point`, and `along` its
 * distance from the line's start.
 */
export function nearestPointOnPolyline(line: Polyline, point: PlanPoint) {
  let best = { point: line[0], distance: distance(point, line[0]), along: 0, segment: 0 };
  let lengthBefore = 0;
  for (let i = 1; i < line.length; i++) {
    const [from, to] = [line[i - 1], line[i]];
    const length = distance(from, to);
    const share = shareAtNearestPoint(from, to, point[0], point[1]);
    const candidate = lerpPlanPoint(from, to, share);
    const candidateDistance = distance(point, candidate);
    if (candidateDistance < best.distance)
      best = { point: candidate, distance: candidateDistance, along: lengthBefore + length * share, segment: i - 1 };
    lengthBefore += length;
  }
  return best;
}

/** Divides every segment into equal pieces of at most `stepM`. */
export function resample(line: Polyline, stepM: number): PlanPoint[] {
  const samples: PlanPoint[] = line.slice(0, 1);
  for (let i = 1; i < line.length; i++) {
    const pieces = Math.max(1, Math.ceil(distance(line[i - 1], line[i]) / stepM));
    for (let piece = 1; piece <= pieces; piece++) samples.push(lerpPlanPoint(line[i - 1], line[i], piece / pieces));
  }
  return samples;
}

const NUMBERS_PER_RIBBON_POINT = 6; // x, y and z of the right corner, and of the left one.
const X_INDEX_OF_CORNER = { right: 0, left: 3 }; // Where the corner's x is among these numbers.
const SAME_POINT_M = 0.001;
const MAX_MITRE = 2.5; // Maximum length of the joint at a sharp corner, in half widths of the ribbon.

/**
 * Returns a parallel line. Negative offsets lie to the left of the line's direction. `metresToRight` is one offset for
 * the whole line, or one for each point, all to the same side. Repeated points are left out.
 */
export function offsetPolyline(line: Polyline, metresToRight: number | readonly number[]): PlanPoint[] {
  const offsets = typeof metresToRight === 'number' ? line.map(() => metresToRight) : metresToRight;
  // The edges of a ribbon are half its width away from the line, so the ribbon is twice as wide as the offset.
  const ribbonWidths = offsets.map((offset) => 2 * Math.abs(offset));
  const height = 0; // Any height will do, because plan points have none.
  return edgeOfRibbon(ribbonCorners(line, ribbonWidths, height), offsets[0] >= 0 ? 'right' : 'left');
}

/** Returns one edge of a ribbon as a line. `corners` come from `ribbonCorners`. */
function edgeOfRibbon(corners: Float32Array, side: 'right' | 'left'): PlanPoint[] {
  const edge: PlanPoint[] = [];
  for (let i = X_INDEX_OF_CORNER[side]; i < corners.length; i += NUMBERS_PER_RIBBON_POINT) {
    const x = corners[i];
    const z = corners[i + 2];
    edge.push([x, z]);
  }
  return edge;
}

/**
 * Returns the corners of a flat ribbon along a line: for each point x, y and z of the right corner, then of the left
 * one. Repeated points are left out. `width` is the full width. Width and height are one number for the whole ribbon,
 * or one for each point.
 */
export function ribbonCorners(
  points: Polyline,
  width: number | readonly number[],
  height: number | readonly number[],
): Float32Array<ArrayBuffer> {
  const keptIndexes: number[] = [];
  for (let i = 0; i < points.length; i++) {
    const point = points[i];
    // The previous input point, even if it was left out of the ribbon.
    const previous = i > 0 ? points[i - 1] : undefined;
    if (!previous || Math.hypot(point[0] - previous[0], point[1] - previous[1]) > SAME_POINT_M) keptIndexes.push(i);
  }

  const positions = new Float32Array(keptIndexes.length * NUMBERS_PER_RIBBON_POINT);
  let inX = 0;
  let inZ = 0;
  for (let i = 0; i < keptIndexes.length; i++) {
    const pointIndex = keptIndexes[i];
    const x = points[pointIndex][0];
    const z = points[pointIndex][1];
    const y = typeof height === 'number' ? height : height[pointIndex];
    const halfWidth = (typeof width === 'number' ? width : width[pointIndex]) / 2;

    // The unit directions of the segment that ends at this point (in) and of the one that starts here (out).
    let outX = inX;
    let outZ = inZ;
    if (i + 1 < keptIndexes.length) {
      const next = points[keptIndexes[i + 1]];
      const length = Math.hypot(next[0] - x, next[1] - z) || 1;
      outX = (next[0] - x) / length;
      outZ = (next[1] - z) / length;
    }
    if (i === 0) {
      inX = outX;
      inZ = outZ;
    }
    // The direction to the right of the line: the sum of both segments' right-hand normals, scaled to length 1 below.
    let rightX = -inZ - outZ;
    let rightZ = inX + outX;
    const squaredLength = rightX * rightX + rightZ * rightZ;
    const doesLineTurnBack = squaredLength < 0.001;
    if (doesLineTurnBack) {
      rightX = -outZ;
      rightZ = outX;
    } else {
      rightX /= Math.sqrt(squaredLength);
      rightZ /= Math.sqrt(squaredLength);
    }
    // At a bend the corners are further from the line, so that the ribbon keeps its width.
    const cosOfHalfTurn = rightZ * outX - rightX * outZ;
    const cornerM = Math.min(MAX_MITRE * halfWidth, halfWidth / Math.max(0.2, cosOfHalfTurn));
    const firstIndex = i * NUMBERS_PER_RIBBON_POINT;
    positions[firstIndex] = x + cornerM * rightX;
    positions[firstIndex + 1] = y;
    positions[firstIndex + 2] = z + cornerM * rightZ;
    positions[firstIndex + 3] = x - cornerM * rightX;
    positions[firstIndex + 4] = y;
    positions[firstIndex + 5] = z - cornerM * rightZ;
    inX = outX;
    inZ = outZ;
  }
  return positions;
}

/** The bounding box of points, `margin` larger on each side. */
export function boundsOf(points: Polyline, margin = 0): PlanBounds {
  let minX = Infinity;
  let maxX = -Infinity;
  let minZ = Infinity;
  let maxZ = -Infinity;
  for (const [x, z] of points) {
    minX = Math.min(minX, x);
    maxX = Math.max(maxX, x);
    minZ = Math.min(minZ, z);
    maxZ = Math.max(maxZ, z);
  }
  return [minX - margin, maxX + margin, minZ - margin, maxZ + margin];
}

export const boundsOverlap = (a: PlanBounds, b: PlanBounds): boolean =>
  a[0] <= b[1] && b[0] <= a[1] && a[2] <= b[3] && b[2] <= a[3];

/** The centre of the points' bounding box. */
export function boundsCentre(points: Polyline): PlanPoint {
  const [minX, maxX, minZ, maxZ] = boundsOf(points);
  return [(minX + maxX) / 2, (minZ + maxZ) / 2];
}

/** Area in square metres, by the shoelace formula. Positive if the ring runs from +x towards +z. */
export function signedArea(ring: Polyline): number {
  let sum = 0;
  let [previousX, previousZ] = ring.at(-1) ?? [0, 0];
  for (const [x, z] of ring) {
    sum += previousX * z - x * previousZ;
    previousX = x;
    previousZ = z;
  }
  return sum / 2;
}

/** The corners of a bounding box as a ring. */
export const boundsRing = ([minX, maxX, minZ, maxZ]: PlanBounds): PlanPoint[] => [
  [minX, minZ],
  [maxX, minZ],
  [maxX, maxZ],
  [minX, maxZ],
];

/**
 * Cuts a convex ring along a straight line and returns the part on one side of it. `distanceInside` returns a point's
 * distance from that line: positive on the side that is kept, negative on the other. The distance may have any scale.
 */
export const clipRing = (ring: Polyline, distanceInside: (point: PlanPoint) => number): PlanPoint[] =>
  edgesOf(ring).flatMap(([from, to]) => {
    const fromDistance = distanceInside(from);
    const toDistance = distanceInside(to);
    const isEdgeCut = fromDistance * toDistance < 0;
    const cut = isEdgeCut ? [lerpPlanPoint(from, to, fromDistance / (fromDistance - toDistance))] : [];
    const isFromInside = fromDistance >= 0;
    return isFromInside ? [from, ...cut] : cut;
  });

/** Returns the part of a convex ring where x, the first coordinate of the points, is from `minX` to `maxX`. */
export function clipToXRange(ring: Polyline, minX: number, maxX: number): PlanPoint[] {
  const ringAboveMin = clipRing(ring, ([x]) => x - minX);
  return clipRing(ringAboveMin, ([x]) => maxX - x);
}

/** The centre of a ring's area, or the mean of its corners if the area is zero. */
export function centroid(ring: Polyline): PlanPoint {
  let doubleArea = 0;
  let x = 0;
  let z = 0;
  for (let i = 0; i < ring.length; i++) {
    const [ax, az] = ring[i];
    const [bx, bz] = ring[(i + 1) % ring.length];
    const cross = ax * bz - bx * az;
    doubleArea += cross;
    x += (ax + bx) * cross;
    z += (az + bz) * cross;
  }
  return Math.abs(doubleArea) < 2e-6 ? meanPoint(ring) : [x / (3 * doubleArea), z / (3 * doubleArea)];
}

/** Removes the repeated first point with which map files close a ring. */
export function withoutClosingPoint(ring: Polyline): Polyline {
  const last = ring[ring.length - 1];
  return ring.length > 1 && ring[0][0] === last[0] && ring[0][1] === last[1] ? ring.slice(0, -1) : ring;
}

/**
 * Whether a point lies inside a ring, by the even-odd rule. A point on the edge between two neighbouring rings belongs
 * to only one of them. Allocates nothing.
 */
export function pointInPolygon(ring: Polyline, x: number, z: number): boolean {
  // A line from the point in the direction of +x crosses the edges of the ring an odd number of times if it is inside.
  let isInside = false;
  let previous = ring[ring.length - 1];
  for (let i = 0; i < ring.length; i++) {
    const corner = ring[i];
    const doesEdgeReachZ = corner[1] > z !== previous[1] > z;
    if (doesEdgeReachZ) {
      const edgeX = ((previous[0] - corner[0]) * (z - corner[1])) / (previous[1] - corner[1]) + corner[0];
      if (x < edgeX) isInside = !isInside;
    }
    previous = corner;
  }
  return isInside;
}

/** Whether a point lies inside any of the polygons and in none of that polygon's holes. Allocates nothing. */
export function pointInPolygonSet(polygons: PolygonSet, x: number, z: number): boolean {
  for (const rings of polygons) if (isInsideOuterRingOnly(rings, x, z)) return true;
  return false;
}

function isInsideOuterRingOnly(rings: readonly Polyline[], x: number, z: number): boolean {
  if (rings.length === 0 || !pointInPolygon(rings[0], x, z)) return false;
  for (let hole = 1; hole < rings.length; hole++) if (pointInPolygon(rings[hole], x, z)) return false;
  return true;
}

/** Returns where on the segment from a to b the point nearest to (x, z) lies: 0 at a, 1 at b. Allocates nothing. */
export function shareAtNearestPoint(a: PlanPoint, b: PlanPoint, x: number, z: number): number {
  const dx = b[0] - a[0];
  const dz = b[1] - a[1];
  const squaredLength = dx * dx + dz * dz;
  if (squaredLength === 0) return 0;
  return Math.min(1, Math.max(0, ((x - a[0]) * dx + (z - a[1]) * dz) / squaredLength));
}

export function distanceToSegment(a: PlanPoint, b: PlanPoint, x: number, z: number): number {
  const share = shareAtNearestPoint(a, b, x, z);
  return Math.sqrt((a[0] + (b[0] - a[0]) * share - x) ** 2 + (a[1] + (b[1] - a[1]) * share - z) ** 2);
}

/** Rises smoothly from 0 at `from` to 1 at `to`, as in GLSL. */
export function smoothstep(from: number, to: number, value: number): number {
  const t = Math.min(1, Math.max(0, (value - from) / (to - from)));
  return t * t * (3 - 2 * t);
}

/** The numbers from `first` to `last` in steps, `last` included. */
export const rangeInclusive = (first: number, last: number, step = 1): number[] =>
  Array.from({ length: Math.max(0, Math.floor((last - first) / step + 1e-9) + 1) }, (_, i) => first + i * step);

/** The numbers from `first` to `end` in steps, `end` excluded. */
export const range = (first: number, end: number, step: number): number[] =>
  Array.from({ length: Math.max(0, Math.ceil((end - first) / step - 1e-9)) }, (_, i) => first + i * step);

/** Divides the interval into equal pieces and returns their ends, `from` and `to` included. */
export const evenlySpaced = (from: number, to: number, pieces: number): number[] =>
  Array.from({ length: pieces + 1 }, (_, i) => from + ((to - from) * i) / pieces);
