type Point = readonly [number, number];

// Twelve points of a unit circle. The first one has the smallest x, like the first corner of a hull.
const CIRCLE = Array.from({ length: 12 }, (_, step): Point => {
  const angle = Math.PI + (step * Math.PI) / 6;
  return [Math.cos(angle), Math.sin(angle)];
});

/** Returns the convex outline at a distance around all points, counter-clockwise. */
export const grownHull = (points: readonly Point[], margin: number): [number, number][] =>
  growHull(convexHull(points), margin);

/** Like `grownHull`, for the corners of an outline that does not cross itself. Takes a tenth of the time. */
export const grownOutline = (ring: readonly Point[], margin: number): [number, number][] =>
  growHull(convexHullOfSimplePolygon(ring), margin);

/**
 * Returns the Minkowski sum of a hull and a circle: their edges, sorted by direction. Both turn counter-clockwise, so
 * it is enough to merge the two lists.
 */
function growHull(hull: readonly Point[], margin: number): [number, number][] {
  const outline: [number, number][] = [];
  let hullIndex = 0;
  let circleIndex = 0;
  let from = hull[0];
  let circlePoint = CIRCLE[0];
  while (hullIndex < hull.length || circleIndex < CIRCLE.length) {
    outline.push([from[0] + margin * circlePoint[0], from[1] + margin * circlePoint[1]]);
    const to = hullIndex + 1 < hull.length ? hull[hullIndex + 1] : hull[0];
    const nextCirclePoint = circleIndex + 1 < CIRCLE.length ? CIRCLE[circleIndex + 1] : CIRCLE[0];
    let turn =
      (to[0] - from[0]) * (nextCirclePoint[1] - circlePoint[1]) -
      (to[1] - from[1]) * (nextCirclePoint[0] - circlePoint[0]);
    if (circleIndex === CIRCLE.length) turn = 1;
    else if (hullIndex === hull.length) turn = -1;
    if (turn >= 0) {
      hullIndex++;
      from = to;
    }
    if (turn <= 0) {
      circleIndex++;
      circlePoint = nextCirclePoint;
    }
  }
  return outline;
}

/** Returns the convex hull, counter-clockwise, starting with the corner with the smallest x. */
export function convexHull(points: readonly Point[]): Point[] {
  const sorted = [...points].sort((a, b) => a[0] - b[0] || a[1] - b[1]);
  const hull: Point[] = [];
  // First the lower side from left to right, then the upper side back.
  for (let index = 0; index < sorted.length; index++) addHullCorner(hull, sorted[index], 1);
  const lowerLength = hull.length;
  for (let index = sorted.length - 2; index >= 0; index--) addHullCorner(hull, sorted[index], lowerLength);
  if (hull.length > 1) hull.pop(); // the last corner is the first one again
  return hull;
}

/**
 * Returns the convex hull of a ring that does not cross itself (Melkman's algorithm). The hull of the corners up to now
 * lies between the indices `first` and `last`. Both hold the corner that was added last.
 */
function convexHullOfSimplePolygon(ring: readonly Point[]): Point[] {
  let third = 2;
  while (third < ring.length && sideOf(ring[0], ring[1], ring[third]) === 0) third++;
  if (third >= ring.length) return convexHull(ring); // all corners lie on one line
  const hull: Point[] = new Array(2 * ring.length + 1);
  let first = ring.length;
  let last = first + 3;
  const second = ring[third - 1]; // skips corners on the line from the first one to this one
  const isLeft = turnsLeft(ring[0], second, ring[third]);
  hull[first] = hull[last] = ring[third];
  hull[first + 1] = isLeft ? ring[0] : second;
  hull[first + 2] = isLeft ? second : ring[0];
  for (let index = third + 1; index < ring.length; index++) {
    const corner = ring[index];
    if (turnsLeft(hull[first], hull[first + 1], corner) && turnsLeft(hull[last - 1], hull[last], corner)) continue;
    while (!turnsLeft(hull[first], hull[first + 1], corner)) first++;
    hull[--first] = corner;
    while (!turnsLeft(hull[last - 1], hull[last], corner)) last--;
    hull[++last] = corner;
  }
  return startAtLeftmost(hull.slice(first, last));
}

function startAtLeftmost(hull: readonly Point[]): Point[] {
  let leftmost = 0;
  for (let index = 1; index < hull.length; index++) {
    const [x, y] = hull[index];
    const [minX, minY] = hull[leftmost];
    if (x < minX || (x === minX && y < minY)) leftmost = index;
  }
  return [...hull.slice(leftmost), ...hull.slice(0, leftmost)];
}

function addHullCorner(hull: Point[], point: Point, minLength: number): void {
  while (hull.length > minLength && !turnsLeft(hull[hull.length - 2], hull[hull.length - 1], point)) hull.pop();
  hull.push(point);
}

/** Returns a positive value if c lies to the left of the line from a to b. */
const sideOf = (a: Point, b: Point, c: Point): number => (b[0] - a[0]) * (c[1] - a[1]) - (b[1] - a[1]) * (c[0] - a[0]);

const turnsLeft = (a: Point, b: Point, c: Point): boolean => sideOf(a, b, c) > 0;
