import { MathUtils, type Object3D } from 'three';
import type { SchedulePayload, ScheduleRow } from '../../../flights/schedule-payload';
import { pageClock } from '../../../runtime/requests/page-clock';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import { createMovingFootprint, type Footprint } from '../../placement/footprints';
import { footprintsOverlap } from '../../placement/ground-obstacles';
import { aircraftFootprintOf } from '../../placement/model-placement';
import type { StandFit } from '../../placement/stand-placement';
import { aircraftProfileFor } from '../../types/profiles';
import {
  type AircraftPose,
  copyAircraftPose,
  createAircraftPose,
  POSE_GROUND_Y,
  resetAircraftPose,
} from '../aircraft-pose';
import { groundPositionSource } from '../ground/guide-state';
import type { ArrivalRouting, GroundPlanner, GroundPlannerOptions, OtherAircraft, StandRoute } from '../ground/planner';
import { createRouteBlockScanner } from '../ground/route-block-scanner';
import { runToEnd } from '../ground/route-search';
import { compatibleStandsFor } from '../ground/stand-candidates';
import { createTaxiMotion, type MotionSample, type TaxiMotion, type TaxiMotionOptions } from '../ground/taxi-motion';
import { KMH_PER_MPS, turnTowards, yawOfHeading } from '../motion-units';
import { rememberLastPosition } from '../track/last-position-ghost';
import type { ObservationSample, ObservedAircraft } from '../track/observed-aircraft';
import { OBSERVATION_DISPLAY_DELAY } from '../track/render-clock';
import { courseOf } from '../track/reports';
import { clearArrivalPlan, isGoAroundActive } from './go-around';
import { gateOf, isCancelled, isMovementKindUnclear, scheduledArrivalOf } from './scheduled-arrival';

export type ArrivalCandidate = {
  row: ScheduleRow;
  /** The gate that the schedule names. */
  gate: SceneFeature | null;
  /** Stands that suit the aircraft if the schedule names no gate, the best first. */
  stands: SceneFeature[];
  /** When the schedule last named this arrival, in seconds of the server's clock. */
  at: number;
};

export type ArrivalPlan = StandRoute & {
  /** Key of the reserved stand: "stand:" and the id of the gate or stand. */
  resource: string;
  /** Time of the last report when the plan was made. */
  stamp: number;
  /** Metres along the route. */
  distance: number;
  /** m/s */
  speed: number;
  /** Render time at which the aircraft began to follow this plan, seconds. */
  started: number;
  /** When the plan ends, in seconds of the server's clock. */
  expires: number;
  gate: string | null;
  standRef: string | null;
  standEstimated: boolean;
  /** Render time at which the aircraft parked, seconds. */
  parkedAt: number | null;
  blocked: boolean;
  motion?: TaxiMotion;
  /** Render time of the frame in which the aircraft was last moved. */
  motionTime: number;
  /** When the stand was last reserved, in seconds of the server's clock. */
  reservedAt?: number;
  /** When and where the aircraft last made progress. */
  lastGroundProgress?: { distance: number; at: number };
  blockedSince?: number | null;
};

type ArrivalContinuationOptions = Omit<GroundPlannerOptions, 'staticPreparation'> & ArrivalRouting;

/** The part of the ground planner that moves arriving aircraft to the stands of their scheduled flights. */
type ArrivalContinuation = Pick<GroundPlanner, 'prepare' | 'sample' | 'end' | 'retain' | 'retainCandidate'> &
  Required<Pick<GroundPlanner, 'matchedArrivalRoute'>>;

const NOTES = {
  unknownStand: '實際機位未確認；收到地面觀測後才銜接相容機位推估',
  unknownGate: '到站門位尚無可用模型，停靠待確認',
  noGate: '官方到站門位尚未提供，停靠待確認',
  noWay: '尚無可安全銜接的滑行路徑或機位空間；保留最後觀測位置',
};
const LAST_MODEL_PHASE = '最後模型位置・等待觀測';

const MAX_CANDIDATE_AGE_S = 600;
// Minimum age of a report. It is negative, because the clocks may differ, so that a report seems to come from the
// future.
const EARLIEST_S = -15;
const REPORT = { currentS: 120, heldS: 146, silentS: 2, oldS: 46 };
const AIRBORNE_S = 300;
const RETRY_S = 30;
const MAX_PLAN_AGE_S = { moving: 1800, parked: 1200 };
const MAX_BLOCKED_S = 90;
const MAX_GAP_S = 1;
const STEP_S = 0.1;
const RESERVED_EVERY_S = 1;

const MIN_ROLLING_KMH = 12;
const TURN_PER_S = 0.6; // rad/s, faster than any bend of a route requires
const MAX_FITS = 16;
const MIN_PROGRESS_M = 0.25;
const EXIT_M = 70;
const STAND_NEAR_M = 85;
const BEYOND_WINGS_M = 2;

// Another aircraft has either reports, or is drawn at its gate only because the schedule says so.
type OtherReported = ObservedAircraft & { object?: Object3D };
type OtherParked = { history?: undefined; object?: Object3D; model?: string };

/** Taxis landed aircraft to the stand of their flight when their reports end, until there is a new report. */
export function createArrivalContinuation({
  data,
  standLayout,
  modelFor,
  occupancy = null,
  locate,
  routeToStand,
  standEstimated,
}: ArrivalContinuationOptions): ArrivalContinuation {
  const { icao, bearing } = data.meta;
  const reservationOwner = ({ id }: ObservedAircraft) => `flight:${id}`;
  const reservedFits = new WeakMap<ObservedAircraft, StandFit>();
  /** Running route searches, with the time of the aircraft's last report when they began. */
  const searches = new WeakMap<ObservedAircraft, { lastReportAt: number; steps: ReturnType<typeof planInSlices> }>();
  const modelledPose = createAircraftPose();

  /** Releases an aircraft's reserved stand, unless other code has released or replaced the reservation already. */
  function releaseStand(aircraft: ObservedAircraft): void {
    const reservedFit = reservedFits.get(aircraft);
    if (!reservedFit) return;
    reservedFits.delete(aircraft);
    const owner = reservationOwner(aircraft);
    const currentReservation = occupancy?.claim(owner); // looks it up, and changes nothing
    const isStillReserved = currentReservation?.layout === reservedFit;
    if (isStillReserved) occupancy?.release(owner);
  }

  function releasePlan(aircraft: ObservedAircraft): void {
    searches.delete(aircraft);
    releaseStand(aircraft);
    aircraft.arrivalPlan = null;
  }

  function clearArrival(aircraft: ObservedAircraft): void {
    releasePlan(aircraft);
    aircraft.arrivalCandidate = null;
    aircraft.arrivalHoldUntil = 0;
    aircraft.arrivalNote = '';
  }

  /** Reserves the position `fit` at a stand. Returns false if it is taken. */
  function reserveStand(aircraft: ObservedAircraft, standKey: string, fit: StandFit, until: number, now: number) {
    if (!occupancy) return true;
    const reservation = { resource: standKey, layout: fit, until, kind: 'stand' as const };
    const isReserved = occupancy.reserve(reservationOwner(aircraft), reservation, now);
    if (isReserved) reservedFits.set(aircraft, fit);
    return isReserved;
  }

  // ── Which aircraft arrive ──

  function prepare(aircraft: ObservedAircraft, schedule: SchedulePayload | undefined, now: number): void {
    const { arrivalCandidate: known, matchedService, observed_at } = aircraft;
    if (matchedService?.kind === 'departure' || (known && isCancelled(schedule, known.row))) {
      clearArrival(aircraft);
      return;
    }
    const row = scheduledArrivalOf(aircraft, schedule, now);
    if (!row && isMovementKindUnclear(aircraft)) {
      clearArrival(aircraft);
      return;
    }

    if (row) {
      const type = modelFor(aircraft);
      const gate = standEstimated ? null : gateOf(data, row);
      const stands = standEstimated ? compatibleStandsFor(data, { ...row, model: type, models: [type] }) : [];
      aircraft.arrivalCandidate = { row, gate, stands, at: now };
      const age = now - observed_at;
      if (age >= EARLIEST_S && age < REPORT.currentS) aircraft.arrivalHoldUntil = observed_at + REPORT.heldS;
      if (!gate && !aircraft.arrivalPlan) {
        const gateNote = row.gate ? NOTES.unknownGate : NOTES.noGate;
        aircraft.arrivalNote = standEstimated ? NOTES.unknownStand : gateNote;
      } else if (aircraft.arrivalNote !== NOTES.noWay) {
        aircraft.arrivalNote = '';
      }
    }
    const { arrivalCandidate: candidate, arrivalHoldUntil = 0, arrivalPlan } = aircraft;
    if (candidate && now - candidate.at > MAX_CANDIDATE_AGE_S && now >= arrivalHoldUntil && !arrivalPlan) {
      aircraft.arrivalCandidate = null;
    }
  }

  /** Yields the free positions at the stands where an arriving flight may park, the best first. */
  function* findFits(
    { gate, stands }: ArrivalCandidate,
    type: string,
    occupied: readonly Footprint[],
  ): Generator<{ fit: StandFit; target: SceneFeature }> {
    let count = 0;
    for (const stand of gate ? [gate] : stands) {
      for (const fit of findFitsAt(stand, type, occupied)) {
        yield { fit, target: stand };
        count += 1;
        if (count === MAX_FITS) return;
      }
    }
  }

  /**
   * Yields the free positions at one stand. `place` returns only the first one that its callback accepts. So the search
   * is repeated for each position, and skips those that were yielded before.
   */
  function* findFitsAt(stand: SceneFeature, type: string, occupied: readonly Footprint[]): Generator<StandFit> {
    for (let yieldedCount = 0; ; yieldedCount += 1) {
      let offeredCount = 0;
      const isNewPosition = () => {
        offeredCount += 1;
        return offeredCount > yieldedCount;
      };
      const fit = standLayout.place(type, stand, occupied, isNewPosition);
      if (!fit) return;
      yield fit;
    }
  }

  // ── Other aircraft ──

  /** Returns the footprint of another aircraft, or null if that is flying or hidden. */
  function footprintOnGround(other: OtherReported | OtherParked): Footprint | null {
    if (!other.object?.visible) return null;
    const isParkedBySchedule = other.history === undefined;
    if (isParkedBySchedule) return aircraftFootprintOf(other.object, other.model);
    const isOnGround = other.renderState?.ground ?? other.on_ground ?? false;
    return isOnGround ? aircraftFootprintOf(other.object, modelFor(other)) : null;
  }

  const reusedFootprints: Footprint[] = [];

  /**
   * Returns the footprints of all other aircraft on the ground, for airports without an occupancy registry. The next
   * call overwrites the returned array.
   */
  function footprintsOfOthersOnGround(aircraft: ObservedAircraft, allAircraft: OtherAircraft): Footprint[] {
    reusedFootprints.length = 0;
    for (const other of allAircraft as readonly (OtherReported | OtherParked)[]) {
      const footprint = other === aircraft ? null : footprintOnGround(other);
      if (footprint) reusedFootprints.push(footprint);
    }
    return reusedFootprints;
  }

  /** Like `footprintsOfOthersOnGround`, but includes the stands to which these aircraft taxi. */
  function obstaclesForNewPlan(aircraft: ObservedAircraft, allAircraft: OtherAircraft): Footprint[] {
    const obstacles = [...footprintsOfOthersOnGround(aircraft, allAircraft)];
    for (const other of allAircraft as readonly OtherReported[]) {
      const footprintAtStand = other.arrivalPlan?.layout;
      const isTaxiingToStand = footprintAtStand !== undefined && footprintOnGround(other) !== null;
      if (other !== aircraft && isTaxiingToStand) obstacles.push(footprintAtStand);
    }
    return obstacles;
  }

  // ── Beginning ──

  function canStartArrivalPlan(
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    latestReport: ObservationSample,
    now: number,
  ): boolean {
    const { arrivalCandidate: candidate, arrivalRetry: retryAt = 0, history, lastAirborne = -Infinity } = aircraft;
    const lastReportAt = latestReport.observed_at;
    const hasStand = candidate && (candidate.gate !== null || candidate.stands.length > 0);
    if (!hasStand || now - candidate.at > MAX_CANDIDATE_AGE_S) return false;
    if (now - lastReportAt > REPORT.currentS || now < retryAt) return false;
    const isOnGround = aircraft.on_ground && latestReport.on_ground && pose.ground;
    if (!isOnGround || courseOf(latestReport) === null) return false;

    const hasFlownRecently =
      lastReportAt - lastAirborne < AIRBORNE_S || history.some(({ on_ground }) => on_ground === false);
    return hasFlownRecently || (latestReport.speed_kmh ?? 0) >= MIN_ROLLING_KMH;
  }

  /** Returns the pose to continue from: the drawn one if the ground guide has changed it, or else the observed one. */
  function drawnPoseIfGuided({ renderState: lastDrawn }: ObservedAircraft, observedPose: AircraftPose): AircraftPose {
    const isGuided = lastDrawn && groundPositionSource(lastDrawn) === 'ground-guide';
    return isGuided ? Object.assign(copyAircraftPose(lastDrawn), { speed: observedPose.speed }) : observedPose;
  }

  function groundPoseFromReport(
    { position, heading, track, speed_kmh }: ObservationSample,
    time: number,
  ): AircraftPose {
    const yaw = yawOfHeading(heading ?? track ?? 0, bearing);
    return Object.assign(createAircraftPose(), {
      position: [...position],
      yaw,
      speed: speed_kmh ?? 0,
      ground: true,
      time,
    });
  }

  /**
   * Searches a route in steps, one in each frame, because the whole search would delay a frame. Every step receives the
   * aircraft's current pose.
   */
  function* planInSlices(
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    { now, lastReportAt, allAircraft }: { now: number; lastReportAt: number; allAircraft: OtherAircraft },
  ): Generator<void, ArrivalPlan | null, AircraftPose> {
    const { history } = aircraft;
    const candidate = aircraft.arrivalCandidate!;
    const type = modelFor(aircraft);
    const visibleObstacles = () => (standEstimated ? obstaclesForNewPlan(aircraft, allAircraft) : []);
    const occupied = occupancy ? occupancy.blockers(reservationOwner(aircraft), now) : visibleObstacles();
    // If another aircraft already touches this one, a simulation would have to stop at once. So none is started.
    const { object } = aircraft as OtherReported;
    const ownFootprint = object && aircraftFootprintOf(object, type);
    if (ownFootprint && occupied.some((other) => footprintsOverlap(ownFootprint, other))) return null;
    const isOld = standEstimated && now - lastReportAt >= REPORT.oldS;
    const expires = now + MAX_PLAN_AGE_S.moving;
    for (const { fit, target } of findFits(candidate, type, occupied)) {
      const from = isOld
        ? groundPoseFromReport(history[history.length - 1], pose.time)
        : drawnPoseIfGuided(aircraft, pose);
      const start = copyAircraftPose(from);
      const route = yield* routeToStand(aircraft, start, fit);
      pose = yield;
      const resource = `stand:${target.id}`;
      if (!route || !reserveStand(aircraft, resource, fit, expires, now)) continue;
      // another aircraft has taken the stand during the search
      if (!occupancy && visibleObstacles().some((other) => footprintsOverlap(fit, other))) continue;
      return {
        ...route,
        layout: fit,
        resource,
        stamp: lastReportAt,
        distance: 0,
        speed: route.initialSpeed,
        started: pose.time,
        motionTime: start.time,
        expires,
        gate: standEstimated ? null : (candidate.row.gate ?? null),
        standRef: standEstimated ? (target.ref ?? null) : null,
        standEstimated,
        parkedAt: null,
        blocked: false,
      };
    }
    return null;
  }

  function createArrivalMotion(plan: ArrivalPlan, type: string): TaxiMotion {
    const footprintAt = createMovingFootprint(type);
    const { length, span } = aircraftProfileFor(type);
    const route = { ...plan, model: type };
    const isPositionClear: TaxiMotionOptions['clear'] = (_model, [x, z], yaw, occupants, distance) => {
      const isFlying = distance < plan.airLength;
      return isFlying || standLayout.clear(footprintAt(x, z, Math.cos(yaw), -Math.sin(yaw)), occupants);
    };
    const radius = Math.hypot(length, span) / 2 + BEYOND_WINGS_M;
    return createTaxiMotion(route, {
      locate,
      clear: isPositionClear,
      blockedAt: createRouteBlockScanner(route, { locate, clear: isPositionClear, radius }),
    });
  }

  // ── Taxiing ──

  function advanceMotion(
    plan: ArrivalPlan,
    motion: TaxiMotion,
    time: number,
    blockers: readonly Footprint[],
  ): MotionSample {
    const elapsedS = MathUtils.clamp(time - plan.motionTime, 0, MAX_GAP_S);
    // With an occupancy registry, a step of 0 s comes first. It stops the aircraft if it already touches another one.
    const firstStepS = occupancy ? 0 : Math.min(elapsedS, STEP_S);
    let moved = motion.sample(firstStepS, blockers); // moves the aircraft, and returns where it is then
    for (let remainingS = elapsedS - firstStepS; remainingS > 1e-9; remainingS -= STEP_S) {
      moved = motion.sample(Math.min(remainingS, STEP_S), blockers);
    }
    plan.motionTime = time;
    plan.distance = moved.distance;
    plan.speed = moved.speed;
    plan.blocked = moved.blocked;
    return moved;
  }

  function updateBlockedSince(plan: ArrivalPlan, now: number): void {
    plan.blockedSince = plan.blocked ? (plan.blockedSince ?? now) : null;
  }

  /** Records when and where the aircraft last moved. While it flies or is parked, it counts as moving. */
  function updateLastProgress(plan: ArrivalPlan, isFlying: boolean, now: number): void {
    const { distance, parkedAt } = plan;
    const progress = (plan.lastGroundProgress ??= { distance, at: now });
    const hasMoved = distance - progress.distance >= MIN_PROGRESS_M;
    if (hasMoved || isFlying || parkedAt !== null) {
      progress.distance = distance;
      progress.at = now;
    }
  }

  /** Whether an aircraft has been blocked for so long that it should no longer be shown as taxiing. */
  function isStuck({ blockedSince, lastGroundProgress }: ArrivalPlan, now: number): boolean {
    const waitsSince = Math.min(blockedSince ?? Infinity, lastGroundProgress?.at ?? Infinity);
    return now - waitsSince >= MAX_BLOCKED_S;
  }

  function freezeAtLastPose(aircraft: ObservedAircraft, time: number, pose: AircraftPose): AircraftPose {
    const last = Object.assign(copyAircraftPose(pose), {
      speed: 0,
      pitch: 0,
      roll: 0,
      waiting: true,
      lastObserved: true,
      inferredArrival: false,
      runwayControlled: false,
      predicted: false,
      phase: LAST_MODEL_PHASE,
    });
    aircraft.renderState = last;
    rememberLastPosition(aircraft, time);
    aircraft.arrivalEndedStamp = aircraft.history[aircraft.history.length - 1]?.observed_at;
    clearArrival(aircraft);
    return last;
  }

  function sample(
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    time: number,
    dt: number,
    allAircraft: OtherAircraft,
  ): AircraftPose {
    if (!aircraft.arrivalPlan) releaseStand(aircraft);
    const { history } = aircraft;
    const newest = history[history.length - 1];
    if (!newest) return pose;
    const lastReportAt = newest.observed_at;
    const now = time + OBSERVATION_DISPLAY_DELAY;

    const { arrivalPlan: runningPlan } = aircraft;
    const isFlying = isGoAroundActive(aircraft) || (runningPlan && aircraft.on_ground !== true);
    if (isFlying) {
      if (!runningPlan) return pose;
      releasePlan(aircraft);
      clearArrivalPlan(aircraft);
      return pose;
    }
    if (runningPlan && lastReportAt > runningPlan.stamp) {
      releasePlan(aircraft);
      aircraft.arrivalRetry = 0;
      return pose;
    }
    const isStillReported = time <= lastReportAt + REPORT.silentS;
    const hasEndedSinceReport = occupancy !== null && lastReportAt <= (aircraft.arrivalEndedStamp ?? -Infinity);
    if (isStillReported || hasEndedSinceReport) return pose;

    const plan = runningPlan ?? continuePlanSearch(aircraft, pose, newest, now, allAircraft);
    if (!plan) return pose;
    if (now < plan.expires) return taxiToStand(aircraft, plan, pose, time, dt, allAircraft);
    if (occupancy) return freezeAtLastPose(aircraft, now, aircraft.renderState ?? pose);
    clearArrival(aircraft);
    return pose;
  }

  /** Continues the search for a route, or begins it. Returns null until a plan is found. */
  function continuePlanSearch(
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    latestReport: ObservationSample,
    now: number,
    allAircraft: OtherAircraft,
  ): ArrivalPlan | null {
    const lastReportAt = latestReport.observed_at;
    let search = searches.get(aircraft);
    if (search?.lastReportAt !== lastReportAt) {
      if (!canStartArrivalPlan(aircraft, pose, latestReport, now)) return null;
      search = { lastReportAt, steps: planInSlices(aircraft, pose, { now, lastReportAt, allAircraft }) };
      searches.set(aircraft, search);
    }
    const step = search.steps.next(pose);
    if (!step.done) return null;
    searches.delete(aircraft);
    aircraft.arrivalPlan = step.value;
    aircraft.arrivalRetry = now + RETRY_S;
    aircraft.arrivalNote = step.value ? '' : NOTES.noWay;
    return step.value;
  }

  /** Moves the aircraft along its route. Returns the pose to draw, which the next call changes. */
  function taxiToStand(
    aircraft: ObservedAircraft,
    plan: ArrivalPlan,
    observedPose: AircraftPose,
    time: number,
    dt: number,
    allAircraft: OtherAircraft,
  ): AircraftPose {
    const now = time + OBSERVATION_DISPLAY_DELAY;
    const blockers =
      occupancy?.blockers(reservationOwner(aircraft), now) ?? footprintsOfOthersOnGround(aircraft, allAircraft);
    const motion = (plan.motion ??= createArrivalMotion(plan, modelFor(aircraft)));
    const step = advanceMotion(plan, motion, time, blockers);
    const isFlying = plan.airLength > 0 && step.distance < plan.airLength;
    if (step.parked && plan.parkedAt === null) {
      plan.parkedAt = time;
      plan.expires = now + MAX_PLAN_AGE_S.parked;
      plan.reservedAt = undefined;
    }
    writeArrivalPose(modelledPose, plan, step, isFlying, observedPose, time);
    // Turns the nose gradually, because the route may begin at an angle to it.
    const { renderState: lastDrawn } = aircraft;
    if (lastDrawn?.ground && lastDrawn.yaw !== null)
      modelledPose.yaw = turnTowards(lastDrawn.yaw, step.yaw, TURN_PER_S * Math.max(dt, time - lastDrawn.time));
    if (!occupancy) return modelledPose;

    renewReservation(aircraft, plan, now);
    updateBlockedSince(plan, now);
    if (icao === 'RCKH') updateLastProgress(plan, isFlying, now);
    if (!isStuck(plan, now)) return modelledPose;
    modelledPose.position[1] = POSE_GROUND_Y;
    modelledPose.ground = true;
    return freezeAtLastPose(aircraft, now, modelledPose);
  }

  /** Renews a reservation once per second at most, because each one is tested against all other aircraft. */
  function renewReservation(aircraft: ObservedAircraft, plan: ArrivalPlan, now: number): void {
    if (now - (plan.reservedAt ?? -Infinity) < RESERVED_EVERY_S) return;
    plan.reservedAt = now;
    reserveStand(aircraft, plan.resource, plan.layout, plan.expires, now);
  }

  return {
    prepare,
    sample,
    end(aircraft, time) {
      if (!aircraft.arrivalPlan) return null;
      if (aircraft.renderState) return freezeAtLastPose(aircraft, time, aircraft.renderState);
      clearArrival(aircraft); // the aircraft was never drawn, so it has no last position
      return null;
    },
    retain: ({ arrivalPlan }, now) => Boolean(arrivalPlan && now < arrivalPlan.expires),
    retainCandidate: ({ arrivalCandidate, arrivalHoldUntil = 0 }, now) =>
      Boolean(arrivalCandidate && now < arrivalHoldUntil),
    matchedArrivalRoute(aircraft, pose, type, accept = () => true, now = pageClock.nowS()) {
      const { arrivalCandidate: candidate } = aircraft;
      const age = now - (candidate?.at ?? Number.NaN);
      if (!candidate || !(age >= EARLIEST_S && age <= MAX_CANDIDATE_AGE_S)) return null;
      const gate = candidate.row.gate ?? null;
      for (const { fit, target } of findFits(candidate, type, occupancy?.blockers(reservationOwner(aircraft)) ?? [])) {
        const found = runToEnd(routeToStand(aircraft, pose, fit, type));
        if (!found) continue;
        const resource = `stand:${target.id}`;
        const route = { ...found, model: type, resource, destinationKind: 'stand' as const, gate };
        if (accept(route)) return route;
      }
      return null;
    },
  };
}

function writeArrivalPose(
  target: AircraftPose,
  plan: ArrivalPlan,
  step: MotionSample,
  isFlying: boolean,
  observedPose: AircraftPose,
  time: number,
): void {
  const heightShare = isFlying ? 1 - step.distance / plan.airLength : 0;
  resetAircraftPose(target);
  target.position[0] = step.point[0];
  target.position[1] = POSE_GROUND_Y + plan.height * heightShare;
  target.position[2] = step.point[1];
  target.yaw = step.yaw;
  target.pitch = plan.height > 0 ? Math.max(0, observedPose.pitch) * heightShare : 0;
  target.ground = !isFlying;
  target.time = time;
  target.speed = step.speed * KMH_PER_MPS;
  target.inferredArrival = true;
  target.phase = phaseTextOf(plan, step, isFlying);
  target.gate = plan.gate;
  target.waiting = false;
  target.predicted = true;
}

function phaseTextOf({ exitDistance }: ArrivalPlan, step: MotionSample, isFlying: boolean): string {
  const { parked, blocked, speed, distance, remaining } = step;
  if (parked) return '停靠推定';
  if (blocked && speed < 1) return '滑行等待推定';
  if (isFlying) return '降落推定';
  if (distance < exitDistance) return '落地減速推定';
  if (distance < exitDistance + EXIT_M) return '脫離跑道推定';
  return remaining < STAND_NEAR_M ? '進入機位推定' : '滑行推定';
}
