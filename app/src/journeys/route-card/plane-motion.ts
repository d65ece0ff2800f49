import { directionOf, linePath, type MapPoint, planeTransform, type RouteDrawing } from './map';
import type { ObservedAircraft } from './observation';

const DEMO_MS = { flight: 8_000, lap: 10_000 };
const MOVE_MS = 1_800;
const MAX_GAP_S = 60;
const MIN_LENGTH = 0.001; // Shorter paths are not animated. Map units.

const distance = (from: MapPoint, to: MapPoint) => Math.hypot(to.x - from.x, to.y - from.y);

/** Returns the route from its start to the point nearest to `target`. */
function routeTowards(route: readonly MapPoint[], target: MapPoint): MapPoint[] {
  let nearest = { count: 1, point: route[0] };
  for (let count = 1; count < route.length; count++) {
    const from = route[count - 1];
    const [dx, dy] = [route[count].x - from.x, route[count].y - from.y];
    const along = ((target.x - from.x) * dx + (target.y - from.y) * dy) / (dx * dx + dy * dy || 1);
    const share = Math.min(Math.max(along, 0), 1);
    const point = { x: from.x + dx * share, y: from.y + dy * share };
    if (distance(point, target) < distance(nearest.point, target)) nearest = { count, point };
  }
  return [...route.slice(0, nearest.count), nearest.point];
}

/** Returns the distance along the path for each of its points. */
function distancesAlong(path: readonly MapPoint[]): number[] {
  const distances = [0];
  for (let point = 1; point < path.length; point++)
    distances.push(distances[point - 1] + distance(path[point - 1], path[point]));
  return distances;
}

/** Keyframes of the demonstration: along the whole route, then a pause at its end. */
function createDemoKeyframes({ route, scale }: RouteDrawing): Keyframe[] {
  const distances = distancesAlong(route);
  const share = DEMO_MS.flight / DEMO_MS.lap / Math.max(distances.at(-1)!, MIN_LENGTH);
  let heading = 0;
  const lap = route.map(({ x, y }, point) => {
    const direction = directionOf(route[Math.max(point - 1, 0)], route[Math.min(point + 1, route.length - 1)]);
    heading = direction + 360 * Math.round((heading - direction) / 360); // Turns by the smaller angle.
    return {
      offset: distances[point] * share,
      transform: `translate(${x}px, ${y}px) rotate(${heading}deg) scale(${scale})`,
    };
  });
  return [...lap, { ...lap.at(-1), offset: 1 }];
}

/** Animates the aircraft on a map. `canMove` is checked at the start and in every frame. */
export function createPlaneMotion(canMove: () => boolean) {
  let frame = 0;
  let demoAnimation: Animation | undefined;
  let last: ObservedAircraft | undefined;

  function stop(): void {
    cancelAnimationFrame(frame);
    demoAnimation?.pause();
  }

  function animateAlong(plane: Element, scale: number, path: readonly MapPoint[], observed: ObservedAircraft): void {
    const distances = distancesAlong(path);
    const pathLength = distances.at(-1)!;
    if (pathLength < MIN_LENGTH) return;
    const started = performance.now();
    let next = 1; // The index of the point that the aircraft moves towards.
    function step(): void {
      if (!canMove()) return;
      const elapsedShare = Math.min((performance.now() - started) / MOVE_MS, 1);
      const isMoving = elapsedShare < 1;
      const travelled = pathLength * (1 - (1 - elapsedShare) ** 3); // Slows down towards the end.
      while (next < path.length - 1 && travelled >= distances[next]) next++;
      const [from, to] = [path[next - 1], path[next]];
      const share = (travelled - distances[next - 1]) / (distances[next] - distances[next - 1] || 1);
      const position = { x: from.x + (to.x - from.x) * share, y: from.y + (to.y - from.y) * share };
      const heading = (isMoving ? null : observed.heading) ?? directionOf(from, to);
      plane.setAttribute('transform', planeTransform(position, heading, scale));
      if (isMoving) frame = requestAnimationFrame(step);
    }
    step();
  }

  /**
   * Returns the path to a new position, starting at the previous one. To a first position, the path follows the route
   * and then a straight line, which is added to the map.
   */
  function preparePathTo(
    observed: ObservedAircraft,
    previous: ObservedAircraft | undefined,
    plane: Element,
    { route, project }: RouteDrawing,
  ) {
    const target = project(observed);
    if (previous) {
      const gap = observed.at - previous.at;
      const isContinuous =
        previous.source === observed.source && previous.id === observed.id && gap >= 0 && gap <= MAX_GAP_S;
      return isContinuous ? [project(previous), target] : [];
    }
    const path = routeTowards(route, target);
    const leavingPoint = path.at(-1)!;
    if (distance(leavingPoint, target) <= MIN_LENGTH) return path;
    plane.insertAdjacentHTML(
      'beforebegin',
      `<path class="app-route-transition" d="${linePath([leavingPoint, target])}"><title>位置動畫銜接 · 非實際觀測航跡</title></path>`,
    );
    return [...path, target];
  }

  /** Moves the aircraft to its observed position, or along the route as a demonstration if there is none. */
  function start(plane: Element, drawing: RouteDrawing, observed: ObservedAircraft | null): void {
    const previous = last;
    last = observed ?? last;
    if (!canMove()) return;
    if (observed) animateAlong(plane, drawing.scale, preparePathTo(observed, previous, plane, drawing), observed);
    // A CSS animation, because it runs as long as the page is open and needs no script in every frame.
    else demoAnimation = plane.animate(createDemoKeyframes(drawing), { duration: DEMO_MS.lap, iterations: Infinity });
  }

  return { start, stop };
}
