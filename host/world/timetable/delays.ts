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
  from?: string;
};

/** Returns how late a flight is planned to be, in seconds. It can become later if a runway or stand is not free. */
export function delayOf({ service, seed, from }: PlannedFlight): number {
  const isDeparture = Boolean(from);
  const random = seededRandom(seed, 1);
  const spreadMin = service.kind === 'domestic' ? 3 : isDeparture ? 4 : 9;
  const deviation = normalRandom(seed, 1);
  // flights can arrive early, but not depart early
  const usualDelayS = (isDeparture ? Math.abs(deviation) + 0.3 : deviation) * spreadMin * MINUTE;
  const longDelayMin = random > 0.985 ? 75 : random > 0.95 ? 38 : random > 0.88 ? 18 : 0;
  return usualDelayS + longDelayMin * MINUTE * (0.7 + 0.6 * seededRandom(seed, 2));
}
