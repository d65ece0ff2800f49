import { clamp } from '../core/clamp';
import { type GeoPoint, isInTaiwan, isWgs84Coordinate } from '../core/geo-frame';

export { isWgs84Coordinate };

const EARTH_RADIUS_M = 6_371_000;
/** Length of a degree of latitude, on a sphere of that radius. */
export const METRES_PER_DEGREE = 111_195;
/** Approximate lengths of a degree in Taiwan. */
const DEGREE_IN_TAIWAN_M = { latitude: 111_320, longitude: 100_000 };
const MAX_WEB_MAP_LATITUDE = 85.05113; // Web maps leave out the poles.

const radians = (degrees: number): number => (degrees * Math.PI) / 180;

/** Great-circle distance in metres, on a sphere. */
export function haversineMeters(a: GeoPoint, b: GeoPoint): number {
  const halfLatitudeDifference = radians(b.latitude - a.latitude) / 2;
  const halfLongitudeDifference = radians(b.longitude - a.longitude) / 2;
  const cosines = Math.cos(radians(a.latitude)) * Math.cos(radians(b.latitude));
  const haversine = Math.sin(halfLatitudeDifference) ** 2 + cosines * Math.sin(halfLongitudeDifference) ** 2;
  return 2 * EARTH_RADIUS_M * Math.asin(Math.min(1, Math.sqrt(haversine)));
}

const isOnWebMap = ({ latitude }: GeoPoint): boolean => Math.abs(latitude) < MAX_WEB_MAP_LATITUDE;

/** Whether the position is valid and a web map can show it. `isWgs84Coordinate` also accepts the poles. */
export const isValidCoordinate = (point: Partial<GeoPoint> | null | undefined): point is GeoPoint =>
  isWgs84Coordinate(point) && isOnWebMap(point);

/** Whether the position is in Taiwan, so that a route by road may start or end there. */
export const isRouteEndpoint = (point: Partial<GeoPoint> | null | undefined): point is GeoPoint =>
  isValidCoordinate(point) && isInTaiwan(point);

/** A quick estimate of the distance between two near points in Taiwan. */
export function roughDistanceMeters(a: GeoPoint, b: GeoPoint): number {
  const northM = (a.latitude - b.latitude) * DEGREE_IN_TAIWAN_M.latitude;
  const eastM = (a.longitude - b.longitude) * DEGREE_IN_TAIWAN_M.longitude;
  return Math.hypot(northM, eastM);
}

/** Metres [east, north] from the centre, on a flat map around it. */
export const flatOffset = (point: GeoPoint, centre: GeoPoint): [number, number] => [
  (point.longitude - centre.longitude) * METRES_PER_DEGREE * Math.cos(radians(centre.latitude)),
  (point.latitude - centre.latitude) * METRES_PER_DEGREE,
];

/** The distance from [0, 0] to the nearest point of a segment, and how far along the segment that point is. */
export function nearestToOriginOnSegment([x, y]: [number, number], [endX, endY]: [number, number]) {
  const dx = endX - x;
  const dy = endY - y;
  const length = Math.hypot(dx, dy);
  const shareOnEndlessLine = length === 0 ? 0 : -(x * dx + y * dy) / length ** 2;
  const share = clamp(shareOnEndlessLine, 0, 1);
  return { distance: Math.hypot(x + share * dx, y + share * dy), along: share * length, length };
}

/** Copies places with their distances from a point, and sorts them by distance. */
export const sortByDistance = <Place extends GeoPoint>(places: readonly Place[], from: GeoPoint) =>
  places.map((place) => ({ ...place, distance: haversineMeters(from, place) })).sort((a, b) => a.distance - b.distance);
