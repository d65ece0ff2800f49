import type { AirportCode } from '../../core/capabilities';
import { ctaIcon } from './page-utilities';

export type PageAirport = { icao: AirportCode };

/** A round button with an icon only. Its name is the tooltip and the text for screen readers. */
export const iconButton = (id: string, name: string, iconName: string, attributes = ''): string =>
  `<button type="button" id="${id}" class="small-icon" title="${name}" aria-label="${name}"${attributes && ` ${attributes}`}>${ctaIcon(iconName)}</button>`;

/** The heading of a panel. It stays in place while the content scrolls. */
export const panelHeading = (title: string, closeId: string, extraMarkup = ''): string =>
  `<header class="panel-heading"><h2>${title}</h2>${extraMarkup}${iconButton(closeId, `關閉${title}`, 'close')}</header>`;

export type SwitchRow = { label: string; attributes: string; noteMarkup?: string; hidden?: boolean };

export const renderSwitchRow = ({ label, attributes, noteMarkup = '', hidden = false }: SwitchRow): string =>
  `<label class="check-row"${hidden ? ' hidden' : ''}><span>${label}${noteMarkup}</span><input type="checkbox" class="switch" checked ${attributes} /></label>`;
