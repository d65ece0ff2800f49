import type { GeoPoint } from '../../core/geo-frame';
import type { RouteInfo } from '../../journeys/transit/route-info';
import type { TransportState } from '../page/state';
import {
  transportLocation as boardingPointText,
  transportPlace as findCarPark,
  guideAirport,
  guideTerminal,
  isPickUp,
} from './access-guide';
import { airportCentres } from './airport-centres';
import { externalMapURL } from './controls';
import type { TransportGuideItem } from './guide-types';

/** Trips by car and taxi: their start or end at the airport, and the link that opens the navigation. */

export type RoadState = Pick<
  TransportState,
  'item' | 'airport' | 'terminal' | 'mode' | 'place' | 'drivePurpose' | 'roadDestination'
>;

/**
 * Where a car or taxi trip begins or ends at the airport, for example a car park. `query` is the text with which a map
 * app finds the place.
 */
export type AirportEndOfDrive = { title: string; location: string; query: string };

/** Number of free spaces in an airport's car parks. `updatedAt` is in epoch ms. No data source provides this yet. */
export type ParkingAvailability = {
  airport: string;
  lots: Readonly<Record<string, { verified?: boolean; available?: number; updatedAt?: number }>>;
};

const PARKING_AGE_LIMITS_MS = { min: -60_000, max: 300_000 };
const TAXI_STAND = '計程車乘車處';

export const isRoadTransportId = (id: unknown): boolean => id === 'drive' || id === 'taxi';
export const isRoadTransport = (item: TransportGuideItem | undefined): boolean => isRoadTransportId(item?.id);

export const drivePurpose = (state: Pick<RoadState, 'drivePurpose' | 'place'>): 'hall' | 'parking' =>
  state.drivePurpose === 'parking' || (!state.drivePurpose && state.place) ? 'parking' : 'hall';

export const usesCarPark = (state: RoadState, item: TransportGuideItem): boolean =>
  item.id === 'drive' && drivePurpose(state) === 'parking';

/**
 * Returns where the trip begins or ends at the airport. Null if the user has not yet chosen the terminal or the car
 * park.
 */
export function roadPoint(state: RoadState, item: TransportGuideItem): AirportEndOfDrive | null {
  const terminal = guideTerminal(state.airport, state.terminal);
  if (!terminal) return null;
  if (usesCarPark(state, item)) {
    const place = findCarPark(item, terminal.id, state.place);
    return place ? { title: place.name, location: place.location, query: place.query } : null;
  }
  const names = [guideAirport(state.airport)!.name, terminal.name];
  const isLeavingAirport = state.mode === 'from';
  if (item.id === 'taxi' && isLeavingAirport) {
    const query = item.targets?.[terminal.id] || item.target || [...names, TAXI_STAND].join(' ');
    return { title: TAXI_STAND, location: boardingPointText(item, terminal.id), query };
  }
  const meetsArrivingPassengers = isLeavingAirport || isPickUp(state);
  const hall = meetsArrivingPassengers ? '入境大廳' : '出境大廳';
  return { title: hall, location: names.join(' · '), query: [...names, hall].join(' ') };
}

/**
 * Returns the text with which a map app finds the destination. For trips from the airport, this is what the user has
 * typed.
 */
function destinationQueryOf(state: RoadState, item: TransportGuideItem, typedDestination: string): string {
  const airportEnd = roadPoint(state, item);
  if (!airportEnd) return '';
  return state.mode === 'from' ? typedDestination.trim() : airportEnd.query;
}

export function roadNavigationURL(state: RoadState, item: TransportGuideItem, typedDestination = ''): string | null {
  const destination = destinationQueryOf(state, item, typedDestination);
  return destination ? externalMapURL('dir', { destination, travelmode: 'driving', dir_action: 'navigate' }) : null;
}

export type RoadRouteTarget = GeoPoint & { roadID: string; mode: 'taxi'; name: string; destinationQuery: string };

/**
 * Returns the destination of a car route. Not used yet. The position is always that of the airport, because no position
 * is known for a typed destination.
 */
export function roadRouteTarget(state: RoadState, item: TransportGuideItem): RoadRouteTarget | null {
  const destinationQuery = isRoadTransport(item) ? destinationQueryOf(state, item, state.roadDestination) : '';
  const airportPosition = airportCentres[state.airport];
  if (destinationQuery.length < 2 || !airportPosition) return null;
  const { airport, terminal, mode, place } = state;
  const destinationName = mode === 'from' ? destinationQuery : roadPoint(state, item)!.title;
  const routeInputs = [airport, terminal, mode, item.id, drivePurpose(state), place, destinationQuery];
  return {
    roadID: JSON.stringify(routeInputs),
    mode: 'taxi', // used for all cars, not only for taxis
    ...airportPosition, // also used if the user typed a destination, because its position is unknown
    name: destinationName,
    destinationQuery,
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
  const { verified, available = -1, updatedAt = Number.NaN } = lot ?? {};
  const isFresh = now - updatedAt >= PARKING_AGE_LIMITS_MS.min && now - updatedAt <= PARKING_AGE_LIMITS_MS.max;
  const isCountValid = verified === true && Number.isInteger(available) && available >= 0;
  return isCountValid && isFresh ? `剩餘${available}` : '';
}

export const roadInfo = (item: TransportGuideItem, state: RoadState): RouteInfo => ({
  title: item.id === 'drive' ? '開車與停車說明' : '計程車說明',
  notes: [
    '完整道路導航由 Google 地圖提供；App 的步行／計程車路線預覽僅限目前服務支援範圍，不含即時路況或逐向導航。',
    ...item.points,
    item.fee_note ?? '',
    usesCarPark(state, item) ? '剩餘車位僅在來源、場地與更新時間可確認時顯示。' : '',
    '導航會依設施名稱開啟 Google 地圖，實際入口與上下客車道請依現場指標確認。',
  ].filter(Boolean),
  sources: [item.source, ...(item.extra_sources ?? [])],
});
