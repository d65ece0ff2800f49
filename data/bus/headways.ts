import { memoize } from '../lib/once';
import { type BusLine, callingLinesOf, isCoach } from './lines';

// No bus timetable is known. All that follows is a rule of ours, and every answer that rests on it says so.

const HEADWAY_MIN = { route: 30, variant: 90, taipei: 20 };
// From which hour on only one bus in so many runs. In the small hours only the coaches between cities do.
const THINNING = [
  { fromHour: 0, every: 4, coachesOnly: true },
  { fromHour: 5, every: 2 },
  { fromHour: 7, every: 1 },
  { fromHour: 22, every: 2 },
];

/** 1623A, 69繞 and 500延 are variants of 1623, 69 and 500, where those call too. */
const isVariant = (line: BusLine, all: readonly BusLine[]): boolean =>
  all.some(({ name }) => name !== line.name && line.name.startsWith(name) && !/\d/.test(line.name[name.length]));

export const headwayMinutesOf = memoize((line: BusLine): number => {
  if (isVariant(line, callingLinesOf(line.airport))) return HEADWAY_MIN.variant;
  return line.airport === 'RCSS' && !isCoach(line) ? HEADWAY_MIN.taipei : HEADWAY_MIN.route;
});

/** When a line's buses reach its first stop at the airport, in seconds after midnight; the same on every day. */
export const airportTimesOf = memoize((line: BusLine): number[] => {
  const headwayS = headwayMinutesOf(line) * 60;
  // The lines of one headway take turns, so that they do not all come at once.
  const alike = callingLinesOf(line.airport).filter((other) => headwayMinutesOf(other) * 60 === headwayS);
  const turn = alike.indexOf(line);
  const firstS = Math.round((headwayS * (turn + 0.5)) / alike.length);
  return Array.from({ length: 86_400 / headwayS }, (_, count) => firstS + count * headwayS).filter((seconds, count) => {
    const { every, coachesOnly } = THINNING.findLast(({ fromHour }) => fromHour * 3600 <= seconds) ?? THINNING[0];
    return (count + turn) % every === 0 && (!coachesOnly || isCoach(line));
  });
});
