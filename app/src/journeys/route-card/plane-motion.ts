import { clamp } from '../../core/clamp';
import { directionOf, linePath, type MapPoint, planeTransform, type RouteDrawing } from './map';
import type { ObservedAircraft } from './observation';

const DEMO_MS = { flight: 8_000, lap: 10_000 };
const MOVE_MS = 1_800;
const MAX_GAP_S = 60;
const MIN_LENGTH = 0.001; // Shorter paths are not animated. Map units.

const distance = (from: MapPoint, to: MapPoint) => Math.hypot(to.x - from.x, to.y - from.y);

const pointBetween = (from: MapPoint, to: MapPoint, share: number): MapPoint => ({
  x: from.x + (to.x - from.x) * share,
  y: from.y + (to.y - from.y) * share,
});

function nearestPointOnSegment(from: MapPoint, to: MapPoint, target: MapPoint): MapPoint {
  const dx = to.x - from.x;
  const dy = to.y - from.y;
  const share = ((target.x - from.x) * dx + (target.y - from.y) * dy) / (dx * dx + dy * dy || 1);
  return pointBetween(from, to, clamp(share, 0, 1));
}

/** Cuts a route at the point nearest to `target`, and returns the part before. */
function routeUpToNearestPoint(route: readonly MapPoint[], target: MapPoint): MapPoint[] {
  let nearest = { point: route[0], segmentEnd: 1 };
  for (let segmentEnd = 1; segmentEnd < route.length; segmentEnd++) {
    const point = nearestPointOnSegment(route[segmentEnd - 1], route[segmentEnd], target);
    if (distance(point, target) < distance(nearest.point, target)) nearest = { point, segmentEnd };
  }
  return [...route.slice(0, nearest.segmentEnd), nearest.point];
}

/** Returns the distance along the path for each of its points. */
function distancesAlong(path: readonly MapPoint[]): number[] {
  const distances = [0];
  for (let index = 1; index < path.length; index++)
    distances.push(distances[index - 1] + distance(path[index - 1], path[index]));
  return distances;
}

/** Returns the position after travelling a distance along a path, and the direction of the path there. */
function positionAlong(path: readonly MapPoint[], distances: readonly number[], travelled: number) {
  let segmentEnd = 1;
  while (segmentEnd < path.length - 1 && travelled >= distances[segmentEnd]) segmentEnd++;
  const from = path[segmentEnd - 1];
  const to = path[segmentEnd];
  const segmentLength = distances[segmentEnd] - distances[segmentEnd - 1];
  const share = (travelled - distances[segmentEnd - 1]) / (segmentLength || 1);
  return { position: pointBetween(from, to, share), direction: directionOf(from, to) };
}

/**
 * Adds full turns to a direction, so that the aircraft turns the short way round from its previous heading: from 350°
 * to 370°, not back to 10°.
 */
const nearestEquivalentHeading = (direction: number, previousHeading: number): number =>
  direction + 360 * Math.round((previousHeading - direction) / 360);

/** Keyframes for an aircraft without a known position: it flies along the whole route, then pauses at its end. */
function createDemoKeyframes({ route, scale }: RouteDrawing): Keyframe[] {
  const distances = distancesAlong(route);
  const routeLength = Math.max(distances.at(-1)!, MIN_LENGTH);
  const shareOfLapInFlight = DEMO_MS.flight / DEMO_MS.lap;
  let heading = 0;
  const frames = route.map(({ x, y }, index) => {
    const direction = directionOf(route[Math.max(index - 1, 0)], route[Math.min(index + 1, route.length - 1)]);
    heading = nearestEquivalentHeading(direction, heading);
    return {
      offset: (distances[index] / routeLength) * shareOfLapInFlight,
      transform: `translate(${x}px, ${y}px) rotate(${heading}deg) scale(${scale})`,
    };
  });
  const endOfPause = { ...frames.at(-1), offset: 1 };
  return [...frames, endOfPause];
}

/** Whether the icon may glide from the previous position to the new one. Otherwise it may be another aircraft. */
function isContinuous(previous: ObservedAircraft, observed: ObservedAircraft): boolean {
  const gapS = observed.at - previous.at;
  return previous.source === observed.source && previous.id === observed.id && gapS >= 0 && gapS <= MAX_GAP_S;
}

const connectorMarkup = (from: MapPoint, to: MapPoint) =>
  `<path class="app-route-transition" d="${linePath([from, to])}"><title>位置動畫銜接 · 非實際觀測航跡</title></path>`;

/** Animates the aircraft on a map. `canMove` is checked at the start and in every frame. */
export function createPlaneMotion(canMove: () => boolean) {
  let frame = 0;
  let demoAnimation: Animation | undefined;
  let lastObserved: ObservedAircraft | undefined;

  function stop(): void {
    cancelAnimationFrame(frame);
    demoAnimation?.pause();
  }

  /** Moves the aircraft to the end of a path, where it turns to `finalHeading` if that is known. */
  function animateAlong(plane: Element, scale: number, path: readonly MapPoint[], finalHeading: number | null): void {
    const distances = distancesAlong(path);
    const pathLength = distances.at(-1)!;
    if (pathLength < MIN_LENGTH) return;
    const startedAt = performance.now();
    function step(): void {
      if (!canMove()) return;
      const elapsedShare = Math.min((performance.now() - startedAt) / MOVE_MS, 1);
      const hasArrived = elapsedShare === 1;
      const travelled = pathLength * (1 - (1 - elapsedShare) ** 3); // Slows down towards the end.
      const { position, direction } = positionAlong(path, distances, travelled);
      const heading = hasArrived && finalHeading !== null ? finalHeading : direction;
      plane.setAttribute('transform', planeTransform(position, heading, scale));
      if (!hasArrived) frame = requestAnimationFrame(step);
    }
    step();
  }

  /**
   * Moves the aircraft along the route to the point nearest to its observed position, and then straight to that
   * position. Draws the straight part on the map.
   */
  function flyToFirstObservedPosition(
    plane: Element,
    { route, scale, project }: RouteDrawing,
    observed: ObservedAircraft,
  ) {
    const observedPoint = project(observed);
    const path = routeUpToNearestPoint(route, observedPoint);
    const nearestPoint = path.at(-1)!;
    if (distance(nearestPoint, observedPoint) > MIN_LENGTH) {
      plane.insertAdjacentHTML('beforebegin', connectorMarkup(nearestPoint, observedPoint));
      path.push(observedPoint);
    }
    animateAlong(plane, scale, path, observed.heading);
  }

  /** Moves the aircraft to its observed position, or along the route as a demonstration if there is none. */
  function start(plane: Element, drawing: RouteDrawing, observed: ObservedAircraft | null): void {
    const previous = lastObserved;
    if (observed) lastObserved = observed;
    if (!canMove()) return;
    if (!observed) {
      // This animation never ends, so the browser runs it. Otherwise a script would have to run for every frame.
      demoAnimation = plane.animate(createDemoKeyframes(drawing), { duration: DEMO_MS.lap, iterations: Infinity });
    } else if (!previous) {
      flyToFirstObservedPosition(plane, drawing, observed);
    } else if (isContinuous(previous, observed)) {
      const path = [previous, observed].map(drawing.project);
      animateAlong(plane, drawing.scale, path, observed.heading);
    }
  }

  return { start, stop };
}
