import type { DayKind } from '../calendar';
import { type RailPattern, railNetwork } from '../network';
import { publishedTimes, type StationTimes } from './published';
import { type Call, metroTrip, patternThrough } from './trip';

// How much sooner and later than its run time a train can leave the next station; a local train waits for the express.
const SOONER_MIN = 1;
const LATER_MIN = 8;
const PASSED_STATIONS = 4; // rush-hour trains pass this many stations in a row at the most
const PASSING_SAVES_MIN = 2;

type Chain = { at: number; minute: number }[];

/** The Airport MRT publishes only each station's departures: this follows every train from one station to the next. */
export function chainedTrips(day: DayKind) {
  const patterns = railNetwork().patterns.filter(({ system }) => system === 'TYMC');
  const groups = new Map<string, StationTimes[]>();
  for (const times of publishedTimes().stationTimes.filter(({ days }) => days.includes(day))) {
    const key = `${times.direction} ${times.service} ${times.to}`;
    groups.set(key, [...(groups.get(key) ?? []), times]);
  }
  return [...groups.values()].flatMap((group) => {
    const { direction, service, to } = group[0];
    const fitting = patterns.filter((pattern) => pattern.direction === direction && pattern.service === service);
    const whole = fitting.reduce((best, pattern) => (pattern.stations.length > best.stations.length ? pattern : best));
    // The long express is listed as bound for the line's end, but turns one station before it.
    const end = whole.stations.includes(to) ? to : whole.stations[whole.stations.length - 1];
    return chainDepartures(whole, group).map((chain) => {
      const calls: Call[] = chain.map(({ at, minute }) => ({
        station: whole.stations[at],
        departure: minute * 60,
        basis: 'published',
      }));
      // A train that is listed nowhere farther on ends at the next station.
      const last = whole.stations[Math.min(chain[chain.length - 1].at + 1, whole.stations.indexOf(end))];
      calls.push({ station: last, departure: null, basis: 'published' });
      return metroTrip(
        patternThrough(
          fitting,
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
  pattern.stations.forEach((station, at) => {
    const minutes = group.filter((times) => times.station === station).flatMap((times) => times.minutes);
    const pairs = chains.flatMap((chain) => {
      const last = chain[chain.length - 1];
      const passed = at - last.at - 1;
      if (passed > PASSED_STATIONS) return [];
      const due = last.minute + runMin(last.at, at);
      const soonest = Math.max(due - SOONER_MIN - passed * PASSING_SAVES_MIN, last.minute + 1);
      return minutes.flatMap((minute, index) =>
        minute >= soonest && minute <= due + LATER_MIN ? [{ chain, index, passed, miss: Math.abs(minute - due) }] : [],
      );
    });
    // Trains that called at the station before have the first choice, and among them the best fit.
    pairs.sort((left, right) => Math.sign(left.passed) - Math.sign(right.passed) || left.miss - right.miss);
    const taken = new Set<number>();
    for (const { chain, index } of pairs) {
      if (taken.has(index) || chain[chain.length - 1].at === at) continue;
      chain.push({ at, minute: minutes[index] });
      taken.add(index);
    }
    for (const [index, minute] of minutes.entries()) if (!taken.has(index)) chains.push([{ at, minute }]);
  });
  return chains;
}
