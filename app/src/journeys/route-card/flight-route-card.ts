import { escapeHtml } from '../../core/text';
import type { AppConfig } from '../../runtime/app-config';
import { loadingPlaceholder } from '../../runtime/page/loading-placeholder';
import { ctaIcon } from '../../runtime/page/page-utilities';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { isOnline } from '../../runtime/requests/app-fetch';
import { startFeed } from '../../runtime/requests/feed';
import { pageNow } from '../../runtime/requests/page-clock';
import type { JourneyFlight } from '../journey-state';
import {
  isWorthTracking,
  type RouteCardState,
  type RouteCardView,
  type RouteFlight,
  routeCardState,
  routeStatusText,
} from './card-state';
import { createRouteCardDialog } from './info-dialog';
import { aircraftGlyph, drawFlightRouteMap } from './map';
import { isRecent, matchObservedAircraft, type ObservedAircraft, readObservedAircraft } from './observation';
import { createPlaneMotion } from './plane-motion';
import { flightRouteEndpoints } from './route';
import { loadWorld, type World } from './world';
import './route-card.css';

export type FlightRouteCardOptions = RouteFlight & { config: Pick<AppConfig, 'airports'>; fetcher?: typeof fetch };

export type FlightRouteCard = {
  setFlight(flight: JourneyFlight, state?: Partial<Omit<RouteFlight, 'flight'>>): void;
  dispose(): void;
};

const POLL_MS = 15_000;
const PAGE_EVENTS = ['airport-app-network-change', 'airport-context-page-visibility'];

/** The card "航班追蹤" on a flight's detail page: a world map with the route and, near Taiwan, the aircraft. */
export function createFlightRouteCard(
  slot: HTMLElement,
  { config, fetcher, ...initialFlight }: FlightRouteCardOptions,
): FlightRouteCard {
  let routeFlight: RouteFlight = initialFlight;
  let worldMap: World | 'failed' | undefined;
  let matchedAircraft: ObservedAircraft | null = null;
  let state: RouteCardState = 'waiting';
  let hasShownMap = false;
  let drawnKey = '';
  let dialog: ReturnType<typeof createRouteCardDialog> | undefined;

  const lifetime = new AbortController();
  const reducedMotion = matchMedia('(prefers-reduced-motion: reduce)');
  const motion = createPlaneMotion(() => isActive() && !reducedMotion.matches);

  function isActive(): boolean {
    const { contextPage, flightDetail, homePage } = document.documentElement.dataset;
    const isDetailOpenInFlightsTab = homePage === 'flights' && flightDetail === 'true' && !contextPage;
    return isDetailOpenInFlightsTab && isPageVisible() && !lifetime.signal.aborted;
  }

  const positions = startFeed({
    url: '/api/island-flights',
    intervalMs: POLL_MS,
    fetcher,
    isNeeded: () => isActive() && isOnline() && isWorthTracking(routeFlight, pageNow()),
    read: readObservedAircraft,
    onChange({ response = [], hasFailed }) {
      const matches = matchObservedAircraft(routeFlight.flight, response, pageNow());
      if (!hasFailed) matchedAircraft = matches.length === 1 ? matches[0] : null;
      render();
    },
  });

  /** Works out what the card shows now. */
  function createView(trackable: boolean, now: number): RouteCardView {
    const observed = matchedAircraft && isRecent(matchedAircraft, now) ? matchedAircraft : null;
    const { response, hasFailed: failed } = positions;
    const online = isOnline();
    const isWaitingForFirstPositions = trackable && online && !response && !failed;
    // Once the map is shown it stays, even if the search for the aircraft begins later.
    const loading = !worldMap || (isWaitingForFirstPositions && !hasShownMap);
    const isObserved = observed !== null;
    return { state: routeCardState(routeFlight, isObserved, now), observed, loading, failed, online, trackable };
  }

  function render(): void {
    if (lifetime.signal.aborted) return;
    const now = pageNow();
    const trackable = isWorthTracking(routeFlight, now);
    if (!trackable) matchedAircraft = null;
    const view = createView(trackable, now);
    const { observed } = view;
    state = view.state;
    if (!view.loading) hasShownMap = true;
    const loadedWorld = typeof worldMap === 'object' ? worldMap : undefined;
    const endpoints = loadedWorld ? flightRouteEndpoints(routeFlight.flight, config, loadedWorld.worldAirports) : null;
    const key = JSON.stringify([
      view,
      isActive(),
      reducedMotion.matches,
      endpoints,
      !loadedWorld,
      routeFlight.flight.remark,
    ]);
    if (key === drawnKey) return;
    drawnKey = key;

    motion.stop();
    const map =
      loadedWorld && !view.loading
        ? drawFlightRouteMap(endpoints, observed, state, { land: loadedWorld.worldLand, now })
        : null;
    const hadFocus = slot.contains(document.activeElement);
    slot.innerHTML = cardMarkup(view, map?.markup);
    if (hadFocus) focusInfoButton();
    const plane = slot.querySelector('[data-route-plane]');
    if (plane && map?.drawing) motion.start(plane, map.drawing, observed);
  }

  async function loadWorldAndRender(): Promise<void> {
    worldMap = await loadWorld().catch((cause) => {
      console.warn('No world map for the route card', cause);
      return 'failed' as const;
    });
    render();
  }

  /** Redraws the card, so that an outdated position disappears, and loads the map again if that has failed before. */
  function redrawAndRetryMap(): void {
    if (worldMap === 'failed' && isActive()) void loadWorldAndRender();
    render();
  }

  /** Draws the card again and requests positions, for example when the page becomes visible or the phone is online. */
  function redrawAndRequestPositions(): void {
    motion.stop();
    drawnKey = '';
    redrawAndRetryMap();
    void positions.refresh();
  }

  function focusInfoButton(): void {
    slot.querySelector<HTMLElement>('[data-route-info]')?.focus({ preventScroll: true });
  }

  function onInfoClick({ target }: Event): void {
    if (!(target as Element).closest('[data-route-info]')) return;
    dialog ??= createRouteCardDialog(focusInfoButton);
    dialog.open({ isDemo: state === 'planned-route', isStill: reducedMotion.matches });
  }

  const { signal } = lifetime;
  slot.addEventListener('click', onInfoClick, { signal });
  reducedMotion.addEventListener('change', redrawAndRequestPositions, { signal });
  for (const name of PAGE_EVENTS) document.addEventListener(name, redrawAndRequestPositions, { signal });
  for (const name of ['online', 'offline']) window.addEventListener(name, redrawAndRequestPositions, { signal });
  onVisibilityChange(redrawAndRequestPositions, signal);
  const timer = setInterval(redrawAndRetryMap, POLL_MS);
  render();
  void loadWorldAndRender();
  // Delayed, because positions are only requested while the detail page is open. It opens right after this function has
  // returned.
  queueMicrotask(positions.refresh);

  return {
    setFlight(flight, { verified = routeFlight.verified, fetchedAt = routeFlight.fetchedAt } = {}) {
      routeFlight = { flight, verified, fetchedAt };
      render();
    },
    dispose() {
      lifetime.abort();
      dialog?.dispose();
      clearInterval(timer);
      positions.dispose();
      motion.stop();
    },
  };
}

const legendKey = (kind: string, text: string) =>
  `<span><svg viewBox="-12 -12 24 24" aria-hidden="true"><path class="app-route-plane is-${kind}" d="${aircraftGlyph}"/></svg>${text}</span>`;

function cardMarkup(
  view: RouteCardView,
  map = '<p class="app-setting-note">航線地圖暫時無法載入，請稍後再試。</p>',
): string {
  return `<section class="app-flight-section app-flight-route">${[
    `<div class="app-route-heading"><h2>航班追蹤</h2><button type="button" class="small-icon" data-route-info aria-label="航線與位置說明">${ctaIcon('info')}</button></div>`,
    view.loading ? `<div aria-busy="true">${loadingPlaceholder('card', 1, '正在讀取航班追蹤地圖')}</div>` : map,
    view.state === 'planned-route'
      ? ''
      : `<div class="app-route-legend">${legendKey('planned', '預計航線')}${legendKey('observed', '實際觀測')}</div>`,
    `<p class="app-route-observation" role="status" aria-live="polite">${escapeHtml(routeStatusText(view))}</p>`,
    view.observed ? `<p class="app-setting-note">${positionNote(view.observed)}</p>` : '',
  ].join('')}</section>`;
}

function positionNote({ lat, lon, altitudeM }: ObservedAircraft): string {
  const height = altitudeM === null ? '' : ` · 高度 ${Math.round(altitudeM).toLocaleString('en-US')} m`;
  return `${lat.toFixed(4)}° N · ${lon.toFixed(4)}° E${height}`;
}
