import { dateAt, midnightOf, nextDate } from '../../../host/world/taipei';
import { memoize } from '../../lib/once';
import { type DayKind, kindByNextDay, kindByWeekday } from '../calendar';
import { type RailPattern, type RailSystem, stationOf } from '../network';
import { chainedTrips } from './chained-trips';
import { headwayTrips } from './headway-trips';
import { kaohsiungTrips, railwayTrips, taipeiTrips } from './listed-trips';
import type { Trip } from './trip';

/** A trip on one service day. Its times in Unix seconds are `midnight` plus those of its stops. */
export type Run = { id: string; date: string; midnight: number; trip: Trip };

/** A run's call at a station: `at` is its place among the trip's stops, the times are Unix seconds. */
export type Departure = Run & { at: number; arrival: number; departure: number };

const SYSTEMS: Record<RailSystem, { kindOf(date: string): DayKind; trips(day: DayKind): Trip[] }> = {
  TYMC: { kindOf: kindByWeekday, trips: (day) => numbered(chainedTrips(day)) },
  TRTC: { kindOf: kindByWeekday, trips: (day) => numbered([...taipeiTrips(day), ...headwayTrips('TRTC', day)]) },
  TMRT: { kindOf: kindByWeekday, trips: (day) => numbered(headwayTrips('TMRT', day)) },
  KRTC: { kindOf: kindByNextDay, trips: (day) => numbered(kaohsiungTrips('KRTC', day)) },
  KLRT: { kindOf: kindByNextDay, trips: (day) => numbered(kaohsiungTrips('KLRT', day)) },
  NTMC: { kindOf: kindByWeekday, trips: () => [] }, // its published times lack a terminus, and no scene shows it
  THSR: { kindOf: () => 'weekday', trips: () => railwayTrips('THSR') },
  TRA: { kindOf: () => 'weekday', trips: () => railwayTrips('TRA') },
};

const timetables = memoize((system: RailSystem) =>
  memoize((day: DayKind) => {
    const trips = SYSTEMS[system].trips(day);
    const calls = new Map<string, { trip: Trip; at: number }[]>();
    for (const trip of trips) {
      for (const [at, { station }] of trip.stops.slice(0, -1).entries()) {
        if (!calls.has(station)) calls.set(station, []);
        calls.get(station)?.push({ trip, at });
      }
    }
    const departureOf = ({ trip, at }: { trip: Trip; at: number }) => trip.stops[at].departure;
    for (const own of calls.values()) own.sort((left, right) => departureOf(left) - departureOf(right));
    return { trips, calls };
  }),
);

/** Which of its timetables an operator runs on a date such as 2026-12-23. */
export const dayKindOf = (system: RailSystem, date: string): DayKind => SYSTEMS[system].kindOf(date);

export const tripsOfKind = (system: RailSystem, day: DayKind): readonly Trip[] => timetables(system)(day).trips;

/** The trips of a service day, which ends some time after midnight. */
export const tripsOf = (system: RailSystem, date: string): readonly Trip[] =>
  tripsOfKind(system, dayKindOf(system, date));

const runOf = (trip: Trip, date: string, midnight = midnightOf(date)): Run => ({
  id: `${trip.id}-${date.replaceAll('-', '')}`,
  date,
  midnight,
  trip,
});

/** The service days whose trains can run between two instants. */
export function serviceDaysBetween(from: number, to: number): string[] {
  const dates = [nextDate(dateAt(from), -1)];
  for (const last = dateAt(to); dates[dates.length - 1] < last; ) dates.push(nextDate(dates[dates.length - 1]));
  return dates;
}

/** The trains that are under way or at a platform at any time between two instants. */
export function runsBetween(system: RailSystem, from: number, to = from): Run[] {
  return serviceDaysBetween(from, to).flatMap((date) => {
    const midnight = midnightOf(date);
    return tripsOf(system, date)
      .filter(({ stops }) => midnight + stops[0].arrival <= to && midnight + stops[stops.length - 1].departure > from)
      .map((trip) => runOf(trip, date, midnight));
  });
}

/**
 * The trains that leave a station from one instant to another, the earliest first; with a pattern, only its trains.
 * Who needs a few of them takes one after the other, and the rest is never looked at.
 */
export function* departuresInTurn(
  stationId: string,
  from: number,
  to: number,
  pattern?: RailPattern,
): Generator<Departure, void> {
  const { system } = stationOf(stationId);
  const days = serviceDaysBetween(from, to).map((date) => {
    const midnight = midnightOf(date);
    const calls = timetables(system)(dayKindOf(system, date)).calls.get(stationId) ?? [];
    const first = calls.findIndex(({ trip, at }) => midnight + trip.stops[at].departure >= from);
    return { date, midnight, calls, next: first < 0 ? calls.length : first };
  });
  for (;;) {
    let departure = Number.POSITIVE_INFINITY;
    let day = days[0];
    for (const one of days) {
      if (one.next === one.calls.length) continue;
      const { trip, at } = one.calls[one.next];
      const leaves = one.midnight + trip.stops[at].departure;
      if (leaves < departure) [departure, day] = [leaves, one];
    }
    if (departure > to) return;
    const { trip, at } = day.calls[day.next++];
    if (pattern && trip.pattern !== pattern) continue;
    const { date, midnight } = day;
    yield { ...runOf(trip, date, midnight), at, arrival: midnight + trip.stops[at].arrival, departure };
  }
}

export const departuresAt = (stationId: string, from: number, to: number): Departure[] => [
  ...departuresInTurn(stationId, from, to),
];

export const destinationOf = (trip: Trip): string => trip.stops[trip.stops.length - 1].station;

/** Metro trains have no public numbers: they are counted through the day, line by line. */
function numbered(trips: Omit<Trip, 'id'>[]): Trip[] {
  const counts = new Map<string, number>();
  return trips
    .toSorted((left, right) => left.stops[0].departure - right.stops[0].departure)
    .map((trip) => {
      const count = (counts.get(trip.line) ?? 0) + 1;
      counts.set(trip.line, count);
      return { ...trip, id: `${trip.system}-${trip.line}-${count}`, number: String(count) };
    });
}
