import type { GeoPoint } from '../../core/geo-frame';
import { haversineMeters } from '../../flights/geo-helpers';
import type { PositionFix } from '../../runtime/location/device-location';
import { pageNow } from '../../runtime/requests/page-clock';
import { type NetworkLeg, type NetworkSegment, networkSegmentForLeg } from '../transit/offline-network';
import { isGuidanceFix, progressThresholds } from './progress-detector';

const MAX_OVERTIME_S = 300; // The estimate ends this long after the scheduled end of the ride.
const CLOCK_TOLERANCE_MS = 1000;
const MIN_STATION_STAY = { metres: 100, ms: 5000 };
/**
 * A train counts as having turned back when it is this far behind its farthest position, as a share of the distance
 * between two stations.
 */
const MIN_TURN_BACK = 0.2;

export type NextStationView = {
  /** Index of the last stop that was reached. */
  index: number;
  nextIndex: number;
  nextId: string;
  nextName: string;
  remaining: number;
  atEnd: boolean;
  estimated: true;
  /** Whether the estimate has ended, so that this is its last result. */
  stale: boolean;
  basis: string;
};

export type NextStationEstimator = ReturnType<typeof createNextStationEstimator>;

/**
 * The last known position of the train. At the time `at`, it had covered `shareToNextStop` of the way from the stop
 * `stopIndex` to the next one.
 */
type TrainPosition = { key: string; at: number; stopIndex: number; shareToNextStop: number; isReturning?: boolean };

const AT_FIRST_STOP = { stopIndex: 0, shareToNextStop: 0 };

/** Finds the two neighbouring stops between which a point lies with the smallest detour. */
function locateBetweenStops(
  stops: readonly GeoPoint[],
  point: GeoPoint,
  last: TrainPosition,
): Pick<TrainPosition, 'stopIndex' | 'shareToNextStop'> {
  const distances = stops.map((stop) => haversineMeters(stop, point));
  let { stopIndex, shareToNextStop } = last;
  let minPenalty = Number.POSITIVE_INFINITY;
  for (let index = 0; index < stops.length - 1; index += 1) {
    const [toPreviousStop, toNextStop] = [distances[index]!, distances[index + 1]!];
    const detour = (toPreviousStop + toNextStop) / haversineMeters(stops[index]!, stops[index + 1]!);
    // Near a stop, the sections before and after it fit equally well. The train has more probably continued.
    const penalty = index < last.stopIndex ? detour * (1 + MIN_TURN_BACK) : detour;
    if (penalty >= minPenalty) continue;
    minPenalty = penalty;
    stopIndex = index;
    shareToNextStop = toPreviousStop / (toPreviousStop + toNextStop);
  }
  return { stopIndex, shareToNextStop };
}

type Leg = NetworkLeg | null | undefined;

const sum = (values: readonly number[]): number => values.reduce((total, value) => total + value, 0);

/** Returns the seconds that the train needs for each remaining stop, starting at the given position. */
const secondsPerStop = (
  { edges, pace }: NetworkSegment,
  { stopIndex, shareToNextStop }: Pick<TrainPosition, 'stopIndex' | 'shareToNextStop'>,
): number[] =>
  edges.slice(stopIndex).map(({ run, dwell }, step) => {
    const isOnTheWay = step === 0 && shareToNextStop > 0;
    return pace * (isOnTheWay ? run * (1 - shareToNextStop) : run + dwell);
  });

/** Seconds until the train reaches the stop before the last one. */
export const secondsToSecondLastStop = (segment: NetworkSegment, from = AT_FIRST_STOP): number =>
  sum(secondsPerStop(segment, from).slice(0, -1));

function describeNextStop(
  { stops, reverseReference }: NetworkSegment,
  lastStopIndex: number,
  isReturning = false,
): NextStationView {
  const lastIndex = stops.length - 1;
  const nextIndex = isReturning ? Math.max(0, lastStopIndex - 1) : Math.min(lastStopIndex + 1, lastIndex);
  const atEnd = nextIndex === lastStopIndex && lastStopIndex === lastIndex;
  const runningBasis = reverseReference ? 'TDX 反向時分推估' : 'TDX 站間時分推估';
  return {
    index: lastStopIndex,
    nextIndex,
    nextId: stops[nextIndex]!.id,
    nextName: stops[nextIndex]!.name,
    remaining: lastIndex - lastStopIndex,
    atEnd,
    estimated: true,
    stale: false,
    basis: atEnd ? '推估已到本段目的站，請確認下車。' : runningBasis,
  };
}

/**
 * Estimates the next station while there are no positions, from the running and dwell times since the last known
 * position.
 */
export function createNextStationEstimator() {
  let lastPosition: TrainPosition | undefined;
  /** The farthest position in the current direction of travel, in stops. */
  let farthest: number | undefined;
  let lastView: NextStationView | undefined;
  /** The stop near which the latest fixes were, with the times of the first and of the latest one. */
  let stationStay: { stopIndex: number; firstAt: number; latestAt: number } | undefined;

  function clear(): void {
    lastPosition = undefined;
    lastView = undefined;
    stationStay = undefined;
    farthest = undefined;
  }

  function currentSegment(leg: Leg, now: number): NetworkSegment | null {
    const segment = networkSegmentForLeg(leg, now);
    return segment?.key === lastPosition?.key ? segment : null;
  }

  function setTrainPosition(leg: Leg, { now = pageNow(), index = 0, fraction = 0 } = {}): boolean {
    clear();
    const segment = networkSegmentForLeg(leg, now);
    if (!segment?.stops[index] || !(fraction >= 0 && fraction <= 1)) return false;
    lastPosition = { key: segment.key, at: now, stopIndex: index, shareToNextStop: fraction };
    return true;
  }

  function estimateNextStation(leg: Leg, now = pageNow()): NextStationView | null {
    const segment = currentSegment(leg, now);
    if (!segment || !lastPosition) return null;
    const remainingRideS = sum(secondsPerStop(segment, { stopIndex: lastPosition.stopIndex, shareToNextStop: 0 }));
    const sinceMs = now - lastPosition.at;
    const isTooOld = sinceMs < -CLOCK_TOLERANCE_MS || sinceMs > (remainingRideS + MAX_OVERTIME_S) * 1000;
    if (isTooOld) return lastView ? { ...lastView, stale: true, basis: '時分推估已暫停，請確認目前車站。' } : null;

    let { stopIndex } = lastPosition;
    if (lastPosition.isReturning) {
      lastView = describeNextStop(segment, Math.ceil(stopIndex + lastPosition.shareToNextStop), true);
      return lastView;
    }
    let elapsedS = Math.max(0, sinceMs) / 1000;
    for (const secondsToStop of secondsPerStop(segment, lastPosition)) {
      if (elapsedS < secondsToStop) break;
      elapsedS -= secondsToStop;
      stopIndex += 1;
    }
    lastView = describeNextStop(segment, stopIndex);
    return lastView;
  }

  /** Sets the train's position to a station after some seconds of fixes there. Returns whether it did. */
  function observePosition(leg: Leg, fix: PositionFix, now = pageNow()): boolean {
    const segment = currentSegment(leg, now);
    const stops = segment && isGuidanceFix(fix, now) ? segment.stops : [];
    const isNearby = (stop: GeoPoint) =>
      haversineMeters(stop, fix.coords) + fix.coords.accuracy <= MIN_STATION_STAY.metres;
    const stopIndex = stops.findIndex(isNearby);
    const isOnlyNearbyStop = stopIndex >= 0 && stopIndex === stops.findLastIndex(isNearby);
    if (!isOnlyNearbyStop) {
      stationStay = undefined;
      return false;
    }
    const { timestamp } = fix;
    if (stationStay?.stopIndex !== stopIndex || timestamp - stationStay.latestAt > progressThresholds.gap) {
      stationStay = { stopIndex, firstAt: timestamp, latestAt: timestamp };
      return false;
    }
    if (timestamp <= stationStay.latestAt) return false;
    stationStay.latestAt = timestamp;
    if (timestamp - stationStay.firstAt < MIN_STATION_STAY.ms) return false;
    lastPosition = { ...lastPosition!, at: timestamp, stopIndex, shareToNextStop: 0 };
    lastView = undefined;
    return true;
  }

  /**
   * Updates the train's position between two stations, and detects when the train turns back. By the timetable alone,
   * the estimate for a delayed train would be too far ahead.
   */
  function followPosition(leg: Leg, fix: PositionFix, now = pageNow()): void {
    const segment = currentSegment(leg, now);
    if (!segment || !lastPosition || !isGuidanceFix(fix, now)) return;
    const { stopIndex, shareToNextStop } = locateBetweenStops(segment.stops, fix.coords, lastPosition);
    const isReturning = updateDirection(stopIndex + shareToNextStop, lastPosition.isReturning === true);
    lastPosition = { key: segment.key, at: fix.timestamp, stopIndex, shareToNextStop, isReturning };
  }

  /** Returns whether the train now travels back. `position` counts stops: 2.5 is between the third and the fourth. */
  function updateDirection(position: number, wasReturning: boolean): boolean {
    farthest ??= position;
    const hasTurnedBack = wasReturning ? position > farthest + MIN_TURN_BACK : position < farthest - MIN_TURN_BACK;
    if (hasTurnedBack) farthest = position;
    else farthest = wasReturning ? Math.min(farthest, position) : Math.max(farthest, position);
    return hasTurnedBack ? !wasReturning : wasReturning;
  }

  /** Returns when the train will be at the stop before the one where the passenger gets off. */
  function transferReminderAt(leg: Leg, now = pageNow()): { at: number; station: string; estimated: true } | null {
    const segment = currentSegment(leg, now);
    const nextStation = estimateNextStation(leg, now);
    if (!segment || !lastPosition || lastPosition.isReturning) return null;
    if (!nextStation || nextStation.stale || nextStation.atEnd) return null;
    const at = lastPosition.at + secondsToSecondLastStop(segment, lastPosition) * 1000;
    return { at, station: segment.stops.at(-1)!.name, estimated: true };
  }

  return {
    anchor: setTrainPosition,
    view: estimateNextStation,
    observePosition,
    followPosition,
    transferReminderAt,
    clear,
  };
}
