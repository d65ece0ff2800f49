import { type GeoPoint, isFixInFuture, isPositionFixUsable } from '../../../core/geo-frame';
import { isFiniteNumber } from '../../../core/readers';
import { escapeHtml } from '../../../core/text';
import { haversineMeters } from '../../../flights/geo-helpers';
import type { GuidanceState } from '../../../journeys/guidance/state';
import type { RoadRouteSummary } from '../../../journeys/guidance/summary';
import { roundUpToMinutes } from '../../../journeys/transit/clock';
import type { TransitLeg } from '../../../journeys/transit/responses';
import { stripStationSystem } from '../../../journeys/transit/stations';
import type { PositionFix } from '../../../runtime/location/device-location';
import { pageNow } from '../../../runtime/requests/page-clock';
import { externalMapURL } from '../../guide/controls';
import { actionRow, joinMarkup } from '../common';
import { boardingStop, type Stop } from './trip';

/** The guidance card for the walk, bus or drive to the boarding station. */

const MAX_NEARBY_M = 100;
const MIN_FAR_M = 1000;
const MAX_TARGET_ERROR_DEG = 0.00001;
const MAX_SUMMARY_AGE_MS = 180_000;
const ACCESS_LABELS = { walking: '查看步行路線', transit: '查看公車／轉乘', driving: '查看開車／計程車路線' };

export type StationAccess = {
  station: Stop | null;
  name: string;
  /** Straight-line distance to the boarding station in metres. Null if there is no recent position. */
  distance: number | null;
  nearby: boolean;
  far: boolean;
  label: string;
  suggestion: string;
};

export function recordAccessPosition(state: GuidanceState, fix: PositionFix, leg: TransitLeg): boolean {
  const [now, previousPosition] = [pageNow(), state.accessPosition];
  const isWalkingToStation = state.phase === 'approach' && boardingStop(leg) !== null;
  if (!isWalkingToStation || !isPositionFixUsable(fix, now)) return false;
  const previousAt = previousPosition?.timestamp ?? 0;
  const wasClockSetBack = isFixInFuture(previousAt, now);
  const isOutdated = fix.timestamp <= previousAt && !wasClockSetBack;
  if (isOutdated) return false;
  const { latitude, longitude, accuracy } = fix.coords;
  state.accessPosition = { coords: { latitude, longitude, accuracy }, timestamp: fix.timestamp };
  return true;
}

export function describeStationAccess({ accessPosition }: GuidanceState, leg: TransitLeg): StationAccess {
  const station = boardingStop(leg);
  const position = isPositionFixUsable(accessPosition, pageNow()) ? accessPosition!.coords : null;
  const distance = station && position && haversineMeters(position, station);
  const nearby = distance !== null && distance + position!.accuracy <= MAX_NEARBY_M;
  const far = distance !== null && distance - position!.accuracy > MIN_FAR_M;
  return {
    station,
    name: leg.boarding_name || stripStationSystem(leg.boarding_station) || '上車站',
    distance,
    nearby,
    far,
    label: nearby ? '已接近上車站' : '前往上車站',
    suggestion: nearby ? '請依入口與月台指標前往候車處。' : far ? '可比較公車或計程車接駁。' : '',
  };
}

export function stationAccessURL(leg: TransitLeg, mode = 'walking'): string | null {
  const [stop, name] = [boardingStop(leg), leg.boarding_name?.trim()];
  if (!Object.hasOwn(ACCESS_LABELS, mode) || (!stop && !name)) return null;
  const destination = stop ? `${stop.latitude},${stop.longitude}` : `${name} 捷運站`;
  return externalMapURL('dir', { destination, travelmode: mode });
}

const isValidWalk = (summary: RoadRouteSummary | null | undefined): summary is RoadRouteSummary =>
  summary?.mode === 'walking' &&
  [summary.duration, summary.distance].every((value) => isFiniteNumber(value) && value >= 0);

export function walkingSummaryText(summary: RoadRouteSummary | null | undefined): string {
  if (!isValidWalk(summary)) return '';
  const { duration, distance } = summary;
  const length = distance >= 1000 ? `${(distance / 1000).toFixed(1)} 公里` : `${Math.round(distance)} 公尺`;
  return `步行約 ${Math.max(1, roundUpToMinutes(duration))} 分鐘 · ${length}`;
}

const isWalkToStation = (summary: RoadRouteSummary | null | undefined, stop: GeoPoint | null): boolean =>
  stop !== null &&
  isValidWalk(summary) &&
  (['latitude', 'longitude'] as const).every(
    (axis) => Math.abs(summary.target?.[axis] - stop[axis]) < MAX_TARGET_ERROR_DEG,
  );

/** Whether the summary describes the walk to the leg's boarding station, and is recent enough. */
export function isCurrentWalk(summary: RoadRouteSummary | null, leg: TransitLeg): boolean {
  const age = summary ? pageNow() - summary.computedAt : Number.NaN;
  return age >= 0 && age < MAX_SUMMARY_AGE_MS && isWalkToStation(summary, boardingStop(leg));
}

const routeButton = (mode: keyof typeof ACCESS_LABELS): string =>
  `<button type="button" class="button" data-guidance-action="access-route" data-access-mode="${mode}">${ACCESS_LABELS[mode]}</button>`;

/**
 * Returns the markup of the card for the way to the boarding station. `leadingMarkup` is put at the top of the card.
 */
export function stationAccessMarkup(
  state: GuidanceState,
  leg: TransitLeg,
  { walkingSummary = '', leadingMarkup = '' } = {},
): string {
  const { label, name, suggestion, far } = describeStationAccess(state, leg);
  return joinMarkup(
    `<section class="app-guidance-trip-card app-guidance-access-card" aria-label="前往上車站">${leadingMarkup}`,
    `<p class="app-guidance-next-label">${label}</p><h3>${escapeHtml(name)}</h3>`,
    `<p class="app-guidance-next-code">${escapeHtml(stripStationSystem(leg.boarding_station))}</p>`,
    walkingSummary && `<p class="app-guidance-access-distance">${escapeHtml(walkingSummary)}</p>`,
    suggestion && `<p class="app-setting-note">${suggestion}</p>`,
    actionRow(routeButton('walking'), routeButton('transit'), far && routeButton('driving')),
    '</section>',
  );
}
