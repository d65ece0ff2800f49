import { MathUtils } from 'three';
import {
  type GuidedMotionState,
  type GuidedMotionTarget,
  guidedMotionProfiles,
  isOnSameTrip,
  maxApproachSpeed,
  simulateFastestRun,
  stepWithRunningStart,
} from '../guided-motion';
import { distanceSign } from '../network-data';
import { easeProgress, type TrackPath } from '../track-path';
import { type MetroTrainReport, segmentAt, type TimelineEntry, type TrainSegment } from './report';

/** `distance` is in metres along the track, `state` a text for the user, `next` the id of the next stop. */
export type TrainEstimate = { distance: number; state: string; next: string };
export type TrainProgress = Pick<MetroTrainReport, 'segment' | 'timeline' | 'observed_at'> & { direction: string };
type StationDistances = Pick<TrackPath, 'anchor'>;

const NOMINAL = { speed: 22, minS: 12 };
/** A stop counts as ahead until it is `slackM` behind. Arrivals more than `expiredS` before the report are ignored. */
const STOP_AHEAD = { slackM: 0.1, expiredS: 60 };
const PASSING_MPS = 25;
const RAMP_SHARE = 0.12;
/** Maximum estimated progress between two stations. A train arrives only when a report says so. */
const MAX_PROGRESS = 0.995;
const OVERDUE_S = 15;
const COMING_IN_S = 25;
const STILL_AT_STOP_M = 20;

const stationDistance = (path: StationDistances, station: string) => path.anchor(station) ?? Number.NaN;

// These two functions use loops, because `find` would allocate a function in each frame.

function findStop(timeline: readonly TimelineEntry[], station: string): TimelineEntry | undefined {
  for (let i = 0; i < timeline.length; i++) if (timeline[i].station === station) return timeline[i];
  return undefined;
}

function findNextDeparture(timeline: readonly TimelineEntry[], now: number): TimelineEntry | undefined {
  for (let i = 0; i < timeline.length; i++) if (timeline[i].departure >= now) return timeline[i];
  return undefined;
}

/**
 * Estimates where a train is between the two stations of its segment. Returns null if one of them is not on the track,
 * or if they are in the wrong order for the train's direction.
 */
export function estimateTrainPosition(
  report: TrainProgress,
  path: StationDistances,
  now: number,
  into: TrainEstimate = { distance: 0, state: '', next: '' },
): TrainEstimate | null {
  const { segment, timeline } = report;
  const start = stationDistance(path, segment[0]);
  const end = stationDistance(path, segment[1]);
  const sign = distanceSign(report.direction);
  if (!Number.isFinite(start) || !Number.isFinite(end)) return null;
  if (segment[0] === segment[1]) return estimateStandingTrain(report, start, now, into);
  if ((end - start) * sign <= 0) return null;

  const from = findStop(timeline, segment[0]);
  const to = findStop(timeline, segment[1]);
  const nominalS = Math.max(NOMINAL.minS, Math.abs(end - start) / NOMINAL.speed);
  let arrival = to?.arrival ?? Number.NaN;
  if (Number.isNaN(arrival)) arrival = estimateTimeAtDistance(report, path, end, sign);
  if (Number.isNaN(arrival)) arrival = report.observed_at + nominalS / 2;
  const departure = from && from.departure < arrival ? from.departure : arrival - nominalS;
  const progress = MathUtils.clamp((now - departure) / Math.max(1, arrival - departure), 0, MAX_PROGRESS);
  into.distance = start + (end - start) * (from && to ? easeProgress(progress, RAMP_SHARE) : progress);

  into.next = findNextStation(report, path, into, sign);
  if (now > arrival + OVERDUE_S) into.state = '等候區間更新';
  else into.state = to && arrival - now < COMING_IN_S ? '進站中' : '行駛中';
  return into;
}

/** Returns the first stop of a running train that is not behind its estimated position. */
function findNextStation(
  { segment, timeline }: TrainProgress,
  path: StationDistances,
  estimate: TrainEstimate,
  sign: number,
): string {
  for (let i = 0; i < timeline.length; i++) {
    const { station } = timeline[i];
    const aheadM = (stationDistance(path, station) - estimate.distance) * sign;
    if (station !== segment[0] && aheadM >= -STILL_AT_STOP_M) return station;
  }
  return segment[1];
}

/** `next` is the station where the train stands. Once its departure there is overdue, it is the following station. */
function estimateStandingTrain(
  { segment, timeline }: TrainProgress,
  distance: number,
  now: number,
  into: TrainEstimate,
) {
  const stop = findStop(timeline, segment[0]);
  into.distance = distance;
  into.state = stop && now > stop.departure + OVERDUE_S ? '等候位置更新' : '停站';
  into.next = findNextDeparture(timeline, now)?.station ?? segment[0];
  return into;
}

/** Estimates when a train passes a station without stopping, from its arrival at the next stop beyond that station. */
function estimateTimeAtDistance(
  { timeline, observed_at }: TrainProgress,
  path: StationDistances,
  distance: number,
  sign: number,
) {
  for (let i = 0; i < timeline.length; i++) {
    const { station, arrival } = timeline[i];
    const toStopM = (stationDistance(path, station) - distance) * sign;
    const isAhead = toStopM >= -STOP_AHEAD.slackM;
    const isTimeValid = arrival >= observed_at - STOP_AHEAD.expiredS;
    if (isAhead && isTimeValid) return arrival - Math.abs(toStopM) / PASSING_MPS;
  }
  return Number.NaN;
}

const currentSegment: TrainSegment = ['', ''];

/** Moves a train towards its estimated position. If the timetable is too tight for the train, it arrives late. */
export function stepAirportMrtTrain(
  state: GuidedMotionState | undefined,
  target: GuidedMotionTarget & { speed: number; sign: number },
  dt: number,
  report: MetroTrainReport,
  path: StationDistances,
): GuidedMotionState {
  const profile = guidedMotionProfiles.airportRail;
  const [fromStation = '', toStation = ''] = segmentAt(report, target.now, currentSegment) ?? [];
  const departedAt = findStop(report.timeline, fromStation)?.departure;
  if (departedAt === undefined || !findStop(report.timeline, toStation)) {
    target.speedLimit = undefined;
    return stepWithRunningStart(state, target, dt, profile);
  }
  const nextStopDistance = stationDistance(path, toStation);
  target.speedLimit = state && maxApproachSpeed((nextStopDistance - state.distance) * target.sign, profile);
  const moved = stepWithRunningStart(state, target, dt, profile);
  const isStanding = fromStation === toStation;
  if (isOnSameTrip(state, target) || isStanding) return moved;
  const runLengthM = Math.abs(nextStopDistance - stationDistance(path, fromStation));
  return limitToReachablePosition(moved, nextStopDistance, runLengthM, target.now - departedAt);
}

/**
 * Moves a train back if it could not have reached its position within `elapsedS` after its departure. Its run is
 * `runLengthM` long and ends at `nextStopDistance`.
 */
function limitToReachablePosition(
  motion: GuidedMotionState,
  nextStopDistance: number,
  runLengthM: number,
  elapsedS: number,
): GuidedMotionState {
  const { remainingM, speed } = simulateFastestRun(runLengthM, elapsedS, guidedMotionProfiles.airportRail);
  const farthestDistance = nextStopDistance - motion.sign * remainingM;
  const isTooFar = (motion.distance - farthestDistance) * motion.sign > 0;
  return isTooFar ? { ...motion, distance: farthestDistance, speed } : motion;
}
