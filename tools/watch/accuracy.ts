import type { AirportCode } from '../../app/src/core/capabilities';
import { type MovementPhase, truePositionOf } from '../../host/world/true-places';
import type { DrawnPlace } from './scene-watch';

/** Metres between the drawn and the true place that no stretch may exceed. */
const LIMIT_M = { median: 15, p95: 80 };

/** Compares where aircraft were drawn with where the host's world had them at the moment that the page showed. */
export function measureAccuracy(
  icao: AirportCode,
  drawn: readonly DrawnPlace[],
): { lines: string[]; faults: string[] } {
  const errors: Record<MovementPhase, number[]> = { final: [], runway: [], taxi: [] };
  let isAnyKnown = false;
  for (const { address, shownTime, x, z } of drawn) {
    const truth = truePositionOf(icao, address, shownTime);
    isAnyKnown ||= truth !== undefined;
    if (truth?.phase) errors[truth.phase].push(Math.hypot(truth.x - x, truth.z - z));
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
  if (!isAnyKnown) faults.push('no aircraft could be compared with its true place'); // late at night all may fly past
  return { lines, faults };
}
