import { MathUtils } from 'three';
import type { PlanPoint } from '../../../core/plan';
import { type AircraftPose, planDistance } from '../aircraft-pose';
import { wrapAngle } from '../motion-units';
import type { ObservationSample } from '../track/observed-aircraft';
import { mayBeOneMovement } from '../track/reports';
import { onRunwayCorridor, type RunwayEvidence, runwayProjection, sampleYaw } from './evidence';
import { isClearOfRunway } from './landing-rollout';
import { enterPhase, type RunwayLifecycleState, type RunwayPhase } from './phases';

/** What new reports mean for a running simulation. Null lets it continue. */
type ObservationVerdict = 'hand-back' | 'ground-recovery' | null;

type ObservationRules = {
  bearing: number;
  groundHeight(x: number, z: number): number;
  surface(point: PlanPoint): boolean;
};

const ROLLING: ReadonlySet<RunwayPhase> = new Set(['roll', 'rotation', 'rtoCandidate', 'rto']);
const MAY_HOLD: ReadonlySet<RunwayPhase> = new Set(['entry', 'align', 'roll', 'rtoCandidate', 'rto']);
const CLIMBING: ReadonlySet<RunwayPhase> = new Set(['climb', 'goAround']);

const IN_LINE = 0.8; // cosine of the largest angle to the runway
const BRAKES = { minKmh: 5, kmhPerS: 0.35 };
const FASTER_KMH = 3;
const MIN_RISE_MPS = -0.2;
const GOAL = { speedS: 20, minSpeedShare: 0.85, overTakeOffMps: 40, climbS: 25, minClimbMps: 1, maxClimbMps: 12 };
const RECOVERY = { kmh: 60, apartS: 60, ageS: 35 };
const MAX_DIFFERENCE = { m: 250, heightM: 80, yaw: MathUtils.degToRad(15) };
const MIN_FLIGHT = { beforeM: 1, nowM: 3, phaseS: 5 };
const MIN_REPORTS = 2;
const STANDS_KMH = 10;
const TAXIES_KMH = 70;
/** An aircraft on the runway counts as stopping if it would stand within this time at its present deceleration. */
const STOPS_WITHIN_S = 12;

/** Evaluates the reports since the last call, and returns what they mean for the simulation. */
export function updateLifecycleEvidence(
  state: RunwayLifecycleState,
  evidence: RunwayEvidence,
  time: number,
  observed: AircraftPose | null,
  rules: ObservationRules,
): ObservationVerdict {
  const { fixes: reports, entries, a: previousReport, b: latestReport, connected } = evidence;
  if (!previousReport || !latestReport || latestReport.observed_at <= state.lastStamp) return null;
  for (let index = 0; index < reports.length; index += 1) {
    const report = reports[index];
    if (report.observed_at <= state.lastStamp) continue;
    const previous = reports[index - 1] as ObservationSample | undefined;
    state.lastStamp = report.observed_at;
    const isContinuous =
      previous !== undefined &&
      mayBeOneMovement(previous, report) &&
      report.source === state.source &&
      !entries[index].reacquired;
    if (isContinuous) {
      applyReport(state, previous, report, rules.bearing);
    } else {
      state.brakes = state.airEvidence = state.groundEvidence = 0;
      state.source = report.source;
    }
  }
  if (connected && CLIMBING.has(state.phase)) setClimbGoals(state, evidence, latestReport, rules);
  if (!observed) return null;
  const hasLeftRunway =
    state.phase === 'wait' &&
    isTaxiingBesideRunway(state, observed, rules) &&
    isConfirmedOnGround(state, evidence, time);
  if (hasLeftRunway) return 'ground-recovery';
  return matchesObservation(state, previousReport, latestReport, observed, rules) ? 'hand-back' : null;
}

/** Updates a simulation with what one report shows: waiting, braking, flight, or movement on the runway. */
function applyReport(
  state: RunwayLifecycleState,
  previous: ObservationSample,
  report: ObservationSample,
  bearing: number,
): void {
  const gap = report.observed_at - previous.observed_at;
  const rise = (report.position[1] - previous.position[1]) / gap;
  const onCorridor = onRunwayCorridor(state.runwayFrame, report);
  const course = sampleYaw(report, bearing);
  const aligned = course !== null && Math.cos(course - state.runwayFrame.yaw) > IN_LINE;

  state.held =
    state.kind === 'departure' && MAY_HOLD.has(state.phase) && isStoppingOrStopped(previous, report, aligned);
  if (state.held) {
    holdTakeOff(state, gap);
  } else if (state.kind === 'departure' && state.pose.ground && ROLLING.has(state.phase)) {
    checkForAbortedTakeOff(state, previous, report, onCorridor);
  }

  const isFlying = !report.on_ground && onCorridor && aligned && rise >= MIN_RISE_MPS;
  state.airEvidence = isFlying ? state.airEvidence + 1 : 0;
  state.groundEvidence = report.on_ground && onCorridor ? state.groundEvidence + 1 : 0;
}

/** Lets a departure wait on the runway. The simulation lasts longer by the time that it waits. */
function holdTakeOff(state: RunwayLifecycleState, waitedS: number): void {
  if (state.phase !== 'entry') enterPhase(state, 'align');
  state.brakes = 0;
  state.expires += waitedS;
}

/** A take-off is aborted if two reports in a row show braking. After the first one, it may still continue. */
function checkForAbortedTakeOff(
  state: RunwayLifecycleState,
  previous: ObservationSample,
  report: ObservationSample,
  isOnRunway: boolean,
): void {
  const gap = report.observed_at - previous.observed_at;
  const areOnGround = previous.on_ground === true && report.on_ground === true;
  const lostKmh = (previous.speed_kmh ?? Number.NaN) - (report.speed_kmh ?? Number.NaN);
  const isBraking = areOnGround && isOnRunway && lostKmh >= Math.max(BRAKES.minKmh, BRAKES.kmhPerS * gap);
  const isAcceleratingAgain = areOnGround && lostKmh < -FASTER_KMH;
  state.brakes = isBraking ? state.brakes + 1 : 0;
  if (isBraking && state.phase !== 'rto') enterPhase(state, state.brakes >= MIN_REPORTS ? 'rto' : 'rtoCandidate');
  else if (state.phase === 'rtoCandidate' && isAcceleratingAgain) enterPhase(state, 'roll');
}

/**
 * Whether the aircraft waits on the runway for its clearance, or is about to. Then no take-off has begun, and none is
 * aborted.
 */
function isStoppingOrStopped(
  previousReport: ObservationSample,
  latestReport: ObservationSample,
  isInLine: boolean,
): boolean {
  const previousKmh = previousReport.speed_kmh ?? Infinity;
  const latestKmh = latestReport.speed_kmh ?? Infinity;
  if (!latestReport.on_ground || !(previousKmh < TAXIES_KMH)) return false;
  if (latestKmh < STANDS_KMH) return true;
  const lostKmhPerS = (previousKmh - latestKmh) / (latestReport.observed_at - previousReport.observed_at);
  return isInLine && latestKmh < lostKmhPerS * STOPS_WITHIN_S;
}

/** Sets the speed and climb rate with which the simulated aircraft approaches its reported position. */
function setClimbGoals(
  state: RunwayLifecycleState,
  { rise: measuredClimb = 0 }: RunwayEvidence,
  latestReport: ObservationSample,
  { groundHeight }: ObservationRules,
): void {
  const { runwayFrame, target: takeOffSpeed, speed, along, height } = state;
  const reportedPlace = runwayProjection(runwayFrame.runway, latestReport.position, runwayFrame.yaw);
  if (latestReport.on_ground || !reportedPlace || !onRunwayCorridor(runwayFrame, latestReport)) return;
  const wantedSpeed = speed + (reportedPlace.along - along) / GOAL.speedS;
  const [minSpeed, maxSpeed] = [GOAL.minSpeedShare * takeOffSpeed, takeOffSpeed + GOAL.overTakeOffMps];
  state.goalSpeed = MathUtils.clamp(wantedSpeed, minSpeed, maxSpeed);

  const [x, y, z] = latestReport.position;
  const groundY = groundHeight(x, z);
  if (!Number.isFinite(groundY)) return;
  const wantedClimb = Math.max(0, measuredClimb) + (y - groundY - height) / GOAL.climbS;
  state.goalClimb = MathUtils.clamp(wantedClimb, GOAL.minClimbMps, GOAL.maxClimbMps);
}

/** Whether the observed aircraft moves slowly on pavement beside the runway, or stands there. */
function isTaxiingBesideRunway(
  state: RunwayLifecycleState,
  { ground, speed, position: [x, , z], yaw }: AircraftPose,
  { surface: isPaved }: ObservationRules,
): boolean {
  if (!ground || speed >= RECOVERY.kmh || yaw === null) return false;
  return isPaved([x, z]) && isClearOfRunway(state, x, z, yaw);
}

/** Whether two current reports show the aircraft on the ground since the simulation stopped there. */
function isConfirmedOnGround(
  { waitAt: stoppedAt = Infinity }: RunwayLifecycleState,
  { fixes: reports, b: latestReport }: RunwayEvidence,
  time: number,
): boolean {
  const reportsSinceStop = reports.filter(
    ({ on_ground, observed_at, source }) => on_ground && observed_at >= stoppedAt && source === latestReport?.source,
  );
  if (reportsSinceStop.length < 2) return false;
  const [earlier, later] = reportsSinceStop.slice(-2);
  const areClose = later.observed_at - earlier.observed_at < RECOVERY.apartS;
  return areClose && time - later.observed_at <= RECOVERY.ageS;
}

/** Whether the observed aircraft is close to the simulated one, and certainly in the same phase. */
function matchesObservation(
  state: RunwayLifecycleState,
  previousReport: ObservationSample,
  latestReport: ObservationSample,
  observed: AircraftPose,
  { groundHeight }: ObservationRules,
): boolean {
  const { pose: modelled, phase, phaseTime, airEvidence, groundEvidence, runwayClear } = state;
  const heightDifference = Math.abs(observed.position[1] - modelled.position[1]);
  const turn = Math.abs(wrapAngle((observed.yaw ?? Number.NaN) - (modelled.yaw ?? Number.NaN)));
  const isSimilar =
    planDistance(modelled.position, observed.position) <= MAX_DIFFERENCE.m &&
    heightDifference <= MAX_DIFFERENCE.heightM &&
    turn <= MAX_DIFFERENCE.yaw;
  if (!isSimilar) return false;

  if (observed.ground) {
    // No `groundEvidence` is required here, because reports count as such only near the runway, which this aircraft has
    // left.
    if (runwayClear && state.followsReports) return true;
    const hasStopped = phase === 'wait' && observed.speed < STANDS_KMH;
    return groundEvidence >= MIN_REPORTS && (runwayClear || hasStopped);
  }
  const isFlying = ({ on_ground, position }: ObservationSample, minHeight: number) =>
    !on_ground && position[1] - groundHeight(position[0], position[2]) > minHeight;
  const isClimbingSteadily = CLIMBING.has(phase) && phaseTime >= MIN_FLIGHT.phaseS && airEvidence >= MIN_REPORTS;
  return isClimbingSteadily && isFlying(previousReport, MIN_FLIGHT.beforeM) && isFlying(latestReport, MIN_FLIGHT.nowM);
}
