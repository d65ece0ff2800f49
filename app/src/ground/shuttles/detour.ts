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
  pathFromUsualRoute: GroundPose[];
  /** The path that the bus drives now: to the end of the detour or, with `isReturning`, back to the usual route. */
  currentPath: RoutePoint[];
  isReturning: boolean;
};

const STUCK_S = 1;

export const newDetour = (object: DrivenUnit['object'], search: PathSearch): Detour => ({
  object,
  search,
  pathFromUsualRoute: [groundPoseOf(object)],
  currentPath: [],
  routeIndex: 0,
  speed: 0,
  blocked: 0,
  isReturning: false,
});

const isAtEndOfPath = ({ currentPath, routeIndex }: Detour): boolean => routeIndex >= currentPath.length;

/**
 * Whether the bus may begin another detour from here, if an aircraft approaches. It must stand still: at the end of
 * this detour, on the way back, or because it is blocked.
 */
export function canBeReplaced(detour: Detour): boolean {
  const standsStill = !detour.search && detour.speed === 0;
  return standsStill && (detour.isReturning || isAtEndOfPath(detour) || detour.blocked > STUCK_S);
}

/** Begins a new search from the place where the bus is now. The path back to the usual route is kept. */
export function restartDetour(detour: Detour, search: PathSearch): void {
  detour.pathFromUsualRoute = [...posesBetweenUsualRouteAndBus(detour), groundPoseOf(detour.object)];
  Object.assign(detour, { search, currentPath: [], routeIndex: 0, isReturning: false, speed: 0, blocked: 0 });
}

/** Returns the poses that lie between the usual route and the place where the bus is now, in this order. */
function posesBetweenUsualRouteAndBus(detour: Detour): GroundPose[] {
  const { pathFromUsualRoute, currentPath, routeIndex, isReturning } = detour;
  const posesAheadOfBus = currentPath.slice(routeIndex);
  if (isReturning) return posesAheadOfBus.reverse(); // the usual route is ahead of the bus
  // On the way out, `currentPath` is the last part of `pathFromUsualRoute`, so both end with the poses ahead of the bus.
  const passedCount = pathFromUsualRoute.length - posesAheadOfBus.length;
  return pathFromUsualRoute.slice(0, passedCount);
}

/**
 * Drives a bus along its detour for one frame. Returns false when the bus is back on its usual route, and if no path
 * was found. The bus drives back only when no aircraft comes (`isInPath`), and `canContinue` says that it can then
 * drive on along its usual route.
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
  const hasNoPath = detour.pathFromUsualRoute.length === 1;
  const isBackOnUsualRoute = detour.isReturning && isAtEnd;
  if (hasNoPath || isBackOnUsualRoute) return false;

  const isOnWayOut = !detour.isReturning && !isAtEnd;
  const mustWait = !isOnWayOut && !canDriveBack(detour, isInPath, canContinue);
  if (isAtEnd) {
    if (mustWait) return true;
    detour.isReturning = true;
    setCurrentPath(detour, detour.pathFromUsualRoute.toReversed());
  }
  const maxSpeedMps = mustWait ? 0 : undefined;
  driveUnit(detour, detour.currentPath, dt, (point, yaw) => isClear({ point, yaw }), maxSpeedMps);
  return true;
}

function canDriveBack(
  { pathFromUsualRoute, object }: Detour,
  isInPath: (pose: GroundPose) => boolean,
  canContinue: () => boolean,
): boolean {
  const poseOnUsualRoute = pathFromUsualRoute[0];
  return !isInPath(poseOnUsualRoute) && !isInPath(groundPoseOf(object)) && canContinue();
}

/** Ends the search. `path` is its result, or null if it has failed. */
function adoptPath(detour: Detour, path: GroundPose[] | null): void {
  detour.search = null;
  if (!path) return;
  detour.pathFromUsualRoute.push(...path.slice(1));
  setCurrentPath(detour, path);
}

function setCurrentPath(detour: Detour, path: GroundPose[]): void {
  detour.currentPath = shapeRouteSpeeds(path);
  detour.routeIndex = 1; // the bus stands at the first point
}
