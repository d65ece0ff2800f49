import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import type { PlanPoint } from '../../scene/blocks/geometry/surface-geometry';
import { headingTo, planDistance } from '../vehicles/motion';
import { type AircraftExtent, type AircraftReference, distanceToAircraft } from './aircraft-clearance';
import { createEscapeSearch } from './escape-search';
import type { Clock, PathSearch, SearchStatus } from './search';
import { createSteeringSearch } from './steering-search';

/** In the order in which they leave an aircraft that has been pushed back. */
export const DISPATCH_ROLES = ['tug', 'marshal', 'wing'] as const;
export type DispatchRole = (typeof DISPATCH_ROLES)[number];

/** `stations` are passed before the aircraft is released; `exitRoute` goes on from the last of them. */
export type DispatchRoute = { stations: GroundPose[]; exitRoute: GroundPose[] };

export type DispatchRouting = {
  starts: Record<DispatchRole, GroundPose>;
  routes: Partial<Record<DispatchRole, DispatchRoute>>;
  status: SearchStatus;
  readonly failed: boolean;
  readonly progress: {
    index: number;
    kind: DispatchRole | undefined;
    jobs: { kind: DispatchRole; status: SearchStatus; expanded: number }[];
  };
  /** Returns the iterations that it used. */
  step(iterations?: number): number;
};

export type DispatchRoutingOptions = {
  starts: Record<DispatchRole, GroundPose>;
  reference: AircraftReference;
  profile: AircraftExtent;
  /** Those of `earlierKinds` will have gone by then. */
  canMove(point: PlanPoint, yaw: number, kind: DispatchRole, earlierKinds: readonly DispatchRole[]): boolean;
  clock?: Clock;
};

const EXTENT_M = { tug: 2.5, marshal: 0.4, wing: 0.4 } satisfies Record<DispatchRole, number>;
const OUT_OF_THE_WAY = { alongM: 15, clearM: 12 };

/** Plans how tug, marshal and wing walker leave, one after the other. */
export function createDispatchRouting({
  starts,
  reference,
  profile,
  canMove,
  clock,
}: DispatchRoutingOptions): DispatchRouting {
  const searches: PathSearch[] = [];
  let index = 0;

  const clearanceOf = (kind: DispatchRole) => (point: PlanPoint) =>
    distanceToAircraft(point, reference, profile) - EXTENT_M[kind];

  function startSearch(kind: DispatchRole): PathSearch {
    const earlier = DISPATCH_ROLES.slice(0, index);
    return (kind === 'tug' ? createSteeringSearch : createEscapeSearch)({
      ...starts[kind],
      canMove: (point, yaw) => canMove(point, yaw, kind, earlier),
      clearance: clearanceOf(kind),
      clock,
    });
  }

  function divide(kind: DispatchRole, found: readonly GroundPose[]): DispatchRoute | null {
    const path = [{ ...found[0], yaw: starts[kind].yaw }, ...found.slice(1)];
    const clearance = clearanceOf(kind);
    let along = 0;
    let cut = 0;
    while (
      cut < path.length - 1 &&
      (along < OUT_OF_THE_WAY.alongM || clearance(path[cut].point) < OUT_OF_THE_WAY.clearM)
    ) {
      along += planDistance(path[cut].point, path[++cut].point);
    }
    if (cut === 0) return null;
    const stations = path
      .slice(0, cut + 1)
      .map((pose, at) =>
        kind === 'tug' || at === 0 ? pose : { ...pose, yaw: headingTo(path[at - 1].point, pose.point) },
      );
    return { stations, exitRoute: [stations[cut], ...path.slice(cut + 1)] };
  }

  const routing: DispatchRouting = {
    starts,
    routes: {},
    status: 'pending',
    get failed() {
      return routing.status === 'blocked';
    },
    get progress() {
      const jobs = searches.map(({ status, expanded }, at) => ({ kind: DISPATCH_ROLES[at], status, expanded }));
      return { index, kind: DISPATCH_ROLES[index], jobs };
    },
    step(iterations = 12) {
      if (routing.status !== 'pending') return 0;
      const kind = DISPATCH_ROLES[index];
      const search = (searches[index] ??= startSearch(kind));
      if (search.step(iterations) === 'pending') return iterations;
      const route = search.path && divide(kind, search.path);
      if (route) routing.routes[kind] = route;
      if (!route) routing.status = 'blocked';
      else if (++index === DISPATCH_ROLES.length) routing.status = 'ready';
      return iterations;
    },
  };
  return routing;
}
