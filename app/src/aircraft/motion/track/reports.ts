import { isNumber, KMH_PER_MPS } from '../motion-units';
import type { ObservationSample } from './observed-aircraft';

/** Reports with a longer gap between them do not count as one movement. */
export const MAX_GAP_S = 60;

/** Whether two reports come from one receiver, and are close enough in time to belong to one movement. */
export function areContinuous(earlier: ObservationSample, later: ObservationSample): boolean {
  const gap = later.observed_at - earlier.observed_at;
  return earlier.source === later.source && gap > 0 && gap < MAX_GAP_S;
}

/** Returns the direction of movement, degrees from north. Without it, returns the heading, or null. */
export function courseOf({ track, heading }: ObservationSample): number | null {
  if (isNumber(track)) return track;
  return isNumber(heading) ? heading : null;
}

/** Returns the reported speed in m/s, or 0 if it is missing. */
export const speedOf = ({ speed_kmh }: ObservationSample): number =>
  isNumber(speed_kmh) ? speed_kmh / KMH_PER_MPS : 0;

export const hasVelocity = (sample: ObservationSample): boolean =>
  isNumber(sample.speed_kmh) && courseOf(sample) !== null;

/** Returns the index of the first report at or after `time`, or the number of reports if there is none. */
export function indexOfNextReport(reports: readonly ObservationSample[], time: number): number {
  let index = 0;
  while (index < reports.length && reports[index].observed_at < time) index += 1;
  return index;
}
