import { taipeiTimeFormat } from '../../../core/taipei-time';
import { escapeHtml } from '../../../core/text';
import { SERVICE_NAMES, serviceHeadline } from '../cards/identity';
import { timeOf } from '../feed-fields';
import {
  type AirportLineArrival,
  type AirportMrtType,
  isTimetableBased,
  type MetroReport,
  type MetroTrainReport,
} from './report';

const LISTED = { maxRows: 4, afterDepartureS: 15 };
const COMING_IN_S = 25;

/** Formats Unix seconds as a time in Taipei, such as 08:05. */
export const clockText = (seconds: number | undefined, missing = '未提供'): string =>
  Number.isNaN(timeOf(seconds)) ? missing : taipeiTimeFormat.format(seconds! * 1000);

export function departureText(train: MetroTrainReport, now: number, stationNames: Record<string, string> = {}): string {
  const { timeline, segment, origin, origin_departure } = train;
  const currentStop =
    timeline.find(({ station }) => station === segment[0]) ??
    timeline.findLast(({ departure }) => departure <= now) ??
    timeline[0];
  const departedStop = Number.isFinite(origin_departure)
    ? { station: origin, departure: origin_departure }
    : currentStop;
  if (!Number.isFinite(departedStop?.departure)) return '來源未提供';
  const place = departedStop.station && ` · ${stationNames[departedStop.station] || departedStop.station}`;
  return `${clockText(departedStop.departure)} 發車${place}${isTimetableBased(train) ? '（時刻推定）' : ''}`;
}

export const trainLabelText = (train: MetroTrainReport, now: number): string =>
  `${serviceHeadline(train.destination_name, train.service_type)} · ${departureText(train, now).split(' · ')[0]}`;

export const serviceTag = (type: AirportMrtType): string =>
  `<span class="metro-kind ${type}">${SERVICE_NAMES[type]}</span>`;

function arrivalNote({ time_basis, arrival, departure }: AirportLineArrival, now: number): string {
  if (time_basis === 'scheduled') return ' · 班次時刻推定';
  if (arrival >= now && arrival - now <= COMING_IN_S) return ' · 即將進站';
  return arrival < now && departure >= now ? ' · 停站／候車' : '';
}

/** Returns a station's next departures as HTML. `direction` null lists both directions. */
export function nextArrivalsMarkup(
  feed: Pick<MetroReport, 'arrivals' | 'station_names'>,
  stationId: string,
  direction: string | null,
  now: number,
): string {
  const rows = (feed.arrivals[stationId] ?? [])
    .filter((row) => (!direction || row.direction === direction) && row.departure >= now - LISTED.afterDepartureS)
    .sort((a, b) => a.departure - b.departure)
    .slice(0, LISTED.maxRows);
  const rowMarkup = (row: AirportLineArrival) => `<div class="metro-arrival">${serviceTag(row.service_type)}
    <span>往 ${escapeHtml(feed.station_names[row.destination] || row.destination)}<small>${escapeHtml(row.platform || '月台未提供')}${arrivalNote(row, now)}</small></span>
    <strong>${clockText(row.departure)} 發車</strong></div>`;
  return rows.map(rowMarkup).join('') || '<p class="metro-empty">目前沒有有效的接續班次時刻</p>';
}
