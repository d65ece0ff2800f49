import { escapeHtml, safeLink } from '../../../core/text';
import './transit.css';

/** Returns a link that opens in a new tab, or only its text if the address is not http or https. */
export function externalLink(url: unknown, text: string, className = ''): string {
  const href = safeLink(url);
  if (!href) return `<span class="${className}">${escapeHtml(text)}</span>`;
  return `<a class="${className}" href="${escapeHtml(href)}" target="_blank" rel="noopener noreferrer">${escapeHtml(text)} ↗</a>`;
}

/** Calls `press` with the value of `attribute` when a row with this attribute is clicked. Rows may be added later. */
export function onRowPressed(list: Element | null, attribute: string, press: (value: string) => void): void {
  list?.addEventListener('click', ({ target }) => {
    const value = (target as Element).closest(`[${attribute}]`)?.getAttribute(attribute);
    if (typeof value === 'string') press(value);
  });
}

type StationRow = { attribute: string; id: string; code: string; name: string; note: string; icon?: string };

/** Returns a station's row for the list of a panel. `attribute` is the HTML attribute that holds the station's id. */
export const stationRowMarkup = ({ attribute, id, code, name, note, icon = '' }: StationRow): string =>
  `<button type="button" class="metro-station-row" ${attribute}="${escapeHtml(id)}"><b>${escapeHtml(code)}</b><span>${escapeHtml(name)}<small>${escapeHtml(note)}</small></span>${icon}</button>`;
