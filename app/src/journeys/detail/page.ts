import { isCargoFlight } from '../../flights/flight-status-text';
import type { HomeNavigation } from '../../home/shell/navigation';
import type { AppConfig } from '../../runtime/app-config';
import { morphHTML } from '../../runtime/page/morph-html';
import { currentRuntime } from '../../runtime/runtime-object';
import { journeyFlightKey } from '../flight-keys';
import { drawAndResetInputs } from '../journey-markup';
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
  /** The element inside the settings dialog that `renderFlightSettingsDialog` fills. */
  settingsPanel: HTMLElement;
  isSettingsOpen(): boolean;
  /** Closes the dialog and forgets which setting it was for. */
  closeSettings(): void;
};

export type FlightDetailPage = {
  /** Redraws the page if it is open. Closes it if there is no flight to show. */
  renderFlightDetail(): void;
  /** Fills the settings dialog, or closes it if there is nothing to set. */
  renderFlightSettingsDialog(): void;
  /** Must be called when the page has closed, so that the picture slides in again when the next flight is opened. */
  removeShownFlight(): void;
  dispose(): void;
};

/** Draws the page of one flight, and the settings dialog if the flight is one of the user's trips. */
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
  const pictureAnimation = createAircraftArtReveal();
  const footer = observeFlightFooterHeight(page);
  /**
   * The keys of the flight on the page. If either stays the same, it is still the same flight: the flight key changes
   * with the scheduled time, and the trip key when the user adds the flight to the trips or removes it.
   */
  let shownFlight = { flightKey: '', tripKey: '' };
  /**
   * The flight key when the page opened. It stays the same if the scheduled time changes, so that the aircraft picture
   * does not slide in again.
   */
  let pictureKey = '';
  let routeCard: FlightRouteCard | undefined;
  /** Value of the choice that had the focus. While it is saved, all choices are disabled and lose the focus. */
  let focusedChoice: string | undefined;

  const keysOf = ({ flight, t: trip }: JourneyFlightItem) => ({
    flightKey: journeyFlightKey(flight, flight.airport),
    tripKey: trip?.key ?? '',
  });

  function isShownFlight({ flightKey, tripKey }: typeof shownFlight): boolean {
    const isSameTrip = tripKey !== '' && tripKey === shownFlight.tripKey;
    return isSameTrip || flightKey === shownFlight.flightKey;
  }

  function removeRouteCard(): void {
    routeCard?.dispose();
    routeCard = undefined;
  }

  /** Draws the page, but leaves the element with the route card as it is, because a redraw would empty it. */
  function drawContent(markup: string): void {
    const routeElement = routeCard ? content.querySelector(ROUTE_SLOT) : null;
    routeElement?.remove();
    morphHTML(content, markup);
    if (routeElement) content.querySelector(ROUTE_SLOT)?.replaceWith(routeElement);
  }

  function updateRouteCard({ flight, verified, fetched_at: fetchedAt }: JourneyFlightItem): void {
    const slot = content.querySelector<HTMLElement>(ROUTE_SLOT);
    if (routeCard) routeCard.setFlight(flight, { verified, fetchedAt });
    else if (slot) routeCard = createFlightRouteCard(slot, { flight, verified, fetchedAt, config });
  }

  function renderFlightDetail(): void {
    if (!navigation.isFlightDetail()) return;
    const item = view.detail;
    if (!item) {
      navigation.closeFlightDetail();
      return;
    }
    const { flight } = item;
    const sceneAvailable = Object.hasOwn(config.airports, flight.airport);
    const fromFlights = view.fromFlights && sceneAvailable;
    const runtime = currentRuntime();
    const scrollTop = page.scrollTop;
    const focused = document.activeElement as HTMLElement | null;

    const keys = keysOf(item);
    const isSameFlight = isShownFlight(keys);
    if (!isSameFlight) pictureKey = keys.flightKey;
    shownFlight = keys;
    if (!isSameFlight || !fromFlights) removeRouteCard();
    drawContent(
      flightDetailMarkup(item, {
        airports: runtime?.flightDirectory ?? config.airports,
        fromFlights,
        sceneAvailable,
        notifications: areNotificationsOn(view.state),
      }),
    );
    updateRouteCard(item);
    const picture = content.querySelector<HTMLElement>('.app-flight-summary-heading > .app-aircraft-card-art');
    pictureAnimation.revealOnce(picture, pictureKey);
    footer.sync();
    navigation.openFlightDetail(flight.code || '航班詳情');
    runtime?.updateTransportFlight?.(item);
    page.scrollTop = isSameFlight ? scrollTop : 0;
    if (focused !== document.activeElement && content.contains(focused)) focused!.focus({ preventScroll: true });
    if (isSettingsOpen()) renderFlightSettingsDialog();
  }

  function renderFlightSettingsDialog(): void {
    const trip = view.detail?.t;
    const { setting, saving } = view;
    if (!trip || !setting || (setting === 'role' && isCargoFlight(trip.flight))) {
      closeSettings();
      return;
    }
    focusedChoice = settingsPanel.querySelector<HTMLInputElement>('input:focus')?.value ?? focusedChoice;
    const markup = flightSettingsMarkup(setting, trip, saving);
    if (saving) {
      morphHTML(settingsPanel, markup); // Disables the choices, but keeps the one that the user has made.
    } else {
      drawAndResetInputs(settingsPanel, markup); // Enables the choices and selects the saved one.
      restoreFocus();
    }
  }

  function restoreFocus(): void {
    if (focusedChoice === undefined) return;
    settingsPanel.querySelector<HTMLElement>(`input[value="${focusedChoice}"]`)?.focus({ preventScroll: true });
    focusedChoice = undefined;
  }

  function removeShownFlight(): void {
    pictureAnimation.reset();
    removeRouteCard();
    shownFlight = { flightKey: '', tripKey: '' };
  }

  return {
    renderFlightDetail,
    renderFlightSettingsDialog,
    removeShownFlight,
    dispose() {
      removeShownFlight();
      footer.dispose();
    },
  };
}
