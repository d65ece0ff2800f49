import type { GuidanceContext } from '../../journeys/guidance/state';
import type { JourneyMapView } from '../../journeys/routes/journey-cards';
import type { JourneyClient, JourneyRequestOptions } from '../../journeys/routes/journey-client';
import type { JourneyCapabilities, JourneyDestination, JourneyPreview } from '../../journeys/routes/journey-responses';
import type { TransitCatalog, TransitPlan, TravelDirection } from '../../journeys/transit/responses';
import type { RouteMapState } from '../map/map-types';
import type { DepartureBoard } from './departure-board';
import type { StationLocator } from './locating';
import type { OriginPicker } from './origin-picker';
import type { PlaceSearch } from './place-search';

export type RailPlannerContext = {
  airport: string;
  terminal: string;
  mode: TravelDirection;
  /** If true, the boarding station of trips from the airport is shown as text with a "變更" button, not as a select. */
  simplifyStations?: boolean;
  /** Always true. The planner does not use it, but copies it to the guidance's summary, whose format requires it. */
  mapFirst?: boolean;
  /** Identifies the flight. For another flight, the chosen stations are reset. */
  flight?: string;
  travelDate?: string;
  travelTime?: string;
  timeMode?: 'depart' | 'arrive';
  immediateDeparture?: boolean;
  /**
   * Whether the trip is so far from now that the current departures don't apply to it. Its routes are then shown
   * without times.
   */
  referenceOnly?: boolean;
  journeyDestination?: JourneyDestination | null;
  terminalName?: string;
  airportName?: string;
  method?: string;
};

/** What the planner shows: the fields for the stations, or the planned routes. */
export type PlannerViewName = 'input' | 'routes';

export type StationField = 'boarding' | 'destination';
/**
 * Fields that an error message of the planner can refer to. The terminal is chosen outside the planner, but planning
 * needs it, too.
 */
export type ValidatedField = StationField | 'terminal';

/**
 * The state of the route planner. It is reset when the airport, the flight or another part of `RailPlannerContext`
 * changes.
 */
export type PlannerState = {
  catalog: TransitCatalog | null;
  loadingCatalog: boolean;
  /** Whether the stations or routes that were loaded last came from the cache, because the device was offline. */
  offline: boolean;
  boarding: string;
  /**
   * Whether the boarding station stays the same when the user moves. True after the user has chosen the station, or a
   * place near it.
   */
  isBoardingStationFixed: boolean;
  isBoardingFieldOpen: boolean;
  /**
   * Destination of a trip from the airport. Not used for trips to the airport, which always end at the airport's
   * station.
   */
  destination: string;
  /** Ids of the stations near the user, nearest first. */
  nearby: readonly string[];
  /** Whether the user's position is being watched, to suggest the nearest boarding station. */
  isWatchingPosition: boolean;
  locationStatus: string;
  plan: TransitPlan | null;
  /** Index of the selected route in `plan.itineraries`. */
  selectedIndex: number;
  /** Whether the planner is waiting for new routes. */
  isPlanning: boolean;
  /** What the user must correct before the planner can plan. */
  validation: { message: string; field?: ValidatedField } | null;
  /** Why there is no station data. Empty if loading it has not failed. */
  catalogError: string;
  /** A note about the planned routes, or why there are none. */
  planMessage: string;
};

export const createPlannerState = (): PlannerState => ({
  catalog: null,
  loadingCatalog: false,
  offline: false,
  boarding: '',
  isBoardingStationFixed: false,
  isBoardingFieldOpen: false,
  destination: '',
  nearby: [],
  isWatchingPosition: false,
  locationStatus: '',
  plan: null,
  selectedIndex: 0,
  isPlanning: false,
  validation: null,
  catalogError: '',
  planMessage: '',
});

/** A planned trip with several means of transport: the server's response, and the index of the chosen alternative. */
export type ChosenJourney = { data: JourneyPreview; index: number };
export type PlanButton = { label: string; disabled: boolean; isCoolingDown: boolean };

/**
 * The part of the route planner that plans mixed trips: from any place to the airport, by several means of public
 * transport. Without this part, the route planner can only plan rail trips, which are metro trips between two stations.
 */
export type MixedTripPlanner = {
  /** Whether the route planner is switched to mixed trips instead of rail trips. */
  readonly isInUse: boolean;
  /** Whether there is a planned trip. */
  readonly hasJourney: boolean;
  readonly planButton: PlanButton;
  /** Returns the markup of the button that switches between mixed trips and rail trips. */
  switchMarkup(): string;
  /** Returns the markup of the planned trip with its alternatives. Empty if there is none. */
  resultsMarkup(): string;
  mapView(): JourneyMapView | null;
  /** Called when the user presses the plan button while this planner is in use. */
  plan(): Promise<void>;
  selectAlternative(index: number): void;
  startGuidance(index: number): void;
  /**
   * Called every second. If the planned trip has expired, plans it again, at most twice. After that, or if it cannot be
   * planned automatically, asks the user to plan it again.
   */
  replanIfExpired(): void;
  dropJourney(): void;
  /** Whether the user has chosen to plan rail trips instead of mixed trips. */
  readonly isRailChosen: boolean;
  chooseRail(isRailChosen: boolean): void;
  /**
   * Forgets the planned trip. Call this when the airport, the flight or another part of `RailPlannerContext` changes.
   * `isRailChosen` is the saved choice, if the user has already planned a trip for the new airport and flight.
   */
  reset(isRailChosen?: boolean): void;
  /**
   * Plans another trip during the guidance. `hasConsent`: true if the user agreed to the planning before a page reload,
   * so that they are not asked again.
   */
  replanJourney(wish: JourneyRequestOptions & { signal?: AbortSignal; hasConsent?: boolean }): Promise<JourneyPreview>;
  /** Shows the trip to which the guidance has switched. */
  adoptJourney(preview: JourneyPreview, index: number): void;
};

/** The parts of the route planner that `MixedTripPlanner` uses. */
export type MixedTripPlannerHost = {
  options: RailPlannerOptions;
  journeyProvider: JourneyClient;
  state: PlannerState;
  originPicker: OriginPicker;
  locator: StationLocator;
  departureBoard: DepartureBoard;
  getContext(): RailPlannerContext | undefined;
  getView(): PlannerViewName;
  /** Whether the planner is shown and the page visible. */
  isVisible(): boolean;
  /**
   * Begins a new planning and cancels the previous one. The returned signal is aborted when this planning is cancelled.
   */
  beginPlanning(): AbortSignal;
  discardPlan(): void;
  render(): void;
  /** Scrolls to the message that explains why there are no routes. */
  scrollToMessage(): void;
};

export type RailPlannerOptions = {
  onStart?(context: GuidanceContext): void;
  /**
   * Called when routes were planned. `isAutomatic`: the planner has replaced expired routes, without a request by the
   * user.
   */
  onPlan?(answer: TransitPlan | JourneyPreview, isAutomatic?: boolean): void;
  /** Called when the user selects one of the planned routes. */
  onSelect?(): void;
  /** Called with what the map should show, each time the planner is drawn. */
  onMap?(state: RouteMapState): void;
  /** Called when the user wants to change the stations. */
  onEdit?(): void;
  canResumeRoute?(context: GuidanceContext): boolean;
  searchPlace?: PlaceSearch;
  /** The page's select for the terminal. It is marked as invalid if the user must choose a terminal first. */
  terminalSelect?: HTMLSelectElement;

  createMixedTripPlanner?: ((host: MixedTripPlannerHost) => MixedTripPlanner) | undefined;
  journeyProvider?: JourneyClient;
  getJourneyCapabilities?(): JourneyCapabilities | null;
  confirmJourney?(): Promise<{ approved?: boolean }>;
  onStartMixed?(chosen: ChosenJourney): void;
  canResumeMixed?(preview: JourneyPreview, index: number): boolean;
};
