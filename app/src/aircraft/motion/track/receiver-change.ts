import { filteredTrack } from './filter';
import type { ObservationSample, ObservationTrack, PositionReport } from './observed-aircraft';

/**
 * Reports of two receivers never join, since they may disagree. Where the new receiver finds the aircraft just where its
 * track leads, it takes that track over; else the aircraft would stand still, also in the air, for as long as the page
 * draws late. One report that has it elsewhere proves nothing yet. Returns the report to append.
 */
export function followReceiver<Report extends PositionReport>(
  track: ObservationTrack,
  report: Report,
  bearing: number,
): Report {
  const source = report.source ?? undefined;
  const since = track.history.at(-1)?.observed_at ?? -Infinity;
  const fresh = (report.samples ?? []).filter(({ observed_at }) => observed_at > since);
  if ([...track.history, ...fresh].every((fix) => (fix.source ?? source) === source)) return report;

  const asNew = (fix: ObservationSample): ObservationSample => ({ ...fix, source });
  const [history, samples] = [track.history.map(asNew), fresh.map(asNew)];
  const heard = [...samples, asNew(report)];
  const added = filteredTrack({ history: [...history, ...heard] }, bearing).entries.slice(history.length);
  const isElsewhere = added.every(({ rejected }) => rejected) && filteredTrack({ history: heard }, bearing).accepted[1];
  if (isElsewhere || added.some((entry) => !entry.rejected && entry.reacquired)) return report;
  track.history = history;
  return { ...report, samples };
}
