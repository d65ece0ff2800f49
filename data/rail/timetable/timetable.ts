import { addDays, dateAt, midnightOf, nextDate } from '../../../host/world/taipei';
import { memoize } from '../../lib/once';
import { type DayKind, dayKindByKaohsiungRule, dayKindByTaipeiRule } from '../calendar';
import { type RailPattern, type RailSystem, stationOf } from '../network';
import { buildAirportMrtTrips } from './chained-trips';
import { estimateHeadwayTrips } from './headway-trips';
import { kaohsiungTrips, railwayTrips, taipeiTrips } from './listed-trips';
import type { Trip } from './trip';

/**
 * One trip on one service day. `midnight` is when that day begins, in Unix seconds. The times of the trip's stops are
 * relative to it.
 */
export type Run = { id: string; date: string; midnight: number; trip: Trip };

/** A train's stop at a station. `stopIndex` is the index in `trip.stops`. Times are Unix seconds. */
export type Departure = Run & { stopIndex: number; arrival: number; departure: number };

const SYSTEMS: Record<RailSystem, { dayKindOf(date: string): DayKind; trips(day: DayKind): Trip[] }> = {
  TYMC: { dayKindOf: dayKindByTaipeiRule, trips: (day) => addTrainNumbers(buildAirportMrtTrips(day)) },
  TRTC: {
    dayKindOf: dayKindByTaipeiRule,
    trips: (day) => addTrainNumbers([...taipeiTrips(day), ...estimateHeadwayTrips('TRTC', day)]),
  },
  TMRT: { dayKindOf: dayKindByTaipeiRule, trips: (day) => addTrainNumbers(estimateHeadwayTrips('TMRT', day)) },
  KRTC: { dayKindOf: dayKindByKaohsiungRule, trips: (day) => addTrainNumbers(kaohsiungTrips('KRTC', day)) },
  KLRT: { dayKindOf: dayKindByKaohsiungRule, trips: (day) => addTrainNumbers(kaohsiungTrips('KLRT', day)) },
  // No trips: the published timetable of this line omits an end station, so the records have no times for the line. No
  // scene shows it.
  NTMC: { dayKindOf: dayKindByTaipeiRule, trips: () => [] },
  THSR: { dayKindOf: () => 'weekday', trips: () => railwayTrips('THSR') },
  TRA: { dayKindOf: () => 'weekday', trips: () => railwayTrips('TRA') },
};

const timetables = memoize((system: RailSystem) =>
  memoize((day: DayKind) => {
    const trips = SYSTEMS[system].trips(day);
    const calls = new Map<string, { trip: Trip; stopIndex: number }[]>();
    for (const trip of trips) {
      for (const [stopIndex, { station }] of trip.stops.slice(0, -1).entries()) {
        if (!calls.has(station)) calls.set(station, []);
        calls.get(station)?.push({ trip, stopIndex });
      }
    }
    const departureOf = ({ trip, stopIndex }: { trip: Trip; stopIndex: number }) => trip.stops[stopIndex].departure;
    for (const stationCalls of calls.values())
      stationCalls.sort((left, right) => departureOf(left) - departureOf(right));
    return { trips, calls };
  }),
);

/** Returns the kind of day whose timetable an operator uses on a date such as "2026-12-23". */
export const dayKindOf = (system: RailSystem, date: string): DayKind => SYSTEMS[system].dayKindOf(date);

export const tripsOnDayKind = (system: RailSystem, day: DayKind): readonly Trip[] => timetables(system)(day).trips;

/** The trips of a service day. The last ones run after midnight. */
export const tripsOnDate = (system: RailSystem, date: string): readonly Trip[] =>
  tripsOnDayKind(system, dayKindOf(system, date));

const createRun = (trip: Trip, date: string, midnight = midnightOf(date)): Run => ({
  id: `${trip.id}-${date.replaceAll('-', '')}`,
  date,
  midnight,
  trip,
});

/**
 * Returns the service days that can have trains between two moments. The first is the day before, because its last
 * trains run after midnight.
 */
export function serviceDaysRunningBetween(from: number, to: number): string[] {
  const dates: string[] = [];
  const lastDate = dateAt(to);
  for (let date = addDays(dateAt(from), -1); date <= lastDate; date = nextDate(date)) dates.push(date);
  return dates;
}

/** Returns the trains that are on their way, or stand at a station, at any time between two moments in Unix seconds. */
export function runsBetween(system: RailSystem, from: number, to = from): Run[] {
  return serviceDaysRunningBetween(from, to).flatMap((date) => {
    const midnight = midnightOf(date);
    return tripsOnDate(system, date)
      .filter(({ stops }) => midnight + stops[0].arrival <= to && midnight + stops[stops.length - 1].departure > from)
      .map((trip) => createRun(trip, date, midnight));
  });
}

/**
 * Yields the departures from a station between two moments, the earliest first. With `pattern`, only of the trains that
 * follow it. This is a generator, because callers often need only the first few.
 */
export function* iterateDepartures(
  stationId: string,
  from: number,
  to: number,
  pattern?: RailPattern,
): Generator<Departure, void> {
  const { system } = stationOf(stationId);
  const days = serviceDaysRunningBetween(from, to).map((date) => {
    const midnight = midnightOf(date);
    const calls = timetables(system)(dayKindOf(system, date)).calls.get(stationId) ?? [];
    const first = calls.findIndex(({ trip, stopIndex }) => midnight + trip.stops[stopIndex].departure >= from);
    return { date, midnight, calls, nextIndex: first < 0 ? calls.length : first };
  });
  for (;;) {
    // The service days overlap after midnight, so the next departure can belong to either of them.
    let departure = Number.POSITIVE_INFINITY;
    let day = days[0];
    for (const candidate of days) {
      if (candidate.nextIndex === candidate.calls.length) continue;
      const { trip, stopIndex } = candidate.calls[candidate.nextIndex];
      const candidateDeparture = candidate.midnight + trip.stops[stopIndex].departure;
      if (candidateDeparture < departure) [departure, day] = [candidateDeparture, candidate];
    }
    if (departure > to) return;
    const { trip, stopIndex } = day.calls[day.nextIndex++];
    if (pattern && trip.pattern !== pattern) continue;
    const { date, midnight } = day;
    yield {
      ...createRun(trip, date, midnight),
      stopIndex,
      arrival: midnight + trip.stops[stopIndex].arrival,
      departure,
    };
  }
}

export const departuresAt = (stationId: string, from: number, to: number): Departure[] => [
  ...iterateDepartures(stationId, from, to),
];

export const destinationOf = (trip: Trip): string => trip.stops[trip.stops.length - 1].station;

/** Numbers metro trains by departure, separately for each line, because they have no public train numbers. */
function addTrainNumbers(trips: Omit<Trip, 'id'>[]): Trip[] {
  const counts = new Map<string, number>();
  return trips
    .toSorted((left, right) => left.stops[0].departure - right.stops[0].departure)
    .map((trip) => {
      const count = (counts.get(trip.line) ?? 0) + 1;
      counts.set(trip.line, count);
      return { ...trip, id: `${trip.system}-${trip.line}-${count}`, number: String(count) };
    });
}
