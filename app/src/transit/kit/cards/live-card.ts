import { escapeHtml, safeLink } from '../../../core/text';
import { morphHTML } from '../../../runtime/page/morph-html';
import { showDetail } from '../../../runtime/page/panel-registry';
import { detailCloseButton, resetDetailCard } from '../../../scene/selection/detail-card';
import './transit.css';

/** Empties the page's card, and shows it in place of the tool panels. */
export function openTransitCard(): void {
  resetDetailCard();
  showDetail();
}

export const isCardShown = (): boolean => document.getElementById('detail')?.hidden === false;

/** Writes the card anew, after its close button; scroll position, focus and an unfolded note stay. `buttons` go by their ids. */
export function renderTransitCard(markup: string, buttons: Readonly<Record<string, () => void>>): void {
  const detail = document.getElementById('detail');
  if (!detail) return;
  const isUnfolded = detail.querySelector('details[open]') !== null;
  morphHTML(detail, detailCloseButton() + (isUnfolded ? markup.replace('<details', '<details open') : markup));
  for (const [id, press] of Object.entries(buttons)) {
    const button = detail.querySelector<HTMLElement>(`#${id}`);
    if (button) button.onclick = press; // the button may be last second's
  }
}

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
