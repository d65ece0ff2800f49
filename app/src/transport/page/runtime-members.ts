import { asRecord } from '../../core/readers';
import { isCargoFlight } from '../../flights/flight-status-text';
import type { FlightDetailCapture, JourneyFlightItem } from '../../journeys/journey-state';
import type { TravelDirection } from '../../journeys/transit/responses';
import type { AirportAppRuntime, Captured } from '../../runtime/runtime-object';
import { readUserChange } from '../guidance/common';
import { findGuideAirport, liveTerminalId, savedJourneyOf, transportModeForFlight } from '../guide/access-guide';
import { interceptTransportClick } from './entry-button';
import type { PageContext } from './session';
import {
  isOpenedFromFlight,
  type OpeningOptions,
  pickChoices,
  type TransportCapture,
  type TransportState,
} from './state';
import type { PageView } from './view';

function isSameFlight(a: JourneyFlightItem, b: JourneyFlightItem): boolean {
  const [trackKeyA, trackKeyB] = [savedJourneyOf(a)?.key, savedJourneyOf(b)?.key];
  if (trackKeyA && trackKeyB) return trackKeyA === trackKeyB;
  return (['airport', 'code', 'scheduled'] as const).every((key) => a.flight[key] === b.flight[key]);
}

/** Returns the data of the flight without the choices that the user saved with it. */
const copyFlightData = ({ flight, fetched_at, verified, payloadStatus }: JourneyFlightItem) => ({
  flight,
  fetched_at,
  verified,
  payloadStatus,
});

/**
 * Keeps the terminal that the user has chosen. Otherwise returns the one in the new schedule, if that is recent and
 * names a terminal.
 */
const terminalForNewFlightData = (
  { manualTerminal, terminal, airport }: TransportState,
  item: JourneyFlightItem,
): string => (manualTerminal ? terminal : liveTerminalId(item, airport) || terminal);

const directionForNewFlightData = ({ modeManual, mode, airport }: TransportState, item: JourneyFlightItem) =>
  modeManual ? mode : transportModeForFlight(item, airport);

/** Returns a text with all data of the flight that the page shows. The page is redrawn when the text changes. */
function signatureOf(item: JourneyFlightItem, terminal: string, direction: TravelDirection): string {
  const { scheduled, terminal: announcedTerminal, remark, cancelled, completed } = item.flight;
  const flightData = [item.fetched_at, scheduled, announcedTerminal, remark, cancelled, completed];
  return JSON.stringify([terminal, direction, ...flightData, savedJourneyOf(item)?.transport]);
}

/** Adds functions to the runtime with which the home page can open, update, save and restore the transport page. */
export function installRuntimeMembers(
  runtime: AirportAppRuntime,
  context: PageContext,
  view: PageView,
  signal: AbortSignal,
): void {
  const { navigation, session, parts } = context;
  const { guidance } = parts;

  /** Opens the page with the active guidance. */
  function resumeGuidance(): void {
    const { summary } = guidance;
    if (!guidance.active || !summary) return;
    const { airport, terminal, mode } = summary;
    const { lastStateWithGuidance } = session;
    const optionsFromSummary = {
      airport,
      terminal,
      manualTerminal: true,
      mode,
      entry: 'rail',
      inputMode: 'manual' as const,
    };
    // Open the page with the flight of the guided trip. Without a flight, it might ask for one instead of showing the
    // guidance.
    const options = lastStateWithGuidance ?? optionsFromSummary;
    view.open(lastStateWithGuidance?.item, { ...options, scroll: 0 }, { showsGuidance: true });
    guidance.resume({ requestConsent: true });
  }

  function forgetGuidance(): void {
    session.lastStateWithGuidance = null;
    session.guidanceShown = false;
    view.render();
  }

  /** Returns the page's state, so that it can be saved. Null if the page is closed. */
  function capturePage(): TransportCapture | null {
    const { state } = session;
    if (!state) return null;
    const { item: flightItem, ...choices } = pickChoices(state);
    const { inputMode, journeyEntry: wasFirstOpenedFromFlight } = state;
    const openedFromFlight = isOpenedFromFlight(state);
    const flightFromSearch = openedFromFlight ? null : flightItem;
    return {
      ...choices,
      guidanceVisible: session.guidanceShown,
      routePreviewVisible: session.routesShown,
      inputMode,
      homeEntry: !openedFromFlight,
      flightInput: parts.flightInput.capture(),
      lookupFlight: flightFromSearch && copyFlightData(flightFromSearch),
      overviewScroll: session.overviewScroll,
      scroll: parts.layout.scroll.scrollTop,
      fromDetail: openedFromFlight,
      journeyEntry: wasFirstOpenedFromFlight,
    };
  }

  /** Returns the flight of the detail page from which the transport page was opened. */
  function flightFromDetailPage(): JourneyFlightItem | null {
    const detail = runtime.captureFlightDetail?.() as FlightDetailCapture | null | undefined;
    if (!detail) return null;
    const flightWithSavedChoices = runtime.journeyTransportItem?.(detail.flight);
    return flightWithSavedChoices ?? copyFlightData(detail);
  }

  /**
   * Returns the flight that the user had found with the flight search. Null if there is none, if it is a cargo flight,
   * or if the transport guide does not contain its airport.
   */
  function flightFromSavedSearch(savedFlight: OpeningOptions['lookupFlight']): JourneyFlightItem | null {
    if (!savedFlight?.flight) return null;
    const isUsable = findGuideAirport(savedFlight.flight.airport) && !isCargoFlight(savedFlight.flight);
    return isUsable ? copyFlightData(savedFlight) : null;
  }

  function restoreFlightItem({ fromDetail, homeEntry, lookupFlight }: OpeningOptions): JourneyFlightItem | null {
    if (fromDetail && navigation.isFlightDetail()) return flightFromDetailPage();
    return homeEntry ? flightFromSavedSearch(lookupFlight) : null;
  }

  /** Replaces the data of the chosen flight by newer data. Does nothing if `item` is another flight. */
  function updateFlight(item: JourneyFlightItem): void {
    const { state } = session;
    if (!state?.item || !isSameFlight(state.item, item)) return;
    if (isCargoFlight(item.flight)) {
      // The new data shows that this is a cargo flight, but the page is only for passengers.
      navigation.closeContextPage();
      return;
    }
    state.item = item;
    const terminal = terminalForNewFlightData(state, item);
    const direction = directionForNewFlightData(state, item);
    const signature = signatureOf(item, terminal, direction);
    if (signature === state.signature) return;
    Object.assign(state, { signature, terminal, mode: direction });
    view.render();
  }

  Object.assign(runtime, {
    openTransport: (item, options) => view.open(item, options),
    transportGuidance: {
      get summary() {
        return guidance.summary;
      },
      adoptNativeProgress: guidance.adoptNativeProgress,
      resume: resumeGuidance,
      end() {
        guidance.close();
        forgetGuidance();
      },
    },
    captureTransport: capturePage,
    restoreTransport(captured: Captured) {
      if (findGuideAirport(asRecord(captured).airport)) view.open(restoreFlightItem(captured), captured);
    },
    updateTransportFlight: updateFlight,
  } satisfies Partial<AirportAppRuntime>);
  document.dispatchEvent(new Event('airport-guidance-change'));

  function onTransportButtonClick(event: MouseEvent): void {
    const button = interceptTransportClick(event);
    if (!button) return;
    session.openingButton = button;
    view.open();
  }

  function onResumeClick(event: MouseEvent): void {
    if (!(event.target as Element).closest?.('[data-guidance-resume]')) return;
    event.preventDefault();
    resumeGuidance();
  }

  function onAccountChange(event: Event): void {
    const { isInitialUser } = readUserChange(event);
    if (isInitialUser) return;
    parts.mixedGuidance?.close(); // the rail guidance listens to this event and closes itself
    parts.planner.clear();
    forgetGuidance();
  }

  document.addEventListener('click', onTransportButtonClick, { signal, capture: true });
  document.addEventListener('click', onResumeClick, { signal });
  document.addEventListener('airport-member-scope-changed', onAccountChange, { signal });
}
