import type { GeoPoint } from '../../app/src/core/geo-frame';
import type { PlanPoint } from '../../app/src/core/plan';
import { haversineMeters } from '../../app/src/flights/geo-helpers';
import type { LonLat } from './network';

const METRES_PER_DEGREE = 111_195;

/** A flat sheet in metres, +x east and +z south, that is true near a place: for measuring outside an airport's frame. */
export function sheetAt([originLon, originLat]: readonly number[]) {
  const east = METRES_PER_DEGREE * Math.cos((originLat * Math.PI) / 180);
  return {
    toPlan: ([lon, lat]: readonly number[]): PlanPoint => [
      (lon - originLon) * east,
      (originLat - lat) * METRES_PER_DEGREE,
    ],
    toLonLat: ([x, z]: readonly number[]): LonLat =>
      roundLonLat([originLon + x / east, originLat - z / METRES_PER_DEGREE]),
  };
}

/** To about a decimetre. */
export const roundLonLat = ([lon, lat]: readonly number[]): LonLat => [Number(lon.toFixed(6)), Number(lat.toFixed(6))];

export const metresBetween = (from: readonly number[], to: readonly number[]): number =>
  haversineMeters(geoPointOf(from), geoPointOf(to));

export const geoPointOf = ([longitude, latitude]: readonly number[]): GeoPoint => ({ latitude, longitude });
