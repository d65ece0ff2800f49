import type { GeoPoint } from '../../core/geo-frame';
import { asRecord } from '../../core/readers';
import { isValidCoordinate } from '../../flights/geo-helpers';
import type { RoadRouteSummary } from '../../journeys/guidance/summary';
import type { AppGeolocation, LocationSettings } from '../../runtime/location/device-location';
import { registerPlugin } from '../../runtime/native/native-bridge';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { currentRuntime } from '../../runtime/runtime-object';
import { pageGeolocation, pageLocationSettings } from '../guidance/common';
import type { RouteMapPreview, RouteMapState, TransportRouteMap } from '../map/map-types';
import { PAGE_NAME } from '../page/session';
import { applyNativeAction, createControlRegistry } from './controls';
import { createNativeMapState } from './map-state';
import { createPositionForwarding } from './position-forwarding';
import type { DocumentStamp, NativeTransportMapPlugin, NativeTransportPage, TransportAction } from './records';
import { createNativeRowReader, readOpenDialog, sheetRows } from './sheet-rows';
import './native.css';

const NOTICE_DURATION_MS = 15_000;

/** Colours of the native page, and the CSS variables of the web page from which they are read. */
const THEME_VARIABLES = {
  bg: '--page',
  panel: '--glass',
  'panel-solid': '--surface',
  text: '--ink',
  muted: '--ink-soft',
  line: '--line',
  accent: '--accent',
  'cta-text': '--on-accent',
  'tab-selected': '--accent-soft',
};
/** Attributes that tell whether the web page shows its fields, routes or the guidance. */
const VIEW_ATTRIBUTES = ['data-transport-immersive', 'data-transport-guidance', 'data-transport-guidance-phase'];
/** When one of these attributes changes in the web page, the native page must be updated. */
const PAGE_ATTRIBUTES = [
  'hidden',
  'inert',
  'disabled',
  'aria-disabled',
  'aria-selected',
  'aria-pressed',
  'open',
  'data-transport-awaiting-flight',
  ...VIEW_ATTRIBUTES,
];
/** Events of the web page after which the native page must be updated. */
const PAGE_EVENTS = [
  'airport-guidance-road-route',
  'airport-context-page-visibility',
  'airport-transport-context-change',
];

// The native page stays open when the web page is reloaded. With this id and the number of the message, the native app
// can ignore messages that arrive too late.
const pageLoadId = crypto.randomUUID?.() ?? `${Date.now().toString(36)}-${Math.random().toString(36).slice(2)}`;
let sequence = 0;
let nativePageCount = 0;

/** Identifies the next message by the id of this page load and a number that increases with each message. */
const nextDocumentStamp = (): DocumentStamp => ({ document: pageLoadId, sequence: ++sequence });
const ignoreError = () => undefined;

export type NativeTransportMapOptions = {
  api?: NativeTransportMapPlugin;
  onBack?(): void;
  getTitle?(): string;
  settings?: LocationSettings;
  geolocation?: AppGeolocation;
};

function readTheme(page: HTMLElement): Record<string, string> {
  const style = getComputedStyle(page);
  const colours = Object.entries(THEME_VARIABLES).map(([key, name]) => [key, style.getPropertyValue(name).trim()]);
  return Object.fromEntries(colours);
}

/**
 * Creates the native transport page, which covers the hidden web page on Android. It shows the content of the web page.
 * The user's actions are repeated on the web page.
 */
export function createNativeTransportMap(
  page: HTMLElement,
  {
    api = registerPlugin<NativeTransportMapPlugin>('NativeTransportMap'),
    onBack,
    getTitle = () => '機場交通',
    settings = pageLocationSettings(),
    geolocation = pageGeolocation(),
  }: NativeTransportMapOptions = {},
): TransportRouteMap {
  const root = document.documentElement;
  const session = `transport-page-${pageLoadId}-${++nativePageCount}`;
  const controls = createControlRegistry(page);
  const listeners = new AbortController();
  const { signal } = listeners;
  let route: RouteMapState = { airport: '' };
  let tripKey = ''; // identifies the trip that the page shows
  let previewedRoute: RouteMapPreview | null = null;
  let onPointPicked: ((point: GeoPoint) => void) | null = null;
  let notice = '';
  let noticeTimer: ReturnType<typeof setTimeout> | undefined;
  let lastSentJson: string | undefined; // the last page that was sent; undefined if it must be sent again
  let isNativePageOpen = false; // the native app has received a page, and was not told to close it
  let isSendingQueued = false;

  const isActive = () => !signal.aborted && !page.hidden && !page.inert && root.dataset.contextPage === PAGE_NAME;
  const positionForwarding = createPositionForwarding({ api, session, settings, geolocation, isActive });

  /** Returns what the native page must show: the current content of the web page. */
  function readPageContent(): Omit<NativeTransportPage, keyof DocumentStamp> {
    controls.forgetElements(); // the reader below adds the page's current controls again
    const reader = createNativeRowReader(controls);
    const stage = [tripKey, ...VIEW_ATTRIBUTES.map((name) => page.getAttribute(name) ?? '')].join('|');
    return {
      session,
      headerTitle: getTitle(),
      dark: root.classList.contains('night'),
      theme: readTheme(page),
      rows: sheetRows(page, reader, { hasAirport: Boolean(route.airport), notice }),
      modal: readOpenDialog(reader),
      map: createNativeMapState(page, { route, previewedRoute, tripKey, isPickingPoint: onPointPicked !== null }),
      immersive: true, // the native page always fills the screen
      stage,
      foreground: isPageVisible(),
    };
  }

  /** Sends the page to the native app, unless the app already has the same content. */
  async function sendPage(): Promise<void> {
    const content = readPageContent();
    const contentJson = JSON.stringify(content);
    if (contentJson === lastSentJson) return;
    lastSentJson = contentJson;
    isNativePageOpen = true;
    try {
      const answer = await api.renderTransportPage({ ...content, ...nextDocumentStamp() });
      const wasRefused = answer?.presented === false;
      if (wasRefused && isActive()) {
        // The native app does not show the page yet, so send the page again until it does. Wait for the next frame each
        // time, because an endless series of messages without a pause would block the web page.
        lastSentJson = undefined;
        requestAnimationFrame(sendPageSoon);
      }
    } catch (error) {
      lastSentJson = undefined;
      console.warn('Native transport presentation', (error as Error).message);
    }
  }

  function closeNativePage(): void {
    isNativePageOpen = false;
    lastSentJson = undefined;
    api.closeTransportPage({ session, ...nextDocumentStamp() }).catch(ignoreError);
  }

  function sendOrClosePage(): void {
    isSendingQueued = false;
    if (signal.aborted) return;
    if (isActive()) {
      positionForwarding.startOrStopWatch();
      void sendPage();
      return;
    }
    positionForwarding.stop();
    if (isNativePageOpen) closeNativePage();
  }

  /** Sends the page's content to the native app. Waits a moment, so that several changes are sent together. */
  function sendPageSoon(): void {
    if (isSendingQueued || signal.aborted) return;
    isSendingQueued = true;
    setTimeout(sendOrClosePage);
  }

  function saveRoadSummary(summary: RoadRouteSummary | null): void {
    const runtime = currentRuntime();
    if (runtime) runtime.transportRoadSummary = summary;
  }

  function onNativeAction(action: TransportAction): void {
    if (action.session !== session || !isActive()) return;
    const { kind, id, point, summary = null } = action;
    switch (kind) {
      case 'back':
        onBack?.();
        break;
      case 'location':
        void positionForwarding.request().then(sendPageSoon);
        break;
      case 'map-point':
        if (isValidCoordinate(point)) onPointPicked?.(point);
        break;
      case 'route-summary':
        saveRoadSummary(summary);
        document.dispatchEvent(new CustomEvent('airport-transport-road-summary', { detail: summary }));
        break;
      default:
        if (id) applyNativeAction(controls.elementOf(id), action);
    }
    sendPageSoon();
  }

  function showNotice(text: string): void {
    notice = text;
    clearTimeout(noticeTimer);
    if (text) noticeTimer = setTimeout(showNotice, NOTICE_DURATION_MS, '');
    sendPageSoon();
  }

  root.dataset.nativeTransport = 'android';
  const listening = api.addListener('transportAction', onNativeAction).catch(ignoreError);
  const observer = new MutationObserver(sendPageSoon);
  observer.observe(page, { subtree: true, childList: true, characterData: true, attributeFilter: PAGE_ATTRIBUTES });
  observer.observe(root, { attributeFilter: ['class', 'data-context-page'] });
  observer.observe(document.body, { subtree: true, childList: true, attributeFilter: ['open'] });
  for (const name of ['load', 'error']) page.addEventListener(name, sendPageSoon, { signal, capture: true });
  for (const name of PAGE_EVENTS) document.addEventListener(name, sendPageSoon, { signal });
  onVisibilityChange(sendPageSoon, signal);
  const onNotice = (event: Event) => showNotice(String(asRecord((event as CustomEvent).detail).body ?? ''));
  document.addEventListener('airport-guidance-notice', onNotice, { signal });
  const unsubscribe = settings.subscribe(sendPageSoon);

  return {
    sync: sendPageSoon,
    currentPosition: positionForwarding.currentPosition,
    pickPoint(callback) {
      onPointPicked = callback;
      sendPageSoon();
    },
    update(next) {
      route = next;
      sendPageSoon();
    },
    preview(next) {
      previewedRoute = next;
      sendPageSoon();
    },
    clear(airport = '') {
      route = { airport };
      previewedRoute = null;
      onPointPicked = null;
      sendPageSoon();
    },
    context(key) {
      if (key === tripKey) return;
      tripKey = key;
      previewedRoute = null;
      onPointPicked = null;
      saveRoadSummary(null);
      sendPageSoon();
    },
    dispose() {
      listeners.abort();
      clearTimeout(noticeTimer);
      positionForwarding.dispose();
      observer.disconnect();
      unsubscribe();
      listening.then((handle) => handle?.remove()).catch(ignoreError);
      closeNativePage();
    },
  };
}
