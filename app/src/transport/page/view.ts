import { isCargoFlight } from '../../flights/flight-status-text';
import type { JourneyFlightItem } from '../../journeys/journey-state';
import { metroGuidanceAirports } from '../../journeys/transit/stations';
import { morphHTML } from '../../runtime/page/morph-html';
import {
  transportPlace as findCarPark,
  guideAirport,
  guideItem,
  guideTerminal,
  isPublicTransportId,
  selectableItems,
  trackedFlightOf,
  transportAirports,
  transportAirportsForFlight,
} from '../guide/access-guide';
import { DESTINATION_FIELD_ID } from '../guide/controls';
import { journeyDestinations } from '../guide/guide-texts';
import { transportItemMarkup as itemDetailsMarkup, transportItemsMarkup as itemListMarkup } from '../guide/item-markup';
import { isRoadTransportId } from '../guide/road';
import type { RailPlannerContext } from '../planner/planner-types';
import { canPlanMixedTrip } from '../planner/trip';
import { attachTransportFooter, detachTransportFooter } from './footer';
import { resolvePlanningTime } from './planning-time';
import { describePlannedTerminal, drawSelects } from './selects';
import { draftKey, PAGE_NAME, type PageContext } from './session';
import { awaitsFlight, createOpeningState, type OpeningOptions, type TransportState, toScrollTop } from './state';

const BUS_CARD_PLACEHOLDER = '<div class="app-transport-bus-guide"><slot data-bus-card-slot></slot></div>';
const PLANNER_SLOT = '<slot data-rail-planner-slot></slot>';
const ROAD_SLOT = '<slot data-road-card-slot></slot>';
const DETAIL_BUTTON = '#app-flight-detail-content [data-j-action="transport"]';

function createPlannerContext(state: TransportState): RailPlannerContext {
  const { airport, terminal, mode, item, manualTravelTime } = state;
  const { date, clock, isNow, timeMode, referenceOnly } = resolvePlanningTime(state);
  const immediateDeparture = !manualTravelTime && !item;
  return {
    airport,
    terminal,
    mode,
    immediateDeparture,
    journeyDestination: journeyDestinations[`${airport}:${terminal}`] ?? null,
    simplifyStations: state.homeEntry && state.inputMode === 'manual',
    mapFirst: true,
    flight: item ? [item.flight.code, item.flight.scheduled?.slice(0, 10)].join(' ') : '',
    // leave out the current time, because the planner discards its routes when the time in its context changes
    ...(!isNow && { travelDate: date, travelTime: clock }),
    timeMode,
    referenceOnly,
    terminalName: guideTerminal(airport, terminal)?.name,
    airportName: guideAirport(airport)?.name,
    method: '大眾運輸',
  };
}

const findPublicTransportEntry = (airport: string): string | undefined =>
  selectableItems(airport).find(({ id }) => isPublicTransportId(id))?.id;

/**
 * Selects a means of transport if there is none, and the terminal if the airport has only one. Removes a car park that
 * does not belong to the terminal.
 */
function completeChoices(state: TransportState): void {
  const airport = guideAirport(state.airport);
  if (!airport || awaitsFlight(state)) return;
  state.entry ??= findPublicTransportEntry(state.airport) ?? airport.items[0]!.id;
  if (!state.terminal && airport.terminals.length === 1) state.terminal = airport.terminals[0]!.id;
  const item = guideItem(state.airport, state.entry);
  const hasInvalidCarPark = item?.places && !findCarPark(item, state.terminal, state.place);
  if (hasInvalidCarPark) state.place = '';
}

export type PageView = ReturnType<typeof createPageView>;

/** Opens, draws and closes the page, and handles its back button. */
export function createPageView({ navigation, elements, session, parts }: PageContext) {
  const { page, body } = elements;
  const root = document.documentElement;
  let contextKey = '';

  const isGuidanceShown = () => session.guidanceShown;
  const title = () => (isGuidanceShown() ? '乘車引導' : session.routesShown ? '乘車路線' : '機場交通');
  const destinationField = () => body.querySelector<HTMLInputElement>(`#${DESTINATION_FIELD_ID}`);

  function hideRoadCard(): void {
    session.roadCardShown = false;
    parts.roadCard?.clear();
    parts.roadCard?.element.remove();
  }

  /** Removes bus and road routes from the map when the airport, terminal, direction or means of transport changes. */
  function clearPreviewsOnChange({ airport, terminal, mode, entry }: TransportState): void {
    const key = [airport, terminal, mode, entry].join('|');
    if (key !== contextKey) {
      contextKey = key;
      hideRoadCard();
      parts.busCard?.clear();
      parts.map.clear(airport);
    }
    parts.map.context?.(key);
  }

  function restoreGuidanceView(state: TransportState): void {
    state.restoreGuidance = false; // only restore it once
    session.guidanceShown = true;
    session.lastStateWithGuidance = { ...state };
    // wait until the page is drawn, because `resume` draws it again
    queueMicrotask(parts.guidance.resume);
  }

  /**
   * Whether the sheet shows routes instead of the input fields. Planned routes are shown as long as they fit the user's
   * choices. The guides for car and taxi count as routes.
   */
  function shouldShowRoutes(state: TransportState): boolean {
    const { planner } = parts;
    if (awaitsFlight(state)) return false;
    const isRoadGuide = isRoadTransportId(state.entry);
    if (isRoadGuide) return session.routesShown || !isGuidanceShown();
    return session.routesShown && planner.hasPlans && planner.matchesContext(createPlannerContext(state));
  }

  /** Updates whether the sheet shows the guidance, the routes or the input fields. */
  function updateShownView(state: TransportState): void {
    const { guidance } = parts;
    if (!guidance.active)
      session.guidanceShown = false; // the guidance may have ended since the last render
    else if (state.restoreGuidance && guidance.summary?.airport === state.airport) restoreGuidanceView(state);
    if (session.roadCardShown && isGuidanceShown() && guidance.summary?.phase !== 'approach') hideRoadCard();
    session.routesShown = shouldShowRoutes(state);
  }

  function shouldShowPlanner(state: TransportState): boolean {
    const hasPlanner =
      metroGuidanceAirports.includes(state.airport) ||
      canPlanMixedTrip(createPlannerContext(state), session.journeyCapabilities);
    return hasPlanner && isPublicTransportId(state.entry) && !awaitsFlight(state) && !isGuidanceShown();
  }

  function bodyMarkup(state: TransportState): string {
    if (isGuidanceShown()) return parts.guidance.render();
    const entry = isPublicTransportId(state.entry) ? findPublicTransportEntry(state.airport) : state.entry;
    const item = guideItem(state.airport, entry);
    if (!item) return itemListMarkup(state);
    if (!isPublicTransportId(item.id)) return itemDetailsMarkup(state, item);
    const itemDetails = session.routesShown ? '' : itemDetailsMarkup(state, item);
    return itemDetails + BUS_CARD_PLACEHOLDER;
  }

  function drawBody(state: TransportState): void {
    const { planner, guidance, busCard, roadCard } = parts;
    const { airport, terminal, mode, entry, place, item, inputMode } = state;
    const viewFlags = [guidance.active, session.guidanceShown, session.routesShown, session.roadCardShown];
    const savedChoice = trackedFlightOf(item)?.transport;
    const key = JSON.stringify([airport, terminal, mode, entry, place, savedChoice, inputMode, ...viewFlags]);
    if (key === session.bodyKey) return;
    session.bodyKey = key;
    const slots = (session.roadCardShown ? ROAD_SLOT : '') + (shouldShowPlanner(state) ? PLANNER_SLOT : '');
    // These elements are never moved, because they would lose the focus and the typed text.
    const slotElements = {
      'data-rail-planner-slot': planner.element,
      'data-bus-card-slot': busCard?.element,
      'data-road-card-slot': roadCard?.element,
    };
    morphHTML(body, slots + bodyMarkup(state), slotElements);
  }

  function updatePlanner(state: TransportState): void {
    const { planner } = parts;
    if (shouldShowPlanner(state)) {
      planner.setView(session.routesShown ? 'routes' : 'input');
      planner.configure(createPlannerContext(state));
    } else if (awaitsFlight(state)) planner.cancel();
    else planner.pause(); // keeps the chosen stations
  }

  /**
   * Draws the route of the guided metro trip on the map. After a page reload, the planner has no route that it could
   * draw.
   */
  function drawGuidedRoute({ airport, terminal }: TransportState): void {
    const context = isGuidanceShown() ? parts.guidance.railContext : null;
    if (context?.airport !== airport) return;
    const { itinerary, snapshotId, offline } = context;
    const data = { airport, snapshot_id: snapshotId, itineraries: [itinerary] };
    parts.map.update({ airport, terminal, plans: { data, availability: offline ? 'offline' : 'available' } });
  }

  /** Draws the page. Scrolls to `scroll` if it is given. */
  function render(scroll?: number): void {
    const { state } = session;
    if (!state) return;
    const { layout, flightInput, guidance } = parts;
    const focused = document.activeElement as HTMLElement | null;
    detachTransportFooter(page);
    completeChoices(state);
    clearPreviewsOnChange(state);
    updateShownView(state);
    root.dataset.transportImmersive = String(session.routesShown || isGuidanceShown());

    const allowedAirports =
      state.item && session.fromDetail ? transportAirportsForFlight(state.item) : Object.keys(transportAirports);
    flightInput.sync({ ...state, guidanceVisible: isGuidanceShown() });
    drawSelects(elements, state, allowedAirports);
    drawBody(state);
    updatePlanner(state);
    drawGuidedRoute(state);
    layout.showState(state, {
      allowedAirports,
      guidanceVisible: isGuidanceShown(),
      routePreviewVisible: session.routesShown,
      guidancePhase: guidance.summary?.phase,
      terminalSummary: describePlannedTerminal(state),
    });
    const field = destinationField();
    const destination = state.roadDestination || session.drafts.get(draftKey(state)) || '';
    if (field && field.value !== destination) field.value = destination;
    attachTransportFooter(body);

    const returnFocus = () =>
      session.fromDetail ? document.querySelector<HTMLElement>(DETAIL_BUTTON) : session.returnFocus;
    navigation.openContextPage({
      name: PAGE_NAME,
      owner: 'trips',
      element: page,
      title: title(),
      onBack: goBackWithinPage,
      onClose: close,
      returnFocus,
    });
    if (scroll !== undefined) layout.scroll.scrollTop = toScrollTop(scroll);
    // a button loses the focus when it is moved to the footer
    if (focused !== document.activeElement && page.contains(focused)) focused!.focus({ preventScroll: true });
  }

  /** Draws the page and creates the sheet's content again, even if it seems unchanged. */
  function rebuild(scroll?: number): void {
    session.bodyKey = null;
    render(scroll);
  }

  function open(
    item: JourneyFlightItem | null = null,
    options: OpeningOptions | null = null,
    { resuming = false } = {},
  ): void {
    if (item && isCargoFlight(item.flight)) return;
    if (session.state && navigation.isContextPage(PAGE_NAME)) navigation.closeContextPage();
    session.guidanceShown = resuming;
    session.routesShown = options?.routePreviewVisible === true && parts.planner.hasPlans;
    session.fromDetail = item !== null && navigation.isFlightDetail();
    session.overviewScroll = toScrollTop(options?.overviewScroll);
    session.savedTabs.clear();
    session.state = createOpeningState(item, options, session.fromDetail);
    parts.flightInput.reset(options?.flightInput);
    elements.clearMessages();
    rebuild(toScrollTop(options?.scroll));
  }

  /** Hides the routes. The guides for car and taxi have no input fields, so public transport is selected instead. */
  function returnToInputFields(state: TransportState): void {
    session.routesShown = false;
    const hasNoInputFields = isRoadTransportId(state.entry);
    if (hasNoInputFields) state.entry = findPublicTransportEntry(state.airport) ?? state.entry;
  }

  /**
   * Handles the back button: closes the road card, the guidance or the routes. Returns false if none of them is open.
   */
  function goBackWithinPage(): boolean {
    const { state } = session;
    if (session.roadCardShown) {
      hideRoadCard();
      return true;
    }
    if (isGuidanceShown()) {
      session.guidanceShown = false;
      parts.guidance.pause();
      session.routesShown = parts.planner.hasPlans;
    } else if (state && session.routesShown) {
      returnToInputFields(state);
    } else return false;
    elements.clearMessages();
    rebuild(0);
    return true;
  }

  /** Closes the page. An active guidance continues in the background. */
  function close(): void {
    const { roadInfoDialog, busCard, planner, guidance, flightInput, choiceDialog } = parts;
    if (isGuidanceShown() && session.state) session.lastStateWithGuidance = { ...session.state };
    Object.assign(session, { state: null, guidanceShown: false, routesShown: false, busy: false, overviewScroll: 0 });
    session.drafts.clear();
    delete root.dataset.transportImmersive;
    detachTransportFooter(page);
    roadInfoDialog.close();
    busCard?.clear();
    hideRoadCard();
    planner.close();
    if (guidance.active) guidance.pause();
    flightInput.cancel();
    choiceDialog.cancel();
    elements.clearMessages();
    document.dispatchEvent(new Event('airport-transport-context-change')); // makes the map stop watching the position
  }

  return { open, render, rebuild, back: goBackWithinPage, title, hideRoadCard, destinationField };
}
