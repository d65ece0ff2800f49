import type { GeoPoint } from '../../core/geo-frame';
import type { RouteInfo } from '../../journeys/transit/route-info';
import type { TransportState } from '../page/state';
import { guideAirport, guideTerminal, isPickUp, transportLocation, transportPlace } from './access-guide';
import { airportCentres } from './airport-centres';
import { externalMapURL } from './controls';
import type { TransportGuideItem } from './guide-types';

/** Trips by car and taxi: where they begin or end at the airport, and the link that starts the navigation. */

export type RoadState = Pick<
  TransportState,
  'item' | 'airport' | 'terminal' | 'mode' | 'place' | 'drivePurpose' | 'roadDestination'
>;

/**
 * The place at the airport where a drive begins or ends: a terminal hall, taxi stand or car park. `query` is the search
 * text for the external map app.
 */
export type AirportEndOfDrive = { title: string; location: string; query: string };

/** Free spaces of an airport's car parks. `updatedAt` is in epoch ms. No source provides this yet. */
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
 * Returns the place at the airport where the drive begins or ends. Null until the user has chosen the terminal and, if
 * needed, the car park.
 */
export function roadPoint(state: RoadState, item: TransportGuideItem): AirportEndOfDrive | null {
  const terminal = guideTerminal(state.airport, state.terminal);
  if (!terminal) return null;
  if (usesCarPark(state, item)) {
    const place = transportPlace(item, terminal.id, state.place);
    return place ? { title: place.name, location: place.location, query: place.query } : null;
  }
  const names = [guideAirport(state.airport)!.name, terminal.name];
  const isLeavingAirport = state.mode === 'from';
  if (item.id === 'taxi' && isLeavingAirport) {
    const query = item.targets?.[terminal.id] || item.target || [...names, TAXI_STAND].join(' ');
    return { title: TAXI_STAND, location: transportLocation(item, terminal.id), query };
  }
  const meetsArrivingPassengers = isLeavingAirport || isPickUp(state);
  const hall = meetsArrivingPassengers ? '入境大廳' : '出境大廳';
  return { title: hall, location: names.join(' · '), query: [...names, hall].join(' ') };
}

/**
 * Search text for the destination: what the user typed for trips from the airport, or the place at the airport for
 * trips to it.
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
 * Destination of a road route. Even for trips from the airport, the coordinates are those of the airport, because the
 * typed destination has none. Not used yet.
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
    mode: 'taxi', // also for the user's own car
    ...airportPosition, // also if the drive leaves the airport, because a typed destination has no coordinates
    name: destinationName,
    destinationQuery,
  };
}

/** The number of free spaces, if it is verified and recent. Otherwise an empty string. */
export function parkingLabel(
  availability: ParkingAvailability | null | undefined,
  place: string,
  now = Date.now(),
  airport = '',
): string {
  const lot = availability?.airport === airport ? availability.lots?.[place] : undefined;
  const { verified, available = -1, updatedAt = Number.NaN } = lot ?? {};
  const isFresh = now - updatedAt >= PARKING_AGE_LIMITS_MS.min && now - updatedAt <= PARKING_AGE_LIMITS_MS.max;
  return verified === true && Number.isInteger(available) && available >= 0 && isFresh ? `剩餘${available}` : '';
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
