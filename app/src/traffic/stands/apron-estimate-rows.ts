import { parseTaipeiTime, taipeiDate } from '../../core/taipei-time';
import { airlineBrands } from '../../flights/brand-table';
import { compactCode, type ObservedCodes } from '../../flights/observed-codes';
import type { OfficialDisplayRow, SchedulePayload, ScheduleRow } from '../../flights/schedule-payload';
import { plannedTimeOf } from '../../ground/services/turnaround';

type BoardRow = ScheduleRow & Partial<OfficialDisplayRow> & { state?: string };
export type ApronEstimateRow = BoardRow & { apronKey: string };

type FlightCodes = ObservedCodes & Pick<ScheduleRow, 'code' | 'aliases'>;
/** An observed aircraft, or another layer's model of a schedule row. */
export type RepresentedFlight = FlightCodes & { row?: ScheduleRow | undefined };

const FETCHED_S = { oldest: 300, oldestDated: 600, ahead: 30 };
const DATED_BOARD = 'dated-tdx-FIDS';
const DEPARTS_S = { since: 300, within: 3000 };
const ARRIVED_S = 900;
const MOST_ROWS = 12;
const CANCELLED = /取消|cancel/i;

/** Without the zeros after its first three characters, else after two: CI0012 is CI012, and CI012 is CI12. */
const flightCodeKey = (code: string): string => compactCode(code).replace(/^([A-Z\d]{2,3})0+(?=\d)/, '$1');

/** Every code of a flight, also as a call sign. */
function flightIdentityCodes({ code, callsign, flight_code, aliases = [], matchedRows }: FlightCodes): Set<string> {
  const codes = [code, callsign, flight_code, ...aliases, ...(matchedRows ?? []).map((row) => row.code)];
  return new Set(
    codes.flatMap((given) => {
      const compact = compactCode(given ?? '');
      const icao = airlineBrands.find(({ iata }) => iata === compact.slice(0, 2))?.icao;
      return [compact, icao ? icao + compact.slice(2) : ''].filter(Boolean).map(flightCodeKey);
    }),
  );
}

function isFresh({ status, fetched_at, normalization_status }: SchedulePayload, now: number): boolean {
  const age = now - parseTaipeiTime(fetched_at);
  const oldest = normalization_status === DATED_BOARD ? FETCHED_S.oldestDated : FETCHED_S.oldest;
  return status === 'live' && age <= oldest && age >= -FETCHED_S.ahead;
}

function isAtItsStand(row: BoardRow, now: number): boolean {
  if (row.cancelled || CANCELLED.test(row.remark || row.status_display || '')) return false;
  const kind = row.kind ?? row.direction;
  if (kind === 'departure') {
    const due = plannedTimeOf(row) - now;
    return !row.completed && due >= -DEPARTS_S.since && due <= DEPARTS_S.within;
  }
  const since = now - parseTaipeiTime(row.actual);
  return kind === 'arrival' && row.completed === true && since >= 0 && since < ARRIVED_S;
}

/** The flights that are about to leave or have just come, and for which nothing is drawn. `now` in Unix seconds. */
export function apronEstimateRows(
  schedule: SchedulePayload | null | undefined,
  icao: string,
  now: number,
  observed: readonly RepresentedFlight[] = [],
): ApronEstimateRow[] {
  if (schedule?.airport !== icao || !isFresh(schedule, now)) return [];
  const today = taipeiDate(now * 1000);
  const seen = new Set(observed.flatMap((flight) => [...flightIdentityCodes(flight.row ?? flight)]));
  const given: readonly BoardRow[] = schedule.services ?? schedule.rows ?? [];
  const rows = new Map<string, ApronEstimateRow>();
  for (const row of given) {
    if ((row.date || row.service_date) !== today || !isAtItsStand(row, now)) continue;
    const code = row.code || row.flight_display?.trim().split(/\s+/)[0];
    const kind = row.kind ?? row.direction;
    const apronKey = [today, kind, code, row.scheduled].join('|');
    const estimate = { ...row, code, kind, date: today, gate: row.gate || row.boarding_gate_display, apronKey };
    if (rows.has(apronKey) || [...flightIdentityCodes(estimate)].some((own) => seen.has(own))) continue;
    rows.set(apronKey, estimate);
  }
  return [...rows.values()].sort((one, other) => plannedTimeOf(one) - plannedTimeOf(other)).slice(0, MOST_ROWS);
}
