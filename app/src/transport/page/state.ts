import { isFiniteNumber } from '../../core/readers';
import type { JourneyFlightItem } from '../../journeys/journey-state';
import type { TravelMode } from '../../journeys/transit/responses';
import {
  guideAirport,
  guideItem,
  guideTerminal,
  liveTerminalId,
  normalizeTransportMode,
  trackedFlightOf,
  transportAirportsForFlight,
  transportModeForFlight,
  transportPlace,
} from '../guide/access-guide';
import { MAX_DESTINATION_LENGTH } from '../guide/controls';

export type InputMode = 'flight' | 'manual';

/** The time of the trip, as far as the user has set it. */
export type TimeInputs = {
  travelDate?: string;
  travelTime?: string;
  /** Whether the user set the date or the time. */
  manualTravelTime?: boolean;
  timeMode?: string;
  bufferMinutes?: number | null;
};

/** The state that each of the two input tabs keeps for itself. */
export type TabState = TimeInputs & {
  item: JourneyFlightItem | null;
  airport: string;
  terminal: string;
  mode: TravelMode;
  /** Whether the user chose the terminal. Schedule updates then leave it unchanged. */
  manualTerminal: boolean;
  modeManual: boolean;
  /** Id of the chosen means of transport, such as "rail" or "drive". */
  entry: string | null;
  place: string;
  drivePurpose: 'hall' | 'parking' | '';
  roadDestination: string;
};

export type TransportState = TabState & {
  /** Whether the page was first opened from a flight's detail page. Stays true when the page is restored. */
  journeyEntry: boolean;
  /** Whether the page was opened from the home page. */
  homeEntry: boolean;
  inputMode: InputMode;
  /** Whether the next render should show the active guidance. */
  restoreGuidance: boolean;
  /** Identifies the flight data that was last drawn. */
  signature: string;
};

/** Saved before another page loads, so that the transport page can be restored afterwards. */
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

/** The initial choices for a flight and an airport. */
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

/** Copies the fields `keys`, including undefined ones. */
const pickFields = <Source, Key extends keyof Source>(source: Source, keys: readonly Key[]) =>
  Object.fromEntries(keys.map((key) => [key, source[key]])) as Pick<Source, Key>;

export const pickTabState = (state: TabState): TabState => pickFields(state, TAB_KEYS);

export const createEmptyTabState = (mode: InputMode): TabState =>
  pickTabState(createTabState(null, mode === 'manual' ? 'RCTP' : ''));

/**
 * The choices that were saved with the followed flight, or none if any of them is no longer valid. If the user drives
 * and no car park was saved, the terminal hall is the destination.
 */
function savedChoicesOf(item: JourneyFlightItem | null, airports: readonly string[]): Partial<TabState> {
  const choice = trackedFlightOf(item)?.transport;
  if (!choice || !airports.includes(choice.airport) || !MODES.includes(choice.mode)) return {};
  const { airport, entry, terminal, terminalAnnounced, place } = choice;
  const entryItem = guideItem(airport, entry);
  if (
    !entryItem ||
    (terminal && !guideTerminal(airport, terminal)) ||
    (entryItem.places && place && !transportPlace(entryItem, terminal, place))
  )
    return {};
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

/** Checks each id of the saved state, because an older version of the app may have saved it. */
function restoreTabState(options: OpeningOptions, defaults: TabState, airports: readonly string[]): TabState {
  const { item } = defaults;
  const isOffered = item ? airports.includes(options.airport ?? '') : guideAirport(options.airport);
  const airport = isOffered ? options.airport! : defaults.airport;
  const terminal = restoreTerminal(options, item, airport);
  const entry = guideItem(airport, options.entry);
  const place = transportPlace(entry, terminal, options.place)?.id ?? '';
  const hasMode = MODES.includes(options.mode);
  return {
    ...pickFields(options, TIME_KEYS),
    item,
    airport,
    terminal,
    mode: hasMode ? normalizeTransportMode(options.mode) : defaults.mode,
    manualTerminal: options.manualTerminal === true && Boolean(terminal),
    modeManual: hasMode && options.modeManual === true,
    entry: entry?.id ?? null,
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
