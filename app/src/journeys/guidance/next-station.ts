import type { GeoPoint } from '../../core/geo-frame';
import { haversineMeters } from '../../flights/geo-helpers';
import type { PositionFix } from '../../runtime/location/device-location';
import { pageNow } from '../../runtime/requests/page-clock';
import { type NetworkLeg, type NetworkSegment, networkSegmentForLeg } from '../transit/offline-network';
import { isGuidanceFix, progressThresholds } from './progress-detector';

const MAX_OVERTIME_S = 300; // This long after the scheduled end of the ride, the next station is no longer estimated.
const CLOCK_TOLERANCE_MS = 1000;
const STATION_STAY = { maxDistanceM: 100, minMs: 5000 };
/**
 * A train counts as having turned back when it is this far behind its farthest position, as a share of the distance
 * between two stations.
 */
const MIN_TURN_BACK = 0.2;
/**
 * The train is in the section for which the way from stop to stop via its position is the smallest detour. Detours of
 * sections that it has already passed are multiplied by this factor, so that the section ahead is preferred.
 */
const PASSED_SECTION_FACTOR = 1.2;

export type NextStationView = {
  /** Index of the stop that the train has reached or passed most recently. */
  index: number;
  nextIndex: number;
  nextId: string;
  nextName: string;
  /** Number of stops from `index` to the last stop of the ride. Grows while the train moves towards the first stop. */
  remaining: number;
  atEnd: boolean;
  estimated: true;
  /** Whether the last known position is too old for an estimate. The stops are then those of the previous estimate. */
  stale: boolean;
  basis: string;
};

export type NextStationEstimator = ReturnType<typeof createNextStationEstimator>;

/** Where the train was at the time `at`, on the segment with the given key. */
type TrainPosition = { key: string; at: number } & LinePosition;

/** A position on the line: `shareToNextStop` of the way from the stop `stopIndex` to the next one. */
type LinePosition = { stopIndex: number; shareToNextStop: number };

const AT_FIRST_STOP: LinePosition = { stopIndex: 0, shareToNextStop: 0 };

/**
 * Returns the position of a point on the line. Chooses the two neighbouring stops for which going via the point is the
 * smallest detour.
 */
function locateBetweenStops(stops: readonly GeoPoint[], point: GeoPoint, previousPosition: LinePosition): LinePosition {
  const distances = stops.map((stop) => haversineMeters(stop, point));
  let position = previousPosition;
  let smallestDetourRatio = Number.POSITIVE_INFINITY;
  for (let index = 0; index < stops.length - 1; index += 1) {
    const fromPreviousStop = distances[index]!;
    const toNextStop = distances[index + 1]!;
    const distanceViaPoint = fromPreviousStop + toNextStop;
    const detourRatio = distanceViaPoint / haversineMeters(stops[index]!, stops[index + 1]!);
    // Near a stop, the sections before and after it fit equally well. The train has more probably continued.
    const weightedDetourRatio = index < previousPosition.stopIndex ? detourRatio * PASSED_SECTION_FACTOR : detourRatio;
    if (weightedDetourRatio < smallestDetourRatio) {
      smallestDetourRatio = weightedDetourRatio;
      position = { stopIndex: index, shareToNextStop: fromPreviousStop / distanceViaPoint };
    }
  }
  return position;
}

type Leg = NetworkLeg | null | undefined;

const sum = (values: readonly number[]): number => values.reduce((total, value) => total + value, 0);

/**
 * Returns how many seconds the train needs for each section between two stops, from the given position on. Includes the
 * time at the stop before a section, unless the train has already left it.
 */
const secondsPerSection = (
  { edges, durationFactor }: NetworkSegment,
  { stopIndex, shareToNextStop }: LinePosition,
): number[] =>
  edges.slice(stopIndex).map(({ run, dwell }, index) => {
    const hasLeftStop = index === 0 && shareToNextStop > 0;
    return durationFactor * (hasLeftStop ? run * (1 - shareToNextStop) : run + dwell);
  });

/** Seconds until the train reaches the stop before the last one. The transfer reminder is due then. */
export const secondsToPenultimateStop = (segment: NetworkSegment, from = AT_FIRST_STOP): number =>
  sum(secondsPerSection(segment, from).slice(0, -1));

/** Whether the train can still be on the ride. Otherwise its position is too old for an estimate. */
function canStillBeUnderWay(segment: NetworkSegment, { at, stopIndex }: TrainPosition, now: number): boolean {
  const remainingRideS = sum(secondsPerSection(segment, { stopIndex, shareToNextStop: 0 }));
  const ageMs = now - at;
  return ageMs >= -CLOCK_TOLERANCE_MS && ageMs <= (remainingRideS + MAX_OVERTIME_S) * 1000;
}

/** Estimates which stop the train has reached by now, from its last known position and the times of the timetable. */
function estimateStopIndex(segment: NetworkSegment, position: TrainPosition, now: number): number {
  let elapsedSinceLastStopS = Math.max(0, now - position.at) / 1000;
  let { stopIndex } = position;
  for (const secondsToStop of secondsPerSection(segment, position)) {
    if (elapsedSinceLastStopS < secondsToStop) break;
    elapsedSinceLastStopS -= secondsToStop;
    stopIndex += 1;
  }
  return stopIndex;
}

/**
 * Returns the index of the last stop passed by a train that moves back towards the first stop. Does not estimate how
 * far it has moved since, because the segment only has the travel times of the other direction.
 */
const lastPassedStopIndexInReverse = ({ stopIndex, shareToNextStop }: LinePosition): number =>
  shareToNextStop > 0 ? stopIndex + 1 : stopIndex;

/** Returns the index of the only stop that a fix is near. Undefined if there is none, or more than one. */
function findOnlyStopNear(stops: readonly GeoPoint[], { coords }: PositionFix): number | undefined {
  const isNear = (stop: GeoPoint) => haversineMeters(stop, coords) + coords.accuracy <= STATION_STAY.maxDistanceM;
  const nearStops = [...stops.keys()].filter((index) => isNear(stops[index]!));
  return nearStops.length === 1 ? nearStops[0] : undefined;
}

function describeNextStop(
  { stops, reverseReference: usesTimesOfOppositeDirection }: NetworkSegment,
  passedStopIndex: number,
  isMovingTowardsFirstStop: boolean,
): NextStationView {
  const finalStopIndex = stops.length - 1;
  const nextIndex = isMovingTowardsFirstStop
    ? Math.max(0, passedStopIndex - 1)
    : Math.min(passedStopIndex + 1, finalStopIndex);
  const atEnd = !isMovingTowardsFirstStop && passedStopIndex === finalStopIndex;
  const runningBasis = usesTimesOfOppositeDirection ? 'TDX 反向時分推估' : 'TDX 站間時分推估';
  return {
    index: passedStopIndex,
    nextIndex,
    nextId: stops[nextIndex]!.id,
    nextName: stops[nextIndex]!.name,
    remaining: finalStopIndex - passedStopIndex,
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
  /** Whether the train has turned back and moves towards the first stop of the ride. */
  let isMovingTowardsFirstStop = false;
  /** The farthest position in the current direction, as the index of a stop with a fraction. */
  let farthestPosition: number | undefined;
  let lastEstimate: NextStationView | undefined;
  /** The stop near which the latest fixes were, with the times of the first and of the latest one. */
  let stationStay: { stopIndex: number; firstAt: number; latestAt: number } | undefined;

  function forgetRide(): void {
    lastPosition = undefined;
    lastEstimate = undefined;
    stationStay = undefined;
    isMovingTowardsFirstStop = false;
    farthestPosition = undefined;
  }

  function currentSegment(leg: Leg, now: number): NetworkSegment | null {
    const segment = networkSegmentForLeg(leg, now);
    return segment?.key === lastPosition?.key ? segment : null;
  }

  function setTrainPosition(leg: Leg, { now = pageNow(), index = 0, fraction = 0 } = {}): boolean {
    forgetRide();
    const segment = networkSegmentForLeg(leg, now);
    if (!segment?.stops[index] || !(fraction >= 0 && fraction <= 1)) return false;
    lastPosition = { key: segment.key, at: now, stopIndex: index, shareToNextStop: fraction };
    return true;
  }

  function estimateNextStation(leg: Leg, now = pageNow()): NextStationView | null {
    const segment = currentSegment(leg, now);
    if (!segment || !lastPosition) return null;
    if (!canStillBeUnderWay(segment, lastPosition, now))
      return lastEstimate ? { ...lastEstimate, stale: true, basis: '時分推估已暫停，請確認目前車站。' } : null;
    const passedStopIndex = isMovingTowardsFirstStop
      ? lastPassedStopIndexInReverse(lastPosition)
      : estimateStopIndex(segment, lastPosition, now);
    lastEstimate = describeNextStop(segment, passedStopIndex, isMovingTowardsFirstStop);
    return lastEstimate;
  }

  /** Sets the train's position to a station that the fixes have been near for five seconds. Returns whether it did. */
  function snapToStationAfterStay(leg: Leg, fix: PositionFix, now = pageNow()): boolean {
    const segment = currentSegment(leg, now);
    const stopIndex = segment && isGuidanceFix(fix, now) ? findOnlyStopNear(segment.stops, fix) : undefined;
    if (!lastPosition || stopIndex === undefined) {
      stationStay = undefined;
      return false;
    }
    const stayMs = recordStationStay(stopIndex, fix.timestamp);
    if (stayMs < STATION_STAY.minMs) return false;
    lastPosition = { ...lastPosition, at: fix.timestamp, stopIndex, shareToNextStop: 0 };
    lastEstimate = undefined;
    return true;
  }

  /** Adds a fix near a stop. Returns how long the fixes have been near that stop, or 0 if the fix is not a new one. */
  function recordStationStay(stopIndex: number, fixAt: number): number {
    if (stationStay?.stopIndex !== stopIndex || fixAt - stationStay.latestAt > progressThresholds.gap) {
      stationStay = { stopIndex, firstAt: fixAt, latestAt: fixAt };
      return 0;
    }
    if (fixAt <= stationStay.latestAt) return 0;
    stationStay.latestAt = fixAt;
    return fixAt - stationStay.firstAt;
  }

  /**
   * Updates the train's position between two stations from a fix, and detects when the train turns back. Without fixes,
   * the estimate for a delayed train would be too far ahead.
   */
  function followPosition(leg: Leg, fix: PositionFix, now = pageNow()): void {
    const segment = currentSegment(leg, now);
    if (!segment || !lastPosition || !isGuidanceFix(fix, now)) return;
    const { stopIndex, shareToNextStop } = locateBetweenStops(segment.stops, fix.coords, lastPosition);
    lastPosition = { key: segment.key, at: fix.timestamp, stopIndex, shareToNextStop };
    updateDirection(stopIndex + shareToNextStop);
  }

  /** `position` is the index of a stop with a fraction: 2.5 is halfway between the stops 2 and 3. */
  function updateDirection(position: number): void {
    farthestPosition ??= position;
    const direction = isMovingTowardsFirstStop ? -1 : 1;
    const advance = (position - farthestPosition) * direction; // Negative if the train is behind its farthest position.
    const hasTurnedBack = advance < -MIN_TURN_BACK;
    if (hasTurnedBack) isMovingTowardsFirstStop = !isMovingTowardsFirstStop;
    if (hasTurnedBack || advance > 0) farthestPosition = position;
  }

  /** Creates the reminder to get off, which is due when the train is at the stop before. `station` is the exit stop. */
  function transferReminderAt(leg: Leg, now = pageNow()): { at: number; station: string; estimated: true } | null {
    const segment = currentSegment(leg, now);
    const nextStation = estimateNextStation(leg, now);
    if (!segment || !lastPosition || isMovingTowardsFirstStop) return null;
    if (!nextStation || nextStation.stale || nextStation.atEnd) return null;
    const at = lastPosition.at + secondsToPenultimateStop(segment, lastPosition) * 1000;
    return { at, station: segment.stops.at(-1)!.name, estimated: true };
  }

  return {
    anchor: setTrainPosition,
    view: estimateNextStation,
    observePosition: snapToStationAfterStay,
    followPosition,
    transferReminderAt,
    clear: forgetRide,
  };
}
