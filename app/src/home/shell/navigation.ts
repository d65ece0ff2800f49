import type { AirportInfo } from '../../runtime/app-config';
import { requestClose } from '../../runtime/native/back-navigation';
import { nativeApp } from '../../runtime/native/native-bridge';
import { type NavigationEntry, takeSceneReturnState } from '../../runtime/page/navigation-memory';
import { currentRuntime } from '../../runtime/runtime-object';
import { createFlightSearchOpener, type FlightSearchRequest } from '../flights/search-opener';
import { buildAppShell } from './app-shell';
import {
  airportOfMapSubpage,
  BOARD_TITLE,
  type HomeRoute,
  isFullSchedule,
  isSubpage,
  mapSubpageOfAirport,
  parseFragment,
  resolveRoute,
  routeTitle,
  routeUrl,
  settingsViewName,
} from './home-routes';
import { createNavigationState } from './navigation-state';
import { type ContextPage, createOverlays, setInteractive } from './overlays';

/** What the user can return to from the current route. */
export type ReturnState = {
  /** The pages from which the user came to a subpage, oldest first. The back button opens the last one. */
  parents: NavigationEntry[];
  /** Scroll offset of the current flights, saved while the page shows the full schedule. */
  currentFlightsScroll: number;
};

export type HomeNavigation = {
  openFlightSearch(request?: FlightSearchRequest): void;
  openContextPage(page: ContextPage): void;
  /**
   * Closes the page that covers the tabs, and shows the page below it. With `restore: false`, that one stays hidden,
   * and the caller must open another page.
   */
  closeContextPage(options?: { restore?: boolean }): void;
  isContextPage(name: string): boolean;
  openFlightDetail(title?: string): void;
  /**
   * Closes the flight details, and shows the page below them. With `selectSource: false`, that one stays hidden, and
   * the caller must open another page.
   */
  closeFlightDetail(options?: { selectSource?: boolean }): void;
  isFlightDetail(): boolean;
  context(): HomeRoute;
  onFlightDetailClose(callback: () => void): void;
  /** The callback returns true if it has handled the back button. */
  onFlightDetailBack(callback: () => boolean): void;
  openPage(page: string): void;
  openReminders(): void;
  openMoreChild(child: string): void;
  openFullSchedule(): void;
  openFlights(icao: string): void;
  openMore(): void;
  openAirportMap(icao: string): void;
  getAirportMap(): string | null;
  restoreSceneState(): void;
};

export type HomeNavigationOptions = {
  /** The airports in the app's configuration. */
  airports: Record<string, AirportInfo>;
  /** Codes of the airports with a 3D page. */
  codes: readonly string[];
  /** All airports with a flight board. More are added while the page runs. */
  flightAirports?: Record<string, Partial<AirportInfo>>;
  document?: Document;
  events?: EventTarget;
  history?: Pick<History, 'replaceState'>;
  location?: Pick<Location, 'hash' | 'pathname'>;
  app?: Pick<typeof nativeApp, 'addListener'>;
};

/**
 * Builds the app's pages and navigates between them. It has its own back stack, and only replaces the current entry of
 * the browser's history. Resolves when the device's back button is bound.
 */
export async function createHomeNavigation({
  airports,
  codes,
  flightAirports = airports,
  document = globalThis.document,
  events = window,
  history = window.history,
  location = window.location,
  app = nativeApp,
}: HomeNavigationOptions): Promise<HomeNavigation> {
  const shell = buildAppShell({ flightAirports, document, events });
  const { pages, detail, header, flights, tabBar } = shell;
  const root = document.documentElement;
  const tabs = [...tabBar.querySelectorAll<HTMLElement>('[data-home-page]')];
  const settingsViews = [...pages.more.querySelectorAll<HTMLElement>('[data-settings-view]')];

  const currentRoute: HomeRoute = { page: 'home', child: 'main' };
  const returnState: ReturnState = { parents: [], currentFlightsScroll: 0 };
  const saved = takeSceneReturnState();
  let openPopover: HTMLElement | null = null;

  const overlays = createOverlays({
    shell,
    document,
    currentPage: () => currentRoute.page,
    hidePages,
    highlightTab,
    updateNavigationLevel,
    replaceUrl,
    showTabPage: () => showRoute(currentRoute),
  });

  const isEnteringAirport = () => root.dataset['homeTransition'] === 'leaving';

  function replaceUrl(address: string, name: string): void {
    history.replaceState({ airportHomePage: name }, '', address);
  }
  const updateUrl = (route: HomeRoute) => replaceUrl(routeUrl(route, location.pathname), route.page);

  function updateNavigationLevel(): void {
    const isSecondary = overlays.isOpen() || isSubpage(currentRoute);
    root.dataset['navigationLevel'] = isSecondary ? 'secondary' : 'primary';
  }

  /** Returns the tab from which the user came to the current subpage, or else the current page. */
  const selectedTab = () => returnState.parents[0]?.page ?? currentRoute.page;

  function highlightTab(page: string = selectedTab()): void {
    const tabName = page === 'reminders' ? 'home' : page;
    for (const tab of tabs) {
      if (tab.dataset['homePage'] === tabName) tab.setAttribute('aria-current', 'page');
      else tab.removeAttribute('aria-current');
    }
  }

  function hidePages(): void {
    for (const page of Object.values(pages)) setInteractive(page, false);
  }

  /**
   * Switches the flights page between the current flights and the full schedule, which has the airport picker in its
   * heading.
   */
  function arrangeFlightsPage(showsFullSchedule: boolean): void {
    const { board, heading, title, tools, picker, pickerLabel, results, search, feedState, openFullSchedule } = flights;
    root.dataset['flightsView'] = showsFullSchedule ? 'all' : 'current';
    board.dataset['fullSchedule'] = String(showsFullSchedule);
    title.textContent = showsFullSchedule ? flights.airportTitle() : BOARD_TITLE;
    openFullSchedule.hidden = showsFullSchedule;
    search.hidden = showsFullSchedule;
    if (showsFullSchedule) tools.append(picker);
    else results.before(picker);
    tools.hidden = !showsFullSchedule;
    tools.classList.toggle('is-full-schedule-picker', showsFullSchedule);
    picker.classList.toggle('app-flight-full-airport-picker', showsFullSchedule);
    heading.classList.toggle('is-full-schedule', showsFullSchedule);
    pickerLabel.textContent = showsFullSchedule ? '選擇機場' : '查看機場';
    if (feedState) feedState.hidden = showsFullSchedule;
    flights.updateStickyOffset();
  }

  function applyRoute(page: string, subpage = 'main'): void {
    overlays.closeContextPage({ showsPageBelow: false });
    overlays.closeFlightDetail({ showsPageBelow: false });
    const route = resolveRoute(page, subpage);
    const opensFullSchedule = isFullSchedule(route) && !isFullSchedule(currentRoute);
    const leavesFullSchedule = isFullSchedule(currentRoute) && !isFullSchedule(route);
    if (opensFullSchedule) returnState.currentFlightsScroll = pages.flights.scrollTop;
    Object.assign(currentRoute, route);

    root.dataset['homePage'] = route.page;
    arrangeFlightsPage(isFullSchedule(route));
    if (opensFullSchedule) pages.flights.scrollTop = 0;
    updateHeader();
    highlightTab();
    showCurrentPage();
    if (route.page !== 'flights') flights.searchField.blur();
    const change = { page: route.page, child: route.child };
    document.dispatchEvent(new CustomEvent('airport-home-page-change', { detail: change }));
    if (leavesFullSchedule) pages.flights.scrollTop = returnState.currentFlightsScroll; // the event has filled the list
  }

  function updateHeader(): void {
    header.title.textContent = routeTitle(currentRoute, airports);
    header.back.hidden = !isSubpage(currentRoute);
    updateNavigationLevel();
  }

  function showCurrentPage(): void {
    for (const [name, element] of Object.entries(pages)) setInteractive(element, name === currentRoute.page);
    const view = settingsViewName(currentRoute.page === 'more' ? currentRoute.child : 'main');
    for (const element of settingsViews) element.hidden = element.dataset['settingsView'] !== view;
    makeAllPartsInteractive(pages[currentRoute.page]);
  }

  /** Makes all parts of a page usable again, unless the map is zooming into or out of an airport. */
  function makeAllPartsInteractive(page: HTMLElement): void {
    if (root.dataset['homeTransition'] !== 'ready') return;
    for (const element of page.querySelectorAll<HTMLElement>('[inert]')) element.inert = false;
  }

  /** Writes the route to the URL and shows it. Focuses the title, unless the focus is in the tab bar. */
  function showRoute(route: HomeRoute): void {
    updateUrl(route);
    applyRoute(route.page, route.child);
    if (!tabBar.contains(document.activeElement)) header.title.focus({ preventScroll: true });
  }

  function navigate(page: string, subpage = 'main', direction: 'forward' | 'back' = 'forward'): void {
    overlays.closeContextPage();
    overlays.closeFlightDetail();
    const route = resolveRoute(page, subpage);
    if (isEnteringAirport() || (route.page === currentRoute.page && route.child === currentRoute.child)) return;
    const opensSubpage = direction === 'forward' && isSubpage(route);
    if (opensSubpage) {
      const scroll = pages[currentRoute.page].scrollTop;
      returnState.parents.push({ page: currentRoute.page, child: currentRoute.child, scroll });
    } else if (direction === 'forward') returnState.parents.length = 0;
    showRoute(route);
    if (opensSubpage) pages[route.page].scrollTop = 0;
  }

  function goBack(): void {
    if (overlays.goBack()) return;
    const parent = returnState.parents.pop();
    if (parent) {
      navigate(parent.page, parent.child, 'back');
      pages[parent.page].scrollTop = parent.scroll;
    } else if (currentRoute.page === 'reminders') navigate('home');
    else if (isFullSchedule(currentRoute)) navigate('flights');
    else if (currentRoute.page === 'more' && currentRoute.child !== 'main') {
      showRoute(resolveRoute('more', airportOfMapSubpage(currentRoute) ? 'airport-maps' : 'main'));
      pages.more.scrollTop = 0;
    }
  }

  /** Remembers the open popover by its events, because some web views reject the selector `:popover-open`. */
  function trackOpenPopover({ target, newState }: ToggleEvent): void {
    if (!(target as Element).matches('[popover]:not([popover="manual"])')) return;
    openPopover = newState === 'open' ? (target as HTMLElement) : null;
  }

  /** Returns false if no popover is open. */
  function closePopover(): boolean {
    const popover = openPopover;
    popover?.hidePopover();
    return popover !== null;
  }

  /** Closes the dialog that has the focus or, if there is none, the last one. Returns false if none is open. */
  function closeOpenDialog(): boolean {
    const open = [...document.querySelectorAll<HTMLDialogElement>('dialog[open]')];
    const dialog = open.findLast((candidate) => candidate.contains(document.activeElement)) ?? open.at(-1);
    if (dialog) requestClose(dialog);
    return dialog !== undefined;
  }

  /**
   * Handles one press of the back button: closes a popover or a dialog, cancels the opening of an airport, or navigates
   * back.
   */
  function handleBack(): void {
    if (isEnteringAirport()) return;
    const isHandled = closePopover() || closeOpenDialog() || currentRuntime()?.cancelAirportEntry?.() === true;
    if (!isHandled) goBack();
  }

  /**
   * Opens the page that the URL fragment names. Flight details, and pages that cover the tabs, cannot be opened this
   * way, because the URL does not contain the data that they show.
   */
  function applyUrlFragment(): void {
    const { route, needsRewrite } = parseFragment(location.hash);
    if (needsRewrite) updateUrl(route);
    applyRoute(route.page, route.child);
  }

  function openMoreChild(child: string): void {
    navigate('more', child);
  }

  const openFlightSearch = createFlightSearchOpener({
    showFlights: () => navigate('flights'),
    isShown: () => currentRoute.page === 'flights' && currentRoute.child === 'main' && !overlays.isOpen(),
    page: pages.flights,
    search: flights.search,
    field: flights.searchField,
    heading: flights.heading,
    results: flights.results,
  });

  function openFlights(icao: string): void {
    navigate('flights');
    flights.searchField.value = '';
    flights.searchField.dispatchEvent(new Event('input', { bubbles: true }));
    flights.select.value = icao;
    flights.select.dispatchEvent(new Event('change', { bubbles: true }));
  }

  document.addEventListener('beforetoggle', trackOpenPopover, true); // capturing, because this event does not bubble
  header.back.addEventListener('click', handleBack);
  header.remindersButton.addEventListener('click', () => navigate('reminders'));
  header.brand.addEventListener('click', (event) => {
    event.preventDefault();
    navigate('home');
  });
  flights.openFullSchedule.addEventListener('click', () => navigate('flights', 'all'));
  for (const tab of tabs) tab.addEventListener('click', () => navigate(tab.dataset['homePage']!));
  for (const row of document.querySelectorAll<HTMLElement>('[data-settings-open]'))
    row.addEventListener('click', () => openMoreChild(row.dataset['settingsOpen']!));

  applyUrlFragment();
  events.addEventListener('popstate', applyUrlFragment);
  events.addEventListener('hashchange', applyUrlFragment);
  const backButton = app.addListener('backButton', handleBack);
  events.addEventListener(
    'pagehide',
    () => {
      events.removeEventListener('popstate', applyUrlFragment);
      events.removeEventListener('hashchange', applyUrlFragment);
      // If the listener could not be added, there is nothing to remove.
      backButton.then((handle) => handle.remove()).catch(() => undefined);
    },
    { once: true },
  );
  await backButton;

  const { captureNavigation, restoreSceneState } = createNavigationState({
    saved,
    currentRoute,
    returnState,
    pages,
    detailPage: detail,
    isFlightDetail: overlays.isFlightDetail,
    isContextPage: overlays.isContextPage,
    showRoute,
  });
  const runtime = currentRuntime();
  if (runtime) runtime.captureNavigation = captureNavigation;

  return {
    openFlightSearch,
    openContextPage: overlays.openContextPage,
    closeContextPage: ({ restore: showsPageBelow = true } = {}) => overlays.closeContextPage({ showsPageBelow }),
    isContextPage: overlays.isContextPage,
    openFlightDetail: overlays.openFlightDetail,
    closeFlightDetail: ({ selectSource: showsPageBelow = true } = {}) => overlays.closeFlightDetail({ showsPageBelow }),
    isFlightDetail: overlays.isFlightDetail,
    onFlightDetailClose: overlays.onFlightDetailClose,
    onFlightDetailBack: overlays.onFlightDetailBack,
    context: () => ({ page: currentRoute.page, child: currentRoute.child }),
    openPage: (page) => navigate(page),
    openReminders: () => navigate('reminders'),
    openMoreChild,
    openFullSchedule: () => currentRuntime()?.openDailyFlights?.(),
    openFlights,
    openMore: () => navigate('more'),
    openAirportMap(icao) {
      if (codes.includes(icao)) navigate('more', mapSubpageOfAirport(icao));
    },
    getAirportMap: () => airportOfMapSubpage(currentRoute),
    restoreSceneState,
  };
}
