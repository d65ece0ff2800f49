import { filteredTrack } from './filter';
import type { ObservationSample, ObservationTrack, PositionReport } from './observed-aircraft';

/**
 * Lets an aircraft continue its track when its reports come from another receiver. Usually, reports of two receivers
 * are not connected, because they may disagree. The aircraft would then stand still for 30 s, even in the air.
 * Therefore the earlier reports are marked as if they came from the new receiver, unless its reports show a different
 * track. Returns the report to append.
 */
export function adoptNewSource<Report extends PositionReport>(
  track: ObservationTrack,
  report: Report,
  bearing: number,
): Report {
  const source = report.source ?? undefined;
  const lastReportAt = track.history.at(-1)?.observed_at ?? -Infinity;
  const newSamples = (report.samples ?? []).filter(({ observed_at }) => observed_at > lastReportAt);
  const isSameReceiver = [...track.history, ...newSamples].every((sample) => (sample.source ?? source) === source);
  if (isSameReceiver) return report;

  const history = withSource(track.history, source);
  const samples = withSource(newSamples, source);
  if (!continuesTrack(history, [...samples, ...withSource([report], source)], bearing)) return report;
  track.history = history;
  return { ...report, samples };
}

const withSource = (samples: readonly ObservationSample[], source: string | undefined): ObservationSample[] =>
  samples.map((sample) => ({ ...sample, source }));

/** Whether new reports lie on the track of the earlier ones. A single one that does not may be an error. */
function continuesTrack(
  history: readonly ObservationSample[],
  newReports: readonly ObservationSample[],
  bearing: number,
): boolean {
  const { entries } = filteredTrack({ history: [...history, ...newReports] }, bearing);
  const newEntries = entries.slice(history.length);
  if (newEntries.some((entry) => !entry.rejected && entry.reacquired)) return false;
  if (newEntries.some(({ rejected }) => !rejected)) return true;
  const isSeparateTrack = filteredTrack({ history: newReports }, bearing).accepted.length > 1;
  return !isSeparateTrack;
}
