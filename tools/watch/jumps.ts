import type { PlacedEntity } from '../../app/src/scene/start/scene-diagnostics';
import { distanceBetween, type EntityMap } from './entity-faults';

/** Minimum length of a jump, beyond the distance that the speed explains. */
const MIN_JUMP_M = 20;
/** Maximum acceleration. Aircraft on their take-off run gain 2 m/s every second. */
const MAX_ACCELERATION_MPS2 = 3;
/** Part of the name of a parked aircraft that is known only from the schedule, and has not been reported yet. */
const ESTIMATED_MARK = '推估模型';

/**
 * Returns a function that compares what a page shows with what it showed at the previous call. That function returns a
 * description of everything that has jumped.
 */
export function createJumpWatch() {
  let lastSeen = new Map<string, { entity: PlacedEntity; time: number; speedMps?: number }>();

  return function findJumps(entities: EntityMap, timeS: number): string[] {
    const jumps: string[] = [];
    const seenNow: typeof lastSeen = new Map();
    for (const [key, entity] of entities) {
      const previous = lastSeen.get(key);
      if (!previous) {
        seenNow.set(key, { entity, time: timeS });
        continue;
      }
      const seconds = timeS - previous.time;
      const movedM = distanceBetween(entity, previous.entity);
      const maxExpectedM = (previous.speedMps ?? Infinity) * seconds + (MAX_ACCELERATION_MPS2 / 2) * seconds ** 2;
      const excessM = movedM - maxExpectedM;
      const hasJumped = excessM > MIN_JUMP_M;
      const isFirstReport = previous.entity.name.includes(ESTIMATED_MARK) && !entity.name.includes(ESTIMATED_MARK);
      if (hasJumped && !isFirstReport) jumps.push(`${key} ${entity.name} jumps by ${Math.round(excessM)} m`);
      seenNow.set(key, { entity, time: timeS, speedMps: hasJumped ? previous.speedMps : movedM / seconds });
    }
    lastSeen = seenNow;
    return jumps;
  };
}
