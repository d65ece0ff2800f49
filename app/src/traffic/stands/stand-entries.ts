import { isSameFlight } from '../../flights/boards';
import type { SchedulePayload, ScheduleRow } from '../../flights/schedule-payload';
import { type ParkedDepartureRow, parkedDepartureRows } from '../../ground/services/turnaround';
import type { SlicedBuild } from '../../scene/blocks/geometry/sliced-build';
import { type BoardingNotice, freshBoardingNotices, noticeKeyOf } from '../boarding/notices';

/** A departure that gets an aircraft at a stand, or the reason why not. */
export type StandEntry = (BoardingNotice | ParkedDepartureRow) & {
  /** Under which others may ask for it as well. */
  otherKeys?: readonly string[];
};
type Known = ScheduleRow & { key: string; aliases?: string[] };

const isOfficial = ({ official }: StandEntry) => Number(official);

/**
 * The departures that prepare to leave, the most certain and nearest first. `standing` are the flights of the
 * aircraft that stand there already.
 */
export function* findStandEntriesInSlices(
  schedule: SchedulePayload | undefined,
  now: number,
  standing: readonly Known[],
): SlicedBuild<StandEntry[]> {
  const rows = parkedDepartureRows(schedule, now, standing);
  yield;
  const { boards } = freshBoardingNotices(schedule, now);
  yield;
  const entries = new Map<string, StandEntry>();
  for (const entry of [...rows, ...boards]) {
    if (!entry.code) continue; // it could not be told from an aircraft that is reported
    if (schedule?.airport === 'RCSS') addOnce(entries, entry, standing);
    else entries.set(entry.key, joined(entries.get(entry.key), entry));
  }
  return [...entries.values()].sort(
    (left, right) => isOfficial(right) - isOfficial(left) || Math.abs(left.seconds) - Math.abs(right.seconds),
  );
}

/** A row and its call. The call may go by the planned time: the aircraft leaves when the row says. */
const joined = (row: StandEntry | undefined, entry: StandEntry): StandEntry => ({
  ...row,
  ...entry,
  seconds: row?.seconds ?? entry.seconds,
});

/**
 * Songshan calls a flight by another key than its row has. Both are one aircraft, from before the call until long
 * after it: it has the call's key, whenever it came.
 */
function addOnce(entries: Map<string, StandEntry>, entry: StandEntry, standing: readonly Known[]): void {
  const isThis = (other: Known) => isSameDeparture(other, entry);
  const earlier = [...entries.values()].find(isThis);
  const key = earlier?.key ?? standing.find(isThis)?.key ?? noticeKeyOf(entry);
  const otherKeys = [...new Set([...(earlier?.otherKeys ?? []), entry.key])];
  entries.set(key, { ...joined(earlier, entry), key, otherKeys });
}

const isSameDeparture = (a: Known, b: Known): boolean =>
  Boolean(a.scheduled) && a.scheduled === b.scheduled && isSameFlight(a, b);
