/*
 * Asks the schedule API about one flight number and day at several airports in parallel, checks
 * each answer against the query, and merges accepted answers into flights to choose from and a
 * status text. A failed airport becomes a result with an `error` instead of a rejection, so the
 * other answers remain usable. `onResult` follows the order of arrival, while the returned promise
 * keeps the order of `airports`. `mergeFlightLookups` holds no state between calls, so it can run
 * again over the growing list after each answer.
 */
import { asRecord, type Fields, isArrayWithLength } from '../../core/readers';
import { scheduleFreshness } from '../../flights/boards';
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

/**
 * A response with 65 flights is rejected as a whole, not cut to 64.
 */
const MAX_FLIGHT_COUNT = 64;
/**
 * Compared with strict equality, so a response that lacks one of these fields or has the string
 * "true" for `true` is rejected.
 */
const EXPECTED_FIELDS = {
  contract: 'flight-code-date-lookup-v1',
  lookup_only: true,
  schedule_scope: 'flight-code-date',
  purpose: 'passenger_transport_lookup',
  identity_eligible: false,
  boarding_eligible: false,
};
const LOOKUP_STATUSES: readonly unknown[] = ['matches', 'no_match', 'date_not_in_snapshot', 'source_unavailable'];
/** Fields of a flight that contain a time of its departure or arrival. */
const FLIGHT_TIME_FIELDS = ['scheduled', 'estimated', 'actual', 'source_actual', 'destination_scheduled_arrival'];

/** A flight number, as `normalizeFlightCode` returns it, and a day. */
export type FlightQuery = { code: string; date: string };

/**
 * Both sides must be in normalized form. The row's codes are normalized here, while `code` must
 * already be.
 */
const hasFlightCode = (row: ScheduleRow, code: string): boolean =>
  flightCodes(row).some((codeOfRow) => normalizeFlightCode(codeOfRow) === code);
const hasDirection = ({ kind }: ScheduleRow): boolean => kind === 'arrival' || kind === 'departure';
const hasFlightTime = (row: Fields): boolean => FLIGHT_TIME_FIELDS.some((field) => row[field]);

/** Whether the response is about the requested airport, flight number and day. */
function isResponseToQuery(response: Fields, airport: string, { code, date }: FlightQuery): boolean {
  const scope = asRecord(response.lookup_scope);
  const hasExpectedFields = Object.entries(EXPECTED_FIELDS).every(([field, value]) => response[field] === value);
  return (
    hasExpectedFields &&
    response.airport === airport &&
    normalizeFlightCode(scope.code) === code &&
    scope.date === date &&
    LOOKUP_STATUSES.includes(response.lookup_status)
  );
}

/**
 * A single row that fails this test makes `validateFlightLookup` reject the whole response,
 * including its matching rows.
 */
const isRequestedFlight = (row: ScheduleRow, airport: string, { code, date }: FlightQuery): boolean =>
  row.airport === airport && row.date === date && hasDirection(row) && hasFlightCode(row, code);

/** Returns the response if it is valid and belongs to this query. Otherwise throws an error. */
function validateFlightLookup(payload: unknown, airport: string, query: FlightQuery): FlightLookupResult {
  const response = asRecord(readSchedulePayload(payload));
  const { services: flightRows, display_only: isForDisplayOnly } = response;
  if (!isResponseToQuery(response, airport, query) || !isArrayWithLength(flightRows, 0, MAX_FLIGHT_COUNT))
    throw new Error('航班查詢資料與搜尋條件不符');
  const flights = flightRows.map(asRecord);
  if (!flights.every((flight) => isRequestedFlight(flight, airport, query))) throw new Error('航班查詢結果不符');
  // The times of display-only timetables are not confirmed, but the app would treat them as if they were.
  const mustOmitTimes = isForDisplayOnly === true;
  if (mustOmitTimes && flights.some(hasFlightTime)) throw new Error('顯示班表含未確認事件時間');
  return response as FlightLookupResult;
}

export type AirportLookup = {
  airport: string;
  payload?: FlightLookupResult;
  error?: 'timeout' | 'cancelled' | 'unavailable';
};

export type FlightLookupOptions = FlightQuery & {
  airports: readonly string[];
  fetcher: typeof fetch;
  signal: AbortSignal;
  /** Called for each airport as soon as its response arrives. */
  onResult?(result: AirportLookup): void;
  timeoutMs?: number;
};

/**
 * The timeout is tested first, so it keeps its own kind even if `isAbortError` would accept it
 * too.
 */
function failureKind(error: unknown): AirportLookup['error'] {
  if (asRecord(error).name === 'TimeoutError') return 'timeout';
  return isAbortError(error) ? 'cancelled' : 'unavailable';
}

/** Searches for a flight at all airports at the same time. If one request fails, the others continue. */
export function lookupFlightAcrossAirports(options: FlightLookupOptions): Promise<AirportLookup[]> {
  const { airports, code, date, fetcher, signal, onResult, timeoutMs = 15_000 } = options;

  async function requestFlights(airport: string, requestSignal: AbortSignal): Promise<FlightLookupResult> {
    const parameters = new URLSearchParams({ airport, view: 'lookup', code, date });
    // The request listens to its own controller, not to the signal of the search. `lookUpFlightAt`
    // passes an abort on to it.
    const response = await fetcher(`/api/schedule?${parameters}`, { signal: requestSignal, cache: 'no-store' });
    if (!response.ok) throw new Error('航班來源暫時無法取得', { cause: response.status });
    return validateFlightLookup(await response.json(), airport, { code, date });
  }

  // Turns every failure of the request, the HTTP status or the validation into a result, which
  // keeps `Promise.all` below from rejecting because of one airport.
  async function lookUpFlightAt(airport: string): Promise<AirportLookup> {
    // One controller per airport, so a timeout at one does not stop the requests to the others.
    const requestController = new AbortController();
    try {
      const payload = await withNativeTimeout(() => requestFlights(airport, requestController.signal), signal, {
        timeoutMs,
      });
      return { airport, payload };
    } catch (error) {
      requestController.abort(); // after a timeout or a cancelled search, the request would otherwise continue
      return { airport, error: failureKind(error) };
    }
  }

  return Promise.all(
    airports.map(async (airport) => {
      const result = await lookUpFlightAt(airport);
      // After an abort the caller gets no more callbacks, but the promise still resolves with a
      // result for each airport. An error thrown by `onResult` does reject it.
      if (!signal.aborted) onResult?.(result);
      return result;
    }),
  );
}

/** Returns the passenger flights from the responses received so far, and a text about the progress of the search. */
export function mergeFlightLookups(
  responses: readonly FlightLookupResult[],
  { requestedAirportCount, isFinished }: { requestedAirportCount: number; isFinished: boolean },
): { items: JourneyFlightItem[]; status: string } {
  // Unavailable schedules provide no flights, but they still count as responses in the status
  // texts below.
  const usableResponses = responses.filter((response) => scheduleFreshness(response) !== 'unavailable');
  const foundFlights = new Map<string, JourneyFlightItem>();
  let hasCargoFlight = false;
  for (const { airport, services = [], fetched_at = '', status, service_date_verified } of usableResponses) {
    for (const row of services) {
      // Cargo is tested before the date check, so the cargo text also appears for a schedule whose
      // date is not verified.
      if (isCargoFlight(row)) {
        hasCargoFlight = true;
        continue;
      }
      // Only an explicit `false` excludes the row; a missing field lets it through.
      if (service_date_verified === false) continue;
      // Rows that differ only in `code` but share an `operating_code` get the same key and become
      // one item. The later row replaces the earlier one but keeps its place in the list.
      const key = [airport, row.kind, row.date, row.scheduled, row.other, row.operating_code || row.code].join('|');
      foundFlights.set(key, { flight: { ...row, airport }, fetched_at, verified: true, payloadStatus: status });
    }
  }

  function describeFoundFlights(): string {
    const isTruncated = responses.some(({ lookup_truncated }) => lookup_truncated === true);
    // With four airports requested and three responses, the note appears only when the search is
    // finished. Until then the fourth may still answer.
    const hasFailedAirport = isFinished && responses.length < requestedAirportCount;
    return [
      '選擇您的航班以帶入機場資訊。',
      isTruncated ? '結果較多，未列出全部匹配航班。' : '',
      hasFailedAirport ? '部分機場暫時無法查詢。' : '',
    ].join('');
  }

  // The order of the tests sets the priority: a cargo flight is reported at once, while the other
  // reasons wait until no more responses can arrive.
  function describeMissingFlight(): string {
    if (hasCargoFlight) return '此班號是貨運航班，不提供旅客交通安排。';
    if (!isFinished) return '正在查詢其他機場…';
    if (responses.some(({ lookup_status }) => lookup_status === 'date_not_in_snapshot'))
      return '目前尚無所選日期的班表快照，可改用手動選擇。';
    // One usable response without the flight is enough for "not found". With none, the schedules
    // themselves are reported as unavailable.
    return usableResponses.length > 0
      ? '目前可用機場未找到此班號；可確認日期或改用手動選擇。'
      : '班表暫時無法取得，請確認連線或改用手動選擇。';
  }

  const items = [...foundFlights.values()];
  return { items, status: items.length > 0 ? describeFoundFlights() : describeMissingFlight() };
}
