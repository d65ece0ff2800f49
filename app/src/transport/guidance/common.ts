import { asRecord } from '../../core/readers';
import { escapeHtml } from '../../core/text';
import { stripStationSystem } from '../../journeys/transit/stations';
import { createGeolocation, getLocationSettings, type PositionFix } from '../../runtime/location/device-location';
import { pageClockOffsetMs } from '../../runtime/requests/page-clock';
import { currentRuntime } from '../../runtime/runtime-object';
import { createPanelDialog, sheetHeadingMarkup } from '../../runtime/sheets/panel-dialog';
import './guidance.css';

/** Helpers for both kinds of guidance: for metro trips, and for journeys with several means of transport. */

export const WATCH_OPTIONS = { timeout: 10_000 };

const GUEST_ID = 'guest';

/** Returns the user's id: the email address of their account, or "guest". */
export const currentUserId = (): string => currentRuntime()?.guidanceOwner || GUEST_ID;

export const pageLocationSettings = () => currentRuntime()?.location ?? getLocationSettings();
export const pageGeolocation = () => currentRuntime()?.geolocation ?? createGeolocation();

/**
 * Reads the event "airport-member-scope-changed". The first one after the page has started reports the initial user.
 * Later ones report that the user has signed in or out. `owner` and `scope` both contain the user's id, but one of them
 * may be missing.
 */
export function readUserChange(event: Event): { userId: string; isInitialUser: boolean } {
  const { owner, scope, initial } = asRecord((event as CustomEvent).detail);
  return { userId: String(owner || scope || GUEST_ID), isInitialUser: initial === true };
}

/**
 * Converts the timestamp of a position from the device's clock to the server's time. The device's clock may be wrong by
 * minutes.
 */
export const withPageClockTime = (fix: PositionFix): PositionFix => ({
  ...fix,
  timestamp: fix.timestamp + pageClockOffsetMs(),
});

export const announceGuidanceChange = (): void => void document.dispatchEvent(new Event('airport-guidance-change'));
export const announceReliablePosition = (): void => void document.dispatchEvent(new Event('airport-guidance-location'));

/** Markup, or a falsy value from `condition && markup`. */
type OptionalMarkup = string | false | null | undefined;

export const joinMarkup = (...parts: OptionalMarkup[]): string => parts.filter(Boolean).join('');

/** A paragraph that screen readers announce. Returns an empty string if there is no text. */
export const statusLine = (text: string | undefined, className = 'app-setting-note'): string =>
  text ? `<p class="${className}" role="status">${escapeHtml(text)}</p>` : '';

export function alertLine(text: string, className?: string): string {
  const classAttribute = className ? ` class="${className}"` : '';
  return `<p${classAttribute} role="alert">${escapeHtml(text)}</p>`;
}

export const actionRow = (...buttons: OptionalMarkup[]): string =>
  `<div class="app-transport-actions">${joinMarkup(...buttons)}</div>`;

export const stopLabel = ({ id, name }: { id: string; name?: string }): string =>
  `${name || stripStationSystem(id)} · ${stripStationSystem(id)}`;

/** A button in a dialog. `index` tells options with the same action apart, for example the stations of a line. */
export type DialogOption = { action: string; label: string; index?: number };

/** `actionAttribute` is the name of the data attribute that holds a button's action. */
type CorrectionDialogOptions = { id: string; titleId: string; actionAttribute: string; closeAction: string };

/** Creates the dialog in which the user corrects the guidance, for example by choosing the current station. */
export function createCorrectionDialog({ id, titleId, actionAttribute, closeAction }: CorrectionDialogOptions) {
  const panelDialog = createPanelDialog({ id, className: 'app-guidance-dialog' });
  const { dialog, panel } = panelDialog;
  dialog.setAttribute('aria-labelledby', titleId);

  function optionButton({ action, label, index }: DialogOption): string {
    const indexAttribute = index === undefined ? '' : ` data-index="${index}"`;
    return `<button type="button" class="app-dropdown-option" ${actionAttribute}="${action}"${indexAttribute}>${escapeHtml(label)}</button>`;
  }

  function open(title: string, options: readonly DialogOption[]): void {
    const heading = sheetHeadingMarkup(titleId, title, `${actionAttribute}="${closeAction}" aria-label="關閉"`);
    const buttons = options.map(optionButton).join('');
    panel.innerHTML = `${heading}<div class="app-dropdown-options">${buttons}</div>`;
    dialog.showModal();
  }

  function openStations(title: string, stops: readonly { id: string; name?: string }[]): void {
    const options = stops.map((stop, index) => ({ action: 'set-station', label: stopLabel(stop), index }));
    open(title, options);
  }

  return { ...panelDialog, open, openStations };
}
