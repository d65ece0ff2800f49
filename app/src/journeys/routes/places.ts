import { FIX_AGE_MS, type GeoPoint } from '../../core/geo-frame';
import { asRecord } from '../../core/readers';
import { sortByDistance } from '../../flights/geo-helpers';
import type { PositionFix } from '../../runtime/location/device-location';
import { isInTaiwanBounds } from '../../runtime/requests/request-rules';

export const ORIGIN_ACCURACY_M = { exact: 80, max: 300 };
const MAX_PLACES = 6;

export type PlaceResult = GeoPoint & { id: string; name: string; address: string; kind: 'place' };
export type GpsOrigin = PositionFix['coords'] & {
  name: string;
  kind: 'gps';
  timestamp: number;
  planningApproximate: boolean;
};

/** Where a journey starts. `stationId` is set if the user chose a station. */
export type JourneyOrigin = (PlaceResult & { stationId?: string }) | GpsOrigin;

/** Converts a fix to an origin. Returns null if it is outside Taiwan, or too old or too inaccurate for planning. */
export function gpsOrigin(position: PositionFix | null | undefined, now = Date.now()): GpsOrigin | null {
  if (!position || !isInTaiwanBounds(position.coords)) return null;
  const { coords, timestamp } = position;
  const age = now - timestamp;
  const isAccurate =
    Number.isFinite(coords.accuracy) && coords.accuracy >= 0 && coords.accuracy <= ORIGIN_ACCURACY_M.max;
  if (!isAccurate || coords.accuracyAuthorization === 'reduced' || !(age >= FIX_AGE_MS.min && age <= FIX_AGE_MS.max))
    return null;
  return {
    ...coords,
    name: '目前位置',
    kind: 'gps',
    timestamp,
    planningApproximate: coords.accuracy > ORIGIN_ACCURACY_M.exact,
  };
}

/** Returns the valid places of a search response. */
export function sanitizePlaces(response: unknown): PlaceResult[] {
  const { places } = asRecord(response);
  const placesById = new Map<string, PlaceResult>();
  for (const place of Array.isArray(places) ? places : []) {
    const { id, name, address } = asRecord(place);
    if (!isInTaiwanBounds(place) || typeof id !== 'string' || !id || id.length > 120 || placesById.has(id)) continue;
    if (typeof name !== 'string' || !name.trim()) continue;
    const { latitude, longitude } = place;
    const street = typeof address === 'string' ? address.slice(0, 240) : '';
    placesById.set(id, { id, name: name.slice(0, 160), address: street, latitude, longitude, kind: 'place' });
  }
  return [...placesById.values()].slice(0, MAX_PLACES);
}

export function nearbyPlaces<Place extends Partial<GeoPoint>>(
  points: readonly Place[],
  position: unknown,
  { limit = 5, radius = 5000 } = {},
): (Place & { distance: number })[] {
  if (!isInTaiwanBounds(position)) return [];
  return sortByDistance(points.filter(isInTaiwanBounds) as (Place & GeoPoint)[], position)
    .filter(({ distance }) => distance <= radius)
    .slice(0, limit);
}
