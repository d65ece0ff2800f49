import { isSameFlight } from '../../flights/boards';
import type { SchedulePayload, ScheduleRow } from '../../flights/schedule-payload';
import { type ParkedDepartureRow, parkedDepartureRows } from '../../ground/services/turnaround';
import type { SlicedBuild } from '../../scene/blocks/geometry/sliced-build';
import { type BoardingNotice, freshBoardingNotices, noticeKeyOf } from '../boarding/notices';

/** A departure that needs a stand. */
export type StandEntry = (BoardingNotice | ParkedDepartureRow) & {
  /** Further keys by which the departure's state can be looked up. */
  otherKeys?: readonly string[];
};
type FlightWithKey = ScheduleRow & { key: string; aliases?: string[] };

const isOfficial = ({ official }: StandEntry) => Number(official);

/**
 * Returns the departures that need a stand: announced ones first, then by time to departure. `standing` are the flights
 * of the aircraft that are parked already.
 */
export function* findStandEntriesInSlices(
  schedule: SchedulePayload | undefined,
  now: number,
  standing: readonly FlightWithKey[],
): SlicedBuild<StandEntry[]> {
  const rows = parkedDepartureRows(schedule, now, standing);
  yield;
  const { boards } = freshBoardingNotices(schedule, now);
  yield;
  const entries = new Map<string, StandEntry>();
  for (const entry of [...rows, ...boards]) {
    if (!entry.code) continue; // without a code, a reported aircraft could not be matched to it
    if (schedule?.airport === 'RCSS') addSongshanEntry(entries, entry, standing);
    else entries.set(entry.key, mergeEntries(entries.get(entry.key), entry));
  }
  return [...entries.values()].sort(
    (left, right) => isOfficial(right) - isOfficial(left) || Math.abs(left.seconds) - Math.abs(right.seconds),
  );
}

/**
 * Merges the boarding notice of a flight into its schedule row. The time to departure stays that of the row, because
 * the notice may only know the planned time.
 */
const mergeEntries = (row: StandEntry | undefined, entry: StandEntry): StandEntry => ({
  ...row,
  ...entry,
  seconds: row?.seconds ?? entry.seconds,
});

/**
 * Songshan's boarding notices have other keys than the schedule rows of the same flights. The flight keeps one key,
 * that of its notice, from before boarding until after its departure. Otherwise its aircraft would be replaced.
 */
function addSongshanEntry(
  entries: Map<string, StandEntry>,
  entry: StandEntry,
  standing: readonly FlightWithKey[],
): void {
  const matchesEntry = (other: FlightWithKey) => isSameDeparture(other, entry);
  const knownEntry = [...entries.values()].find(matchesEntry);
  const key = knownEntry?.key ?? standing.find(matchesEntry)?.key ?? noticeKeyOf(entry);
  const otherKeys = [...new Set([...(knownEntry?.otherKeys ?? []), entry.key])];
  entries.set(key, { ...mergeEntries(knownEntry, entry), key, otherKeys });
}

const isSameDeparture = (a: FlightWithKey, b: FlightWithKey): boolean =>
  Boolean(a.scheduled) && a.scheduled === b.scheduled && isSameFlight(a, b);
