import type { JourneyPreview } from '../../journeys/routes/journey-responses';
import type { JourneyOrigin } from '../../journeys/routes/places';
import { createTransitClient } from '../../journeys/transit/client';
import type { TransitPlan } from '../../journeys/transit/responses';
import { createRouteInfoDialog, type RouteInfoDialog } from '../../journeys/transit/route-info';
import { metroGuidanceAirports } from '../../journeys/transit/stations';
import {
  createForegroundInterval,
  type ForegroundInterval,
  isPageVisible,
  onVisibilityChange,
} from '../../runtime/page/page-visibility';
import { appFetch } from '../../runtime/requests/app-fetch';
import { currentRuntime } from '../../runtime/runtime-object';
import type { RouteMapState } from '../map/map-types';
import {
  createDepartureBoard,
  type DeparturesRequest,
  departureBoardMarkup,
  departuresCaption,
} from './departure-board';
import { createStationLocator } from './locating';
import { createPlanButton, itineraryOptionsMarkup, OFFLINE_PLAN_TEXT } from './markup';
import { type ChosenOrigin, createOriginPicker } from './origin-picker';
import {
  createPlannerState,
  type MixedTripPlanner,
  type PlannerState,
  type PlannerViewName,
  type RailPlannerContext,
  type RailPlannerOptions,
} from './planner-types';
import { createPlannerView } from './planner-view';
import { createStationCard } from './station-card';
import {
  airportStationIdOf,
  contextKeyOf,
  destinationStationIdOf,
  findPlanningObstacle,
  findStation,
  findStationIdForOrigin,
  guidanceContextOf,
  isTripToAirport,
  messageOf,
  savedInputKeyOf,
  usesCurrentDepartures,
  withAvailability,
} from './trip';

const TICK_MS = 1000;

/** Actions of buttons that are ignored while the planner waits for new routes. */
const BLOCKED_WHILE_PLANNING = ['select-route', 'start', 'edit-stations', 'reload', 'plan'];

/** `index` is the button's `data-index`, the index of its route or search result. */
type ButtonPress = { button: HTMLElement; index: number; context: RailPlannerContext };

/** What the planner restores when the user selects the same airport, direction and flight again. */
type SavedInput = {
  /** The airport's station data, and the stations that the user has chosen. */
  plannerState: Partial<PlannerState>;
  origin: ChosenOrigin;
  isRailChosen: boolean;
};

function describePlan({ itineraries }: TransitPlan, offline: boolean): string {
  if (offline) return OFFLINE_PLAN_TEXT;
  return itineraries.length > 0 ? '' : '目前查無可用路線。';
}

export type RailPlanner = ReturnType<typeof createRailPlanner>;

/**
 * Plans rail trips, which are metro trips between two stations, and shows the next trains at the boarding station. With
 * a `MixedTripPlanner`, it also plans trips to the airport by several means of transport.
 */
export function createRailPlanner(options: RailPlannerOptions = {}) {
  const client = createTransitClient(appFetch);
  const state = createPlannerState();
  const savedInputs = new Map<string, SavedInput>();
  let currentContext: RailPlannerContext | undefined;
  /** Key of the current context. Undefined if the planner must start afresh the next time that it is used. */
  let contextKey: string | undefined;
  /** Whether the planner is in use. True from `configure` until `pause`, also while the whole page is hidden. */
  let isActive = false;
  let shownView: PlannerViewName = 'input';
  let ticker: ForegroundInterval | undefined;
  let catalogRequest: AbortController | undefined;
  let planRequest: AbortController | undefined;
  let infoDialog: RouteInfoDialog | undefined;

  const originPicker = createOriginPicker({
    searchPlace: options.searchPlace,
    isActive: isVisible,
    onInvalidate: removeRoutesFromOldOrigin,
    onChange: onOriginChange,
    onRender: render,
  });
  const locator = createStationLocator({
    state,
    originPicker,
    showsOriginPicker,
    onStation: changeBoardingStation,
    render,
  });
  const departureBoard = createDepartureBoard({
    client,
    getRequest: () => (areDeparturesNeeded() ? getDeparturesRequest() : null),
    onChange: render,
  });
  const card = createStationCard(state, originPicker, options.terminalSelect);
  const view = createPlannerView(card, onClick);
  const mixedTripPlanner = createMixedTripPlannerIfPossible();

  function createMixedTripPlannerIfPossible(): MixedTripPlanner | undefined {
    const { journeyProvider } = options;
    if (!journeyProvider) return undefined;
    return options.createMixedTripPlanner?.({
      options,
      journeyProvider,
      state,
      originPicker,
      locator,
      departureBoard,
      getContext: () => currentContext,
      getView: () => shownView,
      isVisible,
      beginPlanning,
      discardPlan,
      render,
      scrollToMessage: card.scrollToMessage,
    });
  }

  // ── What the planner shows ──

  function isVisible(): boolean {
    return isActive && isPageVisible();
  }

  function isGoingToAirport(): boolean {
    return currentContext !== undefined && isTripToAirport(currentContext);
  }

  /** Whether departures must be loaded. They are not shown while there is a planned mixed trip. */
  function areDeparturesNeeded(): boolean {
    return isVisible() && !mixedTripPlanner?.hasJourney;
  }

  /** Whether the planner is switched to mixed trips (by several means of transport) instead of rail trips. */
  function isMixedTrip(): boolean {
    return mixedTripPlanner?.isInUse === true;
  }

  /** Whether the user can choose any place as the start of the trip, not only a station. */
  function showsOriginPicker(): boolean {
    return isGoingToAirport() && (originPicker.enabled || isMixedTrip());
  }

  /** Returns the stations whose departures are shown. Null if the departure board is hidden. */
  function getDeparturesRequest(): DeparturesRequest | null {
    const { catalog, boarding } = state;
    if (!currentContext || !catalog || !boarding) return null;
    if (!usesCurrentDepartures(currentContext)) return null;
    const startsAtAnyPlace = isMixedTrip() && originPicker.enabled;
    if (startsAtAnyPlace) return null;
    const destinationStationId = destinationStationIdOf(currentContext, state);
    return { catalog, boardingStationId: boarding, destinationStationId };
  }

  // ── Drawing ──

  function resultsMarkup(context: RailPlannerContext): string {
    if (mixedTripPlanner?.hasJourney) return mixedTripPlanner.resultsMarkup();
    if (!state.plan) return '';
    return itineraryOptionsMarkup(withAvailability(state.plan, state), {
      selectedIndex: state.selectedIndex,
      referenceOnly: context.referenceOnly,
      canResume: (itinerary) => options.canResumeRoute?.(guidanceContextOf(context, state, itinerary)) === true,
    });
  }

  /** Redraws everything that depends on the current time. */
  function drawTimeDependentParts(context: RailPlannerContext): void {
    const planButton = mixedTripPlanner?.isInUse ? mixedTripPlanner.planButton : createPlanButton(state.isPlanning);
    card.drawPlanButton(planButton);
    card.drawOriginStatus();
    view.drawResults(resultsMarkup(context));
    const isBoardShown = getDeparturesRequest() !== null;
    if (isBoardShown) view.drawBoard(departureBoardMarkup(departureBoard.entries, state.boarding));
  }

  function createMapState(context: RailPlannerContext): RouteMapState {
    const { catalog, plan, selectedIndex, isPlanning, loadingCatalog } = state;
    const isDataMissing = !catalog && !isPlanning && !isMixedTrip();
    return {
      airport: context.airport,
      context,
      catalog: catalog && withAvailability(catalog, state),
      plans: plan && withAvailability(plan, state),
      mixed: mixedTripPlanner?.mapView() ?? null,
      selected: selectedIndex,
      supportsJourneys: isMixedTrip(),
      loading: isPlanning || loadingCatalog,
      error: isDataMissing ? '交通資料暫不可用' : '',
    };
  }

  function render(): void {
    if (!currentContext || !isActive) return;
    options.onMap?.(createMapState(currentContext));
    // Without station data, the plan button must disappear. It may be in the page's footer, where `card.draw` can't
    // remove it, so it is first moved back to the card.
    const canPlan = state.catalog !== null || isMixedTrip();
    if (!canPlan) view.moveMainButtonBack();
    card.draw(currentContext, {
      showsOriginPicker: showsOriginPicker(),
      isMixedTrip: isMixedTrip(),
      switchMarkup: mixedTripPlanner?.switchMarkup() ?? '',
    });
    const departuresRequest = getDeparturesRequest();
    view.draw(departuresRequest ? departuresCaption(departuresRequest) : null);
    drawTimeDependentParts(currentContext);
    view.moveMainButtonToFooter();
  }

  function tick(): void {
    if (!currentContext || !isVisible()) return;
    mixedTripPlanner?.replanIfExpired();
    drawTimeDependentParts(currentContext);
  }

  // ── Stations ──

  /** Removes the routes and departures of the previous stations, and loads the departures of the new ones. */
  function onStationsChanged(): void {
    discardPlan();
    departureBoard.clear();
    departureBoard.reload();
  }

  function changeBoardingStation(id: string): void {
    state.boarding = id;
    onStationsChanged();
  }

  /** Called when the previous origin is no longer valid. The new one may not be known yet. */
  function removeRoutesFromOldOrigin(): void {
    discardPlan();
    if (isGoingToAirport()) changeBoardingStation('');
  }

  /** Called when the user has chosen an origin, or has removed it by typing another text. */
  function onOriginChange(origin: JourneyOrigin | null): void {
    if (!isGoingToAirport()) return;
    locator.stop();
    state.locationStatus = origin ? '已確認出發地；附近上車站仍須以可用路線確認。' : '';
    if (!origin) return;
    state.isBoardingStationFixed = true;
    changeBoardingStation(findStationIdForOrigin(state, origin));
  }

  /**
   * Uses the station as origin. If that is impossible, for example because its position is unknown, there is no origin
   * afterwards: the previous one would not fit the chosen station.
   */
  function replaceOrigin(stationId: string): void {
    const station = findStation(state, stationId);
    const isReplaced = station !== undefined && originPicker.selectStation(station);
    if (!isReplaced) originPicker.reset();
  }

  function onBoardingStationSelected(id: string): void {
    if (showsOriginPicker()) replaceOrigin(id);
    locator.stop();
    state.isBoardingStationFixed = true;
    state.locationStatus = '已手動選擇上車站，定位不會覆蓋；可重新啟用 GPS。';
    state.isBoardingFieldOpen = false;
    changeBoardingStation(id);
    render();
  }

  function onDestinationSelected(id: string): void {
    state.destination = id;
    state.isBoardingFieldOpen = false;
    onStationsChanged();
    render();
  }

  function onStationSelected({ target }: Event): void {
    const { value: stationId } = target as HTMLSelectElement;
    if (target === card.selects.boarding) onBoardingStationSelected(stationId);
    else if (target === card.selects.destination) onDestinationSelected(stationId);
  }

  /**
   * Finds the nearest station for a trip to the airport, if the user allows it. Trips from the airport always start at
   * the airport's station.
   */
  function locateIfAllowed(): void {
    const needsOrigin = isGoingToAirport() && originPicker.value === null;
    const isLocationAllowed = currentRuntime()?.location?.state.enabled === true;
    if (needsOrigin && isLocationAllowed && isPageVisible()) void locator.locate();
  }

  async function searchOrigin(): Promise<void> {
    await originPicker.search();
    card.showOrigin();
  }

  /** Called when the stations are known. Keeps the user's boarding station, or else suggests one. */
  function keepOrSuggestBoardingStation(context: RailPlannerContext): void {
    const isStillOffered = findStation(state, state.boarding) !== undefined;
    if (state.isBoardingStationFixed && isStillOffered) {
      onStationsChanged();
      return;
    }
    const suggestedStationId = isTripToAirport(context)
      ? findStationIdForOrigin(state, originPicker.value)
      : airportStationIdOf(context, state);
    changeBoardingStation(suggestedStationId);
    locateIfAllowed();
  }

  async function loadCatalog(context: RailPlannerContext): Promise<void> {
    const { airport } = context;
    cancelCatalogRequest();
    state.catalogError = '';
    const hasStationData = metroGuidanceAirports.includes(airport) && currentRuntime()?.centralTransitReady === true;
    if (!hasStationData) {
      render();
      // Mixed trips can start at any place, and need no station data.
      const canStartAtAnyPlace = originPicker.enabled;
      if (canStartAtAnyPlace) locateIfAllowed();
      return;
    }
    catalogRequest = new AbortController();
    const { signal } = catalogRequest;
    state.loadingCatalog = true;
    render();
    try {
      const { payload, offline } = await client.get('catalog', { airport }, { signal });
      if (signal.aborted) return;
      Object.assign(state, { catalog: payload, offline, loadingCatalog: false });
      keepOrSuggestBoardingStation(context);
    } catch (error) {
      if (signal.aborted) return;
      state.loadingCatalog = false;
      state.catalogError = `${messageOf(error)}；仍可嘗試混合交通或查看官方資訊。`;
    }
    render();
  }

  function cancelCatalogRequest(): void {
    catalogRequest?.abort();
    state.loadingCatalog = false;
  }

  // ── Plans ──

  function cancelPlanRequest(): void {
    planRequest?.abort();
    state.isPlanning = false;
  }

  function beginPlanning(): AbortSignal {
    cancelPlanRequest();
    planRequest = new AbortController();
    Object.assign(state, { isPlanning: true, validation: null, catalogError: '', planMessage: '' });
    return planRequest.signal;
  }

  function discardPlan(): void {
    cancelPlanRequest();
    Object.assign(state, { plan: null, selectedIndex: 0, validation: null, planMessage: '' });
    mixedTripPlanner?.dropJourney();
  }

  async function planRailTrip(context: RailPlannerContext): Promise<void> {
    const obstacle = findPlanningObstacle(context, state, originPicker.value);
    state.validation = obstacle;
    if (obstacle) {
      if (obstacle.field === 'boarding') state.isBoardingFieldOpen = true;
      render();
      card.focus(obstacle.field);
      return;
    }
    const isMetroPlanningAvailable = currentRuntime()?.centralTransitReady === true;
    if (!isMetroPlanningAvailable) {
      state.planMessage = '捷運規劃服務尚待中央版本啟用，請先查看官方交通指南。';
      render();
      return;
    }
    locator.stop();
    const signal = beginPlanning();
    render();
    const outcome = await requestPlan(context, signal);
    if (signal.aborted) return;
    Object.assign(state, outcome, { selectedIndex: 0, isPlanning: false });
    render();
    if (state.plan) options.onPlan?.(state.plan);
    else card.scrollToMessage();
  }

  /** Requests routes from the server. Returns them and a message for the user as changes of the planner's state. */
  async function requestPlan(context: RailPlannerContext, signal: AbortSignal): Promise<Partial<PlannerState>> {
    const { airport, mode } = context;
    const parameters = { airport, mode, origin: state.boarding, destination: destinationStationIdOf(context, state) };
    try {
      const { payload, offline } = await client.get('plan', parameters, { signal });
      return { plan: payload, offline, planMessage: describePlan(payload, offline) };
    } catch (error) {
      return { plan: null, planMessage: `${messageOf(error)}，可繼續查看官方交通指南。` };
    }
  }

  // ── User actions ──

  /** What the planner's buttons do, by their `data-rail-action`. */
  const actions: Record<string, (press: ButtonPress) => void> = {
    'route-info': openRouteInfo,
    'use-rail': () => mixedTripPlanner?.chooseRail(true),
    'use-public': () => mixedTripPlanner?.chooseRail(false),
    'select-journey': ({ index }) => mixedTripPlanner?.selectAlternative(index),
    'start-journey': ({ index }) => mixedTripPlanner?.startGuidance(index),
    'search-origin': searchOrigin,
    'choose-origin': ({ index }) => originPicker.choose(index),
    locate: locateOrigin,
    'change-anchor': openBoardingField,
    'select-route': selectRoute,
    start: startGuidance,
    'edit-stations': () => options.onEdit?.(),
    reload: ({ context }) => loadCatalog(context),
    plan: ({ context }) => (mixedTripPlanner?.isInUse ? mixedTripPlanner.plan() : planRailTrip(context)),
  };

  function onClick(event: MouseEvent): void {
    const button = (event.target as Element).closest<HTMLElement>('[data-rail-action]');
    if (!button || !currentContext) return;
    const action = button.dataset.railAction!;
    const isBlocked = state.isPlanning && BLOCKED_WHILE_PLANNING.includes(action);
    if (!isBlocked) actions[action]?.({ button, index: Number(button.dataset.index), context: currentContext });
  }

  async function locateOrigin(): Promise<void> {
    await locator.locate({ isRequestedByUser: true });
    card.showOrigin();
  }

  function openBoardingField(): void {
    state.isBoardingFieldOpen = true;
    render();
  }

  function openRouteInfo({ button, context: { referenceOnly } }: ButtonPress): void {
    infoDialog ??= createRouteInfoDialog();
    infoDialog.open({ referenceOnly, mixed: mixedTripPlanner?.hasJourney }, button);
  }

  function selectRoute({ index }: ButtonPress): void {
    if (!state.plan?.itineraries[index]) return;
    options.onSelect?.();
    state.selectedIndex = index;
    render();
  }

  function startGuidance({ index, context }: ButtonPress): void {
    const itinerary = state.plan?.itineraries[index];
    if (itinerary) options.onStart?.(guidanceContextOf(context, state, itinerary));
  }

  const isOriginField = (target: EventTarget | null): target is HTMLInputElement =>
    (target as Element).matches('[data-rail-origin-query]');
  view.element.addEventListener('change', onStationSelected);
  view.element.addEventListener('input', ({ target }) => {
    if (isOriginField(target)) originPicker.input(target.value);
  });
  view.element.addEventListener('keydown', (event) => {
    // while the user composes a Chinese word, Enter only confirms that word
    if (event.key !== 'Enter' || event.isComposing || !isOriginField(event.target)) return;
    event.preventDefault();
    void searchOrigin();
  });

  // ── Lifecycle ──

  function stopRequestsAndLocating(): void {
    originPicker.pause();
    cancelPlanRequest();
    locator.stop();
    departureBoard.stop();
  }

  function onVisibility(): void {
    if (!isPageVisible()) {
      stopRequestsAndLocating();
      return;
    }
    render();
    departureBoard.reload();
  }

  function retryCatalogWhenOnline(): void {
    const hasLoadingFailed = state.catalogError !== '';
    if (currentContext && isActive && hasLoadingFailed) void loadCatalog(currentContext);
  }

  /** Shows the planner for a trip. Keeps the stations and routes if the trip is the same as before. */
  function configure(context: RailPlannerContext): void {
    const wasPlannerInactive = !isActive;
    isActive = true;
    ticker ??= createForegroundInterval(tick, TICK_MS);
    const isSameTrip = matchesContext(context);
    if (isSameTrip) updateContext(context, wasPlannerInactive);
    else switchContext(context);
  }

  const matchesContext = (context: RailPlannerContext): boolean => contextKeyOf(context) === contextKey;

  /**
   * Applies a context for the same trip as before. It differs only in details, for example in whether the current
   * departures are shown. The chosen stations and the planned routes are kept.
   */
  function updateContext(newContext: RailPlannerContext, wasPlannerInactive: boolean): void {
    const usedCurrentDepartures = currentContext !== undefined && usesCurrentDepartures(currentContext);
    const isBoardOutdated = wasPlannerInactive || usesCurrentDepartures(newContext) !== usedCurrentDepartures;
    currentContext = newContext;
    if (wasPlannerInactive && !state.catalog) void loadCatalog(newContext);
    else if (isBoardOutdated) departureBoard.reload();
    render();
  }

  /** Starts afresh for another trip. Restores what the user last entered for this airport, direction and flight. */
  function switchContext(newContext: RailPlannerContext): void {
    saveInput();
    const savedInput = savedInputs.get(savedInputKeyOf(newContext));
    resetOrRestoreState(savedInput);
    currentContext = newContext;
    contextKey = contextKeyOf(newContext);
    const hasSavedCatalog = state.catalog !== null;
    if (!hasSavedCatalog) {
      void loadCatalog(newContext);
      return;
    }
    keepOrSuggestBoardingStation(newContext);
    render();
  }

  function saveInput(): void {
    if (!currentContext || !contextKey) return;
    const { catalog, offline, destination, boarding, isBoardingStationFixed } = state;
    const plannerState: Partial<PlannerState> = { catalog, offline, destination };
    // For trips from the airport, the planner suggests the airport's station. If the boarding station is a different
    // one, the user has chosen it.
    const differsFromSuggestion = !isGoingToAirport() && boarding !== airportStationIdOf(currentContext, state);
    const isChosenByUser = isBoardingStationFixed || differsFromSuggestion;
    if (isChosenByUser) Object.assign(plannerState, { boarding, isBoardingStationFixed: true });
    savedInputs.set(savedInputKeyOf(currentContext), {
      plannerState,
      origin: originPicker.chosen,
      isRailChosen: mixedTripPlanner?.isRailChosen === true,
    });
  }

  function resetOrRestoreState(savedInput?: SavedInput): void {
    stopRequestsAndLocating();
    cancelCatalogRequest();
    originPicker.reset(savedInput?.origin);
    departureBoard.clear();
    mixedTripPlanner?.reset(savedInput?.isRailChosen);
    Object.assign(state, createPlannerState(), savedInput?.plannerState);
  }

  function pause(): void {
    isActive = false;
    view.moveMainButtonBack();
    card.clearValidationMessage();
    infoDialog?.close();
    stopRequestsAndLocating();
    cancelCatalogRequest();
    ticker?.dispose();
    ticker = undefined;
  }

  function clear(): void {
    pause();
    contextKey = undefined;
    savedInputs.clear();
    resetOrRestoreState();
    client.clear();
    currentContext = undefined;
  }

  const listeners = new AbortController();
  onVisibilityChange(onVisibility, listeners.signal);
  document.addEventListener('airport-app-network-change', retryCatalogWhenOnline, { signal: listeners.signal });
  window.addEventListener('online', retryCatalogWhenOnline, { signal: listeners.signal });

  return {
    element: view.element,
    get hasPlans() {
      return state.plan !== null || mixedTripPlanner?.hasJourney === true;
    },
    matchesContext,
    configure,
    setView(newView: PlannerViewName): void {
      if (newView === shownView) return;
      shownView = newView;
      if (newView !== 'routes') infoDialog?.close();
      view.moveMainButtonBack(); // the footer still contains the main button of the previous view
      view.element.dataset.railView = newView;
      render();
    },
    async replanJourney(wish: Parameters<MixedTripPlanner['replanJourney']>[0]): Promise<JourneyPreview> {
      if (!mixedTripPlanner) throw new Error('請先確認本趟交通規劃。');
      return mixedTripPlanner.replanJourney(wish);
    },
    adoptJourney(preview: JourneyPreview, index: number): void {
      mixedTripPlanner?.adoptJourney(preview, index);
    },
    /** Stops all requests and the location watch. The planned routes are kept. */
    pause,
    /** Like `pause`, but the next call of `configure` discards the planned routes. The user's input is kept. */
    cancel(): void {
      saveInput();
      pause();
      contextKey = undefined;
    },
    /**
     * Called when the page is closed. Like `pause`, but forgets the input that was saved for other trips. The current
     * trip is kept.
     */
    close(): void {
      pause();
      savedInputs.clear();
    },
    clear,
    dispose(): void {
      clear();
      listeners.abort();
      infoDialog?.dispose();
    },
  };
}
