import { type AircraftPose, createAircraftPose, type MovementKind } from '../../../aircraft/motion/aircraft-pose';
import { clampTimeStep, isNumber, KMH_PER_MPS } from '../../../aircraft/motion/motion-units';
import type { Footprint } from '../../../aircraft/placement/footprints';
import { distance, type WritablePoint } from '../../../core/plan';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import type { Clock } from '../../routing/search';
import { type KaohsiungStandLayout, NO_FOOTPRINTS } from '../layout/stand-layout';
import type { KaohsiungArrivalRoutes } from '../routes/arrival-routes';
import type { KaohsiungDepartureRoutes } from '../routes/departure-routes';
import {
  type ContinuationPlan,
  createDeparturePlanning,
  type GroundMotionSample,
  planArrival,
  type StartedGround,
} from './continuation-planning';
import {
  evaluateObservedGround,
  type GroundObservation,
  type GroundRefusal,
  type GroundSample,
  type GroundState,
  isKaohsiungObservedGroundEnabled,
  isScenePoint,
  observedGroundLimits as limits,
  MAX_SPEED_MPS,
  STANDING_KMH,
  validateGroundObservation,
} from './observed-ground';
import { isModelEstimate } from './preparation-queue';
import { pointOf } from './pushback-joins';
import { isSameYaw, isSurelyClear, resolveRenderHandoff, SAME_POSE } from './render-handoff';

type ContinuationReason =
  | GroundRefusal
  | 'preparation-suspended'
  | 'route-unavailable'
  | 'unsafe-render-handoff'
  | 'planner-error'
  | 'route-start-mismatch'
  | 'invalid-model-plan'
  | 'sampler-error'
  | 'invalid-sampled-motion'
  | 'estimate-expired'
  | 'clock-rollback'
  | 'new-observation'
  | 'model-provenance-changed';

export type GroundContinuationState = {
  id: string;
  status: 'observed' | 'last-observed' | 'invalid' | 'preparing' | 'estimated' | 'blocked' | 'holding' | 'parked';
  /** Why the movement is not estimated. */
  reason: ContinuationReason | null;
  /** Whether the aircraft must be drawn at the estimated `pose` instead of its reported position. */
  override: boolean;
  positionKind?: 'observed' | 'last_observed' | 'model_estimated';
  observedAt?: number;
  mode?: MovementKind;
  standRef?: string | null;
  gate?: null;
  /** The estimated pose. The next call of `update` overwrites it. */
  pose?: AircraftPose;
};

type ContinuationStep = {
  flight: GroundObservation;
  /** Page clock, seconds. */
  now: number;
  dt?: number;
  /** The other aircraft on the ground. */
  occupied?: readonly Footprint[];
  /** How the aircraft is drawn now. */
  renderStart?: AircraftPose | null;
};

export type GroundContinuation = NonNullable<ReturnType<typeof createGroundContinuation>>;
type GroundObservationSnapshot = GroundObservation;

type ContinuationEntry = {
  source: GroundObservationSnapshot;
  lastNow: number;
  attempts: number;
  nextAttempt: number;
  active: ContinuationPlan | null;
  /** Where the aircraft waits while its departure is being prepared. */
  pending: GroundState | null;
  lastFailure: ContinuationReason | null;
  /** A copy of the last sample, because each step overwrites the original. */
  lastSample: { point: WritablePoint; speed: number; reverse: boolean };
  pose: AircraftPose;
};

const SAMPLES_KEPT = 16;
const STANDING_FRESH_S = 60;
const CLOCK_BACK_S = 1;
/** Tolerances for a sample: the first two in metres, the others in m/s. */
const TOLERANCE = { moveM: 0.04, backwardsM: 0.02, limit: 1e-6, start: 0.2, maxSpeedToChangeGear: 0.05 };
const WAITING = '地面等候（模型估算）';

function copyGroundSample(sample: GroundSample): GroundSample {
  const { position, observed_at, on_ground, heading, track, speed_kmh, vertical_rate } = sample;
  const { predicted, inferredGround, inferredArrival, position_kind } = sample;
  const motion = { observed_at, on_ground, heading, track, speed_kmh, vertical_rate };
  return { position: [...position], ...motion, predicted, inferredGround, inferredArrival, position_kind };
}

function snapshotGroundObservation(flight: GroundObservation): GroundObservationSnapshot {
  const { id, model, source_model, model_source, lastAirborne } = flight;
  const history = (flight.history ?? []).filter(({ position }) => isScenePoint(position)).slice(-SAMPLES_KEPT);
  return {
    id: id.toLowerCase(),
    model,
    source_model,
    model_source,
    lastAirborne,
    ...copyGroundSample(flight),
    history: history.map(copyGroundSample),
  };
}

const createEntry = (source: GroundObservationSnapshot, now: number): ContinuationEntry => ({
  source,
  lastNow: now,
  attempts: 0,
  nextAttempt: 0,
  active: null,
  pending: null,
  lastFailure: null,
  lastSample: { point: [0, 0], speed: 0, reverse: false },
  pose: { ...createAircraftPose(), ground: true, inferredGround: true },
});

const isSameType = (one: GroundObservation, other: GroundObservation): boolean =>
  one.model === other.model && one.source_model === other.source_model && one.model_source === other.model_source;

/**
 * Moves aircraft at Kaohsiung whose reports have ended on the ground: arrivals taxi to a stand, and departures finish
 * their pushback and taxi to a holding point. Returns null on pages that do not allow it.
 */
export function createGroundContinuation({
  data,
  preview,
  layout,
  approaches,
  departures = null,
  clock,
}: {
  data: Pick<AirportSceneData, 'meta' | 'capabilities'>;
  preview: boolean;
  layout: Pick<KaohsiungStandLayout, 'stands'> | null;
  approaches: KaohsiungArrivalRoutes | null;
  departures?: KaohsiungDepartureRoutes | null;
  clock?: Clock;
}) {
  if (!isKaohsiungObservedGroundEnabled(data, preview) || !layout || !approaches) return null;
  const { bearing } = data.meta;
  const { clear } = approaches;
  const preparation = departures && createDeparturePlanning(layout, departures, bearing, clock);
  const entries = new Map<string, ContinuationEntry>();
  let suspended = false;

  const planFor = (eligibility: StartedGround, occupied: readonly Footprint[]) =>
    eligibility.mode === 'arrival'
      ? planArrival(layout, approaches, eligibility, occupied)
      : preparation?.plan(eligibility, occupied);

  const isKnownStand = (standRef: string | null) =>
    standRef === null || layout.stands.some(({ ref }) => ref === standRef);

  function isPlausibleAndClear(
    { mode, model }: ContinuationPlan,
    sample: GroundMotionSample,
    occupied: readonly Footprint[],
  ) {
    const { point, yaw, speed, reverse, parked, finished } = sample;
    const limit = mode === 'arrival' ? MAX_SPEED_MPS.arrival : reverse ? MAX_SPEED_MPS.pushback : MAX_SPEED_MPS.taxiOut;
    if (!isNumber(point?.[0]) || !isNumber(point[1]) || !isNumber(yaw)) return false;
    const isSpeedPossible = speed >= 0 && speed <= limit + TOLERANCE.limit;
    const arrivesInReverse = mode === 'arrival' && reverse;
    const movesAfterItsEnd = (parked || finished) && speed !== 0;
    if (!isSpeedPossible || arrivesInReverse || movesAfterItsEnd) return false;
    return isSurelyClear(clear, model, point, yaw, occupied);
  }

  /**
   * Looks for a plan that begins where the aircraft is drawn now. Each call counts as an attempt, except while
   * departure plans are still being prepared.
   */
  function startPlan(entry: ContinuationEntry, { now, renderStart, occupied = NO_FOOTPRINTS }: ContinuationStep) {
    const found = evaluateObservedGround({ flight: entry.source, now, bearing });
    const pendingPose = entry.pending;
    entry.pending = null;
    if (!found.eligible) return observedState(entry, now, found.reason);
    if (suspended) return observedState(entry, now, 'preparation-suspended');
    if (entry.attempts >= limits.maxAttempts || now < entry.nextAttempt) {
      return observedState(entry, now, entry.lastFailure ?? 'route-unavailable');
    }
    const countAttempt = () => {
      entry.attempts++;
      entry.nextAttempt = now + limits.retrySeconds;
    };
    const fail = (reason: ContinuationReason) => {
      countAttempt();
      return observedState(entry, now, (entry.lastFailure = reason));
    };

    const start = pendingPose ?? resolveRenderHandoff(found, renderStart, clear, occupied);
    if (
      !start ||
      (pendingPose && !isSurelyClear(clear, found.model, pointOf(pendingPose), pendingPose.yaw, occupied))
    ) {
      return fail('unsafe-render-handoff');
    }
    try {
      const plan = planFor({ ...found, modelStartState: start }, occupied);
      if (!plan) return fail('route-unavailable');
      if (plan.model !== found.model || plan.mode !== found.mode || !isModelEstimate(plan)) {
        return fail('invalid-model-plan');
      }
      if ('pending' in plan) return preparingState(entry, now, start);
      if (!isKnownStand(plan.standRef)) return fail('invalid-model-plan');
      const first = plan.sampler.sample(0, occupied);
      if (!isPlausibleAndClear(plan, first, occupied) || !beginsAt(first, start)) return fail('route-start-mismatch');
      countAttempt();
      entry.active = plan;
      return plannedState(entry, now, plan, first);
    } catch (cause) {
      console.warn('No way over the ground could be planned', cause);
      return fail('planner-error');
    }
  }

  function continuePlan(entry: ContinuationEntry, plan: ContinuationPlan, step: number, frame: ContinuationStep) {
    const { now, occupied = NO_FOOTPRINTS } = frame;
    try {
      const sample = plan.sampler.sample(step, occupied);
      if (
        isPlausibleAndClear(plan, sample, occupied) &&
        isPlausibleNextSample(entry.lastSample, sample, plan.mode, step)
      ) {
        return plannedState(entry, now, plan, sample);
      }
      return giveUp(entry, now, 'invalid-sampled-motion');
    } catch (cause) {
      console.warn('A movement over the ground failed', cause);
      return giveUp(entry, now, 'sampler-error');
    }
  }

  function stateOf(key: string, frame: ContinuationStep): GroundContinuationState {
    const { flight, now, dt = 0 } = frame;
    const known = entries.get(key);
    const fault = validateGroundObservation(flight, now);
    if (fault) {
      return known ? giveUp(known, now, fault) : { id: flight?.id, status: 'invalid', reason: fault, override: false };
    }
    preparation?.lookAhead(key, flight, now, suspended);

    let entry = known;
    if (!entry || flight.observed_at > entry.source.observed_at) {
      entries.set(key, (entry = createEntry(snapshotGroundObservation(flight), now)));
      if (known) return observedState(entry, now, 'new-observation');
    } else if (flight.observed_at === entry.source.observed_at && !isSameType(flight, entry.source)) {
      const { model, source_model, model_source } = flight;
      entry = createEntry({ ...entry.source, model, source_model, model_source }, now);
      entries.set(key, entry);
      return giveUp(entry, now, 'model-provenance-changed');
    }

    const passed = now - entry.lastNow;
    entry.lastNow = now;
    if (passed < -CLOCK_BACK_S) return giveUp(entry, now, 'clock-rollback');
    if (now - entry.source.observed_at >= limits.estimateMaxAge) return giveUp(entry, now, 'estimate-expired');
    if (!entry.active) return startPlan(entry, frame);
    return continuePlan(entry, entry.active, clampTimeStep(Math.min(isNumber(dt) ? dt : 0, passed)), frame);
  }

  return {
    /** Must be called in each frame before `update`. While the page is hidden, no plans are prepared. */
    beginFrame({ visible = true }: { visible?: boolean } = {}): void {
      suspended = preparation !== null && !visible;
      preparation?.beginFrame(suspended);
    },
    update(frame: ContinuationStep): GroundContinuationState {
      const key = typeof frame.flight?.id === 'string' ? frame.flight.id.toLowerCase() : '';
      const state = stateOf(key, frame);
      preparation?.answered(key, state);
      return state;
    },
    reset(id: string): void {
      entries.delete(id.toLowerCase());
      preparation?.reset(id.toLowerCase());
    },
    prune(now: number): void {
      for (const [key, { source }] of entries)
        if (now - source.observed_at >= limits.estimateMaxAge) entries.delete(key);
      preparation?.prune(now);
    },
    get preparationStats() {
      return preparation && { ...preparation.stats };
    },
    get preparationPending() {
      return preparation?.stats.pending ?? 0;
    },
    get size() {
      return entries.size;
    },
  };
}

// ── Checks of a sample ──

const beginsAt = ({ point, yaw, speed }: GroundMotionSample, start: GroundState): boolean =>
  distance(point, pointOf(start)) <= SAME_POSE.placeM &&
  isSameYaw(yaw, start.yaw) &&
  Math.abs(speed - start.speed / KMH_PER_MPS) <= TOLERANCE.start;

/**
 * Whether an aircraft can have moved from the last sample to this one: not too far, not sideways, and with a change of
 * direction only at a standstill.
 */
function isPlausibleNextSample(
  last: ContinuationEntry['lastSample'],
  sample: GroundMotionSample,
  mode: MovementKind,
  step: number,
) {
  const { point, yaw, reverse = false } = sample;
  const dx = point[0] - last.point[0];
  const dz = point[1] - last.point[1];
  const maxSpeedMps = mode === 'arrival' ? MAX_SPEED_MPS.arrival : MAX_SPEED_MPS.taxiOut;
  const metresInDrivingDirection = (dx * Math.cos(yaw) - dz * Math.sin(yaw)) * (reverse ? -1 : 1);
  return (
    Math.hypot(dx, dz) <= maxSpeedMps * step + TOLERANCE.moveM &&
    metresInDrivingDirection >= -TOLERANCE.backwardsM &&
    (reverse === last.reverse || last.speed <= TOLERANCE.maxSpeedToChangeGear)
  );
}

// ── Results ──

function observedState(
  { source }: ContinuationEntry,
  now: number,
  reason: ContinuationReason,
): GroundContinuationState {
  const { id, observed_at: observedAt, on_ground, speed_kmh } = source;
  const isStandingStill = on_ground && isNumber(speed_kmh) && speed_kmh <= STANDING_KMH;
  const isFresh = now - observedAt < (isStandingStill ? STANDING_FRESH_S : limits.gapSeconds);
  const positionKind = isFresh ? 'observed' : 'last_observed';
  return { id, status: isFresh ? 'observed' : 'last-observed', reason, override: false, positionKind, observedAt };
}

/** Ends the estimate of an aircraft. A new one starts only after a new report. */
function giveUp(entry: ContinuationEntry, now: number, reason: ContinuationReason): GroundContinuationState {
  entry.active = entry.pending = null;
  entry.attempts = limits.maxAttempts;
  return observedState(entry, now, reason);
}

function preparingState(entry: ContinuationEntry, now: number, start: GroundState): GroundContinuationState {
  entry.pending = start;
  const waits = { point: pointOf(start), yaw: start.yaw, speed: 0, phase: WAITING };
  return createEstimatedState(entry, now, 'preparing', { mode: 'departure', standRef: null }, waits);
}

function plannedState(entry: ContinuationEntry, now: number, plan: ContinuationPlan, sample: GroundMotionSample) {
  const { lastSample } = entry;
  const { point, speed, reverse = false, parked, finished, blocked } = sample;
  lastSample.point[0] = point[0];
  lastSample.point[1] = point[1];
  lastSample.speed = speed;
  lastSample.reverse = reverse;
  const status = parked ? 'parked' : finished ? 'holding' : blocked ? 'blocked' : 'estimated';
  return createEstimatedState(entry, now, status, plan, sample);
}

function createEstimatedState(
  { source, pose }: ContinuationEntry,
  now: number,
  status: GroundContinuationState['status'],
  { mode, standRef }: Pick<ContinuationPlan, 'mode' | 'standRef'>,
  sample: Omit<GroundMotionSample, 'parked' | 'blocked' | 'remaining'>,
): GroundContinuationState {
  pose.position[0] = sample.point[0];
  pose.position[1] = source.position[1];
  pose.position[2] = sample.point[1];
  pose.yaw = sample.yaw;
  pose.speed = sample.speed * KMH_PER_MPS;
  pose.time = now;
  pose.phase = sample.phase;
  pose.reverse = sample.reverse ?? false;
  pose.groundDispatch = sample.groundDispatch;
  return {
    id: source.id,
    status,
    reason: null,
    override: true,
    positionKind: 'model_estimated',
    observedAt: source.observed_at,
    mode,
    standRef,
    gate: null,
    pose,
  };
}
