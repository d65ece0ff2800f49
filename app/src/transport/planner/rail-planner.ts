import type { JourneyOrigin } from '../../journeys/routes/places';
import { createTransitClient } from '../../journeys/transit/client';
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
import {
  createDepartureBoard,
  type DeparturesRequest,
  departureBoardMarkup,
  departuresCaption,
} from './departure-board';
import { createStationLocator } from './locating';
import { itineraryOptionsMarkup, OFFLINE_PLAN_TEXT } from './markup';
import { type ChosenOrigin, createOriginPicker } from './origin-picker';
import {
  createPlannerState,
  type JourneysMode,
  type PlannerState,
  type RailPlannerContext,
  type RailPlannerOptions,
} from './planner-types';
import { createPlannerView } from './planner-view';
import { createStationCard } from './station-card';
import {
  airportStationOf,
  canPlanFromHere,
  choicesKeyOf,
  contextKeyOf,
  destinationOf,
  findPlanningObstacle,
  findStation,
  findStationForOrigin,
  guidanceContextOf,
  messageOf,
  withAvailability,
} from './trip';

const TICK_MS = 1000;

/** The user's choices for one airport, direction and flight. They are kept when the time or the terminal changes. */
type SavedChoices = { stations: Partial<PlannerState>; origin: ChosenOrigin; isRailChosen: boolean };

export type RailPlanner = ReturnType<typeof createRailPlanner>;

/** Plans metro trips between stations, and shows the next trains at the boarding station. */
export function createRailPlanner(options: RailPlannerOptions = {}) {
  const client = createTransitClient(appFetch);
  const state = createPlannerState();
  const savedChoices = new Map<string, SavedChoices>();
  let context: RailPlannerContext | undefined;
  let contextKey = '';
  let isActive = false;
  let shownView: 'input' | 'routes' = 'input';
  let ticker: ForegroundInterval | undefined;
  let catalogRequest: AbortController | undefined;
  let planRequest: AbortController | undefined;
  let infoDialog: RouteInfoDialog | undefined;

  const isWorking = () => isActive && isPageVisible();
  const plansCombinedTransport = (): boolean => journeysMode?.isInUse === true;
  const showsOriginPicker = () => context?.mode === 'to' && (origin.enabled || plansCombinedTransport());

  const origin = createOriginPicker({
    searchPlace: options.searchPlace,
    isActive: isWorking,
    onInvalidate() {
      discardPlan();
      if (context?.mode === 'to') changeBoardingStation('');
    },
    onChange: onOriginChange,
    onRender: render,
  });
  const locator = createStationLocator({ state, origin, showsOriginPicker, onStation: changeBoardingStation, render });
  const departureBoard = createDepartureBoard({
    client,
    getRequest: () => (isWorking() && !journeysMode?.hasPreview ? getDeparturesRequest() : null),
    onChange: render,
  });
  const card = createStationCard(state, origin, options.terminalSelect);
  const view = createPlannerView(card, onClick);
  const journeysMode: JourneysMode | undefined = options.createJourneysMode?.({
    options,
    state,
    origin,
    context: () => context,
    view: () => shownView,
    isWorking,
    beginPlanning,
    discardPlan,
    stopLocating: locator.stop,
    renewPosition: locator.renew,
    stopDepartures: departureBoard.stop,
    reloadDepartures: departureBoard.reload,
    render,
    showMessage: card.showMessage,
  });

  // ── Drawing ──

  function getDeparturesRequest(): DeparturesRequest | null {
    const { catalog, boarding: boardingStationId } = state;
    const startsAtAnyPlace = plansCombinedTransport() && origin.enabled;
    if (!context || !catalog || !boardingStationId || context.referenceOnly || startsAtAnyPlace) return null;
    return { catalog, boardingStationId, destinationStationId: destinationOf(context, state) };
  }

  function resultsMarkup(trip: RailPlannerContext): string {
    if (journeysMode?.hasPreview || !state.plan) return journeysMode?.resultsMarkup() ?? '';
    return itineraryOptionsMarkup(withAvailability(state.plan, state), {
      selected: state.selected,
      referenceOnly: trip.referenceOnly,
      isContinuing: (itinerary) => options.canResumeRoute?.(guidanceContextOf(trip, state, itinerary)) === true,
    });
  }

  /** Redraws everything that depends on the current time. */
  function drawTimeDependentParts(trip: RailPlannerContext): void {
    const { busy } = state;
    card.drawPlanButton(
      journeysMode?.isInUse
        ? journeysMode.planButton
        : { label: busy ? '正在規劃…' : '規劃行程', disabled: busy, waiting: false },
    );
    card.drawOriginStatus();
    view.drawResults(resultsMarkup(trip));
    if (getDeparturesRequest()) view.drawBoard(departureBoardMarkup(departureBoard.entries, state.boarding));
  }

  function render(): void {
    if (!context || !isActive) return;
    const { catalog, plan, selected, busy, loadingCatalog } = state;
    const departuresRequest = getDeparturesRequest();
    options.onMap?.({
      airport: context.airport,
      context,
      catalog: catalog && withAvailability(catalog, state),
      plans: plan && withAvailability(plan, state),
      mixed: journeysMode?.mapView() ?? null,
      selected,
      supportsJourneys: plansCombinedTransport(),
      loading: busy || loadingCatalog,
      error: busy || catalog || plansCombinedTransport() ? '' : '交通資料暫不可用',
    });
    // Without station data, `card.draw` removes the plan button from the card. The button may be in the page's footer, so
    // it is moved back into the card first.
    if (!catalog && !plansCombinedTransport()) view.detachFooter();
    card.draw({
      context,
      airportStation: airportStationOf(context, state),
      canPlanFromHere: canPlanFromHere(context, state),
      showsOriginPicker: showsOriginPicker(),
      plansCombinedTransport: plansCombinedTransport(),
      switchMarkup: journeysMode?.switchMarkup() ?? '',
    });
    view.draw(departuresRequest ? departuresCaption(departuresRequest) : '');
    drawTimeDependentParts(context);
    view.attachFooter();
  }

  function tick(): void {
    if (!context || !isWorking()) return;
    const hasStartedPlanning = journeysMode?.replanIfExpired(); // if so, the planner is already redrawn
    if (!hasStartedPlanning) drawTimeDependentParts(context);
  }

  // ── Stations ──

  /** Removes the planned routes and loads new departures, because both belong to the previous stations. */
  function onStationsChanged(): void {
    discardPlan();
    departureBoard.clear();
    departureBoard.reload();
  }

  function changeBoardingStation(id: string): void {
    state.boarding = id;
    onStationsChanged();
  }

  function onOriginChange(place: JourneyOrigin | null): void {
    if (context?.mode !== 'to') return;
    locator.stop();
    state.locationStatus = place ? '已確認出發地；附近上車站仍須以可用路線確認。' : '';
    if (!place) return;
    state.isBoardingStationFixed = true;
    changeBoardingStation(findStationForOrigin(state, place));
  }

  function onBoardingStationSelected(id: string): void {
    if (showsOriginPicker()) {
      const wasAccepted = origin.selectStation(findStation(state, id));
      if (!wasAccepted) origin.reset();
    }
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

  function onSelect({ target }: Event): void {
    const { value: stationId } = target as HTMLSelectElement;
    if (target === card.selects.boarding) onBoardingStationSelected(stationId);
    else if (target === card.selects.destination) onDestinationSelected(stationId);
  }

  /**
   * Finds the nearest station for a trip to the airport, if the user allows it. Trips from the airport always start at
   * the airport's station.
   */
  function locateIfAllowed(): void {
    if (context?.mode === 'to' && currentRuntime()?.location?.state.enabled && !origin.value && isPageVisible())
      void locator.locate();
  }

  const searchOrigin = () => origin.search().then(card.showOrigin);

  function chooseBoardingFromCatalog(trip: RailPlannerContext): void {
    const getDefaultStation = () =>
      trip.mode === 'from' ? airportStationOf(trip, state) : findStationForOrigin(state, origin.value);
    const keepsStation = state.isBoardingStationFixed && findStation(state, state.boarding) !== undefined;
    changeBoardingStation(keepsStation ? state.boarding : getDefaultStation());
    if (!keepsStation) locateIfAllowed();
  }

  async function loadCatalog({ airport }: RailPlannerContext): Promise<void> {
    cancelCatalogRequest();
    state.message = '';
    const hasStationData = metroGuidanceAirports.includes(airport) && currentRuntime()?.centralTransitReady === true;
    if (!hasStationData) {
      render();
      if (origin.enabled) locateIfAllowed();
      return;
    }
    catalogRequest = new AbortController();
    const { signal } = catalogRequest;
    state.loadingCatalog = true;
    render();
    try {
      const { payload, offline } = await client.get('catalog', { airport }, { signal });
      if (signal.aborted || !context) return;
      Object.assign(state, { catalog: payload, offline, loadingCatalog: false });
      chooseBoardingFromCatalog(context);
    } catch (error) {
      if (signal.aborted) return;
      Object.assign(state, {
        loadingCatalog: false,
        message: `${messageOf(error)}；仍可嘗試混合交通或查看官方資訊。`,
      });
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
    state.busy = false;
  }

  function beginPlanning(): AbortSignal {
    cancelPlanRequest();
    planRequest = new AbortController();
    Object.assign(state, { busy: true, validation: null, message: '' });
    return planRequest.signal;
  }

  function discardPlan(): void {
    cancelPlanRequest();
    Object.assign(state, { plan: null, selected: 0, validation: null });
    const isMessageAboutPlan = state.catalog !== null; // otherwise it tells that there is no station data
    if (isMessageAboutPlan) state.message = '';
    journeysMode?.dropPreview();
  }

  async function planRailTrip(trip: RailPlannerContext): Promise<void> {
    state.validation = findPlanningObstacle(trip, state, origin.value);
    if (state.validation) {
      const { field } = state.validation;
      state.isBoardingFieldOpen ||= field === 'boarding';
      render();
      return field ? card.focus(field) : card.showMessage();
    }
    if (currentRuntime()?.centralTransitReady !== true) {
      state.message = '捷運規劃服務尚待中央版本啟用，請先查看官方交通指南。';
      return render();
    }
    locator.stop();
    const signal = beginPlanning();
    render();
    const { airport, mode } = trip;
    const parameters = { airport, mode, origin: state.boarding, destination: destinationOf(trip, state) };
    const outcome = await client.get('plan', parameters, { signal }).then(
      ({ payload, offline }) => {
        const message = offline ? OFFLINE_PLAN_TEXT : payload.itineraries.length ? '' : '目前查無可用路線。';
        return { plan: payload, offline, message };
      },
      (error) => ({ plan: null, message: `${messageOf(error)}，可繼續查看官方交通指南。` }),
    );
    if (signal.aborted) return;
    Object.assign(state, outcome, { selected: 0, busy: false });
    render();
    if (outcome.plan) options.onPlan?.(outcome.plan);
    else card.showMessage();
  }

  // ── User actions ──

  function onClick(event: MouseEvent): void {
    const button = (event.target as Element).closest<HTMLElement>('[data-rail-action]');
    if (!button || !context) return;
    const [action, index] = [button.dataset.railAction!, Number(button.dataset.index)];
    const itinerary = state.plan?.itineraries[index];
    if (action === 'route-info')
      (infoDialog ??= createRouteInfoDialog()).open(
        { referenceOnly: context.referenceOnly, mixed: journeysMode?.hasPreview },
        button,
      );
    else if (['use-rail', 'use-public', 'select-journey', 'start-journey'].includes(action))
      journeysMode?.performAction(action, index);
    else if (action === 'search-origin') void searchOrigin();
    else if (action === 'choose-origin') origin.choose(index);
    else if (action === 'locate') void locator.locate({ explicit: true }).then(card.showOrigin);
    else if (action === 'change-anchor') changeState({ isBoardingFieldOpen: true });
    else if (state.busy) return;
    else if (action === 'select-route' && itinerary) {
      options.onSelect?.();
      changeState({ selected: index });
    } else if (action === 'start' && itinerary) options.onStart?.(guidanceContextOf(context, state, itinerary));
    else if (action === 'edit-stations') options.onEdit?.();
    else if (action === 'reload') void loadCatalog(context);
    else if (action === 'plan') void (journeysMode?.isInUse ? journeysMode.plan() : planRailTrip(context));
  }

  function changeState(changes: Partial<typeof state>): void {
    Object.assign(state, changes);
    render();
  }

  const isQueryField = (target: EventTarget | null): target is HTMLInputElement =>
    (target as Element).matches('[data-rail-origin-query]');
  view.element.addEventListener('change', onSelect);
  view.element.addEventListener('input', ({ target }) => isQueryField(target) && origin.input(target.value));
  view.element.addEventListener('keydown', (event) => {
    // during composition, Enter confirms a word
    if (event.key !== 'Enter' || event.isComposing || !isQueryField(event.target)) return;
    event.preventDefault();
    void searchOrigin();
  });

  // ── Lifecycle ──

  function stopActivities(): void {
    origin.pause();
    cancelPlanRequest();
    locator.stop();
    departureBoard.stop();
  }

  function onVisibility(): void {
    if (!isPageVisible()) {
      stopActivities();
      return;
    }
    render();
    departureBoard.reload();
  }

  function retryCatalogWhenOnline(): void {
    const { catalog, loadingCatalog, message } = state;
    if (context && isActive && message && !catalog && !loadingCatalog) void loadCatalog(context);
  }

  function configure(newContext: RailPlannerContext): void {
    const wasPaused = !isActive;
    isActive = true;
    ticker ??= createForegroundInterval(tick, TICK_MS);
    if (contextKeyOf(newContext) === contextKey) updateContext(newContext, wasPaused);
    else switchContext(newContext);
  }

  /** Applies a change after which the stations and the planned routes are still valid. */
  function updateContext(newContext: RailPlannerContext, wasPaused: boolean): void {
    const hasReferenceOnlyChanged = context?.referenceOnly !== newContext.referenceOnly;
    context = { ...context, ...newContext };
    if (wasPaused && !state.catalog) void loadCatalog(context);
    else if (wasPaused || hasReferenceOnlyChanged) departureBoard.reload();
    render();
  }

  /**
   * Removes the planned routes. Restores the stations that the user last chose for this airport, direction and flight.
   */
  function switchContext(newContext: RailPlannerContext): void {
    saveChoices();
    resetState(savedChoices.get(choicesKeyOf(newContext)));
    context = newContext;
    contextKey = contextKeyOf(newContext);
    if (!state.catalog) {
      void loadCatalog(context);
      return;
    }
    chooseBoardingFromCatalog(context);
    render();
  }

  function saveChoices(): void {
    if (!context || !contextKey) return;
    const { catalog, offline, destination, boarding, isBoardingStationFixed } = state;
    const isSuggestedStation = context.mode === 'to' || boarding === airportStationOf(context, state);
    const keepsBoarding = isBoardingStationFixed || !isSuggestedStation;
    savedChoices.set(choicesKeyOf(context), {
      stations: { catalog, offline, destination, ...(keepsBoarding && { boarding, isBoardingStationFixed: true }) },
      origin: origin.chosen,
      isRailChosen: journeysMode?.isRailChosen === true,
    });
  }

  function resetState(chosen?: SavedChoices): void {
    stopActivities();
    cancelCatalogRequest();
    origin.reset(chosen?.origin);
    departureBoard.clear();
    journeysMode?.reset(chosen?.isRailChosen);
    Object.assign(state, createPlannerState(), chosen?.stations);
  }

  function pause(): void {
    isActive = false;
    view.detachFooter();
    card.forgetValidation();
    infoDialog?.close();
    stopActivities();
    cancelCatalogRequest();
    ticker?.dispose();
    ticker = undefined;
  }

  /** The next call of `configure` then treats the trip as a new one. */
  function removePlansOnNextUse(): void {
    contextKey = '';
  }

  function saveChoicesAndPause(): void {
    saveChoices();
    pause();
    removePlansOnNextUse();
  }

  function clear(): void {
    pause();
    contextKey = '';
    savedChoices.clear();
    resetState();
    client.clear();
    context = undefined;
  }

  const listeners = new AbortController();
  onVisibilityChange(onVisibility, listeners.signal);
  document.addEventListener('airport-app-network-change', retryCatalogWhenOnline, { signal: listeners.signal });
  window.addEventListener('online', retryCatalogWhenOnline, { signal: listeners.signal });

  return {
    element: view.element,
    get hasPlans() {
      return state.plan !== null || journeysMode?.hasPreview === true;
    },
    matchesContext: (other: RailPlannerContext) => contextKeyOf(other) === contextKey,
    configure,
    setView(next: typeof shownView): void {
      if (next === shownView) return;
      shownView = next;
      if (next !== 'routes') infoDialog?.close();
      view.detachFooter(); // each view has its own main button
      view.element.dataset.railView = next;
      render();
    },
    replanJourney: ((wish) =>
      journeysMode?.replanJourney(wish) ??
      Promise.reject(new Error('請先確認本趟交通規劃。'))) as JourneysMode['replanJourney'],
    adoptJourney: ((preview, index) => journeysMode?.adoptJourney(preview, index)) as JourneysMode['adoptJourney'],
    /** Stops all requests and the location watch. The planned routes are kept. */
    pause,
    /** Like `pause`, but the planned routes are removed when the planner is next used. */
    cancel: saveChoicesAndPause,
    /** Like `pause`, but the choices for other airports and directions are forgotten. */
    close(): void {
      pause();
      savedChoices.clear();
    },
    clear,
    dispose(): void {
      clear();
      listeners.abort();
      infoDialog?.dispose();
    },
  };
}
