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
  type EligibleGround,
  evaluateObservedGround,
  type GroundObservation,
  type GroundState,
  observedGroundLimits,
} from './observed-ground';
import { createPreparationQueue, LARGEST_BUDGET, MAX_STANDS, pairKey } from './preparation-queue';
import { joinPushbackByCurve, joinPushbackInPlace, pointOf } from './pushback-joins';
import { isSameYaw } from './render-handoff';

/** One step of a modelled movement: a taxi to a stand, or a departure. */
export type GroundMotionSample = Pick<MotionSample, 'point' | 'yaw' | 'speed' | 'parked' | 'blocked' | 'remaining'> &
  Partial<Pick<DepartureSample, 'phase' | 'reverse' | 'finished' | 'pushStopped' | 'groundDispatch'>>;
export type GroundSampler = { sample(dt: number, occupied?: readonly Footprint[]): GroundMotionSample };

type Estimate = { mode: MovementKind; model: string; gate: null; positionKind: 'model_estimated'; atcClearance: false };
export type ContinuationPlan = Estimate & { standRef: string | null; sampler: GroundSampler };
/** Returned while the departure plans for the aircraft are still being prepared. */
type PendingPlan = Estimate & { pending: true };
export type StartedGround = EligibleGround & { modelStartState: GroundState };

type Stands = Pick<KaohsiungStandLayout, 'stands'>;
const ESTIMATE = { gate: null, positionKind: 'model_estimated', atcClearance: false } as const;

function nearestStands({ stands }: Stands, refs: readonly string[], state: GroundState): KaohsiungStand[] {
  const away = ({ center }: KaohsiungStand) => distance(center, pointOf(state));
  return stands
    .filter(({ ref }) => refs.includes(ref))
    .sort((one, other) => away(one) - away(other) || one.ref.localeCompare(other.ref))
    .slice(0, MAX_STANDS);
}

/** Plans a taxi to the nearest free stand. The route must begin in the direction in which the aircraft faces. */
export function planArrival(
  layout: Stands,
  approaches: KaohsiungArrivalRoutes,
  { model, modelStartState: start }: StartedGround,
  occupied: readonly Footprint[],
): ContinuationPlan | null {
  for (const stand of nearestStands(layout, approaches.availableRefs(model), start)) {
    const route = approaches.route(model, stand, start, occupied);
    if (!route || !isSameYaw(approaches.locate(route, 0).yaw, start.yaw)) continue;
    return { ...ESTIMATE, mode: 'arrival', model, standRef: stand.ref, sampler: createTaxiMotion(route, approaches) };
  }
  return null;
}

const typeSignature = ({ model, source_model, model_source }: GroundObservation): string =>
  `${model}:${source_model}:${model_source}`;

/** The departure plans that an aircraft needs: one for each stand in `refs`. */
type Request = { model: string; refs: readonly string[] };
/**
 * Tells in advance whether an aircraft could continue as a simulated departure when its reports end. `departure` is
 * null if not. `stamp` is the time of the aircraft's last report.
 */
type EarlyEvaluation = { stamp: number; signature: string; departure: EligibleGround | null };

/**
 * Prepares departure plans for aircraft whose reports may end soon. Cancels plans that are no longer needed. Keys are
 * aircraft ids in lower case.
 */
export function createDeparturePlanning(
  layout: Stands,
  departures: KaohsiungDepartureRoutes,
  bearing: number,
  clock?: Clock,
) {
  const queue = createPreparationQueue({ departures, clock, maxSteps: LARGEST_BUDGET.steps });
  const prepared = { ...departures, route: queue.take };
  const requestsByAircraft = new Map<string, Request>();
  const earlyEvaluations = new Map<string, EarlyEvaluation>();
  const committed = new Set<string>();
  const requestedPlans = new Map<string, { model: string; ref: string }>();
  const stats = { advances: 0, steps: 0, pending: 0, maxElapsed: 0 };

  const isPending = (model: string, ref: string) => queue.state(model, ref)?.status === 'pending';

  function requestNearestPlans(key: string, model: string, from: GroundState): readonly string[] {
    const nearest = nearestStands(layout, departures.availableRefs(model), from).map(({ ref }) => ref);
    const refs = queue.request(model, nearest);
    requestsByAircraft.set(key, { model, refs });
    for (const ref of refs) requestedPlans.set(pairKey(model, ref), { model, ref });
    return refs;
  }

  const isRequestedByAnyAircraft = (model: string, ref: string) =>
    [...requestsByAircraft.values()].some((request) => request.model === model && request.refs.includes(ref));

  /** Cancels the plans that no aircraft needs any more. */
  function cancelUnneeded(): void {
    stats.pending = 0;
    if (!requestedPlans.size) return;
    for (const [pair, { model, ref }] of requestedPlans) {
      const pending = isPending(model, ref);
      if (pending && isRequestedByAnyAircraft(model, ref)) {
        stats.pending++;
        continue;
      }
      if (pending) queue.cancel(model, ref);
      requestedPlans.delete(pair);
    }
  }

  function forget(key: string): void {
    earlyEvaluations.delete(key);
    committed.delete(key);
    requestsByAircraft.delete(key);
  }

  function evaluateAsIfReportsEnded(flight: GroundObservation, signature: string, now: number): EarlyEvaluation {
    const simulationMayStartAt = Math.max(now, flight.observed_at + observedGroundLimits.gapSeconds);
    const evaluation = evaluateObservedGround({ flight, now: simulationMayStartAt, bearing });
    const isDeparture = evaluation.eligible && evaluation.mode === 'departure';
    return { stamp: flight.observed_at, signature, departure: isDeparture ? evaluation : null };
  }

  return {
    stats,
    beginFrame(suspended: boolean): void {
      if (suspended) {
        requestsByAircraft.clear();
        cancelUnneeded();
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
    lookAhead(key: string, flight: GroundObservation, now: number, suspended: boolean): void {
      let known = earlyEvaluations.get(key);
      if (known && !(flight.observed_at >= known.stamp)) return;
      const signature = typeSignature(flight);
      if (known?.stamp !== flight.observed_at || known.signature !== signature) {
        forget(key);
        earlyEvaluations.set(key, (known = evaluateAsIfReportsEnded(flight, signature, now)));
      }
      const { departure, stamp } = known;
      const isTooOld = now - stamp > observedGroundLimits.startMaxAge;
      if (suspended || committed.has(key) || !departure || isTooOld) requestsByAircraft.delete(key);
      else if (!requestsByAircraft.has(key)) requestNearestPlans(key, departure.model, departure.sourceState);
    },

    answered(key: string, { status, override }: { status: string; override: boolean }): void {
      if (override && status !== 'preparing') committed.add(key);
      if (status !== 'observed' && status !== 'preparing') requestsByAircraft.delete(key);
      cancelUnneeded();
    },

    /** Returns a plan for the aircraft, or a pending one while the departure plans are still being prepared. */
    plan(eligibility: StartedGround, occupied: readonly Footprint[]): ContinuationPlan | PendingPlan | null {
      const { id, model, modelStartState: state } = eligibility;
      const refs = requestNearestPlans(id, model, state);
      if (refs.some((ref) => isPending(model, ref))) return { ...ESTIMATE, mode: 'departure', model, pending: true };
      for (const standRef of refs) {
        const join = joinPushbackInPlace(eligibility, { departures: prepared, standRef, occupied });
        if (join) return join;
      }
      for (const standRef of refs) {
        const plan = queue.take(model, standRef);
        const join = plan && joinPushbackByCurve({ plan, state, geometry: prepared, occupied });
        if (join) return join;
      }
      return null;
    },

    reset(key: string): void {
      forget(key);
      cancelUnneeded();
    },
    prune(now: number): void {
      for (const [key, { stamp }] of earlyEvaluations)
        if (now - stamp >= observedGroundLimits.estimateMaxAge) forget(key);
      cancelUnneeded();
    },
  };
}
