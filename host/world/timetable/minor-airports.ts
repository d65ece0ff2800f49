import { readTable } from '../../../data/lib/sources';
import type { RunwayEnd } from '../movement/airfield';
import { apart, courseBetween, toRegion } from '../region';

const FOOT_M = 0.3048;

/** The longest runway of each other airport of Taiwan, both ways. Aircraft there exist only while they fly. */
export const MINOR_RUNWAYS: ReadonlyMap<string, readonly [RunwayEnd, RunwayEnd]> = new Map(
  readTable('airports/runways-taiwan.csv')
    .filter((row) => row.le_latitude_deg && row.he_latitude_deg)
    .sort((left, right) => Number(left.length_ft) - Number(right.length_ft))
    .map((row) => {
      const low = toRegion(Number(row.le_latitude_deg), Number(row.le_longitude_deg));
      const high = toRegion(Number(row.he_latitude_deg), Number(row.he_longitude_deg));
      const shared = {
        runway: row.airport_ident,
        length: apart(low, high),
        displaced: 0,
        elevation: (Number(row.le_elevation_ft) || 0) * FOOT_M,
      };
      return [
        row.airport_ident,
        [
          { ...shared, name: row.le_ident, from: low, to: high, course: courseBetween(low, high) },
          { ...shared, name: row.he_ident, from: high, to: low, course: courseBetween(high, low) },
        ],
      ] as const;
    }),
);
