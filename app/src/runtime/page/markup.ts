import type { AirportCode } from '../../core/capabilities';
import { ctaIcon } from './page-utilities';

export type PageAirport = { icao: AirportCode };
export const icon = ctaIcon;

/** A round button without words; its name is read aloud and shown by a pointer that rests on it. */
export const iconButton = (id: string, name: string, iconName: string, attributes = ''): string =>
  `<button type="button" id="${id}" class="small-icon" title="${name}" aria-label="${name}"${attributes && ` ${attributes}`}>${icon(iconName)}</button>`;

/** The heading that stays in place while the panel's content scrolls below it. */
export const panelHeading = (title: string, closeId: string, more = ''): string =>
  `<header class="panel-heading"><h2>${title}</h2>${more}${iconButton(closeId, `關閉${title}`, 'close')}</header>`;

export type CheckRow = { label: string; attributes: string; note?: string; hidden?: boolean };

export const checkRow = ({ label, attributes, note = '', hidden = false }: CheckRow): string =>
  `<label class="check-row"${hidden ? ' hidden' : ''}><span>${label}${note}</span><input type="checkbox" class="switch" checked ${attributes} /></label>`;
