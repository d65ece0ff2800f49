import { MathUtils } from 'three';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import { type AircraftPose, createAircraftPose, planDistance } from '../aircraft-pose';
import { isNumber, KMH_PER_MPS, turnTowards, wrapAngle } from '../motion-units';
import { createRunwayRoll, isDrawnOnWayToRunway } from '../runway/roll';
import { filteredTrack } from '../track/filter';
import type { ObservationSample, ObservedAircraft } from '../track/observed-aircraft';
import { indexOfNextReport, speedOf } from '../track/reports';
import { createGuideLines, type GuideSegment } from './guide-lines';
import { yawAt } from './guide-routes';
import {
  coveredMetresAt,
  type GroundGuideState,
  groundPositionSource,
  MAX_FRAME_S,
  MAX_PREDICTION_S,
  MAX_SPAN_S,
  MAX_SPEED_MPS,
  type ReportPair,
  reportedSpeedOf,
  STANDING_KMH,
  wasMovedOffTrack,
  writeGuidedPose,
} from './guide-state';
import { followRoute, movementYawOf, placeOnRoute, rememberTowPointOffset } from './guide-steering';
import { createGuideRouting, createOffLinesState } from './guide-ways';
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
const SAME_STAND_M = 2; // error of reported positions
const NO_AIRCRAFT: OtherAircraft = [];
const NO_ROOM_M = 0; // an aircraft without room ahead brakes to a stop
const SLICE_S = 0.05;
const CURVE = { aheadM: 10, fromRad: 0.02, speedPerTurn: 2.2 };
const CATCH_UP_PER_S = 0.35;
const AHEAD_SHARE = 0.5; // an aircraft ahead of its reports slows down by up to this share of its reported speed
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
 * until the difference is below `max`, the usual error of reported headings. Radians.
 */
const ASKEW = { turnPerS: 0.01, max: 0.2 };

/**
 * Moves aircraft along the centre lines between their reports, which arrive only every few seconds. Without this,
 * aircraft would leave the pavement in bends.
 */
export function createGroundGuide(data: AirportSceneData): GroundGuide {
  const lines = createGuideLines(data);
  const { findRunwayForRoll, roll } = createRunwayRoll(lines);
  const { createGuideState, isAheadOfReports, isTaxiingOffLines } = createGuideRouting(lines, data.meta.bearing);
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
  function findReportsAround(time: number, reports: readonly ObservationSample[]): ReportPair | null {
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
  function waitForRoute(
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    { from: olderReport }: ReportPair,
    time: number,
    dt: number,
  ): AircraftPose {
    // On a runway, the simulation itself follows the reports, and needs no centre lines.
    if (pose.runwayFollowsReports) return stopGuiding(aircraft, pose);
    const { renderState: drawn, groundGuide } = aircraft;
    const waitingPose = groundGuide
      ? taxiOnRoute(groundGuide, pose, time, dt, MAX_SPEED_MPS.taxi, NO_ROOM_M)
      : standWhereDrawn(drawn, pose, olderReport);
    waitingPose.waiting = true;
    waitingPose.groundGuidanceWaiting = true; // the reason for waiting
    return waitingPose;
  }

  /** Returns the pose of an aircraft that stands where the ground guide left it, or else at its report. */
  function standWhereDrawn(
    drawn: AircraftPose | undefined,
    pose: AircraftPose,
    report: ObservationSample,
  ): AircraftPose {
    const lastPose = drawn && groundPositionSource(drawn) === 'ground-guide' ? drawn : null;
    const [x, , z] = (lastPose ?? report).position;
    writeGuidedPose(guidedPose, pose, x, z);
    guidedPose.yaw = lastPose?.yaw ?? pose.yaw;
    guidedPose.speed = 0;
    return guidedPose;
  }

  /**
   * Moves the aircraft along its route. Returns the pose to draw, which the next call changes. `roomAheadM` is the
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
    const seconds = secondsSinceFrame(state, time, dt);
    advanceOnRoute(state, pose, time, seconds, maxMps, roomAheadM);
    return turnToRoute(state, pose, seconds);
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
    const isPredicting = isPastNewestReport(state);
    const reportedDistance = reportedDistanceAt(state, time);
    const certainDistance = isPredicting ? Math.min(route.length, state.leadIn + state.mayContinueM) : Infinity;
    const stopDistance = Math.min(state.distance + roomAheadM, certainDistance);
    if (isAfterPause && reportedDistance > state.distance) {
      // After a pause, the aircraft jumps ahead to its reported position. Otherwise, on a page with slow frames, it
      // would fall further behind its reports with every frame.
      state.distance = reportedDistance;
      state.yaw = Number.NaN;
    }

    for (let remainingS = seconds; remainingS > 1e-9; remainingS -= SLICE_S) {
      const sliceS = Math.min(SLICE_S, remainingS);
      const maxMps = maxSpeedOnRoute(state, stopDistance, maxForwardMps);
      const wantedMps = pacedSpeed(reportedSpeedOf(pose) / KMH_PER_MPS, reportedDistance - state.distance);
      const wantedChange = MathUtils.clamp(wantedMps, 0, maxMps) - state.speed;
      const maxBrakingMps = ACCELERATION_MPS2.down * sliceS;
      const nextMps = state.speed + MathUtils.clamp(wantedChange, -maxBrakingMps, ACCELERATION_MPS2.up * sliceS);

      // The aircraft never overtakes its reports. If it is already ahead of them, it slows down until they catch up,
      // but does not stop at once. Before its first report, it stands.
      const isAheadOfReports = state.distance > reportedDistance && time >= state.timeSpan[0];
      const slowedMps = Math.max(isAheadOfReports ? Math.min(wantedMps, maxMps) : 0, state.speed - maxBrakingMps);
      const maxDistance = Math.max(reportedDistance, state.distance + slowedMps * sliceS);
      const nextDistance = MathUtils.clamp(
        state.distance + nextMps * sliceS,
        0,
        isPredicting ? Math.min(route.length, maxDistance) : maxDistance,
      );
      state.speed = (nextDistance - state.distance) / sliceS;
      shortenOffset(state.towPointOffset, SIDEWAYS_PER_M * (nextDistance - state.distance));
      state.distance = nextDistance;
    }
    state.time = time;
  }

  /** Places the aircraft on its route, and turns it there. Returns the pose to draw, which the next call changes. */
  function turnToRoute(state: GroundGuideState, pose: AircraftPose, seconds: number): AircraftPose {
    const { route, distance, speed, point: position } = state;
    const routeYaw = yawAt(route, distance, pose.yaw ?? 0);
    const isSlow = reportedSpeedOf(pose) < REVERSING.belowKmh;
    const isReversing = isSlow && isNumber(pose.yaw) && Math.cos(pose.yaw - routeYaw) < REVERSING.facing;
    const hasChangedDirection = speed >= STOPPED_MPS && state.wasPushed !== isReversing;
    if (hasChangedDirection) state.wasPushed = isReversing;

    if (Number.isNaN(state.yaw)) {
      const isStanding = speed < STOPPED_MPS && reportedSpeedOf(pose) < STANDING_KMH;
      const noseYaw = routeYaw + (isReversing ? Math.PI : 0);
      placeOnRoute(state, isStanding && isNumber(pose.yaw) ? pose.yaw : noseYaw);
    } else if (hasChangedDirection) {
      rememberTowPointOffset(state);
    } else if (isAskew(state, pose)) {
      state.yaw = turnTowards(state.yaw, pose.yaw ?? state.yaw, ASKEW.turnPerS * seconds);
      rememberTowPointOffset(state);
    } else {
      followRoute(state);
    }

    writeGuidedPose(guidedPose, pose, position[0], position[1]);
    guidedPose.yaw = state.yaw;
    guidedPose.speed = speed * KMH_PER_MPS;
    guidedPose.reverse = isReversing;
    return guidedPose;
  }

  /** Moves an aircraft whose reports lie beside all mapped lines straight from one to the next. */
  function taxiOffLines(
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    reports: ReportPair,
    time: number,
    dt: number,
  ): AircraftPose {
    if (!isTaxiingOffLines(aircraft, reports)) return waitForRoute(aircraft, pose, reports, time, dt);
    const { from, to } = reports;
    let state = aircraft.groundGuide;
    const isOnTheWay = state?.isOffLines && state.from === from && state.to === to;
    if (!state || !isOnTheWay) {
      state = createOffLinesState(aircraft, pose, { from, to, stamp: reportPairKeyOf(reports), time, dt });
      aircraft.groundGuide = state;
    }
    return taxiOnRoute(state, pose, time, dt, MAX_SPEED_MPS.runway, Infinity);
  }

  /**
   * Searches the route for the current reports. Returns null if there is none. In that case, the next search is made a
   * little later.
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

  /** Returns the route between the two reports. It stays the same from frame to frame. Null if there is none. */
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
    const leadsToSameReports = current?.stamp === reportPairKeyOf(reports) && !current.isDirectionUnknown;
    const state = leadsToSameReports ? current : searchRoute(aircraft, pose, reports, time, dt);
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
    if (pose.runwayControlled) return pose;
    const step = { time, dt, previousReportAt: from.observed_at, nextReportAt: to.observed_at, isAfterPause };
    return roll(aircraft, pose, runway, step);
  }

  return {
    update(aircraft, pose, { time, dt = 0, lost = false, others = NO_AIRCRAFT }) {
      if (!lines.segments.length || !pose) return pose;
      if (time !== frameTime) {
        isAfterPause = time - frameTime > MAX_SPAN_S;
        frameTime = time;
      }
      const isSimulated = (pose.inferredArrival || pose.modelTakeoff) && !pose.runwayFollowsReports;
      const isOffTrack = pose.lastObserved || pose.reanchored || pose.inferredGround;
      if (!pose.ground || lost || isSimulated || isOffTrack) return stopGuiding(aircraft, pose);
      if (isParkedAsReported(aircraft, pose)) return pose;
      const reports = findReportsAround(time, filteredTrack(aircraft, data.meta.bearing).samples);
      if (!reports) return pose.runwayControlled ? stopGuiding(aircraft, pose) : pose;
      const { from, to } = reports;
      if (!aircraft.groundGuide && !lines.isAtAirport(to.position[0], to.position[2])) return pose;

      const fromLine = lines.findNearestLine(from.position[0], from.position[2], pose.yaw, from)?.segment;
      const toLine = lines.findNearestLine(to.position[0], to.position[2], pose.yaw, to)?.segment;
      if (!fromLine || !toLine) return taxiOffLines(aircraft, pose, reports, time, dt);
      const isToRunway = toLine.kind === 'runway';
      // The ground guide does not move aircraft during their take-off roll, because they accelerate faster than any
      // taxiing aircraft.
      const isTakingOff = fromLine.kind === 'runway' && isToRunway && pose.runwayPhase === 'roll';
      if (isTakingOff) return stopGuiding(aircraft, pose);
      const staysOnRunway = isToRunway && fromLine === toLine;
      const runway = findRunwayForRoll(pose, reports) ?? (staysOnRunway ? toLine : undefined);
      if (runway && !isDrawnOnWayToRunway(runway, aircraft))
        return moveOnRunway(aircraft, pose, runway, reports, time, dt);

      const state = updateGuideState(aircraft, pose, reports, time, dt);
      if (!state) return waitForRoute(aircraft, pose, reports, time, dt);
      // After a landing, an aircraft may still be fast, even if its next report is already on the taxiway.
      const fasterLine = isToRunway ? toLine : fromLine;
      const isFast = fasterLine.kind === 'runway' && !isDrawnOnWayToRunway(fasterLine, aircraft);
      const maxMps = isFast ? MAX_SPEED_MPS.runway : MAX_SPEED_MPS.taxi;
      return taxiOnRoute(state, pose, time, dt, maxMps, roomAhead(aircraft, state, others, time));
    },
  };
}

/** Whether there is no newer report, so that the aircraft's movement is predicted. */
const isPastNewestReport = ({ timeSpan }: GroundGuideState): boolean => timeSpan[0] === timeSpan[1];

/** Returns how far along its route the aircraft is according to its reports, or according to the prediction. */
function reportedDistanceAt(state: GroundGuideState, time: number): number {
  const { route, to: newerReport, leadIn, mayContinueM } = state;
  if (!isPastNewestReport(state)) return Math.min(route.length, leadIn + coveredMetresAt(state, time));
  const sinceReportS = MathUtils.clamp(time - newerReport.observed_at, 0, MAX_PREDICTION_S);
  const predictedM = Math.min(mayContinueM, speedOf(newerReport) * sinceReportS);
  return Math.min(route.length, leadIn + predictedM);
}

/** Returns the seconds by which the aircraft moves in this frame. After a pause, it moves no further than usual. */
function secondsSinceFrame({ time: lastTime }: GroundGuideState, time: number, dt: number): number {
  const elapsedS = time - lastTime;
  const isUsualFrame = elapsedS >= 0 && elapsedS <= MAX_SPAN_S;
  return isUsualFrame ? elapsedS : MathUtils.clamp(dt, 0, MAX_FRAME_S);
}

/**
 * Returns the index of the report to which the aircraft moves. Until its first report, an aircraft stands at the
 * reported position. It starts towards the second one a little early.
 */
function indexOfNewerReport(reports: readonly ObservationSample[], time: number): number {
  const startsTowardsSecond = reports.length > 1 && mustAccelerateNow(reports[0], time);
  return startsTowardsSecond ? 1 : indexOfNextReport(reports, time);
}

/**
 * Whether a standing aircraft must already accelerate, although its first report is still to come. It starts half of
 * its acceleration time early. So when it has reached the reported speed, it is as far as if it had driven at that
 * speed since the report.
 */
function mustAccelerateNow(firstReport: ObservationSample, time: number): boolean {
  const secondsLeft = firstReport.observed_at - time;
  const accelerationS = speedOf(firstReport) / ACCELERATION_MPS2.up;
  return secondsLeft > 0 && secondsLeft < accelerationS / 2;
}

/**
 * Returns the maximum speed with which the aircraft can still stop at `stopDistance` and follow the next bend, m/s.
 */
function maxSpeedOnRoute(state: GroundGuideState, stopDistance: number, maxForwardMps: number): number {
  const { route, distance, wasPushed } = state;
  const currentYaw = Number.isNaN(state.yaw) ? yawAt(route, distance, 0) : movementYawOf(state);
  const turnAhead = Math.abs(wrapAngle(yawAt(route, distance + CURVE.aheadM, currentYaw) - currentYaw));
  const maxBendMps = turnAhead > CURVE.fromRad ? CURVE.speedPerTurn / turnAhead : Infinity;
  const maxStoppingMps = Math.sqrt(2 * ACCELERATION_MPS2.planned * Math.max(0, stopDistance - distance));
  return Math.min(wasPushed ? MAX_SPEED_MPS.backwards : maxForwardMps, maxStoppingMps, maxBendMps);
}

/**
 * Returns the speed in m/s at which a drawn aircraft catches up with its reported position. `behindM` is its distance
 * behind that position, or below 0 if it is ahead. The difference from the reported speed is limited, so that the
 * aircraft can return to the reported speed before it gets there. An aircraft that is ahead slows down, but does not
 * stop.
 */
function pacedSpeed(reportedMps: number, behindM: number): number {
  const offsetM = Math.abs(behindM);
  const correctionMps = Math.min(CATCH_UP_PER_S * offsetM, Math.sqrt(2 * ACCELERATION_MPS2.planned * offsetM));
  // Without the minimum, an aircraft that is behind would never quite arrive.
  return behindM > 0
    ? reportedMps + Math.max(STOPPED_MPS, correctionMps)
    : reportedMps - Math.min(correctionMps, AHEAD_SHARE * reportedMps);
}

function isParkedAsReported(
  { speed_kmh, renderState: drawn, groundGuide }: ObservedAircraft,
  pose: AircraftPose,
): boolean {
  const mustStillTaxi = groundGuide || (drawn && isDrawnElsewhere(drawn, pose));
  if (mustStillTaxi) return false;
  return reportedSpeedOf(pose) < STANDING_KMH && (speed_kmh ?? pose.speed) < STANDING_KMH;
}

/**
 * Whether a standing aircraft is drawn with another heading than the reported one. False after a pushback, because the
 * simulated heading is more accurate then, and vehicles are close to the aircraft. Also false without a reported
 * heading: the pose then has the direction of the last movement, which says little about a standing aircraft.
 */
const isAskew = ({ speed, wasPushed, yaw, to }: GroundGuideState, pose: AircraftPose): boolean =>
  isNumber(to.heading) &&
  speed < STOPPED_MPS &&
  reportedSpeedOf(pose) < STANDING_KMH &&
  !wasPushed &&
  Math.abs(wrapAngle((pose.yaw ?? yaw) - yaw)) > ASKEW.max;

function stopGuiding(aircraft: ObservedAircraft, pose: AircraftPose): AircraftPose {
  aircraft.groundGuide = null;
  return pose;
}

const reportPairKeyOf = ({ from, to }: ReportPair): string => `${from.observed_at}:${to.observed_at}:${from.source}`;

/**
 * Whether the aircraft is drawn away from its reported position, because the ground guide or a simulation moved it, or
 * because its reports ended on the way. It then still has to go there, even if it is reported as standing.
 */
function isDrawnElsewhere(drawn: AircraftPose, { position: reported }: AircraftPose): boolean {
  if (groundPositionSource(drawn) === 'last-report') return planDistance(reported, drawn.position) > SAME_STAND_M;
  return wasMovedOffTrack(drawn);
}

function shortenOffset(offset: [number, number], by: number): void {
  const length = Math.hypot(offset[0], offset[1]);
  const share = length > by ? 1 - by / length : 0;
  offset[0] *= share;
  offset[1] *= share;
}
