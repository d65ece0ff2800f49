import { asRecord, isArrayWithLength } from '../../core/readers';
import { scheduleFreshness } from '../../flights/boards';
import { serviceDate } from '../../flights/flight-day';
import { isCargoFlight } from '../../flights/flight-status-text';
import {
  type FlightLookupResult,
  flightCodes,
  normalizeFlightCode,
  type ScheduleRow,
} from '../../flights/schedule-payload';
import { readSchedulePayload } from '../../flights/schedule-reader';
import type { JourneyFlightItem } from '../../journeys/journey-state';
import { isAbortError, withNativeTimeout } from '../../runtime/requests/app-fetch';
import { guideAirport } from '../guide/access-guide';

const MAX_FLIGHT_COUNT = 64;
const STATUSES: readonly unknown[] = ['matches', 'no_match', 'date_not_in_snapshot', 'source_unavailable'];
const EVENT_TIMES = ['scheduled', 'estimated', 'actual', 'source_actual', 'destination_scheduled_arrival'];
const CONTRACT = {
  contract: 'flight-code-date-lookup-v1',
  lookup_only: true,
  schedule_scope: 'flight-code-date',
  purpose: 'passenger_transport_lookup',
  identity_eligible: false,
  boarding_eligible: false,
};

const hasFlightCode = (row: ScheduleRow, code: string): boolean =>
  flightCodes(row).some((one) => normalizeFlightCode(one) === code);
const hasDirection = ({ kind }: ScheduleRow): boolean => kind === 'arrival' || kind === 'departure';

/** Returns the response if it is valid and belongs to this search. Otherwise throws an error. */
function validateFlightLookup(payload: unknown, airport: string, code: string, date: string): FlightLookupResult {
  const answer = asRecord(readSchedulePayload(payload));
  const scope = asRecord(answer.lookup_scope);
  const wanted = normalizeFlightCode(code);
  const { services } = answer;
  const matchesRequest =
    Object.entries({ ...CONTRACT, airport }).every(([key, value]) => answer[key] === value) &&
    normalizeFlightCode(scope.code) === wanted &&
    scope.date === date &&
    STATUSES.includes(answer.lookup_status);
  if (!wanted || !matchesRequest || !isArrayWithLength(services, 0, MAX_FLIGHT_COUNT))
    throw new Error('航班查詢資料與搜尋條件不符');
  const rows = services.map(asRecord);
  if (
    !rows.every(
      (row) => row.airport === airport && row.date === date && hasDirection(row) && hasFlightCode(row, wanted),
    )
  )
    throw new Error('航班查詢結果不符');
  if (answer.display_only === true && rows.some((row) => EVENT_TIMES.some((time) => row[time])))
    throw new Error('顯示班表含未確認事件時間');
  return answer as FlightLookupResult;
}

export type AirportLookup = {
  airport: string;
  payload?: FlightLookupResult;
  error?: 'timeout' | 'cancelled' | 'unavailable';
};

export type FlightLookupOptions = {
  airports: readonly string[];
  code: string;
  date: string;
  fetcher: typeof fetch;
  signal: AbortSignal;
  /** Called for each airport as soon as its response arrives. */
  onResult?(result: AirportLookup): void;
  timeoutMs?: number;
};

/** Searches for a flight at all airports at the same time. If one request fails, the others continue. */
export function lookupFlightAcrossAirports(options: FlightLookupOptions): Promise<AirportLookup[]> {
  const { airports, code, date, fetcher, signal, onResult, timeoutMs = 15_000 } = options;

  async function lookUpAt(airport: string): Promise<AirportLookup> {
    const request = new AbortController();
    signal.addEventListener('abort', () => request.abort(), { signal: request.signal });
    if (signal.aborted) request.abort();
    const requestFlights = async () => {
      const query = new URLSearchParams({ airport, view: 'lookup', code, date });
      const response = await fetcher(`/api/schedule?${query}`, { signal: request.signal, cache: 'no-store' });
      if (!response.ok) throw new Error('航班來源暫時無法取得', { cause: response.status });
      return validateFlightLookup(await response.json(), airport, code, date);
    };
    try {
      return { airport, payload: await withNativeTimeout(requestFlights, request.signal, { timeoutMs }) };
    } catch (error) {
      return {
        airport,
        error: asRecord(error).name === 'TimeoutError' ? 'timeout' : isAbortError(error) ? 'cancelled' : 'unavailable',
      };
    } finally {
      request.abort(); // stops the request after a timeout
    }
  }

  return Promise.all(
    airports.map(async (airport) => {
      const result = await lookUpAt(airport);
      if (!signal.aborted) onResult?.(result);
      return result;
    }),
  );
}

export type FlightSearch = { code: string; date: string; requestedAirportCount: number; isFinished: boolean };

/** Returns all passenger flights that were found so far, and a text about the state of the search. */
export function mergeFlightLookups(
  payloads: readonly FlightLookupResult[],
  { code, date, requestedAirportCount, isFinished: isSearchFinished }: FlightSearch,
) {
  const usableResults = payloads.filter((payload) => scheduleFreshness(payload) !== 'unavailable');
  const foundFlights = new Map<string, JourneyFlightItem>();
  let isCargoSeen = false;
  for (const { airport, services = [], fetched_at = '', status, service_date_verified } of usableResults) {
    for (const row of services) {
      if (serviceDate(row) !== date || !hasFlightCode(row, code)) continue;
      isCargoSeen ||= isCargoFlight(row);
      if (isCargoFlight(row) || !hasDirection(row) || !guideAirport(airport) || service_date_verified === false)
        continue;
      const key = [airport, row.kind, row.date, row.scheduled, row.other, row.operating_code || row.code].join('|');
      foundFlights.set(key, { flight: { ...row, airport }, fetched_at, verified: true, payloadStatus: status });
    }
  }

  function statusText(): string {
    if (foundFlights.size)
      return [
        '選擇您的航班以帶入機場資訊。',
        payloads.some(({ lookup_truncated }) => lookup_truncated === true) ? '結果較多，未列出全部匹配航班。' : '',
        isSearchFinished && payloads.length < requestedAirportCount ? '部分機場暫時無法查詢。' : '',
      ].join('');
    if (isCargoSeen) return '此班號是貨運航班，不提供旅客交通安排。';
    if (!isSearchFinished) return '正在查詢其他機場…';
    if (payloads.some(({ lookup_status }) => lookup_status === 'date_not_in_snapshot'))
      return '目前尚無所選日期的班表快照，可改用手動選擇。';
    return usableResults.length
      ? '目前可用機場未找到此班號；可確認日期或改用手動選擇。'
      : '班表暫時無法取得，請確認連線或改用手動選擇。';
  }

  return { items: [...foundFlights.values()], status: statusText() };
}
