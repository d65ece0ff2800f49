import { asRecord } from '../core/readers';
import { parseTaipeiTime, taipeiDate } from '../core/taipei-time';
import { appFetch } from '../runtime/requests/app-fetch';
import { pageNow } from '../runtime/requests/page-clock';
import { airlineBrands } from './brand-table';
import { flightCodeKey } from './flight-codes';
import { isLookupOnlySchedule, type SchedulePayload, type ScheduleRow } from './schedule-payload';
import { readSchedulePayload } from './schedule-reader';

// ── Is a board fresh enough? ──

type Need = {
  /** Seconds by which the server's clock may run ahead. */
  aheadS: number;
  /** Seconds after which a board is too old; the national exchange itself refreshes more slowly. */
  oldS: number;
  oldExchangeS: number;
  /** What the board may say of itself; anything but "unavailable" without it. */
  states?: readonly SchedulePayload['status'][];
  /** The board must know its day, and allow that people are called by it. */
  callsPeople?: boolean;
  /** The board must allow that aircraft are told apart by it. */
  tellsApart?: boolean;
};

const LIVE = ['live'] as const;
const NEEDS = {
  /** To be shown at all. */
  shown: { aheadS: 60, oldS: 600, oldExchangeS: 1800 },
  /** To be shown without a word about its age. */
  current: { aheadS: 60, oldS: 300, oldExchangeS: 600, states: ['live', 'empty'] },
  /** For the list of who boards. */
  boarding: { aheadS: 15, oldS: 300, oldExchangeS: 600, states: LIVE, callsPeople: true },
  /** For calling people out loud. */
  calls: { aheadS: 15, oldS: 300, oldExchangeS: 300, states: LIVE, callsPeople: true },
  /** For aircraft that stand at their gates before they leave. */
  gates: { aheadS: 15, oldS: 300, oldExchangeS: 300, states: LIVE },
  /** For aircraft that fill the apron. */
  apron: { aheadS: 30, oldS: 300, oldExchangeS: 600, states: LIVE },
  /** For the gate to which an aircraft that lands will taxi. */
  landing: { aheadS: 15, oldS: 600, oldExchangeS: 600, states: ['live', 'stale'], tellsApart: true },
} satisfies Record<string, Need>;

export type BoardUse = keyof typeof NEEDS;

/** The `normalization_status` of a board that comes from the national exchange. */
export const EXCHANGE_BOARD = 'dated-tdx-FIDS';

export const isExchangeBoard = (board: SchedulePayload | undefined): boolean =>
  board?.normalization_status === EXCHANGE_BOARD;

/** Whether a board says for which day it is. */
export const hasKnownDay = (board: SchedulePayload | undefined): boolean =>
  board?.service_date_verified !== false && board?.service_date_status !== 'not_provided';

/** Whether a board is good enough for a use. `now` in Unix seconds. */
export function isFresh(board: SchedulePayload | null | undefined, use: BoardUse, now: number): boolean {
  if (!board || board.status === 'unavailable') return false;
  const { aheadS, oldS, oldExchangeS, states, callsPeople, tellsApart }: Need = NEEDS[use];
  if (states && !states.includes(board.status)) return false;
  if (callsPeople && (board.boarding_eligible === false || !hasKnownDay(board))) return false;
  if (tellsApart && board.identity_eligible === false) return false;
  const ageS = now - parseTaipeiTime(board.fetched_at);
  return ageS >= -aheadS && ageS < (isExchangeBoard(board) ? oldExchangeS : oldS); // no when the age is not a number
}

export type ScheduleFreshness = 'live' | 'stale' | 'unavailable';

/** What a page says of a board's age. `now` in milliseconds. */
export function scheduleFreshness(
  payload: SchedulePayload | undefined,
  failed = false,
  now = pageNow(),
): ScheduleFreshness {
  if (!isFresh(payload, 'shown', now / 1000)) return 'unavailable';
  return !failed && isFresh(payload, 'current', now / 1000) ? 'live' : 'stale';
}

// ── Is it the same flight? ──

type Code = string | null | undefined;

/** What names the flight of a row, or of an observed aircraft. */
export type FlightCodes = {
  code?: Code;
  aliases?: readonly string[] | undefined;
  airline_icao?: string | undefined;
  callsign?: Code;
  flight_code?: Code;
  candidate_code?: Code;
  matchedRows?: readonly { code?: Code }[] | null | undefined;
};

const icaoOf = new Map(airlineBrands.map(({ iata, icao }) => [iata, icao]));

/** Every code of a flight, also as a call sign. */
function flightIdentityCodes(flight: FlightCodes): Set<string> {
  const { code, callsign, flight_code, candidate_code, aliases = [], matchedRows, airline_icao } = flight;
  const codes = new Set<string>();
  for (const given of [code, callsign, flight_code, candidate_code, ...aliases]) add(given);
  for (const row of matchedRows ?? []) add(row.code);
  if (airline_icao && code) add(airline_icao + code.trim().slice(2));
  return codes;

  function add(given: Code): void {
    if (!given) return;
    const known = flightCodeKey(given);
    const icao = icaoOf.get(known.slice(0, 2));
    codes.add(known);
    if (icao) codes.add(flightCodeKey(icao + known.slice(2)));
  }
}

function carriesOneOf(codes: ReadonlySet<string>, flight: FlightCodes): boolean {
  for (const code of flightIdentityCodes(flight)) if (codes.has(code)) return true;
  return false;
}

/** Whether two share a code, or one has the call sign that belongs to a code of the other. */
export const sameFlight = (a: FlightCodes, b: FlightCodes): boolean => carriesOneOf(flightIdentityCodes(a), b);

/** What an observed aircraft, or a row of observations, tells of its flight. */
export type ObservedCodes = Pick<FlightCodes, 'callsign' | 'flight_code' | 'candidate_code' | 'matchedRows'>;

/** Tells of any row whether one of these flights is the row's. Their codes are gathered once, for all rows. */
export function representedBy(flights: readonly FlightCodes[]): (row: FlightCodes) => boolean {
  const codes = new Set(flights.flatMap((flight) => [...flightIdentityCodes(flight)]));
  return (row) => codes.size > 0 && carriesOneOf(codes, row);
}

/** Whether an observed aircraft flies the row. For many rows, `representedBy` is cheaper. */
export const flightSeenInObservations = (row: FlightCodes, observations: readonly ObservedCodes[] = []): boolean =>
  representedBy(observations)(row);

// ── The state that a page keeps ──

/** What a page keeps of one airport's board. */
export type ScheduleState = {
  payload?: SchedulePayload;
  failed: boolean;
  loading: boolean;
  /** The source said "unavailable" while the older board was still usable. */
  sourceUnavailable?: boolean;
};

/** The rows of a board, whichever list it has, as flights of its airport. */
export const flightsOfBoard = ({
  airport,
  services,
  flights,
  rows,
}: SchedulePayload): (ScheduleRow & { airport: string })[] =>
  (services ?? flights ?? rows ?? []).map((row) => ({ ...row, airport: row.airport || airport }));

/** The state after a refresh that failed: a board that is still usable stays, marked as old. */
export function markScheduleFailed(state: ScheduleState | undefined, now = pageNow()): ScheduleState {
  const failed: ScheduleState = { ...state, failed: true, loading: false };
  if (failed.payload && scheduleFreshness(failed.payload, true, now) !== 'unavailable')
    failed.payload = { ...failed.payload, status: 'stale', identity_eligible: false, boarding_eligible: false };
  return failed;
}

/**
 * The one check that a board passes before it is shown. Throws "Invalid schedule" for a flight
 * lookup, another airport's board or a body without rows; the caller then keeps the state it has.
 */
export function acceptSchedulePayload(
  state: ScheduleState | undefined,
  payload: unknown,
  airport: string,
  now = pageNow(),
): ScheduleState {
  const board = readSchedulePayload(payload);
  const { rows, services, flights } = asRecord(payload);
  if (isLookupOnlySchedule(board) || board?.airport !== airport || !Array.isArray(rows ?? services ?? flights))
    throw new Error('Invalid schedule');

  const kept = state?.payload;
  if (
    board.status === 'unavailable' &&
    kept?.airport === airport &&
    scheduleFreshness(kept, true, now) !== 'unavailable'
  )
    return { ...markScheduleFailed(state, now), sourceUnavailable: true };
  return { payload: board, failed: false, loading: false };
}

export function scheduleStatus(
  state: ScheduleState | undefined,
  now = pageNow(),
): { status: 'updated' | 'stale' | 'failed' | 'unavailable' } {
  const freshness = scheduleFreshness(state?.payload, state?.failed, now);
  if (freshness === 'live') return { status: 'updated' };
  if (freshness === 'stale') return { status: 'stale' };
  return { status: state?.failed ? 'failed' : 'unavailable' };
}

export type BoardsOptions = {
  /** An answer that takes longer counts as none. */
  limitMs: number;
  /** Throws for a board that may not take the place of the one that stands. */
  check?(board: SchedulePayload, kept: SchedulePayload | undefined): void;
  /** Whether a board whose answer took too long is marked as old. */
  isLateFailed?: boolean;
  fetcher?: typeof fetch;
};

/** Asks for the boards of airports and keeps the last good one of each. */
export function createBoards({ limitMs, check, isLateFailed = true, fetcher = appFetch }: BoardsOptions) {
  const states = new Map<string, ScheduleState>();
  const requests = new Map<string, AbortController>();

  /**
   * Resolves to the new state of the board, whether the request went well or not. None when it was cancelled or another
   * day has begun meanwhile: the board then is as it was.
   */
  async function refresh(icao: string): Promise<ScheduleState | undefined> {
    const request = new AbortController();
    const day = taipeiDate(pageNow());
    const kept: ScheduleState = { failed: false, ...states.get(icao), loading: false };
    requests.get(icao)?.abort();
    requests.set(icao, request);
    states.set(icao, { ...kept, loading: true });
    const limit = setTimeout(() => request.abort(), limitMs);
    let next = kept;
    try {
      const address = `/api/schedule?airport=${encodeURIComponent(icao)}`;
      const response = await fetcher(address, { cache: 'no-store', signal: request.signal });
      if (!response.ok) throw new Error('Schedule unavailable', { cause: response.status });
      next = acceptSchedulePayload(kept, await response.json(), icao);
      if (next.payload) check?.(next.payload, kept.payload);
    } catch (cause) {
      if (requests.get(icao) !== request) return undefined;
      console.warn(`The board of ${icao} stays as it was`, cause);
      next = request.signal.aborted && !isLateFailed ? kept : markScheduleFailed(kept);
    } finally {
      clearTimeout(limit);
    }
    if (requests.get(icao) !== request) return undefined;
    requests.delete(icao);
    const isSameDay = taipeiDate(pageNow()) === day;
    states.set(icao, isSameDay ? next : kept);
    return isSameDay ? next : undefined;
  }

  /** Whatever is still under way will not be heard any more. */
  function cancel(): void {
    for (const [icao, request] of requests) {
      requests.delete(icao);
      request.abort();
      states.set(icao, { failed: false, ...states.get(icao), loading: false });
    }
  }

  return {
    of: (icao: string): ScheduleState | undefined => states.get(icao),
    refresh,
    cancel,
    /** Forgets all boards, as of a day that is over. */
    clear(): void {
      cancel();
      states.clear();
    },
  };
}
