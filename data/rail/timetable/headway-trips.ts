import type { DayKind } from '../calendar';
import { patternOf, type RailPattern } from '../network';
import { type Headways, publishedTimes } from './published';
import { type Call, metroTrip, RUNNING } from './trip';

/** The published headways of a pattern on a kind of day; undefined where it has a timetable. */
export const headwaysOf = (patternId: string, day: DayKind): Headways | undefined =>
  publishedTimes().headways.find(({ pattern, days }) => pattern === patternId && days.includes(day));

/** Trips of the lines without a timetable: at the middle of the published headways, between first and last trains. */
export function headwayTrips(system: string, day: DayKind) {
  return publishedTimes()
    .headways.filter(({ pattern, days }) => pattern.startsWith(system) && days.includes(day))
    .flatMap((headways) => {
      const pattern = patternOf(headways.pattern);
      return callsOfDay(pattern, headways).map((calls) => metroTrip(pattern, calls));
    });
}

function callsOfDay(pattern: RailPattern, { periods, first, last }: Headways): Call[][] {
  const offsets = [0];
  for (const { runS, stopS } of pattern.hops) {
    offsets.push(offsets[offsets.length - 1] + runS + (stopS || RUNNING[pattern.system].dwellS));
  }
  const gapAt = (seconds: number) => {
    const { shortest, longest } = periods.findLast(({ from }) => from * 60 <= seconds) ?? periods[0];
    return ((shortest + longest) / 2) * 60;
  };
  const opening = (first[0] ?? periods[0].from) * 60;
  const closing = (last[0] ?? periods[periods.length - 1].to) * 60;
  const end: Call = { station: pattern.stations[pattern.stations.length - 1], departure: null, basis: 'estimated' };
  const tripFrom = (start: number): Call[] =>
    first.map((_, at) => ({ station: pattern.stations[at], departure: start + offsets[at], basis: 'estimated' }));

  // The first trains set out from all along the line, as if they had left the terminus before it opens.
  const trips: Call[][] = [];
  const lead = Math.floor(offsets[offsets.length - 2] / gapAt(opening)) * gapAt(opening);
  for (let start = opening - lead; start < closing - gapAt(start) / 2; start += gapAt(start)) {
    const calls = tripFrom(start);
    const begins = calls.findLastIndex((call, at) => Number(call.departure) < (first[at] ?? 0) * 60) + 1;
    if (begins < calls.length) trips.push([...calls.slice(start < opening ? begins : 0), end]);
  }
  // The last train waits for the other lines' last trains, and has published times.
  const lastTrain = tripFrom(closing).map((call, at): Call => {
    const minute = last[at];
    return minute === null ? call : { ...call, departure: minute * 60, basis: 'published' };
  });
  return [...trips, [...lastTrain, end]];
}
