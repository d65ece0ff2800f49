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
  /** Who leaves the airport sees its station as a fixed line, until "變更" is pressed. */
  simplifyStations?: boolean;
  mapFirst?: boolean;
  /** Names the flight that the trip is for. Another one begins with no stations chosen. */
  flight?: string;
  travelDate?: string;
  travelTime?: string;
  timeMode?: 'depart' | 'arrive';
  immediateDeparture?: boolean;
  /** The planning time is not about now: plans show the way, and no times. */
  referenceOnly?: boolean;
  journeyDestination?: JourneyDestination | null;
  terminalName?: string;
  airportName?: string;
  method?: string;
};

export type StationField = 'boarding' | 'destination';
/** The terminal is chosen above the planner. */
export type PlannerField = StationField | 'terminal';

/** Everything that belongs to one context. */
export type PlannerState = {
  catalog: TransitCatalog | null;
  loadingCatalog: boolean;
  /** The last catalogue or plan came from the client's memory. */
  offline: boolean;
  boarding: string;
  /** The position does not move a station that was chosen by hand. */
  boardingByHand: boolean;
  boardingExpanded: boolean;
  /** Chosen only when leaving the airport. */
  destination: string;
  nearby: readonly string[];
  locating: boolean;
  locationStatus: string;
  plan: TransitPlan | null;
  selected: number;
  /** A plan is being asked for. */
  busy: boolean;
  validation: { message: string; field?: PlannerField } | null;
  message: string;
};

export const freshPlannerState = (): PlannerState => ({
  catalog: null,
  loadingCatalog: false,
  offline: false,
  boarding: '',
  boardingByHand: false,
  boardingExpanded: false,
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

/** Plans whole journeys to the airport in the place of rides from station to station, where the server offers that. */
export type JourneysMode = {
  readonly applies: boolean;
  readonly hasPreview: boolean;
  readonly planButton: PlanButton;
  /** The buttons that switch between the two kinds of planning. */
  switchMarkup(): string;
  /** Empty without a preview. */
  resultsMarkup(): string;
  mapView(): JourneyMapView | null;
  /** The plan button was pressed while it applies. */
  plan(): void;
  /** "use-rail", "use-public", "select-journey" or "start-journey". */
  act(action: string, index: number): void;
  /** Each second; true when the rest of the tick is to be skipped. */
  tick(): boolean;
  dropPreview(): void;
  /** The user prefers rides from station to station. */
  readonly isRailChosen: boolean;
  /** The context has changed. */
  reset(isRailChosen?: boolean): void;
  /** `hasConsent`: the user agreed to the planning of this trip before the page was reloaded. */
  replanJourney(wish: JourneyRequestOptions & { signal?: AbortSignal; hasConsent?: boolean }): Promise<JourneyPreview>;
  adoptJourney(preview: JourneyPreview, index: number): void;
};

/** What the journeys mode may use of the planner. */
export type JourneysModeHost = {
  options: RailPlannerOptions;
  state: PlannerState;
  origin: OriginPicker;
  context(): RailPlannerContext | undefined;
  view(): 'input' | 'routes';
  /** Configured, seen and in front. */
  isWorking(): boolean;
  /** Ends the running plan request and sets `busy`; the signal fires when this one is overtaken. */
  beginPlanning(): AbortSignal;
  dropPlan(): void;
  stopLocating(): void;
  renewPosition(signal: AbortSignal): Promise<void>;
  stopDepartures(): void;
  reloadDepartures(): void;
  render(): void;
  /** Brings into view why there is no plan. */
  showMessage(): void;
};

export type RailPlannerOptions = {
  onStart?(context: GuidanceContext): void;
  /** `isAutomatic`: nobody asked for it, it takes the place of one that has expired. */
  onPlan?(answer: TransitPlan | JourneyPreview, isAutomatic?: boolean): void;
  /** The user looks at another of the planned ways. */
  onSelect?(): void;
  /** At every render. */
  onMap?(state: RouteMapState): void;
  /** The user wants other stations. */
  onEdit?(): void;
  canResumeRoute?(context: GuidanceContext): boolean;
  searchPlace?: PlaceSearch;
  /** The page's field for the terminal, which the planner asks for when it is missing. */
  terminalSelect?: HTMLSelectElement;

  createJourneysMode?: ((host: JourneysModeHost) => JourneysMode) | undefined;
  journeyProvider?: JourneyClient;
  getJourneyCapabilities?(): JourneyCapabilities | null;
  confirmJourney?(): Promise<{ approved?: boolean }>;
  onStartMixed?(chosen: ChosenJourney): void;
  canResumeMixed?(preview: JourneyPreview, index: number): boolean;
};
