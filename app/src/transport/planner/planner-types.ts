import type { GuidanceContext } from '../../journeys/guidance/state';
import type { JourneyMapView } from '../../journeys/routes/journey-cards';
import type { JourneyClient, JourneyRequestOptions } from '../../journeys/routes/journey-client';
import type { JourneyCapabilities, JourneyDestination, JourneyPreview } from '../../journeys/routes/journey-responses';
import type { TransitCatalog, TransitPlan, TravelMode } from '../../journeys/transit/responses';
import type { RouteMapState } from '../map/map-types';
import type { OriginPicker } from './origin-picker';
import type { PlaceSearch } from './place-search';

export type RailPlannerContext = {
  airport: string;
  terminal: string;
  mode: TravelMode;
  /** Shows the airport's station as text with a "變更" button instead of a select, for trips from the airport. */
  simplifyStations?: boolean;
  mapFirst?: boolean;
  /** Identifies the flight of the trip. Another flight resets the chosen stations. */
  flight?: string;
  travelDate?: string;
  travelTime?: string;
  timeMode?: 'depart' | 'arrive';
  immediateDeparture?: boolean;
  /** Whether the planning time is too far away for current departures. Plans then show no times. */
  referenceOnly?: boolean;
  journeyDestination?: JourneyDestination | null;
  terminalName?: string;
  airportName?: string;
  method?: string;
};

export type StationField = 'boarding' | 'destination';
/** Fields that a validation message can refer to. The terminal's field is outside the planner. */
export type PlannerField = StationField | 'terminal';

/** The planner's state, which is reset when the context changes. */
export type PlannerState = {
  catalog: TransitCatalog | null;
  loadingCatalog: boolean;
  /** Whether the last catalogue or plan came from the client's cache. */
  offline: boolean;
  boarding: string;
  /**
   * Whether the boarding station follows from a station or place that the user chose. Positions then don't change it.
   */
  isBoardingChosenByUser: boolean;
  isBoardingFieldOpen: boolean;
  /**
   * The destination that the user chose for a trip from the airport. Trips to the airport end at the airport's station.
   */
  destination: string;
  nearby: readonly string[];
  locating: boolean;
  locationStatus: string;
  plan: TransitPlan | null;
  selected: number;
  /** Whether a plan is being requested. */
  busy: boolean;
  validation: { message: string; field?: PlannerField } | null;
  message: string;
};

export const createPlannerState = (): PlannerState => ({
  catalog: null,
  loadingCatalog: false,
  offline: false,
  boarding: '',
  isBoardingChosenByUser: false,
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

/** Plans complete journeys to the airport instead of trips between metro stations, where the server supports that. */
export type JourneysMode = {
  readonly isInUse: boolean;
  readonly hasPreview: boolean;
  readonly planButton: PlanButton;
  /** Markup of the button that switches between complete journeys and trips between metro stations. */
  switchMarkup(): string;
  /** Markup of the planned journeys. Empty while there are none. */
  resultsMarkup(): string;
  mapView(): JourneyMapView | null;
  /** Called when the user presses the plan button in this mode. */
  plan(): void;
  /** Handles "use-rail", "use-public", "select-journey" and "start-journey". */
  performAction(action: string, index: number): void;
  /**
   * Called every second. Plans again if the chosen journey has expired. Returns whether planning has started. If so,
   * the planner has been redrawn, too.
   */
  replanIfExpired(): boolean;
  dropPreview(): void;
  /** Whether the user prefers to plan between metro stations. */
  readonly isRailChosen: boolean;
  /** Call this when the planner's context changes, for example the airport. */
  reset(isRailChosen?: boolean): void;
  /** `hasConsent`: whether the user agreed to the planning of this trip before the page was reloaded. */
  replanJourney(wish: JourneyRequestOptions & { signal?: AbortSignal; hasConsent?: boolean }): Promise<JourneyPreview>;
  adoptJourney(preview: JourneyPreview, index: number): void;
};

/** Functions and state of the metro planner that the planning of complete journeys uses. */
export type JourneysModeHost = {
  options: RailPlannerOptions;
  state: PlannerState;
  origin: OriginPicker;
  context(): RailPlannerContext | undefined;
  view(): 'input' | 'routes';
  /** Whether the planner is in use and the page visible. */
  isWorking(): boolean;
  /**
   * Cancels a pending plan request and sets `busy`. The returned signal aborts when another request replaces this one.
   */
  beginPlanning(): AbortSignal;
  discardPlan(): void;
  stopLocating(): void;
  renewPosition(signal: AbortSignal): Promise<void>;
  stopDepartures(): void;
  reloadDepartures(): void;
  render(): void;
  /** Scrolls to the message that says why there is no plan. */
  showMessage(): void;
};

export type RailPlannerOptions = {
  onStart?(context: GuidanceContext): void;
  /** `isAutomatic`: the plan replaces an expired one, without a request by the user. */
  onPlan?(answer: TransitPlan | JourneyPreview, isAutomatic?: boolean): void;
  /** Called when the user selects another of the planned routes. */
  onSelect?(): void;
  /** Called on every render. */
  onMap?(state: RouteMapState): void;
  /** Called when the user wants to change the stations. */
  onEdit?(): void;
  canResumeRoute?(context: GuidanceContext): boolean;
  searchPlace?: PlaceSearch;
  /** The page's select for the terminal, which is marked as invalid if a plan needs one. */
  terminalSelect?: HTMLSelectElement;

  createJourneysMode?: ((host: JourneysModeHost) => JourneysMode) | undefined;
  journeyProvider?: JourneyClient;
  getJourneyCapabilities?(): JourneyCapabilities | null;
  confirmJourney?(): Promise<{ approved?: boolean }>;
  onStartMixed?(chosen: ChosenJourney): void;
  canResumeMixed?(preview: JourneyPreview, index: number): boolean;
};
