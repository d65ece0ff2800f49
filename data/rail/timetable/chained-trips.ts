import type { DayKind } from '../calendar';
import { type RailPattern, railNetwork } from '../network';
import { publishedTimes, type StationTimes } from './published';
import { type Call, findPattern, metroTrip } from './trip';

// A departure can belong to a train from the previous station if it is at most this much earlier or later than the
// running time predicts. Local trains can be late, because they let express trains pass.
const MAX_EARLY_MIN = 1;
const MAX_LATE_MIN = 8;
const MAX_SKIPPED_STATIONS = 4; // maximum number of stations that a rush-hour train skips in a row
const SAVED_PER_SKIPPED_STOP_MIN = 2;

/** One train's departures: index of the station in the pattern, and minute of the day. */
type Chain = { stationIndex: number; minute: number }[];

/**
 * Builds the Airport MRT's trips. The operator publishes only the departures of each station, so each train is followed
 * from station to station by its running times.
 */
export function buildAirportMrtTrips(day: DayKind) {
  const patterns = railNetwork().patterns.filter(({ system }) => system === 'TYMC');
  const groups = new Map<string, StationTimes[]>();
  for (const times of publishedTimes().stationTimes.filter(({ days }) => days.includes(day))) {
    const key = `${times.direction} ${times.service} ${times.to}`;
    groups.set(key, [...(groups.get(key) ?? []), times]);
  }
  return [...groups.values()].flatMap((group) => {
    const { direction, service, to } = group[0];
    const candidates = patterns.filter((pattern) => pattern.direction === direction && pattern.service === service);
    const longest = candidates.reduce((best, pattern) =>
      pattern.stations.length > best.stations.length ? pattern : best,
    );
    // Some expresses are listed with the line's terminus as destination, but turn back one station earlier.
    const end = longest.stations.includes(to) ? to : longest.stations[longest.stations.length - 1];
    return chainDepartures(longest, group).map((chain) => {
      const calls: Call[] = chain.map(({ stationIndex, minute }) => ({
        station: longest.stations[stationIndex],
        departure: minute * 60,
        basis: 'published',
      }));
      // A train without a departure further along the line ends at the next station.
      const last = longest.stations[Math.min(chain[chain.length - 1].stationIndex + 1, longest.stations.indexOf(end))];
      calls.push({ station: last, departure: null, basis: 'published' });
      return metroTrip(
        findPattern(
          candidates,
          calls.map(({ station }) => station),
        ),
        calls,
      );
    });
  });
}

function chainDepartures(pattern: RailPattern, group: readonly StationTimes[]): Chain[] {
  const chains: Chain[] = [];
  const runMin = (from: number, to: number) =>
    pattern.hops.slice(from, to).reduce((sum, hop) => sum + hop.runS, 0) / 60;
  pattern.stations.forEach((station, stationIndex) => {
    const minutes = group.filter((times) => times.station === station).flatMap((times) => times.minutes);
    const pairs = chains.flatMap((chain) => {
      const last = chain[chain.length - 1];
      const skipped = stationIndex - last.stationIndex - 1;
      if (skipped > MAX_SKIPPED_STATIONS) return [];
      const expected = last.minute + runMin(last.stationIndex, stationIndex);
      const earliest = Math.max(expected - MAX_EARLY_MIN - skipped * SAVED_PER_SKIPPED_STOP_MIN, last.minute + 1);
      return minutes.flatMap((minute, index) =>
        minute >= earliest && minute <= expected + MAX_LATE_MIN
          ? [{ chain, index, skipped, deviation: Math.abs(minute - expected) }]
          : [],
      );
    });
    // Trains that called at the previous station are matched first, then those with the smallest difference.
    pairs.sort((left, right) => Math.sign(left.skipped) - Math.sign(right.skipped) || left.deviation - right.deviation);
    const matched = new Set<number>();
    for (const { chain, index } of pairs) {
      if (matched.has(index) || chain[chain.length - 1].stationIndex === stationIndex) continue;
      chain.push({ stationIndex, minute: minutes[index] });
      matched.add(index);
    }
    for (const [index, minute] of minutes.entries()) if (!matched.has(index)) chains.push([{ stationIndex, minute }]);
  });
  return chains;
}
