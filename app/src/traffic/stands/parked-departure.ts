import { createDepartureMotion, type DepartureSample } from '../../aircraft/motion/ground/departure-motion';
import type { DeparturePlan } from '../../aircraft/motion/ground/departure-segments';
import type { GroundOccupancy } from '../../aircraft/motion/ground/occupancy';
import type { GroundPlanner } from '../../aircraft/motion/ground/planner';
import { KMH_PER_MPS } from '../../aircraft/motion/motion-units';
import type { Footprint } from '../../aircraft/placement/footprints';
import { footprintsTouch } from '../../aircraft/placement/ground-obstacles';
import { aircraftFootprintOf, settleAircraftOnGround } from '../../aircraft/placement/model-placement';
import type { StandPlacer } from '../../aircraft/placement/stand-placement';
import type { PlanPoint } from '../../core/plan';
import type { ServiceDispatchFlags } from '../../ground/services/aircraft-servicing';
import { LEAVING_S, secondsToDeparture, TURNAROUND_S, turnaroundPhase } from '../../ground/services/turnaround';
import { createMaterialFade } from '../../ground/vehicles/material-fade';
import type { BoardingBridgeHooks } from '../../scene/blocks/airfield/boarding-bridges';
import type { ParkedAircraft, ParkedGroundPlan } from './boarding-stands';
import { buildManeuverEnvelope, departurePlansConflict, departureSweepSegments } from './departure-conflicts';
import { type DeparturePreparation, preparationSignature } from './departure-preparation';

const hooksOf = ({ object }: ParkedAircraft) => object.userData as Partial<BoardingBridgeHooks> & ServiceDispatchFlags;
export const ownerOf = ({ flight }: Pick<ParkedAircraft, 'flight'>): string => `parked:${flight.key}`;

const FADE_S = 3;
const RESERVED_S = 3;
const RENEWED_S = 1;
const RESTING_S = 1;
/** Others move less than the distance kept from them within this time. */
const LOOK_AGAIN_S = 0.25;
const SLICE_S = 0.1;
const MAX_STEP_S = 1;
const PUSH_STEP_M = 2;
/** Maximum from the pushback to the runway. An aircraft that takes longer is stuck. */
const MAX_TAXI_S = 1200;
/** Where estimates must not stand around: after this long they end. */
const STALLED_S = 90;
const PROGRESS_M = 0.25;
export type EstimateEnd = 'runway-hold-ended' | 'taxi-no-progress' | 'in-the-way';
const IDLE = { fuel: false, baggage: false, tug: false, marshal: false, push: 0, speed: 0 };

type ParkedDeparturesOptions = {
  isKaohsiung: boolean;
  standLayout: StandPlacer;
  occupancy: GroundOccupancy | null;
  routes: Pick<GroundPlanner, 'locate'>;
  preparation: DeparturePreparation;
  parked: ReadonlyMap<string, ParkedAircraft>;
  /** What reported aircraft cover, and without a registry also what they are about to. */
  onGround(): readonly Footprint[];
  serviceObstacles(owner: string): readonly Footprint[];
  /** The estimate is over before anybody has seen the aircraft. */
  onEnd(aircraft: ParkedAircraft): void;
};

/** Takes parked aircraft through their turnaround and out to the runway. */
export function createParkedDepartures({
  isKaohsiung,
  standLayout,
  occupancy,
  routes,
  preparation,
  parked,
  onGround,
  serviceObstacles,
  onEnd,
}: ParkedDeparturesOptions) {
  // ── What is in the way ──

  const footprintOf = ({ object, model }: ParkedAircraft): Footprint => aircraftFootprintOf(object, model);

  const blockers: Footprint[] = []; // of the departure that moves
  const looks = new WeakMap<ParkedAircraft, { at: number; blockers: readonly Footprint[] }>();

  /** What the aircraft must not touch, as it was a moment ago. */
  function lookAround(aircraft: ParkedAircraft, now: number) {
    let look = looks.get(aircraft);
    if (!look || !(Math.abs(now - look.at) < LOOK_AGAIN_S)) {
      looks.set(aircraft, (look = { at: now, blockers: blockersOf(aircraft, now) }));
    }
    return look;
  }

  function blockersOf(aircraft: ParkedAircraft, now: number): readonly Footprint[] {
    if (occupancy) return occupancy.blockers(ownerOf(aircraft), now);
    const others = [...parked.values()].filter((other) => other !== aircraft && other.object.visible);
    return [...onGround(), ...others.map(footprintOf)];
  }

  function hasVacated(aircraft: ParkedAircraft): boolean {
    const { departurePlan, pushTravel = 0, layout } = aircraft;
    return (Boolean(departurePlan) || pushTravel > 0) && standLayout.clear(layout, [footprintOf(aircraft)]);
  }

  function reserve(aircraft: Pick<ParkedAircraft, 'flight' | 'gate' | 'layout'>, now: number): boolean {
    if (!occupancy) return true;
    const { gate, layout } = aircraft;
    const reservation = { resource: `stand:${gate.id}`, layout, until: now + RESERVED_S, kind: 'stand' } as const;
    return occupancy.reserve(ownerOf(aircraft), reservation, now);
  }

  /**
   * Whether an aircraft stays visible while others come near, on its stand or taxiing. Only a reported aircraft that
   * touches it takes its place, or a neighbour that is pushed back over its stand. One that is being pushed gives way
   * earlier, because its tug and crew need time to leave.
   */
  function staysInSight(aircraft: ParkedAircraft): boolean {
    const { departurePlan, pushTravel = 0 } = aircraft;
    if (pushTravel > 0 || isBeingPushed(aircraft)) return false;
    const own = footprintOf(aircraft);
    const isPushedOver = ({ maneuverEnvelope }: ParkedAircraft) =>
      maneuverEnvelope !== undefined && footprintsTouch(maneuverEnvelope, own);
    if (!departurePlan && [...parked.values()].some((other) => isBeingPushed(other) && isPushedOver(other)))
      return false;
    return standLayout.clear(own, onGround());
  }

  function keepGround(aircraft: ParkedAircraft, registry: GroundOccupancy, now: number): void {
    const { object } = aircraft;
    const { at, blockers } = lookAround(aircraft, now);
    if (at !== now) return;
    object.visible = standLayout.clear(footprintOf(aircraft), blockers) || staysInSight(aircraft);
    if (!object.visible || hasVacated(aircraft)) {
      registry.release(ownerOf(aircraft));
      aircraft.reservedAt = undefined;
    } else if (!(now - (aircraft.reservedAt ?? -Infinity) < RENEWED_S)) {
      reserve(aircraft, now);
      aircraft.reservedAt = now;
    }
  }

  /** Off its stand, where an aircraft that was really seen comes along: that one can't wait for an estimate. */
  function isInTheWay(aircraft: ParkedAircraft): boolean {
    const { departurePlan, pushTravel = 0 } = aircraft;
    if (!(pushTravel > 0 || departurePlan?.distance)) return false;
    const footprint = footprintOf(aircraft);
    return onGround().some((other) => footprintsTouch(footprint, other));
  }

  // ── One step ──

  function place({ object }: ParkedAircraft, [x, z]: PlanPoint, yaw: number): void {
    object.position.set(x, 0, z);
    object.rotation.set(0, yaw, 0);
    settleAircraftOnGround(object);
  }

  const secondsLeft = ({ flight, syncedAt }: ParkedAircraft, now: number): number =>
    secondsToDeparture(flight, now - syncedAt);

  function step(aircraft: ParkedAircraft, now: number): void {
    aircraft.lastPoseTime = now;
    if (aircraft.dataFade) {
      const faded = (now - (aircraft.dataEndAt ?? now)) / FADE_S;
      aircraft.dataFade.set(Math.max(0, 1 - faded));
      if (faded >= 1) {
        aircraft.retired = true;
        aircraft.object.visible = false;
        return;
      }
    } else {
      aircraft.groundPlan = turnaround(aircraft, now);
      if (!occupancy && isInTheWay(aircraft)) endEstimate(aircraft, 'in-the-way', now);
    }
    if (occupancy) keepGround(aircraft, occupancy, now);
  }

  function turnaround(aircraft: ParkedAircraft, now: number): ParkedGroundPlan {
    const t = secondsLeft(aircraft, now);
    const base = turnaroundPhase(t);
    if (t < TURNAROUND_S.last && !aircraft.departurePlan)
      return { ...base, push: 0, phase: '班表時序待更新 · 原地等待（推估）' };
    // However late it can go, its tug and crew stay: the timetable would call them off, and it would push back alone.
    const crew = t <= LEAVING_S;
    const waits = (phase: string) => ({ ...base, tug: crew, marshal: crew, push: 0, phase });

    const hooks = hooksOf(aircraft);
    // Nobody is missing while nobody is wanted: until the services have answered for a tug and a crew, these are.
    const isNewlyWanted = crew && !aircraft.groundPlan?.tug && !aircraft.departureAttempted;
    if (isNewlyWanted && hooks.serviceCrewReady) hooks.serviceCrewReady = false;
    if (t > LEAVING_S) hooks.allowBoardingBridge?.();
    else if (hooks.releaseBoardingBridge?.() === false) return waits('空橋撤離中（推估）');

    if (t <= 0 && !aircraft.departurePlan) {
      if (hooks.serviceCrewReady === false) return waits('地勤人員派遣中（推估）');
      if (hooks.serviceFleetPushReady === false) return waits('牽引車派遣中（推估）');
    }
    if (t <= LEAVING_S && !aircraft.departurePlan && !aircraft.departureAttempted) {
      const job = prepare(aircraft);
      const isReady = job.status !== 'pending' && (!job.value || getReady(aircraft, job.value, now));
      if (t <= 0 && !isReady) return waits('滑行路徑準備中（推估）');
      if (t <= 0 && !depart(aircraft, now)) return waits('滑行通道待命（推估）');
    }
    if (aircraft.departurePlan) return taxi(aircraft, aircraft.departurePlan, now);
    if (occupancy && aircraft.departureAttempted) {
      return { ...base, tug: false, marshal: false, push: 0, phase: '滑行路徑待確認（推估）' };
    }
    return pushStraight(aircraft, base, now);
  }

  // ── Departure ──

  function prepare(aircraft: ParkedAircraft) {
    const { flight, layout, model } = aircraft;
    const signature = preparationSignature(model, layout);
    if (!aircraft.routePreparation || signature !== aircraft.preparationSignature) {
      preparation.cancel(flight.key);
      aircraft.preparationSignature = signature;
      aircraft.routePreparation = preparation.request(flight.key, layout, model);
    }
    return aircraft.routePreparation;
  }

  /** False while another departure is in the way; the route is known by now, or that there is none. */
  function depart(aircraft: ParkedAircraft, now: number): boolean {
    const { flight, routePreparation } = aircraft;
    const found = routePreparation?.value;
    if (found) {
      aircraft.awaitsTaxiway = true;
      if (isCrossed(aircraft, found, now)) return false;
      // Here aircraft of one type share the route of a stand, and each writes its progress into its own plan.
      const plan = isKaohsiung ? { ...found } : found;
      aircraft.departurePlan = plan;
      aircraft.departureMotion = startMotion(aircraft, plan);
      aircraft.departureUpdated = aircraft.pushedBackAt = now;
    }
    aircraft.departureAttempted = true;
    preparation.cancel(flight.key);
    return true;
  }

  const isUnderWay = ({ departurePlan, retired, groundPlan }: ParkedAircraft) =>
    Boolean(departurePlan && !retired && !groundPlan?.holding);
  /** False once it taxies, and also when it fades away on its taxi route. */
  const isBeingPushed = (aircraft: ParkedAircraft) => {
    const { departurePlan: plan, groundPlan } = aircraft;
    return isUnderWay(aircraft) && !groundPlan?.groundDispatch?.cleared && plan!.distance <= plan!.pushLength;
  };

  /** Whether an aircraft can still leave its stand, or is on its way to the runway. */
  function isBeforeRunway(aircraft: ParkedAircraft, now: number): boolean {
    const { groundHold, departurePlan, departureAttempted, groundPlan, pushedBackAt = now } = aircraft;
    if (groundHold) return false;
    if (departurePlan) return !groundPlan?.holding && now - pushedBackAt < MAX_TAXI_S;
    return !departureAttempted && secondsLeft(aircraft, now) >= TURNAROUND_S.last;
  }

  /** The route of another departure if that is under way, or waits for the taxiway and was due to leave earlier. */
  function routeAhead(aircraft: ParkedAircraft, other: ParkedAircraft, now: number): DeparturePlan | null {
    if (other === aircraft) return null;
    if (other.departurePlan) return isUnderWay(other) ? other.departurePlan : null;
    const isFirst = other.awaitsTaxiway && secondsLeft(other, now) < secondsLeft(aircraft, now);
    return (isFirst && other.routePreparation?.value) || null;
  }

  function isCrossed(aircraft: ParkedAircraft, plan: DeparturePlan, now: number): boolean {
    for (const other of parked.values()) {
      const route = routeAhead(aircraft, other, now);
      if (route && departurePlansConflict(plan, route)) return true;
    }
    return false;
  }

  const readying = new WeakMap<ParkedAircraft, { plan: DeparturePlan; steps: Generator<unknown, void> }>();

  /** Works out what leaving asks for, a part in each frame: all of it at once made the frame late. True when it is done. */
  function getReady(aircraft: ParkedAircraft, plan: DeparturePlan, now: number): boolean {
    let known = readying.get(aircraft);
    if (known?.plan !== plan)
      readying.set(aircraft, (known = { plan, steps: prepareDepartureInSlices(aircraft, plan, now) }));
    return known.steps.next().done === true;
  }

  function* prepareDepartureInSlices(
    aircraft: ParkedAircraft,
    plan: DeparturePlan,
    now: number,
  ): Generator<unknown, void> {
    yield departureSweepSegments(plan);
    yield (aircraft.maneuverEnvelope = buildManeuverEnvelope(plan));
    for (const other of [...parked.values()]) {
      const route = routeAhead(aircraft, other, now);
      if (route) yield departurePlansConflict(plan, route);
    }
  }

  const startMotion = (aircraft: ParkedAircraft, plan: DeparturePlan) =>
    createDepartureMotion(plan, {
      locate: routes.locate,
      clear: preparation.isAircraftClear,
      serviceClear: preparation.isActorClear,
      serviceReady: () => hooksOf(aircraft).dispatchServiceClear !== false,
      dispatchOptions(pose) {
        const { serviceDispatchOptions, serviceFleetDispatchStart } = hooksOf(aircraft);
        return serviceDispatchOptions?.(pose) ?? { tugStart: serviceFleetDispatchStart?.(pose) ?? null };
      },
    });

  function taxi(aircraft: ParkedAircraft, plan: DeparturePlan, now: number): ParkedGroundPlan {
    const since = now - (aircraft.departureUpdated ?? now);
    aircraft.departureUpdated = now;
    const sample = advance(aircraft, Math.min(Math.max(since, 0), occupancy ? MAX_STEP_S : SLICE_S), now);
    plan.distance = sample.distance;
    plan.speed = sample.speed;
    place(aircraft, sample.point, sample.yaw);

    const { reverse, finished, groundDispatch } = sample;
    const groundPlan: ParkedGroundPlan = {
      phase: departurePhase(sample),
      fuel: false,
      baggage: false,
      tug: reverse && !groundDispatch,
      marshal: reverse,
      push: reverse ? Math.min(1, sample.distance / plan.pushLength) : 0,
      speed: sample.speed * KMH_PER_MPS,
      holding: finished,
      departureTaxi: !reverse,
      groundDispatch,
    };
    const reason = isKaohsiung && occupancy ? stallOf(aircraft, sample, now) : null;
    return reason ? endEstimate(aircraft, reason, now) : groundPlan;
  }

  function advance(aircraft: ParkedAircraft, dt: number, now: number): DepartureSample {
    const motion = aircraft.departureMotion!;
    blockers.length = 0;
    for (const other of lookAround(aircraft, now).blockers) blockers.push(other);
    for (const actor of serviceObstacles(ownerOf(aircraft))) blockers.push(actor);
    if (!occupancy) return motion.sample(dt, blockers);
    let sample = motion.sample(0, blockers);
    for (let left = dt; left > 1e-9; left -= SLICE_S) sample = motion.sample(Math.min(left, SLICE_S), blockers);
    return sample;
  }

  // ── Estimates that lead nowhere ──

  function stallOf(aircraft: ParkedAircraft, sample: DepartureSample, now: number) {
    const { distance, reverse, pushStopped, finished } = sample;
    const progress = (aircraft.departureProgress ??= { distance, at: now });
    if (distance - progress.distance >= PROGRESS_M || reverse || pushStopped) {
      progress.distance = distance;
      progress.at = now;
    }
    aircraft.runwayHoldAt = finished ? (aircraft.runwayHoldAt ?? now) : undefined;
    if (aircraft.runwayHoldAt !== undefined) {
      return now - aircraft.runwayHoldAt >= STALLED_S ? 'runway-hold-ended' : null;
    }
    return now - progress.at >= STALLED_S ? 'taxi-no-progress' : null;
  }

  function endEstimate(aircraft: ParkedAircraft, reason: EstimateEnd, now: number): ParkedGroundPlan {
    aircraft.estimateEnded = { at: now, reason };
    aircraft.groundPlan = { ...IDLE, phase: '地面推估已結束 · 等待新位置資料' };
    fadeOut(aircraft, now);
    onEnd(aircraft);
    return aircraft.groundPlan;
  }

  function fadeOut(aircraft: ParkedAircraft, now: number): void {
    if (aircraft.dataFade) return;
    aircraft.dataFade = createMaterialFade(aircraft.object);
    aircraft.dataEndAt = now;
  }

  // ── Without a route ──

  function pushStraight(
    aircraft: ParkedAircraft,
    base: ParkedGroundPlan & { push: number },
    now: number,
  ): ParkedGroundPlan {
    const { layout, pushDistance = 0, departureAttempted, pushTravel = 0 } = aircraft;
    const target = Math.max(pushTravel, base.push * pushDistance);
    const at = (travel: number): PlanPoint => [
      layout.center[0] - layout.u[0] * travel,
      layout.center[1] - layout.u[1] * travel,
    ];
    let phase = departureAttempted ? '滑行路徑待確認（推估）' : base.phase;
    if (base.push > 0 && pushDistance === 0) phase = '後推空間待確認（推估）';
    if (target > pushTravel) {
      const { blockers } = lookAround(aircraft, now);
      let travel = pushTravel;
      while (travel < target && preparation.isAircraftClear(aircraft.model, at(travel), layout.yaw, blockers)) {
        travel = Math.min(target, travel + PUSH_STEP_M);
      }
      if (travel === target && preparation.isAircraftClear(aircraft.model, at(target), layout.yaw, blockers)) {
        aircraft.pushTravel = target;
      } else phase = '後推等待推估';
    }
    place(aircraft, at(aircraft.pushTravel ?? 0), layout.yaw);
    return phase === base.phase ? base : { ...base, phase };
  }

  /** Nothing about it changes within a few frames: it stands at its gate, or waits at the runway. */
  function isResting(aircraft: ParkedAircraft, now: number): boolean {
    const { dataFade, departurePlan, groundPlan, lastPoseTime = -Infinity } = aircraft;
    const stands = departurePlan ? groundPlan?.holding === true : secondsLeft(aircraft, now) > LEAVING_S;
    return !dataFade && stands && Math.abs(now - lastPoseTime) < RESTING_S;
  }

  return {
    /** Moves one aircraft on, whatever time has passed. */
    step,
    /** One frame of all of them. */
    update(now: number): void {
      preparation.advance();
      for (const aircraft of parked.values()) if (!isResting(aircraft, now)) step(aircraft, now);
    },
    place,
    reserve,
    staysInSight,
    isBeingPushed,
    isBeforeRunway,
    hasVacated,
    fadeOut,
    footprintOf,
  };
}

function departurePhase({ finished, pushStopped, groundDispatch, blocked, reverse }: DepartureSample): string {
  if (finished) return '跑道前等待推估';
  if (pushStopped && groundDispatch) return groundDispatch.label;
  if (blocked) return '地面等待推估';
  if (pushStopped) return '推出完成，停穩（推估）';
  return reverse ? '後推轉向推估' : '出發滑行推估';
}
