import { type GeoPoint, isInTaiwan } from '../core/geo-frame';

export type { GeoPoint } from '../core/geo-frame';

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
