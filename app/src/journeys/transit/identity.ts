import { escapeHtml } from '../../core/text';
import type { ServiceFields } from './responses';

export type TransitSystemIdentity = {
  /** A key of `transitOperatorNames`, or empty. */
  code: string;
  name: string;
  shortName: string;
  /** URL of the operator's logo, or empty. */
  logo: string;
  /** Paths of an SVG icon of 24 × 24 units. Always one, but the native app expects a list. */
  icon: readonly string[];
};

const transitOperatorNames = {
  TRTC: { name: '臺北捷運', shortName: '北捷' },
  TRA: { name: '臺鐵', shortName: '臺鐵' },
  THSR: { name: '台灣高鐵', shortName: '高鐵' },
  TYMC: { name: '桃園機場捷運', shortName: '機捷' },
  KRTC: { name: '高雄捷運', shortName: '高捷' },
  TMRT: { name: '臺中捷運', shortName: '中捷' },
  NTMC: { name: '新北捷運', shortName: '新北捷運' },
} as const;
export type OperatorCode = keyof typeof transitOperatorNames;

// SVG paths in a square of 24 units.
export const busIconPath = 'M4 17V6a2 2 0 0 1 2-2h12a2 2 0 0 1 2 2v11H4ZM4 10h16M7 17v3m10-3v3M7 14h1m8 0h1';
export const trainIconPath =
  'M8 3h8a3 3 0 0 1 3 3v8a3 3 0 0 1-3 3H8a3 3 0 0 1-3-3V6a3 3 0 0 1 3-3ZM5 10h14M8.5 13.5h.5m6 0h.5M9 17l-2 4m8-4 2 4';

const MODE_NAMES: Readonly<Record<string, string>> = { bus: '公車／客運', metro: '捷運', light_rail: '輕軌' };

function findOperator({ system, operator, route_label, mode }: ServiceFields): OperatorCode | undefined {
  const operatorId = String(system || operator?.id || '').toUpperCase();
  if (Object.hasOwn(transitOperatorNames, operatorId)) return operatorId as OperatorCode;
  const name = operator?.name ?? '';
  const route = route_label ?? '';
  if (mode === 'hsr' || /高鐵/.test(name)) return 'THSR';
  if ((!system && mode === 'rail') || /[臺台](?:鐵|灣鐵路)/.test(name)) return 'TRA';
  if (/桃園.*捷運/.test(name) || /桃園機場捷運/.test(route)) return 'TYMC';
  if (/[臺台]北.*捷運/.test(name) || /文湖線|板南線|松山新店線|中和新蘆線|淡水信義線/.test(route)) return 'TRTC';
  if (/高雄.*捷運/.test(name)) return 'KRTC';
  if (/[臺台]中.*捷運/.test(name)) return 'TMRT';
  return /新北.*捷運/.test(name) ? 'NTMC' : undefined;
}

/** Returns the operator of a ride. The order of the result's fields must stay, because the native app depends on it. */
export function transitSystemIdentity(record: ServiceFields): TransitSystemIdentity {
  const code = findOperator(record);
  const isBus = record.mode === 'bus';
  const icon = [isBus ? busIconPath : trainIconPath];
  if (code) return { code, ...transitOperatorNames[code], logo: `/static/transport-logos/${code}.png`, icon };
  const modeName = MODE_NAMES[record.mode ?? ''] ?? '鐵路';
  return { code: '', name: record.operator?.name || modeName, shortName: isBus ? '公車' : modeName, logo: '', icon };
}

export const isRideLeg = <Leg extends { mode?: string }>(leg: Leg | null | undefined): boolean =>
  Boolean(leg) && !['walk', 'wait', 'transfer'].includes(leg!.mode ?? '');

/** Returns the operators of all rides in order, each once. */
export function rideLines(legs: readonly ServiceFields[]): TransitSystemIdentity[] {
  const operators = new Map<string, TransitSystemIdentity>();
  for (const operator of legs.filter(isRideLeg).map(transitSystemIdentity)) {
    const key = operator.code || operator.shortName;
    if (!operators.has(key)) operators.set(key, operator);
  }
  return [...operators.values()];
}

/**
 * Serialises a value for a data attribute in double quotes. The native app reads the attribute and draws that part of
 * the page itself.
 */
export const jsonAttribute = (value: unknown): string => escapeHtml(JSON.stringify(value));

export const iconMarkup = (path = ''): string =>
  `<svg class="app-transit-glyph" viewBox="0 0 24 24" aria-hidden="true"><path d="${escapeHtml(path)}"/></svg>`;

/** The operator's logo or, if there is none, the icon of a bus or train. */
export const transitMarkMarkup = ({ logo, icon: [iconPath] }: TransitSystemIdentity): string =>
  logo
    ? `<span class="app-transit-mark"><img src="${escapeHtml(logo)}" alt="" width="20" height="20"></span>`
    : iconMarkup(iconPath);

export type IdentityOptions = { time?: string; route?: string; compact?: boolean };

/** A label with the operator's logo and name, and with the route unless it repeats the operator's name. */
export function transitIdentityMarkup(record: ServiceFields, options: IdentityOptions = {}): string {
  const { time = '', route: routeName = record.route_label || record.route_number || '', compact = false } = options;
  const system = transitSystemIdentity(record);
  const isRouteNamedAfterOperator =
    routeName === system.name || (system.code === 'TYMC' && /^(?:桃園)?機場捷運線?$/.test(routeName));
  const route = isRouteNamedAfterOperator ? '' : routeName;
  return (
    `<span class="app-transit-identity" data-transit-identity="${jsonAttribute({ system, time, route })}">` +
    `${transitMarkMarkup(system)}<span class="app-transit-identity-copy"><strong>${escapeHtml(compact ? system.shortName : system.name)}</strong>` +
    `${route && `<span>${escapeHtml(route)}</span>`}</span>${time && `<time>${escapeHtml(time)}</time>`}</span>`
  );
}
