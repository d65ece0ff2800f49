/*
 * Decorates the More tab and connects its controls to the appearance object, the stored online
 * setting and the native browser. The decorating function only changes markup, while the binding
 * functions look up their own elements and do nothing if these are absent. Controls hold no state
 * of their own: the radio buttons are redrawn from the appearance object, and the online switch
 * from storage. Changes reach other features as events on the document, and the one for the online
 * setting is sent only after the value is stored.
 */
import type { AppConfig } from '../../runtime/app-config';
import { MapPackages } from '../../runtime/packages/map-packages';
import { ctaIcon } from '../../runtime/page/page-utilities';
import { readStored, writeStored } from '../../runtime/settings/storage';
import { APPEARANCE_MODES } from './appearance-modes';
import { rowIcon, settingsIcon } from './settings-icons';

const ONLINE_KEY = 'airport-app-online';

/** Adds icons and headings to the More tab, and moves the version to a row of its own. */
export function decorateSettingsLinks(): void {
  // Call once per page: a second call would insert the heading and the row icons again.
  const settingsPage = document.getElementById('app-settings-page');
  if (!settingsPage) return;
  settingsPage.classList.add('app-android-settings');
  addRowIcons();
  settingsPage
    .querySelector('.app-settings-links')
    ?.insertAdjacentHTML('beforebegin', '<h2 class="app-settings-category">設定</h2>');
  moveVersionToRow(settingsPage);
  const privacy = document.getElementById('home-privacy');
  if (privacy) privacy.innerHTML = `${settingsIcon('privacy')}<span>隱私與資料使用</span>${ctaIcon('right')}`;
}

function addRowIcons(): void {
  for (const row of document.querySelectorAll<HTMLElement>('[data-settings-open]')) {
    row.insertAdjacentHTML('afterbegin', rowIcon(row.dataset['settingsOpen']));
    const arrow = row.querySelector('.app-row-arrow');
    // Replaces the whole element, so the old arrow's class disappears with it. A row without an
    // arrow gets none.
    if (arrow) arrow.outerHTML = ctaIcon('right');
  }
}

function moveVersionToRow(settingsPage: HTMLElement): void {
  const about = settingsPage.querySelector('.app-settings-about');
  const heading = about?.querySelector('h2');
  const versionElement = about?.querySelector('[data-app-version]');
  heading?.classList.add('app-settings-category');
  // Comes after the heading has its class, so the heading is styled even if there is no version to
  // move.
  if (!heading || !versionElement) return;
  const row = `<div class="app-settings-version-row">${settingsIcon('info')}<span>App 版本</span></div>`;
  heading.insertAdjacentHTML('afterend', row);
  // The next sibling is the row inserted just above, so it exists. Appending moves the version
  // element instead of copying it, so references to it stay valid.
  heading.nextElementSibling!.append(versionElement);
}

/** Binds the choice between light and dark. It also shows changes that are made elsewhere. */
export function bindAppearanceSettings(): void {
  const appearance = globalThis.airportAppAppearance;
  const options = [...document.querySelectorAll<HTMLInputElement>('input[name="app-appearance-mode"]')];
  if (!appearance || !options.length) return;

  function render(): void {
    // Setting checked from code fires no change event, so drawing the state cannot call setMode
    // again.
    for (const option of options) option.checked = option.value === appearance!.mode;
    const summary = document.getElementById('app-appearance-summary');
    if (summary) summary.textContent = APPEARANCE_MODES[appearance!.mode].label;
  }
  // Does not redraw here. The summary is updated when the appearance event calls render, the same
  // way as for a change from elsewhere.
  for (const option of options) option.addEventListener('change', () => appearance.setMode(option.value));
  render();
  document.addEventListener('airport-app-appearance-change', render);
  window.addEventListener('pagehide', () => document.removeEventListener('airport-app-appearance-change', render), {
    once: true,
  });
}

/**
 * Binds the switch for live data. Dispatches `airport-app-network-change`, so that other features start or stop their
 * requests.
 */
export function bindOnlineSwitch({
  document = globalThis.document,
  storage = () => localStorage,
  events = window,
}: {
  document?: Document;
  /**
   * Given as a function, localStorage is left to readStored and writeStored to look up. Merely
   * reading that property can throw where the browser blocks storage.
   */
  storage?: Storage | (() => Storage);
  events?: EventTarget;
} = {}): void {
  const control = document.getElementById('online') as HTMLInputElement | null;
  const feedback = document.getElementById('online-feedback');
  if (!control) return;
  const showStoredState = () => {
    // Only the text 'false' means off, so live data is on until the user has switched it off once.
    control.checked = readStored(ONLINE_KEY, storage) !== 'false';
  };
  showStoredState();
  control.addEventListener('change', () => {
    // A failed write comes back as a false result, not as an exception, so the message and the
    // reset below can follow.
    const saved = writeStored(ONLINE_KEY, String(control.checked), storage);
    if (feedback) feedback.textContent = saved ? '' : '無法儲存設定，即時連線維持原狀。';
    // Sent after the write, so that a listener that reads the setting finds the new value. After a
    // failed write there is no event, and the switch returns to the stored state.
    if (saved) document.dispatchEvent(new Event('airport-app-network-change'));
    else showStoredState();
  });
  events.addEventListener('storage', (event) => {
    // The storage event reports changes to other keys too, and those must not restart any
    // requests.
    if ((event as StorageEvent).key !== ONLINE_KEY) return;
    showStoredState(); // changed in another window
    // The other window's own event stays in that window's document, so this document needs one as
    // well.
    document.dispatchEvent(new Event('airport-app-network-change'));
  });
}

/**
 * Binds the link to the privacy page, which opens outside the app. `MapPackages` is the native plugin that does this.
 */
export function bindPrivacyRow(
  { apiBaseUrl }: Pick<AppConfig, 'apiBaseUrl'>,
  { document = globalThis.document, nativeBrowser = MapPackages as Pick<typeof MapPackages, 'openExternal'> } = {},
): void {
  // The click handler has no caller that could receive a rejection, so a failure is logged here.
  document.getElementById('home-privacy')?.addEventListener('click', () => {
    nativeBrowser
      .openExternal({ url: `${apiBaseUrl}/privacy` })
      .catch((cause) => console.error('The privacy page could not be opened', cause));
  });
}
