import { isFiniteNumber } from '../../core/readers';
import type { JourneyFlightItem, TransportChoice } from '../../journeys/journey-state';
import type { TravelDirection } from '../../journeys/transit/responses';
import {
  findGuideAirport,
  findGuideMethod,
  findGuideTerminal,
  liveTerminalId,
  normalizeTransportMode,
  savedJourneyOf,
  transportAirportsForFlight,
  transportModeForFlight,
  transportPlace,
} from '../guide/access-guide';
import { MAX_DESTINATION_LENGTH } from '../guide/controls';
import type { TransportGuideItem } from '../guide/guide-types';

export type InputMode = 'flight' | 'manual';

/** The time of the trip. Fields that the user has not set are undefined. */
export type TimeInputs = {
  travelDate?: string | undefined;
  travelTime?: string | undefined;
  /** Whether the user has set the date or the time. */
  manualTravelTime?: boolean | undefined;
  timeMode?: string | undefined;
  bufferMinutes?: number | null | undefined;
};

/** The user's choices for a trip. Each of the two input tabs has its own. */
export type TripChoices = TimeInputs & {
  /** The flight to or from which the user travels. */
  item: JourneyFlightItem | null;
  airport: string;
  /** Id of the terminal to or from which the user travels. Empty if it is not known yet. */
  terminal: string;
  /** The direction of the trip: to the airport or from it. */
  mode: TravelDirection;
  /** Whether the user has chosen the terminal. If so, a new schedule does not change it. */
  manualTerminal: boolean;
  /** Whether the user has chosen the direction. If so, another airport or a new schedule does not change it. */
  modeManual: boolean;
  /** Id of the chosen means of transport, such as "rail" or "drive". Other code calls it `methodId`. */
  entry: string | null;
  /** Id of the chosen car park. Empty if there is none. */
  place: string;
  /** Whether the driver only stops at the terminal hall, or parks the car. */
  drivePurpose: 'hall' | 'parking' | '';
  /** The destination that the user has typed for a trip from the airport by car or taxi. */
  roadDestination: string;
};

export type TransportState = TripChoices & {
  /**
   * Whether the page was first opened from a flight's detail page. Stays true when the saved page is opened again. The
   * app does not use this, but the format of the saved state requires it.
   */
  journeyEntry: boolean;
  /** False if the page was opened from a flight's detail page, true if it was opened from any other page. */
  homeEntry: boolean;
  inputMode: InputMode;
  /** Whether the active guidance should be shown when the page is next drawn. */
  restoreGuidance: boolean;
  /** Identifies the flight data that the page shows. The page is redrawn when the data changes. */
  signature: string;
};

/**
 * The saved state of the transport page, which is part of the home page. Saved when the user opens an airport's 3D
 * page, and restored when they come back.
 */
export type TransportCapture = Omit<TripChoices, 'item'> &
  Pick<TransportState, 'inputMode' | 'homeEntry' | 'journeyEntry'> & {
    guidanceVisible: boolean;
    routePreviewVisible: boolean;
    /** What the user has typed into the flight search. */
    flightInput: { code: string; date: string };
    /** The flight that the user has found with the flight search. */
    lookupFlight: Pick<JourneyFlightItem, 'flight' | 'fetched_at' | 'verified' | 'payloadStatus'> | null;
    overviewScroll: number;
    scroll: number;
    /**
     * The opposite of `homeEntry`: whether the page was opened from a flight's detail page. If so, the flight is
     * restored from that page.
     */
    fromDetail: boolean;
  };

export type OpeningOptions = Partial<TransportCapture>;

const DEFAULT_AIRPORT = 'RCTP';
export const NO_AIRPORT = '';

/** The values that `mode` can have in saved choices. "pickup" and "dropoff" count as trips to the airport. */
const TRAVEL_PURPOSES: readonly unknown[] = ['to', 'from', 'pickup', 'dropoff'];

/** Whether the page was opened from a flight's detail page. */
export const isOpenedFromFlight = ({ homeEntry }: TransportState): boolean => !homeEntry;

/** Whether the user can only choose between the airports of the flight from which the page was opened. */
export const isLimitedToFlight = (state: TransportState): boolean => isOpenedFromFlight(state) && state.item !== null;

/** Whether the page shows a tab for each airport, so that the user can choose one without a flight. */
export const hasAirportTabs = (state: TransportState): boolean =>
  !isOpenedFromFlight(state) && state.inputMode === 'manual';

/** Whether the page shows the tab for flights, but the user has not chosen a flight yet. */
export const mustChooseFlight = (state: TransportState): boolean =>
  !isOpenedFromFlight(state) && state.inputMode === 'flight' && !state.item;

/** Returns the chosen method, which is the means of transport. */
export const chosenMethod = ({
  airport,
  entry: methodId,
}: Pick<TripChoices, 'airport' | 'entry'>): TransportGuideItem | undefined => findGuideMethod(airport, methodId);

/** Returns the initial choices for a flight and an airport. They do not contain the time of the trip. */
export const createChoices = (flightItem: JourneyFlightItem | null, airport: string): TripChoices => ({
  item: flightItem,
  airport,
  terminal: liveTerminalId(flightItem, airport),
  manualTerminal: false,
  mode: transportModeForFlight(flightItem, airport),
  modeManual: false,
  entry: null, // no means of transport
  place: '', // no car park
  drivePurpose: 'hall', // a driver stops at the terminal and does not park
  roadDestination: '',
});

/** When these fields are assigned to the page's state, they remove the time that the user has set. */
export const UNSET_TIME: Record<keyof TimeInputs, undefined> = {
  travelDate: undefined,
  travelTime: undefined,
  manualTravelTime: undefined,
  timeMode: undefined,
  bufferMinutes: undefined,
};

/** Returns the choices of an input tab that the user has not opened before. */
export const createInitialChoices = (inputMode: InputMode): TripChoices => ({
  ...createChoices(null, inputMode === 'manual' ? DEFAULT_AIRPORT : NO_AIRPORT),
  ...UNSET_TIME,
});

const TIME_KEYS = ['travelDate', 'travelTime', 'manualTravelTime', 'timeMode', 'bufferMinutes'] as const;
const CHOICE_KEYS = [
  ...TIME_KEYS,
  ...(['item', 'airport', 'terminal', 'mode', 'manualTerminal', 'modeManual'] as const),
  ...(['entry', 'place', 'drivePurpose', 'roadDestination'] as const),
] as const;

/**
 * Copies the fields `keys` of an object. Undefined fields are copied, too, so that they replace old values when the
 * copy is assigned to the page's state.
 */
const pickFields = <Source, Key extends keyof Source>(source: Source, keys: readonly Key[]) =>
  Object.fromEntries(keys.map((key) => [key, source[key]])) as Pick<Source, Key>;

/** Copies the user's choices from the page's state, without the other fields of the state. */
export const pickChoices = (state: TransportState): TripChoices => pickFields(state, CHOICE_KEYS);

/** Whether the transport guide still contains everything that the user saved with a flight. */
function isChoiceStillOffered(choice: TransportChoice): boolean {
  const { airport, terminal, place: carParkId, mode } = choice;
  const method = chosenMethod(choice);
  if (!method || !TRAVEL_PURPOSES.includes(mode)) return false;
  const isTerminalGone = terminal && !findGuideTerminal(airport, terminal);
  const isCarParkGone = carParkId && method.places && !transportPlace(method, terminal, carParkId);
  return !isTerminalGone && !isCarParkGone;
}

/**
 * Returns the saved terminal. If it was announced by the flight schedule and not chosen by the user, the terminal in
 * the latest schedule replaces it.
 */
function terminalFromChoice(
  { airport, terminal, terminalAnnounced: isAnnounced }: TransportChoice,
  flightItem: JourneyFlightItem | null,
): Pick<TripChoices, 'terminal' | 'manualTerminal'> {
  if (isAnnounced) return { terminal: liveTerminalId(flightItem, airport) || terminal, manualTerminal: false };
  return { terminal, manualTerminal: Boolean(terminal) };
}

/** Returns the transport choices that the user saved with the flight. Undefined if there are none that are valid. */
function savedChoicesOf(
  flightItem: JourneyFlightItem | null,
  airportsOfFlight: readonly string[],
): Partial<TripChoices> | undefined {
  const choice = savedJourneyOf(flightItem)?.transport;
  if (!choice || !airportsOfFlight.includes(choice.airport) || !isChoiceStillOffered(choice)) return undefined;
  const { airport, entry, place: carParkId, mode: purpose } = choice;
  return {
    airport,
    entry,
    ...terminalFromChoice(choice, flightItem),
    place: carParkId,
    drivePurpose: carParkId ? 'parking' : 'hall',
    mode: normalizeTransportMode(purpose),
    modeManual: true,
  };
}

/** With a flight, the user can only choose between the airports of that flight. */
function restoreAirport(options: OpeningOptions, defaults: TripChoices, airportsOfFlight: readonly string[]): string {
  const { airport = NO_AIRPORT } = options;
  const isOffered = defaults.item ? airportsOfFlight.includes(airport) : findGuideAirport(airport) !== undefined;
  return isOffered ? airport : defaults.airport;
}

/**
 * Keeps the terminal that the user has chosen. Otherwise uses the one in the latest flight schedule, which may differ
 * from the saved one.
 */
function restoreTerminal(
  options: OpeningOptions,
  flightItem: JourneyFlightItem | null,
  airport: string,
): Pick<TripChoices, 'terminal' | 'manualTerminal'> {
  const savedTerminal = findGuideTerminal(airport, options.terminal)?.id ?? '';
  const announcedTerminal = liveTerminalId(flightItem, airport);
  const isChosenByUser = options.manualTerminal === true;
  if (!isChosenByUser) return { terminal: announcedTerminal || savedTerminal, manualTerminal: false };
  const terminal = savedTerminal || announcedTerminal;
  return { terminal, manualTerminal: terminal !== '' };
}

function restoreDirection(
  { mode, modeManual }: OpeningOptions,
  defaults: TripChoices,
): Pick<TripChoices, 'mode' | 'modeManual'> {
  if (!TRAVEL_PURPOSES.includes(mode)) return { mode: defaults.mode, modeManual: false };
  return { mode: normalizeTransportMode(mode), modeManual: modeManual === true };
}

function restoreMethod(options: OpeningOptions, airport: string, terminal: string) {
  const method = findGuideMethod(airport, options.entry);
  const carPark = transportPlace(method, terminal, options.place);
  const { drivePurpose: savedPurpose, roadDestination: savedDestination } = options;
  const isPurposeValid = savedPurpose === 'hall' || savedPurpose === 'parking';
  const defaultPurpose = carPark ? 'parking' : 'hall';
  return {
    entry: method?.id ?? null,
    place: carPark?.id ?? '',
    drivePurpose: isPurposeValid ? savedPurpose : defaultPurpose,
    roadDestination: typeof savedDestination === 'string' ? savedDestination.slice(0, MAX_DESTINATION_LENGTH) : '',
  } as const;
}

/** Restores the saved choices. Invalid ids are replaced, because an older version of the app may have saved them. */
function restoreChoices(
  options: OpeningOptions,
  defaults: TripChoices,
  airportsOfFlight: readonly string[],
): TripChoices {
  const { item } = defaults;
  const airport = restoreAirport(options, defaults, airportsOfFlight);
  const { terminal, manualTerminal } = restoreTerminal(options, item, airport);
  return {
    item,
    airport,
    terminal,
    manualTerminal,
    ...pickFields(options, TIME_KEYS),
    ...restoreDirection(options, defaults),
    ...restoreMethod(options, airport, terminal),
  };
}

/**
 * Creates the state for an opened page. `options` contains earlier choices, for example when the user returns from an
 * airport's 3D page. If it is null, the choices that the user saved with the flight are used.
 */
export function createOpeningState(
  flightItem: JourneyFlightItem | null,
  options: OpeningOptions | null,
  openedFromFlight: boolean,
): TransportState {
  const airportsOfFlight = transportAirportsForFlight(flightItem);
  const [flightAirport] = airportsOfFlight;
  const inputMode = options?.inputMode === 'manual' ? 'manual' : 'flight';
  const defaults = flightAirport ? createChoices(flightItem, flightAirport) : createInitialChoices(inputMode);
  const choices = options
    ? restoreChoices(options, defaults, airportsOfFlight)
    : { ...defaults, ...savedChoicesOf(flightItem, airportsOfFlight) };
  const firstOpenedFromFlight = openedFromFlight || options?.journeyEntry === true;
  return {
    ...choices,
    inputMode,
    homeEntry: !openedFromFlight,
    journeyEntry: firstOpenedFromFlight,
    restoreGuidance: options?.guidanceVisible === true,
    signature: '', // empty, so that the first update of the flight's data always redraws the page
  };
}

export const SCROLLED_TO_TOP = 0;
export const toScrollTop = (value: unknown): number => (isFiniteNumber(value) ? Math.max(0, value) : 0);
