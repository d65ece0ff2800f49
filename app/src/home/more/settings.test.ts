// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import { createPageAppearance } from '../../runtime/page/page-appearance';
import { renderPackageSettings } from '../page/package-markup';
import { morePageMarkup } from '../shell/app-shell-markup';
import { routeExternalLinks } from '../shell/external-links';
import { bindAppearanceSettings, bindOnlineSwitch, bindPrivacyRow, decorateSettingsLinks } from './settings';

const API = 'https://api.example';
const byId = (id: string) => document.getElementById(id)!;

// Storage and markup are renewed, because a stored mode or switch would change the state from
// which the next test starts. Listeners on replaced elements go with them, but those on the
// document stay.
beforeEach(() => {
  localStorage.clear();
  document.body.innerHTML = morePageMarkup() + renderPackageSettings();
});

test('adds an icon and a chevron to each row, and opens the website for the privacy row', () => {
  decorateSettingsLinks();
  const rows = [...document.querySelectorAll('[data-settings-open], #home-privacy')];
  // The selector demands an svg inside a hidden span, so an empty icon or one that is read aloud
  // would fail too.
  for (const row of rows) expect(row.querySelectorAll('.app-settings-icon[aria-hidden] svg')).toHaveLength(1);
  // Each arrow is replaced as a whole, so the old class must be gone.
  expect(document.querySelectorAll('.app-row-arrow')).toHaveLength(0);
  expect(document.querySelector('.app-settings-version-row [data-app-version="full"]')).not.toBeNull();
  // It has to return a promise, because bindPrivacyRow attaches a catch to the result.
  const openExternal = vi.fn(async () => undefined);
  bindPrivacyRow({ apiBaseUrl: API }, { nativeBrowser: { openExternal } });
  byId('home-privacy').click();
  expect(openExternal).toHaveBeenCalledExactlyOnceWith({ url: `${API}/privacy` });
});

test("shows the page's current appearance, and changes it", () => {
  // Must be set before binding: without this global, bindAppearanceSettings returns without adding
  // listeners.
  globalThis.airportAppAppearance = createPageAppearance();
  bindAppearanceSettings();
  const chosen = () => document.querySelector<HTMLInputElement>('[name="app-appearance-mode"]:checked')?.value;
  const summary = () => byId('app-appearance-summary').textContent;
  expect([chosen(), summary()]).toEqual(['time', '依時間']);
  // This change bypasses the radio buttons, so the page can only follow it through the appearance
  // event.
  globalThis.airportAppAppearance.setMode('dark');
  expect([chosen(), summary()]).toEqual(['dark', '深色']);
  // The opposite direction: the click fires a change event, which sets the mode, and the summary
  // then follows as above.
  document.querySelector<HTMLInputElement>('[value="light"]')!.click();
  expect([globalThis.airportAppAppearance.mode, summary()]).toEqual(['light', '淺色']);
});

test('dispatches an event when the online switch is stored, and resets the switch if that fails', () => {
  const told = vi.fn();
  document.addEventListener('airport-app-network-change', told);
  // Once true, writing throws as in a full storage, while reading still works. The switch needs
  // that to find its former state.
  let full = false;
  const storage = {
    getItem: (key: string) => localStorage.getItem(key),
    setItem(key: string, value: string) {
      if (full) throw new Error('full');
      localStorage.setItem(key, value);
    },
  } as Storage;
  bindOnlineSwitch({ storage });
  const control = byId('online') as HTMLInputElement;
  // Nothing is stored yet, which counts as on, so the first click switches off and stores 'false'.
  control.click();
  expect([localStorage.getItem('airport-app-online'), told.mock.calls.length]).toEqual(['false', 1]);
  full = true;
  // This click turns the switch on, but the write fails. The stored 'false' turns it off again,
  // and the event count stays at 1.
  control.click();
  expect([control.checked, byId('online-feedback').textContent]).toEqual([false, '無法儲存設定，即時連線維持原狀。']);
  expect(told).toHaveBeenCalledTimes(1);

  localStorage.setItem('airport-app-online', 'true'); // changed in another window
  // Browsers send storage events only to the other windows, so the test has to make one. The key
  // is the only field that the listener reads.
  window.dispatchEvent(Object.assign(new Event('storage'), { key: 'airport-app-online' }));
  expect([control.checked, told.mock.calls.length]).toEqual([true, 2]);
});

// Each row holds the link's address, the native method that should open it and the URL passed to
// that method. With null, neither method may be called.
test.each<[string, string, string | null]>([
  ['/privacy?from=app', 'openExternal', `${API}/privacy?from=app`],
  ['/?airport=RCTP', 'openExternal', null],
  ['https://elsewhere.example/a?b=1', 'openExternal', 'https://elsewhere.example/a?b=1'],
  ['https://elsewhere.example/bus', 'openTransportLink', 'https://elsewhere.example/bus'],
  ['javascript:document.title=1', 'openExternal', null],
])('opens a click on %s by %s as %s', (address, by, url) => {
  const maps = { openExternal: vi.fn(async () => undefined), openTransportLink: vi.fn(async () => undefined) };
  const link = document.createElement('a');
  link.href = address;
  // This attribute alone decides between the two methods; the address plays no part in it.
  link.toggleAttribute('data-app-transport-source', by === 'openTransportLink');
  // The click lands on this child, so the listener has to find the link around the target.
  link.append(document.createElement('b'));
  document.body.replaceChildren(link);
  // Not on the document, because happy-dom follows links before the document's listeners run
  link.addEventListener('click', routeExternalLinks({ apiBaseUrl: API }, maps));
  // Without cancelable, preventDefault would have no effect and the last check could not tell the
  // cases apart.
  const click = new MouseEvent('click', { bubbles: true, cancelable: true });
  link.querySelector('b')!.dispatchEvent(click);
  // Collects the calls of both methods as pairs of name and argument, so a call to the wrong
  // method or a second call fails as well.
  const calls = Object.entries(maps).flatMap(([name, open]) => open.mock.calls.map((call) => [name, ...call]));
  expect(calls).toEqual(url ? [[by, { url }]] : []);
  // Only the link to the home page itself is left to the browser. The javascript: link is stopped
  // although nothing is opened for it.
  expect(click.defaultPrevented).toBe(!address.startsWith('/?'));
});

test('ignores a click that another listener has handled', () => {
  const maps = { openExternal: vi.fn(async () => undefined), openTransportLink: vi.fn(async () => undefined) };
  document.body.innerHTML = '<a href="/login">login</a>';
  const link = document.querySelector('a')!;
  // Runs before the listener on the document, because the click bubbles up from the link. The
  // event is therefore already prevented when the router sees it.
  link.addEventListener('click', (event) => event.preventDefault());
  // The document outlives the test, so the router is removed after this one click.
  document.addEventListener('click', routeExternalLinks({ apiBaseUrl: API }, maps), { once: true });
  link.click();
  expect(maps.openExternal).not.toHaveBeenCalled();
});
