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
  const { boards: notices } = freshBoardingNotices(schedule, now);
  yield;
  const entries = new Map<string, StandEntry>();
  for (const entry of [...rows, ...notices]) {
    // without a flight code, the departure could not be recognised when its aircraft is reported
    if (!entry.code) continue;
    if (schedule?.airport === 'RCSS') addSongshanEntry(entries, entry, parkedFlights);
    else entries.set(entry.key, mergeEntries(entries.get(entry.key), entry));
  }
  return [...entries.values()].sort((a, b) => {
    if (a.official !== b.official) return a.official ? -1 : 1;
    return Math.abs(a.seconds) - Math.abs(b.seconds);
  });
}

/**
 * Merges two entries of a flight: its schedule row, which comes first, and its boarding notice. The time to the
 * departure (`seconds`) stays that of the row, because the notice may only know the planned time.
 */
const mergeEntries = (known: StandEntry | undefined, added: StandEntry): StandEntry =>
  known ? { ...known, ...added, seconds: known.seconds } : added;

/**
 * Adds a departure at Songshan. There, a boarding notice has another key than the schedule row of the same flight. The
 * flight must keep one key from before its boarding until after its departure, because otherwise its aircraft would be
 * replaced. Its other key is added to `otherKeys`.
 */
function addSongshanEntry(
  entries: Map<string, StandEntry>,
  entry: StandEntry,
  parkedFlights: readonly FlightWithKey[],
): void {
  const isOfSameFlight = (other: FlightWithKey) => isSameDeparture(other, entry);
  const knownEntry = [...entries.values()].find(isOfSameFlight);
  const parkedFlight = parkedFlights.find(isOfSameFlight);
  const firstKey = knownEntry?.key ?? parkedFlight?.key ?? noticeKeyOf(entry);
  const otherKeys = new Set([...(knownEntry?.otherKeys ?? []), entry.key]);
  entries.set(firstKey, { ...mergeEntries(knownEntry, entry), key: firstKey, otherKeys: [...otherKeys] });
}

const isSameDeparture = (a: FlightWithKey, b: FlightWithKey): boolean =>
  Boolean(a.scheduled) && a.scheduled === b.scheduled && isSameFlight(a, b);
