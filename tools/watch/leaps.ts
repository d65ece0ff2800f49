import type { VisibleEntity } from '../../app/src/scene/start/scene-diagnostics';
import { metresApart, type Things } from './misplaced';

/** What moves by so much more than its speed explains has leapt. */
const LEAP_M = 20;
/** Aircraft on their take-off run gain 2 m/s in a second. */
const FASTEST_GAIN_MPS2 = 3;
/** Said of an aircraft at the stand where the schedule lets one expect it, until it is heard. */
const GUESSED = '推估模型';

/** Tells what leaps from one look at a page to the next. */
export function createLeapWatch() {
  let last = new Map<string, { thing: VisibleEntity; time: number; speedMps: number }>();

  /** `time`: seconds. */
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
