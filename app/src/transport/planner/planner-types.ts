import type { GuidanceContext } from '../../journeys/guidance/state';
import type { JourneyMapView } from '../../journeys/routes/journey-cards';
import type { JourneyClient, JourneyRequestOptions } from '../../journeys/routes/journey-client';
import type { JourneyCapabilities, JourneyDestination, JourneyPreview } from '../../journeys/routes/journey-responses';
import type { TransitCatalog, TransitPlan, TravelDirection } from '../../journeys/transit/responses';
import type { RouteMapState } from '../map/map-types';
import type { OriginPicker } from './origin-picker';
import type { PlaceSearch } from './place-search';

export type RailPlannerContext = {
  airport: string;
  terminal: string;
  mode: TravelDirection;
  /** If true, the boarding station of trips from the airport is shown as text with a "變更" button, not as a select. */
  simplifyStations?: boolean;
  mapFirst?: boolean;
  /** Identifies the flight. For another flight, the chosen stations are reset. */
  flight?: string;
  travelDate?: string;
  travelTime?: string;
  timeMode?: 'depart' | 'arrive';
  immediateDeparture?: boolean;
  /**
   * Whether the trip is so far from now that the current departures are no help. Its routes are then shown without
   * times.
   */
  referenceOnly?: boolean;
  journeyDestination?: JourneyDestination | null;
  terminalName?: string;
  airportName?: string;
  method?: string;
};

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
  /** Whether the last data came from the cache, because the device was offline. */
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
  nearby: readonly string[];
  locating: boolean;
  locationStatus: string;
  plan: TransitPlan | null;
  selected: number;
  /** Whether the planner is waiting for new routes. */
  busy: boolean;
  validation: { message: string; field?: ValidatedField } | null;
  message: string;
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
  locating: false,
  locationStatus: '',
  plan: null,
  selected: 0,
  busy: false,
  validation: null,
  message: '',
});

export type ChosenJourney = { data: JourneyPreview; index: number };
export type PlanButton = { label: string; disabled: boolean; waiting: boolean };

/**
 * Plans journeys from any place to the airport, with all kinds of public transport. Without it, the planner can only
 * plan metro trips between stations.
 */
export type JourneysMode = {
  readonly isInUse: boolean;
  readonly hasPreview: boolean;
  readonly planButton: PlanButton;
  /** Returns the markup of the button that switches between these journeys and metro trips. */
  switchMarkup(): string;
  /** Returns the markup of the planned journeys. Empty if there are none. */
  resultsMarkup(): string;
  mapView(): JourneyMapView | null;
  /** Called when the user presses the plan button in this mode. */
  plan(): void;
  /** Handles the buttons "use-rail", "use-public", "select-journey" and "start-journey". */
  performAction(action: string, index: number): void;
  /**
   * Called every second. Plans again if the chosen journey has expired. Returns true if planning has started. The
   * planner is already redrawn in this case.
   */
  replanIfExpired(): boolean;
  dropPreview(): void;
  /** Whether the user has chosen to plan metro trips instead. */
  readonly isRailChosen: boolean;
  /** Call this when the airport, the flight or another part of `RailPlannerContext` changes. */
  reset(isRailChosen?: boolean): void;
  /**
   * Plans another journey during the guidance. `hasConsent`: whether the user had agreed to the planning before the
   * page was reloaded.
   */
  replanJourney(wish: JourneyRequestOptions & { signal?: AbortSignal; hasConsent?: boolean }): Promise<JourneyPreview>;
  adoptJourney(preview: JourneyPreview, index: number): void;
};

/** The parts of the metro planner that `JourneysMode` uses. */
export type JourneysModeHost = {
  options: RailPlannerOptions;
  state: PlannerState;
  origin: OriginPicker;
  context(): RailPlannerContext | undefined;
  view(): 'input' | 'routes';
  /** Whether the planner is shown and the page visible. */
  isWorking(): boolean;
  /**
   * Begins a new planning and cancels the previous one. The returned signal is aborted when this planning is cancelled.
   */
  beginPlanning(): AbortSignal;
  discardPlan(): void;
  stopLocating(): void;
  renewPosition(signal: AbortSignal): Promise<void>;
  stopDepartures(): void;
  reloadDepartures(): void;
  render(): void;
  /** Scrolls to the message that tells why there are no routes. */
  showMessage(): void;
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

  createJourneysMode?: ((host: JourneysModeHost) => JourneysMode) | undefined;
  journeyProvider?: JourneyClient;
  getJourneyCapabilities?(): JourneyCapabilities | null;
  confirmJourney?(): Promise<{ approved?: boolean }>;
  onStartMixed?(chosen: ChosenJourney): void;
  canResumeMixed?(preview: JourneyPreview, index: number): boolean;
};
