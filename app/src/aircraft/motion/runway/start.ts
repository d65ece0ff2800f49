import { MathUtils } from 'three';
import type { PlanPoint } from '../../../core/plan';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import { type AircraftPose, copyAircraftPose, type MovementKind } from '../aircraft-pose';
import { isNumber, KMH_PER_MPS, wrapAngle } from '../motion-units';
import { filteredTrack } from '../track/filter';
import { flightKey } from '../track/observation-deduper';
import type { ObservationSample, ObservedAircraft } from '../track/observed-aircraft';
import { buildRunwayEntry } from './entry';
import {
  approachMatchOf,
  type RunwayEvidence,
  type RunwayProjection,
  runwayCandidates,
  runwayProjection,
} from './evidence';
import { accelerationDistance, planTouchdown, type RunwayLifecycleState, takeoffPerformance } from './phases';
import { reportedTouchdown } from './reported-moments';

const { degToRad } = MathUtils;

/** Stored when a simulation ends, so that the same reports do not start it again. */
export type RecentEnding = {
  /** Time of the last report that the simulation used. */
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
  pose: AircraftPose;
  time: number;
  evidence: RunwayEvidence;
  /** How the last simulation of the same flight ended. */
  ended?: RecentEnding;
  /** Older reports do not start a simulation. */
  oldestUsedAt: number;
};

const LIVES_S = { arrival: 600, departure: 180 } satisfies Record<MovementKind, number>;

// Limits for finding the runway
const SECOND_RUNWAY_M = 30;
const BESIDE_M = 10;
const AIR = { crossM: 140, widths: 2, yaw: degToRad(12), before: 5000 };
const GROUND_YAW = { crossing: degToRad(100), usual: degToRad(50) };
const BEYOND_M = 1200;

// Limits for finding out what the aircraft does on the runway. Speeds in km/h and vertical rates in ft/min, as
// reported.
const RECENT_DESCENT_S = 120;
const CROSSING = { besideM: 5, nearerM: 2 };
const IN_LINE = degToRad(12);
const JUST_OFF_M = 1;
const LIFT_OFF = { minHeightM: -0.1, minKmh: 120, minGainKmh: 20, minVerticalFpm: -100, minM: 20, minMps: 2 };
const EARLY_AIRBORNE_FLAG = {
  minPreviousKmh: 70,
  minLatestKmh: 120,
  minGainKmh: 10,
  minVerticalFpm: -200,
  minM: 20,
  minMps: 2,
  minSpeedShare: 0.4,
  maxSpeedShare: 1.8,
  beforeEndM: 100,
};
const ARRIVAL = { maxHeightM: 300, kmh: 90, beforeEndM: 80 };
const GROUND_ROLL = { kmh: 70, slowerKmh: 3, minM: 10, minMps: 2 };
const ENTRY_KMH = 80;
const INITIAL_CLIMB = { fpm: 250, kmh: 150, minM: 20, minMps: 10 };
const CLIMB_OUT = { maxHeightM: 300, rollFromM: 1, rollToM: 60, yaw: degToRad(10) };
const TAXIES_AGAIN_KMH = 70;

const GLIDE = { maxSlope: Math.tan(degToRad(6)), minLengthM: 30 };
const LINED_UP = { maxAsideM: 1e-6, maxYaw: 1e-6 };
const TAKE_OFF = { alignS: 1, reserveS: 2, beforeEndM: 100 };

/** Starts a simulation if an aircraft's reports show a landing or a take-off. Otherwise returns null. */
export function startLifecycle(
  aircraft: ObservedAircraft,
  { pose, time, evidence, ended, oldestUsedAt }: StartMoment,
  rules: StartRules,
): RunwayLifecycleState | null {
  const { data, kinds, groundHeight, surface } = rules;
  const { a: previousReport, b: latestReport, fresh, connected } = evidence;
  if (pose.lastObserved || !fresh || !connected || !previousReport || !latestReport) return null;
  const service = aircraft.matchedService?.kind ?? aircraft.board_match?.direction;
  if (ended && !hasStartedNewMovement(ended, evidence, pose, service)) return null;

  const found = findRunway(data, pose, previousReport, latestReport, service === 'departure');
  if (!found) return null;
  const [x, y, z] = pose.position;
  const groundY = groundHeight(x, z);
  if (!Number.isFinite(groundY)) return null;
  const { frame } = found;
  // Many aircraft are reported as flying until late in their landing roll. If the page becomes visible during that
  // time, they would be drawn hovering along the runway without this check.
  const { accepted } = filteredTrack(aircraft, data.meta.bearing);
  const hasTouchedDown =
    service === 'arrival' &&
    !pose.ground &&
    reportedTouchdown({ runwayFrame: frame, target: 0, started: time }, accepted, groundHeight) !== undefined;
  const areReportsTooOld = previousReport.observed_at < oldestUsedAt || latestReport.observed_at < oldestUsedAt;
  if (areReportsTooOld && !hasTouchedDown) return null;
  const situation: Situation = {
    pose,
    evidence,
    previousReport,
    latestReport,
    service,
    groundY,
    drawnHeight: Math.max(0, y - groundY),
    hasTouchedDown,
    ...found,
  };
  const kind = classifyMovement(aircraft, situation, time, surface);
  if (!kind || !kinds.includes(kind)) return null;

  const state = createState(aircraft, situation, kind, time, rules);
  const hasStarted =
    kind === 'arrival' ? tryBeginArrival(state, pose.ground) : tryBeginDeparture(state, situation, surface);
  return hasStarted ? state : null;
}

/** Returns the state of a simulation that begins at the aircraft's pose. */
function createState(
  aircraft: ObservedAircraft,
  { pose, frame, latestReport, drawnHeight }: Situation,
  kind: MovementKind,
  time: number,
  { modelFor, profileFor }: StartRules,
): RunwayLifecycleState {
  const model = modelFor(aircraft);
  const [x, , z] = pose.position;
  return {
    key: flightKey(aircraft),
    kind,
    runwayFrame: frame,
    model,
    profile: profileFor(model),
    ...takeoffPerformance(model),
    lastStamp: latestReport.observed_at,
    source: latestReport.source,
    lastTime: time,
    started: time,
    expires: time + LIVES_S[kind],
    phase: 'entry',
    phaseTime: 0,
    speed: Math.max(0, pose.speed / KMH_PER_MPS),
    x,
    z,
    height: drawnHeight,
    yaw: pose.yaw ?? frame.yaw,
    along: frame.along,
    rollDistance: 0,
    alignStable: 0,
    brakes: 0,
    airEvidence: 0,
    groundEvidence: 0,
    runwayClear: false,
    step: 0,
    followsReports: false,
    usualTouchdown: approachMatchOf(frame).touchdownDistance,
    touchAlong: 0,
    finalStart: 0,
    finalHeight: 0,
    finalCross: 0,
    finalYaw: 0,
    finalSpeed: 0,
    entry: null,
    pose: copyAircraftPose(pose),
  };
}

/**
 * Whether the reports show a new movement of the same flight: a landing after a go-around, or a departure that taxis to
 * the runway again.
 */
function hasStartedNewMovement(
  { stamp: lastReportAt }: RecentEnding,
  { b: latestReport, descending }: RunwayEvidence,
  { ground, speed }: AircraftPose,
  service: string | null | undefined,
): boolean {
  if (!latestReport || latestReport.observed_at <= lastReportAt) return false;
  const isLandingAgain = descending && !ground;
  const isTaxiingAgain = service === 'departure' && ground && speed < TAXIES_AGAIN_KMH;
  return isLandingAgain || isTaxiingAgain;
}

type Found = {
  frame: RunwayProjection;
  /** Positions of the two newest reports on the runway. */
  previousProjection: RunwayProjection;
  latestProjection: RunwayProjection;
  halfWidth: number;
  isCrossing: boolean;
};

type Situation = Found & {
  pose: AircraftPose;
  evidence: RunwayEvidence;
  previousReport: ObservationSample;
  latestReport: ObservationSample;
  service: string | null | undefined;
  groundY: number;
  drawnHeight: number;
  /**
   * Whether an aircraft that arrives by schedule has touched down. Any of its reports may show that, even one after the
   * drawn moment.
   */
  hasTouchedDown: boolean;
};

/** Returns the runway that an aircraft uses, or null if two are equally close. */
function findRunway(
  data: AirportSceneData,
  pose: AircraftPose,
  previousReport: ObservationSample,
  latestReport: ObservationSample,
  isDeparting: boolean,
): Found | null {
  const found: Found[] = [];
  for (const frame of runwayCandidates(data, pose)) {
    const { runway, cross, along, length, yaw } = frame;
    const width = runway.width ?? 0;
    const halfWidth = width / 2;
    const previousProjection = runwayProjection(runway, previousReport.position, yaw);
    const latestProjection = runwayProjection(runway, latestReport.position, yaw);
    if (!previousProjection || !latestProjection) continue;
    const onGround = pose.ground && previousReport.on_ground === true && latestReport.on_ground === true;
    const [fromM, toM] = [Math.abs(previousProjection.cross), Math.abs(latestProjection.cross)];
    const isCrossing =
      onGround && fromM > halfWidth && toM <= halfWidth + CROSSING.besideM && toM < fromM - CROSSING.nearerM;
    const turn = Math.abs(wrapAngle(yaw - (pose.yaw ?? Number.NaN)));
    const maxCross = pose.ground ? halfWidth + BESIDE_M : Math.max(AIR.crossM, AIR.widths * width);
    const maxTurnOnGround = isCrossing || isDeparting ? GROUND_YAW.crossing : GROUND_YAW.usual;
    const maxTurn = pose.ground ? maxTurnOnGround : AIR.yaw;
    if (!(Math.abs(cross) < maxCross && turn < maxTurn)) continue;
    if (along > (pose.ground ? 0 : -AIR.before) && along < length + BEYOND_M) {
      found.push({ frame, previousProjection, latestProjection, halfWidth, isCrossing });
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
  // During a go-around, a single report of a descent may be an error. It must not start a simulated landing, because
  // that landing would be aborted at once.
  if (goAround?.phase === 'climbing') return null;
  const { pose, evidence, previousReport, latestReport, service, drawnHeight, frame, halfWidth } = situation;
  const isArriving = service === 'arrival';
  const isDeparting = service === 'departure';
  const hasJustDescended = evidence.fixes.some(
    ({ observed_at, on_ground, vertical_rate }) =>
      observed_at > time - RECENT_DESCENT_S && !on_ground && isNumber(vertical_rate) && vertical_rate < 0,
  );
  const isCrossing = situation.isCrossing && !hasJustDescended;
  const isLiftingOff = isLiftOff(situation) || (!isArriving && isRollReportedAirborne(situation));
  const isTouchingDown =
    latestReport.on_ground === true && !previousReport.on_ground && (previousReport.vertical_rate ?? -1) < 0;
  const isLanding =
    !isDeparting &&
    !isCrossing &&
    !isLiftingOff &&
    (evidence.descending || isTouchingDown || situation.hasTouchedDown) &&
    drawnHeight <= ARRIVAL.maxHeightM &&
    pose.speed >= ARRIVAL.kmh &&
    frame.along < frame.length - ARRIVAL.beforeEndM;
  if (isLanding) return 'arrival';
  if (isArriving && !isCrossing) return null;

  const isClimbing = isInitialClimb(situation);
  const isProbablyArriving = hasJustDescended && !isLiftingOff && !isClimbing && !isDeparting;
  if (isProbablyArriving) return null;
  const isRolling = isGroundRoll(situation);
  const isTakingOff = (isRolling || isLiftingOff) && (pose.ground || drawnHeight < JUST_OFF_M);
  const isClimbingOut = !isArriving && isClimbOut(situation, isClimbing, isRolling);
  const areOnGround = pose.ground && previousReport.on_ground === true && latestReport.on_ground === true;
  const isEnteringRunway =
    areOnGround &&
    !hasJustDescended &&
    pose.speed < ENTRY_KMH &&
    (isCrossing || (isDeparting && Math.abs(frame.cross) <= halfWidth)) &&
    surface([pose.position[0], pose.position[2]]);
  return isTakingOff || isClimbingOut || isEnteringRunway ? 'departure' : null;
}

const isInLine = ({ frame, pose }: Situation, within = IN_LINE): boolean =>
  Math.abs(wrapAngle(frame.yaw - (pose.yaw ?? Number.NaN))) < within;

/** Returns how many metres along the runway lie between the two reports. */
const movedAlong = ({ previousProjection, latestProjection }: Situation): number =>
  latestProjection.along - previousProjection.along;

const hasMovedOn = (situation: Situation, { minM, minMps }: { minM: number; minMps: number }): boolean =>
  movedAlong(situation) > Math.max(minM, minMps * situation.evidence.gap);

const areBothOnRunway = ({ previousProjection, latestProjection, halfWidth }: Situation, besideM: number): boolean =>
  Math.abs(previousProjection.cross) <= halfWidth + besideM && Math.abs(latestProjection.cross) <= halfWidth + besideM;

const kmhOf = ({ speed_kmh }: ObservationSample): number => (isNumber(speed_kmh) ? speed_kmh : Number.NaN);

function isLiftOff(situation: Situation): boolean {
  const { previousReport, latestReport, drawnHeight, groundY } = situation;
  const hasLeftGround = previousReport.on_ground === true && !latestReport.on_ground;
  const reportedHeight = latestReport.position[1] - groundY;
  const isJustAboveGround =
    drawnHeight < JUST_OFF_M && reportedHeight >= LIFT_OFF.minHeightM && reportedHeight <= JUST_OFF_M;
  const [previousKmh, latestKmh] = [kmhOf(previousReport), kmhOf(latestReport)];
  const isGainingSpeed = latestKmh >= LIFT_OFF.minKmh && latestKmh > previousKmh + LIFT_OFF.minGainKmh;
  return (
    hasLeftGround &&
    isJustAboveGround &&
    isGainingSpeed &&
    (latestReport.vertical_rate ?? 0) >= LIFT_OFF.minVerticalFpm &&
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
  const { previousReport, latestReport, previousProjection, latestProjection, drawnHeight, groundY } = situation;
  const limits = EARLY_AIRBORNE_FLAG;
  const isAtGroundLevel = ({ position }: ObservationSample) => Math.abs(position[1] - groundY) <= JUST_OFF_M;
  const isOnGround = drawnHeight < JUST_OFF_M && isAtGroundLevel(previousReport) && isAtGroundLevel(latestReport);
  const areReportedFlying = !previousReport.on_ground && !latestReport.on_ground;
  const isNotSinking =
    (previousReport.vertical_rate ?? Number.NaN) >= limits.minVerticalFpm &&
    (latestReport.vertical_rate ?? Number.NaN) >= 0;

  const [previousKmh, latestKmh] = [kmhOf(previousReport), kmhOf(latestReport)];
  const isGainingSpeed =
    previousKmh >= limits.minPreviousKmh &&
    latestKmh >= limits.minLatestKmh &&
    latestKmh >= previousKmh + limits.minGainKmh;
  const measuredMps = movedAlong(situation) / situation.evidence.gap;
  const isSpeedPlausible =
    measuredMps >= (limits.minSpeedShare * previousKmh) / KMH_PER_MPS &&
    measuredMps <= (limits.maxSpeedShare * latestKmh) / KMH_PER_MPS;
  const isWithinRunway =
    previousProjection.along >= 0 && latestProjection.along < latestProjection.length - limits.beforeEndM;
  return (
    areReportedFlying &&
    isOnGround &&
    isNotSinking &&
    isGainingSpeed &&
    isSpeedPlausible &&
    isWithinRunway &&
    hasMovedOn(situation, limits) &&
    areBothOnRunway(situation, 0) &&
    isInLine(situation)
  );
}

function isGroundRoll(situation: Situation): boolean {
  const { previousReport, latestReport, latestProjection, halfWidth, pose } = situation;
  return (
    previousReport.on_ground === true &&
    latestReport.on_ground === true &&
    hasMovedOn(situation, GROUND_ROLL) &&
    Math.abs(latestProjection.cross) < halfWidth + BESIDE_M &&
    isInLine(situation) &&
    pose.speed >= GROUND_ROLL.kmh &&
    kmhOf(latestReport) >= kmhOf(previousReport) - GROUND_ROLL.slowerKmh
  );
}

function isInitialClimb(situation: Situation): boolean {
  const { previousReport, latestReport, drawnHeight, pose } = situation;
  return (
    !previousReport.on_ground &&
    !latestReport.on_ground &&
    drawnHeight < JUST_OFF_M &&
    (previousReport.vertical_rate ?? 0) > INITIAL_CLIMB.fpm &&
    (latestReport.vertical_rate ?? 0) > INITIAL_CLIMB.fpm &&
    pose.speed >= INITIAL_CLIMB.kmh &&
    hasMovedOn(situation, INITIAL_CLIMB) &&
    areBothOnRunway(situation, BESIDE_M)
  );
}

function isClimbOut(situation: Situation, isInitiallyClimbing: boolean, isRolling: boolean): boolean {
  const { pose, evidence, drawnHeight, frame } = situation;
  const leftTheGround = isRolling && drawnHeight >= CLIMB_OUT.rollFromM && drawnHeight <= CLIMB_OUT.rollToM;
  return (
    !pose.ground &&
    (evidence.rising || isInitiallyClimbing || leftTheGround) &&
    drawnHeight <= CLIMB_OUT.maxHeightM &&
    frame.along > 0 &&
    isInLine(situation, CLIMB_OUT.yaw)
  );
}

// ── Where the model begins ──

function tryBeginArrival(state: RunwayLifecycleState, onGround: boolean): boolean {
  planTouchdown(state);
  if (onGround) {
    state.phase = 'rollout';
    state.touchdownAt = state.started;
    return true;
  }
  state.phase = 'final';
  const metresToTouchdown = state.touchAlong - state.along;
  return metresToTouchdown > GLIDE.minLengthM && state.height / metresToTouchdown <= GLIDE.maxSlope;
}

function tryBeginDeparture(
  state: RunwayLifecycleState,
  situation: Situation,
  isPaved: (point: PlanPoint) => boolean,
): boolean {
  const { runwayFrame: frame, along, speed, target: takeOffSpeed } = state;
  if (isClimbOut(situation, isInitialClimb(situation), isGroundRoll(situation))) {
    state.phase = 'climb';
    return true;
  }
  const isLinedUp = Math.abs(frame.cross) < LINED_UP.maxAsideM && isInLine(situation, LINED_UP.maxYaw);
  if (isLinedUp) {
    state.phase = 'align';
  } else {
    state.entry = buildRunwayEntry(situation.pose, frame, isPaved);
    if (!state.entry) return false;
  }
  const rollStart = state.entry?.endAlong ?? along;
  const neededM = speed * TAKE_OFF.alignS + TAKE_OFF.reserveS * takeOffSpeed + accelerationDistance(state);
  return rollStart + neededM <= frame.length - TAKE_OFF.beforeEndM;
}
