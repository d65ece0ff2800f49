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
export type EndedSimulation = {
  /** Time of the last report that the simulation used. */
  stamp: number;
  /** Time at which this record is deleted, in seconds of the render clock. */
  until: number;
};

export type StartRules = {
  data: AirportSceneData;
  kinds: readonly MovementKind[];
  modelFor(aircraft: ObservedAircraft): string;
  profileFor(model: string): { length: number; span: number };
  groundHeight(x: number, z: number): number;
  isPaved(point: PlanPoint): boolean;
};

type StartMoment = {
  pose: AircraftPose;
  time: number;
  evidence: RunwayEvidence;
  /** How the last simulation of the same flight ended. */
  endedSimulation?: EndedSimulation;
  /** Older reports do not start a simulation. */
  oldestUsableReportAt: number;
};

const MAX_DURATION_S = { arrival: 600, departure: 180 } satisfies Record<MovementKind, number>;

// Limits for deciding which runway an aircraft uses
const MIN_CLOSER_M = 30; // the aircraft must be this much closer to the runway than to any other one
const BESIDE_M = 10; // between the edge of the runway and the middle of an aircraft on the ground
const FLYING = { maxCrossM: 140, maxCrossInWidths: 2, maxTurn: degToRad(12), maxBeforeM: 5000 };
const MAX_TURN_ON_GROUND = { onTheWayIn: degToRad(100), otherwise: degToRad(50) };
const MAX_BEYOND_M = 1200; // past the end of the runway

// Limits for deciding what the aircraft does on the runway. Vertical rates are in ft/min, as reported. Between two
// reports, the aircraft must have moved along the runway by `minM`, and at a mean speed of `minMps`.
const RECENT_DESCENT_S = 120;
// An aircraft enters from the side if it is within `besideM` of the runway's edge, and has come closer by `minCloserM`.
const CROSSING = { besideM: 5, minCloserM: 2 };
const IN_LINE = degToRad(12);
const JUST_OFF_M = 1; // an aircraft below this height may still be rolling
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
const ARRIVAL = { maxHeightM: 300, minKmh: 90, beforeEndM: 80 };
const TAKE_OFF_ROLL = { minKmh: 70, maxLostKmh: 3, minM: 10, minMps: 2 };
const MAX_ENTRY_KMH = 80;
const INITIAL_CLIMB = { minVerticalFpm: 250, minKmh: 150, minM: 20, minMps: 10 };
const CLIMB_OUT = { maxHeightM: 300, maxTurn: degToRad(10) };
const JUST_LIFTED_OFF_M = { min: 1, max: 60 }; // drawn height while the reports still show the take-off roll
const MAX_TAXI_KMH = 70;

const GLIDE = { maxSlope: Math.tan(degToRad(6)), minLengthM: 30 };
const LINED_UP = { maxCrossM: 1e-6, maxTurn: 1e-6 };
const TAKE_OFF = { alignS: 1, reserveS: 2, beforeEndM: 100 };

/** Starts a simulation if an aircraft's reports show a landing or a take-off. Otherwise returns null. */
export function startLifecycle(
  aircraft: ObservedAircraft,
  { pose, time, evidence, endedSimulation, oldestUsableReportAt }: StartMoment,
  rules: StartRules,
): RunwayLifecycleState | null {
  const { data, kinds, groundHeight, isPaved } = rules;
  const { a: previousReport, b: latestReport, fresh, connected } = evidence;
  if (pose.lastObserved || !fresh || !connected || !previousReport || !latestReport) return null;
  const service = aircraft.matchedService?.kind ?? aircraft.board_match?.direction;
  if (endedSimulation && !hasStartedNewMovement(endedSimulation, evidence, pose, service)) return null;

  const usedRunway = findRunway(data, pose, previousReport, latestReport, service === 'departure');
  if (!usedRunway) return null;
  const [x, y, z] = pose.position;
  const groundY = groundHeight(x, z);
  if (!Number.isFinite(groundY)) return null;
  const { frame } = usedRunway;
  // Many aircraft are reported as flying until late in their landing roll. If the page becomes visible during that
  // time, they would be drawn hovering along the runway without this check.
  const { accepted } = filteredTrack(aircraft, data.meta.bearing);
  const hasTouchedDown =
    service === 'arrival' &&
    !pose.ground &&
    reportedTouchdown({ runwayFrame: frame, target: 0, started: time }, accepted, groundHeight) !== undefined;
  const areReportsTooOld =
    previousReport.observed_at < oldestUsableReportAt || latestReport.observed_at < oldestUsableReportAt;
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
    ...usedRunway,
  };
  const kind = classifyMovement(aircraft, situation, time, isPaved);
  if (!kind || !kinds.includes(kind)) return null;

  const state = createState(aircraft, situation, kind, time, rules);
  const beginning = kind === 'arrival' ? planArrival(state, pose.ground) : planDeparture(state, situation, isPaved);
  return beginning && Object.assign(state, beginning);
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
    expires: time + MAX_DURATION_S[kind],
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
  { stamp: lastUsedReportAt }: EndedSimulation,
  { b: latestReport, descending }: RunwayEvidence,
  { ground, speed }: AircraftPose,
  service: string | null | undefined,
): boolean {
  if (!latestReport || latestReport.observed_at <= lastUsedReportAt) return false;
  const isLandingAgain = descending && !ground;
  const isTaxiingAgain = service === 'departure' && ground && speed < MAX_TAXI_KMH;
  return isLandingAgain || isTaxiingAgain;
}

type UsedRunway = {
  /** Position of the aircraft relative to the runway. */
  frame: RunwayProjection;
  /** Positions of the two newest reports relative to the runway. */
  previousProjection: RunwayProjection;
  latestProjection: RunwayProjection;
  halfWidth: number;
  /** Whether the aircraft rolls onto the runway from the side. */
  isCrossing: boolean;
};

type Situation = UsedRunway & {
  pose: AircraftPose;
  evidence: RunwayEvidence;
  previousReport: ObservationSample;
  latestReport: ObservationSample;
  service: string | null | undefined;
  groundY: number;
  drawnHeight: number;
  /**
   * Whether a scheduled arrival is still drawn flying, although its reports show that it has touched down. Reports from
   * after the drawn moment count, too.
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
): UsedRunway | null {
  const candidates: UsedRunway[] = [];
  for (const frame of runwayCandidates(data, pose)) {
    const { runway, cross, along, length, yaw } = frame;
    const width = runway.width ?? 0;
    const halfWidth = width / 2;
    const previousProjection = runwayProjection(runway, previousReport.position, yaw);
    const latestProjection = runwayProjection(runway, latestReport.position, yaw);
    if (!previousProjection || !latestProjection) continue;
    const onGround = pose.ground && previousReport.on_ground === true && latestReport.on_ground === true;
    const previousCrossM = Math.abs(previousProjection.cross);
    const latestCrossM = Math.abs(latestProjection.cross);
    const isCrossing =
      onGround &&
      previousCrossM > halfWidth &&
      latestCrossM <= halfWidth + CROSSING.besideM &&
      latestCrossM < previousCrossM - CROSSING.minCloserM;
    const turn = Math.abs(wrapAngle(yaw - (pose.yaw ?? Number.NaN)));
    const maxTurnOnGround = isCrossing || isDeparting ? MAX_TURN_ON_GROUND.onTheWayIn : MAX_TURN_ON_GROUND.otherwise;
    const maxCrossInAir = Math.max(FLYING.maxCrossM, FLYING.maxCrossInWidths * width);
    const limits = pose.ground
      ? { maxCross: halfWidth + BESIDE_M, maxTurn: maxTurnOnGround, minAlong: 0 }
      : { maxCross: maxCrossInAir, maxTurn: FLYING.maxTurn, minAlong: -FLYING.maxBeforeM };
    const isOnCourse = Math.abs(cross) < limits.maxCross && turn < limits.maxTurn;
    if (isOnCourse && along > limits.minAlong && along < length + MAX_BEYOND_M) {
      candidates.push({ frame, previousProjection, latestProjection, halfWidth, isCrossing });
    }
  }
  const [closest, second] = candidates;
  if (!closest) return null;
  const metresCloser = second ? Math.abs(second.frame.cross) - Math.abs(closest.frame.cross) : Infinity;
  return metresCloser < MIN_CLOSER_M ? null : closest;
}

/** Returns what the reports show: a landing, a take-off, or null. */
function classifyMovement(
  { goAround }: ObservedAircraft,
  situation: Situation,
  time: number,
  isPaved: (point: PlanPoint) => boolean,
): MovementKind | null {
  // During a go-around, a single report of a descent may be an error. It must not start a simulated landing, because
  // that landing would be broken off at once.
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
    pose.speed >= ARRIVAL.minKmh &&
    frame.along < frame.length - ARRIVAL.beforeEndM;
  if (isLanding) return 'arrival';
  if (isArriving && !isCrossing) return null;

  const isProbablyArriving = hasJustDescended && !isLiftingOff && !isInitialClimb(situation) && !isDeparting;
  if (isProbablyArriving) return null;
  const isTakingOff = (isReportedOnTakeOffRoll(situation) || isLiftingOff) && (pose.ground || drawnHeight < JUST_OFF_M);
  const isClimbingOut = !isArriving && isClimbOut(situation);
  const areOnGround = pose.ground && previousReport.on_ground === true && latestReport.on_ground === true;
  const isEnteringRunway =
    areOnGround &&
    !hasJustDescended &&
    pose.speed < MAX_ENTRY_KMH &&
    (isCrossing || (isDeparting && Math.abs(frame.cross) <= halfWidth)) &&
    isPaved([pose.position[0], pose.position[2]]);
  return isTakingOff || isClimbingOut || isEnteringRunway ? 'departure' : null;
}

const isInLine = ({ frame, pose }: Situation, maxTurn = IN_LINE): boolean =>
  Math.abs(wrapAngle(frame.yaw - (pose.yaw ?? Number.NaN))) < maxTurn;

/** Returns how many metres along the runway lie between the two reports. */
const movedAlong = ({ previousProjection, latestProjection }: Situation): number =>
  latestProjection.along - previousProjection.along;

const hasMovedFarEnough = (situation: Situation, { minM, minMps }: { minM: number; minMps: number }): boolean =>
  movedAlong(situation) > Math.max(minM, minMps * situation.evidence.gap);

const areBothOverRunway = ({ previousProjection, latestProjection, halfWidth }: Situation, besideM: number): boolean =>
  Math.abs(previousProjection.cross) <= halfWidth + besideM && Math.abs(latestProjection.cross) <= halfWidth + besideM;

const kmhOf = ({ speed_kmh }: ObservationSample): number => (isNumber(speed_kmh) ? speed_kmh : Number.NaN);

/** Whether the wheels have left the runway between the two reports. */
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
    hasMovedFarEnough(situation, LIFT_OFF) &&
    areBothOverRunway(situation, BESIDE_M) &&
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
    hasMovedFarEnough(situation, limits) &&
    areBothOverRunway(situation, 0) &&
    isInLine(situation)
  );
}

/** Whether the aircraft rolls along the runway without slowing down. */
function isReportedOnTakeOffRoll(situation: Situation): boolean {
  const { previousReport, latestReport, latestProjection, halfWidth, pose } = situation;
  return (
    previousReport.on_ground === true &&
    latestReport.on_ground === true &&
    hasMovedFarEnough(situation, TAKE_OFF_ROLL) &&
    Math.abs(latestProjection.cross) < halfWidth + BESIDE_M &&
    isInLine(situation) &&
    pose.speed >= TAKE_OFF_ROLL.minKmh &&
    kmhOf(latestReport) >= kmhOf(previousReport) - TAKE_OFF_ROLL.maxLostKmh
  );
}

/** Whether the aircraft is drawn on the runway, but already reported climbing above it. */
function isInitialClimb(situation: Situation): boolean {
  const { previousReport, latestReport, drawnHeight, pose } = situation;
  return (
    !previousReport.on_ground &&
    !latestReport.on_ground &&
    drawnHeight < JUST_OFF_M &&
    (previousReport.vertical_rate ?? 0) > INITIAL_CLIMB.minVerticalFpm &&
    (latestReport.vertical_rate ?? 0) > INITIAL_CLIMB.minVerticalFpm &&
    pose.speed >= INITIAL_CLIMB.minKmh &&
    hasMovedFarEnough(situation, INITIAL_CLIMB) &&
    areBothOverRunway(situation, BESIDE_M)
  );
}

/** Whether the aircraft is drawn flying, and climbs away from the runway. */
function isClimbOut(situation: Situation): boolean {
  const { pose, evidence, drawnHeight, frame } = situation;
  const isJustAboveRunway = drawnHeight >= JUST_LIFTED_OFF_M.min && drawnHeight <= JUST_LIFTED_OFF_M.max;
  const hasJustLiftedOff = isJustAboveRunway && isReportedOnTakeOffRoll(situation);
  const { rising: isReportedClimbing } = evidence;
  return (
    !pose.ground &&
    (isReportedClimbing || isInitialClimb(situation) || hasJustLiftedOff) &&
    drawnHeight <= CLIMB_OUT.maxHeightM &&
    frame.along > 0 &&
    isInLine(situation, CLIMB_OUT.maxTurn)
  );
}

// ── Where the simulation begins ──

type Beginning = Pick<RunwayLifecycleState, 'phase' | 'entry' | 'touchdownAt'>;

/** Returns how a simulated landing begins, or null if the aircraft is too high or too close to the touchdown point. */
function planArrival(state: RunwayLifecycleState, isOnGround: boolean): Beginning | null {
  planTouchdown(state);
  if (isOnGround) return { phase: 'rollout', entry: null, touchdownAt: state.started };
  const metresToTouchdown = state.touchAlong - state.along;
  const canDescend = metresToTouchdown > GLIDE.minLengthM && state.height / metresToTouchdown <= GLIDE.maxSlope;
  return canDescend ? { phase: 'final', entry: null } : null;
}

/** Returns how a simulated take-off begins, or null if there is no way onto the runway, or too little runway. */
function planDeparture(
  state: RunwayLifecycleState,
  situation: Situation,
  isPaved: (point: PlanPoint) => boolean,
): Beginning | null {
  if (isClimbOut(situation)) return { phase: 'climb', entry: null };
  const { runwayFrame: frame, along, speed, target: takeOffSpeed } = state;
  const isLinedUp = Math.abs(frame.cross) < LINED_UP.maxCrossM && isInLine(situation, LINED_UP.maxTurn);
  const entry = isLinedUp ? null : buildRunwayEntry(situation.pose, frame, isPaved);
  if (!isLinedUp && !entry) return null;

  const rollStart = entry?.endAlong ?? along;
  const neededM = speed * TAKE_OFF.alignS + TAKE_OFF.reserveS * takeOffSpeed + accelerationDistance(state);
  const isRunwayLongEnough = rollStart + neededM <= frame.length - TAKE_OFF.beforeEndM;
  return isRunwayLongEnough ? { phase: isLinedUp ? 'align' : 'entry', entry } : null;
}
