import type { GeoPoint } from '../../core/geo-frame';
import type { RouteInfo } from '../../journeys/transit/route-info';
import type { TransportState } from '../page/state';
import {
  findGuideAirport,
  findGuideTerminal,
  isLeavingAirport,
  isPickUp,
  transportLocation,
  transportMapQuery,
  transportPlace,
} from './access-guide';
import { airportCentres } from './airport-centres';
import { externalMapURL } from './controls';
import type { TransportGuideAirport, TransportGuideItem, TransportTerminal } from './guide-types';

/** Trips by car and taxi: where the car stops at the airport, and the link that opens the navigation. */

export type RoadState = Pick<
  TransportState,
  'item' | 'airport' | 'terminal' | 'mode' | 'place' | 'drivePurpose' | 'roadDestination'
>;

/**
 * Where a car or taxi stops at the airport, for example at a car park. The trip begins or ends there. `query` is the
 * text with which a map app finds the place.
 */
export type PlaceAtAirport = { title: string; location: string; query: string };

/** Number of free spaces in an airport's car parks. `updatedAt` is in epoch ms. No data source provides this yet. */
export type ParkingAvailability = {
  airport: string;
  lots: Readonly<Record<string, { verified?: boolean; available?: number; updatedAt?: number }>>;
};

const PARKING_AGE_LIMITS_MS = { min: -60_000, max: 300_000 };
const TAXI_STAND = '計程車乘車處';
const MIN_DESTINATION_LENGTH = 2;
const CAR_ROUTE_MODE = 'taxi'; // stands for any car, also the user's own

/** Whether the means of transport is a car or a taxi. */
export const isRoadTransportId = (id: unknown): boolean => id === 'drive' || id === 'taxi';
export const isRoadTransport = (method: TransportGuideItem | undefined): boolean => isRoadTransportId(method?.id);

/** The user either stops at the terminal hall for a moment, or parks the car. */
export type DrivePurpose = 'hall' | 'parking';

/**
 * Returns whether the user parks the car or only stops at the terminal hall. If they have not chosen either, a selected
 * car park means that they park.
 */
export function drivePurpose({
  drivePurpose: chosenPurpose,
  place: carParkId,
}: Pick<RoadState, 'drivePurpose' | 'place'>): DrivePurpose {
  if (chosenPurpose) return chosenPurpose;
  return carParkId ? 'parking' : 'hall';
}

export const usesCarPark = (state: RoadState, method: TransportGuideItem): boolean =>
  method.id === 'drive' && drivePurpose(state) === 'parking';

/** Whether the car stops at the arrivals hall, to pick up arriving passengers. */
export const usesArrivalsHall = (state: RoadState): boolean => isLeavingAirport(state) || isPickUp(state);

function taxiStand(
  method: TransportGuideItem,
  airport: TransportGuideAirport,
  terminal: TransportTerminal,
): PlaceAtAirport {
  return {
    title: TAXI_STAND,
    location: transportLocation(method, terminal.id),
    query: transportMapQuery(method, terminal.id) || `${airport.name} ${terminal.name} ${TAXI_STAND}`,
  };
}

function terminalHall(
  hall: '入境大廳' | '出境大廳',
  airport: TransportGuideAirport,
  terminal: TransportTerminal,
): PlaceAtAirport {
  return {
    title: hall,
    location: `${airport.name} · ${terminal.name}`,
    query: `${airport.name} ${terminal.name} ${hall}`,
  };
}

/** Returns where the car or taxi stops. Null if the user has not yet chosen the terminal or the car park. */
export function roadPoint(state: RoadState, method: TransportGuideItem): PlaceAtAirport | null {
  const airport = findGuideAirport(state.airport);
  const terminal = findGuideTerminal(state.airport, state.terminal);
  if (!airport || !terminal) return null;
  if (usesCarPark(state, method)) {
    const carPark = transportPlace(method, terminal.id, state.place);
    return carPark ? { title: carPark.name, location: carPark.location, query: carPark.query } : null;
  }
  const isLeavingByTaxi = method.id === 'taxi' && isLeavingAirport(state);
  if (isLeavingByTaxi) return taxiStand(method, airport, terminal);
  return terminalHall(usesArrivalsHall(state) ? '入境大廳' : '出境大廳', airport, terminal);
}

/**
 * Returns where the trip ends: at the airport or, for trips from the airport, at the place that the user has typed.
 * `query` is the text with which a map app finds it. Null if the user has not chosen or typed everything yet.
 */
function driveDestination(
  state: RoadState,
  method: TransportGuideItem,
  typedDestination: string,
): { name: string; query: string } | null {
  const placeAtAirport = roadPoint(state, method);
  if (!placeAtAirport) return null;
  if (!isLeavingAirport(state)) return { name: placeAtAirport.title, query: placeAtAirport.query };
  const typedPlace = typedDestination.trim();
  return typedPlace ? { name: typedPlace, query: typedPlace } : null;
}

export function roadNavigationURL(state: RoadState, method: TransportGuideItem, typedDestination = ''): string | null {
  const destination = driveDestination(state, method, typedDestination);
  if (!destination) return null;
  return externalMapURL('dir', { destination: destination.query, travelmode: 'driving', dir_action: 'navigate' });
}

export type RoadRouteTarget = GeoPoint & {
  roadID: string;
  mode: typeof CAR_ROUTE_MODE;
  name: string;
  destinationQuery: string;
};

/**
 * Returns the data for requesting a car route from a route service. Not used yet. The coordinates are always those of
 * the airport. For trips from the airport, the service must search for the destination's name near them.
 */
export function roadRouteTarget(state: RoadState, method: TransportGuideItem): RoadRouteTarget | null {
  const searchCentre = airportCentres[state.airport];
  const destination = driveDestination(state, method, state.roadDestination);
  if (!isRoadTransport(method) || !searchCentre || !destination) return null;
  const { name, query } = destination;
  if (query.length < MIN_DESTINATION_LENGTH) return null;
  const { airport, terminal, mode: direction, place: carParkId } = state;
  return {
    roadID: JSON.stringify([airport, terminal, direction, method.id, drivePurpose(state), carParkId, query]),
    mode: CAR_ROUTE_MODE,
    ...searchCentre,
    name,
    destinationQuery: query,
  };
}

/** Returns a text with the number of free spaces. Empty if the number is not verified or too old. */
export function parkingLabel(
  availability: ParkingAvailability | null | undefined,
  carParkId: string,
  now = Date.now(),
  airport = '',
): string {
  const lot = availability?.airport === airport ? availability.lots?.[carParkId] : undefined;
  if (lot?.verified !== true || lot.available === undefined || lot.updatedAt === undefined) return '';
  const ageMs = now - lot.updatedAt;
  const isRecent = ageMs >= PARKING_AGE_LIMITS_MS.min && ageMs <= PARKING_AGE_LIMITS_MS.max;
  const isValidCount = Number.isInteger(lot.available) && lot.available >= 0;
  return isRecent && isValidCount ? `剩餘${lot.available}` : '';
}

export const roadInfo = (method: TransportGuideItem, state: RoadState): RouteInfo => ({
  title: method.id === 'drive' ? '開車與停車說明' : '計程車說明',
  notes: [
    '完整道路導航由 Google 地圖提供；App 的步行／計程車路線預覽僅限目前服務支援範圍，不含即時路況或逐向導航。',
    ...method.points,
    method.fee_note ?? '',
    usesCarPark(state, method) ? '剩餘車位僅在來源、場地與更新時間可確認時顯示。' : '',
    '導航會依設施名稱開啟 Google 地圖，實際入口與上下客車道請依現場指標確認。',
  ].filter(Boolean),
  sources: [method.source, ...(method.extra_sources ?? [])],
});
