import { isRecord } from '../../core/readers';
import { isTodayOrNearNow, nearestDateRowsByCode } from '../../flights/flight-day';
import type { ScheduleRow } from '../../flights/schedule-payload';
import { pageClock } from '../../runtime/requests/page-clock';
import { displayedCode } from '../flights/rows';

export type RunwayAircraftModel = { model: string; model_source: string };

const REPORTED = '航機位置來源的機型資料';
const SCHEDULED = '交通部 TDX 班表機型；非單機機籍確認';
const UNKNOWN: RunwayAircraftModel = { model: '', model_source: '' };
const NO_SOURCE = 'not_provided'; // the server's `model_source` if it does not know where the aircraft type comes from

const MANUFACTURER = /^(?:AIRBUS|BOEING|EMBRAER)\s*/;
const DESIGNATORS = [
  /^[A-Z]{1,4}\d[A-Z\d]{0,3}$/, // A321, B77W, DH8D
  /^[AB]?\d{3}(?:[- ]?\d{1,4}[A-Z]{0,3})?$/, // 737-800, A330-300, 777-300ER
  /^ATR[- ]?(?:42|72)(?:[- ]?\d{3})?$/, // ATR 72-600
];

/** Returns an aircraft type without its manufacturer, or an empty string if the text contains no type. */
export function normalizeModelDesignator(text: unknown): string {
  if (typeof text !== 'string') return '';
  const designator = text.normalize('NFKC').trim().toUpperCase().replace(MANUFACTURER, '');
  return DESIGNATORS.some((pattern) => pattern.test(designator)) ? designator : '';
}

/** Identifies a flight. Several rows of the schedule that match an aircraft may be the same flight. */
function flightKey(row: Record<string, unknown>): string {
  const { service_id: id, airport, date, kind, scheduled, other: otherAirport, operating_code, code } = row;
  return id ? String(id) : [airport, date, kind, scheduled, otherAirport, operating_code || code].join('|');
}

/**
 * Returns the aircraft type from the position reports, or else from today's schedule if only one flight matches. `now`
 * is in Unix seconds.
 */
export function resolveRunwayAircraftModel(
  aircraft: Record<string, unknown>,
  icao: string,
  kind?: string,
  now = pageClock.nowS(),
): RunwayAircraftModel {
  const reportedModel =
    normalizeModelDesignator(aircraft['model']) || normalizeModelDesignator(aircraft['source_model']);
  if (reportedModel) {
    const source = aircraft['model_source'];
    const isSourceNamed = typeof source === 'string' && source !== '' && source !== NO_SOURCE;
    return { model: reportedModel, model_source: isSourceNamed ? source : REPORTED };
  }
  const rows = aircraft['schedule_candidates'];
  const candidates = (Array.isArray(rows) ? rows : []).filter(isRecord);
  const scheduledModel = findUnambiguousModel(candidates, icao, kind, now * 1000);
  return scheduledModel ? { model: scheduledModel, model_source: SCHEDULED } : UNKNOWN;
}

/**
 * Returns the type of an aircraft from the schedule. `candidates` are the schedule's rows that match the aircraft. If
 * several of today's flights are among them, returns an empty text.
 */
function findUnambiguousModel(
  candidates: readonly Record<string, unknown>[],
  icao: string,
  kind: string | undefined,
  nowMs: number,
): string {
  const isVerifiedFlightOfToday = (row: Record<string, unknown>): boolean =>
    row['source'] === 'tdx' &&
    row['airport'] === icao &&
    isTodayOrNearNow(row as ScheduleRow, nowMs) &&
    row['service_date_verified'] === true &&
    !row['cancelled'] &&
    (!kind || row['kind'] === kind);
  const todaysRows = candidates.filter(isVerifiedFlightOfToday) as ScheduleRow[];
  const rowsByFlightCode = nearestDateRowsByCode(todaysRows, nowMs, displayedCode); // keeps one date for each code
  const rowsNearestToNow = [...rowsByFlightCode.values()].flat();
  const flights = new Set(rowsNearestToNow.map(flightKey));
  const models = new Set(rowsNearestToNow.map((row) => normalizeModelDesignator(row.model)));
  const [firstModel = ''] = models;
  const isUnambiguous = flights.size === 1 && models.size === 1;
  return isUnambiguous ? firstModel : '';
}
