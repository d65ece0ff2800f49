import { isRecord } from '../../core/readers';
import { sceneAirports } from '../../runtime/app-config';
import {
  type HomePageName,
  type NavigationState,
  normalizeNavigationState,
} from '../../runtime/page/navigation-memory';
import { type Captured, currentRuntime } from '../../runtime/runtime-object';
import { MAX_QUERY_LENGTH } from '../flights/search-opener';
import type { HomeRoute } from './home-routes';
import type { ReturnState } from './navigation';
import { restoreScrollOffsets } from './scroll-restore';

const MAX_PARENTS = 8;

/** Groups of buttons, one of which is always selected. restoreNavigation() clicks the one that was selected before. */
const CHOICES = {
  kind: { group: '.flight-board', attribute: 'data-kind', values: ['departure', 'arrival'] },
  searchDirection: {
    group: '#national-search-view',
    attribute: 'data-search-direction',
    values: ['all', 'departure', 'arrival'],
  },
  tripFilter: { group: '.app-trips-filters', attribute: 'data-filter', values: ['all', 'self', 'pickup'] },
} as const;

export type NavigationStateOptions = {
  /**
   * The state that was saved when the user opened an airport page. Null unless the user has just come back from there.
   */
  saved: NavigationState | null;
  currentRoute: HomeRoute;
  /** The navigation's own object, not a copy, because restoring the saved state changes it in place. */
  returnState: ReturnState;
  pages: Record<HomePageName, HTMLElement>;
  detailPage: HTMLElement;
  isFlightDetail: () => boolean;
  isContextPage: (name: string) => boolean;
  /** Writes the route to the URL and shows it. */
  showRoute: (route: HomeRoute) => void;
};

export type NavigationStateKeeper = { captureNavigation(): Captured; restoreSceneState(): void };

const limitedText = (value: unknown): string => String(value ?? '').slice(0, MAX_QUERY_LENGTH);

/**
 * Saves the state of the home page when the user opens an airport page, because the browser unloads the home page.
 * Restores it when the user returns.
 */
export function createNavigationState({
  saved,
  currentRoute,
  returnState,
  pages,
  detailPage,
  isFlightDetail,
  isContextPage,
  showRoute,
}: NavigationStateOptions): NavigationStateKeeper {
  const findControl = <Found extends HTMLInputElement | HTMLSelectElement>(id: string) =>
    document.getElementById(id) as Found | null;
  const flightSearchField = () => findControl<HTMLInputElement>('national-flight-search');
  /** Returns null until the home tab is rendered. */
  const homeSearchField = () => findControl<HTMLInputElement>('app-home-flight-query');
  const boardAirportSelect = () => findControl<HTMLSelectElement>('board-airport');

  function valueOfPressedButton({ group, attribute }: (typeof CHOICES)[keyof typeof CHOICES]): string | undefined {
    return document.querySelector(`${group} [${attribute}][aria-pressed="true"]`)?.getAttribute(attribute) ?? undefined;
  }

  function captureNavigation(): Captured {
    const runtime = currentRuntime();
    return {
      page: currentRoute.page,
      child: currentRoute.child,
      parents: returnState.parents,
      scrolls: Object.fromEntries(Object.entries(pages).map(([name, page]) => [name, page.scrollTop])),
      currentFlightsScroll: returnState.currentFlightsScroll,
      query: flightSearchField()?.value ?? '',
      homeQuery: homeSearchField()?.value ?? '',
      airport: boardAirportSelect()?.value ?? '',
      kind: valueOfPressedButton(CHOICES.kind),
      searchDirection: valueOfPressedButton(CHOICES.searchDirection),
      tripFilter: valueOfPressedButton(CHOICES.tripFilter),
      runway: runtime?.captureRunway?.(),
      flightDetail: isFlightDetail() ? (runtime?.captureFlightDetail?.() ?? null) : null,
      detailScroll: detailPage.scrollTop,
      transport: isContextPage('transport') ? (runtime?.captureTransport?.() ?? null) : null,
    };
  }

  function restoreSearch(query: unknown): void {
    const field = flightSearchField();
    if (!field) return;
    field.value = limitedText(query);
    field.dispatchEvent(new Event('input'));
  }

  function restoreBoardAirport(airport: unknown): void {
    const select = boardAirportSelect();
    if (!select || typeof airport !== 'string' || !sceneAirports.includes(airport)) return;
    select.value = airport;
    select.dispatchEvent(new Event('change', { bubbles: true }));
  }

  function pressSavedChoice(name: keyof typeof CHOICES, value: unknown): void {
    const { group, attribute, values } = CHOICES[name];
    if (!(values as readonly unknown[]).includes(value)) return;
    const button = document.querySelector<HTMLElement>(`${group} [${attribute}="${value}"]`);
    if (button) button.click();
    else if (name === 'tripFilter') currentRuntime()?.restoreTripFilter?.(value); // its buttons are created later
  }

  function restoreSearchAndChoices(state: NavigationState): void {
    restoreSearch(state['query']);
    restoreBoardAirport(state['airport']);
    pressSavedChoice('kind', state['kind']);
    pressSavedChoice('searchDirection', state['searchDirection']);
    pressSavedChoice('tripFilter', state['tripFilter']);
    const runway = state['runway'];
    if (isRecord(runway)) currentRuntime()?.restoreRunway?.(runway as { airport: string; selected: string });
  }

  /** Reopens the flight details and the transport page if they were open when the state was saved. */
  function restoreOverlays({ flightDetail, detailScroll, transport }: NavigationState): void {
    const runtime = currentRuntime();
    if (isRecord(flightDetail)) {
      runtime?.restoreFlightDetail?.(flightDetail);
      detailPage.scrollTop = Number(detailScroll) || 0;
    }
    if (isRecord(transport)) runtime?.restoreTransport?.(transport);
  }

  /** Restores the page that the user saw before opening an airport, with its texts, choices and scroll offsets. */
  function restoreNavigation(): void {
    const route = normalizeNavigationState(saved); // null if the app no longer has that page
    if (!saved || !route) return;
    const { parents, scrolls, currentFlightsScroll } = saved;
    returnState.parents = (Array.isArray(parents) ? parents : [])
      .slice(-MAX_PARENTS)
      .map(normalizeNavigationState)
      .filter((entry) => entry !== null);
    restoreSearchAndChoices(saved);
    showRoute(route);
    returnState.currentFlightsScroll = Number(currentFlightsScroll) || 0; // showRoute() has just overwritten this
    const field = homeSearchField();
    if (field) field.value = limitedText(saved['homeQuery']);
    restoreOverlays(saved);
    restoreScrollOffsets(pages, isRecord(scrolls) ? scrolls : {});
  }

  return { captureNavigation, restoreSceneState: restoreNavigation };
}
