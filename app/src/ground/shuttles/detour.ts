import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { type DrivenUnit, driveUnit, type RoutePoint, shapeRouteSpeeds } from '../fleet/fleet-unit';
import type { PathSearch } from '../routing/search';
import { groundPoseOf } from '../vehicles/motion';

/** Off a bus's route, before an aircraft that comes there: kept to its end, and driven back when that has passed. */
export type Detour = DrivenUnit & {
  /** It brakes first, and stands until the search ends. */
  search: PathSearch | null;
  /** From its route. */
  path: GroundPose[];
  route: RoutePoint[];
  returns: boolean;
};

const STUCK_S = 1;

export const newDetour = (object: DrivenUnit['object'], search: PathSearch): Detour => ({
  object,
  search,
  path: [groundPoseOf(object)],
  route: [],
  routeIndex: 0,
  speed: 0,
  blocked: 0,
  returns: false,
});

/** Whether it needs another one, if an aircraft comes to where it is now. */
export const isSpent = ({ search, speed, route, routeIndex, returns, blocked }: Detour): boolean =>
  !search && speed === 0 && (returns || routeIndex >= route.length || blocked > STUCK_S);

/** From where it is, which may be halfway there or back. */
export function searchOn(detour: Detour, search: PathSearch): void {
  const { route, routeIndex, returns, object, path } = detour;
  const rest = route.slice(routeIndex);
  if (returns) detour.path = rest.reverse();
  else path.length -= rest.length;
  detour.path.push(groundPoseOf(object));
  Object.assign(detour, { search, route: [], routeIndex: 0, returns: false, speed: 0, blocked: 0 });
}

/**
 * One frame. False when the bus is on its route again, or found no way off it. `mayGoOn`: from where it left that, as it
 * would only leave it again there.
 */
export function driveDetour(
  detour: Detour,
  dt: number,
  isClear: (pose: GroundPose) => boolean,
  isCrossed: (pose: GroundPose) => boolean,
  mayGoOn: () => boolean,
): boolean {
  const { search } = detour;
  if (search?.step() === 'pending') return true;
  detour.search = null;
  if (search?.path) {
    detour.path.push(...search.path.slice(1));
    detour.route = shapeRouteSpeeds(search.path);
    detour.routeIndex = 1;
  }
  if (detour.path.length === 1) return false;
  const mayReturn = detour.returns || detour.routeIndex >= detour.route.length;
  const waits = mayReturn && (isCrossed(detour.path[0]) || isCrossed(groundPoseOf(detour.object)) || !mayGoOn());
  if (detour.routeIndex >= detour.route.length) {
    if (detour.returns) return false;
    if (waits) return true;
    detour.returns = true;
    detour.route = shapeRouteSpeeds(detour.path.toReversed());
    detour.routeIndex = 1;
  }
  driveUnit(detour, detour.route, dt, (point, yaw) => isClear({ point, yaw }), waits ? 0 : undefined);
  return true;
}
