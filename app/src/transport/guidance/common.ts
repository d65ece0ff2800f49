import { escapeHtml } from '../../core/text';
import { stripStationSystem } from '../../journeys/transit/stations';
import { createGeolocation, getLocationSettings, type PositionFix } from '../../runtime/location/device-location';
import { aheadOfDeviceMs } from '../../runtime/requests/page-clock';
import { currentRuntime } from '../../runtime/runtime-object';
import { createPanelDialog, sheetHeadingMarkup } from '../../runtime/sheets/panel-dialog';
import './guidance.css';

/** What the rail guidance and the mixed one share on the page. */

export const WATCH_OPTIONS = { timeout: 10_000 };

export const currentOwner = (): string => currentRuntime()?.guidanceOwner || 'guest';
export const pageLocationSettings = () => currentRuntime()?.location ?? getLocationSettings();
export const pageGeolocation = () => currentRuntime()?.geolocation ?? createGeolocation();

/** As it arrives: the device's clock may be wrong by minutes, and all that a guidance notes goes by the page's. */
export const datedByPage = (fix: PositionFix): PositionFix => ({
  ...fix,
  timestamp: fix.timestamp + aheadOfDeviceMs(),
});

export const announceChange = (): void => void document.dispatchEvent(new Event('airport-guidance-change'));
export const announceLocation = (): void => void document.dispatchEvent(new Event('airport-guidance-location'));

/** Markup, or the outcome of a condition that failed. */
type Part = string | false | null | undefined;

export const joined = (...parts: Part[]): string => parts.filter(Boolean).join('');

/** A line that is read out when it comes; none for no text. */
export const statusLine = (text: string | undefined, className = 'app-setting-note'): string =>
  text ? `<p class="${className}" role="status">${escapeHtml(text)}</p>` : '';

export const alertLine = (text: string, className = ''): string =>
  `<p${className && ` class="${className}"`} role="alert">${escapeHtml(text)}</p>`;

export const actionRow = (...buttons: Part[]): string =>
  `<div class="app-transport-actions">${joined(...buttons)}</div>`;

export const stopLabel = ({ id, name }: { id: string; name?: string }): string =>
  `${name || stripStationSystem(id)} · ${stripStationSystem(id)}`;

export type CorrectionOption = { action: string; label: string; index?: number };

/** `attribute` is the data attribute in which the guidance's buttons name their action. */
type CorrectionDialogOptions = { id: string; titleId: string; attribute: string; closeAction: string };

/** The sheet in which one tap puts a guidance right. */
export function createCorrectionDialog({ id, titleId, attribute, closeAction }: CorrectionDialogOptions) {
  const sheet = createPanelDialog({ id, className: 'app-guidance-dialog' });
  sheet.dialog.setAttribute('aria-labelledby', titleId);

  function open(title: string, options: readonly CorrectionOption[]): void {
    const rows = options.map(
      ({ action, label, index }) =>
        `<button type="button" class="app-dropdown-option" ${attribute}="${action}"${index === undefined ? '' : ` data-index="${index}"`}>${escapeHtml(label)}</button>`,
    );
    const heading = sheetHeadingMarkup(titleId, title, `${attribute}="${closeAction}" aria-label="關閉"`);
    sheet.panel.innerHTML = `${heading}<div class="app-dropdown-options">${rows.join('')}</div>`;
    sheet.dialog.showModal();
  }

  return {
    ...sheet,
    open,
    openStations: (title: string, stops: readonly { id: string; name?: string }[]) =>
      open(
        title,
        stops.map((stop, index) => ({ action: 'set-station', label: stopLabel(stop), index })),
      ),
  };
}
