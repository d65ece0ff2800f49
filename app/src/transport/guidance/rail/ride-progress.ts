import { FIX_AGE_MS } from '../../../core/geo-frame';
import { escapeHtml } from '../../../core/text';
import type { NextStationEstimator } from '../../../journeys/guidance/next-station';
import type { GuidanceState } from '../../../journeys/guidance/state';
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
const MANUAL_BASIS_TEXT = '依手動進度';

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

const clamp = (value: number, min: number, max: number): number => Math.max(min, Math.min(value, max));
const isRecent = (happenedAt: number | null | undefined, now: number, maxAgeMs: number): boolean =>
  typeof happenedAt === 'number' && now >= happenedAt && now - happenedAt <= maxAgeMs;
const stopDistancesOf = ({ geometry }: TransitLeg): number[] =>
  (geometry?.stop_distances ?? []).map((stop) => stop.distance_m);

const stopNameOf = ({ stops }: TransitLeg, id: string | undefined) => stops?.find((stop) => stop?.id === id)?.name;

function headsignTextOf(leg: TransitLeg): string {
  const headsign = legHeadsign(leg);
  return headsign ? `往 ${headsign}` : '行車方向待確認';
}

function describeMovement(
  { direction: lastKnownDirection, automatic, locationStatus }: GuidanceState,
  headsignText: string,
  currentDirection: GuidanceState['direction'],
  hasPosition: boolean,
) {
  if (!hasPosition && lastKnownDirection !== 'unknown')
    return `上次方向：${lastKnownDirection === 'reverse' ? '與所選路線相反' : headsignText}`;
  if (currentDirection === 'reverse') return '與所選路線方向相反';
  if (currentDirection === 'forward') return `${headsignText}方向`;
  if (automatic) return '正在比對移動方向';
  return locationStatus === 'paused' ? '定位已暫停' : '開啟定位可辨識方向';
}

/** Returns the current and the next stop, according to the traveller's position or to the stop that the user chose. */
function estimateRideProgress(state: GuidanceState, leg: TransitLeg): RideProgress {
  const now = pageNow();
  const { stations = [] } = leg;
  const lastIndex = Math.max(0, stations.length - 1);
  const distances = stopDistancesOf(leg);
  const position = isRecent(state.lastPosition?.stamp, now, FIX_AGE_MS.max) ? state.lastPosition : null;
  const direction = isRecent(state.directionAt, now, MAX_DIRECTION_AGE_MS) ? state.direction : 'unknown';
  const isReverse = direction === 'reverse';

  const reachedIndex = position
    ? distances.filter((metres) => metres <= position.progress + STOP_TOLERANCE_M).length - 1
    : -1;
  const index = clamp(reachedIndex >= 0 ? reachedIndex : state.manualStopIndex, 0, lastIndex);

  let nextIndex = index + (isReverse ? -1 : 1);
  if (position && isReverse)
    nextIndex = distances.findLastIndex((metres) => metres < position.progress - STOP_TOLERANCE_M);
  else if (!position && state.progressBasis === 'gps') nextIndex = state.lastKnownNextIndex ?? nextIndex;
  nextIndex = clamp(nextIndex, 0, lastIndex);

  const nextId = stations[nextIndex];
  return {
    index,
    nextIndex,
    nextId,
    nextName: stopNameOf(leg, nextId) || stripStationSystem(nextId) || '請確認目前車站',
    remaining: lastIndex - index,
    atEnd: index === stations.length - 1 && !isReverse,
    positionFresh: position !== null,
    direction,
    directionText: describeMovement(state, headsignTextOf(leg), direction, position !== null),
    basis: position ? '定位推估' : state.progressBasis === 'gps' ? '上次定位進度' : MANUAL_BASIS_TEXT,
  };
}

/**
 * Saves the train's latest position. While no more positions arrive, the train's progress is calculated from there by
 * the timetable.
 */
export function rememberProgressForGpsLoss(trip: RailTrip, stationEstimator: NextStationEstimator): void {
  const [{ state }, leg] = [trip, currentLegOf(trip)];
  const { index: reachedIndex, nextIndex, positionFresh } = estimateRideProgress(state, leg);
  if (!positionFresh || !state.lastPosition) return;
  setStopByGps(state, reachedIndex, nextIndex);
  if (state.phase !== 'riding') return;
  const { progress: positionM, stamp } = state.lastPosition;
  const [stopM = 0, nextStopM = 0] = stopDistancesOf(leg).slice(reachedIndex);
  const shareToNextStop = nextStopM > stopM ? clamp((positionM - stopM) / (nextStopM - stopM), 0, 1) : 0;
  stationEstimator.anchor(leg, { now: stamp, index: reachedIndex, fraction: shareToNextStop });
}

/**
 * Returns the traveller's progress on the current ride. Without a recent position, it is calculated from the timetable.
 */
export function rideProgressOf(trip: RailTrip, stationEstimator: NextStationEstimator): RideProgress {
  const [{ state }, leg] = [trip, currentLegOf(trip)];
  const progress = estimateRideProgress(state, leg);
  const estimate = state.phase === 'riding' ? stationEstimator.view(leg) : null;
  if (!estimate || progress.positionFresh || progress.direction === 'reverse') return progress;
  // The timetable spells some station names differently, so use the names of the leg.
  return { ...progress, ...estimate, nextName: stopNameOf(leg, estimate.nextId) ?? estimate.nextName };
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
  const time = isRiding ? '乘車中' : phase === 'waiting' ? '候車中' : '乘車路線';
  const code = stripStationSystem(isRiding ? progress.nextId : leg.boarding_station);
  const name = isRiding ? progress.nextName : leg.boarding_name || code;
  return joinMarkup(
    `<section class="app-guidance-trip-card app-guidance-compact-card" aria-label="乘車路線進度">${leadingMarkup}`,
    transitIdentityMarkup(leg, { compact: true, route: railServiceLabel(leg), time }),
    `<p class="app-guidance-next-label">${isRiding ? (progress.atEnd ? '本段目的站' : '下一站') : '上車站'}</p>`,
    `<div class="app-guidance-station"><h3>${escapeHtml(name)}</h3><span>${escapeHtml(code)}</span></div>`,
    `<div class="app-guidance-trip-footer"><span>${escapeHtml(headsignTextOf(leg))}</span><strong>${isReverse ? '請確認方向' : `${progress.remaining} 站`}</strong></div>`,
    isRiding && isReverse && alertLine(progress.directionText, 'app-guidance-direction is-reverse'),
    isRiding &&
      progress.basis !== MANUAL_BASIS_TEXT &&
      `<small class="app-guidance-estimate-basis">${progress.basis}</small>`,
    '</section>',
  );
}
