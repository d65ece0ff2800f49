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
  type MovementToContinue,
  planArrival,
} from './continuation-planning';
import {
  copyReportedType,
  evaluateObservedGround,
  type GroundObservation,
  type GroundRefusal,
  type GroundSample,
  type GroundState,
  isKaohsiungObservedGroundEnabled,
  isSameReportedType,
  isScenePoint,
  MAX_SPEED_MPS,
  observedGroundLimits,
  type SimulatableMovement,
  STANDING_KMH,
  validateGroundObservation,
} from './observed-ground';
import { isMarkedAsEstimate } from './preparation-queue';
import { pointOf } from './pushback-joins';
import { isKnownToBeClear, isSameYaw, resolveRenderHandoff, SAME_POSE } from './render-handoff';

type ReasonNotSimulated =
  | GroundRefusal
  | 'preparation-suspended'
  | 'route-unavailable'
  /**
   * The simulation cannot start where the aircraft is drawn: the last report does not fit that pose, or something is in
   * the way there.
   */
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
  /** Why the aircraft is not simulated. Null if it is. */
  reason: ReasonNotSimulated | null;
  /** Whether the aircraft must be drawn at the estimated `pose` instead of its reported position. */
  override: boolean;
  positionKind?: 'observed' | 'last_observed' | 'model_estimated';
  observedAt?: number;
  mode?: MovementKind;
  standRef?: string | null;
  gate?: null;
  /** The pose at which the simulation shows the aircraft now. The next call of `update` overwrites it. */
  pose?: AircraftPose;
};

/** What is known about an aircraft in a frame. */
type AircraftFrame = {
  flight: GroundObservation;
  /** Time of the page clock, in Unix seconds. */
  now: number;
  dt?: number;
  /** The other aircraft on the ground. */
  occupied?: readonly Footprint[];
  /** The pose at which the aircraft is drawn now. A simulation starts there. */
  renderStart?: AircraftPose | null;
};

export type GroundContinuation = NonNullable<ReturnType<typeof createGroundContinuation>>;
type GroundObservationSnapshot = GroundObservation;

/** An aircraft that is simulated, or may be simulated soon. */
type ContinuationEntry = {
  /** The last report. */
  source: GroundObservationSnapshot;
  /** Time of the last update. */
  lastNow: number;
  /** Number of attempts to find a plan since the aircraft's last position report. */
  attempts: number;
  /** Earliest time of the next attempt. */
  nextAttempt: number;
  /** The plan that the aircraft follows. Null while it has none. */
  active: ContinuationPlan | null;
  /** Where the aircraft waits while its departure plan is being prepared. Null if it does not wait. */
  pending: GroundState | null;
  lastFailure: ReasonNotSimulated | null;
  /** A copy of the last sample of the plan, because each step overwrites the original. */
  lastSample: { point: WritablePoint; speed: number; reverse: boolean };
  /** The pose at which the simulation shows the aircraft now. */
  pose: AircraftPose;
};

const SAMPLES_KEPT = 16;
/** Age up to which the report of a standing aircraft counts as fresh. */
const STANDING_FRESH_S = 60;
/** If the page clock goes back by more than this, the simulation of an aircraft ends. */
const CLOCK_BACK_S = 1;
/** Tolerances for the samples of a plan. */
const TOLERANCE = {
  /** How far an aircraft may move beyond what its maximum speed allows. */
  moveM: 0.04,
  /** How far an aircraft may move against its driving direction. */
  backwardsM: 0.02,
  /** How far the speed may be above the maximum. */
  aboveMaxMps: 1e-6,
  /** Maximum difference between the speed of the plan's first sample and that of the aircraft at this moment. */
  atStartMps: 0.2,
};
/** An aircraft may change between forwards and reverse only up to this speed. */
const MAX_SPEED_TO_REVERSE_MPS = 0.05;
const WAITING = '地面等候（模型估算）';

const copyGroundSample = (sample: GroundSample): GroundSample => ({
  position: [...sample.position],
  observed_at: sample.observed_at,
  on_ground: sample.on_ground,
  heading: sample.heading,
  track: sample.track,
  speed_kmh: sample.speed_kmh,
  vertical_rate: sample.vertical_rate,
  predicted: sample.predicted,
  inferredGround: sample.inferredGround,
  inferredArrival: sample.inferredArrival,
  position_kind: sample.position_kind,
});

/** Copies a report, because the traffic layer overwrites it with the next one. */
function snapshotGroundObservation(flight: GroundObservation): GroundObservationSnapshot {
  const validSamples = (flight.history ?? []).filter(({ position }) => isScenePoint(position));
  return {
    ...copyGroundSample(flight),
    ...copyReportedType(flight),
    id: flight.id.toLowerCase(),
    lastAirborne: flight.lastAirborne,
    history: validSamples.slice(-SAMPLES_KEPT).map(copyGroundSample),
  };
}

function compareWithLastReport(
  flight: GroundObservation,
  lastReport: GroundObservationSnapshot,
): 'newer report' | 'same report with another aircraft type' | 'nothing new' {
  if (flight.observed_at > lastReport.observed_at) return 'newer report';
  const isSameReport = flight.observed_at === lastReport.observed_at;
  const hasTypeChanged = isSameReport && !isSameReportedType(flight, lastReport);
  return hasTypeChanged ? 'same report with another aircraft type' : 'nothing new';
}

/**
 * Simulates how aircraft at Kaohsiung move on when their position reports stop while they are on the ground: arrivals
 * taxi to a stand, and departures finish their pushback and taxi to a holding point. Returns null on pages without this
 * simulation.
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
  const { stands } = layout;
  const { clear: isClear } = approaches;
  const departurePlanning = departures && createDeparturePlanning(layout, departures, bearing, clock);
  const entries = new Map<string, ContinuationEntry>();
  let isPreparationSuspended = false;

  const planMovement = (movement: MovementToContinue, occupied: readonly Footprint[]) =>
    movement.mode === 'arrival'
      ? planArrival(layout, approaches, movement, occupied)
      : departurePlanning?.plan(movement, occupied);

  /**
   * Whether a plan can be used for a movement: it has the movement's aircraft type and kind (arrival or departure), and
   * is marked as an estimate. If it leads to or from a stand, Kaohsiung must have that stand.
   */
  function isValidPlanFor(movement: MovementToContinue, plan: ContinuationPlan): boolean {
    const isForMovement = plan.model === movement.model && plan.mode === movement.mode;
    const isStandKnown = plan.standRef === null || stands.some(({ ref }) => ref === plan.standRef);
    return isForMovement && isStandKnown && isMarkedAsEstimate(plan);
  }

  /** Whether `sample`, the next step of a plan, is plausible, and the aircraft would touch nothing there. */
  const isPlausibleAndClear = (plan: ContinuationPlan, sample: GroundMotionSample, occupied: readonly Footprint[]) =>
    isPlausibleSample(plan.mode, sample) && isKnownToBeClear(isClear, plan.model, sample.point, sample.yaw, occupied);

  /** Returns why the page may not look for a plan now. Null if it may. */
  function findReasonToWait(entry: ContinuationEntry, now: number): ReasonNotSimulated | null {
    if (isPreparationSuspended) return 'preparation-suspended';
    const mayTryNow = entry.attempts < observedGroundLimits.maxAttempts && now >= entry.nextAttempt;
    return mayTryNow ? null : (entry.lastFailure ?? 'route-unavailable');
  }

  /**
   * Returns the pose at which a plan must begin: the one at which the aircraft waits for its departure plan, or else
   * the one at which it is drawn. Null if the aircraft cannot be there.
   */
  function findPlanStart(
    movement: SimulatableMovement,
    waitingPose: GroundState | null,
    drawnPose: AircraftPose | null | undefined,
    occupied: readonly Footprint[],
  ): GroundState | null {
    if (!waitingPose) return resolveRenderHandoff(movement, drawnPose, isClear, occupied);
    const { model } = movement;
    const isStillClear = isKnownToBeClear(isClear, model, pointOf(waitingPose), waitingPose.yaw, occupied);
    return isStillClear ? waitingPose : null;
  }

  /**
   * Starts to simulate an aircraft where it is drawn now, if a plan for it can be found. Each search for a plan counts
   * as an attempt, except while departure plans are still being prepared.
   */
  function tryToStartSimulation(entry: ContinuationEntry, frame: AircraftFrame): GroundContinuationState {
    const { now, renderStart: drawnPose, occupied = NO_FOOTPRINTS } = frame;
    const { source: lastReport, pending: waitingPose } = entry;
    const movement = evaluateObservedGround({ flight: lastReport, now, bearing });
    if (!movement.eligible) return fallBackToReportedPose(entry, now, movement.reason);
    const reasonToWait = findReasonToWait(entry, now);
    if (reasonToWait) return fallBackToReportedPose(entry, now, reasonToWait);
    const start = findPlanStart(movement, waitingPose, drawnPose, occupied);
    if (!start) return failAttempt(entry, now, 'unsafe-render-handoff');
    try {
      return planAndStart(entry, { ...movement, modelStartState: start }, now, occupied);
    } catch (cause) {
      console.warn('No way over the ground could be planned', cause);
      return failAttempt(entry, now, 'planner-error');
    }
  }

  function planAndStart(
    entry: ContinuationEntry,
    movement: MovementToContinue,
    now: number,
    occupied: readonly Footprint[],
  ): GroundContinuationState {
    const { modelStartState: start } = movement;
    const plan = planMovement(movement, occupied);
    if (!plan) return failAttempt(entry, now, 'route-unavailable');
    const isStillPreparing = 'pending' in plan;
    if (isStillPreparing) return holdUntilDepartureIsPlanned(entry, now, start);
    if (!isValidPlanFor(movement, plan)) return failAttempt(entry, now, 'invalid-model-plan');

    const firstSample = plan.sampler.sample(0, occupied);
    const canStart = isPlausibleAndClear(plan, firstSample, occupied) && beginsAt(firstSample, start);
    if (!canStart) return failAttempt(entry, now, 'route-start-mismatch');
    countAttempt(entry, now);
    entry.pending = null;
    entry.active = plan;
    return moveToSample(entry, now, plan, firstSample);
  }

  /** Moves a simulated aircraft by one step. Ends the simulation if the step is not possible. */
  function followPlan(
    entry: ContinuationEntry,
    plan: ContinuationPlan,
    stepS: number,
    { now, occupied = NO_FOOTPRINTS }: AircraftFrame,
  ): GroundContinuationState {
    try {
      const sample = plan.sampler.sample(stepS, occupied);
      const isPossible =
        isPlausibleAndClear(plan, sample, occupied) &&
        isPlausibleNextSample(entry.lastSample, sample, plan.mode, stepS);
      return isPossible ? moveToSample(entry, now, plan, sample) : stopSimulating(entry, now, 'invalid-sampled-motion');
    } catch (cause) {
      console.warn('A movement over the ground failed', cause);
      return stopSimulating(entry, now, 'sampler-error');
    }
  }

  /** Stores the newest report of an aircraft. Discards all plans that were based on older reports. */
  function createEntryForReport(lastReport: GroundObservationSnapshot, now: number): ContinuationEntry {
    const entry: ContinuationEntry = {
      source: lastReport,
      lastNow: now,
      attempts: 0,
      nextAttempt: 0,
      active: null,
      pending: null,
      lastFailure: null,
      lastSample: { point: [0, 0], speed: 0, reverse: false },
      pose: { ...createAircraftPose(), ground: true, inferredGround: true },
    };
    entries.set(lastReport.id, entry);
    return entry;
  }

  function updateAircraft(aircraftId: string, frame: AircraftFrame): GroundContinuationState {
    const { flight, now } = frame;
    const knownEntry = entries.get(aircraftId);
    const fault = validateGroundObservation(flight, now);
    if (fault) return knownEntry ? stopSimulating(knownEntry, now, fault) : invalidState(flight, fault);

    departurePlanning?.prepareDeparture(aircraftId, flight, now, isPreparationSuspended);
    const entry = knownEntry ?? createEntryForReport(snapshotGroundObservation(flight), now);
    switch (compareWithLastReport(flight, entry.source)) {
      case 'newer report': {
        const newEntry = createEntryForReport(snapshotGroundObservation(flight), now);
        return fallBackToReportedPose(newEntry, now, 'new-observation');
      }
      case 'same report with another aircraft type': {
        const newEntry = createEntryForReport({ ...entry.source, ...copyReportedType(flight) }, now);
        return stopSimulating(newEntry, now, 'model-provenance-changed');
      }
      case 'nothing new':
        return advanceSimulation(entry, frame);
    }
  }

  function advanceSimulation(entry: ContinuationEntry, frame: AircraftFrame): GroundContinuationState {
    const { now, dt = 0 } = frame;
    const { source: lastReport, active: plan } = entry;
    const elapsedS = now - entry.lastNow;
    entry.lastNow = now;
    if (elapsedS < -CLOCK_BACK_S) return stopSimulating(entry, now, 'clock-rollback');
    if (now - lastReport.observed_at >= observedGroundLimits.estimateMaxAge)
      return stopSimulating(entry, now, 'estimate-expired');
    if (!plan) return tryToStartSimulation(entry, frame);
    const stepS = clampTimeStep(Math.min(isNumber(dt) ? dt : 0, elapsedS));
    return followPlan(entry, plan, stepS, frame);
  }

  return {
    /** Must be called in each frame before `update`. While the page is hidden, no plans are prepared. */
    beginFrame({ visible = true }: { visible?: boolean } = {}): void {
      isPreparationSuspended = departurePlanning !== null && !visible;
      departurePlanning?.beginFrame(isPreparationSuspended);
    },
    update(frame: AircraftFrame): GroundContinuationState {
      const aircraftId = typeof frame.flight?.id === 'string' ? frame.flight.id.toLowerCase() : '';
      const state = updateAircraft(aircraftId, frame);
      departurePlanning?.handleState(aircraftId, state);
      return state;
    },
    reset(id: string): void {
      entries.delete(id.toLowerCase());
      departurePlanning?.reset(id.toLowerCase());
    },
    prune(now: number): void {
      for (const [aircraftId, { source: lastReport }] of entries) {
        if (now - lastReport.observed_at >= observedGroundLimits.estimateMaxAge) entries.delete(aircraftId);
      }
      departurePlanning?.prune(now);
    },
    get preparationStats() {
      return departurePlanning && { ...departurePlanning.stats };
    },
    get preparationPending() {
      return departurePlanning?.stats.pending ?? 0;
    },
    get size() {
      return entries.size;
    },
  };
}

// ── Checks of a plan and its samples ──

function isPlausibleSample(mode: MovementKind, sample: GroundMotionSample): boolean {
  const { point, yaw, speed, reverse, parked, finished } = sample;
  if (!isNumber(point?.[0]) || !isNumber(point[1]) || !isNumber(yaw)) return false;
  const isArrivingInReverse = mode === 'arrival' && reverse;
  const isMovingAfterItsEnd = (parked || finished) && speed !== 0;
  if (isArrivingInReverse || isMovingAfterItsEnd) return false;
  const maxSpeedMps = reverse ? MAX_SPEED_MPS.pushback : maxForwardSpeedMps(mode);
  return speed >= 0 && speed <= maxSpeedMps + TOLERANCE.aboveMaxMps;
}

const maxForwardSpeedMps = (mode: MovementKind): number =>
  mode === 'arrival' ? MAX_SPEED_MPS.arrival : MAX_SPEED_MPS.taxiOut;

const beginsAt = ({ point, yaw, speed }: GroundMotionSample, start: GroundState): boolean =>
  distance(point, pointOf(start)) <= SAME_POSE.placeM &&
  isSameYaw(yaw, start.yaw) &&
  Math.abs(speed - start.speed / KMH_PER_MPS) <= TOLERANCE.atStartMps;

/**
 * Whether an aircraft can have moved from the last sample to this one: not too far, not sideways, and with a change of
 * direction only at a standstill.
 */
function isPlausibleNextSample(
  last: ContinuationEntry['lastSample'],
  sample: GroundMotionSample,
  mode: MovementKind,
  stepS: number,
): boolean {
  const { point, yaw, reverse = false } = sample;
  const dx = point[0] - last.point[0];
  const dz = point[1] - last.point[1];
  const maxMoveM = maxForwardSpeedMps(mode) * stepS + TOLERANCE.moveM;
  const metresAlongNose = dx * Math.cos(yaw) - dz * Math.sin(yaw);
  const metresInDrivingDirection = reverse ? -metresAlongNose : metresAlongNose;
  const isWithinReach = Math.hypot(dx, dz) <= maxMoveM;
  const isInDrivingDirection = metresInDrivingDirection >= -TOLERANCE.backwardsM;
  const mayHaveThisDirection = reverse === last.reverse || last.speed <= MAX_SPEED_TO_REVERSE_MPS;
  return isWithinReach && isInDrivingDirection && mayHaveThisDirection;
}

// ── Attempts to find a plan ──

function countAttempt(entry: ContinuationEntry, now: number): void {
  entry.attempts++;
  entry.nextAttempt = now + observedGroundLimits.retrySeconds;
}

function failAttempt(entry: ContinuationEntry, now: number, reason: ReasonNotSimulated): GroundContinuationState {
  countAttempt(entry, now);
  entry.lastFailure = reason;
  return fallBackToReportedPose(entry, now, reason);
}

/** Stops simulating an aircraft. The simulation can only start again after a new position report. */
function stopSimulating(entry: ContinuationEntry, now: number, reason: ReasonNotSimulated): GroundContinuationState {
  entry.active = null;
  entry.attempts = observedGroundLimits.maxAttempts;
  return fallBackToReportedPose(entry, now, reason);
}

/** Lets an aircraft stand at a pose while its departure plan is being prepared. */
function holdUntilDepartureIsPlanned(
  entry: ContinuationEntry,
  now: number,
  pose: GroundState,
): GroundContinuationState {
  entry.pending = pose;
  updatePose(entry, { point: pointOf(pose), yaw: pose.yaw, speed: 0, phase: WAITING }, now);
  return estimatedState(entry, 'preparing', { mode: 'departure', standRef: null });
}

// ── Results ──

const invalidState = (flight: GroundObservation, fault: ReasonNotSimulated): GroundContinuationState => ({
  id: flight?.id,
  status: 'invalid',
  reason: fault,
  override: false,
});

/** Lets an aircraft be drawn at its reported position again. Returns its new state. */
function fallBackToReportedPose(
  entry: ContinuationEntry,
  now: number,
  reason: ReasonNotSimulated,
): GroundContinuationState {
  entry.pending = null;
  const { id, observed_at: observedAt, on_ground, speed_kmh } = entry.source;
  const isStandingStill = on_ground && isNumber(speed_kmh) && speed_kmh <= STANDING_KMH;
  const maxFreshAgeS = isStandingStill ? STANDING_FRESH_S : observedGroundLimits.gapSeconds;
  const isFresh = now - observedAt < maxFreshAgeS;
  const positionKind = isFresh ? 'observed' : 'last_observed';
  return { id, status: isFresh ? 'observed' : 'last-observed', reason, override: false, positionKind, observedAt };
}

/** Moves an aircraft to a sample of its plan. Returns its new state. */
function moveToSample(
  entry: ContinuationEntry,
  now: number,
  plan: ContinuationPlan,
  sample: GroundMotionSample,
): GroundContinuationState {
  rememberSample(entry.lastSample, sample);
  updatePose(entry, sample, now);
  return estimatedState(entry, statusOf(sample), plan);
}

/** Stores a sample, so that the next one can be compared with it. */
function rememberSample(lastSample: ContinuationEntry['lastSample'], sample: GroundMotionSample): void {
  lastSample.point[0] = sample.point[0];
  lastSample.point[1] = sample.point[1];
  lastSample.speed = sample.speed;
  lastSample.reverse = sample.reverse ?? false;
}

function statusOf({ parked, finished, blocked }: GroundMotionSample): GroundContinuationState['status'] {
  if (parked) return 'parked';
  if (finished) return 'holding';
  return blocked ? 'blocked' : 'estimated';
}

/** Writes a sample into the estimated pose of an aircraft. */
function updatePose(
  { source: lastReport, pose }: ContinuationEntry,
  sample: Omit<GroundMotionSample, 'parked' | 'blocked' | 'remaining'>,
  now: number,
): void {
  pose.position[0] = sample.point[0];
  pose.position[1] = lastReport.position[1];
  pose.position[2] = sample.point[1];
  pose.yaw = sample.yaw;
  pose.speed = sample.speed * KMH_PER_MPS;
  pose.time = now;
  pose.phase = sample.phase;
  pose.reverse = sample.reverse ?? false;
  pose.groundDispatch = sample.groundDispatch;
}

/** Returns the state of an aircraft that is drawn at its estimated pose. */
const estimatedState = (
  { source: lastReport, pose }: ContinuationEntry,
  status: GroundContinuationState['status'],
  { mode, standRef }: Pick<ContinuationPlan, 'mode' | 'standRef'>,
): GroundContinuationState => ({
  id: lastReport.id,
  status,
  reason: null,
  override: true,
  positionKind: 'model_estimated',
  observedAt: lastReport.observed_at,
  mode,
  standRef,
  gate: null,
  pose,
});
