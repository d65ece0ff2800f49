import { MathUtils } from 'three';
import type { PlanPoint } from '../../../core/plan';
import { type AircraftPose, planDistance } from '../aircraft-pose';
import { wrapAngle } from '../motion-units';
import type { ObservationSample } from '../track/observed-aircraft';
import { areContinuous } from '../track/reports';
import {
  isBrakingOnGround,
  measuredVerticalMps,
  onRunwayCorridor,
  type RunwayEvidence,
  runwayProjection,
  sampleYaw,
} from './evidence';
import { isClearOfRunway } from './landing-rollout';
import { enterPhase, type RunwayLifecycleState, type RunwayPhase } from './phases';

/**
 * What new reports require of a running simulation. With 'hand-back', the aircraft follows its reports again, beginning
 * where it is drawn. With 'ground-recovery', it is drawn at its reported position on the ground. With null, the
 * simulation continues.
 */
type ObservationVerdict = 'hand-back' | 'ground-recovery' | null;

type ObservationRules = {
  bearing: number;
  groundHeight(x: number, z: number): number;
  isPaved(point: PlanPoint): boolean;
};

const ROLLING: ReadonlySet<RunwayPhase> = new Set(['roll', 'rotation', 'rtoCandidate', 'rto']);
const MAY_HOLD: ReadonlySet<RunwayPhase> = new Set(['entry', 'align', 'roll', 'rtoCandidate', 'rto']);
const CLIMBING: ReadonlySet<RunwayPhase> = new Set(['climb', 'goAround']);

const MIN_RUNWAY_ALIGNMENT = 0.8; // cosine of the largest angle to the runway
const MIN_GAINED_KMH = 3;
const MIN_VERTICAL_MPS = -0.2;
/** A climbing aircraft reaches its reported distance along the runway, and its reported height, after these times. */
const CATCH_UP_S = { along: 20, height: 25 };
const CLIMB_SPEED = { minTakeOffSpeedShare: 0.85, maxOverTakeOffMps: 40 };
const CLIMB_RATE_MPS = { min: 1, max: 12 };
const RECOVERY = { maxKmh: 60, maxReportGapS: 60, maxReportAgeS: 35 };
const MAX_DIFFERENCE = { m: 250, heightM: 80, yaw: MathUtils.degToRad(15) };
const MIN_FLIGHT = { previousHeightM: 1, latestHeightM: 3, phaseS: 5 };
const MIN_REPORTS = 2;
const MAX_STANDING_KMH = 10;
const MAX_TAXI_KMH = 70;
/** An aircraft on the runway is stopping if it would stand within this time at its present deceleration. */
const MAX_STOPPING_S = 12;

/** Updates the simulation with the reports since the last call. Returns whether the simulation must end, and how. */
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
      areContinuous(previous, report) &&
      report.source === state.source &&
      !entries[index].reacquired;
    if (isContinuous) {
      updateSimulationFromReport(state, previous, report, rules.bearing);
    } else {
      state.brakes = state.airEvidence = state.groundEvidence = 0;
      state.source = report.source;
    }
  }
  if (connected && CLIMBING.has(state.phase)) setSpeedAndClimbGoals(state, evidence, latestReport, rules);
  if (!observed) return null;
  const hasLeftRunway =
    state.phase === 'wait' &&
    isTaxiingBesideRunway(state, observed, rules) &&
    isConfirmedOnGround(state, evidence, time);
  if (hasLeftRunway) return 'ground-recovery';
  return matchesObservation(state, previousReport, latestReport, observed, rules) ? 'hand-back' : null;
}

/** Updates a simulation with what one report shows: waiting, braking, flight, or movement on the runway. */
function updateSimulationFromReport(
  state: RunwayLifecycleState,
  previous: ObservationSample,
  report: ObservationSample,
  bearing: number,
): void {
  const isOverRunwayOrApproach = onRunwayCorridor(state.runwayFrame, report);
  const yaw = sampleYaw(report, bearing);
  const isInLineWithRunway = yaw !== null && Math.cos(yaw - state.runwayFrame.yaw) > MIN_RUNWAY_ALIGNMENT;

  state.isHoldingPosition =
    state.kind === 'departure' &&
    MAY_HOLD.has(state.phase) &&
    isStoppingOrStopped(previous, report, isInLineWithRunway);
  if (state.isHoldingPosition) {
    postponeTakeOff(state, report.observed_at - previous.observed_at);
  } else if (state.kind === 'departure' && state.pose.ground && ROLLING.has(state.phase)) {
    updateRejectedTakeOff(state, previous, report, isOverRunwayOrApproach);
  }

  const isFlyingAlongRunway =
    !report.on_ground &&
    isOverRunwayOrApproach &&
    isInLineWithRunway &&
    measuredVerticalMps(previous, report) >= MIN_VERTICAL_MPS;
  state.airEvidence = isFlyingAlongRunway ? state.airEvidence + 1 : 0;
  state.groundEvidence = report.on_ground && isOverRunwayOrApproach ? state.groundEvidence + 1 : 0;
}

/** Lets a departure wait on the runway. The simulation lasts longer by the time that it waits. */
function postponeTakeOff(state: RunwayLifecycleState, waitedS: number): void {
  const isStillEntering = state.phase === 'entry'; // an aircraft in this phase first moves to the centre line
  if (!isStillEntering) enterPhase(state, 'align');
  state.brakes = 0; // the aircraft brakes in order to wait, not to reject its take-off
  state.expires += waitedS;
}

/** A take-off counts as rejected if two reports in a row show braking. After the first one, it may still continue. */
function updateRejectedTakeOff(
  state: RunwayLifecycleState,
  previous: ObservationSample,
  report: ObservationSample,
  isOnRunway: boolean,
): void {
  const isBraking = isOnRunway && isBrakingOnGround(previous, report);
  const areOnGround = previous.on_ground === true && report.on_ground === true;
  const gainedKmh = (report.speed_kmh ?? Number.NaN) - (previous.speed_kmh ?? Number.NaN);
  const isAcceleratingAgain = areOnGround && gainedKmh > MIN_GAINED_KMH;
  state.brakes = isBraking ? state.brakes + 1 : 0;
  if (isBraking && state.phase !== 'rto') enterPhase(state, state.brakes >= MIN_REPORTS ? 'rto' : 'rtoCandidate');
  else if (state.phase === 'rtoCandidate' && isAcceleratingAgain) enterPhase(state, 'roll');
}

/**
 * Whether the aircraft waits on the runway for its take-off clearance, or is braking to do so. Its movement is then
 * neither the start of a take-off nor a rejected one.
 */
function isStoppingOrStopped(
  previousReport: ObservationSample,
  latestReport: ObservationSample,
  isInLineWithRunway: boolean,
): boolean {
  const previousKmh = previousReport.speed_kmh ?? Infinity;
  const latestKmh = latestReport.speed_kmh ?? Infinity;
  if (!latestReport.on_ground || !(previousKmh < MAX_TAXI_KMH)) return false;
  if (latestKmh < MAX_STANDING_KMH) return true;
  const lostKmhPerS = (previousKmh - latestKmh) / (latestReport.observed_at - previousReport.observed_at);
  return isInLineWithRunway && latestKmh < lostKmhPerS * MAX_STOPPING_S;
}

/** Sets the speed and climb rate with which the simulated aircraft approaches its reported position. */
function setSpeedAndClimbGoals(
  state: RunwayLifecycleState,
  { rise: measuredClimb = 0 }: RunwayEvidence,
  latestReport: ObservationSample,
  { groundHeight }: ObservationRules,
): void {
  const { runwayFrame, target: takeOffSpeed, speed, along, height } = state;
  const reportedPosition = runwayProjection(runwayFrame.runway, latestReport.position, runwayFrame.yaw);
  if (latestReport.on_ground || !reportedPosition || !onRunwayCorridor(runwayFrame, latestReport)) return;
  const wantedSpeed = speed + (reportedPosition.along - along) / CATCH_UP_S.along;
  const minSpeed = CLIMB_SPEED.minTakeOffSpeedShare * takeOffSpeed;
  const maxSpeed = takeOffSpeed + CLIMB_SPEED.maxOverTakeOffMps;
  state.goalSpeed = MathUtils.clamp(wantedSpeed, minSpeed, maxSpeed);

  const [x, y, z] = latestReport.position;
  const groundY = groundHeight(x, z);
  if (!Number.isFinite(groundY)) return;
  const wantedClimb = Math.max(0, measuredClimb) + (y - groundY - height) / CATCH_UP_S.height;
  state.goalClimb = MathUtils.clamp(wantedClimb, CLIMB_RATE_MPS.min, CLIMB_RATE_MPS.max);
}

/** Whether the observed aircraft moves slowly on pavement beside the runway, or stands there. */
function isTaxiingBesideRunway(
  state: RunwayLifecycleState,
  { ground, speed, position: [x, , z], yaw }: AircraftPose,
  { isPaved }: ObservationRules,
): boolean {
  if (!ground || speed >= RECOVERY.maxKmh || yaw === null) return false;
  return isPaved([x, z]) && isClearOfRunway(state, x, z, yaw);
}

/** Whether at least two recent reports show the aircraft on the ground after the simulated aircraft has stopped. */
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
  const areClose = later.observed_at - earlier.observed_at < RECOVERY.maxReportGapS;
  return areClose && time - later.observed_at <= RECOVERY.maxReportAgeS;
}

/** Whether the observed aircraft is close to the simulated one, and certainly in the same phase. */
function matchesObservation(
  state: RunwayLifecycleState,
  previousReport: ObservationSample,
  latestReport: ObservationSample,
  observed: AircraftPose,
  { groundHeight }: ObservationRules,
): boolean {
  const { pose: modelled, phase, phaseTime, airEvidence, groundEvidence, runwayClear: hasLeftRunway } = state;
  const heightDifference = Math.abs(observed.position[1] - modelled.position[1]);
  const turn = Math.abs(wrapAngle((observed.yaw ?? Number.NaN) - (modelled.yaw ?? Number.NaN)));
  const isSimilar =
    planDistance(modelled.position, observed.position) <= MAX_DIFFERENCE.m &&
    heightDifference <= MAX_DIFFERENCE.heightM &&
    turn <= MAX_DIFFERENCE.yaw;
  if (!isSimilar) return false;

  if (observed.ground) {
    // `groundEvidence` is not checked here: it counts only reports near the runway, and this aircraft has left it.
    if (hasLeftRunway && state.followsReports) return true;
    const hasStopped = phase === 'wait' && observed.speed < MAX_STANDING_KMH;
    return groundEvidence >= MIN_REPORTS && (hasLeftRunway || hasStopped);
  }
  const isFlying = ({ on_ground, position }: ObservationSample, minHeight: number) =>
    !on_ground && position[1] - groundHeight(position[0], position[2]) > minHeight;
  const isClimbingSteadily = CLIMBING.has(phase) && phaseTime >= MIN_FLIGHT.phaseS && airEvidence >= MIN_REPORTS;
  return (
    isClimbingSteadily &&
    isFlying(previousReport, MIN_FLIGHT.previousHeightM) &&
    isFlying(latestReport, MIN_FLIGHT.latestHeightM)
  );
}
