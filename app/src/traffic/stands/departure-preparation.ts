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
export type PreparationJob = RouteJob<DeparturePlan | null>;

/** An aircraft that uses the result of a search. */
type RouteUser = { routePreparation?: PreparationJob | null };

type DeparturePreparationOptions = {
  data: AirportSceneData;
  standLayout: StandPlacer;
  routes: Pick<GroundPlanner, 'departureRouteSteps'>;
  /** Returns the parked aircraft. The routes that they use are kept. */
  aircraft(): Iterable<RouteUser>;
  /** Yaw and runway of take-offs at present. The yaw may be derived from the wind. Null and undefined if unknown. */
  takeOffYaw?(): number | null;
  takeOffRunway?(): string | undefined;
  clock?: Clock;
};
export type DeparturePreparation = ReturnType<typeof createDeparturePreparation>;

const MAX_STAND_CHECKS = 128;
const CREW_STEP_S = 0.5;
/** After a pushback, the crew leaves on the side that is free. There may be grass on the other one. */
const EXIT_SIDES = [-1, 1] as const;
const REVIEW_STEP = { phase: 'departure-review' };
const CREW_STEP = { phase: 'KHH-service-withdrawal-clearance' };
const NO_OBSTACLES: readonly Footprint[] = [];

export const preparationSignature = (model: string, { center, u }: Pick<StandFit, 'center' | 'u'>): string =>
  [model, ...center, ...u].join('|');

/** Searches for the routes of departing aircraft in the background, for a short time in each frame. */
export function createDeparturePreparation({
  data,
  standLayout,
  routes,
  aircraft,
  takeOffYaw = () => null,
  takeOffRunway = () => undefined,
  clock,
}: DeparturePreparationOptions) {
  const jobs = createRouteJobScheduler<DeparturePlan | null>({ clock });
  const standChecks = new Map<string, PreparationJob>();
  const isKaohsiung = data.meta.icao === 'RCKH';
  /** In this layout, service roads and stands count as paved, too. The ground services plan the crew's paths in it. */
  const serviceLayout = isKaohsiung && { clear: standLayout.clear, servicePaved: pavementMapOf(data).point };
  const footprints = new Map<string, ReturnType<typeof createMovingFootprint>>();

  /**
   * Whether an aircraft can be in this pose. Called for every metre of a route, so it reuses one footprint for each
   * type.
   */
  function isAircraftClear(model: string, [x, z]: PlanPoint, yaw: number, occupied: readonly Footprint[]): boolean {
    let footprintAt = footprints.get(model);
    if (!footprintAt) footprints.set(model, (footprintAt = createMovingFootprint(model)));
    return standLayout.clear(footprintAt(x, z, Math.cos(yaw), -Math.sin(yaw)), occupied);
  }

  function isActorClear({ kind, point, yaw, checked }: DispatchActorState, occupied: readonly Footprint[]): boolean {
    // A checked route avoids all buildings already. A second check by other rules blocked some aircraft forever.
    if (checked) {
      const footprint = serviceActorFootprint({ kind, point, yaw });
      return !occupied.some((other) => footprintsOverlap(footprint, other));
    }
    if (serviceLayout) {
      const pose = { data, point, yaw, kind, occupied };
      return (
        isServicePoseClear({ ...pose, layout: standLayout }) || isServicePoseClear({ ...pose, layout: serviceLayout })
      );
    }
    return standLayout.clear(serviceActorFootprint({ kind, point, yaw }), occupied);
  }

  function* planDeparture(
    layout: StandFit,
    model: string,
    yaw: number | null,
    runway?: string,
  ): Generator<{ phase: string }, DeparturePlan | null> {
    const route = yield* routes.departureRouteSteps(layout, model, yaw, runway);
    yield REVIEW_STEP;
    const segments = route && buildDepartureSegments(route).segments;
    return segments && { ...route, segments, model };
  }

  /** Returns a departure route from a stand, or null if the aircraft or its ground crew cannot leave it. */
  function* checkStand(
    layout: StandFit,
    model: string,
    yaw: number | null,
  ): Generator<{ phase: string }, DeparturePlan | null> {
    const plan = yield* planDeparture(layout, model, yaw);
    if (!plan) return null;
    const { stations } = plan.segments[0];
    for (const side of EXIT_SIDES) if (yield* canCrewLeave(stations[stations.length - 1], model, side)) return plan;
    return null;
  }

  function* canCrewLeave(
    pushedBackPose: GroundPose,
    model: string,
    exitSide: -1 | 1,
  ): Generator<{ phase: string }, boolean> {
    const dispatch = planGroundDispatch(pushedBackPose, aircraftProfileFor(model), { exitSide });
    for (let time = 0; time <= dispatch.duration + CREW_STEP_S; time += CREW_STEP_S) {
      const { actors } = sampleGroundDispatch(dispatch, Math.min(time, dispatch.duration));
      for (const actor of Object.values(actors)) {
        const clear = isActorClear(actor, NO_OBSTACLES);
        yield CREW_STEP;
        if (!clear) return false;
      }
    }
    return true;
  }

  /**
   * Deletes a stored result that is no longer used if there are too many. Returns whether another one can be stored.
   */
  function makeRoomForCheck(): boolean {
    if (standChecks.size < MAX_STAND_CHECKS) return true;
    const used = new Set([...aircraft()].map(({ routePreparation }) => routePreparation));
    for (const [key, job] of standChecks) {
      if (job.status === 'pending' || used.has(job)) continue;
      jobs.cancel(key);
      standChecks.delete(key);
      return true;
    }
    return false;
  }

  function findStandCheck(model: string, layout: StandFit, yaw = takeOffYaw()): PreparationJob | false | null {
    const key = `stand:${preparationSignature(model, layout)}|${yaw}`;
    let job = standChecks.get(key);
    if (!job) {
      if (!makeRoomForCheck()) return null;
      job = jobs.request(key, checkStand(layout, model, yaw));
      standChecks.set(key, job);
    }
    if (job.status === 'pending') return null;
    if (job.value) return job;
    return yaw !== null && findStandCheck(model, layout, null); // rather the opposite direction than no aircraft
  }

  return {
    isAircraftClear,
    isActorClear,
    advance: jobs.advance,
    cancel: jobs.cancel,
    /** Starts to search for the route of one aircraft. `key` is the aircraft's own. */
    request: (key: string, layout: StandFit, model: string): PreparationJob =>
      jobs.request(key, planDeparture(layout, model, takeOffYaw(), takeOffRunway())),
    /**
     * Returns the finished search for a stand that can be left. False if the stand can't be left, null while the search
     * runs.
     */
    checkedStand: (model: string, layout: StandFit) => findStandCheck(model, layout),
  };
}
