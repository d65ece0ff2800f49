import type { GeoPoint } from '../../app/src/core/geo-frame';
import type { PlanPoint } from '../../app/src/core/plan';
import { haversineMeters } from '../../app/src/flights/geo-helpers';
import type { LonLat } from './network';

const METRES_PER_DEGREE = 111_195;

/**
 * Projects longitude and latitude onto a plane in metres, with +x east, +z south and its origin at the given point.
 * Accurate only near that point. Near an airport, use the projection of that airport's scene instead (`frames.ts`).
 */
export function createLocalProjection([originLon, originLat]: readonly number[]) {
  const metresPerLonDegree = METRES_PER_DEGREE * Math.cos((originLat * Math.PI) / 180);
  return {
    toPlan: ([lon, lat]: readonly number[]): PlanPoint => [
      (lon - originLon) * metresPerLonDegree,
      (originLat - lat) * METRES_PER_DEGREE,
    ],
    toLonLat: ([x, z]: readonly number[]): LonLat =>
      roundLonLat([originLon + x / metresPerLonDegree, originLat - z / METRES_PER_DEGREE]),
  };
}

/** Rounds to 6 decimals, which is about 0.1 m. */
export const roundLonLat = ([lon, lat]: readonly number[]): LonLat => [Number(lon.toFixed(6)), Number(lat.toFixed(6))];

export const metresBetween = (from: readonly number[], to: readonly number[]): number =>
  haversineMeters(geoPointOf(from), geoPointOf(to));

export const geoPointOf = ([longitude, latitude]: readonly number[]): GeoPoint => ({ latitude, longitude });
