import { adaptSceneSoundSettings } from '../../audio/sound-settings-controls';
import type { HomePageName } from '../../runtime/page/navigation-memory';
import { readStored, writeStored } from '../../runtime/settings/storage';
import { decorateSettingsLinks } from '../more/settings';
import {
  DISPLAY_SETTINGS_SECTION,
  FLIGHT_DETAIL_PAGE,
  FLIGHT_SCOPE,
  FLIGHT_SEARCH,
  HEADER_BACK,
  HEADER_REMINDERS,
  HEADER_TITLE,
  HEADING_TOOLS,
  MEMBER_SECTION,
  morePageMarkup,
  PERSONAL_PAGES,
  personalPageMarkup,
  SEARCH_RESULTS,
  tabBarMarkup,
} from './app-shell-markup';
import { BOARD_TITLE } from './home-routes';

const HOME_AIRCRAFT_KEY = 'airport-home-aircraft';

export type AppShellOptions = {
  flightAirports: Record<string, { short_name?: string }>;
  document?: Document;
  events?: EventTarget;
  storage?: Storage | (() => Storage);
};

/**
 * Rebuilds the static home page as an app with tabs. This must happen once, before other features look for their
 * elements. Throws if the page lacks a required element.
 */
export function buildAppShell({
  flightAirports,
  document = globalThis.document,
  events = window,
  storage = () => window.localStorage,
}: AppShellOptions) {
  const root = document.documentElement;

  function requireElement<Found extends HTMLElement = HTMLElement>(
    selector: string,
    within: ParentNode = document,
  ): Found {
    const found = within.querySelector<Found>(selector);
    if (!found) throw new Error(`The home page lacks ${selector}`);
    return found;
  }
  const removeElement = (selector: string, within: ParentNode = document) => within.querySelector(selector)?.remove();
  function createFromMarkup<Made extends HTMLElement = HTMLElement>(markup: string): Made {
    const template = document.createElement('template');
    template.innerHTML = markup;
    return template.content.firstElementChild as Made;
  }

  const header = requireElement('.home-header');
  const brand = requireElement('.home-brand', header);
  const layout = requireElement('.home-layout');

  function buildHeader() {
    removeElement('#open-member', header);
    const actions = header.querySelector('.home-actions');
    if (actions?.childElementCount === 0) actions.remove();
    const back = createFromMarkup<HTMLButtonElement>(HEADER_BACK);
    const title = createFromMarkup(HEADER_TITLE);
    header.prepend(back);
    header.append(title);
    return { back, title };
  }

  function turnMapSectionIntoPage() {
    const mapSection = requireElement('.island-section', layout);
    mapSection.id = 'app-map-page';
    mapSection.classList.add('app-home-page');
    mapSection.setAttribute('aria-label', '地圖');
    return mapSection;
  }

  function buildFlightsPage() {
    const board = requireElement('.flight-board');
    const footer = requireElement('.home-footer');
    const heading = requireElement('.board-heading');
    const title = requireElement('#board-title', heading);
    const picker = requireElement('.airport-picker');
    const select = requireElement<HTMLSelectElement>('#board-airport', picker);

    board.dataset['fullSchedule'] = 'false';
    requireElement('#enter-airport', board).remove();
    removeElement('#board-summary-note', board);
    removeElement('p', footer);
    heading.classList.add('app-flight-section-heading');
    removeElement('.eyebrow', heading);
    title.textContent = BOARD_TITLE;
    const tools = createFromMarkup(HEADING_TOOLS);
    heading.append(tools);
    picker.classList.add('app-flight-airport-picker');

    const scope = createFromMarkup(FLIGHT_SCOPE);
    const search = createFromMarkup(FLIGHT_SEARCH);
    const results = createFromMarkup(SEARCH_RESULTS);
    const page = createFromMarkup('<section id="app-flights-page" class="app-home-page" aria-label="航班"></section>');
    page.append(search, picker, results, heading, scope, board, footer);
    layout.append(page);

    /** Title of the board while it shows the full schedule. */
    const airportTitle = () => flightAirports[select.value]?.short_name || '機場';
    select.addEventListener('change', () => {
      if (root.dataset['flightsView'] === 'all') title.textContent = airportTitle();
    });

    const updateStickyOffset = () => {
      const height = search.hidden ? 0 : search.getBoundingClientRect().height;
      page.style.setProperty('--app-flight-sticky-top', `${height}px`);
    };
    const observer = new ResizeObserver(updateStickyOffset);
    observer.observe(search);
    events.addEventListener('pagehide', () => observer.disconnect(), { once: true });

    return {
      page,
      board,
      heading,
      title,
      tools,
      picker,
      select,
      search,
      results,
      airportTitle,
      updateStickyOffset,
      pickerLabel: requireElement('span', picker),
      feedState: document.getElementById('feed-state'),
      searchField: requireElement<HTMLInputElement>('#national-flight-search', search),
      openFullSchedule: requireElement('#app-open-full-schedule', scope),
    };
  }

  function addPersonalPagesAndRemindersButton() {
    const pages = PERSONAL_PAGES.map((entry) => [entry.page, createFromMarkup(personalPageMarkup(entry))] as const);
    layout.prepend(...pages.map(([, page]) => page));
    const remindersButton = createFromMarkup<HTMLButtonElement>(HEADER_REMINDERS);
    header.append(remindersButton);
    return {
      remindersButton,
      personalPages: Object.fromEntries(pages) as Record<(typeof PERSONAL_PAGES)[number]['page'], HTMLElement>,
    };
  }

  function buildMorePage() {
    const page = createFromMarkup(morePageMarkup());
    layout.append(page);
    moveDownloadsTo(page);
    movePrivacyLinkTo(page);
    moveConnectionSettingsTo(page);
    bindAircraftSwitch(requireElement<HTMLInputElement>('#home-aircraft', page));
    moveDisplaySettingsTo(page);
    moveMemberDrawerContentsTo(page);
    decorateSettingsLinks();
    return page;
  }

  function moveDownloadsTo(page: HTMLElement): void {
    const downloads = document.getElementById('app-map-download-settings');
    if (downloads) requireElement('#app-airport-settings-content', page).append(downloads);
  }

  function movePrivacyLinkTo(page: HTMLElement): void {
    requireElement('#app-settings-about-links', page).append(requireElement('#home-privacy'));
  }

  function moveConnectionSettingsTo(page: HTMLElement): void {
    const connection = requireElement('#online').closest<HTMLElement>('fieldset');
    if (!connection) throw new Error('The home page lacks the fieldset around #online');
    requireElement('legend', connection).textContent = '即時連線';
    requireElement('small', connection).textContent = '連線更新首頁航機、航班、捷運與天氣';
    removeElement('[data-app-version]', connection);
    requireElement('#app-home-map-settings-content', page).append(connection);
  }

  function bindAircraftSwitch(checkbox: HTMLInputElement): void {
    checkbox.checked = readStored(HOME_AIRCRAFT_KEY, storage) !== 'false';
    checkbox.addEventListener('change', () => {
      writeStored(HOME_AIRCRAFT_KEY, String(checkbox.checked), storage);
      document.dispatchEvent(new Event('airport-home-preferences-change'));
    });
  }

  function moveDisplaySettingsTo(page: HTMLElement): void {
    const dialog = requireElement('dialog#display-settings');
    const settings = requireElement('.settings-scroll', dialog);
    dialog.remove();
    const section = createFromMarkup(DISPLAY_SETTINGS_SECTION);
    section.append(settings);
    requireElement('#app-scene-settings-content', page).append(section);
    adaptSceneSoundSettings(settings);
  }

  function moveMemberDrawerContentsTo(page: HTMLElement): void {
    const drawer = requireElement('dialog#member-drawer');
    const community = requireElement('.member-community-links', drawer);
    const section = createFromMarkup(MEMBER_SECTION);
    requireElement('.app-more-account-card', section).append(
      ...['guest', 'account', 'message'].map((part) => requireElement(`#member-drawer-${part}`, drawer)),
    );
    community.classList.add('app-more-community');
    requireElement('.app-settings-about', page).before(community);
    drawer.remove();
    requireElement('#app-more-account-content', page).append(section);
  }

  root.classList.add('app-tabs-home');
  const { back, title } = buildHeader();
  const map = turnMapSectionIntoPage();
  const flights = buildFlightsPage();
  const { personalPages, remindersButton } = addPersonalPagesAndRemindersButton();
  const more = buildMorePage();
  const tabBar = createFromMarkup(tabBarMarkup());
  document.body.append(tabBar);
  const detail = createFromMarkup(FLIGHT_DETAIL_PAGE);
  layout.append(detail);

  const pages: Record<HomePageName, HTMLElement> = { ...personalPages, map, flights: flights.page, more };
  return { pages, detail, flights, header: { brand, back, title, remindersButton }, tabBar };
}
