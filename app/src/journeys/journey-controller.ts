/*
 * Connects the trips held by the native app with the home page. `sync` owns the trip state,
 * `detailFlight` the open flight and `sheet` the settings, and the pages read all three through
 * one `view` object. Events from the document, the window, the native app and a minute timer lead
 * to a reload, a flight check or a redraw. The parts refer to each other through callbacks, so
 * `sync.connect` is called only after all of them exist. When the page is hidden for good,
 * everything is taken down once.
 */
import type { MapUpdateRow } from '../home/packages/manager';
import type { HomeNavigation } from '../home/shell/navigation';
import type { AppConfig } from '../runtime/app-config';
import { getMemberClient, type MemberClient } from '../runtime/member/client';
import { nativeApp } from '../runtime/native/native-bridge';
import { createForegroundInterval, onVisibilityChange } from '../runtime/page/page-visibility';
import { currentRuntime } from '../runtime/runtime-object';
import { bindFlightDetailPage } from './detail/page';
import { createSettingsSheet } from './detail/settings-sheet';
import { createDetailFlight } from './detail-flight';
import { createRememberedFlights, findTrackForFlight, openFlightAttributes } from './flight-keys';
import { createGuidanceBridge } from './guidance/bridge';
import { bindJourneyActions, TRIP_GONE } from './journey-actions';
import { bindJourneyPages } from './journey-pages';
import { type JourneysPlugin, journeysPlugin } from './journey-plugin';
import type { JourneyState, JourneyView, TripFilter } from './journey-state';
import { createJourneySync } from './journey-sync';
import { createNotice } from './notice';
import { refreshGuidanceSummarySlots } from './pages/trips-hero';

const MINUTE_MS = 60_000;
/**
 * Separates the two kinds of notification target: "map:RCKH" opens the map of RCKH, and any other
 * text is the key of a trip.
 */
const MAP_TARGET_PREFIX = 'map:';
const TRIP_FILTERS: readonly TripFilter[] = ['all', 'self', 'pickup'];

export type JourneyController = {
  /** Remembers the airport that the user opened last. */
  recent(icao: string): Promise<JourneyState>;
  /** Sets the installed and the latest version of each airport's map. */
  maps(rows: readonly MapUpdateRow[]): void;
  /**
   * Returns the current state at the time of the call, not a subscription to later ones.
   */
  state(): JourneyState;
};

/**
 * Replaces the services that the controller uses; each one left out falls back to the app's own.
 */
export type JourneyControllerOptions = {
  members?: Pick<MemberClient, 'state' | 'subscribe'>;
  plugin?: JourneysPlugin;
  app?: Pick<typeof nativeApp, 'addListener'>;
};

/** Manages the user's trips on the home page: loads them from the native app and redraws the pages that show them. */
export function createJourneyController(
  config: AppConfig,
  navigation: HomeNavigation,
  { members = getMemberClient(), plugin = journeysPlugin, app = nativeApp }: JourneyControllerOptions = {},
): JourneyController {
  // Can be missing. The controller then works without offering its functions to other scripts.
  const runtime = currentRuntime();
  const isConfigured = (icao: string) => Object.hasOwn(config.airports, icao);
  let filter: TripFilter = 'all';
  // Set on `pagehide`, so that an answer arriving later no longer draws anything.
  let disposed = false;

  const sheet = createSettingsSheet();
  const notice = createNotice();
  const guidance = createGuidanceBridge({ plugin, notify: notice.show });
  const rememberedFlights = createRememberedFlights(isConfigured);
  const sync = createJourneySync({
    plugin,
    members,
    notify: notice.show,
    redraw,
    onState: openRequestedPages,
    // Runs when the trips pass to another owner. The open flight may carry a trip of the previous
    // one, so it is cleared and its page and sheet are closed.
    onOwnerChange() {
      detailFlight.clear();
      navigation.closeFlightDetail();
      sheet.close();
    },
  });
  const detailFlight = createDetailFlight({
    navigation,
    isConfigured,
    // A function rather than a list, because `sync` replaces its state. Likewise, `render` reaches
    // `detailPage`, which is created further down, so it must not be called before then.
    trips: () => sync.state.tracks,
    findListed: rememberedFlights.find,
    notify: notice.show,
    closeSheet: sheet.close,
    render: () => detailPage.renderFlightDetail(),
  });

  // Getters read the current value on each access. The pages can keep this one object and still
  // see every change.
  const view: JourneyView = {
    get state() {
      return sync.state;
    },
    get ready() {
      return sync.ready;
    },
    get owner() {
      return sync.owner;
    },
    get filter() {
      return filter;
    },
    get mapUpdates() {
      return sync.mapVersions.filter(({ updateAvailable }) => updateAvailable);
    },
    get detail() {
      return detailFlight.currentItem();
    },
    get fromFlights() {
      return detailFlight.fromFlights;
    },
    get setting() {
      return sheet.setting;
    },
    get saving() {
      return sheet.saving;
    },
  };
  const pages = bindJourneyPages({ config, navigation, view, members });
  const detailPage = bindFlightDetailPage({
    config,
    navigation,
    view,
    settingsPanel: sheet.panel,
    isSettingsOpen: () => sheet.isOpen,
    closeSettings: sheet.close,
  });

  // A function declaration, because `sync` receives it above, before this point is reached.
  function redraw(): void {
    if (disposed) return;
    pages.render();
    detailPage.renderFlightDetail();
  }

  /** Opens the pages that a notification, the native app or an airport page has requested, if any. */
  function openRequestedPages({ pending: notificationTarget, pendingTransport, tracks }: JourneyState): void {
    // Runs for each new state, whether or not a notification is pending, as the request of an
    // airport page is stored separately.
    detailFlight.openFlightRequestedByAirportPage();
    if (pendingTransport) currentRuntime()?.transportGuidance?.resume();
    if (!notificationTarget) return;
    if (notificationTarget.startsWith(MAP_TARGET_PREFIX))
      navigation.openAirportMap(notificationTarget.slice(MAP_TARGET_PREFIX.length));
    else if (tracks.some(({ key }) => key === notificationTarget)) {
      // The reminders are opened first, so the trip's detail page ends up on top of them.
      navigation.openReminders();
      detailFlight.openTrip(notificationTarget);
    } else notice.show(TRIP_GONE);
  }

  // Shows the sentence to the user and also rejects the caller's promise. The return type `never`
  // lets it stand in for a missing value after `??`.
  function failWithNotice(sentence: string): never {
    notice.show(sentence);
    throw new Error(sentence);
  }

  function setFilter(newFilter: unknown): void {
    // An unknown value keeps the current filter: with "self" active, "other" leaves "self" in
    // place.
    filter = TRIP_FILTERS.find((knownFilter) => knownFilter === newFilter) ?? filter;
    redraw();
  }

  const actions = bindJourneyActions({
    navigation,
    members,
    plugin,
    sync,
    detailFlight,
    sheet,
    detailPage,
    isConfigured,
    redraw,
    notify: notice.show,
    setFilter,
  });

  if (runtime)
    Object.assign(runtime, {
      captureFlightDetail: detailFlight.capture,
      restoreFlightDetail: detailFlight.restore,
      restoreTripFilter: setFilter,
      rememberJourneyFlight: rememberedFlights.remember,
      // Stores the row first and then builds the attributes from the reference, so a later click
      // can find the flight by it.
      journeyFlightAttributes: (row, icao, payload) =>
        openFlightAttributes(rememberedFlights.remember(row, icao, payload)),
      journeyTransportItem(row) {
        // Before the trips are loaded the answer is null, the same as for a flight that is not
        // tracked.
        const t = sync.ready && row ? findTrackForFlight(sync.state.tracks, row) : undefined;
        return t ? { t, flight: t.flight, fetched_at: t.fetched_at, verified: true } : null;
      },
      async saveJourneyTransport(key, choice) {
        if (!sync.ready) failWithNotice('正在讀取行程，請稍後再試。');
        const { tracks } = await sync.update('transport', { key, choice }); // `sync` shows its own errors.
        // The trip can be missing from the answer if it was removed in the meantime. The caller
        // then gets an error instead of undefined.
        return tracks.find((trip) => trip.key === key) ?? failWithNotice(TRIP_GONE);
      },
    } satisfies Partial<typeof runtime>);

  // ── Events that update the trips ──

  const listeners = new AbortController();
  // Removes the listeners of document, window and visibility together.
  const { signal } = listeners;
  const listenToDocument = (name: string, listener: (event: Event) => unknown) =>
    document.addEventListener(name, listener, { signal });

  listenToDocument('airport-app-schedule', (event) => {
    const payload = (event as CustomEvent).detail;
    // Comes before the request, so the redraw that follows the answer already shows the newer
    // flight.
    detailFlight.updateFromSchedule(payload);
    // The response to `ingest` redraws all pages.
    if (sync.ready) void sync.requestQuietly(() => plugin.ingest({ payload }));
    else detailPage.renderFlightDetail();
  });
  listenToDocument('airport-home-page-change', () => {
    // Redraws at once with the known state. The check runs separately, and `sync` limits how often
    // it reaches the service.
    redraw();
    void sync.checkFlights();
  });
  onVisibilityChange(sync.reloadTrips, signal);
  listenToDocument('airport-app-network-change', sync.saveNetworkPermission);
  listenToDocument('airport-guidance-change', () => refreshGuidanceSummarySlots());
  window.addEventListener('airport-brands-updated', redraw, { signal });
  window.addEventListener('airport-member-profile-changed', redraw, { signal });

  // Adding a native listener is asynchronous, so these are promises of handles, needed again for
  // the removal.
  const nativeListeners = [
    plugin.addListener('openJourney', sync.reloadTrips),
    plugin.addListener('openTransport', sync.reloadTrips),
    app.addListener('appStateChange', ({ isActive }) => {
      // The event also reports that the app goes to the background, when there is nothing to
      // reload.
      if (isActive) void sync.reloadTrips();
    }),
  ];
  for (const listener of nativeListeners)
    listener.catch((cause) => console.warn('The native side will not report trips', cause));

  // Starts only now because its callbacks use `detailFlight`, `pages` and `detailPage`. Calling
  // them before those constants are set would throw a `ReferenceError`.
  sync.connect();
  // The redraw keeps texts that depend on the time current, even if the reload brings nothing new.
  const minuteTimer = createForegroundInterval(() => {
    redraw();
    void sync.reloadTrips();
  }, MINUTE_MS);

  window.addEventListener(
    'pagehide',
    () => {
      // Set first, so that a redraw caused by the steps below has no effect.
      disposed = true;
      minuteTimer.dispose();
      sync.dispose();
      listeners.abort();
      // If a listener could not be added, there is nothing to remove.
      for (const listener of nativeListeners) listener.then((handle) => handle.remove()).catch(() => undefined);
      for (const part of [guidance, actions, pages, detailPage, sheet, notice]) part.dispose();
    },
    { once: true },
  );
  // Draws the pages once without waiting for the trips; `view.ready` tells them whether these have
  // been loaded.
  redraw();

  return {
    recent: (icao) => sync.update('recent', { airport: icao }),
    maps: sync.setMapVersions,
    state: () => sync.state,
  };
}
