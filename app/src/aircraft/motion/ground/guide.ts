import { MathUtils } from 'three';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import { type AircraftPose, createAircraftPose, planDistance } from '../aircraft-pose';
import { isNumber, KMH_PER_MPS, turnTowards, wrapAngle } from '../motion-units';
import { createRunwayRoll, isDrawnOffRunway } from '../runway/roll';
import { filteredTrack } from '../track/filter';
import type { ObservationSample, ObservedAircraft } from '../track/observed-aircraft';
import { indexOfNextReport, speedOf } from '../track/reports';
import { createGuideLines, type GuideSegment } from './guide-lines';
import { yawAt } from './guide-routes';
import {
  coveredMetresAt,
  type GroundGuideState,
  groundPositionSource,
  MAX_FRAME_GAP_S,
  MAX_PREDICTION_S,
  MAX_SPEED_MPS,
  MAX_STEP_S,
  type ReportPair,
  reportedSpeedOf,
  STANDING_KMH,
  wasMovedByGuideOrSimulation,
  writeGuidedPose,
} from './guide-state';
import { followSteeringPoint, movementYawOf, placeOnRoute, rememberSteeringPointOffset } from './guide-steering';
import { createGuideRouting, createUnmappedGuideState } from './guide-ways';
import type { OtherAircraft } from './planner';
import { roomAhead } from './taxi-queue';

export type GroundGuide = {
  /** Returns the pose to draw: the given one, or a guided one that is valid until the next call. */
  update(
    aircraft: ObservedAircraft,
    pose: AircraftPose | null,
    options: { time: number; dt?: number; lost?: boolean; others?: OtherAircraft },
  ): AircraftPose | null;
};

const MAX_GAP_S = 60;
const SAME_POSITION_M = 2; // reported positions are inexact, so those closer together count as the same
const NO_AIRCRAFT: OtherAircraft = [];
// Free distance ahead of an aircraft that must brake to a stop, and of one that may drive on.
const NO_ROOM_M = 0;
const UNLIMITED_ROOM_M = Infinity;
const SLICE_S = 0.05;
// In a bend, speed (m/s) × turn (rad) is at most `speedTimesTurn`. The turn is that of the next `aheadM` metres.
const BEND = { aheadM: 10, minRad: 0.02, speedTimesTurn: 2.2 };
const CATCH_UP_PER_S = 0.35;
const MIN_CATCH_UP_MPS = 0.1; // without it, an aircraft that is behind its reports would never quite reach them
const MAX_SLOWDOWN_SHARE = 0.5; // an aircraft ahead of its reports slows down by up to this share of its reported speed
export const ACCELERATION_MPS2 = { up: 1.2, down: 2, planned: 1 };
const REVERSING = { facing: -0.6, belowKmh: 12 };
const STOPPED_MPS = 0.1;
const RETRY_S = 1;
const MAX_WAIT_S = 30; // how long an aircraft that is ahead of its reports waits for them to catch up
// When an aircraft changes to another line, it moves this many metres sideways for each metre ahead. Its nose turns
// accordingly.
const SIDEWAYS_PER_M = 0.12;
/**
 * If the drawn heading of a standing aircraft differs from the reported one, the aircraft turns, too slowly to notice,
 * until the difference is below `maxErrorRad`, the usual error of reported headings.
 */
const YAW_CORRECTION = { radPerS: 0.01, maxErrorRad: 0.2 };

/**
 * Moves aircraft along the centre lines between their reports, which arrive only every few seconds. Without this,
 * aircraft would leave the pavement in bends.
 */
export function createGroundGuide(data: AirportSceneData): GroundGuide {
  const lines = createGuideLines(data);
  const { findRunwayForRoll, roll } = createRunwayRoll(lines);
  const { createGuideState, isAheadOfReports, isTaxiingInUnmappedArea } = createGuideRouting(lines, data.meta.bearing);
  const guidedPose = createAircraftPose();
  const reportPair = {} as ReportPair; // reused in every frame
  /** The time of the current frame, and whether the page was paused before it. */
  let frameTime = Number.NaN;
  let isAfterPause = false;
  const failedSearches = new WeakMap<ObservedAircraft, ReportPair & { firstFailedAt: number; retryAt: number }>();

  /**
   * Returns the reports before and after a moment. Returns null if the aircraft was not on the ground at both, if they
   * come from different sources, or if the time between them is too long. Returns the same object each time, with new
   * values.
   */
  function findGroundReportsAround(time: number, reports: readonly ObservationSample[]): ReportPair | null {
    if (!reports.length) return null;
    const newerIndex = indexOfNewerReport(reports, time);
    const isBetweenReports = newerIndex > 0 && newerIndex < reports.length;
    const to = reports[Math.min(newerIndex, reports.length - 1)];
    const from = isBetweenReports ? reports[newerIndex - 1] : to;

    const areOnGround = from.on_ground === true && to.on_ground === true;
    const isContinuous = from.source === to.source && to.observed_at - from.observed_at < MAX_GAP_S;
    if (!areOnGround || !isContinuous) return null;
    reportPair.from = from;
    reportPair.to = to;
    return reportPair;
  }

  /** Keeps the aircraft where it is, because it has no route. A rolling aircraft brakes first. */
  function stopUntilRouteFound(
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    { from: olderReport }: ReportPair,
    time: number,
    dt: number,
  ): AircraftPose {
    // On a runway, the simulation itself follows the reports, and needs no centre lines.
    if (pose.simulationFollowsReports) return stopGuiding(aircraft, pose);
    const { renderState: lastDrawn, groundGuide: previousRoute } = aircraft;
    const waitingPose = previousRoute
      ? brakeOnRoute(previousRoute, pose, time, dt)
      : standingPoseOf(lastDrawn, pose, olderReport);
    waitingPose.waiting = true;
    waitingPose.groundGuidanceWaiting = true;
    return waitingPose;
  }

  const brakeOnRoute = (state: GroundGuideState, pose: AircraftPose, time: number, dt: number): AircraftPose =>
    taxiOnRoute(state, pose, time, dt, MAX_SPEED_MPS.taxi, NO_ROOM_M);

  /**
   * Returns the pose of an aircraft that stands still: where it was drawn last if the ground guide has moved it there,
   * otherwise at its report.
   */
  function standingPoseOf(
    lastDrawn: AircraftPose | undefined,
    reportedPose: AircraftPose,
    report: ObservationSample,
  ): AircraftPose {
    const lastGuided = lastDrawn && groundPositionSource(lastDrawn) === 'ground-guide' ? lastDrawn : null;
    const [x, , z] = (lastGuided ?? report).position;
    writeGuidedPose(reportedPose, x, z, guidedPose);
    guidedPose.yaw = lastGuided?.yaw ?? reportedPose.yaw;
    guidedPose.speed = 0;
    return guidedPose;
  }

  /**
   * Moves the aircraft along its route. Returns the pose to draw, which the next call overwrites. `roomAheadM` is the
   * distance to the aircraft ahead.
   */
  function taxiOnRoute(
    state: GroundGuideState,
    pose: AircraftPose,
    time: number,
    dt: number,
    maxMps: number,
    roomAheadM: number,
  ): AircraftPose {
    const stepS = timeStepOf(state, time, dt);
    advanceOnRoute(state, pose, time, stepS, maxMps, roomAheadM);
    return turnAlongRoute(state, pose, stepS);
  }

  /** Advances the aircraft's distance along its route. */
  function advanceOnRoute(
    state: GroundGuideState,
    pose: AircraftPose,
    time: number,
    seconds: number,
    maxForwardMps: number,
    roomAheadM: number,
  ): void {
    const { route } = state;
    const isPredicting = isMovementPredicted(state);
    const expectedDistance = expectedDistanceAt(state, time);
    const certainDistance = isPredicting ? Math.min(route.length, state.leadIn + state.maxPredictionM) : Infinity;
    const stopDistance = Math.min(state.distance + roomAheadM, certainDistance);
    if (isAfterPause && expectedDistance > state.distance) {
      // If much time has passed since the last frame, the aircraft jumps ahead to its reported position. Otherwise it
      // would fall further behind its reports with every slow frame.
      state.distance = expectedDistance;
      state.yaw = Number.NaN;
    }

    for (let remainingS = seconds; remainingS > 1e-9; remainingS -= SLICE_S) {
      const sliceS = Math.min(SLICE_S, remainingS);
      const maxMps = maxSpeedOnRoute(state, stopDistance, maxForwardMps);
      const wantedMps = speedTowardsReports(reportedSpeedOf(pose) / KMH_PER_MPS, expectedDistance - state.distance);
      const wantedChange = MathUtils.clamp(wantedMps, 0, maxMps) - state.speed;
      const maxBrakingMps = ACCELERATION_MPS2.down * sliceS;
      const nextMps = state.speed + MathUtils.clamp(wantedChange, -maxBrakingMps, ACCELERATION_MPS2.up * sliceS);

      // The aircraft may go no further than its reported position. If it is already further, it brakes gently until its
      // reports catch up. Until the time of the first report on its route, it stands.
      const isAheadOfReports = state.distance > expectedDistance && time >= state.timeSpan[0];
      const slowedMps = Math.max(isAheadOfReports ? Math.min(wantedMps, maxMps) : 0, state.speed - maxBrakingMps);
      const maxDistance = Math.max(expectedDistance, state.distance + slowedMps * sliceS);
      const nextDistance = MathUtils.clamp(
        state.distance + nextMps * sliceS,
        0,
        isPredicting ? Math.min(route.length, maxDistance) : maxDistance,
      );
      state.speed = (nextDistance - state.distance) / sliceS;
      shortenOffset(state.steeringPointOffset, SIDEWAYS_PER_M * (nextDistance - state.distance));
      state.distance = nextDistance;
    }
    state.time = time;
  }

  /** Moves and turns the aircraft along its route. Returns the pose to draw, which the next call overwrites. */
  function turnAlongRoute(state: GroundGuideState, pose: AircraftPose, seconds: number): AircraftPose {
    const { route, distance, speed, point: position } = state;
    const routeYaw = yawAt(route, distance, pose.yaw ?? 0);
    const isSlow = reportedSpeedOf(pose) < REVERSING.belowKmh;
    const isReversing = isSlow && isNumber(pose.yaw) && Math.cos(pose.yaw - routeYaw) < REVERSING.facing;
    const hasChangedDirection = speed >= STOPPED_MPS && state.isPushedBack !== isReversing;
    if (hasChangedDirection) state.isPushedBack = isReversing;

    if (Number.isNaN(state.yaw)) {
      const isStanding = speed < STOPPED_MPS && reportedSpeedOf(pose) < STANDING_KMH;
      const noseYaw = routeYaw + (isReversing ? Math.PI : 0);
      placeOnRoute(state, isStanding && isNumber(pose.yaw) ? pose.yaw : noseYaw);
    } else if (hasChangedDirection) {
      rememberSteeringPointOffset(state);
    } else if (isDrawnYawWrong(state, pose)) {
      state.yaw = turnTowards(state.yaw, pose.yaw ?? state.yaw, YAW_CORRECTION.radPerS * seconds);
      rememberSteeringPointOffset(state);
    } else {
      followSteeringPoint(state);
    }

    writeGuidedPose(pose, position[0], position[1], guidedPose);
    guidedPose.yaw = state.yaw;
    guidedPose.speed = speed * KMH_PER_MPS;
    guidedPose.reverse = isReversing;
    return guidedPose;
  }

  /** Moves an aircraft directly from report to report, because the map has no centre lines there. */
  function taxiInUnmappedArea(
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    reports: ReportPair,
    time: number,
    dt: number,
  ): AircraftPose {
    const { from, to } = reports;
    let state = aircraft.groundGuide;
    const leadsToReport = state?.isInUnmappedArea && state.from === from && state.to === to;
    if (!state || !leadsToReport) {
      state = createUnmappedGuideState(aircraft, pose, { from, to, stamp: reportPairKeyOf(reports), time, dt });
      aircraft.groundGuide = state;
    }
    return taxiOnRoute(state, pose, time, dt, MAX_SPEED_MPS.runway, UNLIMITED_ROOM_M);
  }

  /**
   * Searches for a route that connects the current reports. If there is none, returns null, and waits a little before
   * the next search.
   */
  function searchRoute(
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    { from, to }: ReportPair,
    time: number,
    dt: number,
  ): GroundGuideState | null {
    const lastFailure = failedSearches.get(aircraft);
    const hasJustFailed = lastFailure?.from === from && lastFailure.to === to && time < lastFailure.retryAt;
    if (hasJustFailed) return null;

    const request = { from, to, stamp: reportPairKeyOf({ from, to }), time, dt };
    const state = createGuideState(aircraft, pose, { ...request, ignoresDrawnPosition: false });
    if (state) {
      failedSearches.delete(aircraft);
      return state;
    }
    // The search may have failed because the aircraft is drawn at a wrong position. Then the route begins at its
    // reports instead.
    const keepsFailing = lastFailure && time - lastFailure.retryAt < MAX_WAIT_S;
    const firstFailedAt = keepsFailing ? lastFailure.firstFailedAt : time;
    const hasNextReport = from !== to || time < to.observed_at;
    const isPositionWrong = time - firstFailedAt > MAX_WAIT_S || (hasNextReport && !isAheadOfReports(aircraft));
    const newStart = isPositionWrong
      ? createGuideState(aircraft, pose, { ...request, ignoresDrawnPosition: true })
      : null;
    if (newStart) failedSearches.delete(aircraft);
    else failedSearches.set(aircraft, { from, to, firstFailedAt, retryAt: time + RETRY_S });
    return newStart;
  }

  /** Returns the state for the route between the two reports. It is kept until they change. Null without a route. */
  function updateGuideState(
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    reports: ReportPair,
    time: number,
    dt: number,
  ): GroundGuideState | null {
    const { from, to } = reports;
    const current = aircraft.groundGuide;
    if (current?.from === from && current.to === to) return current;
    // The track filter may have replaced the reports by new copies.
    const hasCopiesOfSameReports = current?.stamp === reportPairKeyOf(reports);
    const isRouteStillRight = hasCopiesOfSameReports && !current.isDirectionUnknown;
    const state = isRouteStillRight ? current : searchRoute(aircraft, pose, reports, time, dt);
    if (!state) return null;
    state.from = from;
    state.to = to;
    aircraft.groundGuide = state;
    return state;
  }

  /** Keeps the aircraft on the runway's centre line, unless a simulated landing or take-off already moves it. */
  function moveOnRunway(
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    runway: GuideSegment,
    { from, to }: ReportPair,
    time: number,
    dt: number,
  ): AircraftPose {
    aircraft.groundGuide = null;
    const { runwayControlled: isMovedBySimulation } = pose;
    if (isMovedBySimulation) return pose;
    const step = { time, dt, previousReportAt: from.observed_at, nextReportAt: to.observed_at, isAfterPause };
    return roll(aircraft, pose, runway, step);
  }

  return {
    update(aircraft, pose, { time, dt = 0, lost = false, others = NO_AIRCRAFT }) {
      if (!lines.segments.length || !pose) return pose;
      if (time !== frameTime) {
        isAfterPause = time - frameTime > MAX_FRAME_GAP_S;
        frameTime = time;
      }
      const isSimulated = (pose.inferredArrival || pose.modelTakeoff) && !pose.simulationFollowsReports;
      const isOffTrack = pose.lastObserved || pose.reanchored || pose.inferredGround;
      if (!pose.ground || lost || isSimulated || isOffTrack) return stopGuiding(aircraft, pose);
      if (isParkedAtReportedPosition(aircraft, pose)) return pose;
      const reports = findGroundReportsAround(time, filteredTrack(aircraft, data.meta.bearing).samples);
      if (!reports) return pose.runwayControlled ? stopGuiding(aircraft, pose) : pose;
      const { from, to } = reports;
      if (!aircraft.groundGuide && !lines.isAtAirport(to.position[0], to.position[2])) return pose;

      const fromLine = lines.findBestLine(from, pose.yaw);
      const toLine = lines.findBestLine(to, pose.yaw);
      if (!fromLine || !toLine) {
        return isTaxiingInUnmappedArea(aircraft, reports)
          ? taxiInUnmappedArea(aircraft, pose, reports, time, dt)
          : stopUntilRouteFound(aircraft, pose, reports, time, dt);
      }
      const isToRunway = toLine.kind === 'runway';
      // The ground guide does not move aircraft during their take-off roll, because they accelerate faster than any
      // taxiing aircraft.
      const isTakingOff = fromLine.kind === 'runway' && isToRunway && pose.runwayPhase === 'roll';
      if (isTakingOff) return stopGuiding(aircraft, pose);
      const staysOnRunway = isToRunway && fromLine === toLine;
      const runway = findRunwayForRoll(pose, reports) ?? (staysOnRunway ? toLine : undefined);
      if (runway && !isDrawnOffRunway(runway, aircraft)) return moveOnRunway(aircraft, pose, runway, reports, time, dt);

      const state = updateGuideState(aircraft, pose, reports, time, dt);
      if (!state) return stopUntilRouteFound(aircraft, pose, reports, time, dt);
      // After a landing, an aircraft may still be fast, even if its next report is already on the taxiway.
      const fasterLine = isToRunway ? toLine : fromLine;
      const isFast = fasterLine.kind === 'runway' && !isDrawnOffRunway(fasterLine, aircraft);
      const maxMps = isFast ? MAX_SPEED_MPS.runway : MAX_SPEED_MPS.taxi;
      return taxiOnRoute(state, pose, time, dt, maxMps, roomAhead(aircraft, state, others, time));
    },
  };
}

/** Whether there is no report after the drawn moment yet, so that the aircraft's movement is predicted. */
const isMovementPredicted = ({ timeSpan: [olderReportAt, newerReportAt] }: GroundGuideState): boolean =>
  olderReportAt === newerReportAt;

/** Returns how far along its route the aircraft is according to its reports, or according to the prediction. */
function expectedDistanceAt(state: GroundGuideState, time: number): number {
  const { route, to: newerReport, leadIn: metresToOlderReport, maxPredictionM } = state;
  if (!isMovementPredicted(state)) return Math.min(route.length, metresToOlderReport + coveredMetresAt(state, time));
  const sinceReportS = MathUtils.clamp(time - newerReport.observed_at, 0, MAX_PREDICTION_S);
  const predictedM = Math.min(maxPredictionM, speedOf(newerReport) * sinceReportS);
  return Math.min(route.length, metresToOlderReport + predictedM);
}

/** Returns how many seconds of movement to add in this frame. After a pause, no more than in a usual frame. */
function timeStepOf({ time: lastTime }: GroundGuideState, time: number, dt: number): number {
  const elapsedS = time - lastTime;
  const isUsualFrame = elapsedS >= 0 && elapsedS <= MAX_FRAME_GAP_S;
  return isUsualFrame ? elapsedS : MathUtils.clamp(dt, 0, MAX_STEP_S);
}

/**
 * Returns the index of the report towards which the aircraft moves. Before the time of its first report, the aircraft
 * is shown standing at that report's position. It may start towards the second report a little before that time.
 */
function indexOfNewerReport(reports: readonly ObservationSample[], time: number): number {
  const startsTowardsSecond = reports.length > 1 && mustAccelerateNow(reports[0], time);
  return startsTowardsSecond ? 1 : indexOfNextReport(reports, time);
}

/**
 * Whether an aircraft that stands at its first report must start now, because that report shows it already moving.
 * While it accelerates evenly, it covers only half of the distance that it would at its reported speed. So it starts
 * early by half of its acceleration time.
 */
function mustAccelerateNow(firstReport: ObservationSample, time: number): boolean {
  const secondsToReport = firstReport.observed_at - time;
  const accelerationS = speedOf(firstReport) / ACCELERATION_MPS2.up;
  const lostByAcceleratingS = accelerationS / 2;
  return secondsToReport > 0 && secondsToReport < lostByAcceleratingS;
}

/**
 * Returns the maximum speed with which the aircraft can still stop at `stopDistance` and follow the next bend, m/s.
 */
function maxSpeedOnRoute(state: GroundGuideState, stopDistance: number, maxForwardMps: number): number {
  const { route, distance, isPushedBack } = state;
  const currentYaw = Number.isNaN(state.yaw) ? yawAt(route, distance, 0) : movementYawOf(state);
  const turnAhead = Math.abs(wrapAngle(yawAt(route, distance + BEND.aheadM, currentYaw) - currentYaw));
  const maxBendMps = turnAhead > BEND.minRad ? BEND.speedTimesTurn / turnAhead : Infinity;
  const maxStoppingMps = Math.sqrt(2 * ACCELERATION_MPS2.planned * Math.max(0, stopDistance - distance));
  return Math.min(isPushedBack ? MAX_SPEED_MPS.backwards : maxForwardMps, maxStoppingMps, maxBendMps);
}

/**
 * Returns the speed in m/s at which a drawn aircraft catches up with its reported position. `behindM` is its distance
 * behind that position, or below 0 if it is ahead. The difference from the reported speed is limited, so that the
 * aircraft can return to the reported speed before it gets there. An aircraft that is ahead slows down, but does not
 * stop.
 */
function speedTowardsReports(reportedMps: number, behindM: number): number {
  const offsetM = Math.abs(behindM);
  const correctionMps = Math.min(CATCH_UP_PER_S * offsetM, Math.sqrt(2 * ACCELERATION_MPS2.planned * offsetM));
  return behindM > 0
    ? reportedMps + Math.max(MIN_CATCH_UP_MPS, correctionMps)
    : reportedMps - Math.min(correctionMps, MAX_SLOWDOWN_SHARE * reportedMps);
}

function isParkedAtReportedPosition(
  { speed_kmh, renderState: lastDrawn, groundGuide }: ObservedAircraft,
  pose: AircraftPose,
): boolean {
  const mustStillTaxi = groundGuide || (lastDrawn && isDrawnAwayFromReport(lastDrawn, pose));
  if (mustStillTaxi) return false;
  const latestSpeedKmh = speed_kmh ?? pose.speed;
  return reportedSpeedOf(pose) < STANDING_KMH && latestSpeedKmh < STANDING_KMH;
}

/**
 * Whether a standing aircraft is drawn with another heading than the reported one. False after a pushback, because the
 * simulated heading is more accurate then, and vehicles are close to the aircraft. Also false without a reported
 * heading: the pose then has the direction of the last movement, which says little about a standing aircraft.
 */
function isDrawnYawWrong(
  { speed, isPushedBack, yaw: drawnYaw, to: newerReport }: GroundGuideState,
  reportedPose: AircraftPose,
): boolean {
  const isStanding = speed < STOPPED_MPS && reportedSpeedOf(reportedPose) < STANDING_KMH;
  const hasReportedHeading = isNumber(newerReport.heading);
  if (!isStanding || isPushedBack || !hasReportedHeading) return false;
  const reportedYaw = reportedPose.yaw ?? drawnYaw;
  return Math.abs(wrapAngle(reportedYaw - drawnYaw)) > YAW_CORRECTION.maxErrorRad;
}

function stopGuiding(aircraft: ObservedAircraft, pose: AircraftPose): AircraftPose {
  aircraft.groundGuide = null;
  return pose;
}

const reportPairKeyOf = ({ from, to }: ReportPair): string => `${from.observed_at}:${to.observed_at}:${from.source}`;

/**
 * Whether the aircraft is drawn somewhere else than it is reported, because the ground guide or a simulation has moved
 * it, or because there were no reports for a while. It must then still taxi to the reported position, even if it is
 * reported as standing.
 */
function isDrawnAwayFromReport(lastDrawn: AircraftPose, { position: reported }: AircraftPose): boolean {
  if (groundPositionSource(lastDrawn) === 'last-report')
    return planDistance(reported, lastDrawn.position) > SAME_POSITION_M;
  return wasMovedByGuideOrSimulation(lastDrawn);
}

function shortenOffset(offset: [number, number], by: number): void {
  const length = Math.hypot(offset[0], offset[1]);
  const share = length > by ? 1 - by / length : 0;
  offset[0] *= share;
  offset[1] *= share;
}
