import { isCargoFlight } from '../../flights/flight-status-text';
import type { JourneyFlightItem } from '../../journeys/journey-state';
import { metroGuidanceAirports } from '../../journeys/transit/stations';
import { morphHTML } from '../../runtime/page/morph-html';
import {
  findGuideAirport,
  findGuideTerminal,
  isPublicTransportId,
  selectableMethods,
  transportAirports,
  transportAirportsForFlight,
  transportPlace,
} from '../guide/access-guide';
import { DESTINATION_FIELD_ID } from '../guide/controls';
import { journeyDestinations } from '../guide/guide-texts';
import type { TransportGuideItem } from '../guide/guide-types';
import { transportItemMarkup, transportItemsMarkup } from '../guide/item-markup';
import { isRoadTransportId } from '../guide/road';
import type { RailPlannerContext } from '../planner/planner-types';
import { canPlanMixedTrip } from '../planner/trip';
import { attachTransportFooter, detachTransportFooter } from './footer';
import { resolvePlanningTime } from './planning-time';
import { describePlannedTerminal, drawSelects } from './selects';
import { destinationDraftKey, endVisit, PAGE_NAME, type PageContext, startVisit } from './session';
import {
  chosenMethod,
  createOpeningState,
  hasAirportTabs,
  isLimitedToFlight,
  isOpenedFromFlight,
  mustChooseFlight,
  type OpeningOptions,
  SCROLLED_TO_TOP,
  type TransportState,
  toScrollTop,
} from './state';

const BUS_CARD_PLACEHOLDER = '<div class="app-transport-bus-guide"><slot data-bus-card-slot></slot></div>';
const PLANNER_SLOT = '<slot data-rail-planner-slot></slot>';
const ROAD_CARD_SLOT = '<slot data-road-card-slot></slot>';
const DETAIL_BUTTON = '#app-flight-detail-content [data-j-action="transport"]';

/** Returns what the route planner must know about the trip. */
function createPlannerContext(state: TransportState): RailPlannerContext {
  const { airport, terminal, mode, item: flightItem } = state;
  const { date, clock, isNow, timeMode, referenceOnly } = resolvePlanningTime(state);
  // The planner discards its routes when the time in its context changes. The current time is left out, because it
  // changes every minute.
  const chosenTime = isNow ? {} : { travelDate: date, travelTime: clock };
  const showsBoardingStationAsText = hasAirportTabs(state);
  return {
    airport,
    airportName: findGuideAirport(airport)?.name,
    terminal,
    terminalName: findGuideTerminal(airport, terminal)?.name,
    journeyDestination: journeyDestinations[`${airport}:${terminal}`] ?? null,
    mode,
    method: '大眾運輸',
    flight: flightItem ? [flightItem.flight.code, flightItem.flight.scheduled?.slice(0, 10)].join(' ') : '',
    ...chosenTime,
    timeMode,
    immediateDeparture: isNow,
    referenceOnly,
    simplifyStations: showsBoardingStationAsText,
    mapFirst: true, // has no effect, but the format of the guidance's summary requires it
  };
}

const findPublicTransport = (airport: string): TransportGuideItem | undefined =>
  selectableMethods(airport).find(({ id }) => isPublicTransportId(id));

function selectPublicTransport(state: TransportState): void {
  const publicTransport = findPublicTransport(state.airport);
  if (publicTransport) state.entry = publicTransport.id;
}

/** Only public transport has input fields. For cars and taxis, the sheet shows their details instead. */
const methodHasInputFields = ({ entry: methodId }: TransportState): boolean => !isRoadTransportId(methodId);

/**
 * Selects a means of transport if there is none, and the terminal if the airport has only one. Removes a car park that
 * does not belong to the terminal.
 */
function completeAndCorrectChoices(state: TransportState): void {
  const airport = findGuideAirport(state.airport);
  if (!airport || mustChooseFlight(state)) return;
  state.entry ??= (findPublicTransport(state.airport) ?? airport.items[0]!).id;
  const hasOneTerminal = airport.terminals.length === 1;
  if (!state.terminal && hasOneTerminal) state.terminal = airport.terminals[0]!.id;
  const method = chosenMethod(state);
  const hasInvalidCarPark = method?.places && !transportPlace(method, state.terminal, state.place);
  if (hasInvalidCarPark) state.place = '';
}

export type PageView = ReturnType<typeof createPageView>;

/** Opens, draws and closes the page, and handles its back button. */
export function createPageView({ navigation, elements, session, parts }: PageContext) {
  const { page, body } = elements;
  const root = document.documentElement;
  let lastTripKey = '';

  const findDestinationField = () => body.querySelector<HTMLInputElement>(`#${DESTINATION_FIELD_ID}`);

  function getTitle(): string {
    if (session.guidanceShown) return '乘車引導';
    return session.routesShown ? '乘車路線' : '機場交通';
  }

  function hideRoadCard(): void {
    session.roadCardShown = false;
    parts.roadCard?.clear();
    parts.roadCard?.element.remove();
  }

  /** Removes all routes from the map when the airport, terminal, direction or means of transport has changed. */
  function clearMapIfTripChanged({ airport, terminal, mode: direction, entry: methodId }: TransportState): void {
    const tripKey = [airport, terminal, direction, methodId].join('|');
    if (tripKey === lastTripKey) return;
    lastTripKey = tripKey;
    hideRoadCard();
    parts.busCard?.clear();
    parts.map.clear(airport);
    parts.map.context?.(tripKey); // only the native map needs the key
  }

  function hideEndedGuidance(): void {
    if (!parts.guidance.active) session.guidanceShown = false;
  }

  /** Shows the guidance again if the page was showing it when its state was saved. */
  function restoreGuidance(state: TransportState): void {
    const { guidance } = parts;
    const isGuidedToThisAirport = guidance.active && guidance.summary?.airport === state.airport;
    if (!state.restoreGuidance || !isGuidedToThisAirport) return;
    state.restoreGuidance = false; // only restore it once
    session.guidanceShown = true;
    session.lastStateWithGuidance = { ...state };
    // Resuming draws the page, so it has to wait until the current drawing is finished.
    const resumeAfterRender = () => guidance.resume();
    queueMicrotask(resumeAfterRender);
  }

  /** While the guidance is shown, the road card is only needed for the way to the first station. */
  function hideRoadCardAfterBoarding(): void {
    const isOnWayToStation = parts.guidance.summary?.phase === 'approach';
    if (session.roadCardShown && session.guidanceShown && !isOnWayToStation) hideRoadCard();
  }

  /**
   * Whether the sheet shows routes instead of the input fields. Planned routes stay until the user changes the trip.
   */
  function shouldShowRoutes(state: TransportState): boolean {
    const { planner } = parts;
    const { routesShown: wereRoutesShown, guidanceShown } = session;
    if (mustChooseFlight(state)) return false;
    if (methodHasInputFields(state))
      return wereRoutesShown && planner.hasPlans && planner.matchesContext(createPlannerContext(state));
    // Cars and taxis have no input fields. Their details are shown instead and count as routes, except while the
    // guidance is shown.
    return wereRoutesShown || !guidanceShown;
  }

  function shouldShowPlanner(state: TransportState): boolean {
    if (session.guidanceShown || mustChooseFlight(state) || !isPublicTransportId(state.entry)) return false;
    const hasMetro = metroGuidanceAirports.includes(state.airport);
    return hasMetro || canPlanMixedTrip(createPlannerContext(state), session.journeyCapabilities);
  }

  function publicTransportMarkup(state: TransportState): string {
    const method = findPublicTransport(state.airport);
    const details = method && !session.routesShown ? transportItemMarkup(state, method) : '';
    return details + BUS_CARD_PLACEHOLDER;
  }

  function bodyMarkup(state: TransportState): string {
    if (session.guidanceShown) return parts.guidance.render();
    if (isPublicTransportId(state.entry)) return publicTransportMarkup(state);
    const method = chosenMethod(state);
    return method ? transportItemMarkup(state, method) : transportItemsMarkup(state);
  }

  function drawBody(state: TransportState): void {
    const roadCardSlot = session.roadCardShown ? ROAD_CARD_SLOT : '';
    const plannerSlot = shouldShowPlanner(state) ? PLANNER_SLOT : '';
    // These elements are never moved, because they would lose the focus and the typed text.
    const slotElements = {
      'data-rail-planner-slot': parts.planner.element,
      'data-bus-card-slot': parts.busCard?.element,
      'data-road-card-slot': parts.roadCard?.element,
    };
    morphHTML(body, roadCardSlot + plannerSlot + bodyMarkup(state), slotElements);
  }

  function updatePlanner(state: TransportState): void {
    const { planner } = parts;
    if (shouldShowPlanner(state)) {
      planner.setView(session.routesShown ? 'routes' : 'input');
      planner.configure(createPlannerContext(state));
    } else if (mustChooseFlight(state)) planner.cancel();
    else planner.pause(); // unlike `cancel`, this keeps the planned routes
  }

  /**
   * Draws the route of the guided metro trip on the map. This is needed after a page reload, because the planner then
   * has no route to draw.
   */
  function drawGuidedRoute({ airport, terminal }: TransportState): void {
    const context = session.guidanceShown ? parts.guidance.railContext : null;
    if (context?.airport !== airport) return;
    const { itinerary, snapshotId, offline } = context;
    const data = { airport, snapshot_id: snapshotId, itineraries: [itinerary] };
    parts.map.update({ airport, terminal, plans: { data, availability: offline ? 'offline' : 'available' } });
  }

  function fillDestinationField(state: TransportState): void {
    const field = findDestinationField();
    const destination = state.roadDestination || session.destinationDrafts.get(destinationDraftKey(state)) || '';
    if (field && field.value !== destination) field.value = destination;
  }

  function drawContent(state: TransportState): void {
    const { guidanceShown, routesShown } = session;
    // while this is "true", a style sheet hides the app's navigation bar
    root.dataset.transportImmersive = String(routesShown || guidanceShown);
    const allowedAirports = isLimitedToFlight(state)
      ? transportAirportsForFlight(state.item)
      : Object.keys(transportAirports);
    parts.flightInput.sync({ ...state, guidanceVisible: guidanceShown });
    drawSelects(elements, state, allowedAirports);
    drawBody(state);
    updatePlanner(state);
    drawGuidedRoute(state);
    parts.layout.showState(state, {
      allowedAirports,
      guidanceVisible: guidanceShown,
      routePreviewVisible: routesShown,
      guidancePhase: parts.guidance.summary?.phase,
      terminalSummary: describePlannedTerminal(state),
    });
    fillDestinationField(state);
  }

  /** Shows the page if it is not yet open. Otherwise only updates its title. */
  function showPage(state: TransportState): void {
    const findElementToFocusAfterClosing = () =>
      isOpenedFromFlight(state) ? document.querySelector<HTMLElement>(DETAIL_BUTTON) : session.openingButton;
    navigation.openContextPage({
      name: PAGE_NAME,
      owner: 'trips',
      element: page,
      title: getTitle(),
      onBack: goBack,
      onClose: close,
      returnFocus: findElementToFocusAfterClosing,
    });
  }

  /** Decides what the page shows now, before it is drawn. */
  function updateSession(state: TransportState): void {
    completeAndCorrectChoices(state);
    clearMapIfTripChanged(state);
    hideEndedGuidance();
    restoreGuidance(state);
    hideRoadCardAfterBoarding();
    session.routesShown = shouldShowRoutes(state);
  }

  /** Draws the page. Scrolls to `scrollTop` if it is given. */
  function render(scrollTop?: number): void {
    const { state } = session;
    if (!state) return;
    const focused = document.activeElement as HTMLElement | null;
    detachTransportFooter(page);
    updateSession(state);
    drawContent(state);
    attachTransportFooter(body);
    showPage(state);
    if (scrollTop !== undefined) parts.layout.scroll.scrollTop = toScrollTop(scrollTop);
    // a button loses the focus when it is moved to the footer
    if (focused !== document.activeElement && page.contains(focused)) focused!.focus({ preventScroll: true });
  }

  /** Opens the page, with the guidance in progress if `showsGuidance` is true. */
  function open(
    flightItem: JourneyFlightItem | null = null,
    options: OpeningOptions | null = null,
    { showsGuidance = false } = {},
  ): void {
    if (flightItem && isCargoFlight(flightItem.flight)) return;
    const isAlreadyOpen = session.state !== null;
    if (isAlreadyOpen) navigation.closeContextPage(); // calls `close`, which ends the current visit
    const openedFromFlight = flightItem !== null && navigation.isFlightDetail();
    startVisit(session, createOpeningState(flightItem, options, openedFromFlight));
    session.guidanceShown = showsGuidance;
    session.routesShown = options?.routePreviewVisible === true && parts.planner.hasPlans;
    session.overviewScroll = toScrollTop(options?.overviewScroll);
    parts.flightInput.reset(options?.flightInput);
    render(toScrollTop(options?.scroll));
  }

  /** Hides the guidance. The guided trip stays active, and the user can return to it. */
  function leaveGuidance(): void {
    session.guidanceShown = false;
    session.routesShown = parts.planner.hasPlans;
    parts.guidance.pause();
  }

  /** Goes back to the input fields, from the routes or from the details for cars and taxis. */
  function returnToInputFields(state: TransportState): void {
    session.routesShown = false;
    if (!methodHasInputFields(state)) selectPublicTransport(state);
  }

  /**
   * Handles the back button: closes the road card, the guidance or the routes. Returns false if none of them is open.
   */
  function goBack(): boolean {
    const { state } = session;
    if (session.roadCardShown) {
      hideRoadCard();
      return true;
    }
    if (session.guidanceShown) leaveGuidance();
    else if (session.routesShown && state) returnToInputFields(state);
    else return false;
    elements.clearMessages();
    render(SCROLLED_TO_TOP);
    return true;
  }

  /** Called when the page is closed. A guided trip stays active, and the user can return to it. */
  function close(): void {
    const { roadInfoDialog, busCard, planner, guidance, flightInput, choiceDialog } = parts;
    if (session.guidanceShown && session.state) session.lastStateWithGuidance = { ...session.state };
    endVisit(session);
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

  return { open, render, goBack, getTitle, hideRoadCard, findDestinationField };
}
