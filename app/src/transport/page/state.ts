import { isFiniteNumber } from '../../core/readers';
import type { JourneyFlightItem } from '../../journeys/journey-state';
import type { TravelDirection } from '../../journeys/transit/responses';
import {
  transportPlace as findCarPark,
  guideAirport,
  guideItem,
  guideTerminal,
  liveTerminalId,
  normalizeTransportMode,
  trackedFlightOf,
  transportAirportsForFlight,
  transportModeForFlight,
} from '../guide/access-guide';
import { MAX_DESTINATION_LENGTH } from '../guide/controls';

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
export type TabState = TimeInputs & {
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

export type TransportState = TabState & {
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
export type TransportCapture = Omit<TabState, 'item'> &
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

const MODES: readonly unknown[] = ['to', 'from', 'pickup', 'dropoff'];

export const awaitsFlight = ({ homeEntry, inputMode, item }: TransportState): boolean =>
  homeEntry && inputMode === 'flight' && !item;

/** Returns the initial choices for a flight and an airport. */
export const createTabState = (item: JourneyFlightItem | null, airport: string): TabState => ({
  item,
  airport,
  terminal: liveTerminalId(item, airport),
  mode: transportModeForFlight(item, airport),
  manualTerminal: false,
  modeManual: false,
  entry: null,
  place: '',
  drivePurpose: 'hall',
  roadDestination: '',
});

const TIME_KEYS = ['travelDate', 'travelTime', 'manualTravelTime', 'timeMode', 'bufferMinutes'] as const;
const TAB_KEYS = [
  ...TIME_KEYS,
  ...(['item', 'airport', 'terminal', 'mode', 'manualTerminal', 'modeManual'] as const),
  ...(['entry', 'place', 'drivePurpose', 'roadDestination'] as const),
] as const;

const asText = (value: unknown): string => (typeof value === 'string' ? value : '');

/** Copies the fields `keys` of an object. Undefined fields are copied, too. */
const pickFields = <Source, Key extends keyof Source>(source: Source, keys: readonly Key[]) =>
  Object.fromEntries(keys.map((key) => [key, source[key]])) as Pick<Source, Key>;

export const pickTabState = (state: TabState): TabState => pickFields(state, TAB_KEYS);

export const createEmptyTabState = (mode: InputMode): TabState =>
  pickTabState(createTabState(null, mode === 'manual' ? 'RCTP' : ''));

/**
 * Returns the transport choices that the user saved with the flight. Returns an empty object if any of them is no
 * longer valid.
 */
function savedChoicesOf(item: JourneyFlightItem | null, airports: readonly string[]): Partial<TabState> {
  const choice = trackedFlightOf(item)?.transport;
  if (!choice || !airports.includes(choice.airport) || !MODES.includes(choice.mode)) return {};
  const { airport, entry, terminal, terminalAnnounced, place } = choice;
  const entryItem = guideItem(airport, entry);
  const isTerminalUnknown = Boolean(terminal) && !guideTerminal(airport, terminal);
  const isCarParkUnknown = entryItem?.places && place && !findCarPark(entryItem, terminal, place);
  if (!entryItem || isTerminalUnknown || isCarParkUnknown) return {};
  return {
    airport,
    entry,
    terminal: (terminalAnnounced && liveTerminalId(item, airport)) || terminal,
    place,
    mode: normalizeTransportMode(choice.mode),
    drivePurpose: place ? 'parking' : 'hall',
    manualTerminal: Boolean(terminal) && !terminalAnnounced,
    modeManual: true,
  };
}

function restoreTerminal(options: OpeningOptions, item: JourneyFlightItem | null, airport: string): string {
  const savedTerminal = guideTerminal(airport, options.terminal)?.id ?? '';
  const wasChosenByUser = options.manualTerminal === true && savedTerminal !== '';
  return wasChosenByUser ? savedTerminal : liveTerminalId(item, airport) || savedTerminal;
}

function restoreDrivePurpose({ drivePurpose: savedPurpose }: OpeningOptions, carPark: string): 'hall' | 'parking' {
  if (savedPurpose === 'hall' || savedPurpose === 'parking') return savedPurpose;
  return carPark ? 'parking' : 'hall';
}

/** Whether the user can choose the airport. With a flight, only the airports of that flight can be chosen. */
const canSelectAirport = (
  icao: string | undefined,
  flightItem: JourneyFlightItem | null,
  airportsOfFlight: readonly string[],
): boolean => (flightItem ? airportsOfFlight.includes(icao ?? '') : guideAirport(icao) !== undefined);

/**
 * Restores the choices of an input tab. Invalid ids are replaced, because the state may come from an older version of
 * the app.
 */
function restoreTabState(options: OpeningOptions, defaults: TabState, airports: readonly string[]): TabState {
  const { item } = defaults;
  const airport = canSelectAirport(options.airport, item, airports) ? options.airport! : defaults.airport;
  const terminal = restoreTerminal(options, item, airport);
  const guideEntry = guideItem(airport, options.entry);
  const place = findCarPark(guideEntry, terminal, options.place)?.id ?? '';
  const hasMode = MODES.includes(options.mode);
  return {
    ...pickFields(options, TIME_KEYS),
    item,
    airport,
    terminal,
    mode: hasMode ? normalizeTransportMode(options.mode) : defaults.mode,
    manualTerminal: options.manualTerminal === true && Boolean(terminal),
    modeManual: hasMode && options.modeManual === true,
    entry: guideEntry?.id ?? null,
    place,
    drivePurpose: restoreDrivePurpose(options, place),
    roadDestination: asText(options.roadDestination).slice(0, MAX_DESTINATION_LENGTH),
  };
}

export function createOpeningState(
  item: JourneyFlightItem | null,
  options: OpeningOptions | null,
  fromDetail: boolean,
): TransportState {
  const airports = transportAirportsForFlight(item);
  const inputMode = options?.inputMode === 'manual' ? 'manual' : 'flight';
  const defaults = airports[0] ? createTabState(item, airports[0]) : createEmptyTabState(inputMode);
  const wasOpenedFromHome = !fromDetail;
  const wasFirstOpenedFromFlight = fromDetail || options?.journeyEntry === true;
  return {
    ...(options ? restoreTabState(options, defaults, airports) : { ...defaults, ...savedChoicesOf(item, airports) }),
    journeyEntry: wasFirstOpenedFromFlight,
    homeEntry: wasOpenedFromHome,
    inputMode,
    restoreGuidance: options?.guidanceVisible === true,
    signature: '',
  };
}

export const toScrollTop = (value: unknown): number => (isFiniteNumber(value) ? Math.max(0, value) : 0);
