type Point = readonly [number, number];

// Twelve unit vectors that approximate a circle. They begin with the smallest x, as the corners of a convex hull do, so
// that `growHull` can go through both lists side by side.
const DIRECTIONS = Array.from({ length: 12 }, (_, step): Point => {
  const angle = Math.PI + (step * Math.PI) / 6;
  return [Math.cos(angle), Math.sin(angle)];
});

/** Returns a convex outline that encloses all points at a distance of `margin`, counter-clockwise. */
export const grownHull = (points: readonly Point[], margin: number): [number, number][] =>
  growHull(convexHull(points), margin);

/** Like `grownHull`, for the corners of an outline that does not cross itself. Takes a tenth of the time. */
export const grownOutline = (ring: readonly Point[], margin: number): [number, number][] =>
  growHull(convexHullOfSimplePolygon(ring), margin);

/**
 * Returns the Minkowski sum of a hull and a circle. Its edges are those of both, sorted by direction. Each list is
 * sorted already, so it is enough to merge the two.
 */
function growHull(hull: readonly Point[], margin: number): [number, number][] {
  const outline: [number, number][] = [];
  let cornerIndex = 0;
  let directionIndex = 0;
  let corner = hull[0];
  let direction = DIRECTIONS[0];
  while (cornerIndex < hull.length || directionIndex < DIRECTIONS.length) {
    outline.push([corner[0] + margin * direction[0], corner[1] + margin * direction[1]]);
    const nextCorner = cornerIndex + 1 < hull.length ? hull[cornerIndex + 1] : hull[0];
    const nextDirection = directionIndex + 1 < DIRECTIONS.length ? DIRECTIONS[directionIndex + 1] : DIRECTIONS[0];
    const hullEdgeX = nextCorner[0] - corner[0];
    const hullEdgeY = nextCorner[1] - corner[1];
    const circleEdgeX = nextDirection[0] - direction[0];
    const circleEdgeY = nextDirection[1] - direction[1];
    let turnToCircleEdge = hullEdgeX * circleEdgeY - hullEdgeY * circleEdgeX;
    if (directionIndex === DIRECTIONS.length) turnToCircleEdge = 1;
    else if (cornerIndex === hull.length) turnToCircleEdge = -1;
    if (turnToCircleEdge >= 0) {
      cornerIndex++;
      corner = nextCorner;
    }
    if (turnToCircleEdge <= 0) {
      directionIndex++;
      direction = nextDirection;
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

/** Returns the convex hull of a ring that does not cross itself (Melkman's algorithm). */
function convexHullOfSimplePolygon(polygon: readonly Point[]): Point[] {
  const [first] = polygon;
  let thirdIndex = 2;
  while (thirdIndex < polygon.length && sideOf(first, polygon[1], polygon[thirdIndex]) === 0) thirdIndex++;
  const areAllOnOneLine = thirdIndex >= polygon.length;
  if (areAllOnOneLine) return convexHull(polygon);

  // The corner at which the outline first bends. All corners between `first` and this one lie on a straight line, so
  // they are skipped.
  const second = polygon[thirdIndex - 1];
  const third = polygon[thirdIndex];
  // From `front` to `back`, this list holds the hull of the corners visited so far. It begins and ends with the corner
  // that was added last.
  const hull: Point[] = new Array(2 * polygon.length + 1);
  let front = polygon.length;
  let back = front + 3;
  hull[front] = hull[back] = third;
  [hull[front + 1], hull[front + 2]] = turnsLeft(first, second, third) ? [first, second] : [second, first];

  for (let index = thirdIndex + 1; index < polygon.length; index++) {
    const corner = polygon[index];
    const isInsideHull =
      turnsLeft(hull[front], hull[front + 1], corner) && turnsLeft(hull[back - 1], hull[back], corner);
    if (isInsideHull) continue;
    while (!turnsLeft(hull[front], hull[front + 1], corner)) front++;
    hull[--front] = corner;
    while (!turnsLeft(hull[back - 1], hull[back], corner)) back--;
    hull[++back] = corner;
  }
  return startAtLeftmost(hull.slice(front, back));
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
