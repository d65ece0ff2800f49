import { isFiniteNumber } from '../../core/readers';
import type { JourneyFlightItem, TransportChoice } from '../../journeys/journey-state';
import type { TravelDirection } from '../../journeys/transit/responses';
import {
  transportPlace as findCarPark,
  findGuideAirport,
  findGuideMethod,
  findGuideTerminal,
  liveTerminalId,
  normalizeTransportMode,
  trackedFlightOf,
  transportAirportsForFlight,
  transportModeForFlight,
} from '../guide/access-guide';
import { MAX_DESTINATION_LENGTH } from '../guide/controls';
import type { TransportGuideItem } from '../guide/guide-types';

export type InputMode = 'flight' | 'manual';

/** The time of the trip. Fields that the user has not set are missing. */
export type TimeInputs = {
  travelDate?: string;
  travelTime?: string;
  /** Whether the user has set the date or the time. */
  manualTravelTime?: boolean;
  timeMode?: string;
  bufferMinutes?: number | null;
};

/** The user's choices in one of the two input tabs. Each tab has its own. */
export type TripChoices = TimeInputs & {
  item: JourneyFlightItem | null;
  airport: string;
  terminal: string;
  mode: TravelDirection;
  /** Whether the user has chosen the terminal. If so, a new schedule does not change it. */
  manualTerminal: boolean;
  modeManual: boolean;
  /** Id of the chosen means of transport, such as "rail" or "drive". */
  entry: string | null;
  place: string;
  drivePurpose: 'hall' | 'parking' | '';
  roadDestination: string;
};

export type TransportState = TripChoices & {
  /** Whether the page was opened from a flight's detail page. */
  journeyEntry: boolean;
  /** Whether the page was opened from the home page. */
  homeEntry: boolean;
  inputMode: InputMode;
  /** Whether the active guidance should be shown when the page is next drawn. */
  restoreGuidance: boolean;
  /** Identifies the flight data that the page shows. The page is redrawn when the data changes. */
  signature: string;
};

/** The page's state, saved before the app leaves the home page. The transport page can then be restored. */
export type TransportCapture = Omit<TripChoices, 'item'> &
  Pick<TransportState, 'inputMode' | 'homeEntry' | 'journeyEntry'> & {
    guidanceVisible: boolean;
    routePreviewVisible: boolean;
    flightInput: { code: string; date: string };
    lookupFlight: Pick<JourneyFlightItem, 'flight' | 'fetched_at' | 'verified' | 'payloadStatus'> | null;
    overviewScroll: number;
    scroll: number;
    fromDetail: boolean;
  };

export type OpeningOptions = Partial<TransportCapture>;

const DEFAULT_AIRPORT = 'RCTP';
const NO_AIRPORT = '';

/** Modes that saved choices can have. "pickup" and "dropoff" count as trips to the airport. */
const SAVED_MODES: readonly unknown[] = ['to', 'from', 'pickup', 'dropoff'];

/**
 * Whether the page was opened from a flight's detail page. The user can then only choose between the airports of that
 * flight.
 */
export const isOpenedFromFlight = ({ homeEntry }: TransportState): boolean => !homeEntry;

export const awaitsFlight = (state: TransportState): boolean =>
  !isOpenedFromFlight(state) && state.inputMode === 'flight' && !state.item;

/** Returns the chosen means of transport, such as the metro. This folder calls it the method. */
export const chosenMethod = ({
  airport,
  entry,
}: Pick<TripChoices, 'airport' | 'entry'>): TransportGuideItem | undefined => findGuideMethod(airport, entry);

const NO_METHOD = { entry: null, place: '', drivePurpose: 'hall', roadDestination: '' } as const;

/** Returns the initial choices for a flight and an airport. */
export const createChoices = (flightItem: JourneyFlightItem | null, airport: string): TripChoices => ({
  item: flightItem,
  airport,
  terminal: liveTerminalId(flightItem, airport),
  manualTerminal: false,
  mode: transportModeForFlight(flightItem, airport),
  modeManual: false,
  ...NO_METHOD,
});

const TIME_KEYS = ['travelDate', 'travelTime', 'manualTravelTime', 'timeMode', 'bufferMinutes'] as const;
const TAB_KEYS = [
  ...TIME_KEYS,
  ...(['item', 'airport', 'terminal', 'mode', 'manualTerminal', 'modeManual'] as const),
  ...(['entry', 'place', 'drivePurpose', 'roadDestination'] as const),
] as const;

/** Copies the fields `keys` of an object. Undefined fields are copied, too. */
const pickFields = <Source, Key extends keyof Source>(source: Source, keys: readonly Key[]) =>
  Object.fromEntries(keys.map((key) => [key, source[key]])) as Pick<Source, Key>;

export const pickChoices = (state: TripChoices): TripChoices => pickFields(state, TAB_KEYS);

export const createInitialChoices = (inputMode: InputMode): TripChoices =>
  pickChoices(createChoices(null, inputMode === 'manual' ? DEFAULT_AIRPORT : NO_AIRPORT));

/** Whether the transport guide still contains everything that the user saved with a flight. */
function isChoiceStillOffered(choice: TransportChoice): boolean {
  const { airport, terminal, place: carParkId } = choice;
  const method = chosenMethod(choice);
  const isTerminalKnown = !terminal || findGuideTerminal(airport, terminal) !== undefined;
  const isCarParkKnown = !carParkId || !method?.places || findCarPark(method, terminal, carParkId) !== undefined;
  return method !== undefined && isTerminalKnown && isCarParkKnown && SAVED_MODES.includes(choice.mode);
}

/** Returns the transport choices that the user saved with the flight. Undefined if there are none that are valid. */
function savedChoicesOf(
  flightItem: JourneyFlightItem | null,
  airportsOfFlight: readonly string[],
): Partial<TripChoices> | undefined {
  const choice = trackedFlightOf(flightItem)?.transport;
  if (!choice || !airportsOfFlight.includes(choice.airport) || !isChoiceStillOffered(choice)) return undefined;
  const { airport, entry, place, terminal: savedTerminal, terminalAnnounced: isFromSchedule } = choice;
  const newTerminal = isFromSchedule ? liveTerminalId(flightItem, airport) : '';
  return {
    airport,
    entry,
    terminal: newTerminal || savedTerminal,
    manualTerminal: Boolean(savedTerminal) && !isFromSchedule,
    place,
    drivePurpose: place ? 'parking' : 'hall',
    mode: normalizeTransportMode(choice.mode),
    modeManual: true,
  };
}

/** With a flight, the user can only choose between the airports of that flight. */
function restoreAirport(options: OpeningOptions, defaults: TripChoices, airportsOfFlight: readonly string[]): string {
  const { airport = NO_AIRPORT } = options;
  const isOffered = defaults.item ? airportsOfFlight.includes(airport) : findGuideAirport(airport) !== undefined;
  return isOffered ? airport : defaults.airport;
}

/** A terminal that the user has chosen is kept. Otherwise, the one in the current schedule is used. */
function restoreTerminal(options: OpeningOptions, flightItem: JourneyFlightItem | null, airport: string) {
  const isManual = options.manualTerminal === true;
  const savedTerminal = findGuideTerminal(airport, options.terminal)?.id ?? '';
  const liveTerminal = liveTerminalId(flightItem, airport);
  const terminal = isManual ? savedTerminal || liveTerminal : liveTerminal || savedTerminal;
  return { terminal, manualTerminal: isManual && terminal !== '' };
}

function restoreMode(
  { mode, modeManual }: OpeningOptions,
  defaults: TripChoices,
): Pick<TripChoices, 'mode' | 'modeManual'> {
  if (!SAVED_MODES.includes(mode)) return { mode: defaults.mode, modeManual: false };
  return { mode: normalizeTransportMode(mode), modeManual: modeManual === true };
}

function restoreMethod(options: OpeningOptions, airport: string, terminal: string) {
  const method = findGuideMethod(airport, options.entry);
  const carPark = findCarPark(method, terminal, options.place);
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

/**
 * Restores the choices of an input tab. Invalid ids are replaced, because the state may come from an older version of
 * the app.
 */
function restoreTabState(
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
    ...restoreMode(options, defaults),
    ...restoreMethod(options, airport, terminal),
  };
}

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
    ? restoreTabState(options, defaults, airportsOfFlight)
    : { ...defaults, ...savedChoicesOf(flightItem, airportsOfFlight) };
  return {
    ...choices,
    inputMode,
    homeEntry: !openedFromFlight,
    journeyEntry: openedFromFlight || options?.journeyEntry === true,
    restoreGuidance: options?.guidanceVisible === true,
    signature: '',
  };
}

export const toScrollTop = (value: unknown): number => (isFiniteNumber(value) ? Math.max(0, value) : 0);
