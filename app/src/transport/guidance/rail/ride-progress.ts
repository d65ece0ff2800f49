import { clamp } from '../../../core/clamp';
import { FIX_AGE_MS } from '../../../core/geo-frame';
import { escapeHtml } from '../../../core/text';
import type { NextStationEstimator } from '../../../journeys/guidance/next-station';
import type { GuidancePhase, GuidanceState } from '../../../journeys/guidance/state';
import { transitIdentityMarkup } from '../../../journeys/transit/identity';
import { railServiceLabel } from '../../../journeys/transit/lines';
import { legHeadsign } from '../../../journeys/transit/offline-network';
import type { TransitLeg } from '../../../journeys/transit/responses';
import { stripStationSystem } from '../../../journeys/transit/stations';
import { pageNow } from '../../../runtime/requests/page-clock';
import { alertLine, joinMarkup } from '../common';
import { currentLegOf, type RailTrip, setStopByGps } from './trip';

const MAX_DIRECTION_AGE_MS = 60_000;
const STOP_TOLERANCE_M = 25;
const BASIS_TEXTS = { currentGps: '定位推估', earlierGps: '上次定位進度', manual: '依手動進度' };

export type RideProgress = {
  /** Index of the current stop in the leg's list of stations. */
  index: number;
  nextIndex: number;
  nextId: string | undefined;
  nextName: string;
  remaining: number;
  atEnd: boolean;
  positionFresh: boolean;
  direction: GuidanceState['direction'];
  directionText: string;
  basis: string;
  /** Whether the progress was calculated from the timetable, because there is no recent position. */
  estimated?: boolean;
  stale?: boolean;
};

function isRecent(happenedAt: number | null | undefined, now: number, maxAgeMs: number): boolean {
  const ageMs = now - (happenedAt ?? Number.NaN);
  return ageMs >= 0 && ageMs <= maxAgeMs;
}

/** Returns how far each stop of the ride is from the first one, in metres. */
const stopDistancesOf = ({ geometry }: TransitLeg): number[] =>
  (geometry?.stop_distances ?? []).map((stop) => stop.distance_m);

const stopNameOf = ({ stops }: TransitLeg, id: string | undefined) => stops?.find((stop) => stop?.id === id)?.name;

function headsignTextOf(leg: TransitLeg): string {
  const headsign = legHeadsign(leg);
  return headsign ? `往 ${headsign}` : '行車方向待確認';
}

/** `currentDirection` is "unknown" if the last known direction is too old. */
function describeDirection(
  { direction: lastDirection, automatic: isTracking, locationStatus }: GuidanceState,
  currentDirection: GuidanceState['direction'],
  hasPosition: boolean,
  headsignText: string,
): string {
  if (!hasPosition && lastDirection === 'reverse') return '上次方向：與所選路線相反';
  if (!hasPosition && lastDirection === 'forward') return `上次方向：${headsignText}`;
  if (currentDirection === 'reverse') return '與所選路線方向相反';
  if (currentDirection === 'forward') return `${headsignText}方向`;
  if (isTracking) return '正在比對移動方向';
  return locationStatus === 'paused' ? '定位已暫停' : '開啟定位可辨識方向';
}

/** Indexes in the leg's list of stations. */
type StopIndexes = {
  /** The stop at which the train is or, between two stops, the one nearer to the start of the leg. */
  currentIndex: number;
  /**
   * The stop at which the train arrives next. Equals `currentIndex` if the train runs in the opposite direction and is
   * between two stops.
   */
  nextIndex: number;
};

/**
 * Returns the stop that a train has reached, and the next one. `progressM` is the train's distance from the start of
 * the leg's track. If it has not reached the first stop yet, `savedStopIndex` stays the current stop.
 */
function findCurrentAndNextStop(
  leg: TransitLeg,
  progressM: number,
  savedStopIndex: number,
  isReverse: boolean,
): StopIndexes {
  const distancesM = stopDistancesOf(leg);
  const indexAtOrBeforeTrain = distancesM.findLastIndex((stopM) => stopM <= progressM + STOP_TOLERANCE_M);
  const currentIndex = indexAtOrBeforeTrain < 0 ? savedStopIndex : indexAtOrBeforeTrain;
  if (!isReverse) return { currentIndex, nextIndex: currentIndex + 1 };
  // This train runs against the order of the stops, so its next stop is the last one before `progressM`. A stop at
  // which it stands does not count.
  const nextIndexInReverse = distancesM.findLastIndex((stopM) => stopM < progressM - STOP_TOLERANCE_M);
  return { currentIndex, nextIndex: nextIndexInReverse };
}

/** Returns the stops that were saved last. If only the current one was saved, the next one is its neighbour. */
function findSavedStops({ manualStopIndex, lastKnownNextIndex }: GuidanceState, isReverse: boolean): StopIndexes {
  const neighbourIndex = isReverse ? manualStopIndex - 1 : manualStopIndex + 1;
  return { currentIndex: manualStopIndex, nextIndex: lastKnownNextIndex ?? neighbourIndex };
}

/**
 * Returns the current and the next stop according to the traveller's position. If there is no recent position, returns
 * the stops that were saved last.
 */
function estimateRideProgress(state: GuidanceState, leg: TransitLeg): RideProgress {
  const now = pageNow();
  const position = isRecent(state.lastPosition?.stamp, now, FIX_AGE_MS.max) ? state.lastPosition : null;
  const direction = isRecent(state.directionAt, now, MAX_DIRECTION_AGE_MS) ? state.direction : 'unknown';
  const isReverse = direction === 'reverse';

  const { stations = [] } = leg;
  const lastIndex = Math.max(0, stations.length - 1);
  const stops = position
    ? findCurrentAndNextStop(leg, position.progress, state.manualStopIndex, isReverse)
    : findSavedStops(state, isReverse);
  const index = clamp(stops.currentIndex, 0, lastIndex);
  const nextIndex = clamp(stops.nextIndex, 0, lastIndex);
  const nextId = stations[nextIndex];
  const savedBasis = state.progressBasis === 'gps' ? BASIS_TEXTS.earlierGps : BASIS_TEXTS.manual;
  return {
    index,
    nextIndex,
    nextId,
    nextName: stopNameOf(leg, nextId) || stripStationSystem(nextId) || '請確認目前車站',
    remaining: lastIndex - index,
    atEnd: index === stations.length - 1 && !isReverse,
    positionFresh: position !== null,
    direction,
    directionText: describeDirection(state, direction, position !== null, headsignTextOf(leg)),
    basis: position ? BASIS_TEXTS.currentGps : savedBasis,
  };
}

/** Returns which part of the way from a stop to the next one the train has covered, from 0 to 1. */
function shareOfWayToNextStop(leg: TransitLeg, stopIndex: number, progressM: number): number {
  const distancesM = stopDistancesOf(leg);
  const stopM = distancesM[stopIndex] ?? 0;
  const nextStopM = distancesM[stopIndex + 1] ?? 0;
  if (nextStopM <= stopM) return 0;
  return clamp((progressM - stopM) / (nextStopM - stopM), 0, 1);
}

/**
 * Saves the train's latest position. While no more positions arrive, the train's progress is calculated from there by
 * the timetable.
 */
export function rememberProgressForGpsLoss(trip: RailTrip, stationEstimator: NextStationEstimator): void {
  const { state } = trip;
  const leg = currentLegOf(trip);
  const { index, nextIndex, positionFresh } = estimateRideProgress(state, leg);
  if (!positionFresh) return;
  setStopByGps(state, index, nextIndex);
  if (state.phase !== 'riding') return;
  const { progress: progressM, stamp: measuredAt } = state.lastPosition!;
  const { anchor: startStationEstimate } = stationEstimator;
  startStationEstimate(leg, { now: measuredAt, index, fraction: shareOfWayToNextStop(leg, index, progressM) });
}

/**
 * Returns the traveller's progress on the current ride. Without a recent position, it is calculated from the timetable.
 */
export function rideProgressOf(trip: RailTrip, stationEstimator: NextStationEstimator): RideProgress {
  const leg = currentLegOf(trip);
  const lastKnownProgress = estimateRideProgress(trip.state, leg);
  if (trip.state.phase !== 'riding') return lastKnownProgress;

  const { view: estimateFromTimetable } = stationEstimator;
  const timetableEstimate = estimateFromTimetable(leg);
  const isReverse = lastKnownProgress.direction === 'reverse'; // the timetable only knows the planned direction
  const usesTimetable = timetableEstimate !== null && !lastKnownProgress.positionFresh && !isReverse;
  if (!usesTimetable) return lastKnownProgress;
  // The timetable spells some station names differently, so the name from the leg is preferred.
  const nextName = stopNameOf(leg, timetableEstimate.nextId) ?? timetableEstimate.nextName;
  return { ...lastKnownProgress, ...timetableEstimate, nextName };
}

const PHASE_TEXTS: Readonly<Partial<Record<GuidancePhase, string>>> = { riding: '乘車中', waiting: '候車中' };

/** Returns the name and code of the station that the card shows, and a label for it such as 下一站 (next station). */
function describeShownStation(phase: GuidancePhase, leg: TransitLeg, progress: RideProgress) {
  if (phase === 'riding') {
    const label = progress.atEnd ? '本段目的站' : '下一站';
    return { label, name: progress.nextName, code: stripStationSystem(progress.nextId) };
  }
  const code = stripStationSystem(leg.boarding_station);
  return { label: '上車站', name: leg.boarding_name || code, code };
}

/** Returns the markup of the card for a train ride. `leadingMarkup` is put at the top of the card. */
export function rideCardMarkup(
  { phase }: GuidanceState,
  leg: TransitLeg,
  progress: RideProgress,
  leadingMarkup = '',
): string {
  const isRiding = phase === 'riding';
  const isReverse = progress.direction === 'reverse';
  const phaseText = PHASE_TEXTS[phase] ?? '乘車路線';
  const station = describeShownStation(phase, leg, progress);
  const remainingText = isReverse ? '請確認方向' : `${progress.remaining} 站`;
  const isStationSetByUser = progress.basis === BASIS_TEXTS.manual;
  return joinMarkup(
    `<section class="app-guidance-trip-card app-guidance-compact-card" aria-label="乘車路線進度">${leadingMarkup}`,
    transitIdentityMarkup(leg, { compact: true, route: railServiceLabel(leg), time: phaseText }),
    `<p class="app-guidance-next-label">${station.label}</p>`,
    `<div class="app-guidance-station"><h3>${escapeHtml(station.name)}</h3><span>${escapeHtml(station.code)}</span></div>`,
    `<div class="app-guidance-trip-footer"><span>${escapeHtml(headsignTextOf(leg))}</span><strong>${remainingText}</strong></div>`,
    isRiding && isReverse && alertLine(progress.directionText, 'app-guidance-direction is-reverse'),
    isRiding && !isStationSetByUser && `<small class="app-guidance-estimate-basis">${progress.basis}</small>`,
    '</section>',
  );
}
