import { asRecord } from '../core/readers';
import { parseTaipeiTime, taipeiDate } from '../core/taipei-time';
import { appFetch } from '../runtime/requests/app-fetch';
import { pageNow } from '../runtime/requests/page-clock';
import { airlineBrands } from './brand-table';
import { flightCodeKey } from './flight-codes';
import { isLookupOnlySchedule, type SchedulePayload, type ScheduleRow } from './schedule-payload';
import { readSchedulePayload } from './schedule-reader';

// ── Whether a board is recent enough ──

type BoardRequirements = {
  /** Maximum time by which a board may be dated in the future, because clocks differ a little. */
  maxClockDifferenceS: number;
  maxAgeS: number;
  /** Maximum age of boards from TDX, the national transport data exchange. They are updated less often. */
  maxTdxAgeS: number;
  /** Accepted statuses. Without this field, all except "unavailable". */
  statuses?: readonly SchedulePayload['status'][];
  /**
   * Refuses boards without a date, and those that the server does not allow for lists of boarding flights
   * (`boarding_eligible`).
   */
  isForBoarding?: boolean;
  /** Refuses boards that the server marks as unfit for identifying aircraft (`identity_eligible`). */
  isForIdentification?: boolean;
};

const LIVE_ONLY = ['live'] as const;
/** What a board must fulfil for each of its uses. */
const REQUIREMENTS = {
  /** To be shown to the user. */
  showing: { maxClockDifferenceS: 60, maxAgeS: 600, maxTdxAgeS: 1800 },
  /** To be shown without a warning about its age. */
  showingAsLive: { maxClockDifferenceS: 60, maxAgeS: 300, maxTdxAgeS: 600, statuses: ['live', 'empty'] },
  /** To list the flights that are boarding. */
  boarding: { maxClockDifferenceS: 15, maxAgeS: 300, maxTdxAgeS: 600, statuses: LIVE_ONLY, isForBoarding: true },
  /** To announce flights by loudspeaker. */
  calls: { maxClockDifferenceS: 15, maxAgeS: 300, maxTdxAgeS: 300, statuses: LIVE_ONLY, isForBoarding: true },
  /** To place aircraft at their gates before departure. */
  gates: { maxClockDifferenceS: 15, maxAgeS: 300, maxTdxAgeS: 300, statuses: LIVE_ONLY },
  /** To fill the apron with parked aircraft. */
  apron: { maxClockDifferenceS: 30, maxAgeS: 300, maxTdxAgeS: 600, statuses: LIVE_ONLY },
  /** To find the gate of an aircraft that is landing. */
  landing: {
    maxClockDifferenceS: 15,
    maxAgeS: 600,
    maxTdxAgeS: 600,
    statuses: ['live', 'stale'],
    isForIdentification: true,
  },
} satisfies Record<string, BoardRequirements>;

export type BoardUse = keyof typeof REQUIREMENTS;

/** Value of `normalization_status` for boards from TDX. */
export const TDX_NORMALIZATION_STATUS = 'dated-tdx-FIDS';

export const isFromTransportDataExchange = (board: SchedulePayload | undefined): boolean =>
  board?.normalization_status === TDX_NORMALIZATION_STATUS;

/** Whether the board says for which date it is. Also true while there is no board. */
export const hasKnownDate = (board: SchedulePayload | undefined): boolean =>
  board?.service_date_verified !== false && board?.service_date_status !== 'not_provided';

/** Whether a board is recent and complete enough for a use. `nowS` in Unix seconds. */
export function isBoardUsableFor(board: SchedulePayload | null | undefined, use: BoardUse, nowS: number): boolean {
  if (!board || board.status === 'unavailable') return false;
  const requirements: BoardRequirements = REQUIREMENTS[use];
  const { statuses, isForBoarding, isForIdentification } = requirements;
  if (statuses && !statuses.includes(board.status)) return false;
  if (isForBoarding && (board.boarding_eligible === false || !hasKnownDate(board))) return false;
  if (isForIdentification && board.identity_eligible === false) return false;
  return isRecentEnough(board, requirements, nowS);
}

function isRecentEnough(board: SchedulePayload, requirements: BoardRequirements, nowS: number): boolean {
  const ageS = nowS - parseTaipeiTime(board.fetched_at);
  const maxAgeS = isFromTransportDataExchange(board) ? requirements.maxTdxAgeS : requirements.maxAgeS;
  // Without a valid time the age is NaN. Both comparisons are then false.
  return ageS >= -requirements.maxClockDifferenceS && ageS < maxAgeS;
}

export type ScheduleFreshness = 'live' | 'stale' | 'unavailable';

/** Whether a page presents a board as live, as stale, or not at all. `now` in milliseconds. */
export function scheduleFreshness(
  payload: SchedulePayload | undefined,
  hasRequestFailed = false,
  now = pageNow(),
): ScheduleFreshness {
  if (!isBoardUsableFor(payload, 'showing', now / 1000)) return 'unavailable';
  return !hasRequestFailed && isBoardUsableFor(payload, 'showingAsLive', now / 1000) ? 'live' : 'stale';
}

// ── Whether two records are the same flight ──

type Code = string | null | undefined;

/** The codes by which a schedule row or an observed aircraft names its flight. */
export type FlightCodes = {
  code?: Code;
  aliases?: readonly string[] | undefined;
  airline_icao?: string | undefined;
  callsign?: Code;
  flight_code?: Code;
  candidate_code?: Code;
  matchedRows?: readonly { code?: Code }[] | null | undefined;
};

const icaoByIata = new Map(airlineBrands.map(({ iata, icao }) => [iata, icao]));

/** Adds a code such as BR857 to the set, and also its form with the airline's ICAO code, EVA857. */
function addCode(codes: Set<string>, flightCode: Code): void {
  if (!flightCode) return;
  const key = flightCodeKey(flightCode);
  codes.add(key);
  const airlineIcao = icaoByIata.get(key.slice(0, 2));
  if (airlineIcao) codes.add(flightCodeKey(airlineIcao + key.slice(2)));
}

/** Returns all codes of a flight, in the form in which they can be compared. */
function flightIdentityCodes(flight: FlightCodes): Set<string> {
  const { code, callsign, flight_code, candidate_code, aliases = [], matchedRows, airline_icao } = flight;
  const codes = new Set<string>();
  for (const flightCode of [code, callsign, flight_code, candidate_code, ...aliases]) addCode(codes, flightCode);
  for (const row of matchedRows ?? []) addCode(codes, row.code);
  if (airline_icao && code) addCode(codes, airline_icao + code.trim().slice(2));
  return codes;
}

function matchesAnyCode(codes: ReadonlySet<string>, flight: FlightCodes): boolean {
  for (const code of flightIdentityCodes(flight)) if (codes.has(code)) return true;
  return false;
}

/** Whether two records have a flight code in common. BR857 and the callsign EVA857 count as the same code. */
export const isSameFlight = (a: FlightCodes, b: FlightCodes): boolean => matchesAnyCode(flightIdentityCodes(a), b);

/** What identifies the flight of an observed aircraft: its own codes, and the board's rows that match them. */
export type ObservedCodes = Pick<FlightCodes, 'callsign' | 'flight_code' | 'candidate_code' | 'matchedRows'>;

/**
 * Returns a function that checks whether a row is one of these flights. Collects their codes only once, for all rows.
 */
export function createFlightMatcher(flights: readonly FlightCodes[]): (row: FlightCodes) => boolean {
  const codes = new Set(flights.flatMap((flight) => [...flightIdentityCodes(flight)]));
  return (row) => codes.size > 0 && matchesAnyCode(codes, row);
}

/** Whether an observed aircraft operates the row's flight. For many rows, use `createFlightMatcher`. */
export const flightSeenInObservations = (row: FlightCodes, observations: readonly ObservedCodes[] = []): boolean =>
  createFlightMatcher(observations)(row);

// ── The state of a board on the page ──

/** The board of one airport, and how its last request went. */
export type ScheduleState = {
  payload?: SchedulePayload;
  failed: boolean;
  loading: boolean;
  /** The source reported "unavailable", but the previous board was still usable and is kept. */
  sourceUnavailable?: boolean;
};

/** Returns the rows of a board and adds the airport to each. Boards have their rows in one of three fields. */
export const flightsOfBoard = ({
  airport,
  services,
  flights,
  rows,
}: SchedulePayload): (ScheduleRow & { airport: string })[] =>
  (services ?? flights ?? rows ?? []).map((row) => ({ ...row, airport: row.airport || airport }));

/** Returns the state after a failed refresh. A board that is still usable is kept and marked as stale. */
export function markScheduleFailed(state: ScheduleState | undefined, now = pageNow()): ScheduleState {
  const failedState: ScheduleState = { ...state, failed: true, loading: false };
  const board = state?.payload;
  if (!board || !isBoardUsableFor(board, 'showing', now / 1000)) return failedState;
  const staleBoard: SchedulePayload = { ...board, status: 'stale', identity_eligible: false, boarding_eligible: false };
  return { ...failedState, payload: staleBoard };
}

/**
 * Checks a response before it is shown and returns the new state. Throws "Invalid schedule" if the response is a search
 * result, is for another airport or has no rows. The caller then keeps its previous state.
 */
export function acceptSchedulePayload(
  state: ScheduleState | undefined,
  payload: unknown,
  airport: string,
  now = pageNow(),
): ScheduleState {
  const board = readSchedulePayload(payload);
  const { rows, services, flights } = asRecord(payload);
  const hasFlightList = Array.isArray(rows ?? services ?? flights); // Each source uses one of these names for it.
  if (isLookupOnlySchedule(board) || board?.airport !== airport || !hasFlightList) throw new Error('Invalid schedule');

  const previousBoard = state?.payload;
  const isPreviousBoardUsable =
    previousBoard?.airport === airport && isBoardUsableFor(previousBoard, 'showing', now / 1000);
  if (board.status === 'unavailable' && isPreviousBoardUsable) {
    const stateWithPreviousBoard = markScheduleFailed(state, now);
    return { ...stateWithPreviousBoard, sourceUnavailable: true };
  }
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

export type BoardStoreOptions = {
  /** Maximum time for a response. */
  timeoutMs: number;
  /** Throws if the new board must not replace the previous one. */
  assertAcceptable?(board: SchedulePayload, previous: SchedulePayload | undefined): void;
  /** Whether the previous board is marked as stale after a timeout. */
  marksBoardStaleOnTimeout?: boolean;
  fetcher?: typeof fetch;
};

/** Requests the boards of airports and keeps the last valid one of each. */
export function createBoardStore({
  timeoutMs,
  assertAcceptable,
  marksBoardStaleOnTimeout = true,
  fetcher = appFetch,
}: BoardStoreOptions) {
  const states = new Map<string, ScheduleState>();
  /** The controllers of the running requests, by airport. */
  const controllers = new Map<string, AbortController>();

  /** Requests an airport's board. Throws if there is no acceptable one. */
  async function requestBoard(icao: string, previous: ScheduleState, signal: AbortSignal): Promise<ScheduleState> {
    const address = `/api/schedule?airport=${encodeURIComponent(icao)}`;
    const response = await fetcher(address, { cache: 'no-store', signal });
    if (!response.ok) throw new Error('Schedule unavailable', { cause: response.status });
    const next = acceptSchedulePayload(previous, await response.json(), icao);
    if (next.payload) assertAcceptable?.(next.payload, previous.payload);
    return next;
  }

  /**
   * Requests an airport's board and returns its new state, also after a failure. Returns undefined, and leaves the
   * state as it was, if the request was cancelled or a new day began in the meantime.
   */
  async function refreshBoard(icao: string): Promise<ScheduleState | undefined> {
    const controller = new AbortController();
    const isSuperseded = () => controllers.get(icao) !== controller; // By a newer request, or by `cancel`.
    const requestDate = taipeiDate(pageNow());
    const previous: ScheduleState = { failed: false, ...states.get(icao), loading: false };
    controllers.get(icao)?.abort();
    controllers.set(icao, controller);
    states.set(icao, { ...previous, loading: true });
    const timeout = setTimeout(() => controller.abort(), timeoutMs);
    let next: ScheduleState;
    try {
      next = await requestBoard(icao, previous, controller.signal);
    } catch (cause) {
      if (isSuperseded()) return undefined;
      console.warn(`The board of ${icao} could not be updated`, cause);
      // Superseded requests have returned above, so only the timeout can have aborted this one.
      const hasTimedOut = controller.signal.aborted;
      const marksBoardStale = !hasTimedOut || marksBoardStaleOnTimeout;
      next = marksBoardStale ? markScheduleFailed(previous) : previous;
    } finally {
      clearTimeout(timeout);
    }
    if (isSuperseded()) return undefined;

    controllers.delete(icao);
    const hasNewDayBegun = taipeiDate(pageNow()) !== requestDate;
    if (hasNewDayBegun) {
      states.set(icao, previous);
      return undefined;
    }
    states.set(icao, next);
    return next;
  }

  /** Cancels all requests and ignores their responses. */
  function cancel(): void {
    for (const [icao, controller] of controllers) {
      controllers.delete(icao);
      controller.abort();
      states.set(icao, { failed: false, ...states.get(icao), loading: false });
    }
  }

  return {
    stateOf: (icao: string): ScheduleState | undefined => states.get(icao),
    refresh: refreshBoard,
    cancel,
    /** Removes all boards, for example because a new day began. */
    clear(): void {
      cancel();
      states.clear();
    },
  };
}
