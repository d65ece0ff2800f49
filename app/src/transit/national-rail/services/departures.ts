/*
 * Requests one station's departure board, turns the untyped JSON into rows with fixed field types,
 * and answers questions about single rows. The reader stamps the board's expiry time on its rows
 * too, so that a row can still be judged after it has been separated from its board. No state is
 * kept here: the time check takes `now` in Unix seconds, whereas the polling interval is in
 * milliseconds.
 */
import { asRecord, type Fields } from '../../../core/readers';
import { appFetch } from '../../../runtime/requests/app-fetch';
import { numberOrNaN, rowsOrEmpty, textOrEmpty, timeOrNaN } from '../../kit/feed-fields';
import { RAIL_SYSTEMS, type RailSystem } from '../rail-data';

type StationCall = { name: string; at: number };

/** A departure. Times are Unix seconds. Missing texts are '', missing numbers NaN. */
export type NationalDepartureRow = {
  train: string;
  destination: string;
  expected: number;
  /**
   * Together with `train`, this identifies a row in the tracker, so a changed `expected` updates
   * the train instead of adding a second one.
   */
  scheduled: number;
  /**
   * If this is NaN or later than `expected`, the tracker assumes an arrival 18 s before
   * `expected`.
   */
  arrival: number;
  origin: string;
  direction: number;
  service_class: string;
  delay_minutes: number;
  previous_stop: StationCall | undefined;
  next_stop: StationCall | undefined;
  /** Until when the response with this row is valid. */
  expiresAt: number;
};

export type NationalRailDepartures = {
  status: string;
  /** Until when the response is valid. NaN if it does not say when it was fetched. */
  expiresAt: number;
  departures: NationalDepartureRow[];
  recent_departures: NationalDepartureRow[];
};

export const POLL_MS = 90_000;
/** How long after its departure a train still counts as departing. */
export const MAX_SINCE_DEPARTURE_S = 12;
/**
 * Three polling intervals: a board fetched at 1000 stays valid up to and including 1270.
 */
const VALID_S = 270;

function readCall(value: unknown): StationCall | undefined {
  const { name, at } = asRecord(value);
  // A time of 0 or NaN is falsy, so a call needs both a name and a usable time.
  return textOrEmpty(name) && timeOrNaN(at) ? { name: textOrEmpty(name), at: timeOrNaN(at) } : undefined;
}

function readNationalRailDepartures(answer: unknown): NationalRailDepartures {
  const { status, fetched_at, departures, recent_departures } = asRecord(answer);
  const expiresAt = timeOrNaN(fetched_at) + VALID_S;
  const readRow = (row: Fields): NationalDepartureRow => ({
    train: textOrEmpty(row['train']),
    destination: textOrEmpty(row['destination']),
    expected: timeOrNaN(row['expected']),
    scheduled: timeOrNaN(row['scheduled']),
    arrival: timeOrNaN(row['arrival']),
    origin: textOrEmpty(row['origin']),
    direction: numberOrNaN(row['direction']),
    service_class: textOrEmpty(row['service_class']),
    delay_minutes: numberOrNaN(row['delay_minutes']),
    previous_stop: readCall(row['previous_stop']),
    next_stop: readCall(row['next_stop']),
    expiresAt,
  });
  // Any status other than 'available' yields empty lists. Rows without `expected` are dropped,
  // because the tracker sorts and places trains by that time.
  const readRows = (rows: unknown) =>
    status === 'available'
      ? rowsOrEmpty(rows)
          .map(readRow)
          .filter(({ expected }) => !Number.isNaN(expected))
      : [];
  return {
    status: textOrEmpty(status),
    expiresAt,
    departures: readRows(departures),
    recent_departures: readRows(recent_departures),
  };
}

export async function fetchNationalRailDepartures(
  airport: string,
  station: string,
  signal: AbortSignal,
  fetcher = appFetch,
) {
  const query = new URLSearchParams({ airport, station });
  const response = await fetcher(`/api/transit/national-rail?${query}`, { signal, cache: 'no-store' });
  // A failed response is read as `undefined`. Its status is then empty, so it ends in the same
  // error as a body without a status.
  const board = readNationalRailDepartures(response.ok ? await response.json() : undefined);
  if (!board.status) throw new Error('班次讀取失敗');
  return board;
}

/**
 * NaN equals neither value, so a missing direction makes `isNorthbound` fall back to the train
 * number.
 */
export const hasDirection = ({ direction }: NationalDepartureRow): boolean => direction === 0 || direction === 1;

/**
 * Whether a train runs northbound. Without a direction, the train number decides: northbound trains have even numbers.
 */
export const isNorthbound = (system: RailSystem, row: NationalDepartureRow): boolean =>
  hasDirection(row) ? row.direction === RAIL_SYSTEMS[system].northDirection : /^\d*[02468]$/.test(row.train);

export const isLocalService = (row: NationalDepartureRow): boolean =>
  row.service_class.normalize('NFKC').startsWith('區間');

/**
 * With `expected` at 1000, this holds from 1000 until just before 1012. A NaN expiry makes it
 * false.
 */
export const hasJustDeparted = ({ expected, expiresAt }: NationalDepartureRow, now: number): boolean =>
  now <= expiresAt && expected <= now && expected > now - MAX_SINCE_DEPARTURE_S;
