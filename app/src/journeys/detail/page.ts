import { isCargoFlight } from '../../flights/flight-status-text';
import type { HomeNavigation } from '../../home/shell/navigation';
import type { AppConfig } from '../../runtime/app-config';
import { morphHTML } from '../../runtime/page/morph-html';
import { currentRuntime } from '../../runtime/runtime-object';
import { journeyFlightKey } from '../flight-keys';
import { drawControls } from '../journey-markup';
import { areNotificationsOn, type JourneyFlightItem, type JourneyView } from '../journey-state';
import { createFlightRouteCard, type FlightRouteCard } from '../route-card/flight-route-card';
import { createAircraftArtReveal } from './aircraft-art-reveal';
import { flightSettingsMarkup } from './flight-settings';
import { observeFlightFooterHeight } from './footer-height';
import { flightDetailMarkup } from './markup';
import './page.css';

const ROUTE_SLOT = '#app-flight-route-slot';

export type FlightDetailPageOptions = {
  config: AppConfig;
  navigation: HomeNavigation;
  view: JourneyView;
  /** The section inside the sheet's dialog that `renderSettings` fills. */
  settingsPanel: HTMLElement;
  isSettingsOpen(): boolean;
  /** Also forgets what was to be changed. */
  closeSettings(): void;
};

export type FlightDetailPage = {
  /** Redraws the page if it is open, and closes it when there is no flight to show. */
  render(): void;
  /** Fills the sheet, or closes it when there is nothing to change. */
  renderSettings(): void;
  /** The page closed: the next flight slides in again, and no route is drawn any more. */
  reset(): void;
  dispose(): void;
};

/** The page of one flight, and what its sheet offers when the flight is a trip. */
export function bindFlightDetailPage({
  config,
  navigation,
  view,
  settingsPanel,
  isSettingsOpen,
  closeSettings,
}: FlightDetailPageOptions): FlightDetailPage {
  const page = document.getElementById('app-flight-detail-page')!;
  const content = document.getElementById('app-flight-detail-content')!;
  const art = createAircraftArtReveal();
  const footer = observeFlightFooterHeight(page);
  let shown = { listed: '', track: '' };
  /** Stays the same when the flight becomes a trip, and when a trip's flight gets another time. */
  let identity = '';
  let route: FlightRouteCard | undefined;
  /** The choice with the focus, which it loses while it is being saved. */
  let chosen = '';

  function identify({ flight, t }: JourneyFlightItem): boolean {
    const next = { listed: journeyFlightKey(flight, flight.airport), track: t?.key ?? '' };
    const isSame = next.listed === shown.listed || (next.track !== '' && next.track === shown.track);
    shown = next;
    if (!isSame) identity = next.listed;
    return isSame;
  }

  function closeRoute(): void {
    route?.dispose();
    route = undefined;
  }

  function render(): void {
    if (!navigation.isFlightDetail()) return;
    const item = view.detail;
    if (!item) {
      navigation.closeFlightDetail();
      return;
    }
    const { flight, fetched_at, verified } = item;
    const sceneAvailable = Object.hasOwn(config.airports, flight.airport);
    const fromFlights = view.fromFlights && sceneAvailable;
    const runtime = currentRuntime();
    const scrollTop = page.scrollTop;
    const focused = document.activeElement as HTMLElement | null;

    const isSame = identify(item);
    if (!isSame || !fromFlights) closeRoute();
    const drawnSlot = route ? content.querySelector(ROUTE_SLOT) : null;
    drawnSlot?.remove(); // patching would empty it
    morphHTML(
      content,
      flightDetailMarkup(item, {
        airports: runtime?.flightDirectory ?? config.airports,
        fromFlights,
        sceneAvailable,
        notifications: areNotificationsOn(view.state),
      }),
    );
    const slot = content.querySelector<HTMLElement>(ROUTE_SLOT);
    if (drawnSlot) slot?.replaceWith(drawnSlot);
    if (route) route.setFlight(flight, { verified, fetchedAt: fetched_at });
    else if (slot) route = createFlightRouteCard(slot, { flight, verified, fetchedAt: fetched_at, config });

    art.set(content.querySelector('.app-flight-summary-heading > .app-aircraft-card-art'), identity);
    footer.sync();
    navigation.openFlightDetail(flight.code || '航班詳情');
    runtime?.updateTransportFlight?.(item);
    page.scrollTop = isSame ? scrollTop : 0;
    if (focused !== document.activeElement && content.contains(focused)) focused!.focus({ preventScroll: true });
    if (isSettingsOpen()) renderSettings();
  }

  function renderSettings(): void {
    const track = view.detail?.t;
    const { setting, saving } = view;
    if (!track || !setting || (setting === 'role' && isCargoFlight(track.flight))) {
      closeSettings();
      return;
    }
    chosen = settingsPanel.querySelector<HTMLInputElement>('input:focus')?.value ?? chosen;
    const draw = saving ? morphHTML : drawControls; // the choice stands where the user put it until it has failed
    draw(settingsPanel, flightSettingsMarkup(setting, track, saving));
    if (saving || !chosen) return;
    settingsPanel.querySelector<HTMLElement>(`input[value="${chosen}"]`)?.focus({ preventScroll: true });
    chosen = '';
  }

  function reset(): void {
    art.dispose();
    closeRoute();
    shown = { listed: '', track: '' };
  }

  return {
    render,
    renderSettings,
    reset,
    dispose() {
      reset();
      footer.dispose();
    },
  };
}
