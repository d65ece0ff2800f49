import { chance, deviation } from '../random';
import { MINUTE } from '../taipei';
import type { Service } from './timetable';

type Planned = { service: Service; seed: number; from?: string };

/** Returns the delay of a flight in seconds. Traffic at the airports may add to it. */
export function delayOf({ service, seed, from }: Planned): number {
  const luck = chance(seed, 1);
  const spread = service.kind === 'domestic' ? 3 : from ? 4 : 9;
  const usual = (from ? Math.abs(deviation(seed, 1)) + 0.3 : deviation(seed, 1)) * spread * MINUTE;
  const long = luck > 0.985 ? 75 : luck > 0.95 ? 38 : luck > 0.88 ? 18 : 0;
  return usual + long * MINUTE * (0.7 + 0.6 * chance(seed, 2));
}
