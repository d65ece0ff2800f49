import { normalRandom, seededRandom } from '../random';
import { MINUTE } from '../taipei';
import type { Service } from './timetable';

type PlannedFlight = {
  service: Service;
  seed: number;
  /** Set if the flight departs from one of the four airports. Otherwise it only arrives there. */
  from?: string;
};

/** Returns the delay of a flight in seconds. Busy runways and stands can add to it. */
export function delayOf({ service, seed, from }: PlannedFlight): number {
  const isDeparture = Boolean(from);
  const random = seededRandom(seed, 1);
  const spreadMin = service.kind === 'domestic' ? 3 : isDeparture ? 4 : 9;
  const deviation = normalRandom(seed, 1);
  // arrivals can be early, departures cannot
  const usualDelayS = (isDeparture ? Math.abs(deviation) + 0.3 : deviation) * spreadMin * MINUTE;
  const longDelayMin = random > 0.985 ? 75 : random > 0.95 ? 38 : random > 0.88 ? 18 : 0;
  return usualDelayS + longDelayMin * MINUTE * (0.7 + 0.6 * seededRandom(seed, 2));
}
