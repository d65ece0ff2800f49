import { escapeHtml } from '../core/text';
import { flightKind } from '../flights/flight-codes';
import { expectedTimeMs, scheduledTimeMs, scheduledTimeText } from '../flights/flight-day';
import type { SchedulePayload, ScheduleRow } from '../flights/schedule-payload';
import type { JourneyFlight, JourneyFlightItem, JourneyTrack } from './journey-state';

// This module decides whether rows of different sources are the same flight, and remembers flights that were listed.

type FlightRow = ScheduleRow & { service_date?: string };

const MAX_FLIGHTS = 5000;
const MAX_OVERDUE_MS = 48 * 3_600_000; // This long after its expected time, a flight still counts as upcoming.

const trimmed = (value: unknown): string => String(value ?? '').trim();

// ── Fields of a row ──

/**
 * Returns a flight code in a form for comparisons: CI 0005, ci5 and CI5 become equal. Zeros after an airline code with
 * a digit, as in B7 0857, are kept.
 */
export function flightCodeWithoutZeroPadding(code: unknown): string {
  const codeWithZeros = String(code ?? '')
    .replace(/\s+/g, '')
    .toUpperCase();
  return codeWithZeros.replace(/^([A-Z]{2,3})0+(?=\d)/, '$1');
}

function journeyFlightCodes(row: FlightRow): Set<string> {
  const codes = [row.operating_code, row.code, row.flight_display, ...(row.aliases ?? [])];
  return new Set(codes.map(flightCodeWithoutZeroPadding).filter(Boolean));
}

export const journeyServiceDate = (row: FlightRow): string =>
  trimmed(row.date) || trimmed(row.service_date) || trimmed(row.scheduled).slice(0, 10);

const iataOfOtherAirport = (row: FlightRow): string => trimmed(row.route_place?.iata || row.other).toUpperCase();

export const isServiceDateVerified = (row: FlightRow, payload: SchedulePayload | undefined): boolean =>
  payload?.service_date_verified !== false && row.service_date_status !== 'not_provided';

// ── Finding the same flight ──

/** Returns the indexes of the rows with the target's airport, date and direction, and with one of its codes. */
function indexesOfPossibleMatches(target: FlightRow, rows: readonly FlightRow[]): number[] {
  const date = journeyServiceDate(target);
  const otherAirport = iataOfOtherAirport(target);
  const codes = journeyFlightCodes(target);
  const isPossibleMatch = (row: FlightRow) =>
    row.airport === target.airport &&
    journeyServiceDate(row) === date &&
    flightKind(row) === flightKind(target) &&
    (!otherAirport || !iataOfOtherAirport(row) || iataOfOtherAirport(row) === otherAirport) &&
    [...journeyFlightCodes(row)].some((code) => codes.has(code));
  return [...rows.keys()].filter((index) => isPossibleMatch(rows[index]!));
}

/** Functions that read what distinguishes flights with the same code and date, the most reliable first. */
const IDENTIFIERS: readonly ((row: FlightRow) => unknown)[] = [
  (row) => trimmed(row.source_service_id),
  (row) => trimmed(row.id),
  (row) => trimmed(row.service_id),
  iataOfOtherAirport,
  scheduledTimeMs,
];

/**
 * Returns the index of the row that is the same flight as the target, or -1. Compares one identifier after the other,
 * and stops at the first one that any row shares with the target. If several rows share it, the result is -1.
 */
export function matchFlightIndex(target: FlightRow, rows: readonly FlightRow[]): number {
  const candidates = indexesOfPossibleMatches(target, rows);
  for (const identifierOf of IDENTIFIERS) {
    const identifier = identifierOf(target);
    if (!identifier) continue;
    const matches = candidates.filter((index) => identifierOf(rows[index]!) === identifier);
    const isAmbiguous = matches.length > 1;
    if (isAmbiguous) return -1;
    if (matches.length === 1) return matches[0]!;
  }
  return -1;
}

type WithFlight = Pick<JourneyTrack, 'flight'>;

export function findTrackForFlight<Trip extends WithFlight>(trips: readonly Trip[], row: FlightRow): Trip | undefined {
  const flights = trips.map(({ flight }) => flight);
  return trips[matchFlightIndex(row, flights)];
}

/** Returns the trips whose flights have not been completed or cancelled, the next one first. */
export function upcomingTrips<Trip extends WithFlight>(trips: readonly Trip[], now: number): Trip[] {
  return trips
    .filter(({ flight }) => !flight.completed && !flight.cancelled && expectedTimeMs(flight) >= now - MAX_OVERDUE_MS)
    .sort(
      (a, b) =>
        expectedTimeMs(a.flight) - expectedTimeMs(b.flight) || scheduledTimeMs(a.flight) - scheduledTimeMs(b.flight),
    );
}

// ── Flights that pages have listed ──

/**
 * Returns the key by which a listed flight can be opened later. Rows of a display board have no id, so their codes and
 * direction are used.
 */
export function journeyFlightKey(row: ScheduleRow, icao: string): string {
  const displayKey = row.flight_display && row.direction ? `${row.flight_display}|${row.direction}` : '';
  const flightName = row.service_id || row.id || displayKey || row.code || '';
  return encodeURIComponent([icao, flightName, scheduledTimeText(row)].join('|'));
}

/** Remembers the last 5000 flights that pages have listed. */
export function createRememberedFlights(isSupported: (icao: string) => boolean) {
  const flights = new Map<string, JourneyFlightItem>();

  /** Returns the key by which `find` returns the flight. */
  function remember(row: ScheduleRow, icao: string, payload: SchedulePayload | undefined): string {
    const key = journeyFlightKey(row, icao);
    const flight: JourneyFlight = { ...row, airport: icao };
    flights.set(key, {
      flight,
      fetched_at: payload?.fetched_at ?? '',
      verified: isServiceDateVerified(row, payload),
      trackingSupported: isSupported(icao),
    });
    if (flights.size > MAX_FLIGHTS) flights.delete(flights.keys().next().value!);
    return key;
  }

  return { remember, find: (key: string): JourneyFlightItem | undefined => flights.get(key) };
}

/** Returns the attributes with which a list item opens a flight when tapped. `remember` returns the flight's key. */
export const openFlightAttributes = (key: string): string => `data-j-action="flight" data-ref="${escapeHtml(key)}"`;
