import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { type DrivenUnit, driveUnit, type RoutePoint, shapeRouteSpeeds } from '../fleet/fleet-unit';
import type { PathSearch } from '../routing/search';
import { groundPoseOf } from '../vehicles/motion';

/**
 * A detour of a bus that gets out of the way of an aircraft. The bus drives to the end of the detour. When the aircraft
 * has passed, it drives back to its usual route.
 */
export type Detour = DrivenUnit & {
  /** The search for a path. The bus stands still until the search has ended. */
  search: PathSearch | null;
  /** The path from the bus's usual route to the end of the detour. */
  pathFromRoute: GroundPose[];
  /** What the bus drives now: the path to the end of the detour or, with `isReturning`, the path back. */
  route: RoutePoint[];
  isReturning: boolean;
};

const STUCK_S = 1;

export const newDetour = (object: DrivenUnit['object'], search: PathSearch): Detour => ({
  object,
  search,
  pathFromRoute: [groundPoseOf(object)],
  route: [],
  routeIndex: 0,
  speed: 0,
  blocked: 0,
  isReturning: false,
});

const isAtEndOfPath = ({ route, routeIndex }: Detour): boolean => routeIndex >= route.length;

/**
 * Whether the bus may begin another detour from here, if an aircraft approaches. It must stand still: at the end of this
 * detour, on the way back, or because it is blocked.
 */
export function canBeReplaced(detour: Detour): boolean {
  const standsStill = !detour.search && detour.speed === 0;
  return standsStill && (detour.isReturning || isAtEndOfPath(detour) || detour.blocked > STUCK_S);
}

/** Begins a new search from the place where the bus is now. The path back to the usual route is kept. */
export function restartDetour(detour: Detour, search: PathSearch): void {
  detour.pathFromRoute = [...drivenPathFromRoute(detour), groundPoseOf(detour.object)];
  Object.assign(detour, { search, route: [], routeIndex: 0, isReturning: false, speed: 0, blocked: 0 });
}

/** Returns the poses between the bus's usual route and the bus. */
function drivenPathFromRoute({ pathFromRoute, route, routeIndex, isReturning }: Detour): GroundPose[] {
  const posesAhead = route.slice(routeIndex);
  if (isReturning) return posesAhead.reverse();
  return pathFromRoute.slice(0, pathFromRoute.length - posesAhead.length);
}

/**
 * Drives a bus along its detour for one frame. Returns false when the bus is back on its usual route, and if no path was
 * found. The bus drives back only when `canContinue` allows it.
 */
export function driveDetour(
  detour: Detour,
  dt: number,
  isClear: (pose: GroundPose) => boolean,
  isInPath: (pose: GroundPose) => boolean,
  canContinue: () => boolean,
): boolean {
  if (detour.search) {
    if (detour.search.step() === 'pending') return true;
    adoptPath(detour, detour.search.path);
  }
  const isAtEnd = isAtEndOfPath(detour);
  const hasNoPath = detour.pathFromRoute.length === 1;
  const isBackOnUsualRoute = detour.isReturning && isAtEnd;
  if (hasNoPath || isBackOnUsualRoute) return false;

  const isOnWayOut = !detour.isReturning && !isAtEnd;
  const mustWait =
    !isOnWayOut && (isInPath(detour.pathFromRoute[0]) || isInPath(groundPoseOf(detour.object)) || !canContinue());
  if (isAtEnd) {
    if (mustWait) return true;
    detour.isReturning = true;
    setRoute(detour, detour.pathFromRoute.toReversed());
  }
  driveUnit(detour, detour.route, dt, (point, yaw) => isClear({ point, yaw }), mustWait ? 0 : undefined);
  return true;
}

/** Ends the search. `path` is its result, or null if it has failed. */
function adoptPath(detour: Detour, path: GroundPose[] | null): void {
  detour.search = null;
  if (!path) return;
  detour.pathFromRoute.push(...path.slice(1));
  setRoute(detour, path);
}

function setRoute(detour: Detour, path: GroundPose[]): void {
  detour.route = shapeRouteSpeeds(path);
  detour.routeIndex = 1; // the bus stands at the first point
}
