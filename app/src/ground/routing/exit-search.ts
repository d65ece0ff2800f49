import type { PlanPoint } from '../../core/plan';
import { copyGroundPose } from '../vehicles/motion';
import { createRouteGuide, type RouteGuide } from './route-guide';
import {
  createPathSearch,
  FRAME_ITERATIONS,
  finishSearch,
  type PathSearch,
  SEARCH_RADIUS_M,
  searchClock,
} from './search';
import { createSteeringSearch, type SteeringSearchOptions } from './steering-search';

type ExitSearchOptions = Omit<SteeringSearchOptions, 'target' | 'guidance' | 'minTurnRadius'> & {
  clearance(point: PlanPoint): number;
  /** Whether a single point is free. Cheaper than `canMove`. */
  canPoint(point: PlanPoint): boolean;
};

/**
 * Distance from the aircraft to the points that the search heads for. It is slightly larger than the distance at which
 * the search ends (EXIT_DISTANCE_M).
 */
const OUTSIDE_M = 104;
const RAYS = 120;
const RAYS_A_CALL = 20;
const MIN_STEP_M = 0.5;
const HEADINGS = Array.from({ length: 8 }, (_, eighth) => (eighth * Math.PI) / 4);
/** Maximum number of nodes in a search. Successful searches need fewer. */
const MAX_EXPANSIONS = 4000;

/**
 * Searches for a path on which a vehicle can drive away from an aircraft. The search is guided by distances around
 * obstacles, so that it also finds paths that begin with a detour.
 */
export function createExitSearch({ canPoint: isPointFree, ...options }: ExitSearchOptions): PathSearch {
  const { clearance, canMove, direction = 1, clock = searchClock } = options;
  const start = copyGroundPose(options);
  const { point } = start;
  /**
   * Whether the vehicle fits at a place in at least one direction. Otherwise the search would be guided into gaps that
   * are too narrow.
   */
  const hasRoom = (place: PlanPoint) => isPointFree(place) && HEADINGS.some((yaw) => canMove(place, yaw));
  const places: PlanPoint[] = [];
  const search = createPathSearch(iterate, FRAME_ITERATIONS, clock);
  let nextRay = 0;
  let guidedSearch: { guide: RouteGuide; steering: PathSearch } | undefined;

  /** Follows a ray from the vehicle, and returns the first point that is far enough from the aircraft. */
  function firstPointClearOfAircraft(angle: number): PlanPoint {
    const [dx, dz] = [Math.cos(angle), Math.sin(angle)];
    let place = point;
    let distanceM = 0;
    while (distanceM < SEARCH_RADIUS_M) {
      place = [point[0] + dx * distanceM, point[1] + dz * distanceM];
      const missingClearanceM = OUTSIDE_M - clearance(place);
      if (missingClearanceM <= 0) break;
      distanceM += Math.max(MIN_STEP_M, missingClearanceM);
    }
    return place;
  }

  function iterate(): undefined {
    if (!guidedSearch) {
      for (const end = nextRay + RAYS_A_CALL; nextRay < end; nextRay++) {
        const place = firstPointClearOfAircraft((nextRay * 2 * Math.PI) / RAYS);
        if (hasRoom(place)) places.push(place);
      }
      if (nextRay >= RAYS) guidedSearch = startGuidedSearch();
      return;
    }
    if (!guidedSearch.guide.prepare()) return;
    const { steering } = guidedSearch;
    steering.step(1);
    search.expanded = steering.expanded;
    if (steering.status !== 'pending') finishSearch(search, steering.path);
  }

  function startGuidedSearch() {
    const guide = createRouteGuide(point, places.length ? places : [point], hasRoom, clock);
    const guidance = { distanceFrom: guide.distanceFrom, gear: direction };
    return { guide, steering: createSteeringSearch({ limit: MAX_EXPANSIONS, ...options, ...start, guidance }) };
  }

  return search;
}
