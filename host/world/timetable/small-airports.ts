import { readLongestRunways } from '../../../data/lib/flight-tables';
import type { RunwayEnd } from '../movement/airfield';
import { courseBetween, distanceBetween, toRegion } from '../region';

/**
 * The longest runway of each of Taiwan's smaller airports, in both directions. Aircraft are not simulated on the ground
 * there.
 */
export const SMALL_AIRPORT_RUNWAYS: ReadonlyMap<string, readonly [RunwayEnd, RunwayEnd]> = new Map(
  readLongestRunways().map(({ airport, elevationM, ends }) => {
    const [low, high] = ends.map(({ latitude, longitude }) => toRegion(latitude, longitude));
    const shared = { runway: airport, length: distanceBetween(low, high), thresholdM: 0, elevation: elevationM };
    return [
      airport,
      [
        { ...shared, name: ends[0].name, start: low, farEnd: high, course: courseBetween(low, high) },
        { ...shared, name: ends[1].name, start: high, farEnd: low, course: courseBetween(high, low) },
      ],
    ] as const;
  }),
);
