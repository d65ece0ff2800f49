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

const officialRank = ({ official }: StandEntry) => Number(official);

/**
 * Returns the departures that need a stand. Those whose boarding the airport has announced come first, then those with
 * the least time to their departure. `parkedFlights` contains the flights whose aircraft are parked already.
 */
export function* findStandEntriesInSlices(
  schedule: SchedulePayload | undefined,
  now: number,
  parkedFlights: readonly FlightWithKey[],
): SlicedBuild<StandEntry[]> {
  const rows = parkedDepartureRows(schedule, now, parkedFlights);
  yield;
  const { boards } = freshBoardingNotices(schedule, now);
  yield;
  const entries = new Map<string, StandEntry>();
  for (const entry of [...rows, ...boards]) {
    // without a flight code, the departure could not be recognised when its aircraft is reported
    if (!entry.code) continue;
    if (schedule?.airport === 'RCSS') addSongshanEntry(entries, entry, parkedFlights);
    else entries.set(entry.key, mergeEntries(entries.get(entry.key), entry));
  }
  return [...entries.values()].sort(
    (left, right) => officialRank(right) - officialRank(left) || Math.abs(left.seconds) - Math.abs(right.seconds),
  );
}

/**
 * Merges the boarding notice of a flight into its schedule row. The time to the departure is taken from the row,
 * because the notice may only know the planned time.
 */
const mergeEntries = (row: StandEntry | undefined, entry: StandEntry): StandEntry => ({
  ...row,
  ...entry,
  seconds: row?.seconds ?? entry.seconds,
});

/**
 * Adds a departure at Songshan. There, a boarding notice has another key than the schedule row of the same flight. The
 * flight must keep one key from before its boarding until after its departure, because otherwise its aircraft would be
 * replaced. That is the key of the notice.
 */
function addSongshanEntry(
  entries: Map<string, StandEntry>,
  entry: StandEntry,
  parkedFlights: readonly FlightWithKey[],
): void {
  const matchesEntry = (other: FlightWithKey) => isSameDeparture(other, entry);
  const knownEntry = [...entries.values()].find(matchesEntry);
  const key = knownEntry?.key ?? parkedFlights.find(matchesEntry)?.key ?? noticeKeyOf(entry);
  const otherKeys = [...new Set([...(knownEntry?.otherKeys ?? []), entry.key])];
  entries.set(key, { ...mergeEntries(knownEntry, entry), key, otherKeys });
}

const isSameDeparture = (a: FlightWithKey, b: FlightWithKey): boolean =>
  Boolean(a.scheduled) && a.scheduled === b.scheduled && isSameFlight(a, b);
