import { isNumber, KMH_PER_MPS } from '../motion-units';
import type { ObservationSample } from './observed-aircraft';

/** Reports further apart than this do not join. */
export const MAX_GAP_S = 60;

/** Two reports of one receiver, close enough in time to belong to one movement. */
export function isConnected(earlier: ObservationSample, later: ObservationSample): boolean {
  const gap = later.observed_at - earlier.observed_at;
  return earlier.source === later.source && gap > 0 && gap < MAX_GAP_S;
}

export const headingOf = ({ track, heading }: ObservationSample): number | null =>
  isNumber(track) ? track : isNumber(heading) ? heading : null;

/** m/s; 0 when it was not reported. */
export const speedOf = ({ speed_kmh }: ObservationSample): number =>
  isNumber(speed_kmh) ? speed_kmh / KMH_PER_MPS : 0;

export const tellsVelocity = (sample: ObservationSample): boolean =>
  isNumber(sample.speed_kmh) && headingOf(sample) !== null;
