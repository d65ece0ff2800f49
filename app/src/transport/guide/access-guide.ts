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

// These functions accept any value as id, because saved ids may be invalid.
export const findGuideAirport = (icao: unknown): TransportGuideAirport | undefined =>
  typeof icao === 'string' && Object.hasOwn(transportAirports, icao) ? transportAirports[icao] : undefined;
export const findGuideTerminal = (icao: unknown, id: unknown): TransportTerminal | undefined =>
  findGuideAirport(icao)?.terminals.find((terminal) => terminal.id === id);
export const findGuideMethod = (icao: unknown, id: unknown): TransportGuideItem | undefined =>
  findGuideAirport(icao)?.items.find((item) => item.id === id);

export const isPublicTransportId = (id: unknown): boolean => id === 'rail' || id === 'bus';

/**
 * Returns the means of transport from which the user can choose. The bus is left out if there is a metro, because both
 * are shown together.
 */
export function selectableMethods(icao: string): readonly TransportGuideItem[] {
  const items = findGuideAirport(icao)?.items ?? [];
  const hasMetro = items.some(({ id }) => id === 'rail');
  return hasMetro ? items.filter(({ id }) => id !== 'bus') : items;
}

/**
 * Returns the categories in the order in which the page shows them. Cars and taxis come first for people who pick up or
 * drop off a passenger.
 */
export function categoriesFor(travelPurpose: string): TransportCategory[] {
  const isAccompanyingPassenger = travelPurpose === 'pickup' || travelPurpose === 'dropoff';
  return isAccompanyingPassenger ? ['drive', 'taxi', 'public'] : ['public', 'drive', 'taxi'];
}

/** Converts a saved or selected value. People who pick up or drop off a passenger also travel to the airport. */
const toTravelDirection = (value: unknown): TravelDirection => (value === 'from' ? 'from' : 'to');

type FlightItem = JourneyFlightItem | null | undefined;

/**
 * Returns the airports that the user can choose for a flight: its own and, if it is in the guide, the one at the other
 * end.
 */
export function transportAirportsForFlight(item: FlightItem): string[] {
  const flight = item?.flight;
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
export const trackedFlightOf = (item: FlightItem): JourneyTrack | undefined => item?.t;

const isArrivalAt = (item: FlightItem, icao: string): boolean =>
  item?.flight.kind === 'arrival' && item.flight.airport === icao;

/** Returns "from" if the user has landed and leaves the airport. Returns "to" if they depart or pick up a passenger. */
function travelDirectionForFlight(item: FlightItem, icao: string): TravelDirection {
  const userRole = trackedFlightOf(item)?.role;
  const isArrivingPassenger = isArrivalAt(item, icao) && userRole !== 'pickup';
  return isArrivingPassenger ? 'from' : 'to';
}

/** Whether the user travels to the airport to pick up a passenger. */
export const isPickUp = ({ mode: direction, item, airport }: Pick<TripChoices, 'mode' | 'item' | 'airport'>): boolean =>
  direction === 'to' && isArrivalAt(item, airport);

/**
 * Returns the id of the flight's terminal according to the schedule. Empty if the schedule is too old or does not tell
 * the terminal.
 */
export function liveTerminalId(item: FlightItem, icao: string, now = pageNow()): string {
  if (item?.flight.airport !== icao) return '';
  const isLive = !item.payloadStatus || item.payloadStatus === 'live';
  const ageMs = now - parseTaipeiTime(item.fetched_at) * 1000;
  const isRecent = ageMs >= SCHEDULE_AGE_LIMITS_MS.min && ageMs <= SCHEDULE_AGE_LIMITS_MS.max;
  if (!isLive || !isRecent) return '';
  const announcedName = String(item.flight.terminal ?? '')
    .trim()
    .toUpperCase();
  const terminal = findGuideAirport(icao)?.terminals.find(({ aliases }) =>
    aliases.some((alias) => alias.toUpperCase() === announcedName),
  );
  return terminal?.id ?? '';
}

/** Returns the text of a button that opens the transport page. It tells the direction if the user follows the flight. */
function transportButtonText(item: FlightItem): string {
  if (!item || !trackedFlightOf(item)) return '機場交通';
  return transportModeLabels[travelDirectionForFlight(item, item.flight.airport)];
}

const boardingPointText = (item: TransportGuideItem, terminal: string): string =>
  item.locations?.[terminal] || item.location || '請先確認航廈，再查看乘車位置';

const carParksAt = (item: TransportGuideItem | undefined, terminal: string): TransportPlace[] =>
  item?.places?.filter(({ terminals }) => !terminal || terminals.includes(terminal)) ?? [];

const findCarPark = (
  item: TransportGuideItem | undefined,
  terminal: string,
  carParkId: unknown,
): TransportPlace | undefined => carParksAt(item, terminal).find(({ id }) => id === carParkId);

/**
 * Returns the text with which a map app finds the car park or the boarding point. Empty if the user has not chosen a car
 * park, or if the guide has no text.
 */
function mapSearchText(item: TransportGuideItem, terminal: string, carParkId = ''): string {
  const hasCarParks = item.places !== undefined;
  if (hasCarParks) return findCarPark(item, terminal, carParkId)?.query ?? '';
  return item.targets?.[terminal] || item.target || '';
}

/** Returns a short text about the transport choice that is saved with a trip. */
export function transportChoiceSummary(choice: TransportChoice | null | undefined): string {
  if (!choice) return '尚未安排';
  const { airport, entry, terminal, place, mode } = choice;
  const item = findGuideMethod(airport, entry);
  if (!item) return '安排資料已變更，請重新選擇';
  return [
    findGuideAirport(airport)!.iata,
    findGuideTerminal(airport, terminal)?.name ?? TERMINAL_UNKNOWN,
    transportModeLabels[toTravelDirection(mode)],
    findCarPark(item, terminal, place)?.name ?? item.title,
  ].join(' · ');
}

const DRIVING_NOTES: Readonly<Record<TransportChoice['mode'], string>> = {
  pickup: '接機請先確認抵達航廈，可停車後與親友約定會面位置；落地時間不代表已出關。',
  dropoff: '送機請先確認出發航廈；僅上下客時依出境車道指標，需陪同報到再選停車場。',
  from: '離開機場前先確認停車位置；路線起點使用所選停車場。',
  to: '自行開車請選停車場；僅下車搭機時，請依官方出境車道與現場指標。',
};

function carOrTaxiNote(travelPurpose: TransportChoice['mode'], category: TransportCategory): string {
  if (category === 'drive') return DRIVING_NOTES[travelPurpose];
  const isTaxiToAirport = category === 'taxi' && travelPurpose !== 'from';
  return isTaxiToAirport ? '以下是離開機場的乘車處；前往機場或送機的下車處，請另依出發航廈與業者指引。' : '';
}

export {
  boardingPointText as transportLocation,
  carOrTaxiNote as transportRoleNote,
  carParksAt as transportPlaces,
  findCarPark as transportPlace,
  mapSearchText as transportMapQuery,
  toTravelDirection as normalizeTransportMode,
  transportButtonText as transportEntryTitle,
  travelDirectionForFlight as transportModeForFlight,
};
