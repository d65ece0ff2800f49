import type { PlacedEntity } from '../../app/src/scene/start/scene-diagnostics';
import { metresApart, type Things } from './misplaced';

/** Minimum length of a jump, beyond the distance that the speed explains. */
const LEAP_M = 20;
/** Maximum acceleration. Aircraft on their take-off run gain 2 m/s every second. */
const FASTEST_GAIN_MPS2 = 3;
/** Part of the name of an aircraft that is at its stand only by the schedule, and not yet reported. */
const GUESSED = '推估模型';

/**
 * Returns a function that compares what a page shows with what it showed at the previous call, and describes everything
 * that has jumped.
 */
export function createLeapWatch() {
  let last = new Map<string, { thing: PlacedEntity; time: number; speedMps: number }>();

  /** `time` in seconds. */
  return function findLeaps(things: Things, time: number): string[] {
    const leaps: string[] = [];
    const seen: typeof last = new Map();
    for (const [key, thing] of things) {
      const before = last.get(key) ?? { thing, time: Number.NaN, speedMps: Number.NaN };
      const seconds = time - before.time;
      const movedM = metresApart(thing, before.thing);
      const leapM = movedM - before.speedMps * seconds - (FASTEST_GAIN_MPS2 / 2) * seconds ** 2;
      const isHeard = before.thing.name.includes(GUESSED) && !thing.name.includes(GUESSED);
      const hasLeapt = leapM > LEAP_M;
      if (hasLeapt && !isHeard) leaps.push(`${key} ${thing.name} leaps by ${Math.round(leapM)} m`);
      seen.set(key, { thing, time, speedMps: hasLeapt ? before.speedMps : movedM / seconds });
    }
    last = seen;
    return leaps;
  };
}
