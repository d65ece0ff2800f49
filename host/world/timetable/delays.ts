import { normalRandom, seededRandom } from '../random';
import { MINUTE } from '../taipei';
import type { Service } from './timetable';

type Planned = { service: Service; seed: number; from?: string };

/** Returns the delay of a flight in seconds. Busy runways and stands can add to it. */
export function delayOf({ service, seed, from }: Planned): number {
  const random = seededRandom(seed, 1);
  const spreadMin = service.kind === 'domestic' ? 3 : from ? 4 : 9;
  const usualDelayS = (from ? Math.abs(normalRandom(seed, 1)) + 0.3 : normalRandom(seed, 1)) * spreadMin * MINUTE;
  const longDelayMin = random > 0.985 ? 75 : random > 0.95 ? 38 : random > 0.88 ? 18 : 0;
  return usualDelayS + longDelayMin * MINUTE * (0.7 + 0.6 * seededRandom(seed, 2));
}
