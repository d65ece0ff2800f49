import { EXTERNAL_MAP_ORIGIN } from '../../core/sources';
import { escapeHtml } from '../../core/text';
import { busIconPath, iconMarkup, trainIconPath } from '../../journeys/transit/identity';
import type { GuideSource } from './guide-types';

// Each icon is a single path in a square of 24 × 24. The native app draws the icons itself, and supports nothing else.
const CAR = 'M4 17v-5l2.2-5h11.6L20 12v5H4ZM4 12h16M6 17v2.5M18 17v2.5M7.5 14.5h1m7 0h1';
const ICONS = {
  check: 'm5 12.5 4.5 4.5L19 7.5',
  train: trainIconPath,
  bus: busIconPath,
  parking:
    'M7 4h10a3 3 0 0 1 3 3v10a3 3 0 0 1-3 3H7a3 3 0 0 1-3-3V7a3 3 0 0 1 3-3ZM10 16.5V8h2.8a2.6 2.6 0 0 1 0 5.2H10',
  driving: CAR,
  car: `${CAR}M9.5 7V4h5v3`,
  chevron: 'm9.5 6 6 6-6 6',
  external: 'M14 4h6v6M20 4l-9 9M18 14v4a2 2 0 0 1-2 2H6a2 2 0 0 1-2-2V8a2 2 0 0 1 2-2h4',
  map: 'm3 6 6-2 6 2 6-2v14l-6 2-6-2-6 2V6ZM9 4v14m6-12v14',
};

export const transportIcon = (name: string): string =>
  iconMarkup(Object.hasOwn(ICONS, name) ? ICONS[name as keyof typeof ICONS] : ICONS.bus);

export const transportButton = (action: string, content: string, attributes = ''): string =>
  `<button type="button" data-transport-action="${action}"${attributes && ` ${attributes}`}>${content}</button>`;

/** A link that the page opens in the browser, outside the app. */
export const transportSourceLink = ({ label, url }: GuideSource): string =>
  `<a class="app-transport-source" href="${escapeHtml(url)}" data-transport-external>${escapeHtml(label)}${transportIcon('external')}</a>`;

export const DESTINATION_FIELD_ID = 'app-transport-destination';
export const MAX_DESTINATION_LENGTH = 160;

/** The label needs an id, so that the field and the typed text are kept when the page is redrawn. */
export const destinationFieldMarkup = (placeholder: string, value = ''): string =>
  `<label id="${DESTINATION_FIELD_ID}-field" class="app-transport-field"><span>目的地</span><input id="${DESTINATION_FIELD_ID}" type="text" maxlength="${MAX_DESTINATION_LENGTH}" autocomplete="off" placeholder="${placeholder}" aria-describedby="app-transport-error" value="${escapeHtml(value)}"></label>`;

/** Returns the link that opens a map app. */
export const externalMapURL = (kind: 'dir' | 'search', query: Record<string, string>): string =>
  `${EXTERNAL_MAP_ORIGIN}/maps/${kind}/?${new URLSearchParams({ api: '1', ...query })}`;
