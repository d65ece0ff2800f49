type Point = readonly [number, number];

const STEPS = 12; // points of the circle around each corner
const CIRCLE = Array.from({ length: STEPS }, (_, step) => {
  const angle = (step / STEPS) * 2 * Math.PI;
  return [Math.cos(angle), Math.sin(angle)];
});

/** The convex outline that keeps a distance from all the points, counter-clockwise. */
export function grownHull(points: readonly Point[], margin: number): [number, number][] {
  // Points inside the hull can't reach its edge by growing, and there are many.
  const corners = convexHull(points.map(([x, y]) => [x, y]));
  return convexHull(
    corners.flatMap(([x, y]) => CIRCLE.map(([cos, sin]): [number, number] => [x + margin * cos, y + margin * sin])),
  );
}

function convexHull(points: [number, number][]): [number, number][] {
  points.sort(([ax, ay], [bx, by]) => ax - bx || ay - by);
  const lower = chain(points);
  const upper = chain(points.reverse());
  return [...lower, ...upper];
}

function chain(ordered: readonly [number, number][]): [number, number][] {
  const hull: [number, number][] = [];
  for (const point of ordered) {
    while (hull.length > 1 && !turnsLeft(hull[hull.length - 2], hull[hull.length - 1], point)) hull.pop();
    hull.push(point);
  }
  hull.pop(); // the other chain starts with it
  return hull;
}

function turnsLeft([ax, ay]: Point, [bx, by]: Point, [cx, cy]: Point): boolean {
  return (bx - ax) * (cy - ay) - (by - ay) * (cx - ax) > 0;
}
