import { isRecord } from '../../core/readers';
import { belongsToToday, groupByCodeOnNearestDate } from '../../flights/flight-day';
import type { ScheduleRow } from '../../flights/schedule-payload';
import { pageClock } from '../../runtime/requests/page-clock';
import { displayedCode } from '../flights/rows';

export type RunwayAircraftModel = { model: string; model_source: string };

const REPORTED = '航機位置來源的機型資料';
const SCHEDULED = '交通部 TDX 班表機型；非單機機籍確認';
const UNKNOWN: RunwayAircraftModel = { model: '', model_source: '' };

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

/** Identifies the flight of a schedule candidate, because several candidates may be the same flight. */
const flightKey = (row: Record<string, unknown>): string =>
  String(
    row['service_id'] ||
      ['airport', 'date', 'kind', 'scheduled', 'other'].map((field) => row[field]).join('|') +
        `|${row['operating_code'] || row['code']}`,
  );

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
  const { model_source: source, schedule_candidates: candidates } = aircraft;
  const reported = normalizeModelDesignator(aircraft['model']) || normalizeModelDesignator(aircraft['source_model']);
  if (reported) {
    const named = typeof source === 'string' && source && source !== 'not_provided';
    return { model: reported, model_source: named ? source : REPORTED };
  }

  const flights = (Array.isArray(candidates) ? candidates : [])
    .filter(isRecord)
    .filter(
      (row) =>
        row['source'] === 'tdx' &&
        row['airport'] === icao &&
        belongsToToday(row as ScheduleRow, now * 1000) &&
        row['service_date_verified'] === true &&
        !row['cancelled'] &&
        (!kind || row['kind'] === kind),
    );
  const nearest = [...groupByCodeOnNearestDate(flights as ScheduleRow[], now * 1000, displayedCode).values()].flat();
  const services = new Set(nearest.map(flightKey));
  const models = new Set(nearest.map((row) => normalizeModelDesignator(row['model'])));
  const [model] = models;
  return services.size === 1 && models.size === 1 && model ? { model, model_source: SCHEDULED } : UNKNOWN;
}
