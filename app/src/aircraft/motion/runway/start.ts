import { MathUtils } from 'three';
import type { PlanPoint } from '../../../core/plan';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import { type AircraftPose, copyAircraftPose, type MovementKind } from '../aircraft-pose';
import { isNumber, KMH_PER_MPS, wrapAngle } from '../motion-units';
import { filteredTrack } from '../track/filter';
import { movementKey } from '../track/observation-deduper';
import type { ObservationSample, ObservedAircraft } from '../track/observed-aircraft';
import { buildRunwayEntry } from './entry';
import {
  approachMatchOf,
  type RunwayEvidence,
  type RunwayProjection,
  runwayCandidates,
  runwayProjection,
} from './evidence';
import { accelerationDistance, aimFinal, type RunwayLifecycleState, takeoffPerformance } from './phases';
import { reportedTouchdown } from './reported-moments';

const { degToRad } = MathUtils;

/** What remains of a finished model, so that the same reports do not start it again. */
export type RecentEnding = {
  /** Time of the last report that the model knew. */
  stamp: number;
  /** When this record is deleted, render clock, seconds. */
  until: number;
};

export type StartRules = {
  data: AirportSceneData;
  kinds: readonly MovementKind[];
  modelFor(aircraft: ObservedAircraft): string;
  profileFor(model: string): { length: number; span: number };
  groundHeight(x: number, z: number): number;
  surface(point: PlanPoint): boolean;
};

type StartMoment = {
  pose: AircraftPose | null;
  time: number;
  evidence: RunwayEvidence;
  /** The last ending of the same flight. */
  ended?: RecentEnding;
  /** Older reports are ignored. */
  cutOff: number;
};

const LIVES_S = { arrival: 600, departure: 180 } satisfies Record<MovementKind, number>;

// For finding the runway
const SECOND_RUNWAY_M = 30;
const BESIDE_M = 10;
const AIR = { crossM: 140, widths: 2, yaw: degToRad(12), before: 5000 };
const GROUND_YAW = { crossing: degToRad(100), usual: degToRad(50) };
const BEYOND_M = 1200;

// For finding out what the aircraft does there. Speeds in km/h and vertical rates in ft/min, as reported.
const RECENT_DESCENT_S = 120;
const CROSSING = { besideM: 5, nearerM: 2 };
const IN_LINE = degToRad(12);
const JUST_OFF_M = 1;
const LIFT_OFF = { minHeightM: -0.1, kmh: 120, gainKmh: 20, sinksFpm: -100, minM: 20, ms: 2 };
const LATE_SWITCH = {
  fromKmh: 70,
  kmh: 120,
  gainKmh: 10,
  sinksFpm: -200,
  minM: 20,
  ms: 2,
  slowest: 0.4,
  fastest: 1.8,
  beforeEndM: 100,
};
const ARRIVAL = { maxHeightM: 300, kmh: 90, beforeEndM: 80 };
const GROUND_ROLL = { kmh: 70, slowerKmh: 3, minM: 10, ms: 2 };
const ENTRY_KMH = 80;
const INITIAL_CLIMB = { fpm: 250, kmh: 150, minM: 20, ms: 10 };
const CLIMB_OUT = { maxHeightM: 300, rollFromM: 1, rollToM: 60, yaw: degToRad(10) };
const TAXIES_AGAIN_KMH = 70;

const GLIDE = { steepest: Math.tan(degToRad(6)), minLengthM: 30 };
const EXACT = 1e-6;
const TAKE_OFF = { alignS: 1, reserveS: 2, beforeEndM: 100 };

/** Creates a model if an aircraft's reports show a landing or a take-off. Otherwise returns null. */
export function startLifecycle(
  aircraft: ObservedAircraft,
  { pose, time, evidence, ended, cutOff }: StartMoment,
  { data, kinds, modelFor, profileFor, groundHeight, surface }: StartRules,
): RunwayLifecycleState | null {
  const { a, b, fresh, connected } = evidence;
  if (!pose || pose.lastObserved || !fresh || !connected || !a || !b) return null;
  const service = aircraft.matchedService?.kind ?? aircraft.board_match?.direction;
  if (ended && !showsNewMovement(ended, evidence, pose, service)) return null;

  const found = findRunway(data, pose, a, b, service === 'departure');
  if (!found) return null;
  const [x, y, z] = pose.position;
  const ground = groundHeight(x, z);
  if (!Number.isFinite(ground)) return null;
  const { frame } = found;
  // Many aircraft report that they are flying until late in their landing roll. If the page became visible then, they
  // would hover along the runway.
  const { accepted } = filteredTrack(aircraft, data.meta.bearing);
  const hasTouchedDown =
    service === 'arrival' &&
    !pose.ground &&
    reportedTouchdown({ runwayFrame: frame, target: 0, started: time }, accepted, groundHeight) !== undefined;
  if (!hasTouchedDown && (a.observed_at < cutOff || b.observed_at < cutOff)) return null;
  const situation: Situation = {
    pose,
    evidence,
    a,
    b,
    service,
    ground,
    height: Math.max(0, y - ground),
    lands: hasTouchedDown,
    ...found,
  };
  const kind = classifyMovement(aircraft, situation, time, surface);
  if (!kind || !kinds.includes(kind)) return null;

  const model = modelFor(aircraft);
  const speed = Math.max(0, pose.speed / KMH_PER_MPS);
  const state: RunwayLifecycleState = {
    key: movementKey(aircraft),
    kind,
    runwayFrame: frame,
    model,
    profile: profileFor(model),
    ...takeoffPerformance(model),
    lastStamp: b.observed_at,
    source: b.source,
    lastTime: time,
    started: time,
    expires: time + LIVES_S[kind],
    phase: 'entry',
    phaseTime: 0,
    speed,
    x,
    z,
    height: situation.height,
    yaw: pose.yaw ?? frame.yaw,
    along: frame.along,
    rollDistance: 0,
    alignStable: 0,
    brakes: 0,
    airEvidence: 0,
    groundEvidence: 0,
    runwayClear: false,
    step: 0,
    paced: false,
    aimPoint: approachMatchOf(frame).touchdownDistance,
    touchAlong: 0,
    finalStart: 0,
    finalHeight: 0,
    finalCross: 0,
    finalYaw: 0,
    finalSpeed: 0,
    entry: null,
    pose: copyAircraftPose(pose),
  };
  const hasStarted = kind === 'arrival' ? beginArrival(state, pose.ground) : beginDeparture(state, situation, surface);
  return hasStarted ? state : null;
}

/**
 * Whether the reports show a new movement of the same flight: a landing after a go-around, or another way to the
 * runway.
 */
function showsNewMovement(
  { stamp }: RecentEnding,
  { b, descending }: RunwayEvidence,
  { ground, speed }: AircraftPose,
  service: string | null | undefined,
): boolean {
  if (!b || b.observed_at <= stamp) return false;
  return (descending && !ground) || (service === 'departure' && ground && speed < TAXIES_AGAIN_KMH);
}

type Found = {
  frame: RunwayProjection;
  /** Positions of the two newest reports on the runway. */
  projectionA: RunwayProjection;
  projectionB: RunwayProjection;
  halfWidth: number;
  crosses: boolean;
};

type Situation = Found & {
  pose: AircraftPose;
  evidence: RunwayEvidence;
  a: ObservationSample;
  b: ObservationSample;
  service: string | null | undefined;
  ground: number;
  height: number;
  /**
   * Whether an aircraft that arrives by schedule has touched down. Any of its reports may show that, even one after the
   * drawn moment.
   */
  lands: boolean;
};

/** Returns the runway that an aircraft uses, or null if two are equally close. */
function findRunway(
  data: AirportSceneData,
  pose: AircraftPose,
  a: ObservationSample,
  b: ObservationSample,
  isDeparting: boolean,
): Found | null {
  const found: Found[] = [];
  for (const frame of runwayCandidates(data, pose)) {
    const { runway, cross, along, length, yaw } = frame;
    const width = runway.width ?? 0;
    const halfWidth = width / 2;
    const projectionA = runwayProjection(runway, a.position, yaw);
    const projectionB = runwayProjection(runway, b.position, yaw);
    if (!projectionA || !projectionB) continue;
    const onGround = pose.ground && a.on_ground === true && b.on_ground === true;
    const [fromM, toM] = [Math.abs(projectionA.cross), Math.abs(projectionB.cross)];
    const crosses =
      onGround && fromM > halfWidth && toM <= halfWidth + CROSSING.besideM && toM < fromM - CROSSING.nearerM;
    const turn = Math.abs(wrapAngle(yaw - (pose.yaw ?? Number.NaN)));
    const maxCross = pose.ground ? halfWidth + BESIDE_M : Math.max(AIR.crossM, AIR.widths * width);
    const maxTurn = !pose.ground ? AIR.yaw : crosses || isDeparting ? GROUND_YAW.crossing : GROUND_YAW.usual;
    if (!(Math.abs(cross) < maxCross && turn < maxTurn)) continue;
    if (along > (pose.ground ? 0 : -AIR.before) && along < length + BEYOND_M) {
      found.push({ frame, projectionA, projectionB, halfWidth, crosses });
    }
  }
  const [first, second] = found;
  if (!first) return null;
  const gapM = second ? Math.abs(second.frame.cross) - Math.abs(first.frame.cross) : Infinity;
  return gapM < SECOND_RUNWAY_M ? null : first;
}

/** Returns what the reports show: a landing, a take-off, or null. */
function classifyMovement(
  { goAround }: ObservedAircraft,
  situation: Situation,
  time: number,
  surface: (point: PlanPoint) => boolean,
): MovementKind | null {
  const { pose, evidence, a, b, service, height, frame, halfWidth } = situation;
  const isArriving = service === 'arrival';
  const isDeparting = service === 'departure';
  const recentDescent = evidence.fixes.some(
    ({ observed_at, on_ground, vertical_rate }) =>
      observed_at > time - RECENT_DESCENT_S && !on_ground && isNumber(vertical_rate) && vertical_rate < 0,
  );
  const crossing = situation.crosses && !recentDescent;
  const touchedDown = b.on_ground === true && !a.on_ground && (a.vertical_rate ?? -1) < 0;
  const isLiftingOff = isLiftOff(situation);
  const isRollingAsAirborne = !isArriving && isRollReportedAirborne(situation);
  // During a go-around, a single descent may be an error. The model would climb away at once and never land.
  const arrival =
    goAround?.phase !== 'climbing' &&
    !isDeparting &&
    !crossing &&
    !isLiftingOff &&
    !isRollingAsAirborne &&
    (evidence.descending || touchedDown || situation.lands) &&
    height <= ARRIVAL.maxHeightM &&
    pose.speed >= ARRIVAL.kmh &&
    frame.along < frame.length - ARRIVAL.beforeEndM;
  if (arrival) return 'arrival';

  const isRolling = isGroundRoll(situation);
  const onGround = pose.ground && a.on_ground === true && b.on_ground === true;
  const entersRunway =
    onGround &&
    !recentDescent &&
    pose.speed < ENTRY_KMH &&
    (crossing || (isDeparting && Math.abs(frame.cross) <= halfWidth)) &&
    surface([pose.position[0], pose.position[2]]);
  const isTakingOff = (isRolling || isLiftingOff || isRollingAsAirborne) && (pose.ground || height < JUST_OFF_M);
  const climbs = isInitialClimb(situation);
  const isClimbingOut = !isArriving && isClimbOut(situation, climbs, isRolling);

  if (recentDescent && !isLiftingOff && !isRollingAsAirborne && !climbs && !isDeparting) return null;
  if (!isTakingOff && !entersRunway && !isClimbingOut) return null;
  if ((isArriving && !crossing) || goAround?.phase === 'climbing') return null;
  return 'departure';
}

const isInLine = ({ frame, pose }: Situation, within = IN_LINE): boolean =>
  Math.abs(wrapAngle(frame.yaw - (pose.yaw ?? Number.NaN))) < within;

/** Returns how many metres along the runway lie between the two reports. */
const movedAlong = ({ projectionA, projectionB }: Situation): number => projectionB.along - projectionA.along;

const hasMovedOn = (situation: Situation, { minM, ms }: { minM: number; ms: number }): boolean =>
  movedAlong(situation) > Math.max(minM, ms * situation.evidence.gap);

const areBothOnRunway = ({ projectionA, projectionB, halfWidth }: Situation, besideM: number): boolean =>
  Math.abs(projectionA.cross) <= halfWidth + besideM && Math.abs(projectionB.cross) <= halfWidth + besideM;

const kmhOf = ({ speed_kmh }: ObservationSample): number => (isNumber(speed_kmh) ? speed_kmh : Number.NaN);

function isLiftOff(situation: Situation): boolean {
  const { a, b, height, ground } = situation;
  const lifted = b.position[1] - ground;
  return (
    a.on_ground === true &&
    !b.on_ground &&
    height < JUST_OFF_M &&
    lifted >= LIFT_OFF.minHeightM &&
    lifted <= JUST_OFF_M &&
    kmhOf(b) >= LIFT_OFF.kmh &&
    kmhOf(b) > kmhOf(a) + LIFT_OFF.gainKmh &&
    (b.vertical_rate ?? 0) >= LIFT_OFF.sinksFpm &&
    hasMovedOn(situation, LIFT_OFF) &&
    areBothOnRunway(situation, BESIDE_M) &&
    isInLine(situation)
  );
}

/**
 * Whether the aircraft is on its take-off roll, but reported as flying. Some types report that as soon as they are
 * fast.
 */
function isRollReportedAirborne(situation: Situation): boolean {
  const { a, b, height, ground, projectionA, projectionB, evidence } = situation;
  const speed = movedAlong(situation) / evidence.gap;
  return (
    !a.on_ground &&
    !b.on_ground &&
    height < JUST_OFF_M &&
    Math.abs(a.position[1] - ground) <= JUST_OFF_M &&
    Math.abs(b.position[1] - ground) <= JUST_OFF_M &&
    kmhOf(a) >= LATE_SWITCH.fromKmh &&
    kmhOf(b) >= LATE_SWITCH.kmh &&
    kmhOf(b) >= kmhOf(a) + LATE_SWITCH.gainKmh &&
    (a.vertical_rate ?? Number.NaN) >= LATE_SWITCH.sinksFpm &&
    (b.vertical_rate ?? Number.NaN) >= 0 &&
    hasMovedOn(situation, LATE_SWITCH) &&
    speed >= (LATE_SWITCH.slowest * kmhOf(a)) / KMH_PER_MPS &&
    speed <= (LATE_SWITCH.fastest * kmhOf(b)) / KMH_PER_MPS &&
    projectionA.along >= 0 &&
    projectionB.along < projectionB.length - LATE_SWITCH.beforeEndM &&
    areBothOnRunway(situation, 0) &&
    isInLine(situation)
  );
}

function isGroundRoll(situation: Situation): boolean {
  const { a, b, projectionB, halfWidth, pose } = situation;
  return (
    a.on_ground === true &&
    b.on_ground === true &&
    hasMovedOn(situation, GROUND_ROLL) &&
    Math.abs(projectionB.cross) < halfWidth + BESIDE_M &&
    isInLine(situation) &&
    pose.speed >= GROUND_ROLL.kmh &&
    kmhOf(b) >= kmhOf(a) - GROUND_ROLL.slowerKmh
  );
}

function isInitialClimb(situation: Situation): boolean {
  const { a, b, height, pose } = situation;
  return (
    !a.on_ground &&
    !b.on_ground &&
    height < JUST_OFF_M &&
    (a.vertical_rate ?? 0) > INITIAL_CLIMB.fpm &&
    (b.vertical_rate ?? 0) > INITIAL_CLIMB.fpm &&
    pose.speed >= INITIAL_CLIMB.kmh &&
    hasMovedOn(situation, INITIAL_CLIMB) &&
    areBothOnRunway(situation, BESIDE_M)
  );
}

function isClimbOut(situation: Situation, climbs: boolean, isRolling: boolean): boolean {
  const { pose, evidence, height, frame } = situation;
  const leftTheGround = isRolling && height >= CLIMB_OUT.rollFromM && height <= CLIMB_OUT.rollToM;
  return (
    !pose.ground &&
    (evidence.rising || climbs || leftTheGround) &&
    height <= CLIMB_OUT.maxHeightM &&
    frame.along > 0 &&
    isInLine(situation, CLIMB_OUT.yaw)
  );
}

// ── Where the model begins ──

function beginArrival(state: RunwayLifecycleState, onGround: boolean): boolean {
  const { along, height, started } = state;
  aimFinal(state);
  if (onGround) {
    state.phase = 'rollout';
    state.touchdownAt = started;
    return true;
  }
  state.phase = 'final';
  const remainingM = state.touchAlong - along;
  return remainingM > GLIDE.minLengthM && height / remainingM <= GLIDE.steepest;
}

function beginDeparture(
  state: RunwayLifecycleState,
  situation: Situation,
  surface: (point: PlanPoint) => boolean,
): boolean {
  const { runwayFrame: frame, along, speed, target } = state;
  if (isClimbOut(situation, isInitialClimb(situation), isGroundRoll(situation))) {
    state.phase = 'climb';
    return true;
  }
  if (Math.abs(frame.cross) < EXACT && isInLine(situation, EXACT)) {
    state.phase = 'align';
  } else {
    state.entry = buildRunwayEntry(situation.pose, frame, surface);
    if (!state.entry) return false;
  }
  const rollsFrom = state.entry?.endAlong ?? along;
  const neededM = speed * TAKE_OFF.alignS + TAKE_OFF.reserveS * target + accelerationDistance(state);
  return rollsFrom + neededM <= frame.length - TAKE_OFF.beforeEndM;
}
