import { normalRandom, seededRandom } from '../random';
import { MINUTE } from '../taipei';
import type { Service } from './timetable';

type PlannedFlight = {
  service: Service;
  seed: number;
  /**
   * The airport from which the flight departs, if it is one of the four simulated airports. Without it, `delayOf`
   * returns the delay of an arrival.
   */
  from?: string | undefined;
};

/** How much the delays of most flights vary, in minutes. */
const SPREAD_MIN = { domestic: 3, departure: 4, arrival: 9 };

/** Returns how late a flight is planned to be, in seconds. It can become later if a runway or stand is not free. */
export function delayOf({ service, seed, from }: PlannedFlight): number {
  const isDeparture = from !== undefined;
  const internationalSpreadMin = isDeparture ? SPREAD_MIN.departure : SPREAD_MIN.arrival;
  const spreadMin = service.kind === 'domestic' ? SPREAD_MIN.domestic : internationalSpreadMin;
  const deviation = normalRandom(seed, 1);
  // flights can arrive early, but not depart early
  const usualDelayS = (isDeparture ? Math.abs(deviation) + 0.3 : deviation) * spreadMin * MINUTE;
  const longDelayVariation = 0.7 + 0.6 * seededRandom(seed, 2);
  return usualDelayS + longDelayOf(seededRandom(seed, 1)) * longDelayVariation;
}

/** Returns the additional delay of a flight, in seconds. Most flights have none. `random` is from 0 to 1. */
function longDelayOf(random: number): number {
  if (random > 0.985) return 75 * MINUTE;
  if (random > 0.95) return 38 * MINUTE;
  if (random > 0.88) return 18 * MINUTE;
  return 0;
}
