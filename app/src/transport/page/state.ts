import { isFiniteNumber } from '../../core/readers';
import type { JourneyFlightItem } from '../../journeys/journey-state';
import type { TravelMode } from '../../journeys/transit/responses';
import {
  guideAirport,
  guideItem,
  guideTerminal,
  liveTerminalId,
  normalizeTransportMode,
  transportAirportsForFlight,
  transportModeForFlight,
  transportPlace,
} from '../guide/access-guide';
import { MAX_DESTINATION_LENGTH } from '../guide/controls';

export type InputMode = 'flight' | 'manual';

/** What the planning time is worked out from. */
export type TimeInputs = {
  travelDate?: string;
  travelTime?: string;
  /** The user set the date or the time by hand. */
  manualTravelTime?: boolean;
  timeMode?: string;
  bufferMinutes?: number | null;
};

/** What each of the two input tabs keeps for itself. */
export type TabState = TimeInputs & {
  item: JourneyFlightItem | null;
  airport: string;
  terminal: string;
  mode: TravelMode;
  /** Chosen by the user: a newer schedule does not change it. */
  manualTerminal: boolean;
  modeManual: boolean;
  /** The id of an item of the access guide. */
  entry: string | null;
  place: string;
  drivePurpose: 'hall' | 'parking' | '';
  roadDestination: string;
};

export type TransportState = TabState & {
  /** Opened from a flight's detail page; `homeEntry` is opened from anywhere else. */
  journeyEntry: boolean;
  homeEntry: boolean;
  inputMode: InputMode;
  /** Show the guidance in progress at the next render. */
  restoreGuidance: boolean;
  /** Of the last flight update that was drawn. */
  signature: string;
};

/** What another page load needs to show the page as it was. */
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

/** Everything that follows from a flight and an airport, with nothing chosen yet. */
export const unchosen = (item: JourneyFlightItem | null, airport: string): TabState => ({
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

/** Exactly these fields, also those that are not set. */
const taken = <Source, Key extends keyof Source>(source: Source, keys: readonly Key[]) =>
  Object.fromEntries(keys.map((key) => [key, source[key]])) as Pick<Source, Key>;

export const tabStateOf = (state: TabState): TabState => taken(state, TAB_KEYS);

export const emptyTab = (mode: InputMode): TabState => tabStateOf(unchosen(null, mode === 'manual' ? 'RCTP' : ''));

/** A trip's arrangement is taken whole or not at all. A car without a car park goes to the hall. */
function arranged(item: JourneyFlightItem | null, airports: readonly string[]): Partial<TabState> {
  const choice = item?.t?.transport;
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

/** A capture may be of an older version of the app, so each of its ids is looked up. */
function restored(options: OpeningOptions, fresh: TabState, airports: readonly string[]): TabState {
  const { item } = fresh;
  const isOffered = item ? airports.includes(options.airport ?? '') : guideAirport(options.airport);
  const airport = isOffered ? options.airport! : fresh.airport;
  const captured = guideTerminal(airport, options.terminal)?.id ?? '';
  const terminal = (options.manualTerminal === true && captured) || liveTerminalId(item, airport) || captured;
  const entry = guideItem(airport, options.entry);
  const place = transportPlace(entry, terminal, options.place)?.id ?? '';
  const hasMode = MODES.includes(options.mode);
  return {
    ...taken(options, TIME_KEYS),
    item,
    airport,
    terminal,
    mode: hasMode ? normalizeTransportMode(options.mode) : fresh.mode,
    manualTerminal: options.manualTerminal === true && Boolean(terminal),
    modeManual: hasMode && options.modeManual === true,
    entry: entry?.id ?? null,
    place,
    drivePurpose: options.drivePurpose !== 'hall' && (options.drivePurpose === 'parking' || place) ? 'parking' : 'hall',
    roadDestination:
      typeof options.roadDestination === 'string' ? options.roadDestination.slice(0, MAX_DESTINATION_LENGTH) : '',
  };
}

export function openingState(
  item: JourneyFlightItem | null,
  options: OpeningOptions | null,
  fromDetail: boolean,
): TransportState {
  const airports = transportAirportsForFlight(item);
  const inputMode = options?.inputMode === 'manual' ? 'manual' : 'flight';
  const fresh = airports[0] ? unchosen(item, airports[0]) : emptyTab(inputMode);
  return {
    ...(options ? restored(options, fresh, airports) : { ...fresh, ...arranged(item, airports) }),
    journeyEntry: fromDetail || options?.journeyEntry === true,
    homeEntry: !fromDetail,
    inputMode,
    restoreGuidance: options?.guidanceVisible === true,
    signature: '',
  };
}

export const scrollOf = (value: unknown): number => (isFiniteNumber(value) ? Math.max(0, value) : 0);
