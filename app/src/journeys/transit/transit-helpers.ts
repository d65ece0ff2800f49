import { OFFICIAL_PAGES } from '../../core/sources';
import { taipeiTimeFormat } from '../../core/taipei-time';
import { escapeHtml } from '../../core/text';
import type { GeoPoint } from '../../flights/geo-helpers';
import type { ScheduleRow } from '../../flights/schedule-payload';
import { type TransitSystemIdentity, transitSystemIdentity } from './identity';

// ── Rail systems and their stations ──

export const transitOperatorNames = {
  TRTC: { name: '臺北捷運', shortName: '北捷' },
  TRA: { name: '臺鐵', shortName: '臺鐵' },
  THSR: { name: '台灣高鐵', shortName: '高鐵' },
  TYMC: { name: '桃園機場捷運', shortName: '機捷' },
  KRTC: { name: '高雄捷運', shortName: '高捷' },
  TMRT: { name: '臺中捷運', shortName: '中捷' },
  NTMC: { name: '新北捷運', shortName: '新北捷運' },
} as const;

/** The airports with rail guidance. */
export const metroGuidanceAirports: readonly string[] = ['RCTP', 'RCSS', 'RCKH'];

export const airportMetroStations: Readonly<Record<string, readonly string[]>> = {
  RCTP: ['TYMC:A12', 'TYMC:A13'],
  RCSS: ['TRTC:BR13'],
  RCKH: ['KRTC:R4'],
};

/** TYMC:A12 is station A12 of the airport metro. */
const STATION_ID = /^(?:TYMC|TRTC|KRTC):[\w-]{1,30}$/;

export const isStationId = (value: unknown): value is string => typeof value === 'string' && STATION_ID.test(value);

export const stripStationSystem = (id: unknown): string => String(id ?? '').replace(/^(?:TYMC|TRTC|KRTC):/, '');

export const isAirportSystemStation = (airport: string, id: string): boolean =>
  (airport === 'RCKH' ? /^KRTC:/ : /^(?:TYMC|TRTC):/).test(id);

/** Orders stations that are equally far away. */
export const stationIdText = (station: { id?: unknown } | null | undefined): string => String(station?.id ?? '');

export type TransitPattern = { id: string; stations: readonly string[] };
export type BoardedPattern<Pattern> = Pattern & { station: string; alighting: string };

/** The services on which one can ride from a station, to the alighting station if that is given. */
export function patternsFromStation<Pattern extends Partial<TransitPattern>>(
  catalog: { patterns?: readonly Pattern[] } | null | undefined,
  station: string,
  alighting?: string | null,
): BoardedPattern<Pattern>[] {
  const boarded: BoardedPattern<Pattern>[] = [];
  for (const pattern of catalog?.patterns ?? []) {
    const { id, stations } = pattern;
    if (typeof id !== 'string' || !Array.isArray(stations)) continue;
    const start = stations.indexOf(station);
    const end = alighting || stations[stations.length - 1];
    if (start >= 0 && stations.indexOf(end, start + 1) > start) boarded.push({ ...pattern, station, alighting: end });
  }
  return boarded;
}

// ── Rail guidance ──

export const guidancePhases = ['approach', 'waiting', 'riding', 'transfer', 'walking', 'complete'] as const;

export type GuidanceState<Context extends object = Record<string, unknown>> = {
  context: Context;
  phase: (typeof guidancePhases)[number];
  automatic: boolean;
  locationStatus: string;
  candidate: boolean;
  evidence: unknown[];
  lastPosition?: GeoPoint & Record<string, unknown>;
  direction: string;
  directionAt?: number;
  manualStopIndex: number;
  progressBasis: string;
};

export const createGuidanceState = <Context extends object>(context: Context): GuidanceState<Context> => ({
  context: { ...context },
  phase: 'approach',
  automatic: false,
  locationStatus: 'off',
  candidate: false,
  evidence: [],
  lastPosition: undefined,
  direction: 'unknown',
  directionAt: undefined,
  manualStopIndex: 0,
  progressBasis: 'manual',
});

// ── Times of the transit service ──

const MOST_BEHIND_MS = 180_000;
const MOST_AHEAD_MS = 60_000;
const USABLE_TIMINGS: readonly unknown[] = ['available', 'reference', 'live'];

type TimedPayload = { streams?: { timing?: { fresh_until?: unknown; source_status?: unknown } } };

/** Whether departure times are too old to be shown as times. `serverTime` counts seconds, `now` milliseconds. */
export function isTimingStale(
  payload: TimedPayload | null | undefined,
  serverTime: unknown,
  now = Date.now(),
): boolean {
  const timing = payload?.streams?.timing;
  if (timing) {
    const { fresh_until: until, source_status: status } = timing;
    return !(typeof until === 'number' && until * 1000 > now && USABLE_TIMINGS.includes(status));
  }
  const age = typeof serverTime === 'number' ? now - serverTime * 1000 : Number.NaN;
  return !(age <= MOST_BEHIND_MS && age >= -MOST_AHEAD_MS);
}

/** The Taipei clock at an instant in seconds since 1970. */
export const formatEpochClock = (seconds: unknown): string =>
  typeof seconds === 'number' && Number.isFinite(seconds) ? taipeiTimeFormat.format(seconds * 1000) : '時間未提供';

// ── Road route previews ──

/** By the `status`, `error` or error `code` of an answer. */
export const routePreviewErrorTexts: Readonly<Record<string, string>> = {
  outside_coverage: '所選位置超出目前測試範圍，請使用外部地圖。',
  too_far: '起訖點超出目前測試距離，請使用外部地圖。',
  no_route: '目前找不到可用道路路線。',
  engine_unavailable: '路線預覽服務尚未就緒，請稍後重試或使用外部地圖。',
  busy: '路線服務忙碌，請稍後再試。',
};

export const walkingManeuverKinds = [
  'turn_left',
  'turn_right',
  'slight_left',
  'slight_right',
  'sharp_left',
  'sharp_right',
  'keep_left',
  'keep_right',
  'arrive',
] as const;

// ── Rides as marks ──

/** A bus in a square of 24 units. */
export const busIconPath = 'M4 17V6a2 2 0 0 1 2-2h12a2 2 0 0 1 2 2v11H4ZM4 10h16M7 17v3m10-3v3M7 14h1m8 0h1';

type Leg = { mode?: string };

export const isRideLeg = (leg: Leg | null | undefined): leg is Leg =>
  Boolean(leg) && !['walk', 'wait', 'transfer'].includes(leg!.mode ?? '');

/** Who carries the traveller, in order and each once. */
export function rideLines(legs: readonly Leg[]): TransitSystemIdentity[] {
  const lines = new Map<string, TransitSystemIdentity>();
  for (const identity of legs.filter(isRideLeg).map(transitSystemIdentity)) {
    const key = identity.code || identity.shortName;
    if (!lines.has(key)) lines.set(key, identity);
  }
  return [...lines.values()];
}

/** As `escapeHtml`, but the apostrophe stays. For text and for attributes in double quotes. */
export const escapeText = (value: unknown): string => escapeHtml(value).replaceAll('&#39;', "'");

export function transitMarkMarkup({ logo, icon }: TransitSystemIdentity): string {
  if (logo)
    return `<span class="app-transit-mark"><img src="${escapeText(logo)}" alt="" width="20" height="20"></span>`;
  const path = icon[0] ? `<path d="${escapeText(icon[0])}"/>` : '';
  return `<svg class="app-transit-glyph" viewBox="0 0 24 24" aria-hidden="true">${path}</svg>`;
}

// ── Arrivals ──

/** The operators' official pages, and the floor of the belts where one is the rule. */
export const baggageGuideLinks: Readonly<Record<string, { url: string; floor?: string; internationalFloor?: string }>> =
  {
    RCTP: { url: OFFICIAL_PAGES.RCTP, floor: '1F' },
    RCSS: { url: OFFICIAL_PAGES.RCSS },
    RCKH: { url: OFFICIAL_PAGES.RCKH, internationalFloor: '1F' },
    RCMQ: { url: OFFICIAL_PAGES.RCMQ },
  };

const NAMED_TERMINALS: Readonly<Record<string, string>> = { DOM: '國內線航廈', INT: '國際線航廈' };

export function terminalDisplayName(row: Pick<ScheduleRow, 'terminal'>): string {
  const terminal = (row.terminal ?? '').trim();
  const number = /^T?([12])$/.exec(terminal)?.[1];
  if (number) return `第${number}航廈`;
  return (Object.hasOwn(NAMED_TERMINALS, terminal) && NAMED_TERMINALS[terminal]) || terminal || '航廈尚未公告';
}
