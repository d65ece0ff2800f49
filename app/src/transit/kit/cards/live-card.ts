import { escapeHtml, safeLink } from '../../../core/text';
import './transit.css';

/** A link that opens a new tab. An address that is not http or https leaves only the text. */
export function outsideLink(url: unknown, text: string, className = ''): string {
  const href = safeLink(url);
  if (!href) return `<span class="${className}">${escapeHtml(text)}</span>`;
  return `<a class="${className}" href="${escapeHtml(href)}" target="_blank" rel="noopener noreferrer">${escapeHtml(text)} ↗</a>`;
}

/** Calls back with the value of `attribute` when a row that has it is pressed; the rows may come and go. */
export function onRowPressed(list: Element | null, attribute: string, press: (value: string) => void): void {
  list?.addEventListener('click', ({ target }) => {
    const value = (target as Element).closest(`[${attribute}]`)?.getAttribute(attribute);
    if (typeof value === 'string') press(value);
  });
}

type StationRow = { attribute: string; id: string; code: string; name: string; note: string; icon?: string };

/** A station or stop in a panel's list; `attribute` carries its id. */
export const stationRowMarkup = ({ attribute, id, code, name, note, icon = '' }: StationRow): string =>
  `<button type="button" class="metro-station-row" ${attribute}="${escapeHtml(id)}"><b>${escapeHtml(code)}</b><span>${escapeHtml(name)}<small>${escapeHtml(note)}</small></span>${icon}</button>`;
