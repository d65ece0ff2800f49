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
import { alertLine, joined } from '../common';
import { legOf, type RailTrip } from './trip';

const DIRECTION_FRESH_MS = 60_000;
const AT_STOP_M = 25;
const BY_HAND = '依手動進度';

export type RideProgress = {
  /** The current stop among the leg's stations. */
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
  /** Set where the timetable stands in for a position. */
  estimated?: boolean;
  stale?: boolean;
};

const clamp = (value: number, min: number, max: number): number => Math.max(min, Math.min(value, max));
const isWithin = (since: number | null | undefined, now: number, ms: number): boolean =>
  typeof since === 'number' && now >= since && now - since <= ms;
const distancesOf = ({ geometry }: TransitLeg): number[] =>
  (geometry?.stop_distances ?? []).map((stop) => stop.distance_m);

const stopNameOf = ({ stops }: TransitLeg, id: string | undefined) => stops?.find((stop) => stop?.id === id)?.name;

function directionLine(leg: TransitLeg): string {
  const headsign = legHeadsign(leg);
  return headsign ? `往 ${headsign}` : '行車方向待確認';
}

function directionTextOf(state: GuidanceState, line: string, fresh: GuidanceState['direction'], hasPosition: boolean) {
  if (!hasPosition && state.direction !== 'unknown')
    return `上次方向：${state.direction === 'reverse' ? '與所選路線相反' : line}`;
  if (fresh !== 'unknown') return fresh === 'reverse' ? '與所選路線方向相反' : `${line}方向`;
  if (state.automatic) return '正在比對移動方向';
  return state.locationStatus === 'paused' ? '定位已暫停' : '開啟定位可辨識方向';
}

/** The current and the next stop, by the position or by hand. */
function estimateRideProgress(state: GuidanceState, leg: TransitLeg): RideProgress {
  const now = pageNow();
  const { stations = [] } = leg;
  const lastIndex = Math.max(0, stations.length - 1);
  const distances = distancesOf(leg);
  const position = isWithin(state.lastPosition?.stamp, now, FIX_AGE_MS.max) ? state.lastPosition : null;
  const direction = isWithin(state.directionAt, now, DIRECTION_FRESH_MS) ? state.direction : 'unknown';
  const isReverse = direction === 'reverse';

  const reached = position ? distances.filter((metres) => metres <= position.progress + AT_STOP_M).length - 1 : -1;
  const index = clamp(reached >= 0 ? reached : state.manualStopIndex, 0, lastIndex);

  let nextIndex = index + (isReverse ? -1 : 1);
  if (position && isReverse) nextIndex = distances.findLastIndex((metres) => metres < position.progress - AT_STOP_M);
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
    directionText: directionTextOf(state, directionLine(leg), direction, position !== null),
    basis: position ? '定位推估' : state.progressBasis === 'gps' ? '上次定位進度' : BY_HAND,
  };
}

/** Keeps what the latest position says for the time without one: the stops, and an anchor for the estimate. */
export function noteRideProgress(trip: RailTrip, estimator: NextStationEstimator): void {
  const [{ state }, leg] = [trip, legOf(trip)];
  const { index, nextIndex, positionFresh } = estimateRideProgress(state, leg);
  if (!positionFresh || !state.lastPosition) return;
  Object.assign(state, { manualStopIndex: index, lastKnownNextIndex: nextIndex, progressBasis: 'gps' });
  if (state.phase !== 'riding') return;
  const { progress, stamp } = state.lastPosition;
  const [here = 0, next = 0] = distancesOf(leg).slice(index);
  const fraction = next > here ? clamp((progress - here) / (next - here), 0, 1) : 0;
  estimator.anchor(leg, { now: stamp, index, fraction });
}

/** The position while there is one; without one, the estimate. */
export function progressViewOf(trip: RailTrip, estimator: NextStationEstimator): RideProgress {
  const [{ state }, leg] = [trip, legOf(trip)];
  const progress = estimateRideProgress(state, leg);
  const estimate = state.phase === 'riding' ? estimator.view(leg) : null;
  if (!estimate || progress.positionFresh || progress.direction === 'reverse') return progress;
  // The offline network spells some names otherwise, and the heading must not change when the signal goes.
  return { ...progress, ...estimate, nextName: stopNameOf(leg, estimate.nextId) ?? estimate.nextName };
}

/** `lead` is markup that stands first in the card. */
export function rideCardMarkup({ phase }: GuidanceState, leg: TransitLeg, progress: RideProgress, lead = ''): string {
  const isRiding = phase === 'riding';
  const isReverse = progress.direction === 'reverse';
  const time = isRiding ? '乘車中' : phase === 'waiting' ? '候車中' : '乘車路線';
  const code = stripStationSystem(isRiding ? progress.nextId : leg.boarding_station);
  const name = isRiding ? progress.nextName : leg.boarding_name || code;
  return joined(
    `<section class="app-guidance-trip-card app-guidance-compact-card" aria-label="乘車路線進度">${lead}`,
    transitIdentityMarkup(leg, { compact: true, route: railServiceLabel(leg), time }),
    `<p class="app-guidance-next-label">${isRiding ? (progress.atEnd ? '本段目的站' : '下一站') : '上車站'}</p>`,
    `<div class="app-guidance-station"><h3>${escapeHtml(name)}</h3><span>${escapeHtml(code)}</span></div>`,
    `<div class="app-guidance-trip-footer"><span>${escapeHtml(directionLine(leg))}</span><strong>${isReverse ? '請確認方向' : `${progress.remaining} 站`}</strong></div>`,
    isRiding && isReverse && alertLine(progress.directionText, 'app-guidance-direction is-reverse'),
    isRiding && progress.basis !== BY_HAND && `<small class="app-guidance-estimate-basis">${progress.basis}</small>`,
    '</section>',
  );
}
