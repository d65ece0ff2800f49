import { directionOf, linePath, type MapPoint, planeTransform, type RouteDrawing } from './map';
import type { SeenAircraft } from './observation';

const DEMO_MS = { flight: 8_000, lap: 10_000 };
const GLIDE_MS = 1_800;
const CONTINUOUS_S = 60;
const NO_WAY = 0.001; // map units

const distance = (from: MapPoint, to: MapPoint) => Math.hypot(to.x - from.x, to.y - from.y);

/** The route from its start up to where it comes nearest to `target`. */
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

/** Moves the aircraft of a drawn map, and nothing else. `mayMove` is asked in every frame. */
export function createPlaneMotion(mayMove: () => boolean) {
  let frame = 0;
  let last: SeenAircraft | undefined;
  const place = { x: 0, y: 0 };

  const stop = (): void => cancelAnimationFrame(frame);

  /** `shareAt` gives the share of the way covered so many milliseconds after the start. */
  function travel(
    plane: Element,
    scale: number,
    way: readonly MapPoint[],
    shareAt: (ms: number) => number,
    end?: SeenAircraft,
  ) {
    const covered = [0]; // of the way, at each of its points
    for (let point = 1; point < way.length; point++)
      covered.push(covered[point - 1] + distance(way[point - 1], way[point]));
    const length = covered.at(-1)!;
    if (length < NO_WAY) return;
    const started = performance.now();
    let index = 1;
    let drawn = -1;
    function step(): void {
      if (!mayMove()) return;
      const share = shareAt(performance.now() - started);
      const isThere = end && share >= 1;
      if (share !== drawn) draw(share, isThere ? end.heading : null); // it waits at the end of a lap
      if (!isThere) frame = requestAnimationFrame(step);
    }
    function draw(share: number, heading: number | null): void {
      drawn = share;
      const reached = share * length;
      if (reached < covered[index - 1]) index = 1;
      while (index < way.length - 1 && reached >= covered[index]) index++;
      const from = way[index - 1];
      const to = way[index];
      const along = (reached - covered[index - 1]) / (covered[index] - covered[index - 1] || 1);
      place.x = from.x + (to.x - from.x) * along;
      place.y = from.y + (to.y - from.y) * along;
      plane.setAttribute('transform', planeTransform(place, heading ?? directionOf(from, to), scale));
    }
    step();
  }

  /** From the position before, or for a first position along the route and over a dotted line. */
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

  /** Without an observation the map has an aircraft only while it demonstrates the route. */
  function start(plane: Element, drawing: RouteDrawing, seen: SeenAircraft | null): void {
    const before = last;
    last = seen ?? last;
    if (!mayMove()) return;
    if (seen) {
      const eased = (ms: number) => 1 - (1 - Math.min(ms / GLIDE_MS, 1)) ** 3;
      travel(plane, drawing.scale, wayTo(seen, before, plane, drawing), eased, seen);
    } else {
      travel(plane, drawing.scale, drawing.route, (ms) => Math.min((ms % DEMO_MS.lap) / DEMO_MS.flight, 1));
    }
  }

  return { start, stop };
}
