import type { PlanPoint, Polyline } from '../../app/src/core/plan';
import { isWithin } from '../lib/core-bounds';
import { withoutNegativeZero } from '../lib/plan';

export const ICAO = 'RCKH';

/**
 * From the sea off Qijin to the Gaoping river, and from Gangshan to Linyuan. The sides are multiples of the elevation
 * grid's cells.
 */
export const CITY_BOUNDS: [number, number, number, number] = [-12_000, 7200, -24_942.54, 7217.46];

const HALF_RUNWAY_M = 1600;

export const isInCity = (points: Polyline): boolean => points.every((point) => isWithin(point, CITY_BOUNDS));

/** Metres from the runway. The farther away an object is, the less detailed it is drawn. */
export const distanceFromRunway = ([x, z]: PlanPoint): number =>
  Math.hypot(Math.max(0, Math.abs(x) - HALF_RUNWAY_M), z);

/** Rounds to decimetres, which are precise enough for the city and take less space. */
export const roundToDecimetres = ([x, z]: readonly number[]): PlanPoint => [
  withoutNegativeZero(Math.round(x * 10) / 10),
  withoutNegativeZero(Math.round(z * 10) / 10),
];
