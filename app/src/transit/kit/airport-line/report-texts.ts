import { taipeiTimeFormat } from '../../../core/taipei-time';
import { escapeHtml } from '../../../core/text';
import { SERVICE_NAMES, serviceHeadline } from '../cards/identity';
import { timeOrNaN } from '../feed-fields';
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
  Number.isNaN(timeOrNaN(seconds)) ? missing : taipeiTimeFormat.format(seconds! * 1000);

/** Returns a train's origin if its departure there is known, otherwise the last stop that the train has left. */
function findOriginOrLatestDeparture(
  train: MetroTrainReport,
  now: number,
): { station: string; departure: number } | undefined {
  const { timeline, segment, origin, origin_departure } = train;
  if (Number.isFinite(origin_departure)) return { station: origin, departure: origin_departure };
  const startOfSegment = timeline.find(({ station }) => station === segment[0]);
  return startOfSegment ?? timeline.findLast(({ departure }) => departure <= now) ?? timeline[0];
}

/** Returns a text with a train's departure time and, if the station is known, a second text with its name. */
function departureTexts(train: MetroTrainReport, now: number, stationNames: Record<string, string>): string[] {
  const stop = findOriginOrLatestDeparture(train, now);
  if (!stop || !Number.isFinite(stop.departure)) return ['來源未提供'];
  const time = `${clockText(stop.departure)} 發車`;
  const note = isTimetableBased(train) ? '（時刻推定）' : '';
  if (!stop.station) return [time + note];
  return [time, (stationNames[stop.station] || stop.station) + note];
}

export const departureText = (
  train: MetroTrainReport,
  now: number,
  stationNames: Record<string, string> = {},
): string => departureTexts(train, now, stationNames).join(' · ');

export function trainLabelText(train: MetroTrainReport, now: number): string {
  const [departureTime] = departureTexts(train, now, {});
  return `${serviceHeadline(train.destination_name, train.service_type)} · ${departureTime}`;
}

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
