import { isRecord } from '../../core/readers';
import { isClockText, parseTaipeiTime, taipeiDate, taipeiTimeFormat } from '../../core/taipei-time';
import { type ObservedCodes, representedBy } from '../../flights/boards';
import { compactCode } from '../../flights/flight-codes';
import { belongsToToday, expectedTimeMs, scheduledTimeMs } from '../../flights/flight-day';
import { MAX_DISPLAY_ROWS, OFFICIAL_DISPLAY_CONTRACT } from '../../flights/official-display';
import { remarkSays, remarkSaysDone } from '../../flights/remarks';
import type { OfficialDisplayRow, OfficialDisplaySchedule, ScheduleKind } from '../../flights/schedule-payload';

export type Board = OfficialDisplaySchedule | null | undefined;

/** A row of the board that can be played. */
export type TimetableFlight = OfficialDisplayRow & {
  key: string;
  /** The first of its codes, and all of them. */
  code: string;
  aliases: string[];
  cancelled: boolean;
  playback: boolean;
  scheduled_clock: string;
  service_date: string;
  source_fetched_at: string;
};

/** With the moment of its touchdown or lift-off in the scene. */
export type ActivityFlight = TimetableFlight & {
  scene_clock: string;
  scene_time_basis: 'reported' | 'estimated' | 'scheduled';
  /** Unix seconds. */
  scene_epoch: number;
  reported_completed: boolean;
};

type TimetableOptions = {
  /** The whole day of a board, also of an old one; otherwise only what is about to happen. */
  replay?: boolean;
  includeCancelled?: boolean;
  observed?: readonly ObservedCodes[];
};

const BOARD_AGE_S = { ahead: 30, live: 300, played: 1800, replay: 86_400 };
const SOON_S = { past: 900, ahead: 5400 };
const LONGEST_DISPLAY = 200;
const CODES = /[A-Z0-9]{2}\s*\d{1,4}[A-Z]?/g;
const DATE = /^\d{4}-\d{2}-\d{2}$/;
const ZONED = /(Z|[+-]\d{2}:\d{2})$/;
const NEW_TIME = /(?:預計|預估|延至)\s*((?:[01]\d|2[0-3]):[0-5]\d)/;

export const flightCodesOf = (display = ''): string[] => (display.toUpperCase().match(CODES) ?? []).map(compactCode);

export const isCancelled = ({ status_display }: OfficialDisplayRow): boolean => remarkSays(status_display, 'cancelled');

const isOver = ({ completed, direction, status_display }: OfficialDisplayRow): boolean =>
  completed === true || remarkSaysDone(status_display, direction);

function isUsable(board: Board, now: number, replay: boolean): board is OfficialDisplaySchedule {
  if (!board || !Number.isFinite(now)) return false;
  const { airport, contract, service_date: date = '', rows, fetched_at, status } = board;
  if (airport !== 'RCMQ' || contract !== OFFICIAL_DISPLAY_CONTRACT || !DATE.test(date)) return false;
  if (!Array.isArray(rows) || rows.length > MAX_DISPLAY_ROWS || status === 'loading' || status === 'unavailable')
    return false;
  const age = now - parseTaipeiTime(fetched_at);
  if (!(age >= -BOARD_AGE_S.ahead && age <= BOARD_AGE_S[replay ? 'replay' : 'live'])) return false;
  return replay || (date === taipeiDate(now * 1000) && status !== 'stale');
}

const hasVerifiedDate = (row: OfficialDisplayRow) => row.source === 'tdx' && row.service_date_verified === true;

function isPlayable(row: OfficialDisplayRow): row is OfficialDisplayRow & { scheduled_clock: string } {
  if (!isRecord(row) || typeof row.flight_display !== 'string' || row.flight_display.length > LONGEST_DISPLAY)
    return false;
  if ((row.airport || 'RCMQ') !== 'RCMQ' || (row.direction !== 'arrival' && row.direction !== 'departure'))
    return false;
  return isClockText(row.scheduled_clock);
}

/** Before and after midnight a board also has flights of the other day. */
const dayOf = (row: OfficialDisplayRow): string => row.service_date || (hasVerifiedDate(row) && row.date) || '';

function isComing(flight: TimetableFlight, now: number): boolean {
  const left = scheduledTimeMs(flight, flight.service_date) / 1000 - now;
  const isSoon = left > -SOON_S.past - 60 && left <= SOON_S.ahead;
  return isSoon && flight.source_status !== 'stale' && !isOver(flight);
}

const inTextOrder = (a: string, b: string): number => Number(a > b) - Number(a < b);

/** `now` in Unix seconds. */
export function timetableFlights(
  board: Board,
  now: number,
  { replay = false, includeCancelled = false, observed = [] }: TimetableOptions = {},
): TimetableFlight[] {
  if (!isUsable(board, now, replay)) return [];
  const { fetched_at = '' } = board;
  const seenInObservations = representedBy(observed);
  const flights = new Map<string, TimetableFlight>();
  for (const row of board.rows) {
    if (!isPlayable(row) || remarkSays(row.status_display, 'diverted')) continue;
    const service_date = dayOf(row);
    if (!service_date || !belongsToToday({ ...row, date: service_date }, now * 1000)) continue;
    const aliases = flightCodesOf(row.flight_display);
    const key = [service_date, row.direction, row.route_type, row.scheduled_clock, ...aliases].join('|');
    const cancelled = isCancelled(row);
    const flight = {
      ...row,
      key,
      code: aliases[0],
      aliases,
      cancelled,
      playback: replay,
      service_date,
      source_fetched_at: fetched_at,
    };
    if (!flight.code || flights.has(key) || (cancelled && !(replay && includeCancelled))) continue;
    if ((replay || isComing(flight, now)) && !seenInObservations(flight)) flights.set(key, flight);
  }
  return [...flights.values()].sort(
    (a, b) => inTextOrder(a.scheduled_clock, b.scheduled_clock) || inTextOrder(a.key, b.key),
  );
}

/** The next flight of a direction that a fresh board announces. */
export const simulationCandidate = (
  board: Board,
  direction: ScheduleKind,
  now: number,
  observed?: readonly ObservedCodes[],
): TimetableFlight | null =>
  timetableFlights(board, now, { observed }).find((flight) => flight.direction === direction) ?? null;

/** The Taipei clock of a full time, where the source vouches for its date. */
function reportedClock(flight: TimetableFlight, time = ''): string | undefined {
  const { service_date: date } = flight;
  const ms = hasVerifiedDate(flight) && time.startsWith(`${date}T`) && ZONED.test(time) ? Date.parse(time) : Number.NaN;
  return Number.isFinite(ms) && taipeiDate(ms) === date ? taipeiTimeFormat.format(ms) : undefined;
}

/** Null for a flight that has left, and for one of which nobody knows when it comes. */
function withSceneTime(flight: TimetableFlight): ActivityFlight | null {
  const { status_display: status = '', expected_or_actual_clock: displayed, direction } = flight;
  const completed = isOver(flight);
  const expected = isClockText(displayed) ? displayed : undefined;
  const newTime = reportedClock(flight, flight.estimated) ?? expected ?? NEW_TIME.exec(status)?.[1];
  const clock = completed ? (reportedClock(flight, flight.actual) ?? expected) : (newTime ?? flight.scheduled_clock);
  if (!clock || (completed && direction === 'departure') || (remarkSays(status, 'delayed') && !newTime)) return null;
  const clocks = { date: flight.service_date, scheduled_clock: flight.scheduled_clock };
  return {
    ...flight,
    scene_clock: clock,
    scene_time_basis: completed ? 'reported' : newTime ? 'estimated' : 'scheduled',
    scene_epoch: expectedTimeMs({ ...clocks, estimated_clock: clock }) / 1000,
    reported_completed: completed,
  };
}

/** What a recent board leaves for the scene to play, in the order of the day. */
export function activityFlights(board: Board, now: number, observed?: readonly ObservedCodes[]): ActivityFlight[] {
  if (!(now - parseTaipeiTime(board?.fetched_at) <= BOARD_AGE_S.played)) return [];
  return timetableFlights(board, now, { replay: true, observed })
    .flatMap((flight) => withSceneTime(flight) ?? [])
    .sort((a, b) => a.scene_epoch - b.scene_epoch || inTextOrder(a.key, b.key));
}
