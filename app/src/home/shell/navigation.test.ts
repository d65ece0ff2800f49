// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import type { AirportInfo } from '../../runtime/app-config';
import type { AirportAppRuntime } from '../../runtime/runtime-object';
import { insertPackageMarkup } from '../packages/wiring';
import { renderHomePage } from '../page/home-page';
import { createHomeNavigation } from './navigation';
import type { ContextPage } from './overlays';

/**
 * Only two of the four airport codes passed to start() have an entry here.
 */
const airports = {
  RCTP: { icao: 'RCTP', short_name: '桃園機場' },
  RCKH: { icao: 'RCKH', short_name: '高雄機場' },
} as unknown as Record<string, AirportInfo>;

const byId = (id: string) => document.getElementById(id)!;
const tap = (selector: string) => document.querySelector<HTMLElement>(selector)!.click();
const tab = (page: string) => tap(`#app-bottom-nav [data-home-page="${page}"]`);
const currentTab = () =>
  document.querySelector<HTMLElement>('#app-bottom-nav [aria-current]')?.dataset['homePage'] ?? null;
/**
 * Joins the ids with commas, so a single id also proves that no second tab page is visible, and an
 * empty string means that none is.
 */
const shownPages = () => [...document.querySelectorAll('.app-home-page:not([aria-hidden])')].map(({ id }) => id).join();

/**
 * Set when the navigation registers its listener, so it can be called only after start(). Each
 * start() replaces it.
 */
let pressBack: () => void;

/**
 * Starts the navigation with a fake location and history. Replacing the URL updates the returned
 * location, so tests read the current fragment there: "#more" is stored as it is, and a plain path
 * such as "/" clears it.
 */
async function start(hash = '') {
  const location = { hash, pathname: '/' };
  const visited: string[] = [];
  const navigation = await createHomeNavigation({
    airports,
    codes: ['RCTP', 'RCSS', 'RCKH', 'RCMQ'],
    location,
    history: {
      replaceState(_state, _title, address) {
        location.hash = String(address).startsWith('#') ? String(address) : '';
        visited.push(String(address));
      },
    },
    app: {
      addListener: (async (_name: string, listener: () => void) => {
        pressBack = listener;
        return { remove: async () => {} };
      }) as never,
    },
  });
  return { navigation, location, visited };
}

/**
 * Adds a hidden section to the layout and describes it as a page owned by the trips tab. Tests
 * override single properties.
 */
function contextPage(options: Partial<ContextPage> = {}): ContextPage {
  const element = document.createElement('section');
  element.hidden = true;
  document.querySelector('.home-layout')!.append(element);
  return { name: 'transport', title: '機場交通', owner: 'trips', element, ...options };
}

beforeEach(() => {
  // The root element outlives the replaced body, so attributes left by the previous test, such as
  // a running transition, must be removed here.
  for (const name of document.documentElement.getAttributeNames()) document.documentElement.removeAttribute(name);
  localStorage.clear();
  // Uses the real page's markup up to its module script, so that the tests notice when an element
  // the navigation needs is renamed.
  document.body.innerHTML = /<body[^>]*>([\s\S]*)<script type="module"/.exec(renderHomePage())![1]!;
  insertPackageMarkup();
  globalThis.airportAppRuntime = {} as AirportAppRuntime;
});

test('moves the settings and the member card to the More tab', async () => {
  await start();
  for (const id of ['display-settings', 'member-drawer']) {
    // The attribute selector also finds duplicates, which getElementById() would hide. Exactly one
    // section therefore proves that the element was not left in a second place.
    const found = [...document.querySelectorAll(`[id="${id}"]`)];
    expect(found.map(({ localName }) => localName)).toEqual(['section']);
    expect(byId('app-settings-page').contains(found[0]!)).toBe(true);
  }
  expect(document.querySelectorAll('[data-app-version]')).toHaveLength(1);
  expect(document.querySelector('.home-footer')!.textContent).not.toContain('Quillbay');
  // Both numbers are equal only if no id occurs twice.
  expect(document.querySelectorAll('[id]').length).toBe(
    new Set([...document.querySelectorAll('[id]')].map((e) => e.id)).size,
  );
});

test('rejects a page that lacks a required element', async () => {
  byId('enter-airport').remove();
  await expect(start()).rejects.toThrow('#enter-airport');
});

// The columns are the fragment at the start, the visible page, the fragment afterwards and the
// title. Only an old name or a page that no URL can open is rewritten: "#more/tracking" shows the
// trips but stays in the URL, whereas "#settings/home-map" becomes "#more/airport-maps". RCKU is
// not among the codes, so its map leads to the main page of the More tab.
test.each([
  ['', 'app-personal-home', '', '首頁'],
  ['#nowhere/else', 'app-personal-home', '#nowhere/else', '首頁'],
  ['#flights/all', 'app-flights-page', '#flights/all', '當日航班'],
  ['#flights/detail', 'app-flights-page', '#flights', '航班'],
  ['#settings/home-map', 'app-settings-page', '#more/airport-maps', '下載管理'],
  ['#more/tracking', 'app-trips-page', '#more/tracking', '我的行程'],
  ['#more/airport-maps/RCTP', 'app-settings-page', '#more/airport-maps/RCTP', '桃園機場'],
  ['#more/airport-maps/RCKU', 'app-settings-page', '#more/airport-maps/RCKU', '更多'],
])('opens the URL fragment %j as %s', async (hash, page, address, title) => {
  const { location } = await start(hash);
  expect(shownPages()).toBe(page);
  expect(location.hash).toBe(address);
  expect(byId('app-header-title').textContent).toBe(title);
});

test('highlights the tab from which a child view was opened, and returns to it', async () => {
  const { navigation, location } = await start('#trips');
  byId('app-trips-page').scrollTop = 240;
  navigation.openMoreChild('scene');
  expect([currentTab(), location.hash, byId('app-header-back').hidden]).toEqual(['trips', '#more/scene', false]);
  expect(document.querySelector<HTMLElement>('[data-settings-view="scene"]')!.hidden).toBe(false);

  // Cleared by hand, so that the 240 below can only come from the offset saved when the child view
  // was opened.
  byId('app-trips-page').scrollTop = 0;
  pressBack();
  expect([shownPages(), byId('app-trips-page').scrollTop]).toEqual(['app-trips-page', 240]);

  navigation.openMoreChild('scene');
  tab('more'); // a tab clears the list of pages to return to
  expect([currentTab(), location.hash]).toEqual(['more', '#more']);
  pressBack();
  expect(location.hash).toBe('#more');
});

test('keeps separate scroll offsets for the current flights and the full schedule', async () => {
  await start('#flights');
  const page = byId('app-flights-page');
  // Both lists share this one scrolling element, so the 500 must be saved before the full schedule
  // starts at 0, and the 90 must not replace it.
  page.scrollTop = 500;
  tap('#app-open-full-schedule');
  expect([page.scrollTop, byId('board-title').textContent]).toEqual([0, '桃園機場']);
  expect(document.querySelector('.board-heading .airport-picker')).not.toBeNull();
  page.scrollTop = 90;
  pressBack();
  expect([page.scrollTop, byId('board-title').textContent]).toEqual([500, '航班動態']);
  expect(document.querySelector('.board-heading .airport-picker')).toBeNull();
});

test('handles the back button by closing a dialog, cancelling an airport, then notifying the context page', async () => {
  const { navigation, location } = await start('#trips');
  // The call is already recorded while the mock runs, so it returns true the first time and false
  // afterwards. True means that the back press has been dealt with and goes no further.
  const onBack = vi.fn(() => onBack.mock.calls.length === 1);
  navigation.openContextPage(contextPage({ onBack }));
  expect([location.hash, currentTab(), shownPages()]).toEqual(['#trips/transport', 'trips', '']);
  const cancelAirportEntry = vi.fn(() => cancelAirportEntry.mock.calls.length === 1);
  Object.assign(globalThis.airportAppRuntime!, { cancelAirportEntry });
  const dialog = byId('app-map-download') as HTMLDialogElement;
  dialog.showModal();
  // A prevented cancel event is how the dialog refuses to close. The press is still used up by it,
  // so nothing behind the dialog reacts.
  const refuse = (event: Event) => event.preventDefault();
  dialog.addEventListener('cancel', refuse);

  pressBack(); // the dialog cannot be closed during an installation
  expect([dialog.open, cancelAirportEntry.mock.calls.length]).toEqual([true, 0]);
  dialog.removeEventListener('cancel', refuse);
  pressBack();
  expect([dialog.open, cancelAirportEntry.mock.calls.length]).toEqual([false, 0]);
  // From here each press gets one step further: the airport entry takes this one, the context
  // page's own handler takes the next, and the last finds both returning false and closes the
  // page.
  pressBack();
  expect(onBack).not.toHaveBeenCalled();
  pressBack();
  expect(navigation.isContextPage('transport')).toBe(true);
  pressBack();
  expect([navigation.isContextPage('transport'), shownPages(), location.hash]).toEqual([
    false,
    'app-trips-page',
    '#trips',
  ]);
});

test("closes the map's notes first when the back button is pressed", async () => {
  const { location } = await start('#more/scene');
  const notes = byId('map-notes');
  // Sends the event that a browser fires when a popover opens or closes.
  const toggle = (newState: string) => notes.dispatchEvent(Object.assign(new Event('beforetoggle'), { newState }));
  // Reports the closing as a browser would. Without it the notes would still count as open, and
  // the second press would not reach the subpage.
  notes.hidePopover = vi.fn(() => void toggle('closed'));
  toggle('open');

  pressBack();
  expect([vi.mocked(notes.hidePopover).mock.calls.length, location.hash]).toEqual([1, '#more/scene']);
  pressBack();
  expect([vi.mocked(notes.hidePopover).mock.calls.length, location.hash]).toEqual([1, '#more']);
});

test('returns from flight details to the list of daily flights', async () => {
  const { navigation, location } = await start();
  const daily = contextPage({ name: 'daily-flights', title: '當日航班', owner: 'home' });
  navigation.openContextPage(daily);
  navigation.openFlightDetail();
  expect([daily.element.hidden, byId('app-flight-detail-page').hidden, location.hash]).toEqual([
    true,
    false,
    '#flights/detail',
  ]);
  // The details only cover the daily flights, so going back shows that page again, with its own
  // URL and title, instead of the home tab.
  pressBack();
  expect([daily.element.hidden, byId('app-flight-detail-page').hidden, location.hash]).toEqual([
    false,
    true,
    '#home/daily-flights',
  ]);
  expect(byId('app-header-title').textContent).toBe('當日航班');

  navigation.openFlightDetail();
  // A tab closes the details and the page beneath them together.
  tab('map');
  expect([shownPages(), daily.element.hidden, navigation.isFlightDetail()]).toEqual(['app-map-page', true, false]);
});

test('focuses the title of a new page, but not after a click on a tab', async () => {
  const { navigation } = await start('#trips');
  const title = byId('app-header-title');
  const focusIsOn = (element: Element) => {
    const isSo = document.activeElement === element;
    // Removes the focus after each check, so that the next one cannot pass because of an earlier
    // step.
    (document.activeElement as HTMLElement).blur();
    return isSo;
  };
  navigation.openMoreChild('scene');
  expect(focusIsOn(title)).toBe(true);
  navigation.openFlightDetail();
  expect(focusIsOn(title)).toBe(true);
  navigation.openFlightDetail(); // open already
  expect(focusIsOn(title)).toBe(false);
  navigation.openContextPage(contextPage());
  expect(focusIsOn(title)).toBe(true);
  pressBack();
  expect(focusIsOn(title)).toBe(true);

  const map = document.querySelector<HTMLElement>('#app-bottom-nav [data-home-page="map"]')!;
  // A scripted click does not move the focus, so the test does what a real click or key press
  // would have done before it.
  map.focus();
  map.click();
  expect(focusIsOn(map)).toBe(true);
});

test('ignores navigation while the map zooms into an airport', async () => {
  const { navigation } = await start('#map');
  // While this attribute is set, neither a tab nor the back button may change the route.
  document.documentElement.dataset['homeTransition'] = 'leaving';
  tab('flights');
  pressBack();
  expect(navigation.context()).toEqual({ page: 'map', child: 'main' });
});

test('opens a search with its text in the field, and the board of an airport', async () => {
  const { navigation } = await start();
  const field = byId('national-flight-search') as HTMLInputElement;
  const typed = vi.fn();
  field.addEventListener('input', typed);
  // The text exceeds the limit of 100 characters and must arrive shortened, with exactly one input
  // event to start the search.
  navigation.openFlightSearch({ query: `  ${'長'.repeat(150)}`, focus: true });
  expect([shownPages(), field.value.length, document.activeElement, typed.mock.calls.length]).toEqual([
    'app-flights-page',
    100,
    field,
    1,
  ]);
  const results = byId('national-search-view');
  results.hidden = false; // as the search itself does
  // Without a request to focus the field, the focus goes to the results.
  navigation.openFlightSearch({ query: 'CI', focus: false });
  expect(document.activeElement).toBe(results);

  const select = byId('board-airport') as HTMLSelectElement;
  const chosen = vi.fn();
  // Listening on the document also proves that the change event bubbles. Opening a board must
  // clear the search text left by the step before.
  document.addEventListener('change', chosen, { once: true });
  navigation.openFlights('RCKH');
  expect([field.value, select.value, chosen.mock.calls.length]).toEqual(['', 'RCKH', 1]);
});
