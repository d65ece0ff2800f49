import type { AirportCode } from '../../app/src/core/capabilities';
import { type MovementPhase, truePositionOf } from '../../host/world/true-places';
import type { DrawnPosition } from './scene-watch';

/**
 * Maximum distance between the drawn and the true positions of aircraft, metres. Applies separately to the final
 * approach, the runway and the taxiways.
 */
const MAX_ERROR_M = { medianM: 15, p95M: 80 };

/** Compares where the page drew aircraft with where the host's simulation had them at the same moment. */
export function measureAccuracy(
  icao: AirportCode,
  drawnPositions: readonly DrawnPosition[],
): { lines: string[]; faults: string[] } {
  const errorsM: Record<MovementPhase, number[]> = { final: [], runway: [], taxi: [] };
  let hasTruePosition = false;
  for (const { address, renderTime, x, z } of drawnPositions) {
    const truePosition = truePositionOf(icao, address, renderTime);
    hasTruePosition ||= truePosition !== undefined;
    if (truePosition?.phase) errorsM[truePosition.phase].push(Math.hypot(truePosition.x - x, truePosition.z - z));
  }
  const lines: string[] = [];
  const faults: string[] = [];
  for (const [phase, distancesM] of Object.entries(errorsM)) {
    if (!distancesM.length) continue;
    distancesM.sort((left, right) => left - right);
    const [medianM, p95M] = [0.5, 0.95].map((share) => distancesM[Math.floor(share * distancesM.length)]);
    const summary = `${phase}: ${medianM.toFixed(1)} m from the true positions (median), ${p95M.toFixed(1)} m (95th percentile), ${distancesM.length} samples`;
    lines.push(summary);
    if (medianM > MAX_ERROR_M.medianM || p95M > MAX_ERROR_M.p95M) faults.push(summary);
  }
  // `lines` may rightly be empty, because late at night all aircraft may be parked. But if no aircraft at all had a
  // true position, nothing was checked.
  if (!hasTruePosition) faults.push('no aircraft could be compared with its true position');
  return { lines, faults };
}
