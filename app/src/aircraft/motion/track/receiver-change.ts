import { filteredTrack } from './filter';
import type { ObservationSample, ObservationTrack, PositionReport } from './observed-aircraft';

/**
 * Lets an aircraft continue its track when its reports come from another receiver. Reports of two receivers are never
 * connected, because they may disagree, so the aircraft would stand still for 30 s, even in the air. Therefore the new
 * receiver takes over the whole track if its reports fit, or if only a single one does not. Returns the report to
 * append.
 */
export function connectReceivers<Report extends PositionReport>(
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
