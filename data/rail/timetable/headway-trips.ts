import type { DayKind } from '../calendar';
import { patternOf, type RailPattern } from '../network';
import { type Headways, publishedTimes } from './published';
import { type Call, createMetroTrip, RUNNING } from './trip';

/** Returns the published headways of a pattern on a kind of day. Undefined for patterns with a timetable. */
export const headwaysOf = (patternId: string, day: DayKind): Headways | undefined =>
  publishedTimes().headways.find(({ pattern, days }) => pattern === patternId && days.includes(day));

/**
 * Estimates trips for lines that publish only headways. Between the first and the last train, all run at the mean of
 * the shortest and the longest headway.
 */
export function estimateHeadwayTrips(system: string, day: DayKind) {
  return publishedTimes()
    .headways.filter(({ pattern, days }) => pattern.startsWith(system) && days.includes(day))
    .flatMap((headways) => {
      const pattern = patternOf(headways.pattern);
      return callsByTrip(pattern, headways).map((calls) => createMetroTrip(pattern, calls));
    });
}

/** Returns the stops of each trip of a day, from the first train to the last. */
function callsByTrip(
  pattern: RailPattern,
  { periods, first: firstDepartures, last: lastDepartures }: Headways,
): Call[][] {
  const secondsFromTerminus = [0];
  for (const { runS, stopS } of pattern.hops) {
    secondsFromTerminus.push(secondsFromTerminus.at(-1)! + runS + (stopS || RUNNING[pattern.system].dwellS));
  }
  const headwayAt = (seconds: number) => {
    const { shortest, longest } = periods.findLast(({ from }) => from * 60 <= seconds) ?? periods[0];
    return ((shortest + longest) / 2) * 60;
  };
  const opening = (firstDepartures[0] ?? periods[0].from) * 60;
  const closing = (lastDepartures[0] ?? periods[periods.length - 1].to) * 60;
  const lastCall: Call = { station: pattern.stations.at(-1)!, departure: null, basis: 'estimated' };
  const callsOfTrainAt = (start: number): Call[] =>
    firstDepartures.map((_, index) => ({
      station: pattern.stations[index],
      departure: start + secondsFromTerminus[index],
      basis: 'estimated',
    }));

  // In the morning, the first trains start at stations all along the line. They are computed as trains that left the
  // terminus before `opening`. Then the stops are removed at which they would be earlier than the first published
  // departure.
  const trips: Call[][] = [];
  const secondsToLastDeparture = secondsFromTerminus.at(-2)!;
  const trainsOnLineAtOpening = Math.floor(secondsToLastDeparture / headwayAt(opening));
  const firstStart = opening - trainsOnLineAtOpening * headwayAt(opening);
  // The last train leaves at `closing` and is added below. No other train starts less than half a headway before it.
  for (let start = firstStart; start < closing - headwayAt(start) / 2; start += headwayAt(start)) {
    const calls = callsOfTrainAt(start);
    const callsInService = dropCallsBeforeFirstDeparture(calls, firstDepartures);
    if (callsInService.length === 0) continue;
    trips.push([...(start < opening ? callsInService : calls), lastCall]);
  }
  // The last train has published departure times, because it waits for connections from other lines.
  const callsOfLastTrain = callsOfTrainAt(closing).map((call, index): Call => {
    const minute = lastDepartures[index];
    return minute === null ? call : { ...call, departure: minute * 60, basis: 'published' };
  });
  return [...trips, [...callsOfLastTrain, lastCall]];
}

/**
 * Removes the start of a trip that runs too early: all stops up to the last one that is before the first departure
 * published for its station.
 */
function dropCallsBeforeFirstDeparture(calls: readonly Call[], firstDepartureMinutes: Headways['first']): Call[] {
  const isBeforeFirstDeparture = ({ departure }: Call, index: number) =>
    Number(departure) < (firstDepartureMinutes[index] ?? 0) * 60;
  return calls.slice(calls.findLastIndex(isBeforeFirstDeparture) + 1);
}
