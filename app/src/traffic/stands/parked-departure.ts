import { createDepartureMotion, type DepartureSample } from '../../aircraft/motion/ground/departure-motion';
import type { DeparturePlan } from '../../aircraft/motion/ground/departure-segments';
import type { GroundOccupancy } from '../../aircraft/motion/ground/occupancy';
import type { GroundPlanner } from '../../aircraft/motion/ground/planner';
import { KMH_PER_MPS } from '../../aircraft/motion/motion-units';
import type { Footprint } from '../../aircraft/placement/footprints';
import { footprintsOverlap } from '../../aircraft/placement/ground-obstacles';
import { aircraftFootprintOf, settleAircraftOnGround } from '../../aircraft/placement/model-placement';
import type { StandPlacer } from '../../aircraft/placement/stand-placement';
import type { PlanPoint } from '../../core/plan';
import type { ServiceDispatchFlags } from '../../ground/services/aircraft-servicing';
import { READY_TO_LEAVE_AT_S, secondsToDeparture, TURNAROUND, turnaroundPhase } from '../../ground/services/turnaround';
import { createMaterialFade, type MaterialFade } from '../../ground/vehicles/material-fade';
import type { BoardingBridgeHooks } from '../../scene/blocks/airfield/boarding-bridges';
import type { SlicedBuild } from '../../scene/blocks/geometry/sliced-build';
import type { ParkedAircraft, ParkedGroundPlan } from './boarding-stands';
import { buildManeuverEnvelope, departurePlansConflict, departureSweepSegments } from './departure-conflicts';
import { type DeparturePreparation, preparationSignature, type RouteSearch } from './departure-preparation';
import { pointBehind } from './stand-choice';

const serviceHooksOf = ({ object }: ParkedAircraft) =>
  object.userData as Partial<BoardingBridgeHooks> & ServiceDispatchFlags;
/** Whether the aircraft has begun to leave its stand: on its route or, if there is none, straight back. */
export const hasLeftStand = ({ departurePlan, pushTravel = 0 }: ParkedAircraft): boolean =>
  Boolean(departurePlan) || pushTravel > 0;
/** Whether the aircraft was allowed to depart, but no taxi route was found for it. */
const hasFoundNoRoute = ({ departureAttempted, departurePlan }: ParkedAircraft): boolean =>
  departureAttempted === true && !departurePlan;
export const occupantId = ({ flight }: Pick<ParkedAircraft, 'flight'>): string => `parked:${flight.key}`;

/** Duration of the fade-out. */
const FADE_OUT_S = 3;
/** A reservation of a stand expires after this time. It is renewed more often. */
const RESERVATION_S = 3;
const RENEW_RESERVATION_S = 1;
/** Aircraft that do not move, at their stand or in front of the runway, are updated at this interval. */
const RESTING_UPDATE_S = 1;
/**
 * The list of obstacles is renewed at this interval. In between, aircraft move less than the distance that they keep
 * from each other.
 */
const MAX_BLOCKERS_AGE_S = 0.25;
/** Maximum time step of a moving aircraft. */
const MAX_MOTION_STEP_S = 0.1;
const ROUNDING_ERROR_S = 1e-9;
/** If a frame comes late, an aircraft catches up by this much at most. */
const MAX_CATCH_UP_S = 1;
const PUSH_STEP_M = 2;
/**
 * A drawn aircraft that has not reached the runway this long after its pushback began counts as stuck. Flights in the
 * schedule have a limit of their own: `LONGEST_TAXI_S` in ground/services/turnaround.ts.
 */
const STUCK_AFTER_S = 1200;
/**
 * At Kaohsiung, the simulation of an aircraft ends when it has waited in front of the runway, or has made no progress,
 * for this long.
 */
const MAX_STALL_S = 90;
const MIN_PROGRESS_M = 0.25;
/** What keeps an aircraft at its stand when it should be ready to leave. */
type WaitReason = 'bridge' | 'crew' | 'tug' | 'route' | 'taxiway';
const WAITING_PHASES = {
  bridge: '空橋撤離中（推估）',
  crew: '地勤人員派遣中（推估）',
  tug: '牽引車派遣中（推估）',
  route: '滑行路徑準備中（推估）',
  taxiway: '滑行通道待命（推估）',
} satisfies Record<WaitReason, string>;
export type SimulationEnd = 'runway-hold-ended' | 'taxi-no-progress' | 'in-the-way';
export const NO_GROUND_SERVICES = { fuel: false, baggage: false, tug: false, marshal: false, push: 0, speed: 0 };

type ParkedDeparturesOptions = {
  isKaohsiung: boolean;
  standLayout: StandPlacer;
  occupancyRegistry: GroundOccupancy | null;
  routes: Pick<GroundPlanner, 'locate'>;
  preparation: DeparturePreparation;
  parked: ReadonlyMap<string, ParkedAircraft>;
  /**
   * Returns the areas that reported aircraft occupy. At airports without a registry of occupied ground, the areas just
   * ahead of them are included.
   */
  reportedFootprints(): readonly Footprint[];
  /** Whether a reported aircraft will touch this footprint within the next seconds. */
  isInReportedPath(footprint: Footprint): boolean;
  serviceObstacles(owner: string): readonly Footprint[];
  /** Called when the simulation of an aircraft ends although no source has confirmed its departure. */
  onSimulationEnd(aircraft: ParkedAircraft): void;
};

/** Moves parked aircraft through their turnaround, their pushback and their way to the runway. */
export function createParkedDepartures({
  isKaohsiung,
  standLayout,
  occupancyRegistry,
  routes,
  preparation,
  parked,
  reportedFootprints,
  isInReportedPath,
  serviceObstacles,
  onSimulationEnd,
}: ParkedDeparturesOptions) {
  const { clear: isClear } = standLayout;
  /** Whether aircraft make up for a late frame, in several steps. */
  const canCatchUp = occupancyRegistry !== null;

  // ── Obstacles and reservations ──

  const footprintOf = ({ object, model }: ParkedAircraft): Footprint => aircraftFootprintOf(object, model);

  /** Obstacles of the aircraft that is being moved. The list is reused, so that a frame allocates nothing. */
  const motionObstacles: Footprint[] = [];
  const recentBlockers = new WeakMap<ParkedAircraft, { at: number; blockers: readonly Footprint[] }>();

  /** Returns the footprints that the aircraft must not touch, and when they were collected. */
  function findRecentBlockers(aircraft: ParkedAircraft, now: number) {
    const known = recentBlockers.get(aircraft);
    if (known && Math.abs(now - known.at) < MAX_BLOCKERS_AGE_S) return known;
    const renewed = { at: now, blockers: collectBlockers(aircraft, now) };
    recentBlockers.set(aircraft, renewed);
    return renewed;
  }

  function collectBlockers(aircraft: ParkedAircraft, now: number): readonly Footprint[] {
    if (occupancyRegistry) return occupancyRegistry.blockers(occupantId(aircraft), now);
    const others = [...parked.values()].filter((other) => other !== aircraft && other.object.visible);
    return [...reportedFootprints(), ...others.map(footprintOf)];
  }

  /** Whether the aircraft is far enough from its stand for another aircraft to park there. */
  function hasVacatedStand(aircraft: ParkedAircraft): boolean {
    return hasLeftStand(aircraft) && isClear(aircraft.layout, [footprintOf(aircraft)]);
  }

  function reserveStand(aircraft: Pick<ParkedAircraft, 'flight' | 'gate' | 'layout'>, now: number): boolean {
    if (!occupancyRegistry) return true;
    const { gate, layout } = aircraft;
    const reservation = { resource: `stand:${gate.id}`, layout, until: now + RESERVATION_S, kind: 'stand' } as const;
    return occupancyRegistry.reserve(occupantId(aircraft), reservation, now);
  }

  /**
   * Whether an aircraft stays visible although others are within the usual clearance. At its stand it does, unless a
   * neighbour is pushed back across the stand. On its way it does, unless a reported aircraft is about to touch it: its
   * tug and crew need time to leave.
   */
  function canStayVisibleInTightSpace(aircraft: ParkedAircraft): boolean {
    const footprint = footprintOf(aircraft);
    if (hasLeftStand(aircraft)) return !isInReportedPath(footprint) && !blocksReportedAircraft(aircraft);
    return !isInPathOfPushback(footprint);
  }

  /** Whether an aircraft is being pushed back across this footprint. */
  function isInPathOfPushback(footprint: Footprint): boolean {
    for (const other of parked.values()) {
      const { maneuverEnvelope } = other;
      if (maneuverEnvelope && isBeingPushed(other) && footprintsOverlap(maneuverEnvelope, footprint)) return true;
    }
    return false;
  }

  /**
   * If others are too close, hides an aircraft at its stand, and lets one on its way fade out. Renews the reservation
   * of its stand, or releases the stand if the aircraft is hidden or has left it. Does nothing until the list of
   * blockers has been renewed.
   */
  function updateVisibilityAndReservation(aircraft: ParkedAircraft, registry: GroundOccupancy, now: number): void {
    const { object, reservedAt = -Infinity } = aircraft;
    const { at: collectedAt, blockers } = findRecentBlockers(aircraft, now);
    const areBlockersFresh = collectedAt === now;
    if (!areBlockersFresh) return;
    const isInTheWay = !isClear(footprintOf(aircraft), blockers) && !canStayVisibleInTightSpace(aircraft);
    if (isInTheWay && hasLeftStand(aircraft)) {
      endSimulation(aircraft, 'in-the-way', now);
      return;
    }
    object.visible = !isInTheWay;
    const needsStand = object.visible && !hasVacatedStand(aircraft);
    if (!needsStand) {
      registry.release(occupantId(aircraft));
      aircraft.reservedAt = undefined;
    } else if (now - reservedAt >= RENEW_RESERVATION_S) {
      reserveStand(aircraft, now);
      aircraft.reservedAt = now;
    }
  }

  /**
   * Whether the aircraft has left its stand and touches a reported one. Reported aircraft cannot wait, so this one must
   * disappear.
   */
  function blocksReportedAircraft(aircraft: ParkedAircraft): boolean {
    const { departurePlan, pushTravel = 0 } = aircraft;
    const travelledM = departurePlan?.distance ?? pushTravel;
    if (travelledM === 0) return false;
    const footprint = footprintOf(aircraft);
    return reportedFootprints().some((other) => footprintsOverlap(footprint, other));
  }

  // ── Turnaround ──

  function setPose({ object }: ParkedAircraft, [x, z]: PlanPoint, yaw: number): void {
    object.position.set(x, 0, z);
    object.rotation.set(0, yaw, 0);
    settleAircraftOnGround(object);
  }

  const secondsToLeave = ({ flight, syncedAt }: ParkedAircraft, now: number): number =>
    secondsToDeparture(flight, now - syncedAt);

  function updateAircraft(aircraft: ParkedAircraft, now: number): void {
    aircraft.lastPoseTime = now;
    const { dataFade: fadeOutEffect } = aircraft;
    if (fadeOutEffect) {
      continueFadeOut(aircraft, fadeOutEffect, now);
      return;
    }
    aircraft.groundPlan = advanceTurnaround(aircraft, now);
    if (occupancyRegistry) updateVisibilityAndReservation(aircraft, occupancyRegistry, now);
    else if (blocksReportedAircraft(aircraft)) endSimulation(aircraft, 'in-the-way', now);
  }

  function continueFadeOut(aircraft: ParkedAircraft, fadeOutEffect: MaterialFade, now: number): void {
    const { dataEndAt: begunAt = now } = aircraft;
    const fadedShare = (now - begunAt) / FADE_OUT_S;
    fadeOutEffect.set(Math.max(0, 1 - fadedShare));
    if (fadedShare < 1) return;
    aircraft.retired = true;
    aircraft.object.visible = false;
  }

  function advanceTurnaround(aircraft: ParkedAircraft, now: number): ParkedGroundPlan {
    const secondsLeft = secondsToLeave(aircraft, now);
    const services = turnaroundPhase(secondsLeft);
    const isScheduleOutdated = secondsLeft < TURNAROUND.minSecondsLeft && !aircraft.departurePlan;
    if (isScheduleOutdated) return { ...services, push: 0, phase: '班表時序待更新 · 原地等待（推估）' };

    const isAboutToLeave = secondsLeft <= READY_TO_LEAVE_AT_S;
    if (!isAboutToLeave) serviceHooksOf(aircraft).allowBoardingBridge?.();
    const waitReason = isAboutToLeave ? departOrFindWaitReason(aircraft, secondsLeft, now) : null;
    // While the aircraft waits, its tug and crew must stay. `services` only follows the departure time, and would
    // already send them away.
    if (waitReason) {
      return { ...services, push: 0, tug: true, marshal: true, phase: WAITING_PHASES[waitReason] };
    }

    if (aircraft.departurePlan) return moveAlongRoute(aircraft, aircraft.departurePlan, now);
    if (occupancyRegistry && hasFoundNoRoute(aircraft)) {
      return { ...services, push: 0, tug: false, marshal: false, phase: '滑行路徑待確認（推估）' };
    }
    return pushStraightBack(aircraft, services, now);
  }

  // ── Departure ──

  /**
   * Prepares an aircraft that is about to leave: sends away its boarding bridge, waits for tug and crew, and finds a
   * route. Starts the departure when it is due. Returns what the aircraft is waiting for, if anything.
   */
  function departOrFindWaitReason(aircraft: ParkedAircraft, secondsLeft: number, now: number): WaitReason | null {
    const hooks = serviceHooksOf(aircraft);
    // `serviceCrewReady` may still be true from an earlier task. The ground services set it again when the crew for the
    // pushback has arrived.
    const isCrewNewlyNeeded = !aircraft.groundPlan?.tug && !aircraft.departureAttempted;
    if (isCrewNewlyNeeded && hooks.serviceCrewReady) hooks.serviceCrewReady = false;
    if (hooks.releaseBoardingBridge?.() === false) return 'bridge';
    if (aircraft.departurePlan) return null;

    const isDue = secondsLeft <= 0;
    if (isDue && hooks.serviceCrewReady === false) return 'crew';
    if (isDue && hooks.serviceFleetPushReady === false) return 'tug';
    if (aircraft.departureAttempted) return null;
    const search = routeSearchFor(aircraft);
    const plan = search.value;
    const isReady = search.status !== 'pending' && (!plan || continuePreparation(aircraft, plan, now));
    if (!isDue) return null;
    if (!isReady) return 'route';
    if (plan) {
      aircraft.awaitsTaxiway = true;
      if (hasConflict(aircraft, plan, now)) return 'taxiway';
      startDeparture(aircraft, plan, now);
    }
    aircraft.departureAttempted = true;
    preparation.cancel(aircraft.flight.key);
    return null;
  }

  /** Returns the search for a route from the aircraft's present pose, and starts it if necessary. */
  function routeSearchFor(aircraft: ParkedAircraft): RouteSearch {
    const { flight, layout, model, routePreparation: existingSearch } = aircraft;
    const modelAndPose = preparationSignature(model, layout);
    if (existingSearch && aircraft.preparationSignature === modelAndPose) return existingSearch;
    preparation.cancel(flight.key);
    const newSearch = preparation.request(flight.key, layout, model);
    aircraft.routePreparation = newSearch;
    aircraft.preparationSignature = modelAndPose;
    return newSearch;
  }

  function startDeparture(aircraft: ParkedAircraft, foundPlan: DeparturePlan, now: number): void {
    // At Kaohsiung, the plan that was found for a stand serves all aircraft of the same type there. Each needs its own
    // copy, because its progress is stored in it.
    const isPlanReused = isKaohsiung;
    const plan = isPlanReused ? { ...foundPlan } : foundPlan;
    aircraft.departurePlan = plan;
    aircraft.departureMotion = createMotion(aircraft, plan);
    aircraft.departureUpdated = now;
    aircraft.pushbackAt = now;
  }

  /** Whether the aircraft has left its stand, but has not reached the holding point at its runway yet. */
  const isUnderWay = ({ departurePlan, retired, groundPlan }: ParkedAircraft): boolean =>
    Boolean(departurePlan) && !retired && !groundPlan?.holding;

  /** Whether the aircraft is being pushed back. The pushback ends when tug and crew have left. */
  function isBeingPushed(aircraft: ParkedAircraft): boolean {
    const { departurePlan, groundPlan } = aircraft;
    if (!departurePlan || !isUnderWay(aircraft)) return false;
    const hasCrewLeft = groundPlan?.groundDispatch?.cleared === true;
    // An aircraft that fades out has no crew any more. Only its distance then shows that its pushback had ended.
    const isPastPushback = departurePlan.distance > departurePlan.pushLength;
    return !hasCrewLeft && !isPastPushback;
  }

  /**
   * Whether the aircraft will still arrive at the runway. It will not if it is there already, if it is stuck on its
   * way, or if it has not left its stand in time.
   */
  function isStillExpectedAtRunway(aircraft: ParkedAircraft, now: number): boolean {
    const { groundHold: hasDeparted, departurePlan, departureAttempted, groundPlan, pushbackAt = now } = aircraft;
    if (hasDeparted) return false;
    if (departurePlan) {
      const isAlreadyAtRunway = groundPlan?.holding;
      const isStuck = now - pushbackAt >= STUCK_AFTER_S;
      return !isAlreadyAtRunway && !isStuck;
    }
    const canStillDepart = secondsToLeave(aircraft, now) >= TURNAROUND.minSecondsLeft; // up to half an hour late
    return !departureAttempted && canStillDepart;
  }

  /**
   * Returns the departure plan of the other aircraft if that one goes first: if it is already on its way to the runway,
   * or if it also waits and was due earlier. Otherwise returns null.
   */
  function planOfOtherWithPriority(aircraft: ParkedAircraft, other: ParkedAircraft, now: number): DeparturePlan | null {
    if (other === aircraft) return null;
    if (other.departurePlan) return isUnderWay(other) ? other.departurePlan : null;
    const isDueEarlier = secondsToLeave(other, now) < secondsToLeave(aircraft, now);
    return other.awaitsTaxiway && isDueEarlier ? (other.routePreparation?.value ?? null) : null;
  }

  function hasConflict(aircraft: ParkedAircraft, plan: DeparturePlan, now: number): boolean {
    for (const other of parked.values()) {
      const otherPlan = planOfOtherWithPriority(aircraft, other, now);
      if (otherPlan && departurePlansConflict(plan, otherPlan)) return true;
    }
    return false;
  }

  const preparations = new WeakMap<ParkedAircraft, { plan: DeparturePlan; steps: SlicedBuild<void> }>();

  /**
   * Prepares a departure, one step in each frame, because all steps at once would delay the frame. Returns true when
   * all steps are done.
   */
  function continuePreparation(aircraft: ParkedAircraft, plan: DeparturePlan, now: number): boolean {
    let running = preparations.get(aircraft);
    if (running?.plan !== plan) {
      running = { plan, steps: fillDepartureCachesInSlices(aircraft, plan, now) };
      preparations.set(aircraft, running);
    }
    return running.steps.next().done === true;
  }

  /** The functions called here cache their results, so that the departure can later start within one frame. */
  function* fillDepartureCachesInSlices(aircraft: ParkedAircraft, plan: DeparturePlan, now: number): SlicedBuild<void> {
    departureSweepSegments(plan);
    yield;
    aircraft.maneuverEnvelope = buildManeuverEnvelope(plan);
    yield;
    for (const other of [...parked.values()]) {
      const otherPlan = planOfOtherWithPriority(aircraft, other, now);
      if (!otherPlan) continue;
      departurePlansConflict(plan, otherPlan);
      yield;
    }
  }

  const createMotion = (aircraft: ParkedAircraft, plan: DeparturePlan) =>
    createDepartureMotion(plan, {
      locate: routes.locate,
      clear: preparation.isAircraftClear,
      serviceClear: preparation.isActorClear,
      serviceReady: () => serviceHooksOf(aircraft).dispatchServiceClear !== false,
      dispatchOptions(pose) {
        const { serviceDispatchOptions, serviceFleetDispatchStart } = serviceHooksOf(aircraft);
        return serviceDispatchOptions?.(pose) ?? { tugStart: serviceFleetDispatchStart?.(pose) ?? null };
      },
    });

  function moveAlongRoute(aircraft: ParkedAircraft, plan: DeparturePlan, now: number): ParkedGroundPlan {
    const elapsedS = now - (aircraft.departureUpdated ?? now);
    const maxElapsedS = canCatchUp ? MAX_CATCH_UP_S : MAX_MOTION_STEP_S;
    aircraft.departureUpdated = now;
    const sample = advanceMotion(aircraft, Math.min(Math.max(elapsedS, 0), maxElapsedS), now);
    plan.distance = sample.distance;
    plan.speed = sample.speed;
    setPose(aircraft, sample.point, sample.yaw);

    if (isKaohsiung && occupancyRegistry) {
      recordProgress(aircraft, sample, now);
      const stallReason = stallReasonOf(aircraft, now);
      if (stallReason) return endSimulation(aircraft, stallReason, now);
    }
    const { reverse, finished: isAtRunway, groundDispatch: crewExit } = sample;
    return {
      phase: departurePhase(sample),
      fuel: false,
      baggage: false,
      tug: reverse && !crewExit,
      marshal: reverse,
      push: reverse ? Math.min(1, sample.distance / plan.pushLength) : 0,
      speed: sample.speed * KMH_PER_MPS,
      holding: isAtRunway,
      departureTaxi: !reverse,
      groundDispatch: crewExit,
    };
  }

  /**
   * Moves the aircraft on by `dt`, in short steps. It looks for obstacles once in each step, so in a long one it could
   * run into them.
   */
  function advanceMotion(aircraft: ParkedAircraft, dt: number, now: number): DepartureSample {
    const motion = aircraft.departureMotion!;
    motionObstacles.length = 0;
    for (const other of findRecentBlockers(aircraft, now).blockers) motionObstacles.push(other);
    for (const vehicle of serviceObstacles(occupantId(aircraft))) motionObstacles.push(vehicle);
    if (!canCatchUp) return motion.sample(dt, motionObstacles); // `dt` is one step at most
    let sample = motion.sample(0, motionObstacles); // the result if no time has passed
    for (let remainingS = dt; remainingS > ROUNDING_ERROR_S; remainingS -= MAX_MOTION_STEP_S)
      sample = motion.sample(Math.min(remainingS, MAX_MOTION_STEP_S), motionObstacles);
    return sample;
  }

  // ── Simulations that end early ──

  /** Records when the aircraft last moved on, and since when it has waited at the runway. */
  function recordProgress(aircraft: ParkedAircraft, sample: DepartureSample, now: number): void {
    const { distance, reverse, pushStopped, finished: isAtRunway } = sample;
    const progress = (aircraft.departureProgress ??= { distance, at: now });
    const isPushback = reverse || pushStopped;
    if (isPushback || distance - progress.distance >= MIN_PROGRESS_M) {
      progress.distance = distance;
      progress.at = now;
    }
    aircraft.runwayHoldAt = isAtRunway ? (aircraft.runwayHoldAt ?? now) : undefined;
  }

  /**
   * Returns why the simulation must end: the aircraft has waited at the runway, or stood on a taxiway, for too long.
   * Returns null if it must not.
   */
  function stallReasonOf({ runwayHoldAt, departureProgress }: ParkedAircraft, now: number): SimulationEnd | null {
    if (runwayHoldAt !== undefined) return now - runwayHoldAt >= MAX_STALL_S ? 'runway-hold-ended' : null;
    const lastProgressAt = departureProgress?.at ?? now;
    return now - lastProgressAt >= MAX_STALL_S ? 'taxi-no-progress' : null;
  }

  function endSimulation(aircraft: ParkedAircraft, reason: SimulationEnd, now: number): ParkedGroundPlan {
    aircraft.estimateEnded = { at: now, reason };
    aircraft.groundPlan = { ...NO_GROUND_SERVICES, phase: '地面推估已結束 · 等待新位置資料' };
    fadeOut(aircraft, now);
    onSimulationEnd(aircraft);
    return aircraft.groundPlan;
  }

  function fadeOut(aircraft: ParkedAircraft, now: number): void {
    const isFadingAlready = aircraft.dataFade !== undefined;
    if (isFadingAlready) return;
    aircraft.dataFade = createMaterialFade(aircraft.object);
    aircraft.dataEndAt = now;
  }

  // ── Pushback without a taxi route ──

  function pushStraightBack(
    aircraft: ParkedAircraft,
    groundPlan: ParkedGroundPlan & { push: number },
    now: number,
  ): ParkedGroundPlan {
    const { layout, pushDistance: maxPushM = 0, pushTravel: pushedM = 0 } = aircraft;
    const { push: scheduledPushShare } = groundPlan;
    const dueM = Math.max(pushedM, scheduledPushShare * maxPushM);
    const isBlocked = dueM > pushedM && !canPushTo(aircraft, dueM, now);
    const reachedM = isBlocked ? pushedM : dueM;
    aircraft.pushTravel = reachedM;
    setPose(aircraft, pointBehind(layout, reachedM), layout.yaw);

    if (isBlocked) return { ...groundPlan, phase: '後推等待推估' };
    if (scheduledPushShare > 0 && maxPushM === 0) return { ...groundPlan, phase: '後推空間待確認（推估）' };
    return hasFoundNoRoute(aircraft) ? { ...groundPlan, phase: '滑行路徑待確認（推估）' } : groundPlan;
  }

  /** Whether nothing is in the way between the present position and `targetM` metres behind the stand. */
  function canPushTo(aircraft: ParkedAircraft, targetM: number, now: number): boolean {
    const { layout, model, pushTravel: pushedM = 0 } = aircraft;
    const { blockers } = findRecentBlockers(aircraft, now);
    const isClearAfter = (distanceM: number) =>
      preparation.isAircraftClear(model, pointBehind(layout, distanceM), layout.yaw, blockers);
    for (let distanceM = pushedM; distanceM < targetM; distanceM += PUSH_STEP_M)
      if (!isClearAfter(distanceM)) return false;
    return isClearAfter(targetM);
  }

  /** Whether the aircraft needs no update in this frame, because it does not move and was updated a moment ago. */
  function canSkipUpdate(aircraft: ParkedAircraft, now: number): boolean {
    const { dataFade, departurePlan, groundPlan, lastPoseTime = -Infinity } = aircraft;
    const wasJustUpdated = Math.abs(now - lastPoseTime) < RESTING_UPDATE_S;
    const isFadingOut = dataFade !== undefined;
    if (!wasJustUpdated || isFadingOut) return false;
    const isWaitingAtRunway = groundPlan?.holding === true;
    return departurePlan ? isWaitingAtRunway : secondsToLeave(aircraft, now) > READY_TO_LEAVE_AT_S;
  }

  return {
    /** Updates one aircraft, even if it was updated a moment ago. */
    updateAircraft,
    /** Call this in every frame. Aircraft that do not move are updated only once a second. */
    update(now: number): void {
      preparation.advance();
      for (const aircraft of parked.values()) if (!canSkipUpdate(aircraft, now)) updateAircraft(aircraft, now);
    },
    setPose,
    reserveStand,
    canStayVisibleInTightSpace,
    isBeingPushed,
    isStillExpectedAtRunway,
    hasVacatedStand,
    fadeOut,
    footprintOf,
  };
}

function departurePhase(sample: DepartureSample): string {
  const { finished: isAtRunway, pushStopped, groundDispatch: crewExit, blocked, reverse } = sample;
  if (isAtRunway) return '跑道前等待推估';
  if (pushStopped && crewExit) return crewExit.label;
  if (blocked) return '地面等待推估';
  if (pushStopped) return '推出完成，停穩（推估）';
  return reverse ? '後推轉向推估' : '出發滑行推估';
}
