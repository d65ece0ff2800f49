import { normalRandom, seededRandom } from '../random';
import { MINUTE } from '../taipei';
import type { Service } from './timetable';

/** How much the delays of most flights vary, in minutes. */
const SPREAD_MINUTES = { domestic: 3, departure: 4, arrival: 9 };
/** Which of a flight's random numbers decides what. */
const RANDOM_INDEX = { usualDelay: 1, longDelay: 1, longDelayVariation: 2 };

/** Returns how late a flight is planned to be, in seconds. It can become later if a runway or stand is not free. */
export function delayOf({ service, seed }: { service: Service; seed: number }, kind: 'departure' | 'arrival'): number {
  const spreadMinutes = service.kind === 'domestic' ? SPREAD_MINUTES.domestic : SPREAD_MINUTES[kind];
  const deviation = normalRandom(seed, RANDOM_INDEX.usualDelay);
  // flights can arrive early, but not depart early
  const usualDelayS = (kind === 'departure' ? Math.abs(deviation) + 0.3 : deviation) * spreadMinutes * MINUTE;
  const longDelayS = longDelayOf(seededRandom(seed, RANDOM_INDEX.longDelay));
  const longDelayFactor = 0.7 + 0.6 * seededRandom(seed, RANDOM_INDEX.longDelayVariation);
  return usualDelayS + longDelayS * longDelayFactor;
}

/** Returns the additional delay of a flight, in seconds. Most flights have none. `random` is from 0 to 1. */
function longDelayOf(random: number): number {
  if (random > 0.985) return 75 * MINUTE;
  if (random > 0.95) return 38 * MINUTE;
  if (random > 0.88) return 18 * MINUTE;
  return 0;
}
