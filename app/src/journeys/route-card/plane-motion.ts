import { directionOf, linePath, type MapPoint, planeTransform, type RouteDrawing } from './map';
import type { SeenAircraft } from './observation';

const DEMO_MS = { flight: 8_000, lap: 10_000 };
const GLIDE_MS = 1_800;
const CONTINUOUS_S = 60;
const NO_WAY = 0.001; // Shorter paths are not animated. Map units.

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
function coveredAt(way: readonly MapPoint[]): number[] {
  const covered = [0];
  for (let point = 1; point < way.length; point++)
    covered.push(covered[point - 1] + distance(way[point - 1], way[point]));
  return covered;
}

/** Keyframes of the demonstration: along the whole route, then a pause at its end. */
function demonstratedLap({ route, scale }: RouteDrawing): Keyframe[] {
  const covered = coveredAt(route);
  const share = DEMO_MS.flight / DEMO_MS.lap / Math.max(covered.at(-1)!, NO_WAY);
  let heading = 0;
  const lap = route.map(({ x, y }, point) => {
    const turned = directionOf(route[Math.max(point - 1, 0)], route[Math.min(point + 1, route.length - 1)]);
    heading = turned + 360 * Math.round((heading - turned) / 360); // Turns by the smaller angle.
    return {
      offset: covered[point] * share,
      transform: `translate(${x}px, ${y}px) rotate(${heading}deg) scale(${scale})`,
    };
  });
  return [...lap, { ...lap.at(-1), offset: 1 }];
}

/** Animates the aircraft on a map. `canMove` is checked at the start and in every frame. */
export function createPlaneMotion(mayMove: () => boolean) {
  let frame = 0;
  let demonstration: Animation | undefined;
  let last: SeenAircraft | undefined;

  function stop(): void {
    cancelAnimationFrame(frame);
    demonstration?.pause();
  }

  function glide(plane: Element, scale: number, way: readonly MapPoint[], seen: SeenAircraft): void {
    const covered = coveredAt(way);
    const length = covered.at(-1)!;
    if (length < NO_WAY) return;
    const started = performance.now();
    let index = 1;
    function step(): void {
      if (!mayMove()) return;
      const share = 1 - (1 - Math.min((performance.now() - started) / GLIDE_MS, 1)) ** 3;
      while (index < way.length - 1 && share * length >= covered[index]) index++;
      const from = way[index - 1];
      const to = way[index];
      const along = (share * length - covered[index - 1]) / (covered[index] - covered[index - 1] || 1);
      const place = { x: from.x + (to.x - from.x) * along, y: from.y + (to.y - from.y) * along };
      const heading = (share < 1 ? null : seen.heading) ?? directionOf(from, to);
      plane.setAttribute('transform', planeTransform(place, heading, scale));
      if (share < 1) frame = requestAnimationFrame(step);
    }
    step();
  }

  /**
   * Returns the path to a new position. It starts at the previous position. A first position is reached along the
   * route, and then along a dotted line.
   */
  function wayTo(
    seen: SeenAircraft,
    before: SeenAircraft | undefined,
    plane: Element,
    { route, project }: RouteDrawing,
  ) {
    const target = project(seen);
    if (before) {
      const gap = seen.at - before.at;
      const isContinuous = before.source === seen.source && before.id === seen.id && gap >= 0 && gap <= CONTINUOUS_S;
      return isContinuous ? [project(before), target] : [];
    }
    const way = routeTowards(route, target);
    const turnOff = way.at(-1)!;
    if (distance(turnOff, target) <= NO_WAY) return way;
    plane.insertAdjacentHTML(
      'beforebegin',
      `<path class="app-route-transition" d="${linePath([turnOff, target])}"><title>位置動畫銜接 · 非實際觀測航跡</title></path>`,
    );
    return [...way, target];
  }

  /** Moves the aircraft to its observed position, or along the route as a demonstration if there is none. */
  function start(plane: Element, drawing: RouteDrawing, seen: SeenAircraft | null): void {
    const before = last;
    last = seen ?? last;
    if (!mayMove()) return;
    if (seen) glide(plane, drawing.scale, wayTo(seen, before, plane, drawing), seen);
    // A CSS animation, because it runs as long as the page is open and needs no script in every frame.
    else demonstration = plane.animate(demonstratedLap(drawing), { duration: DEMO_MS.lap, iterations: Infinity });
  }

  return { start, stop };
}
