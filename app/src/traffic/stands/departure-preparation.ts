import { buildDepartureSegments, type DeparturePlan } from '../../aircraft/motion/ground/departure-segments';
import type { GroundPlanner } from '../../aircraft/motion/ground/planner';
import {
  type DispatchActorState,
  type GroundPose,
  planGroundDispatch,
  sampleGroundDispatch,
  serviceActorFootprint,
} from '../../aircraft/motion/ground/pushback-crew';
import { createMovingFootprint, type Footprint } from '../../aircraft/placement/footprints';
import { footprintsOverlap } from '../../aircraft/placement/ground-obstacles';
import type { StandFit, StandPlacer } from '../../aircraft/placement/stand-placement';
import { aircraftProfileFor } from '../../aircraft/types/profiles';
import type { PlanPoint } from '../../core/plan';
import { pavementMapOf } from '../../ground/routing/pavement-map';
import { createRouteJobScheduler, type RouteJob } from '../../ground/routing/route-jobs';
import type { Clock } from '../../ground/routing/search';
import { isServicePoseClear } from '../../ground/services/service-clearance';
import type { AirportSceneData } from '../../scene/contracts/scene-data';

/** A search for a departure route. Its value is null if there is none. */
export type RouteSearch = RouteJob<DeparturePlan | null>;

/** Whether an aircraft can leave a stand. If it can, `search` is the finished search, and its value is the route. */
type DepartureCheck = { status: 'passed'; search: RouteSearch } | { status: 'pending' | 'impossible'; search: null };
const PENDING: DepartureCheck = { status: 'pending', search: null };
const IMPOSSIBLE: DepartureCheck = { status: 'impossible', search: null };

/** An aircraft whose departure uses the result of a search. */
type RouteUser = { routePreparation?: RouteSearch | null };

type DeparturePreparationOptions = {
  data: AirportSceneData;
  standLayout: StandPlacer;
  routes: Pick<GroundPlanner, 'departureRouteSteps'>;
  /** Returns the parked aircraft. Finished searches whose routes they use are not deleted. */
  aircraft(): Iterable<RouteUser>;
  /**
   * Direction and runway of the present take-offs. The direction may be derived from the wind. Null or undefined if
   * unknown.
   */
  getTakeOffYaw?(): number | null;
  getTakeOffRunway?(): string | undefined;
  clock?: Clock;
};
export type DeparturePreparation = ReturnType<typeof createDeparturePreparation>;

const MAX_STAND_SEARCHES = 128;
/**
 * Some 2 ms of work on a fast computer. With the usual 128 steps, the gates of Kaohsiung stayed empty for half a minute
 * after the page had opened.
 */
const MAX_STEPS_PER_FRAME = 1024;
const CREW_STEP_S = 0.5;
const LEFT = -1;
const RIGHT = 1;
/**
 * The sides on which the ground crew can walk away after a pushback. Both are tried, because there may be grass on one.
 */
const EXIT_SIDES = [LEFT, RIGHT] as const;
const ANY_DIRECTION = null;
const ROUTE_SEARCHED_STEP = { phase: 'departure-review' };
const CREW_STEP = { phase: 'KHH-service-withdrawal-clearance' };
const NO_OTHER_AIRCRAFT: readonly Footprint[] = [];

export const preparationSignature = (model: string, { center, u }: Pick<StandFit, 'center' | 'u'>): string =>
  [model, ...center, ...u].join('|');

/** Searches for the routes of departing aircraft in the background, for a short time in each frame. */
export function createDeparturePreparation({
  data,
  standLayout,
  routes,
  aircraft,
  getTakeOffYaw = () => null,
  getTakeOffRunway = () => undefined,
  clock,
}: DeparturePreparationOptions) {
  const jobs = createRouteJobScheduler<DeparturePlan | null>({ clock, maxSteps: MAX_STEPS_PER_FRAME });
  const searchesFromStands = new Map<string, RouteSearch>();
  const isKaohsiung = data.meta.icao === 'RCKH';
  const { clear: isClear } = standLayout;
  /**
   * At Kaohsiung, the ground crew may be wherever one of these two layouts has paving: the first one for aircraft, the
   * second one for ground services, with service roads and stands.
   */
  const kaohsiungServiceLayouts = isKaohsiung
    ? [standLayout, { clear: standLayout.clear, servicePaved: pavementMapOf(data).point }]
    : null;
  const footprints = new Map<string, ReturnType<typeof createMovingFootprint>>();

  /**
   * Whether an aircraft can be in this pose. Called for every metre of a route, so all calls for an aircraft type share
   * one footprint.
   */
  function isAircraftClear(model: string, [x, z]: PlanPoint, yaw: number, occupied: readonly Footprint[]): boolean {
    let footprintAt = footprints.get(model);
    if (!footprintAt) {
      footprintAt = createMovingFootprint(model);
      footprints.set(model, footprintAt);
    }
    return isClear(footprintAt(x, z, Math.cos(yaw), -Math.sin(yaw)), occupied);
  }

  /** Whether this member of the pushback crew, or its tug, touches no building and nothing in `occupied`. */
  function isActorClear(actor: DispatchActorState, occupied: readonly Footprint[]): boolean {
    const { kind, point, yaw, checked: isRouteClearOfBuildings } = actor;
    // A second check of the buildings by other rules kept some aircraft waiting forever.
    if (isRouteClearOfBuildings) {
      const footprint = serviceActorFootprint(actor);
      return !occupied.some((other) => footprintsOverlap(footprint, other));
    }
    if (kaohsiungServiceLayouts) {
      return kaohsiungServiceLayouts.some((layout) => isServicePoseClear({ data, layout, point, yaw, kind, occupied }));
    }
    return isClear(serviceActorFootprint(actor), occupied);
  }

  /** Searches a route from the stand to a runway. Returns null if there is none that the aircraft could follow. */
  function* planDeparture(
    layout: StandFit,
    model: string,
    takeOffYaw: number | null,
    takeOffRunway?: string,
  ): Generator<{ phase: string }, DeparturePlan | null> {
    const route = yield* routes.departureRouteSteps(layout, model, takeOffYaw, takeOffRunway);
    yield ROUTE_SEARCHED_STEP;
    if (!route) return null;
    const { segments } = buildDepartureSegments(route);
    return segments ? { ...route, segments, model } : null;
  }

  /** Like `planDeparture`, but also returns null if the ground crew could not walk away after the pushback. */
  function* planDepartureWithGroundCrewExit(
    layout: StandFit,
    model: string,
    takeOffYaw: number | null,
  ): Generator<{ phase: string }, DeparturePlan | null> {
    const plan = yield* planDeparture(layout, model, takeOffYaw);
    if (!plan) return null;
    const { stations: pushbackPoses } = plan.segments[0];
    const pushedBackPose = pushbackPoses[pushbackPoses.length - 1];
    for (const side of EXIT_SIDES) if (yield* canGroundCrewLeave(pushedBackPose, model, side)) return plan;
    return null;
  }

  /** Whether tug and crew can leave the aircraft after its pushback without touching a building. */
  function* canGroundCrewLeave(
    pushedBackPose: GroundPose,
    model: string,
    exitSide: typeof LEFT | typeof RIGHT,
  ): Generator<{ phase: string }, boolean> {
    const crewExit = planGroundDispatch(pushedBackPose, aircraftProfileFor(model), { exitSide });
    for (let time = 0; time <= crewExit.duration + CREW_STEP_S; time += CREW_STEP_S) {
      const { actors } = sampleGroundDispatch(crewExit, Math.min(time, crewExit.duration));
      for (const actor of Object.values(actors)) {
        const canBeThere = isActorClear(actor, NO_OTHER_AIRCRAFT);
        yield CREW_STEP;
        if (!canBeThere) return false;
      }
    }
    return true;
  }

  /** Whether another search can start. If too many are stored, deletes one whose route no aircraft uses. */
  function makeRoomForSearch(): boolean {
    if (searchesFromStands.size < MAX_STAND_SEARCHES) return true;
    const searchesInUse = new Set([...aircraft()].map(({ routePreparation }) => routePreparation));
    for (const [key, search] of searchesFromStands) {
      if (search.status === 'pending' || searchesInUse.has(search)) continue;
      jobs.cancel(key);
      searchesFromStands.delete(key);
      return true;
    }
    return false;
  }

  /**
   * Returns the search for a departure route, and starts it if necessary. Without a `takeOffYaw`, the route may lead to
   * a take-off in any direction. Returns null if there are too many searches already.
   */
  function requestRouteFromStand(model: string, layout: StandFit, takeOffYaw: number | null): RouteSearch | null {
    const key = `stand:${preparationSignature(model, layout)}|${takeOffYaw}`;
    const existingSearch = searchesFromStands.get(key);
    if (existingSearch) return existingSearch;
    if (!makeRoomForSearch()) return null;
    const search = jobs.request(key, planDepartureWithGroundCrewExit(layout, model, takeOffYaw));
    searchesFromStands.set(key, search);
    return search;
  }

  /**
   * Checks whether a departure route leads from this stand to a runway. Call it again while the result is "pending".
   */
  function checkDepartureRoute(model: string, layout: StandFit): DepartureCheck {
    const currentTakeOffYaw = getTakeOffYaw();
    // If no route leads to a take-off in the present direction, any direction will do. Otherwise no aircraft could be
    // shown at this stand.
    const yawsToTry = currentTakeOffYaw === null ? [ANY_DIRECTION] : [currentTakeOffYaw, ANY_DIRECTION];
    for (const yaw of yawsToTry) {
      const search = requestRouteFromStand(model, layout, yaw);
      const hasTooManySearches = search === null;
      if (hasTooManySearches || search.status === 'pending') return PENDING;
      if (search.value) return { status: 'passed', search };
    }
    return IMPOSSIBLE;
  }

  return {
    isAircraftClear,
    isActorClear,
    advance: jobs.advance,
    cancel: jobs.cancel,
    /** Starts to search a departure route for the aircraft with this key. */
    request: (key: string, layout: StandFit, model: string): RouteSearch =>
      jobs.request(key, planDeparture(layout, model, getTakeOffYaw(), getTakeOffRunway())),
    checkDepartureRoute,
    /** Returns the finished search for a departure route from this stand, or null if there is no route yet. */
    findCheckedRoute: (model: string, layout: StandFit): RouteSearch | null =>
      checkDepartureRoute(model, layout).search,
  };
}
