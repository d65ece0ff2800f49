import { formatPublishedTime, isClockText } from '../../core/taipei-time';
import { escapeHtml } from '../../core/text';
import { delayMs, isRescheduled } from '../../flights/flight-day';
import type { ScheduleRow } from '../../flights/schedule-payload';
import { type GateDisplay, gateDisplay, scheduleTimeText } from '../panels/schedule-texts';
import type { BoardingNotice } from './notices';

/** Each flight has two calls: one for boarding, and the final one. */
export type CallPhase = 'final' | 'boarding';

/** The data that the voice service needs to speak a boarding call. */
export type AnnouncementSpec = {
  airport: string;
  code: string;
  airline: string;
  destination: string;
  gate: string;
  stage: CallPhase;
  airline_en?: string;
  destination_en?: string;
  boarding_location_type?: 'lounge' | 'gate';
  lounge?: string;
  lounge_en?: string;
  scheduled_time?: string;
  /** New departure time of a delayed flight. Only set if the call also states the scheduled time. */
  expected_time?: string;
  route_type?: string;
  announcement_version?: string;
  scheduled?: string;
};

/** A boarding notice, or a schedule row. Schedule rows have no stage. */
export type AnnouncementRow = ScheduleRow &
  Partial<Pick<BoardingNotice, 'key' | 'announcement_key' | 'stage'>> & {
    scheduled_time?: string;
    gate_status?: string;
  };

export type Announcement = {
  spec: AnnouncementSpec;
  chineseText: string;
  airline: string;
  /** The destination in Chinese. */
  other_name: string;
  gate: string;
  displayGate: GateDisplay;
};

/**
 * Fields of a schedule row, or of its `announcement_spec`, as the server sends them. Any of them may be missing or of
 * another type.
 */
type Fields = { readonly [name: string]: unknown };

const MAX_TEXT_LENGTH = 240;

const textOf = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : '';

// ── Fields of a notice ──

/** Returns the call for this stage of a notice. From ten minutes before the departure, that is the final call. */
export function announcementPhase({ stage }: { readonly stage?: unknown }): CallPhase {
  const isTenMinuteReminder = stage === 'ten';
  return stage === 'final' || isTenMinuteReminder ? 'final' : 'boarding';
}

export const announcementKey = ({ announcement_key, key }: AnnouncementRow): string => announcement_key || key || '';

const announcementAirport = ({ airport, announcement_spec }: AnnouncementRow): string =>
  airport || announcement_spec?.airport || globalThis.document?.body?.dataset['airport'] || 'RCTP';

const FLIGHT_NUMBER = /^(?:(?:[A-Z][A-Z\d]|\d[A-Z]|[A-Z]{3})(\d{1,4})[A-Z]?|(\d{1,4}))$/;

const withoutHyphens = (code: string): string => code.replaceAll('-', '');

/** Returns the digits of a flight code, such as 0100 for CI-0100. Empty if the code is invalid. */
export function flightNumberDigits(code: string): string {
  const match = FLIGHT_NUMBER.exec(withoutHyphens(code));
  return match?.[1] ?? match?.[2] ?? '';
}

// ── Request to the voice service ──

/**
 * Builds the boarding call of a flight. Throws if the notice lacks something that its airport requires, so check
 * `isAnnouncementEligible` first.
 */
export function buildAnnouncement(row: AnnouncementRow): Announcement {
  const mergedRow = mergeRowWithSpec(row);
  const atLounge = mergedRow['boarding_location_type'] === 'lounge';
  const spec: AnnouncementSpec = {
    airport: announcementAirport(row),
    code: textOf(mergedRow['code']),
    airline: textOf(mergedRow['airline']),
    destination: textOf(mergedRow['destination']),
    gate: atLounge ? '' : textOf(mergedRow['gate']),
    stage: announcementPhase(mergedRow),
    airline_en: textOf(mergedRow['airline_en']),
    destination_en: textOf(mergedRow['destination_en']),
  };
  if (atLounge) {
    spec.boarding_location_type = 'lounge';
    spec.lounge = textOf(mergedRow['lounge']);
    spec.lounge_en = textOf(mergedRow['lounge_en']);
  }
  Object.assign(spec, airportSpecificFields(row, mergedRow));
  if (spec.scheduled_time && isRescheduled(row) && delayMs(row) > 0) spec.expected_time = formatClock(row.estimated);
  return {
    spec,
    chineseText: announcementChineseText(spec),
    airline: airlineName(spec),
    other_name: spec.destination,
    gate: spec.gate,
    displayGate: gateDisplay(row),
  };
}

/** Returns the row with the fields of its `announcement_spec`. They replace those of the row, except for the stage. */
function mergeRowWithSpec(row: AnnouncementRow): Fields {
  const specFields: Fields = row.announcement_spec ?? {};
  return {
    ...row,
    ...specFields,
    destination: specFields['destination'] || row.other_name,
    stage: row.stage || specFields['stage'],
  };
}

/**
 * Returns the announcement fields that only the row's airport has, or for which it has its own rules. Throws if a
 * required one is missing. `sharedFields` are the fields of announcements at all airports.
 */
function airportSpecificFields(row: AnnouncementRow, sharedFields: Fields): Partial<AnnouncementSpec> {
  switch (announcementAirport(row)) {
    case 'RCKH':
      return { scheduled_time: requireKaohsiungDepartureTime(sharedFields) };
    case 'RCSS':
      return { ...songshanSpecFields(row), ...hanedaNames(sharedFields['destination']) };
    default:
      return {};
  }
}

function requireKaohsiungDepartureTime(row: Fields): string {
  const time = textOf(row['scheduled_time']) || formatClock(row['scheduled']);
  if (!isClockText(time)) throw new Error('高雄廣播需要表訂起飛時間（24 小時制）');
  return time;
}

const formatClock = (scheduled: unknown): string => formatPublishedTime(textOf(scheduled));

// ── Songshan ──

const ROUTE_TYPES = new Map([
  ['domestic', 'domestic'],
  ['international', 'international'],
  ['cross_strait', 'international'],
  ['cross-strait', 'international'],
]);
const ROUTE_TYPE_OF_TERMINAL = new Map([
  ['T1', 'international'],
  ['T2', 'domestic'],
]);
const WAITING_AREA = { lounge: '內候機室', lounge_en: 'waiting area' };
const HANEDA = {
  names: ['羽田', '東京羽田', '東京(羽田)', '東京（羽田）'],
  spoken: { destination: '東京（羽田）', destination_en: 'Tokyo (Haneda)' },
};

function songshanSpecFields(row: AnnouncementRow): Partial<AnnouncementSpec> {
  const { scheduled } = row;
  const rowFields: Fields = row;
  const specFields: Fields = row.announcement_spec ?? {};
  const fieldOf = (name: string): unknown => rowFields[name] || specFields[name];
  const scheduled_time = requireSongshanDepartureTime(fieldOf('scheduled'), fieldOf('scheduled_time'));
  const route_type = requireSongshanRouteType(textOf(fieldOf('route_type')), textOf(fieldOf('terminal')));
  const stage = announcementPhase(row);
  // Only the final call of a domestic flight sends its passengers to the gate. The spec's gate wins over the row's.
  const isGateCalled = stage === 'final' && route_type === 'domestic';
  const gate = isGateCalled ? songshanGate({ ...rowFields, ...specFields }) : '';
  const hasDate = typeof scheduled === 'string' && /^\d{4}-\d{2}-\d{2}T/.test(scheduled);
  return {
    stage,
    scheduled_time,
    route_type,
    announcement_version: 'songshan-pa-v2',
    scheduled: hasDate ? scheduled : undefined,
    ...songshanBoardingPlace(gate),
  };
}

const songshanBoardingPlace = (gate: string): Partial<AnnouncementSpec> =>
  gate
    ? { gate, boarding_location_type: 'gate', lounge: undefined, lounge_en: undefined }
    : { gate, boarding_location_type: 'lounge', ...WAITING_AREA };

/** `scheduledAt` has a date, `timeOfDay` has none. */
function requireSongshanDepartureTime(scheduledAt: unknown, timeOfDay: unknown): string {
  const time = scheduledAt ? formatClock(scheduledAt) : textOf(timeOfDay);
  if (scheduledAt && !time) throw new Error('松山廣播需要有效表訂起飛時間');
  if (!isClockText(time)) throw new Error('松山廣播需要表訂起飛時間');
  return time;
}

function requireSongshanRouteType(name: string, terminal: string): string {
  const routeType = name ? ROUTE_TYPES.get(name) : ROUTE_TYPE_OF_TERMINAL.get(terminal);
  if (!routeType) throw new Error('松山廣播需要國內線或國際線');
  return routeType;
}

/** Returns the spoken names of Haneda, which schedules write in several ways. Empty for other destinations. */
const hanedaNames = (destination: unknown): Partial<AnnouncementSpec> =>
  HANEDA.names.includes(textOf(destination)) ? HANEDA.spoken : {};

/**
 * Returns the gate, or an empty text if the airport has not provided a valid one. Without a `gate_status`, the gate
 * counts as provided.
 */
function songshanGate({ gate, gate_status }: Fields): string {
  if (gate_status && gate_status !== 'provided') return '';
  const name = textOf(gate).normalize('NFKC').trim().toUpperCase();
  return /^\d{1,3}[A-Z]?$/.test(name) && Number.parseInt(name, 10) > 0 ? name : '';
}

// ── Chinese text ──

const ANA = 'ANA 全日本空輸';
const ANA_NAMES = ['全日空', '全日空航空公司', '全日本空輸', '全日本空輸航空公司', ANA];

/** Returns the airline's name. ANA has several names in the schedules, but is always announced by the same one. */
export const airlineName = ({ code, airline }: Pick<AnnouncementSpec, 'code' | 'airline'>): string =>
  /^NH-?\d/i.test(code) || ANA_NAMES.includes(airline) ? ANA : airline;

/** Returns the airline's name with 航空公司 at its end. Short names such as 台灣虎航 stay, because 航 stands for that. */
function airlineCompanyName(spec: AnnouncementSpec): string {
  const name = airlineName(spec);
  if (name === ANA) return name;
  const baseName = name.replace(/航空(?:公司)?$/, '');
  const isShortName = baseName.endsWith('航') || baseName.endsWith('空');
  if (isShortName) return baseName;
  return name.endsWith('公司') ? name : `${baseName}航空公司`;
}

function boardingLocationText({ airport, boarding_location_type, lounge = '', gate }: AnnouncementSpec): string {
  if (boarding_location_type === 'lounge') {
    const isCompleteName = lounge === '' || lounge.endsWith('候機室');
    return isCompleteName ? lounge : `${lounge}候機室`;
  }
  if (!gate) return '';
  return airport === 'RCSS' ? `第 ${gate} 號門` : `${gate}號門`;
}

function spokenTime(time: string | undefined): string {
  if (!isClockText(time)) return '';
  const [hour, minute] = time.split(':');
  return `${Number(hour)}點${minute}分`;
}

/**
 * Returns the spoken departure time, and for a delayed flight also the new one. Otherwise its passengers would think
 * that it has left.
 */
function departureTimeText({ scheduled_time, expected_time }: AnnouncementSpec): string {
  const scheduled = spokenTime(scheduled_time);
  const expected = spokenTime(expected_time);
  return scheduled && expected ? `原訂${scheduled}，延至${expected}` : scheduled;
}

const isSpeakable = (text: unknown): boolean =>
  typeof text === 'string' && text.length > 0 && text.length <= MAX_TEXT_LENGTH;

/** Returns the Chinese text of the boarding call, or an empty text if required data are missing. */
export function announcementChineseText(spec: AnnouncementSpec): string {
  const { airport, code, airline, destination } = spec;
  if (![code, airline, destination].every(isSpeakable)) return '';
  const digits = flightNumberDigits(code);
  const place = boardingLocationText(spec);
  const time = departureTimeText(spec);
  const statesTime = airport === 'RCSS' || airport === 'RCKH';
  if (!digits || !place || (statesTime && !time)) return '';

  if (airport === 'RCSS') {
    return `搭乘${airlineName(spec)}${withoutHyphens(code)}班機，${time}往${destination}旅客，請至${place}登機。`;
  }
  const departure = statesTime ? `，${time}` : '';
  const flight = `搭乘${airlineCompanyName(spec)}${digits}班機${departure}往${destination}旅客`;
  return spec.stage === 'final' ? `最後登機廣播，${flight}，請立刻由${place}登機。` : `${flight}，請由${place}登機。`;
}

// ── Eligibility ──

/** Whether the flight may be announced, and has all data for the Chinese and the English call. */
export function isAnnouncementEligible(row: AnnouncementRow | null | undefined): boolean {
  if (!row || row.is_cargo === true || row.boarding_eligible === false || row.operator_status === 'unresolved') {
    return false;
  }
  const fields = findAnnouncementFields(row);
  return fields !== undefined && hasRequiredFields(fields);
}

/**
 * Returns the announcement's fields: those of the `announcement_spec` or, without one, those of the row. Returns
 * undefined if a field that this airport requires is missing.
 */
function findAnnouncementFields(row: AnnouncementRow): Fields | undefined {
  const source: Fields = row.announcement_spec ?? row;
  const sharedFields = { ...source, destination: source['destination'] || source['other_name'] };
  try {
    return { ...sharedFields, ...airportSpecificFields(row, sharedFields) };
  } catch {
    return undefined;
  }
}

function hasRequiredFields(fields: Fields): boolean {
  const locationFields = fields['boarding_location_type'] === 'lounge' ? ['lounge', 'lounge_en'] : ['gate'];
  const required = ['airline', 'airline_en', 'destination', 'destination_en', ...locationFields];
  return flightNumberDigits(textOf(fields['code'])) !== '' && required.every((name) => Boolean(fields[name]));
}

// ── Panel ──

export const announcementStageName = ({ stage }: Pick<AnnouncementSpec, 'stage'>): string =>
  stage === 'final' ? '最後登機' : '一般登機';

/**
 * Returns the scheduled departure time, and for a rescheduled flight also the expected one. Otherwise a delayed flight
 * would seem to have left.
 */
export function announcementScheduledLabel(row: AnnouncementRow): string {
  const time = [formatClock(row.scheduled), row.scheduled_time].find(isClockText);
  const expected = isRescheduled(row) ? `，預計 ${scheduleTimeText(row.estimated)}` : '';
  return time ? `表訂 ${time}${expected}` : '表訂時間未提供';
}

export function announcementDestinationMarkup(row: ScheduleRow, spec: Partial<AnnouncementSpec>): string {
  const place = row.route_place?.city || spec.destination || '目的地未提供';
  return `<span class="route-place"><span class="route-direction">前往</span>${escapeHtml(place)}</span>`;
}
