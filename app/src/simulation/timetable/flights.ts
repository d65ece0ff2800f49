import { isRecord } from '../../core/readers';
import { isClockText, parseTaipeiTime, taipeiDate, taipeiTimeFormat } from '../../core/taipei-time';
import { createFlightMatcher, type ObservedCodes } from '../../flights/boards';
import { compactCode } from '../../flights/flight-codes';
import { expectedTimeMs, isTodayOrNearNow, scheduledTimeMs } from '../../flights/flight-day';
import { MAX_DISPLAY_ROWS, OFFICIAL_DISPLAY_CONTRACT } from '../../flights/official-display';
import { remarkSays, remarkSaysDone } from '../../flights/remarks';
import type { OfficialDisplayRow, OfficialDisplaySchedule, ScheduleKind } from '../../flights/schedule-payload';

export type Board = OfficialDisplaySchedule | null | undefined;

/** A row of the flight board that can be simulated. */
export type TimetableFlight = OfficialDisplayRow & {
  key: string;
  /** The row's first flight code. */
  code: string;
  /** All flight codes of the row, including `code`. */
  aliases: string[];
  cancelled: boolean;
  playback: boolean;
  scheduled_clock: string;
  service_date: string;
  source_fetched_at: string;
};

/** A flight with its expected time (`scene_…`), at which it lands or takes off in the simulation. */
export type ActivityFlight = TimetableFlight & {
  scene_clock: string;
  scene_time_basis: 'reported' | 'estimated' | 'scheduled';
  /** Unix seconds. */
  scene_epoch: number;
  reported_completed: boolean;
};

type TimetableOptions = {
  /**
   * Whether to return all flights of the day, even from a board that is hours old. By default, only flights that are
   * due soon.
   */
  replay?: boolean;
  includeCancelled?: boolean;
  observed?: readonly ObservedCodes[];
};

/** Limits for the age of a board, by its use. A negative age means that the device's clock is behind. */
const BOARD_AGE_S = { min: -30, maxForFlightsDueSoon: 300, maxForSimulation: 1800, maxForWholeDay: 86_400 };
const SOON_S = { past: 900, ahead: 5400 };
/** The board's times have no seconds, so a flight can be up to this much later than its time says. */
const CLOCK_PRECISION_S = 60;
const MAX_DISPLAY_LENGTH = 200;
const FLIGHT_CODES = /[A-Z0-9]{2}\s*\d{1,4}[A-Z]?/g;
const DATE = /^\d{4}-\d{2}-\d{2}$/;
const TIME_ZONE = /(Z|[+-]\d{2}:\d{2})$/;
const NEW_TIME = /(?:預計|預估|延至)\s*((?:[01]\d|2[0-3]):[0-5]\d)/;

export const flightCodesOf = (display = ''): string[] =>
  (display.toUpperCase().match(FLIGHT_CODES) ?? []).map(compactCode);

export const isCancelled = ({ status_display }: OfficialDisplayRow): boolean => remarkSays(status_display, 'cancelled');

const isCompleted = ({ completed, direction, status_display }: OfficialDisplayRow): boolean =>
  completed === true || remarkSaysDone(status_display, direction);

function isBoardUsable(board: Board, now: number, wantsWholeDay: boolean): board is OfficialDisplaySchedule {
  if (!board || !Number.isFinite(now)) return false;
  const { airport, contract, service_date: date = '', rows, fetched_at, status } = board;
  if (airport !== 'RCMQ' || contract !== OFFICIAL_DISPLAY_CONTRACT || !DATE.test(date)) return false;
  const hasFlights = status !== 'loading' && status !== 'unavailable';
  if (!hasFlights || !Array.isArray(rows) || rows.length > MAX_DISPLAY_ROWS) return false;
  const ageS = now - parseTaipeiTime(fetched_at);
  const maxAgeS = wantsWholeDay ? BOARD_AGE_S.maxForWholeDay : BOARD_AGE_S.maxForFlightsDueSoon;
  const isRecent = ageS >= BOARD_AGE_S.min && ageS <= maxAgeS;
  const isLiveBoardOfToday = date === taipeiDate(now * 1000) && status !== 'stale';
  return isRecent && (wantsWholeDay || isLiveBoardOfToday);
}

const hasVerifiedDate = (row: OfficialDisplayRow) => row.source === 'tdx' && row.service_date_verified === true;

function canBeSimulated(row: OfficialDisplayRow): row is OfficialDisplayRow & { scheduled_clock: string } {
  if (!isRecord(row)) return false;
  const { flight_display, airport, direction, scheduled_clock } = row;
  const hasFlightText = typeof flight_display === 'string' && flight_display.length <= MAX_DISPLAY_LENGTH;
  const isAtTaichung = !airport || airport === 'RCMQ';
  const hasDirection = direction === 'arrival' || direction === 'departure';
  return hasFlightText && isAtTaichung && hasDirection && isClockText(scheduled_clock);
}

/** Returns the date of a row, if it is known. Around midnight, a board also has flights of the neighbouring day. */
function dateOf(row: OfficialDisplayRow): string | undefined {
  if (row.service_date) return row.service_date;
  return hasVerifiedDate(row) ? row.date : undefined;
}

function isDueSoon(flight: TimetableFlight, now: number): boolean {
  const secondsLeft = scheduledTimeMs(flight, flight.service_date) / 1000 - now;
  const isSoon = secondsLeft > -(SOON_S.past + CLOCK_PRECISION_S) && secondsLeft <= SOON_S.ahead;
  return isSoon && flight.source_status !== 'stale' && !isCompleted(flight);
}

const compareText = (a: string, b: string): number => Number(a > b) - Number(a < b);

/** Returns the flights of a board that can be simulated, ordered by scheduled time. `now` in Unix seconds. */
export function timetableFlights(
  board: Board,
  now: number,
  { replay: wantsWholeDay = false, includeCancelled = false, observed = [] }: TimetableOptions = {},
): TimetableFlight[] {
  if (!isBoardUsable(board, now, wantsWholeDay)) return [];
  const { fetched_at = '' } = board;
  const seenInObservations = createFlightMatcher(observed);
  const flights = new Map<string, TimetableFlight>();
  for (const row of board.rows) {
    if (!canBeSimulated(row) || remarkSays(row.status_display, 'diverted')) continue;
    const service_date = dateOf(row);
    if (!service_date || !isTodayOrNearNow({ ...row, date: service_date }, now * 1000)) continue;
    const aliases = flightCodesOf(row.flight_display);
    const key = [service_date, row.direction, row.route_type, row.scheduled_clock, ...aliases].join('|');
    const cancelled = isCancelled(row);
    const flight = {
      ...row,
      key,
      code: aliases[0],
      aliases,
      cancelled,
      playback: wantsWholeDay,
      service_date,
      source_fetched_at: fetched_at,
    };
    const isDuplicate = flights.has(key);
    const isExcluded = cancelled && !(wantsWholeDay && includeCancelled);
    if (!flight.code || isDuplicate || isExcluded) continue;
    const isWanted = wantsWholeDay || isDueSoon(flight, now);
    if (isWanted && !seenInObservations(flight)) flights.set(key, flight);
  }
  return [...flights.values()].sort(
    (a, b) => compareText(a.scheduled_clock, b.scheduled_clock) || compareText(a.key, b.key),
  );
}

/** Returns the next flight in a direction. Null if none is due soon, or the board is old. */
export const simulationCandidate = (
  board: Board,
  direction: ScheduleKind,
  now: number,
  observed?: readonly ObservedCodes[],
): TimetableFlight | null =>
  timetableFlights(board, now, { observed }).find((flight) => flight.direction === direction) ?? null;

/**
 * Converts an ISO time to a Taipei clock time. Undefined if the time is on another date than the flight, or if the
 * flight's date is not verified.
 */
function clockOnServiceDate(flight: TimetableFlight, isoTime = ''): string | undefined {
  const { service_date: date } = flight;
  const hasDateAndZone = isoTime.startsWith(`${date}T`) && TIME_ZONE.test(isoTime);
  if (!hasVerifiedDate(flight) || !hasDateAndZone) return undefined;
  const ms = Date.parse(isoTime);
  const isSameDateInTaipei = Number.isFinite(ms) && taipeiDate(ms) === date;
  return isSameDateInTaipei ? taipeiTimeFormat.format(ms) : undefined;
}

/** Returns the time that the board shows besides the scheduled one. */
const boardClock = ({ expected_or_actual_clock: clock }: TimetableFlight): string | undefined =>
  isClockText(clock) ? clock : undefined;

type ExpectedTime = { clock: string; basis: ActivityFlight['scene_time_basis'] };

/** Returns when a flight lands or departs, by the latest information. Null if that is unknown. */
function expectedTimeOf(flight: TimetableFlight): ExpectedTime | null {
  const { status_display: status = '', scheduled_clock: scheduledClock } = flight;
  const estimatedClock =
    clockOnServiceDate(flight, flight.estimated) ?? boardClock(flight) ?? NEW_TIME.exec(status)?.[1];
  const isDelayedIndefinitely = remarkSays(status, 'delayed') && !estimatedClock;
  if (isDelayedIndefinitely) return null;
  if (isCompleted(flight)) {
    const actualClock = clockOnServiceDate(flight, flight.actual) ?? boardClock(flight);
    return actualClock ? { clock: actualClock, basis: 'reported' } : null;
  }
  return estimatedClock ? { clock: estimatedClock, basis: 'estimated' } : { clock: scheduledClock, basis: 'scheduled' };
}

/**
 * Returns a flight with its expected time, at which it lands or takes off in the simulation. Null if it has departed,
 * or if that time is unknown.
 */
function toActivityFlight(flight: TimetableFlight): ActivityFlight | null {
  const { direction, scheduled_clock, service_date: date } = flight;
  const isDone = isCompleted(flight);
  const hasDeparted = isDone && direction === 'departure';
  if (hasDeparted) return null;
  const expectedTime = expectedTimeOf(flight);
  if (!expectedTime) return null;
  return {
    ...flight,
    scene_clock: expectedTime.clock,
    scene_time_basis: expectedTime.basis,
    scene_epoch: expectedTimeMs({ date, scheduled_clock, estimated_clock: expectedTime.clock }) / 1000,
    reported_completed: isDone,
  };
}

/** Returns the flights of a recent board that can be simulated, earliest first. */
export function activityFlights(board: Board, now: number, observed?: readonly ObservedCodes[]): ActivityFlight[] {
  const isRecent = now - parseTaipeiTime(board?.fetched_at) <= BOARD_AGE_S.maxForSimulation;
  if (!isRecent) return [];
  const allFlightsOfDay = timetableFlights(board, now, { replay: true, observed });
  return allFlightsOfDay
    .flatMap((flight) => toActivityFlight(flight) ?? [])
    .sort((a, b) => a.scene_epoch - b.scene_epoch || compareText(a.key, b.key));
}
