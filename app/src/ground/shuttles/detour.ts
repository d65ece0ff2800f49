import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { type DrivenUnit, driveUnit, type RoutePoint, shapeRouteSpeeds } from '../fleet/fleet-unit';
import type { PathSearch } from '../routing/search';
import { groundPoseOf } from '../vehicles/motion';

/**
 * A detour of a bus that gets out of the way of an aircraft. The bus drives to the end of the detour. When the aircraft
 * has passed, it drives back to its route.
 */
export type Detour = DrivenUnit & {
  /** The search for a path. The bus stands still until the search has ended. */
  search: PathSearch | null;
  /** The path from the bus's usual route to the end of the detour. */
  pathFromRoute: GroundPose[];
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

/**
 * Whether the bus has come to rest on this detour: at its end, on the way back, or because it is blocked. If an
 * aircraft approaches then, the bus needs a new detour.
 */
export const isFinished = ({ search, speed, route, routeIndex, isReturning, blocked }: Detour): boolean =>
  !search && speed === 0 && (isReturning || routeIndex >= route.length || blocked > STUCK_S);

/** Begins a new search from the place where the bus is now. The path back to the usual route is kept. */
export function restartDetour(detour: Detour, search: PathSearch): void {
  const { route, routeIndex, isReturning, object, pathFromRoute } = detour;
  const posesStillToDrive = route.slice(routeIndex);
  const drivenPoseCount = pathFromRoute.length - posesStillToDrive.length;
  const posesFromRouteToBus = isReturning ? posesStillToDrive.reverse() : pathFromRoute.slice(0, drivenPoseCount);
  detour.pathFromRoute = [...posesFromRouteToBus, groundPoseOf(object)];
  Object.assign(detour, { search, route: [], routeIndex: 0, isReturning: false, speed: 0, blocked: 0 });
}

/**
 * Drives a bus along its detour for one frame. Returns false when the bus is back on its route, and if no path was
 * found. The bus drives back only when `canContinue` allows it.
 */
export function driveDetour(
  detour: Detour,
  dt: number,
  isClear: (pose: GroundPose) => boolean,
  isInPath: (pose: GroundPose) => boolean,
  canContinue: () => boolean,
): boolean {
  const { search } = detour;
  if (search?.step() === 'pending') return true;
  detour.search = null;
  if (search?.path) {
    detour.pathFromRoute.push(...search.path.slice(1));
    detour.route = shapeRouteSpeeds(search.path);
    detour.routeIndex = 1;
  }
  if (detour.pathFromRoute.length === 1) return false;
  const isReadyToReturn = detour.isReturning || detour.routeIndex >= detour.route.length;
  const mustWait =
    isReadyToReturn && (isInPath(detour.pathFromRoute[0]) || isInPath(groundPoseOf(detour.object)) || !canContinue());
  if (detour.routeIndex >= detour.route.length) {
    if (detour.isReturning) return false;
    if (mustWait) return true;
    detour.isReturning = true;
    detour.route = shapeRouteSpeeds(detour.pathFromRoute.toReversed());
    detour.routeIndex = 1;
  }
  driveUnit(detour, detour.route, dt, (point, yaw) => isClear({ point, yaw }), mustWait ? 0 : undefined);
  return true;
}
