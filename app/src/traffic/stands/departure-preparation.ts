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

/** Finds none where no way can be driven. */
export type PreparationJob = RouteJob<DeparturePlan | null>;

/** An aircraft that waits for its route. */
type Preparing = { routePreparation?: PreparationJob | null };

type DeparturePreparationOptions = {
  data: AirportSceneData;
  standLayout: StandPlacer;
  routes: Pick<GroundPlanner, 'departureRouteSteps'>;
  /** Who may still use a checked stand's route. */
  aircraft(): Iterable<Preparing>;
  /** As aircraft use the runways now, if any was seen. */
  takeOffYaw?(): number | null;
  takeOffRunway?(): string | undefined;
  clock?: Clock;
};
export type DeparturePreparation = ReturnType<typeof createDeparturePreparation>;

const MAX_CHECKS = 128;
const CREW_STEP_S = 0.5;
/** The ground services send them to whichever side is free: beside a lane there may be grass. */
const EXIT_SIDES = [-1, 1] as const;
const REVIEW_STEP = { phase: 'departure-review' };
const CREW_STEP = { phase: 'KHH-service-withdrawal-clearance' };
const NOBODY: readonly Footprint[] = [];

export const preparationSignature = (model: string, { center, u }: Pick<StandFit, 'center' | 'u'>): string =>
  [model, ...center, ...u].join('|');

/** Finds the ways of departing aircraft in the background, a little every frame. */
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
  const checks = new Map<string, PreparationJob>();
  const asksPaving = data.meta.icao === 'RCKH';
  /** The ground services send their people by this map, on which service roads and stands count too. */
  const serviceLayout = asksPaving && { clear: standLayout.clear, servicePaved: pavementMapOf(data).point };
  const footprints = new Map<string, ReturnType<typeof createMovingFootprint>>();

  /** Whether an aircraft can be there. Asked for every metre of its way, so it makes no footprint of its own. */
  function isAircraftClear(model: string, [x, z]: PlanPoint, yaw: number, occupied: readonly Footprint[]): boolean {
    let footprintAt = footprints.get(model);
    if (!footprintAt) footprints.set(model, (footprintAt = createMovingFootprint(model)));
    return standLayout.clear(footprintAt(x, z, Math.cos(yaw), -Math.sin(yaw)), occupied);
  }

  function isActorClear({ kind, point, yaw, checked }: DispatchActorState, occupied: readonly Footprint[]): boolean {
    // Who drew up the way knows the walls better: a second opinion on them held aircraft for good.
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

  /** A stand is of use only when its aircraft and its ground crew can leave it. */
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

  function* canCrewLeave(pushed: GroundPose, model: string, exitSide: -1 | 1): Generator<{ phase: string }, boolean> {
    const crew = planGroundDispatch(pushed, aircraftProfileFor(model), { exitSide });
    for (let time = 0; time <= crew.duration + CREW_STEP_S; time += CREW_STEP_S) {
      const { actors } = sampleGroundDispatch(crew, Math.min(time, crew.duration));
      for (const actor of Object.values(actors)) {
        const clear = isActorClear(actor, NOBODY);
        yield CREW_STEP;
        if (!clear) return false;
      }
    }
    return true;
  }

  function makeRoom(): boolean {
    if (checks.size < MAX_CHECKS) return true;
    const used = new Set([...aircraft()].map(({ routePreparation }) => routePreparation));
    for (const [key, job] of checks) {
      if (job.status === 'pending' || used.has(job)) continue;
      jobs.cancel(key);
      checks.delete(key);
      return true;
    }
    return false;
  }

  function checkedStand(model: string, layout: StandFit, yaw = takeOffYaw()): PreparationJob | false | null {
    const key = `stand:${preparationSignature(model, layout)}|${yaw}`;
    let job = checks.get(key);
    if (!job) {
      if (!makeRoom()) return null;
      job = jobs.request(key, checkStand(layout, model, yaw));
      checks.set(key, job);
    }
    if (job.status === 'pending') return null;
    if (job.value) return job;
    return yaw !== null && checkedStand(model, layout, null); // better to the other end than no aircraft
  }

  return {
    isAircraftClear,
    isActorClear,
    advance: jobs.advance,
    cancel: jobs.cancel,
    /** Looks for the route of one aircraft, under its own key. */
    request: (key: string, layout: StandFit, model: string): PreparationJob =>
      jobs.request(key, planDeparture(layout, model, takeOffYaw(), takeOffRunway())),
    /** The job of a stand that can be left; false when it can't, and null while that isn't known. */
    checkedStand: (model: string, layout: StandFit) => checkedStand(model, layout),
  };
}
