import type { PlanPoint } from '../../core/plan';
import { copyGroundPose } from '../vehicles/motion';
import { createDistanceMap, type DistanceMap } from './distance-map';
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
const RAYS_PER_CALL = 20;
const MIN_STEP_M = 0.5;
const HEADINGS = Array.from({ length: 8 }, (_, eighth) => (eighth * Math.PI) / 4);
/** Maximum number of nodes in a search. Successful searches need fewer. */
const MAX_EXPANSIONS = 4000;

type GuidedSearch = { distanceMap: DistanceMap; steeringSearch: PathSearch };

/**
 * Searches for a path on which a vehicle can drive away from an aircraft. The search is guided by the distance around
 * obstacles, not by the straight-line distance, so that it also finds paths that begin with a detour.
 */
export function createExitSearch({
  point,
  yaw,
  direction = 1,
  canMove,
  canPoint: isPointFree,
  clearance,
  limit: maxNodes = MAX_EXPANSIONS,
  reverseTurns,
  clock = searchClock,
}: ExitSearchOptions): PathSearch {
  const start = copyGroundPose({ point, yaw });
  /** Free places far from the aircraft, to which the search is guided. */
  const goals: PlanPoint[] = [];
  const search = createPathSearch(continueSearch, FRAME_ITERATIONS, clock);
  let nextRay = 0;
  let guidedSearch: GuidedSearch | undefined; // set when goals have been looked for in all directions

  function continueSearch(): void {
    if (guidedSearch) {
      continueGuidedSearch(guidedSearch);
      return;
    }
    lookForGoalsOnNextRays();
    const hasLookedAllAround = nextRay >= RAYS;
    if (hasLookedAllAround) guidedSearch = startGuidedSearch();
  }

  function lookForGoalsOnNextRays(): void {
    for (let count = 0; count < RAYS_PER_CALL; count++) {
      const angle = (nextRay * 2 * Math.PI) / RAYS;
      const place = firstClearOrFarthestPoint(angle);
      if (canVehicleBeAt(place)) goals.push(place);
      nextRay++;
    }
  }

  /**
   * Follows a ray from the vehicle, and returns the first point that is far enough from the aircraft. If there is none
   * within SEARCH_RADIUS_M, returns the last point that was tried.
   */
  function firstClearOrFarthestPoint(angle: number): PlanPoint {
    const dx = Math.cos(angle);
    const dz = Math.sin(angle);
    let place = start.point;
    let metresOnRay = 0;
    while (metresOnRay < SEARCH_RADIUS_M) {
      place = [start.point[0] + dx * metresOnRay, start.point[1] + dz * metresOnRay];
      const missingClearanceM = OUTSIDE_M - clearance(place);
      if (missingClearanceM <= 0) return place;
      metresOnRay += Math.max(MIN_STEP_M, missingClearanceM); // a shorter step cannot get far enough from the aircraft
    }
    return place;
  }

  /**
   * Whether the vehicle fits at a place in at least one direction. Without this test, the search would be guided into
   * gaps that are too narrow.
   */
  function canVehicleBeAt(place: PlanPoint): boolean {
    return isPointFree(place) && HEADINGS.some((heading) => canMove(place, heading));
  }

  function startGuidedSearch(): GuidedSearch {
    // The search prefers points with a short distance on the map. Without goals, these are the points near the start.
    // So the search spreads evenly in all directions, and may still find a path.
    const mustSearchInAllDirections = goals.length === 0;
    const preferredPoints = mustSearchInAllDirections ? [start.point] : goals;
    const distanceMap = createDistanceMap(start.point, preferredPoints, canVehicleBeAt, clock);
    const steeringSearch = createSteeringSearch({
      point: start.point,
      yaw: start.yaw,
      direction,
      canMove,
      clearance,
      limit: maxNodes,
      reverseTurns,
      clock,
      guidance: { distanceFrom: distanceMap.distanceFrom, preferredDirection: direction },
    });
    return { distanceMap, steeringSearch };
  }

  function continueGuidedSearch({ distanceMap, steeringSearch }: GuidedSearch): void {
    const isMapReady = distanceMap.prepare();
    if (!isMapReady) return;
    steeringSearch.step(1);
    search.expanded = steeringSearch.expanded;
    if (steeringSearch.status !== 'pending') finishSearch(search, steeringSearch.path);
  }

  return search;
}
