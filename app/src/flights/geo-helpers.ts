import { type GeoPoint, isInTaiwan } from '../core/geo-frame';

const EARTH_RADIUS_M = 6_371_000;
const WEB_MERCATOR_LIMIT_DEG = 85.05113;

const radians = (degrees: number): number => (degrees * Math.PI) / 180;

/** Great-circle distance on a sphere. */
export function haversineMeters(a: GeoPoint, b: GeoPoint): number {
  const dLatitude = radians(b.latitude - a.latitude) / 2;
  const dLongitude = radians(b.longitude - a.longitude) / 2;
  const across = Math.cos(radians(a.latitude)) * Math.cos(radians(b.latitude));
  const h = Math.sin(dLatitude) ** 2 + across * Math.sin(dLongitude) ** 2;
  return 2 * EARTH_RADIUS_M * Math.asin(Math.min(1, Math.sqrt(h)));
}

/** Whether a web map can show the place. */
export const isValidCoordinate = (point: Partial<GeoPoint> | null | undefined): point is GeoPoint =>
  Number.isFinite(point?.latitude) &&
  Number.isFinite(point?.longitude) &&
  Math.abs(point!.latitude!) < WEB_MERCATOR_LIMIT_DEG &&
  Math.abs(point!.longitude!) <= 180;

/** Whether a road route may start or end there. */
export const isRouteEndpoint = (point: Partial<GeoPoint> | null | undefined): point is GeoPoint =>
  isValidCoordinate(point) && isInTaiwan(point);

/** Whether the place is anywhere on the globe. */
export const isOnGlobe = (point: Partial<GeoPoint> | null | undefined): point is GeoPoint =>
  Number.isFinite(point?.latitude) &&
  Number.isFinite(point?.longitude) &&
  Math.abs(point!.latitude!) <= 90 &&
  Math.abs(point!.longitude!) <= 180;

export const METRES_PER_DEGREE = 111_195;

/** [east, north] in metres from the centre, on a flat map that touches the globe there. */
export const flatOffset = (point: GeoPoint, centre: GeoPoint): [number, number] => [
  (point.longitude - centre.longitude) * METRES_PER_DEGREE * Math.cos(radians(centre.latitude)),
  (point.latitude - centre.latitude) * METRES_PER_DEGREE,
];

/** The point of a segment that is nearest to [0, 0]: how far it is, and how far along the segment. */
export function footOnSegment([x, y]: [number, number], [endX, endY]: [number, number]) {
  const [dx, dy] = [endX - x, endY - y];
  const length = Math.hypot(dx, dy);
  const share = length ? Math.min(1, Math.max(0, -(x * dx + y * dy) / length ** 2)) : 0;
  return { distance: Math.hypot(x + share * dx, y + share * dy), along: share * length, length };
}

/** Copies of the places with their distance from a point, nearest first; equal ones keep their order. */
export const byDistance = <Place extends GeoPoint>(places: readonly Place[], from: GeoPoint) =>
  places.map((place) => ({ ...place, distance: haversineMeters(from, place) })).sort((a, b) => a.distance - b.distance);
