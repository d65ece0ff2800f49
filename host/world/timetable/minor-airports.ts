import { readLongestRunways } from '../../../data/lib/flight-tables';
import type { RunwayEnd } from '../movement/airfield';
import { apart, courseBetween, toRegion } from '../region';

/** The longest runway of each other airport of Taiwan, both ways. Aircraft there exist only while they fly. */
export const MINOR_RUNWAYS: ReadonlyMap<string, readonly [RunwayEnd, RunwayEnd]> = new Map(
  readLongestRunways().map(({ airport, elevationM, ends }) => {
    const [low, high] = ends.map(({ latitude, longitude }) => toRegion(latitude, longitude));
    const shared = { runway: airport, length: apart(low, high), displaced: 0, elevation: elevationM };
    return [
      airport,
      [
        { ...shared, name: ends[0].name, from: low, to: high, course: courseBetween(low, high) },
        { ...shared, name: ends[1].name, from: high, to: low, course: courseBetween(high, low) },
      ],
    ] as const;
  }),
);
