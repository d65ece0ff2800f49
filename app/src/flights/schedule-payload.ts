import { EXTERNAL_PAGES } from '../core/sources';
import { escapeHtml, normalizeForSearch } from '../core/text';
import { pageNow } from '../runtime/requests/page-clock';
import { currentRuntime } from '../runtime/runtime-object';
import { flightKind } from './flight-codes';
import { expectedTimeMs, isOverdue, isTodayOrNearNow, sortByExpectedTime } from './flight-day';

export type ScheduleKind = 'departure' | 'arrival';
export type RouteType = 'domestic' | 'international';
type RoutePlaceFields = { city?: string; airport_name?: string; iata?: string };
/** A codeshare: only its flight code, or also the airline's names. */
export type RelatedFlight =
  string | { code?: string; airline?: string; airline_zh?: string; airline_en?: string; airline_code?: string };

/** A row of a board: a flight, or one code of a flight that several airlines sell. Any field can be missing. */
export type ScheduleRow = {
  // Identity. `service_id` is the same in all rows of one flight. Where it is missing, `id` is used.
  service_id?: string;
  id?: string;
  source_service_id?: string;
  airport?: string;
  kind?: ScheduleKind;
  /** Some boards use this field instead of `kind`. */
  direction?: ScheduleKind;
  date?: string;
  service_date_status?: string;

  // Codes
  code?: string;
  operating_code?: string;
  flight_display?: string;
  aliases?: string[];
  related_flights?: RelatedFlight[];
  codeshares?: RelatedFlight[];

  // Airline
  airline?: string;
  airline_zh?: string;
  airline_en?: string;
  operating_airline?: string;
  operating_airline_zh?: string;
  operating_airline_en?: string;
  airline_code?: string;
  airline_icao?: string;
  operator_iata?: string;
  operator_status?: string;
  airline_display?: string;
  airlines?: string[];

  // Times: ISO date and time, in Taipei time unless they have a zone. Boards without dates only have the HH:MM fields.
  scheduled?: string;
  estimated?: string;
  actual?: string;
  scheduled_clock?: string;
  estimated_clock?: string;
  source_actual?: string;
  /** When the source last changed this row. */
  updated_at?: string;

  // State
  remark?: string;
  completed?: boolean;
  cancelled?: boolean;
  status_code?: 'cancelled' | 'departed' | 'arrived' | 'boarding_closed';
  is_cargo?: boolean;
  IsCargo?: boolean;
  boarding_eligible?: boolean;

  // Route
  other?: string;
  other_name?: string;
  route_place?: RoutePlaceFields;
  announcement_destination?: { name?: string; iata?: string };
  destination_display?: string;
  origin_display?: string;
  destination_en?: string;
  destination_iata?: string;
  destination?: string;
  route_type?: RouteType;

  // Places at the airport
  terminal?: string;
  cargo_terminal?: string;
  gate?: string;
  parking_stand?: string;
  lounge?: string;
  lounge_en?: string;
  boarding_location_type?: 'lounge' | 'gate';
  check_in_counter?: string;
  baggage_claim?: string;
  baggage_floor?: string;
  baggage_claim_location?: string;
  source_feed?: 'INTDEP' | 'INTARR' | 'DOMDEP' | 'DOMARR';

  // Aircraft
  model?: string;
  models?: string[];
  source_model?: string;
  aircraft_model?: string;

  // Arrival at the destination
  destination_arrival_verified?: boolean;
  destination_scheduled_arrival?: string;
  destination_time_zone?: string;

  announcement_spec?: { airport: string } & Record<string, unknown>;

  // Added by the search across all airports
  airport_name?: string;
  airport_iata?: string;
  airport_icao?: string;
};

/** A row of Taichung's official board, which has times of day and display texts only. */
export type OfficialDisplayRow = ScheduleRow & {
  flight_display: string;
  direction: ScheduleKind;
  expected_or_actual_clock?: string;
  status_display?: string;
  boarding_gate_display?: string;
  service_date?: string;
  service_date_verified?: boolean;
  source?: string;
  source_status?: string;
};

export type ScheduleFeed = {
  feed: string;
  status: string;
  age_seconds?: number;
  last_attempt_ok?: boolean;
  rows?: number;
  fetched_at?: string;
};

export type SchedulePayload = {
  airport: string;
  status?: 'live' | 'ok' | 'empty' | 'partial' | 'unverified' | 'stale' | 'unavailable' | 'loading' | 'not_ready';
  fetched_at?: string;
  service_date?: string;
  service_date_verified?: boolean;
  service_date_status?: string;
  normalization_status?: string;
  source?: string | { title?: string; name?: string; url?: string };
  source_url?: string;
  contract?: string;
  services?: ScheduleRow[];
  flights?: ScheduleRow[];
  rows?: OfficialDisplayRow[];
  complete?: boolean;
  message?: string;
  coverage_note?: string;
  refresh_after_seconds?: number;
  refresh_seconds?: number;
  identity_eligible?: boolean;
  boarding_eligible?: boolean;
  feeds?: ScheduleFeed[];
  lookup_only?: boolean;
  schedule_scope?: string;
};

export type OfficialDisplaySchedule = SchedulePayload & {
  contract: 'official-display-schedule-v1';
  airport: 'RCMQ';
  display_only: true;
  event_times_resolved: false;
  rows: OfficialDisplayRow[];
};

/** The result of a search for one flight code on one date. Never stored or shown as a board. */
export type FlightLookupResult = SchedulePayload & {
  contract: 'flight-code-date-lookup-v1';
  lookup_only: true;
  purpose: 'passenger_transport_lookup';
  lookup_scope: { code: string; date: string };
  lookup_status: 'matches' | 'no_match' | 'date_not_in_snapshot' | 'source_unavailable';
  display_only: boolean;
  lookup_truncated?: boolean;
  services: ScheduleRow[];
};

type CodesharePartner = { code: string; airlineCode: string; airline: string };
type CodeshareGroup = { airlineCode: string; airline: string; codes: string[] };
type AirlineNameOf = (record: object) => string;

export const UNKNOWN_AIRLINE = '航空公司未辨識';

// ── Codes and codeshares ──

/**
 * Returns a text, or the `code` of a record, in capitals and half-width characters and without blanks. Does not check
 * whether that is a flight code.
 */
export function canonicalFlightCode(value: unknown): string {
  const code = typeof value === 'object' && value !== null ? (value as { code?: unknown }).code : value;
  return String(code ?? '')
    .normalize('NFKC')
    .toUpperCase()
    .replace(/\s+/g, '');
}

export const isFlightCode = (text: string): boolean => /^[A-Z\d]{2}\d{1,4}[A-Z]?$/.test(text);

const collectFlightCodes = (values: readonly unknown[]): string[] => [
  ...new Set(values.map(canonicalFlightCode).filter(isFlightCode)),
];

const arrayOrEmpty = <Item>(value: readonly Item[] | undefined): readonly Item[] => (Array.isArray(value) ? value : []);

export const flightCodes = (row: ScheduleRow): string[] =>
  collectFlightCodes([
    row.code,
    row.operating_code,
    row.flight_display,
    ...arrayOrEmpty(row.aliases),
    ...arrayOrEmpty(row.related_flights),
    ...arrayOrEmpty(row.codeshares),
  ]);

const operatingCodeOf = (row: ScheduleRow): string =>
  collectFlightCodes([row.operating_code, row.code, row.flight_display])[0] ?? '';

const runtimeAirlineName: AirlineNameOf = (record) => currentRuntime()?.chineseAirlineName?.(record) ?? '';

/** Returns the codeshares of a flight, each with the airline that sells it. */
export function codesharePartners(row: ScheduleRow, nameOf = runtimeAirlineName): CodesharePartner[] {
  const operating = operatingCodeOf(row);
  const partners = new Map<string, Exclude<RelatedFlight, string>>();
  const candidates = [
    ...arrayOrEmpty(row.aliases),
    ...arrayOrEmpty(row.related_flights),
    ...arrayOrEmpty(row.codeshares),
    row.code,
  ];
  for (const candidate of candidates) {
    const code = canonicalFlightCode(candidate);
    if (!isFlightCode(code) || code === operating) continue;
    const airlineFields = typeof candidate === 'object' ? candidate : undefined;
    partners.set(code, { ...partners.get(code), ...airlineFields, code });
  }
  return [...partners].map(([code, { airline, airline_zh }]) => {
    const airlineCode = code.slice(0, 2);
    const name = nameOf({ code, airline_code: airlineCode, airline, airline_zh });
    const knownName = name && name !== UNKNOWN_AIRLINE ? name : undefined;
    return { code, airlineCode, airline: knownName || airline_zh || airline || airlineCode };
  });
}

/** Groups the codeshares by airline, without the operating airline. */
export function codeshareAirlines(row: ScheduleRow, nameOf = runtimeAirlineName): CodeshareGroup[] {
  const iata = row.operator_iata?.toUpperCase() ?? '';
  const operator = /^[A-Z\d]{2}$/.test(iata) ? iata : operatingCodeOf(row).slice(0, 2);
  const groups = new Map<string, CodeshareGroup>();
  for (const { code, airlineCode, airline } of codesharePartners(row, nameOf)) {
    if (airlineCode === operator) continue;
    const group = groups.get(airlineCode) ?? { airlineCode, airline, codes: [] };
    group.codes.push(code);
    groups.set(airlineCode, group);
  }
  return [...groups.values()];
}

export const flightSearchTerms = (row: ScheduleRow, nameOf = runtimeAirlineName): string[] => [
  ...flightCodes(row),
  ...codesharePartners(row, nameOf).flatMap(({ airline, airlineCode }) => [airline, airlineCode]),
];

export function airlineNameMarkup(row: ScheduleRow, nameOf = runtimeAirlineName): string {
  const name = escapeHtml(nameOf(row) || row.operating_airline || row.airline || UNKNOWN_AIRLINE);
  const partnerCount = codeshareAirlines(row, nameOf).length;
  return partnerCount
    ? `${name} <span class="app-flight-codeshare-count" aria-label="另有 ${partnerCount} 家聯營航空公司">+${partnerCount}</span>`
    : name;
}

// ── Flights of a board ──

export const isLookupOnlySchedule = (payload: unknown): boolean => {
  const { lookup_only, contract, schedule_scope } = (payload ?? {}) as Partial<SchedulePayload>;
  return lookup_only === true || contract === 'flight-code-date-lookup-v1' || schedule_scope === 'flight-code-date';
};

/** Only Taichung's board has this contract. */
export const isTaichungBoard = (payload: SchedulePayload | undefined): payload is OfficialDisplaySchedule =>
  payload?.contract === 'official-display-schedule-v1';

/**
 * Returns one row for each flight, although a board can have one for each of its codes. Prefers the operating airline's
 * row, but keeps the position of the flight's first row.
 */
export function uniqueServices(payload: SchedulePayload | undefined): ScheduleRow[] {
  const rowsByFlight = new Map<string, ScheduleRow>();
  const rows = Array.isArray(payload?.services) ? payload.services : arrayOrEmpty(payload?.flights);
  for (const row of rows) {
    const { service_id: id, kind, scheduled, operating_code: operatingCode, code, other, terminal } = row;
    const flightKey = id || [kind, scheduled, operatingCode || code, other, terminal].join('|');
    const isFromOperatingAirline = Boolean(code) && code === operatingCode;
    if (isFromOperatingAirline || !rowsByFlight.has(flightKey)) rowsByFlight.set(flightKey, row);
  }
  return [...rowsByFlight.values()];
}

export function todaysServices(payload: SchedulePayload | undefined, now = pageNow()): ScheduleRow[] {
  if (payload?.service_date_verified === false) return [];
  return uniqueServices(payload).filter((row) => isTodayOrNearNow(row, now));
}

const MAX_LISTED_FLIGHTS = 10;
/** Number of past flights that are shown even if the list is full of upcoming ones. */
const MIN_PAST_FLIGHTS = 3;
/** How long flights remain in the list after their time. */
const MAX_PAST_MS = { completed: 15 * 60_000, notCompleted: 30 * 60_000 };

/**
 * Returns the next flights of one direction, earliest first. `msUntil` returns the time until a flight, or NaN if it
 * has no time.
 */
export function nextFlights(
  rows: readonly ScheduleRow[],
  kind: ScheduleKind,
  msUntil: (row: ScheduleRow) => number,
  maxAheadMs = Infinity,
): ScheduleRow[] {
  const flights = rows
    .filter((row) => flightKind(row) === kind)
    .map((row) => {
      const msUntilFlight = msUntil(row);
      return { row, msUntilFlight, isOverdue: isOverdue(row, msUntilFlight) };
    })
    .filter((flight) => {
      const maxPastMs = flight.row.completed ? MAX_PAST_MS.completed : MAX_PAST_MS.notCompleted;
      const isNearNow = flight.msUntilFlight >= -maxPastMs && flight.msUntilFlight <= maxAheadMs;
      return isNearNow || flight.isOverdue;
    })
    .sort((a, b) => a.msUntilFlight - b.msUntilFlight);

  // Flights that were due a few minutes ago count as upcoming, because they may still be boarding.
  const isUpcomingOrRecentlyOverdue = (flight: (typeof flights)[number]) =>
    flight.msUntilFlight >= 0 || (flight.isOverdue && flight.msUntilFlight >= -MAX_PAST_MS.notCompleted);
  const past = flights.filter((flight) => !isUpcomingOrRecentlyOverdue(flight));
  // At busy hours, past flights would fill the list. Therefore only a few of them are shown. The oldest are left out
  // first, and overdue ones last.
  const upcomingCount = flights.length - past.length;
  const maxPastFlights = Math.max(MIN_PAST_FLIGHTS, MAX_LISTED_FLIGHTS - upcomingCount);
  const leastImportantFirst = [
    ...past.filter((flight) => !flight.isOverdue),
    ...past.filter((flight) => flight.isOverdue),
  ];
  const shownPast = leastImportantFirst.slice(-maxPastFlights);
  return flights
    .filter((flight) => isUpcomingOrRecentlyOverdue(flight) || shownPast.includes(flight))
    .slice(0, MAX_LISTED_FLIGHTS)
    .map(({ row }) => row);
}

export const upcomingServices = (
  payload: SchedulePayload | undefined,
  kind: ScheduleKind,
  now = pageNow(),
): ScheduleRow[] => nextFlights(todaysServices(payload, now), kind, (row) => expectedTimeMs(row) - now);

// ── The source of a board ──

/** Returns the name of the board's source, and an https link to it or an empty text. */
export function scheduleSourceLink(
  payload: SchedulePayload | undefined,
  { label = '機場官方班表', url = '' }: { label?: string; url?: string } = {},
): { label: string; url: string } {
  const source = payload?.source;
  const sourceRecord = typeof source === 'object' ? source : undefined;
  const sourceName = typeof source === 'string' ? source : sourceRecord?.title || sourceRecord?.name || '';
  const sourceUrl = sourceRecord?.url || payload?.source_url || '';
  const isFromTdx = /tdx/i.test([sourceName, sourceUrl, payload?.normalization_status].join('|'));
  if (isFromTdx) {
    const tdxUrl = EXTERNAL_PAGES.transportExchange;
    return { label: '交通部 TDX', url: isHttpsUrl(sourceUrl) ? sourceUrl : tdxUrl };
  }
  const linkUrl = sourceUrl || url;
  return { label: sourceName || label, url: isHttpsUrl(linkUrl) ? linkUrl : '' };
}

const isHttpsUrl = (text: string): boolean => URL.canParse(text) && new URL(text).protocol === 'https:';

// ── Search and order ──

/** Joins all texts of a row that a search covers, in the form that `containsAllWords` expects. */
export function flightSearchText(row: ScheduleRow): string {
  const related = [...arrayOrEmpty(row.codeshares), ...arrayOrEmpty(row.related_flights)].flatMap((flight) =>
    typeof flight === 'object' && flight
      ? [flight.code, flight.airline, flight.airline_en, flight.airline_code]
      : [flight],
  );
  const texts = [
    row.airport_name,
    row.airport_iata,
    row.airport_icao,
    row.code,
    row.operating_code,
    row.flight_display,
    row.airline,
    row.airline_en,
    row.operating_airline,
    row.operating_airline_en,
    row.airline_code,
    row.operator_iata,
    row.airline_display,
    row.other,
    row.other_name,
    row.destination_en,
    row.destination_display,
    row.origin_display,
    row.route_place?.city,
    row.route_place?.airport_name,
    row.route_place?.iata,
    ...arrayOrEmpty(row.aliases),
    ...arrayOrEmpty(row.airlines),
    ...related,
  ];
  return normalizeForSearch(texts.join('|'));
}

/** Whether every word of the query occurs in a text from `flightSearchText`. */
export const containsAllWords = (searchText: string, query: string): boolean =>
  query
    .normalize('NFKC')
    .trim()
    .split(/\s+/)
    .every((term) => searchText.includes(normalizeForSearch(term)));

/** Whether every word of the query occurs in the row's codes, airlines or places. */
export const matchesFlightSearch = (row: ScheduleRow, query: string): boolean =>
  containsAllWords(flightSearchText(row), query);

/**
 * Returns today's departures or arrivals, sorted by time. If it is unknown which rows are today's, returns those of all
 * days.
 */
export function boardRows(
  payload: SchedulePayload | undefined,
  kind: ScheduleKind,
  todaysRows: readonly ScheduleRow[],
  rowsLackDates: boolean,
): ScheduleRow[] {
  const isBoardDayKnown = !rowsLackDates || isTaichungBoard(payload); // Taichung's board has one date for all rows.
  const rows = isBoardDayKnown ? todaysRows : (payload?.flights ?? payload?.services ?? []);
  const rowsOfKind = rows.filter((row) => flightKind(row) === kind);
  return rowsLackDates ? sortByScheduledClock(rowsOfKind) : sortByExpectedTime(rowsOfKind);
}

const AFTER_ALL_CLOCK_TIMES = '99:99';

/** Sorts by date, if there is one, then by scheduled time of day. Rows without a time come last on their date. */
export const sortByScheduledClock = <Row extends ScheduleRow>(rows: readonly Row[]): Row[] => {
  const sortKey = (row: Row) => `${row.date ?? ''} ${row.scheduled_clock || AFTER_ALL_CLOCK_TIMES}`;
  return [...rows].sort((a, b) => {
    if (sortKey(a) === sortKey(b)) return 0;
    return sortKey(a) < sortKey(b) ? -1 : 1;
  });
};

/** Normalizes a flight code that a user typed: "br 0857" becomes BR857. Returns null if it is no flight code. */
export function normalizeFlightCode(text: unknown): string | null {
  const typedCode = canonicalFlightCode(text).replaceAll('-', '');
  const parts = /^([A-Z\d]{2})(\d{1,4})([A-Z]?)$/.exec(typedCode);
  if (!parts) return null;
  const [, airlineCode, flightNumber, suffix] = parts;
  return `${airlineCode}${Number(flightNumber)}${suffix}`; // Number() removes leading zeros.
}
