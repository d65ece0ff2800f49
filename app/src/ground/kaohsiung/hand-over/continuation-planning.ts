import type { MovementKind } from '../../../aircraft/motion/aircraft-pose';
import type { DepartureSample } from '../../../aircraft/motion/ground/departure-motion';
import { createTaxiMotion, type MotionSample } from '../../../aircraft/motion/ground/taxi-motion';
import type { Footprint } from '../../../aircraft/placement/footprints';
import { distance } from '../../../core/plan';
import type { Clock } from '../../routing/search';
import type { KaohsiungStand, KaohsiungStandLayout } from '../layout/stand-layout';
import type { KaohsiungArrivalRoutes } from '../routes/arrival-routes';
import type { KaohsiungDepartureRoutes } from '../routes/departure-routes';
import {
  copyReportedType,
  evaluateObservedGround,
  type GroundObservation,
  type GroundState,
  isSameReportedType,
  observedGroundLimits,
  type ReportedType,
  type SimulatableMovement,
} from './observed-ground';
import { createPreparationQueue, LARGEST_BUDGET, MAX_STANDS } from './preparation-queue';
import { joinPushbackByCurve, joinPushbackInPlace, pointOf } from './pushback-joins';
import { isSameYaw } from './render-handoff';

/** One step of a modelled movement: a taxi to a stand, or a departure. */
export type GroundMotionSample = Pick<MotionSample, 'point' | 'yaw' | 'speed' | 'parked' | 'blocked' | 'remaining'> &
  Partial<Pick<DepartureSample, 'phase' | 'reverse' | 'finished' | 'pushStopped' | 'groundDispatch'>>;
export type GroundSampler = { sample(dt: number, occupied?: readonly Footprint[]): GroundMotionSample };

type Estimate = { mode: MovementKind; model: string; gate: null; positionKind: 'model_estimated'; atcClearance: false };
/** How the simulation moves an aircraft after its last report. */
export type ContinuationPlan = Estimate & { standRef: string | null; sampler: GroundSampler };
/** Takes the place of a plan while the departure plans for an aircraft are still being prepared. */
type PlanInPreparation = Estimate & { pending: true };

/** A reported movement with the pose from which the simulation continues it. */
export type MovementToContinue = SimulatableMovement & { modelStartState: GroundState };

const MARKED_AS_ESTIMATE = { gate: null, positionKind: 'model_estimated', atcClearance: false } as const;

type Stands = Pick<KaohsiungStandLayout, 'stands'>;

/** Returns those of the stands named in `refs` that are nearest to an aircraft, the nearest first. */
function nearestStands({ stands }: Stands, refs: readonly string[], aircraft: GroundState): KaohsiungStand[] {
  const distanceTo = ({ center }: KaohsiungStand) => distance(center, pointOf(aircraft));
  return stands
    .filter(({ ref }) => refs.includes(ref))
    .sort((one, other) => distanceTo(one) - distanceTo(other) || one.ref.localeCompare(other.ref))
    .slice(0, MAX_STANDS);
}

/** Plans a taxi to the nearest free stand. The route must begin in the direction in which the aircraft faces. */
export function planArrival(
  layout: Stands,
  arrivalRoutes: KaohsiungArrivalRoutes,
  { model, modelStartState: start }: MovementToContinue,
  occupied: readonly Footprint[],
): ContinuationPlan | null {
  for (const stand of nearestStands(layout, arrivalRoutes.availableRefs(model), start)) {
    const route = arrivalRoutes.route(model, stand, start, occupied);
    if (!route || !isSameYaw(arrivalRoutes.locate(route, 0).yaw, start.yaw)) continue;
    return {
      ...MARKED_AS_ESTIMATE,
      mode: 'arrival',
      model,
      standRef: stand.ref,
      sampler: createTaxiMotion(route, arrivalRoutes),
    };
  }
  return null;
}

/**
 * A request for departure plans of an aircraft: one plan for each stand near it, because it is not known yet from which
 * stand it is being pushed back.
 */
type PlanRequest = { model: string; refs: readonly string[] };
/** What the simulation would do with an aircraft if its latest report were the last one. */
type LastReportEvaluation = {
  /** Time of the report. */
  observedAt: number;
  /** What the report says about the type of the aircraft. */
  reportedType: ReportedType;
  /** The departure that the simulation continues if no newer report comes. Null if the aircraft is not departing. */
  simulatableDeparture: SimulatableMovement | null;
};

/**
 * Prepares departure plans for aircraft whose reports may end soon. Cancels plans that are no longer needed. Aircraft
 * ids are in lower case.
 */
export function createDeparturePlanning(
  layout: Stands,
  departures: KaohsiungDepartureRoutes,
  bearing: number,
  clock?: Clock,
) {
  const queue = createPreparationQueue({ departures, clock, maxSteps: LARGEST_BUDGET.steps });
  const prepared = { ...departures, route: queue.take };
  const requestsByAircraft = new Map<string, PlanRequest>();
  const evaluations = new Map<string, LastReportEvaluation>();
  /** Aircraft whose movement is already simulated. They need no other plans. */
  const simulatedAircraft = new Set<string>();
  const stats = { advances: 0, steps: 0, pending: 0, maxElapsed: 0 };

  const isPending = (model: string, ref: string) => queue.state(model, ref)?.status === 'pending';

  /** Requests plans for departures from the stands near an aircraft. Returns these stands. */
  function requestDeparturePlans(aircraftId: string, model: string, from: GroundState): readonly string[] {
    const nearestRefs = nearestStands(layout, departures.availableRefs(model), from).map(({ ref }) => ref);
    const requestedRefs = queue.request(model, nearestRefs);
    requestsByAircraft.set(aircraftId, { model, refs: requestedRefs });
    return requestedRefs;
  }

  const isRequestedByAnyAircraft = (model: string, ref: string) =>
    [...requestsByAircraft.values()].some((request) => request.model === model && request.refs.includes(ref));

  function cancelUnneededPlans(): void {
    queue.cancelAllExcept(isRequestedByAnyAircraft);
    stats.pending = queue.pendingCount;
  }

  function forget(aircraftId: string): void {
    evaluations.delete(aircraftId);
    simulatedAircraft.delete(aircraftId);
    requestsByAircraft.delete(aircraftId);
  }

  /**
   * Returns the departure that the simulation would continue if no newer report comes. Null if there is none. The
   * simulation would start when the report is `gapSeconds` old, so the report is evaluated for that moment.
   */
  function findSimulatableDeparture(flight: GroundObservation, now: number): SimulatableMovement | null {
    const simulationStartsAt = Math.max(now, flight.observed_at + observedGroundLimits.gapSeconds);
    const movement = evaluateObservedGround({ flight, now: simulationStartsAt, bearing });
    return movement.eligible && movement.mode === 'departure' ? movement : null;
  }

  /** Returns the stored evaluation of a report, or evaluates the report if it is new. */
  function findOrCreateEvaluation(aircraftId: string, flight: GroundObservation, now: number): LastReportEvaluation {
    const stored = evaluations.get(aircraftId);
    const isSameReport = stored?.observedAt === flight.observed_at && isSameReportedType(stored.reportedType, flight);
    if (stored && isSameReport) return stored;
    forget(aircraftId);
    const evaluation: LastReportEvaluation = {
      observedAt: flight.observed_at,
      reportedType: copyReportedType(flight),
      simulatableDeparture: findSimulatableDeparture(flight, now),
    };
    evaluations.set(aircraftId, evaluation);
    return evaluation;
  }

  return {
    stats,
    beginFrame(suspended: boolean): void {
      if (suspended) {
        requestsByAircraft.clear();
        cancelUnneededPlans();
        return;
      }
      const { steps, pending, elapsed } = queue.advance();
      stats.advances++;
      stats.steps += steps;
      stats.pending = pending;
      stats.maxElapsed = Math.max(stats.maxElapsed, elapsed);
    },

    /**
     * Requests departure plans for an aircraft that is still reported. When the reports end, the plans are then ready.
     */
    prepareDeparture(aircraftId: string, flight: GroundObservation, now: number, suspended: boolean): void {
      const latestObservedAt = evaluations.get(aircraftId)?.observedAt ?? -Infinity;
      const isOlderReport = flight.observed_at < latestObservedAt;
      if (isOlderReport) return;

      const { simulatableDeparture: departure, observedAt } = findOrCreateEvaluation(aircraftId, flight, now);
      const isTooOld = now - observedAt > observedGroundLimits.startMaxAge;
      const needsPlans = departure !== null && !isTooOld && !suspended && !simulatedAircraft.has(aircraftId);
      if (!needsPlans) {
        requestsByAircraft.delete(aircraftId);
        return;
      }
      const hasRequestedPlans = requestsByAircraft.has(aircraftId);
      if (!hasRequestedPlans) requestDeparturePlans(aircraftId, departure.model, departure.sourceState);
    },

    /**
     * Must be called with the new state of an aircraft after each update. Drops the aircraft's request for departure
     * plans if it needs none any more.
     */
    handleState(aircraftId: string, { status, override }: { status: string; override: boolean }): void {
      const mayNeedPlan = status === 'observed' || status === 'preparing';
      const isSimulated = override && status !== 'preparing';
      if (isSimulated) simulatedAircraft.add(aircraftId);
      if (!mayNeedPlan) requestsByAircraft.delete(aircraftId);
      cancelUnneededPlans();
    },

    /** Returns a plan for an aircraft that is being pushed back. Null if there is none. */
    plan(movement: MovementToContinue, occupied: readonly Footprint[]): ContinuationPlan | PlanInPreparation | null {
      const { id, model, modelStartState: state } = movement;
      const refs = requestDeparturePlans(id, model, state);
      const isStillPreparing = refs.some((ref) => isPending(model, ref));
      if (isStillPreparing) return { ...MARKED_AS_ESTIMATE, mode: 'departure', model, pending: true };

      for (const standRef of refs) {
        const join = joinPushbackInPlace(movement, { departures: prepared, standRef, occupied });
        if (join) return join;
      }
      for (const standRef of refs) {
        const plan = queue.take(model, standRef);
        if (!plan) continue;
        const join = joinPushbackByCurve({ plan, state, geometry: prepared, occupied });
        if (join) return join;
      }
      return null;
    },

    reset(aircraftId: string): void {
      forget(aircraftId);
      cancelUnneededPlans();
    },
    prune(now: number): void {
      for (const [aircraftId, { observedAt }] of evaluations) {
        if (now - observedAt >= observedGroundLimits.estimateMaxAge) forget(aircraftId);
      }
      cancelUnneededPlans();
    },
  };
}
