import { isRecord } from '../../core/readers';
import { sceneAirports } from '../../runtime/app-config';
import {
  type HomePageName,
  type NavigationState,
  normalizeNavigationState,
} from '../../runtime/page/navigation-memory';
import { type Captured, currentRuntime } from '../../runtime/runtime-object';
import type { HomePosition } from './navigation';
import type { HomePlace } from './page-places';
import { restoreScrolls } from './scroll-restore';

const MAX_PARENTS = 8;
const MAX_QUERY_LENGTH = 100;

/** Choices that a press of their button restores; each is the pressed one of its group. */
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
  /** What an airport page handed back, taken once when the page started. */
  saved: NavigationState | null;
  /** The navigation's live record: read for a capture, written by a restore. */
  position: HomePosition;
  pages: Record<HomePageName, HTMLElement>;
  detailPage: HTMLElement;
  isFlightDetail: () => boolean;
  isContextPage: (name: string) => boolean;
  /** Rewrites the address and shows the place. */
  show: (place: HomePlace) => void;
};

export type NavigationStateKeeper = { captureNavigation(): Captured; restoreSceneState(): void };

const textOf = (value: unknown): string => String(value ?? '').slice(0, MAX_QUERY_LENGTH);

/** Lets the user come back from an airport's page to exactly what they left: that visit unloads this page. */
export function createNavigationState({
  saved,
  position,
  pages,
  detailPage,
  isFlightDetail,
  isContextPage,
  show,
}: NavigationStateOptions): NavigationStateKeeper {
  const control = <Found extends HTMLInputElement | HTMLSelectElement>(id: string) =>
    document.getElementById(id) as Found | null;
  const searchField = () => control<HTMLInputElement>('national-flight-search');
  const homeField = () => control<HTMLInputElement>('app-home-flight-query'); // only while the dashboard stands
  const boardAirport = () => control<HTMLSelectElement>('board-airport');

  function pressedChoice({ group, attribute }: (typeof CHOICES)[keyof typeof CHOICES]): string | undefined {
    return document.querySelector(`${group} [${attribute}][aria-pressed="true"]`)?.getAttribute(attribute) ?? undefined;
  }

  function captureNavigation(): Captured {
    const runtime = currentRuntime();
    return {
      page: position.page,
      child: position.child,
      parents: position.parents,
      scrolls: Object.fromEntries(Object.entries(pages).map(([name, page]) => [name, page.scrollTop])),
      currentFlightsScroll: position.currentFlightsScroll,
      query: searchField()?.value ?? '',
      homeQuery: homeField()?.value ?? '',
      airport: boardAirport()?.value ?? '',
      kind: pressedChoice(CHOICES.kind),
      searchDirection: pressedChoice(CHOICES.searchDirection),
      tripFilter: pressedChoice(CHOICES.tripFilter),
      runway: runtime?.captureRunway?.(),
      flightDetail: (isFlightDetail() && runtime?.captureFlightDetail?.()) || null,
      detailScroll: detailPage.scrollTop,
      transport: (isContextPage('transport') && runtime?.captureTransport?.()) || null,
    };
  }

  function restoreControls(state: NavigationState): void {
    const search = searchField();
    if (search) {
      search.value = textOf(state['query']);
      search.dispatchEvent(new Event('input'));
    }
    const board = boardAirport();
    const airport = state['airport'];
    if (board && typeof airport === 'string' && sceneAirports.includes(airport)) {
      board.value = airport;
      board.dispatchEvent(new Event('change', { bubbles: true }));
    }
    for (const [name, { group, attribute, values }] of Object.entries(CHOICES)) {
      const value = (values as readonly unknown[]).includes(state[name]) ? state[name] : undefined;
      if (!value) continue;
      const button = document.querySelector<HTMLElement>(`${group} [${attribute}="${value}"]`);
      if (button) button.click();
      else if (name === 'tripFilter') currentRuntime()?.restoreTripFilter?.(value); // its buttons come later
    }
    const runway = state['runway'];
    if (isRecord(runway)) currentRuntime()?.restoreRunway?.(runway as { airport: string; selected: string });
  }

  /** What lay open over the tabs. */
  function restoreOverlays({ flightDetail, detailScroll, transport }: NavigationState): void {
    const runtime = currentRuntime();
    if (isRecord(flightDetail)) {
      runtime?.restoreFlightDetail?.(flightDetail);
      detailPage.scrollTop = Number(detailScroll) || 0;
    }
    if (isRecord(transport)) runtime?.restoreTransport?.(transport);
  }

  function restoreSceneState(): void {
    const place = normalizeNavigationState(saved);
    if (!saved || !place) return;
    const { parents, scrolls, currentFlightsScroll } = saved;
    position.parents = (Array.isArray(parents) ? parents : [])
      .slice(-MAX_PARENTS)
      .map(normalizeNavigationState)
      .filter((entry) => entry !== null);
    restoreControls(saved);
    show(place);
    position.currentFlightsScroll = Number(currentFlightsScroll) || 0; // the full day's page has just noted its own
    const home = homeField();
    if (home) home.value = textOf(saved['homeQuery']);
    restoreOverlays(saved);
    restoreScrolls(pages, isRecord(scrolls) ? scrolls : {});
  }

  return { captureNavigation, restoreSceneState };
}
