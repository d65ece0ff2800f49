import { asRecord } from '../../core/readers';
import { escapeHtml } from '../../core/text';
import { stripStationSystem } from '../../journeys/transit/stations';
import { createGeolocation, getLocationSettings, type PositionFix } from '../../runtime/location/device-location';
import { aheadOfDeviceMs } from '../../runtime/requests/page-clock';
import { currentRuntime } from '../../runtime/runtime-object';
import { createPanelDialog, sheetHeadingMarkup } from '../../runtime/sheets/panel-dialog';
import './guidance.css';

/** Helpers for both kinds of guidance: for metro trips, and for journeys with several means of transport. */

export const WATCH_OPTIONS = { timeout: 10_000 };

export const currentUserId = (): string => currentRuntime()?.guidanceOwner || 'guest';
export const pageLocationSettings = () => currentRuntime()?.location ?? getLocationSettings();
export const pageGeolocation = () => currentRuntime()?.geolocation ?? createGeolocation();

/** Reads the user id from the event "airport-member-scope-changed", which reports the signed-in account. */
export function readUserChange(event: Event): { userId: string; isFirstReport: boolean } {
  const { owner, scope, initial } = asRecord((event as CustomEvent).detail);
  return { userId: String(owner || scope || 'guest'), isFirstReport: initial === true };
}

/**
 * Converts the timestamp of a position from the device's clock to the server's time. The device's clock may be wrong by
 * minutes.
 */
export const withPageClockTime = (fix: PositionFix): PositionFix => ({
  ...fix,
  timestamp: fix.timestamp + aheadOfDeviceMs(),
});

export const announceGuidanceChange = (): void => void document.dispatchEvent(new Event('airport-guidance-change'));
export const announceReliableFix = (): void => void document.dispatchEvent(new Event('airport-guidance-location'));

/** Markup, or a falsy value from `condition && markup`. */
type OptionalMarkup = string | false | null | undefined;

export const joinMarkup = (...parts: OptionalMarkup[]): string => parts.filter(Boolean).join('');

/** A paragraph that screen readers announce. Returns an empty string if there is no text. */
export const statusLine = (text: string | undefined, className = 'app-setting-note'): string =>
  text ? `<p class="${className}" role="status">${escapeHtml(text)}</p>` : '';

export const alertLine = (text: string, className = ''): string =>
  `<p${className && ` class="${className}"`} role="alert">${escapeHtml(text)}</p>`;

export const actionRow = (...buttons: OptionalMarkup[]): string =>
  `<div class="app-transport-actions">${joinMarkup(...buttons)}</div>`;

export const stopLabel = ({ id, name }: { id: string; name?: string }): string =>
  `${name || stripStationSystem(id)} · ${stripStationSystem(id)}`;

export type CorrectionOption = { action: string; label: string; index?: number };

/** `attribute`: name of the data attribute that tells what a button of the dialog does. */
type CorrectionDialogOptions = { id: string; titleId: string; attribute: string; closeAction: string };

/** Creates the dialog in which the user corrects the guidance, for example by choosing the current station. */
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
