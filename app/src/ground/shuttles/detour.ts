import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { type DrivenUnit, driveUnit, type RoutePoint, shapeRouteSpeeds } from '../fleet/fleet-unit';
import type { PathSearch } from '../routing/search';
import { groundPoseOf } from '../vehicles/motion';

/**
 * A detour of a bus that gets out of the way of an aircraft. The bus drives to the end of the detour. When the aircraft
 * has passed, it drives back to its usual route.
 */
export type Detour = DrivenUnit & {
  /** The search for a path out of the aircraft's way. The bus stands still until the search has ended. */
  search: PathSearch | null;
  /** The path that the bus drives now: to the end of the detour, or back to the usual route. */
  currentPath: RoutePoint[];
  /**
   * If this detour began on an earlier one: the poses from the usual route to the start of `currentPath`. Otherwise
   * empty.
   */
  earlierPath: GroundPose[];
  /** Whether the bus drives back to its usual route. */
  isReturningToRoute: boolean;
};

/** A bus that has been blocked for longer than this may search for another detour. */
const STUCK_S = 1;

/**
 * Creates a detour that begins where the bus is now. If the bus is already on a detour, `previousDetour`, the new one
 * keeps the path back to the usual route.
 */
export const newDetour = (bus: DrivenUnit['object'], search: PathSearch, previousDetour: Detour | null): Detour => ({
  object: bus,
  search,
  currentPath: shapeRouteSpeeds([groundPoseOf(bus)]),
  routeIndex: 1, // the next point, because the bus stands at index 0
  earlierPath: previousDetour ? pathFromUsualRouteToBus(previousDetour) : [],
  speed: 0,
  blocked: 0,
  isReturningToRoute: false,
});

/**
 * Returns the poses from the usual route to the bus. A bus that is returning drives towards the usual route, so for it
 * these are the poses ahead, in reverse order.
 */
function pathFromUsualRouteToBus({ earlierPath, currentPath, routeIndex, isReturningToRoute }: Detour): GroundPose[] {
  if (isReturningToRoute) {
    const pathBackToRoute = currentPath.slice(routeIndex);
    return pathBackToRoute.reverse();
  }
  return [...earlierPath, ...currentPath.slice(0, routeIndex)];
}

const isAtEndOfPath = ({ currentPath, routeIndex }: Detour): boolean => routeIndex >= currentPath.length;

/**
 * Whether the bus may begin another detour from here, if an aircraft approaches. It must have stopped, and have reached
 * the end of this detour, be on its way back, or have been blocked for a while.
 */
export function canBeReplaced(detour: Detour): boolean {
  const standsStill = !detour.search && detour.speed === 0;
  return standsStill && (detour.isReturningToRoute || isAtEndOfPath(detour) || detour.blocked > STUCK_S);
}

/**
 * Moves a bus by one frame on a detour, which lets an aircraft pass. Returns 'on usual route' when the bus is back on
 * its route, or if no path out of the aircraft's way was found. The bus only drives back while `canReturn` returns
 * true.
 */
export function driveDetour(
  detour: Detour,
  dt: number,
  isClear: (pose: GroundPose) => boolean,
  canReturn: () => boolean,
): 'on detour' | 'on usual route' {
  if (detour.search) {
    if (detour.search.step() === 'pending') return 'on detour';
    if (detour.search.path) setCurrentPath(detour, detour.search.path);
    detour.search = null;
  }
  const isDrivingAway = !detour.isReturningToRoute && !isAtEndOfPath(detour);
  if (isDrivingAway) {
    drive(detour, dt, isClear);
    return 'on detour';
  }
  if (isOnUsualRoute(detour)) return 'on usual route';

  const mustWait = !canReturn();
  if (!detour.isReturningToRoute) {
    if (mustWait) return 'on detour';
    setCurrentPath(detour, pathFromUsualRouteToBus(detour).reverse());
    detour.isReturningToRoute = true;
  }
  drive(detour, dt, isClear, mustWait ? 0 : undefined);
  return 'on detour';
}

/** Whether the bus has returned to its usual route, or has never left it because the search found no path. */
function isOnUsualRoute(detour: Detour): boolean {
  if (detour.isReturningToRoute) return isAtEndOfPath(detour);
  const hasDrivenAway = detour.currentPath.length > 1 || detour.earlierPath.length > 0;
  return !hasDrivenAway;
}

function setCurrentPath(detour: Detour, path: GroundPose[]): void {
  detour.currentPath = shapeRouteSpeeds(path);
  detour.routeIndex = 1; // the next point, because the bus stands at index 0
}

function drive(detour: Detour, dt: number, isClear: (pose: GroundPose) => boolean, maxSpeedMps?: number): void {
  driveUnit(detour, detour.currentPath, dt, (point, yaw) => isClear({ point, yaw }), maxSpeedMps);
}
