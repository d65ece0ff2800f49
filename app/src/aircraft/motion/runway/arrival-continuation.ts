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
import type { ArrivalRouting, GroundPlanner, GroundPlannerOptions, OtherAircraft, StandRoute } from '../ground/planner';
import { createRouteBlockScanner } from '../ground/route-block-scanner';
import { finish } from '../ground/route-search';
import { compatibleStandsFor } from '../ground/stand-candidates';
import { createTaxiMotion, type MotionSample, type TaxiMotion } from '../ground/taxi-motion';
import { isNumber, KMH_PER_MPS, turnTowards, yawOfHeading } from '../motion-units';
import { rememberLastPosition } from '../track/last-position-ghost';
import type { ObservationSample, ObservedAircraft } from '../track/observed-aircraft';
import { OBSERVATION_DISPLAY_DELAY } from '../track/render-clock';
import { clearArrivalPlan, isGoAroundActive } from './go-around';
import { gateOf, isAmbiguous, isCancelled, scheduledArrivalOf } from './scheduled-arrival';

export type ArrivalCandidate = {
  row: ScheduleRow;
  /** The gate that the schedule names. */
  gate: SceneFeature | null;
  /** Where it names none: stands that suit the aircraft, best first. */
  stands: SceneFeature[];
  /** Page clock, seconds. */
  at: number;
};

export type ArrivalPlan = StandRoute & {
  /** "stand:" and the id of the gate or stand. */
  resource: string;
  /** Time of the last report when the plan was made. */
  stamp: number;
  /** Metres along the route. */
  distance: number;
  /** m/s */
  speed: number;
  /** Render clock, seconds. */
  started: number;
  /** Page clock, seconds. */
  expires: number;
  gate: string | null;
  standRef: string | null;
  standEstimated: boolean;
  /** Render clock, seconds. */
  parkedAt: number | null;
  blocked: boolean;
  motion?: TaxiMotion;
  /** Render time of the last step. */
  motionTime: number;
  /** Page clock at which its place was last reserved. */
  reservedAt?: number;
  /** When and where it last moved on. */
  lastGroundProgress?: { distance: number; at: number };
  blockedSince?: number | null;
};

type ArrivalContinuationOptions = Omit<GroundPlannerOptions, 'staticPreparation'> & ArrivalRouting;

/** The half of the ground planner that follows the schedule. */
type ArrivalContinuation = Pick<GroundPlanner, 'prepare' | 'sample' | 'end' | 'retain' | 'retainCandidate'> &
  Required<Pick<GroundPlanner, 'matchedArrivalRoute'>>;

const NOTES = {
  unknownStand: '實際機位未確認；收到地面觀測後才銜接相容機位推估',
  unknownGate: '到站門位尚無可用模型，停靠待確認',
  noGate: '官方到站門位尚未提供，停靠待確認',
  noWay: '尚無可安全銜接的滑行路徑或機位空間；保留最後觀測位置',
};
const LAST_MODEL_PHASE = '最後模型位置・等待觀測';

// Seconds
const CANDIDATE_LIVES_S = 600;
const EARLIEST_S = -15; // clocks differ
const REPORT = { currentS: 120, heldS: 146, silentS: 2, oldS: 46 };
const AIRBORNE_S = 300;
const RETRY_S = 30;
const PLAN_LIVES_S = { moving: 1800, parked: 1200 };
const HELD_UP_S = 90;
const MAX_GAP_S = 1;
const STEP_S = 0.1;
const RESERVED_EVERY_S = 1;

const ROLLS_KMH = 12;
const TURN_PER_S = 0.6; // rad; more than any bend of a way asks for
const MAX_FITS = 16;
const MOVED_ON_M = 0.25;
const EXIT_M = 70;
const STAND_NEAR_M = 85;
const BEYOND_WINGS_M = 2;

/** What is read of other aircraft; a parked one comes from the schedule and has no reports. */
type Other = Partial<Pick<ObservedAircraft, 'history' | 'renderState' | 'on_ground' | 'arrivalPlan' | 'model'>> & {
  object?: Object3D;
};

/** Carries landed aircraft on to the stand of their flight when their reports end, until a new report comes. */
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
  const ownerOf = ({ id }: ObservedAircraft) => `flight:${id}`;
  const reserved = new WeakMap<ObservedAircraft, StandFit>();
  /** Who looks for his way, and the time of his last report then. */
  const searches = new WeakMap<ObservedAircraft, { last: number; steps: ReturnType<typeof planInSlices> }>();
  const modelled = createAircraftPose();

  /** Also where somebody else has dropped the plan: its stand must not stay taken. */
  function releaseStand(aircraft: ObservedAircraft): void {
    const layout = reserved.get(aircraft);
    if (!layout) return;
    reserved.delete(aircraft);
    const owner = ownerOf(aircraft);
    if (occupancy?.claim(owner)?.layout === layout) occupancy.release(owner);
  }

  function release(aircraft: ObservedAircraft): void {
    searches.delete(aircraft);
    releaseStand(aircraft);
    aircraft.arrivalPlan = null;
  }

  function drop(aircraft: ObservedAircraft): void {
    release(aircraft);
    aircraft.arrivalCandidate = null;
    aircraft.arrivalHoldUntil = 0;
    aircraft.arrivalNote = '';
  }

  function reserve(aircraft: ObservedAircraft, resource: string, layout: StandFit, until: number, now: number) {
    if (!occupancy) return true;
    const done = occupancy.reserve(ownerOf(aircraft), { resource, layout, until, kind: 'stand' }, now);
    if (done) reserved.set(aircraft, layout);
    return done;
  }

  // ── Who arrives ──

  function prepare(aircraft: ObservedAircraft, schedule: SchedulePayload | undefined, now: number): void {
    const { arrivalCandidate: known, matchedService, observed_at } = aircraft;
    if (matchedService?.kind === 'departure' || (known && isCancelled(schedule, known.row))) {
      drop(aircraft);
      return;
    }
    const row = scheduledArrivalOf(aircraft, schedule, now);
    if (!row && isAmbiguous(aircraft)) {
      drop(aircraft);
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
        aircraft.arrivalNote = standEstimated ? NOTES.unknownStand : row.gate ? NOTES.unknownGate : NOTES.noGate;
      } else if (aircraft.arrivalNote !== NOTES.noWay) {
        aircraft.arrivalNote = '';
      }
    }
    const { arrivalCandidate: candidate, arrivalHoldUntil = 0, arrivalPlan } = aircraft;
    if (candidate && now - candidate.at > CANDIDATE_LIVES_S && now >= arrivalHoldUntil && !arrivalPlan) {
      aircraft.arrivalCandidate = null;
    }
  }

  /** The free places at the stands of a candidate, the best first. */
  function* fitsFor(
    { gate, stands }: ArrivalCandidate,
    type: string,
    occupied: readonly Footprint[],
  ): Generator<{ fit: StandFit; target: SceneFeature }> {
    let left = MAX_FITS;
    for (const target of gate ? [gate] : stands) {
      for (let tried = 0; left > 0; tried++, left--) {
        let before = tried;
        const fit = standLayout.place(type, target, occupied, () => before-- === 0);
        if (!fit) break;
        yield { fit, target };
      }
    }
  }

  // ── Others ──

  const others: Footprint[] = [];

  /** What is in the way where nobody keeps a register. One list, written again with every call. */
  function visibleOthers(aircraft: ObservedAircraft, everyone: OtherAircraft, withPlans: boolean): Footprint[] {
    others.length = 0;
    for (const other of everyone as readonly Other[]) {
      const { object, renderState, on_ground, history, arrivalPlan } = other;
      if (other === aircraft || !object?.visible) continue;
      if (!(renderState?.ground ?? on_ground ?? !history)) continue;
      others.push(aircraftFootprintOf(object, history ? modelFor(other as ObservedAircraft) : other.model));
      if (withPlans && arrivalPlan) others.push(arrivalPlan.layout);
    }
    return others;
  }

  // ── Beginning ──

  function mayBegin(aircraft: ObservedAircraft, pose: AircraftPose, newest: ObservationSample, now: number): boolean {
    const { arrivalCandidate: candidate, arrivalRetry = 0, on_ground, history, lastAirborne = -Infinity } = aircraft;
    const last = newest.observed_at;
    if (now - last > REPORT.currentS || !candidate || now - candidate.at > CANDIDATE_LIVES_S) return false;
    if ((!candidate.gate && !candidate.stands.length) || now < arrivalRetry) return false;
    if (!on_ground || !newest.on_ground || !pose.ground || !isNumber(newest.heading ?? newest.track)) return false;
    const flewLately = last - lastAirborne < AIRBORNE_S || history.some((sample) => sample.on_ground === false);
    return flewLately || (newest.speed_kmh ?? 0) >= ROLLS_KMH;
  }

  /** Guided along a taxiway, an aircraft is drawn beside its track: it goes on from there. */
  function drawnStart({ renderState: drawn }: ObservedAircraft, pose: AircraftPose): AircraftPose {
    const isGuided = drawn?.ground && drawn.groundGuided && !drawn.lastObserved;
    return isGuided ? Object.assign(copyAircraftPose(drawn), { speed: pose.speed }) : pose;
  }

  function reportedStart({ position, heading, track, speed_kmh }: ObservationSample, time: number): AircraftPose {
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
   * Looks for a way, a part of it in each frame: all at once, with the first move, made the frame late. Each part is told
   * where the aircraft is by then.
   */
  function* planInSlices(
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    { now, last, everyone }: { now: number; last: number; everyone: OtherAircraft },
  ): Generator<void, ArrivalPlan | null, AircraftPose> {
    const { history } = aircraft;
    const candidate = aircraft.arrivalCandidate!;
    const type = modelFor(aircraft);
    const unregistered = () => (standEstimated ? visibleOthers(aircraft, everyone, true) : []);
    const occupied = occupancy ? occupancy.blockers(ownerOf(aircraft), now) : unregistered().slice();
    // In the way of a reported aircraft that follows it, the model could only stop dead.
    const { object } = aircraft as Other;
    const here = object && aircraftFootprintOf(object, type);
    if (here && occupied.some((other) => footprintsOverlap(here, other))) return null;
    const isOld = standEstimated && now - last >= REPORT.oldS;
    const expires = now + PLAN_LIVES_S.moving;
    for (const { fit, target } of fitsFor(candidate, type, occupied)) {
      const from = isOld ? reportedStart(history[history.length - 1], pose.time) : drawnStart(aircraft, pose);
      const start = copyAircraftPose(from);
      const route = yield* routeToStand(aircraft, start, fit);
      pose = yield;
      const resource = `stand:${target.id}`;
      if (!route || !reserve(aircraft, resource, fit, expires, now)) continue;
      if (!occupancy && unregistered().some((other) => footprintsOverlap(fit, other))) continue; // taken meanwhile
      return {
        ...route,
        layout: fit,
        resource,
        stamp: last,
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

  function createMotion(plan: ArrivalPlan, type: string): TaxiMotion {
    const place = createMovingFootprint(type);
    const { length, span } = aircraftProfileFor(type);
    const route = { ...plan, model: type };
    const clear: Parameters<typeof createTaxiMotion>[1]['clear'] = (_model, [x, z], yaw, occupants, distance) =>
      distance < plan.airLength || standLayout.clear(place(x, z, Math.cos(yaw), -Math.sin(yaw)), occupants);
    const radius = Math.hypot(length, span) / 2 + BEYOND_WINGS_M;
    return createTaxiMotion(route, {
      locate,
      clear,
      blockedAt: createRouteBlockScanner(route, { locate, clear, radius }),
    });
  }

  // ── Going on ──

  function advance(plan: ArrivalPlan, motion: TaxiMotion, time: number, blockers: readonly Footprint[]) {
    let left = MathUtils.clamp(time - plan.motionTime, 0, MAX_GAP_S);
    let sample = occupancy && motion.sample(0, blockers); // whoever has come into its place stops it before it moves
    for (; !sample || left > 1e-9; left -= STEP_S) sample = motion.sample(Math.min(left, STEP_S), blockers);
    plan.motionTime = time;
    plan.distance = sample.distance;
    plan.speed = sample.speed;
    plan.blocked = sample.blocked;
    return sample;
  }

  /** Whether an aircraft has waited too long to be shown as if it still taxied. */
  function isStuck(plan: ArrivalPlan, flying: boolean, now: number): boolean {
    const { distance, parkedAt, blocked } = plan;
    if (icao === 'RCKH') {
      const progress = (plan.lastGroundProgress ??= { distance, at: now });
      if (distance - progress.distance >= MOVED_ON_M || flying || parkedAt !== null) {
        progress.distance = distance;
        progress.at = now;
      }
      if (now - progress.at >= HELD_UP_S) return true;
    }
    plan.blockedSince = blocked ? (plan.blockedSince ?? now) : null;
    return plan.blockedSince !== null && now - plan.blockedSince >= HELD_UP_S;
  }

  function freeze(aircraft: ObservedAircraft, time: number, pose: AircraftPose): AircraftPose {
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
    drop(aircraft);
    return last;
  }

  function sample(
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    time: number,
    dt: number,
    everyone: OtherAircraft,
  ): AircraftPose {
    if (!aircraft.arrivalPlan) releaseStand(aircraft);
    const { history } = aircraft;
    const newest = history[history.length - 1];
    if (!newest) return pose;
    const last = newest.observed_at;
    const now = time + OBSERVATION_DISPLAY_DELAY;

    if (isGoAroundActive(aircraft) || (aircraft.arrivalPlan && aircraft.on_ground !== true)) {
      if (!aircraft.arrivalPlan) return pose;
      release(aircraft);
      clearArrivalPlan(aircraft);
      return pose;
    }
    if (aircraft.arrivalPlan && last > aircraft.arrivalPlan.stamp) {
      release(aircraft);
      aircraft.arrivalRetry = 0;
      return pose;
    }
    if (time <= last + REPORT.silentS) return pose;
    if (occupancy && last <= (aircraft.arrivalEndedStamp ?? -Infinity)) return pose;

    if (!aircraft.arrivalPlan) {
      let search = searches.get(aircraft);
      if (search?.last !== last) {
        if (!mayBegin(aircraft, pose, newest, now)) return pose;
        search = { last, steps: planInSlices(aircraft, pose, { now, last, everyone }) };
        searches.set(aircraft, search);
      }
      const step = search.steps.next(pose);
      if (!step.done) return pose;
      searches.delete(aircraft);
      aircraft.arrivalPlan = step.value;
      aircraft.arrivalRetry = now + RETRY_S;
      aircraft.arrivalNote = step.value ? '' : NOTES.noWay;
    }
    const plan = aircraft.arrivalPlan;
    if (!plan) return pose;
    if (now >= plan.expires) {
      if (occupancy) return freeze(aircraft, now, aircraft.renderState ?? pose);
      drop(aircraft);
      return pose;
    }

    const blockers = occupancy?.blockers(ownerOf(aircraft), now) ?? visibleOthers(aircraft, everyone, false);
    const motion = (plan.motion ??= createMotion(plan, modelFor(aircraft)));
    const step = advance(plan, motion, time, blockers);
    const flying = plan.airLength > 0 && step.distance < plan.airLength;
    if (step.parked && plan.parkedAt === null) {
      plan.parkedAt = time;
      plan.expires = now + PLAN_LIVES_S.parked;
      plan.reservedAt = undefined;
    }
    writePose(plan, step, flying, pose, time);
    // Its way may begin at an angle to the nose that was drawn.
    const { renderState: drawn } = aircraft;
    if (drawn?.ground && drawn.yaw !== null)
      modelled.yaw = turnTowards(drawn.yaw, step.yaw, TURN_PER_S * Math.max(dt, time - drawn.time));
    if (!occupancy) return modelled;

    // The place is known to be taken; to say so again costs a test against everybody.
    if (now - (plan.reservedAt ?? -Infinity) >= RESERVED_EVERY_S) {
      plan.reservedAt = now;
      reserve(aircraft, plan.resource, plan.layout, plan.expires, now);
    }
    if (!isStuck(plan, flying, now)) return modelled;
    modelled.position[1] = POSE_GROUND_Y;
    modelled.ground = true;
    return freeze(aircraft, now, modelled);
  }

  function writePose(plan: ArrivalPlan, step: MotionSample, flying: boolean, pose: AircraftPose, time: number): void {
    const height = flying ? plan.height * (1 - step.distance / plan.airLength) : 0;
    resetAircraftPose(modelled);
    modelled.position[0] = step.point[0];
    modelled.position[1] = POSE_GROUND_Y + height;
    modelled.position[2] = step.point[1];
    modelled.yaw = step.yaw;
    modelled.pitch = flying && plan.height > 0 ? Math.max(0, pose.pitch) * (height / plan.height) : 0;
    modelled.ground = !flying;
    modelled.time = time;
    modelled.speed = step.speed * KMH_PER_MPS;
    modelled.inferredArrival = true;
    modelled.phase = phaseOf(plan, step, flying);
    modelled.gate = plan.gate;
    modelled.waiting = false;
    modelled.predicted = true;
  }

  return {
    prepare,
    sample,
    end(aircraft, time) {
      if (!aircraft.arrivalPlan) return null;
      if (aircraft.renderState) return freeze(aircraft, time, aircraft.renderState);
      drop(aircraft); // it was never drawn
      return null;
    },
    retain: ({ arrivalPlan }, now) => Boolean(arrivalPlan && now < arrivalPlan.expires),
    retainCandidate: ({ arrivalCandidate, arrivalHoldUntil = 0 }, now) =>
      Boolean(arrivalCandidate && now < arrivalHoldUntil),
    matchedArrivalRoute(aircraft, pose, type, accept = () => true, now = pageClock.nowS()) {
      const { arrivalCandidate: candidate } = aircraft;
      const age = now - (candidate?.at ?? Number.NaN);
      if (!candidate || !(age >= EARLIEST_S && age <= CANDIDATE_LIVES_S)) return null;
      const gate = candidate.row.gate ?? null;
      for (const { fit, target } of fitsFor(candidate, type, occupancy?.blockers(ownerOf(aircraft)) ?? [])) {
        const found = finish(routeToStand(aircraft, pose, fit, type));
        if (!found) continue;
        const resource = `stand:${target.id}`;
        const route = { ...found, model: type, resource, destinationKind: 'stand' as const, gate };
        if (accept(route)) return route;
      }
      return null;
    },
  };
}

function phaseOf({ exitDistance }: ArrivalPlan, step: MotionSample, flying: boolean): string {
  const { parked, blocked, speed, distance, remaining } = step;
  if (parked) return '停靠推定';
  if (blocked && speed < 1) return '滑行等待推定';
  if (flying) return '降落推定';
  if (distance < exitDistance) return '落地減速推定';
  if (distance < exitDistance + EXIT_M) return '脫離跑道推定';
  return remaining < STAND_NEAR_M ? '進入機位推定' : '滑行推定';
}
