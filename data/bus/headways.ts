import { memoize } from '../lib/once';
import { type BusLine, isCoach, linesServingAirport } from './lines';

// There is no data on bus timetables. All times here are estimated by simple rules, and the server's responses mark
// them as estimates.

const HEADWAY_MIN = { route: 30, variant: 90, taipei: 20 };
// From `fromHour` on, the headway is `every` times the normal one. Between midnight and 5:00, only coaches run.
const SERVICE_LEVELS = [
  { fromHour: 0, every: 4, coachesOnly: true },
  { fromHour: 5, every: 2 },
  { fromHour: 7, every: 1 },
  { fromHour: 22, every: 2 },
];

/**
 * Whether the line is a variant of another line at the airport: 1623A, 69繞 and 500延 are variants of 1623, 69 and 500.
 */
const isVariant = (line: BusLine, all: readonly BusLine[]): boolean =>
  all.some(({ name }) => name !== line.name && line.name.startsWith(name) && !/\d/.test(line.name[name.length]));

export const headwayMinutesOf = memoize((line: BusLine): number => {
  if (isVariant(line, linesServingAirport(line.airport))) return HEADWAY_MIN.variant;
  return line.airport === 'RCSS' && !isCoach(line) ? HEADWAY_MIN.taipei : HEADWAY_MIN.route;
});

/**
 * The times at which a line's buses reach its first stop at the airport, in seconds after midnight. They are the same
 * every day.
 */
export const airportTimesOf = memoize((line: BusLine): number[] => {
  const headwayS = headwayMinutesOf(line) * 60;
  // Lines with the same headway are staggered, so that their buses do not arrive at the same time.
  const linesWithSameHeadway = linesServingAirport(line.airport).filter(
    (other) => headwayMinutesOf(other) * 60 === headwayS,
  );
  const lineIndex = linesWithSameHeadway.indexOf(line);
  const firstS = Math.round((headwayS * (lineIndex + 0.5)) / linesWithSameHeadway.length);
  const busesPerDay = 86_400 / headwayS;
  const times = Array.from({ length: busesPerDay }, (_, busIndex) => firstS + busIndex * headwayS);
  return times.filter((seconds, busIndex) => {
    const { every, coachesOnly } =
      SERVICE_LEVELS.findLast(({ fromHour }) => fromHour * 3600 <= seconds) ?? SERVICE_LEVELS[0];
    return (busIndex + lineIndex) % every === 0 && (!coachesOnly || isCoach(line));
  });
});
