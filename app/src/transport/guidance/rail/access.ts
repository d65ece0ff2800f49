import { type GeoPoint, isPositionFixUsable, isTimeInFuture } from '../../../core/geo-frame';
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

/**
 * Saves where the traveller is on the way to the boarding station. Returns false if the position was not saved: they
 * are not on that way, or the position is unusable or older than the last one.
 */
export function recordAccessPosition(state: GuidanceState, fix: PositionFix, leg: TransitLeg): boolean {
  const now = pageNow();
  const isOnWayToStation = state.phase === 'approach' && boardingStop(leg) !== null;
  if (!isOnWayToStation || !isPositionFixUsable(fix, now)) return false;

  const previousFixAt = state.accessPosition?.timestamp ?? 0;
  const wasClockSetBack = isTimeInFuture(previousFixAt, now); // the timestamps then don't tell which position is newer
  const isOlderThanPrevious = fix.timestamp <= previousFixAt && !wasClockSetBack;
  if (isOlderThanPrevious) return false;

  const { latitude, longitude, accuracy } = fix.coords;
  state.accessPosition = { coords: { latitude, longitude, accuracy }, timestamp: fix.timestamp };
  return true;
}

export function describeStationAccess({ accessPosition }: GuidanceState, leg: TransitLeg): StationAccess {
  const station = boardingStop(leg);
  const position = isPositionFixUsable(accessPosition, pageNow()) ? accessPosition!.coords : null;
  const distance = station && position && haversineMeters(position, station);
  const accuracyM = position?.accuracy ?? 0;
  const nearby = distance !== null && distance + accuracyM <= MAX_NEARBY_M;
  const far = distance !== null && distance - accuracyM > MIN_FAR_M;
  const suggestionWhenAway = far ? '可比較公車或計程車接駁。' : '';
  return {
    station,
    name: leg.boarding_name || stripStationSystem(leg.boarding_station) || '上車站',
    distance,
    nearby,
    far,
    label: nearby ? '已接近上車站' : '前往上車站',
    suggestion: nearby ? '請依入口與月台指標前往候車處。' : suggestionWhenAway,
  };
}

/** Returns a link that opens the route to the boarding station in a map app. Null if the station is unknown. */
export function stationAccessURL(leg: TransitLeg, mode = 'walking'): string | null {
  if (!Object.hasOwn(ACCESS_LABELS, mode)) return null;
  const stop = boardingStop(leg);
  const name = leg.boarding_name?.trim();
  if (!stop && !name) return null;
  const destination = stop ? `${stop.latitude},${stop.longitude}` : `${name} 捷運站`;
  return externalMapURL('dir', { destination, travelmode: mode });
}

const isValidWalk = (summary: RoadRouteSummary | null): summary is RoadRouteSummary =>
  summary?.mode === 'walking' &&
  [summary.duration, summary.distance].every((value) => isFiniteNumber(value) && value >= 0);

export function walkingSummaryText(summary: RoadRouteSummary | null): string {
  if (!isValidWalk(summary)) return '';
  const { duration, distance } = summary;
  const length = distance >= 1000 ? `${(distance / 1000).toFixed(1)} 公里` : `${Math.round(distance)} 公尺`;
  return `步行約 ${Math.max(1, roundUpToMinutes(duration))} 分鐘 · ${length}`;
}

function isWalkToStation(summary: RoadRouteSummary, station: GeoPoint): boolean {
  if (!isValidWalk(summary) || !summary.target) return false;
  const latitudeErrorDeg = Math.abs(summary.target.latitude - station.latitude);
  const longitudeErrorDeg = Math.abs(summary.target.longitude - station.longitude);
  return latitudeErrorDeg < MAX_TARGET_ERROR_DEG && longitudeErrorDeg < MAX_TARGET_ERROR_DEG;
}

/** Whether the summary describes the walk to the leg's boarding station, and is recent enough. */
export function isWalkSummaryUpToDate(summary: RoadRouteSummary | null, leg: TransitLeg): boolean {
  const station = boardingStop(leg);
  if (!summary || !station || !isWalkToStation(summary, station)) return false;
  const ageMs = pageNow() - summary.computedAt;
  return ageMs >= 0 && ageMs < MAX_SUMMARY_AGE_MS;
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
