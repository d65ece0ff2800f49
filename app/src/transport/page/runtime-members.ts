import { asRecord } from '../../core/readers';
import { isCargoFlight } from '../../flights/flight-status-text';
import type { FlightDetailCapture, JourneyFlightItem } from '../../journeys/journey-state';
import type { AirportAppRuntime, Captured } from '../../runtime/runtime-object';
import { readUserChange } from '../guidance/common';
import { findGuideAirport, liveTerminalId, trackedFlightOf, transportModeForFlight } from '../guide/access-guide';
import { claimTransportButtonClick } from './entry-button';
import type { PageContext } from './session';
import { isOpenedFromFlight, type OpeningOptions, pickChoices, type TransportCapture } from './state';
import type { PageView } from './view';

function isSameFlight(a: JourneyFlightItem, b: JourneyFlightItem): boolean {
  const [trackKeyA, trackKeyB] = [trackedFlightOf(a)?.key, trackedFlightOf(b)?.key];
  if (trackKeyA && trackKeyB) return trackKeyA === trackKeyB;
  return (['airport', 'code', 'scheduled'] as const).every((key) => a.flight[key] === b.flight[key]);
}

/** Returns the data of the flight without the choices that the user saved with it. */
const withoutSavedTrip = ({ flight, fetched_at, verified, payloadStatus }: JourneyFlightItem) => ({
  flight,
  fetched_at,
  verified,
  payloadStatus,
});

/** Adds functions to the runtime with which the home page can open, update, save and restore the transport page. */
export function installRuntimeMembers(
  runtime: AirportAppRuntime,
  context: PageContext,
  view: PageView,
  signal: AbortSignal,
): void {
  const { navigation, session, parts } = context;
  const { guidance } = parts;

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

  function capturePage(): TransportCapture | null {
    const { state } = session;
    if (!state) return null;
    const { item: flightItem, ...choices } = pickChoices(state);
    const { inputMode, homeEntry, journeyEntry } = state;
    const openedFromFlight = isOpenedFromFlight(state);
    const flightFromSearch = openedFromFlight ? null : flightItem;
    return {
      ...choices,
      guidanceVisible: session.guidanceShown,
      routePreviewVisible: session.routesShown,
      inputMode,
      homeEntry,
      flightInput: parts.flightInput.capture(),
      lookupFlight: flightFromSearch && withoutSavedTrip(flightFromSearch),
      overviewScroll: session.overviewScroll,
      scroll: parts.layout.scroll.scrollTop,
      fromDetail: openedFromFlight,
      journeyEntry,
    };
  }

  /** Returns the flight of the detail page from which the transport page was opened. */
  function flightFromDetailPage(): JourneyFlightItem | null {
    const detail = runtime.captureFlightDetail?.() as FlightDetailCapture | null | undefined;
    if (!detail) return null;
    const flightWithSavedTrip = runtime.journeyTransportItem?.(detail.flight);
    return flightWithSavedTrip ?? withoutSavedTrip(detail);
  }

  /** Returns the flight that the user had found with the flight search. */
  function flightFromSavedSearch(savedFlight: OpeningOptions['lookupFlight']): JourneyFlightItem | null {
    if (!savedFlight?.flight) return null;
    const isUsable = findGuideAirport(savedFlight.flight.airport) && !isCargoFlight(savedFlight.flight);
    return isUsable ? withoutSavedTrip(savedFlight) : null;
  }

  function restoreFlightItem({ fromDetail, homeEntry, lookupFlight }: OpeningOptions): JourneyFlightItem | null {
    if (fromDetail && navigation.isFlightDetail()) return flightFromDetailPage();
    return homeEntry ? flightFromSavedSearch(lookupFlight) : null;
  }

  function updateFlight(item: JourneyFlightItem): void {
    const { state } = session;
    if (!state?.item || !isSameFlight(state.item, item)) return;
    const { flight } = item;
    if (isCargoFlight(flight)) {
      navigation.closeContextPage();
      return;
    }
    state.item = item;
    // An outdated schedule contains no valid terminal. Keep the current one in this case.
    const terminal = (!state.manualTerminal && liveTerminalId(item, state.airport)) || state.terminal;
    const mode = state.modeManual ? state.mode : transportModeForFlight(item, state.airport);
    const flightFacts = [
      item.fetched_at,
      flight.scheduled,
      flight.terminal,
      flight.remark,
      flight.cancelled,
      flight.completed,
    ];
    const signature = JSON.stringify([terminal, mode, ...flightFacts, trackedFlightOf(item)?.transport]);
    if (signature === state.signature) return;
    Object.assign(state, { signature, terminal, mode });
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
    const button = claimTransportButtonClick(event);
    if (!button) return;
    session.returnFocus = button;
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
    parts.mixedGuidance?.close(); // the rail guidance handles this event itself
    parts.planner.clear();
    forgetGuidance();
  }

  document.addEventListener('click', onTransportButtonClick, { signal, capture: true });
  document.addEventListener('click', onResumeClick, { signal });
  document.addEventListener('airport-member-scope-changed', onAccountChange, { signal });
}
