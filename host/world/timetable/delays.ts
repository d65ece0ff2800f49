import { normalRandom, seededRandom } from '../random';
import { MINUTE } from '../taipei';
import type { Service } from './timetable';

/** How much the delays of most flights vary, in minutes. */
const SPREAD_MINUTES = { domestic: 3, departure: 4, arrival: 9 };
const MIN_DEPARTURE_DELAY = 0.3; // smallest usual delay of a departure, as a share of its `SPREAD_MINUTES`
/** Long delays vary between `min` and `min` + `range` times their usual length. */
const LONG_DELAY_FACTOR = { min: 0.7, range: 0.6 };
/**
 * Indexes of a flight's random numbers. That of the usual delay is for `normalRandom`, which has numbers of its own.
 */
const RANDOM_INDEX = { usualDelay: 1, longDelay: 1, longDelayVariation: 2 };

/** Returns how late a flight is planned to be, in seconds. It can become later if a runway or stand is not free. */
export function delayOf({ service, seed }: { service: Service; seed: number }, kind: 'departure' | 'arrival'): number {
  const spreadMinutes = service.kind === 'domestic' ? SPREAD_MINUTES.domestic : SPREAD_MINUTES[kind];
  const deviation = normalRandom(seed, RANDOM_INDEX.usualDelay);
  // flights can arrive early, but not depart early
  const usualDelay = kind === 'departure' ? Math.abs(deviation) + MIN_DEPARTURE_DELAY : deviation;
  const usualDelayS = usualDelay * spreadMinutes * MINUTE;
  const longDelayS = longDelayOf(seededRandom(seed, RANDOM_INDEX.longDelay));
  const longDelayFactor =
    LONG_DELAY_FACTOR.min + LONG_DELAY_FACTOR.range * seededRandom(seed, RANDOM_INDEX.longDelayVariation);
  return usualDelayS + longDelayS * longDelayFactor;
}

/** Returns the additional delay of a flight, in seconds. Most flights have none. `random` is from 0 to 1. */
function longDelayOf(random: number): number {
  if (random > 0.985) return 75 * MINUTE;
  if (random > 0.95) return 38 * MINUTE;
  if (random > 0.88) return 18 * MINUTE;
  return 0;
}
