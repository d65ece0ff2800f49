import { parseTaipeiTime } from '../../core/taipei-time';
import { routePlaceOf } from '../../flights/flight-identity';
import { isCargoFlight } from '../../flights/flight-status-text';
import type { JourneyFlightItem, JourneyTrack, TransportChoice } from '../../journeys/journey-state';
import type { TravelDirection } from '../../journeys/transit/responses';
import { pageNow } from '../../runtime/requests/page-clock';
import type { TripChoices } from '../page/state';
import { airportTransportGuide } from './guide-texts';
import type {
  TransportCategory,
  TransportGuideAirport,
  TransportGuideItem,
  TransportPlace,
  TransportTerminal,
} from './guide-types';

/** The guide tells how to reach each airport. It is part of the app, so it also works offline. */

export const transportAirports = airportTransportGuide.airports;
export const transportGuideVerifiedAt = airportTransportGuide.verified_at;

export const transportModeLabels: Readonly<Record<TravelDirection, string>> = { to: '前往機場', from: '離開機場' };
export const transportCategoryLabels: Readonly<Record<TransportCategory, string>> = {
  public: '大眾運輸',
  drive: '開車與停車',
  taxi: '計程車與接送',
};
export const TERMINAL_UNKNOWN = '航廈尚未公告或查無資料';

const SCHEDULE_AGE_LIMITS_MS = { min: -60_000, max: 1_800_000 };

// These functions accept any value as an id, because ids that the app has saved may be invalid.

export const findGuideAirport = (icao: unknown): TransportGuideAirport | undefined =>
  typeof icao === 'string' && Object.hasOwn(transportAirports, icao) ? transportAirports[icao] : undefined;

export const findGuideTerminal = (icao: unknown, terminalId: unknown): TransportTerminal | undefined =>
  findGuideAirport(icao)?.terminals.find(({ id }) => id === terminalId);

/** Returns a means of transport at an airport, such as the metro. For short, it is called a method. */
export const findGuideMethod = (icao: unknown, methodId: unknown): TransportGuideItem | undefined =>
  findGuideAirport(icao)?.items.find(({ id }) => id === methodId);

export const isPublicTransportId = (methodId: unknown): boolean => methodId === 'rail' || methodId === 'bus';

/**
 * Returns the methods from which the user can choose. Metro and bus are one choice, called "大眾運輸" (public transport),
 * because the same page shows both. Its id is "rail" at airports with a metro, otherwise "bus".
 */
export function selectableMethods(icao: string): readonly TransportGuideItem[] {
  const methods = findGuideAirport(icao)?.items ?? [];
  const hasMetro = methods.some(({ id }) => id === 'rail');
  return hasMetro ? methods.filter(({ id }) => id !== 'bus') : methods;
}

/**
 * Why the user travels: "to" the airport for a departure, "from" it after a landing, or to pick up or drop off a
 * passenger. The transport page only sets "to" and "from". The other two can only come from a choice that was saved
 * with a flight.
 */
type TravelPurpose = TransportChoice['mode'];

/**
 * Returns the categories in the order in which the page shows them. Cars and taxis come first if the user picks up
 * or drops off a passenger.
 */
export function categoriesFor(purpose: TravelPurpose): TransportCategory[] {
  const isAccompanyingPassenger = purpose === 'pickup' || purpose === 'dropoff';
  return isAccompanyingPassenger ? ['drive', 'taxi', 'public'] : ['public', 'drive', 'taxi'];
}

/**
 * Converts a saved or selected value to a direction. "pickup" and "dropoff" become "to", because these users also
 * travel to the airport.
 */
export const normalizeTransportMode = (value: unknown): TravelDirection => (value === 'from' ? 'from' : 'to');

type FlightItem = JourneyFlightItem | null | undefined;

/**
 * Returns the airports to or from which the user can travel for a flight: the airport whose schedule lists the flight
 * and, if the transport guide covers it, the flight's other airport.
 */
export function transportAirportsForFlight(flightItem: FlightItem): string[] {
  const flight = flightItem?.flight;
  if (!flight || isCargoFlight(flight) || !findGuideAirport(flight.airport)) return [];
  const { iata: otherEndIata } = routePlaceOf(flight);
  const otherAirport = Object.keys(transportAirports).find((icao) => transportAirports[icao]!.iata === otherEndIata);
  if (!otherAirport || otherAirport === flight.airport) return [flight.airport];
  return [flight.airport, otherAirport];
}

/**
 * Returns what the user has saved with a flight that they follow, for example their transport choice. Undefined for
 * other flights.
 */
export function savedJourneyOf(flightItem: FlightItem): JourneyTrack | undefined {
  const { t: savedJourney } = flightItem ?? {};
  return savedJourney;
}

const isArrivalAt = (flightItem: FlightItem, icao: string): boolean =>
  flightItem?.flight.kind === 'arrival' && flightItem.flight.airport === icao;

/** Returns "from" if the user has landed and leaves the airport. Returns "to" if they depart or pick up a passenger. */
export function transportModeForFlight(flightItem: FlightItem, icao: string): TravelDirection {
  const userRole = savedJourneyOf(flightItem)?.role;
  const isArrivingPassenger = isArrivalAt(flightItem, icao) && userRole !== 'pickup';
  return isArrivingPassenger ? 'from' : 'to';
}

export const isLeavingAirport = ({ mode: direction }: Pick<TripChoices, 'mode'>): boolean => direction === 'from';

/** Whether the user travels to the airport to pick up a passenger. */
export const isPickUp = ({ mode: direction, item, airport }: Pick<TripChoices, 'mode' | 'item' | 'airport'>): boolean =>
  direction === 'to' && isArrivalAt(item, airport);

/**
 * Returns the id of the flight's terminal according to the schedule. Empty if the schedule is too old or does not tell
 * the terminal.
 */
export function liveTerminalId(flightItem: FlightItem, icao: string, now = pageNow()): string {
  if (flightItem?.flight.airport !== icao) return '';
  const isLive = !flightItem.payloadStatus || flightItem.payloadStatus === 'live';
  const ageMs = now - parseTaipeiTime(flightItem.fetched_at) * 1000;
  const isRecent = ageMs >= SCHEDULE_AGE_LIMITS_MS.min && ageMs <= SCHEDULE_AGE_LIMITS_MS.max;
  if (!isLive || !isRecent) return '';
  const announcedName = String(flightItem.flight.terminal ?? '')
    .trim()
    .toUpperCase();
  const terminal = findGuideAirport(icao)?.terminals.find(({ aliases }) =>
    aliases.some((alias) => alias.toUpperCase() === announcedName),
  );
  return terminal?.id ?? '';
}

/**
 * Returns the text of the button that opens the transport page. It names the direction if the user follows the flight.
 */
export function transportEntryTitle(flightItem: FlightItem): string {
  if (!flightItem || !savedJourneyOf(flightItem)) return '機場交通';
  return transportModeLabels[transportModeForFlight(flightItem, flightItem.flight.airport)];
}

/**
 * Returns where the user boards at the terminal. If that is unknown, returns a text that asks them to confirm the
 * terminal.
 */
export const transportLocation = (method: TransportGuideItem, terminal: string): string =>
  method.locations?.[terminal] || method.location || '請先確認航廈，再查看乘車位置';

/** Returns the car parks of a terminal, or those of the whole airport if `terminal` is an empty string. */
export const transportPlaces = (method: TransportGuideItem | undefined, terminal: string): TransportPlace[] =>
  method?.places?.filter(({ terminals }) => !terminal || terminals.includes(terminal)) ?? [];

/** Returns a car park. Undefined if it does not belong to the terminal. */
export const transportPlace = (
  method: TransportGuideItem | undefined,
  terminal: string,
  carParkId: unknown,
): TransportPlace | undefined => transportPlaces(method, terminal).find(({ id }) => id === carParkId);

/**
 * Returns the text with which a map app finds the car park or the boarding point. Empty if the user has not chosen a
 * car park, or if the guide has no text.
 */
export function transportMapQuery(method: TransportGuideItem, terminal: string, carParkId = ''): string {
  const hasCarParks = method.places !== undefined;
  if (hasCarParks) return transportPlace(method, terminal, carParkId)?.query ?? '';
  return method.targets?.[terminal] || method.target || '';
}

/** Returns a short text about the transport choice that is saved with a trip. */
export function transportChoiceSummary(choice: TransportChoice | null | undefined): string {
  if (!choice) return '尚未安排';
  const { airport, entry: methodId, terminal, place: carParkId, mode: purpose } = choice;
  const method = findGuideMethod(airport, methodId);
  if (!method) return '安排資料已變更，請重新選擇';
  return [
    findGuideAirport(airport)!.iata,
    findGuideTerminal(airport, terminal)?.name ?? TERMINAL_UNKNOWN,
    transportModeLabels[normalizeTransportMode(purpose)],
    transportPlace(method, terminal, carParkId)?.name ?? method.title,
  ].join(' · ');
}

const DRIVING_NOTES: Readonly<Record<TravelPurpose, string>> = {
  pickup: '接機請先確認抵達航廈，可停車後與親友約定會面位置；落地時間不代表已出關。',
  dropoff: '送機請先確認出發航廈；僅上下客時依出境車道指標，需陪同報到再選停車場。',
  from: '離開機場前先確認停車位置；路線起點使用所選停車場。',
  to: '自行開車請選停車場；僅下車搭機時，請依官方出境車道與現場指標。',
};
const TAXI_TO_AIRPORT_NOTE = '以下是離開機場的乘車處；前往機場或送機的下車處，請另依出發航廈與業者指引。';

/** Returns advice for trips by car or taxi. Empty if there is none. */
export function transportRoleNote(purpose: TravelPurpose, category: TransportCategory): string {
  if (category === 'drive') return DRIVING_NOTES[purpose];
  const isTaxiToAirport = category === 'taxi' && purpose !== 'from';
  return isTaxiToAirport ? TAXI_TO_AIRPORT_NOTE : '';
}
