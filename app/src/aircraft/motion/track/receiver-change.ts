import { filteredTrack } from './filter';
import type { ObservationSample, ObservationTrack, PositionReport } from './observed-aircraft';

/**
 * Lets an aircraft continue its track when its reports come from another receiver. Usually, reports of two receivers
 * are not connected, because they may disagree. The aircraft would then stand still for 30 s, even in the air.
 * Therefore the earlier reports are marked as if they came from the new receiver, unless its reports show a different
 * track. Returns the report to append.
 */
export function continueTrackWithNewReceiver<Report extends PositionReport>(
  track: ObservationTrack,
  report: Report,
  bearing: number,
): Report {
  const newSource = report.source ?? undefined;
  const lastReportAt = track.history.at(-1)?.observed_at ?? -Infinity;
  const newSamples = (report.samples ?? []).filter(({ observed_at }) => observed_at > lastReportAt);
  const hasSingleSource = [...track.history, ...newSamples].every(({ source }) => (source ?? newSource) === newSource);
  if (hasSingleSource) return report;

  const withNewSource = (sample: ObservationSample): ObservationSample => ({ ...sample, source: newSource });
  const history = track.history.map(withNewSource);
  const samples = newSamples.map(withNewSource);
  const newReports = [...samples, withNewSource(report)];
  const { entries } = filteredTrack({ history: [...history, ...newReports] }, bearing);
  const newEntries = entries.slice(history.length);
  const isNoneOnTrack = newEntries.every(({ rejected }) => rejected);
  const isDifferentPlace = isNoneOnTrack && filteredTrack({ history: newReports }, bearing).accepted.length > 1;
  const startsNewTrack = newEntries.some((entry) => !entry.rejected && entry.reacquired);
  if (isDifferentPlace || startsNewTrack) return report;
  track.history = history;
  return { ...report, samples };
}
