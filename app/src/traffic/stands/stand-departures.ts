import { isSameFlight } from '../../flights/boards';
import type { SchedulePayload, ScheduleRow } from '../../flights/schedule-payload';
import { type ParkedDepartureRow, parkedDepartureRows } from '../../ground/services/turnaround';
import type { SlicedBuild } from '../../scene/blocks/geometry/sliced-build';
import { type BoardingNotice, freshBoardingNotices, noticeKeyOf } from '../boarding/notices';

/** A departure that needs a stand. */
export type StandDeparture = (BoardingNotice | ParkedDepartureRow) & {
  /** All keys by which the state of this departure can be looked up, if its boarding notice has another key. */
  allKeys?: readonly string[];
};
type FlightWithKey = ScheduleRow & { key: string; aliases?: string[] };

/**
 * Returns the departures that need a stand. Those whose boarding the airport has announced come first, then those with
 * the least time to their departure. `parkedFlights` contains the flights whose aircraft are parked already.
 */
export function* findStandDeparturesInSlices(
  schedule: SchedulePayload | undefined,
  now: number,
  parkedFlights: readonly FlightWithKey[],
): SlicedBuild<StandDeparture[]> {
  const rows = parkedDepartureRows(schedule, now, parkedFlights);
  yield;
  const { boards: notices } = freshBoardingNotices(schedule, now);
  yield;
  const departures = new Map<string, StandDeparture>();
  for (const departure of [...rows, ...notices]) {
    // without a flight code, the departure could not be recognised when its aircraft is reported
    if (!departure.code) continue;
    if (schedule?.airport === 'RCSS') addOrMergeSongshanDeparture(departures, departure, parkedFlights);
    else departures.set(departure.key, mergeDepartures(departures.get(departure.key), departure));
  }
  return [...departures.values()].sort(byPriority);
}

function byPriority(a: StandDeparture, b: StandDeparture): number {
  if (a.official !== b.official) return a.official ? -1 : 1;
  const timeToDeparture = ({ seconds }: StandDeparture) => Math.abs(seconds);
  return timeToDeparture(a) - timeToDeparture(b);
}

/**
 * Merges two entries of a flight: its schedule row, which comes first, and its boarding notice. The time to the
 * departure (`seconds`) stays that of the row, because the notice may only know the planned time.
 */
const mergeDepartures = (known: StandDeparture | undefined, added: StandDeparture): StandDeparture =>
  known ? { ...known, ...added, seconds: known.seconds } : added;

/**
 * Adds a departure at Songshan. There, a boarding notice has another key than the schedule row of the same flight. The
 * flight must keep one key from before its boarding until after its departure, because otherwise its aircraft would be
 * replaced. `allKeys` has this key and all others.
 */
function addOrMergeSongshanDeparture(
  departures: Map<string, StandDeparture>,
  departure: StandDeparture,
  parkedFlights: readonly FlightWithKey[],
): void {
  const isThisDeparture = (other: FlightWithKey) => isSameDeparture(other, departure);
  const knownDeparture = [...departures.values()].find(isThisDeparture);
  const parkedFlight = parkedFlights.find(isThisDeparture);
  const keptKey = knownDeparture?.key ?? parkedFlight?.key ?? noticeKeyOf(departure);
  const allKeys = [...new Set([keptKey, ...(knownDeparture?.allKeys ?? []), departure.key])];
  departures.set(keptKey, { ...mergeDepartures(knownDeparture, departure), key: keptKey, allKeys });
}

const isSameDeparture = (a: FlightWithKey, b: FlightWithKey): boolean =>
  Boolean(a.scheduled) && a.scheduled === b.scheduled && isSameFlight(a, b);
