import type { AirportCode } from '../../app/src/core/capabilities';
import { type Stretch, truePlaceOf } from '../../host/world/true-places';
import type { DrawnPlace } from './scene-watch';

/** Maximum distance between the drawn and the true positions of aircraft, metres. Applies to each part of their way. */
const LIMIT_M = { median: 15, p95: 80 };

/** Compares where the page drew aircraft with where the host's simulation had them at the same moment. */
export function measureAccuracy(
  icao: AirportCode,
  drawn: readonly DrawnPlace[],
): { lines: string[]; faults: string[] } {
  const errors: Record<Stretch, number[]> = { final: [], runway: [], taxi: [] };
  let isAnyKnown = false;
  for (const { address, shownTime, x, z } of drawn) {
    const truth = truePlaceOf(icao, address, shownTime);
    isAnyKnown ||= truth !== undefined;
    if (truth?.stretch) errors[truth.stretch].push(Math.hypot(truth.x - x, truth.z - z));
  }
  const lines: string[] = [];
  const faults: string[] = [];
  for (const [stretch, metres] of Object.entries(errors)) {
    if (!metres.length) continue;
    metres.sort((left, right) => left - right);
    const [median, p95] = [0.5, 0.95].map((share) => metres[Math.floor(share * metres.length)]);
    const line = `${stretch}: ${median.toFixed(1)} m off at the median, ${p95.toFixed(1)} m at the 95th percentile (${metres.length} looks)`;
    lines.push(line);
    if (median > LIMIT_M.median || p95 > LIMIT_M.p95) faults.push(line);
  }
  // late at night, all aircraft may fly past, and no part of a way is known
  if (!isAnyKnown) faults.push('no aircraft could be compared with its true place');
  return { lines, faults };
}
