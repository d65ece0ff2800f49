import { filteredTrack } from './filter';
import type { ObservationSample, ObservationTrack, PositionReport } from './observed-aircraft';

/**
 * Lets an aircraft continue its track when its reports come from a new source. Usually, reports from two sources are
 * not joined to one movement, because they may disagree. The aircraft would then stand still for 30 s, even in the air.
 * Therefore the earlier reports are marked as if they came from the new source, unless its reports show a different
 * track. Returns the report to append.
 */
export function relabelHistoryIfSameTrack<Report extends PositionReport>(
  track: ObservationTrack,
  report: Report,
  sceneBearing: number,
): Report {
  const source = report.source ?? undefined;
  const lastReportAt = track.history.at(-1)?.observed_at ?? -Infinity;
  const newSamples = (report.samples ?? []).filter(({ observed_at }) => observed_at > lastReportAt);
  const isSameSource = [...track.history, ...newSamples].every((sample) => (sample.source ?? source) === source);
  if (isSameSource) return report;

  const history = labelWithSource(track.history, source);
  const samples = labelWithSource(newSamples, source);
  if (!belongToSameTrack(history, [...samples, ...labelWithSource([report], source)], sceneBearing)) return report;
  track.history = history;
  return { ...report, samples };
}

const labelWithSource = (samples: readonly ObservationSample[], source: string | undefined): ObservationSample[] =>
  samples.map((sample) => ({ ...sample, source }));

/**
 * Whether new reports lie on the track of the earlier ones. A single one beside it is ignored as a possible error. Only
 * several that form a track of their own count.
 */
function belongToSameTrack(
  history: readonly ObservationSample[],
  newReports: readonly ObservationSample[],
  sceneBearing: number,
): boolean {
  const { entries } = filteredTrack({ history: [...history, ...newReports] }, sceneBearing);
  const acceptedEntries = entries.slice(history.length).filter((entry) => !entry.rejected);
  const isNewTrackAccepted = acceptedEntries.some(({ reacquired }) => reacquired);
  if (acceptedEntries.length > 0) return !isNewTrackAccepted;
  const formTrackOfTheirOwn = filteredTrack({ history: newReports }, sceneBearing).accepted.length > 1;
  return !formTrackOfTheirOwn;
}
