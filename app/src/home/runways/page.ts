import { isNumber } from '../../aircraft/motion/motion-units';
import { isRecord } from '../../core/readers';
import { type AppConfig, sceneAirports } from '../../runtime/app-config';
import type { RunwayFocusHandoff } from '../../runtime/page/handoffs';
import { morphHTML } from '../../runtime/page/morph-html';
import { openAirportScene } from '../../runtime/page/navigation-memory';
import { createForegroundInterval, isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { startFeed } from '../../runtime/requests/feed';
import { pageClock } from '../../runtime/requests/page-clock';
import { currentRuntime } from '../../runtime/runtime-object';
import { writeStored } from '../../runtime/settings/storage';
import type { HomeNavigation } from '../shell/navigation';
import { watchStickyBar } from '../shell/sticky-bar';
import { isAirportWithRunways, runwayGeometry } from './geometry';
import {
  type RunwayFeed,
  runwayCardsMarkup,
  runwayDetailMarkup,
  runwayPageMarkup,
  runwaySummaryMarkup,
} from './markup';
import { classifyRunwayMovements } from './movements';
import './page.css';

const FOCUS_KEY = 'airport-runway-focus-v1';
const POLL_MS = 15_000;
const MIN_REFRESH_INTERVAL_S = 14;
const FEED_STATES: readonly unknown[] = ['live', 'delayed', 'empty'];

const airportRunways = (icao: string) => (isAirportWithRunways(icao) ? runwayGeometry[icao].runways : []);
const hasRunway = (icao: string, runwayId: string) => airportRunways(icao).some(({ id }) => id === runwayId);

export type RunwaysPageOptions = {
  openScene?: (icao: string) => void;
  storage?: () => Storage;
};

/**
 * Shows which aircraft use the runways: on cards above the flight list, and on a page in the More tab, from which the
 * user can open a runway in the airport's 3D page.
 */
export function bindRunwaysPage(
  config: Pick<AppConfig, 'airports'>,
  navigation: Pick<HomeNavigation, 'openMoreChild'>,
  { openScene = openAirportScene, storage = () => window.sessionStorage }: RunwaysPageOptions = {},
): void {
  const byId = <Found extends HTMLElement = HTMLElement>(id: string) => document.getElementById(id) as Found;
  const root = document.documentElement;
  const airportCodes = sceneAirports.filter((icao) => airportRunways(icao).length && config.airports[icao]);

  document.querySelector('.app-flight-section-heading')!.insertAdjacentHTML('beforebegin', runwaySummaryMarkup());
  byId('app-runways-content').innerHTML = runwayPageMarkup(airportCodes.map((icao) => config.airports[icao]!));
  const summary = document.querySelector<HTMLElement>('.app-runway-summary')!;
  const cards = byId('app-runway-cards');
  const airportSelect = byId<HTMLSelectElement>('app-runway-airport');
  const detail = document.querySelector<HTMLElement>('.app-runway-detail-content')!;
  const runwaysView = document.querySelector<HTMLElement>('[data-settings-view="runways"]')!;
  const scroller = byId('app-settings-page');
  const boardAirportSelect = byId<HTMLSelectElement>('board-airport');
  const searchField = byId<HTMLInputElement>('national-flight-search');

  let airport = airportCodes.includes(boardAirportSelect.value) ? boardAirportSelect.value : (airportCodes[0] ?? '');
  let selectedRunway = '';
  const listeners = new AbortController();
  const { signal } = listeners;

  const isRunwaySummaryShown = () =>
    root.dataset['homePage'] === 'flights' &&
    root.dataset['flightsView'] !== 'all' &&
    airportCodes.includes(boardAirportSelect.value) &&
    !searchField.value.trim();

  const positionFeed = startFeed({
    url: () => `/api/flights?airport=${encodeURIComponent(airport)}`,
    errorMessage: 'FLIGHT_FEED_UNAVAILABLE',
    intervalMs: POLL_MS,
    isNeeded: () => isPageVisible() && (isRunwaySummaryShown() || !runwaysView.hidden),
    read: (answer) => checkPositionsResponse(answer, airport),
    serverTime: ({ server_time: time }) => (isNumber(time) ? time : Date.parse(String(time)) / 1000),
    onRequest: () => queueMicrotask(renderRunways), // not at once: the first request starts before startFeed() returns
    onChange: () => renderRunways(),
  });

  const stickyRunwayButtons = watchStickyBar({
    scroller,
    anchor: () => detail.querySelector('.app-runway-lock-anchor'),
    bar: () => detail.querySelector('.app-runway-lock'),
    isShown: () => !runwaysView.hidden,
  });

  function renderRunways(): void {
    if (signal.aborted) return;
    const isShown = isRunwaySummaryShown();
    const hasBoardAirportChanged = boardAirportSelect.value !== airport;
    if (isShown && hasBoardAirportChanged) {
      selectAirport(boardAirportSelect.value); // calls renderRunways() again
      return;
    }
    summary.hidden = !isShown;
    const states = classifyRunwayMovements(airport, positionFeed.response, pageClock.nowS());
    const chosen = states.find(({ runway }) => runway.id === selectedRunway) ?? states[0];
    if (!chosen) return;
    const feed = describeFeed();
    morphHTML(cards, runwayCardsMarkup(airport, states, feed));
    morphHTML(detail, runwayDetailMarkup(airport, states, chosen, feed));
    stickyRunwayButtons.scheduleCheck();
  }

  function describeFeed(): RunwayFeed {
    const { response: snapshot, hasFailed: failed, isRequesting: loading } = positionFeed;
    const snapshotAt = snapshot?.['snapshot_at'];
    return {
      hasSnapshot: snapshot !== undefined,
      loading,
      failed,
      delayed: snapshot?.['status'] === 'delayed',
      snapshotAt: typeof snapshotAt === 'number' ? snapshotAt : undefined,
    };
  }

  function selectAirport(icao: string, runwayId = '', { alsoSelectOnBoard = true } = {}): void {
    if (!airportCodes.includes(icao)) return;
    if (icao === airport) {
      if (hasRunway(icao, runwayId)) selectedRunway = runwayId;
      renderRunways();
      refreshPositionsIfOld();
      return;
    }
    airport = icao;
    selectedRunway = runwayId;
    void positionFeed.refresh();
    airportSelect.value = icao;
    if (!runwaysView.hidden) scroller.scrollTop = 0;
    if (alsoSelectOnBoard && boardAirportSelect.value !== icao) {
      boardAirportSelect.value = icao;
      boardAirportSelect.dispatchEvent(new Event('change', { bubbles: true }));
    }
    renderRunways();
  }

  /** Requests positions only if the last ones are old. Otherwise each switch between pages would cause a request. */
  function refreshPositionsIfOld(): void {
    const areRecent = pageClock.nowS() - positionFeed.receivedAt < MIN_REFRESH_INTERVAL_S;
    if (!areRecent) void positionFeed.refresh();
  }

  function openRunway(runwayId: string): void {
    selectedRunway = runwayId;
    openRunwaysView();
    refreshPositionsIfOld();
  }

  function openRunwaysView(): void {
    navigation.openMoreChild('runways');
    renderRunways();
  }

  /** Opens the airport page at a runway. Stores the runway for that page only when it is certain to open. */
  async function openSceneAtRunway(runwayId: string): Promise<void> {
    const icao = airport;
    if (!hasRunway(icao, runwayId)) return;
    try {
      const isReady = await currentRuntime()?.prepareAirport?.(icao);
      const isStillSelected = airport === icao;
      if (isReady !== true || signal.aborted || !isStillSelected) return;
      const handoff: RunwayFocusHandoff = { airport: icao, id: runwayId, at: Date.now() };
      writeStored(FOCUS_KEY, JSON.stringify(handoff), storage);
      openScene(icao);
    } catch (cause) {
      console.warn(`${icao} could not be opened`, cause); // prepareAirport() has shown the error
    }
  }

  function onBoardChange(): void {
    if (airportCodes.includes(boardAirportSelect.value)) selectAirport(boardAirportSelect.value);
    else renderRunways();
  }

  /** Returns the runway whose button for an action was clicked, if any. */
  const findClickedRunwayId = (event: Event, action: 'select' | 'map' | 'lock') =>
    (event.target as Element).closest(`[data-runway-${action}]`)?.getAttribute(`data-runway-${action}`);

  byId('app-open-runways').addEventListener(
    'click',
    () => {
      openRunwaysView();
      void positionFeed.refresh();
    },
    { signal },
  );
  cards.addEventListener(
    'click',
    (event) => {
      const runwayId = findClickedRunwayId(event, 'select');
      if (runwayId) openRunway(runwayId);
    },
    { signal },
  );
  detail.addEventListener(
    'click',
    (event) => {
      const runwayIdForMap = findClickedRunwayId(event, 'map');
      if (runwayIdForMap) void openSceneAtRunway(runwayIdForMap);
      const chosenRunwayId = findClickedRunwayId(event, 'lock');
      if (!chosenRunwayId) return;
      selectedRunway = chosenRunwayId;
      renderRunways();
    },
    { signal },
  );
  airportSelect.addEventListener('change', () => selectAirport(airportSelect.value), { signal });
  boardAirportSelect.addEventListener('change', onBoardChange, { signal });
  searchField.addEventListener('input', renderRunways, { signal });
  window.addEventListener('airport-brands-updated', renderRunways, { signal });
  const renderAndRefresh = () => {
    renderRunways();
    refreshPositionsIfOld();
  };
  document.addEventListener('airport-home-page-change', renderAndRefresh, { signal });
  createForegroundInterval(renderRunways, POLL_MS); // movements also become outdated while no response arrives
  const updateIfVisible = (isVisible: boolean) => {
    if (isVisible) renderRunways();
  };
  onVisibilityChange(updateIfVisible, signal);
  window.addEventListener(
    'pagehide',
    () => {
      listeners.abort();
      positionFeed.dispose();
      stickyRunwayButtons.dispose();
    },
    { once: true },
  );

  const runtime = currentRuntime();
  if (runtime) {
    runtime.captureRunway = () => ({ airport, selected: selectedRunway });
    // Does not change the flight board's airport. The board restores its own, which may be one without runways here.
    runtime.restoreRunway = (state) => selectAirport(state?.airport, state?.selected, { alsoSelectOnBoard: false });
  }
  airportSelect.value = airport;
  renderAndRefresh(); // the page may have started on the flights tab
}

function checkPositionsResponse(response: unknown, icao: string): Record<string, unknown> {
  if (!isRecord(response) || response['airport'] !== icao || !FEED_STATES.includes(response['status']))
    throw new Error('The response contains no positions');
  return response;
}
