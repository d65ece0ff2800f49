import { readInternationalWeek } from '../../../data/lib/flight-tables';
import { memoizeLatest } from '../../../data/lib/once';
import { AIRLINES, instantIn, PLACES } from '../places';
import { addDays, DAY, HOUR, MINUTE, secondsAfterMidnight, weekdayOf } from '../taipei';
import { CARGO_SERVICES } from './cargo-services';
import { domesticServices } from './domestic-services';
import { airlineOf, identityOf, numberOf } from './flight-codes';
import { cargoServicesMissingInTimetable, passengerServicesMissingInTimetable } from './newer-services';
import { passengerServices } from './recorded-boards';
import { isTaiwan } from './round-trips';
import { momentInTrafficDay, trafficDayStart } from './traffic-day';

export { DAY_START_CLOCK_S, trafficDateAt } from './traffic-day';

export type Service = {
  /** Flight number with the code of the airline that operates the flight. */
  code: string;
  airline: string;
  callsign: string;
  /** Flight numbers under which other airlines sell the same flight. */
  partners: readonly string[];
  from: string;
  to: string;
  /** Scheduled departure, Unix seconds. `arrives` is the scheduled arrival. */
  departs: number;
  arrives: number;
  terminal?: string;
  /** ICAO code of the aircraft type. Only set if a recorded board contains it. */
  type?: string;
  kind: 'international' | 'domestic' | 'cargo';
};

const KEPT_DAYS = 20;
const MAX_FLIGHT_S = 20 * HOUR;

/** Returns all scheduled flights of a traffic day from, to or within Taiwan, in the order of their times in Taiwan. */
export const servicesOf = memoizeLatest(KEPT_DAYS, (date: string): readonly Service[] => {
  const services = [
    ...passengerServices([...internationalServices(date), ...passengerServicesMissingInTimetable(date)], date),
    ...cargoServicesMissingInTimetable(date),
    ...domesticServices(date),
    ...cargoServices(date),
  ];
  return services.sort(
    (left, right) =>
      departureOrArrivalInTaiwan(left) - departureOrArrivalInTaiwan(right) || (left.code < right.code ? -1 : 1),
  );
});

/** Returns when a flight departs in Taiwan. If it comes from abroad, returns when it arrives in Taiwan. */
const departureOrArrivalInTaiwan = (service: Service): number =>
  isTaiwan(service.from) ? service.departs : service.arrives;

/** An entry of the weekly timetable. Times are local times, in seconds after midnight of the day of departure. */
type TimetableEntry = {
  code: string;
  from: string;
  to: string;
  departure: number;
  arrival: number;
  /** Seven characters from Monday to Sunday. A dot stands for a day without the flight. */
  days: string;
  terminal?: string;
  partners: string[];
};

const TIMETABLE: readonly TimetableEntry[] = readInternationalWeek()
  .filter(({ from, to }) => PLACES.has(from) && PLACES.has(to))
  .map((row) => ({
    ...row,
    departure: secondsAfterMidnight(row.departure),
    arrival: secondsAfterMidnight(row.arrival) + (row.arrival.endsWith('+1') ? DAY : 0),
    partners: row.partners ?? [],
  }));

function internationalServices(date: string): Service[] {
  const dayStart = trafficDayStart(date);
  // A flight that lands in this traffic day may have departed up to two dates earlier, because of the time zones. The
  // last hours of the traffic day are on the next date.
  const departureDates = [-2, -1, 0, 1].map((offset) => addDays(date, offset));
  const services = departureDates.flatMap((departureDate) => {
    const weekday = weekdayOf(departureDate);
    const entriesOfDay = TIMETABLE.filter(({ days }) => days[weekday] !== '.');
    return mergeCodeshares(entriesOfDay)
      .filter(({ code }) => AIRLINES.has(airlineOf(code)))
      .map((flight) => createInternationalService(flight, departureDate));
  });
  return services.filter((service) => {
    const time = departureOrArrivalInTaiwan(service);
    return time >= dayStart && time < dayStart + DAY;
  });
}

function createInternationalService(flight: TimetableEntry, departureDate: string): Service {
  const { code, from, to, terminal, partners } = flight;
  const departs = instantIn(PLACES.get(from)!.zone, departureDate, flight.departure);
  const arrives = instantIn(PLACES.get(to)!.zone, departureDate, flight.arrival);
  const flightS = correctFlightTime(arrives - departs);
  // the time in Taiwan is correct, and the time at the foreign airport follows from it
  const times = isTaiwan(from) ? { departs, arrives: departs + flightS } : { departs: arrives - flightS, arrives };
  return { ...identityOf(code), partners, from, to, ...times, ...(terminal && { terminal }), kind: 'international' };
}

/**
 * Corrects a flight time that is a day too short or too long. A few entries of the timetable lack the mark for an
 * arrival on the next day, or have it by mistake.
 */
function correctFlightTime(flightS: number): number {
  if (flightS < 0) return flightS + DAY;
  return flightS > MAX_FLIGHT_S ? flightS - DAY : flightS;
}

const FIRST_CODESHARE_NUMBER = 1000; // from this number on, airlines mostly sell flights of other airlines

/**
 * Merges codeshares: the timetable lists a flight once for each airline that sells it, with the same route and times.
 */
function mergeCodeshares(entries: readonly TimetableEntry[]): TimetableEntry[] {
  const groups = new Map<string, TimetableEntry[]>();
  for (const entry of entries) {
    const key = [entry.from, entry.to, entry.departure, entry.arrival].join(' ');
    const group = groups.get(key);
    if (group) group.push(entry);
    else groups.set(key, [entry]);
  }
  return [...groups.values()].flatMap(mergeEntriesAtSameTime);
}

/**
 * Merges codeshares into the flight to which they belong. All `entries` have the same route and times. The lowest
 * flight number is that of the operating airline, and numbers from `FIRST_CODESHARE_NUMBER` are its codeshares. Other
 * numbers are separate flights at the same time.
 */
function mergeEntriesAtSameTime(entries: readonly TimetableEntry[]): TimetableEntry[] {
  const [operated, ...others] = entries.toSorted((left, right) => numberOf(left.code) - numberOf(right.code));
  const otherFlights: TimetableEntry[] = [];
  const partners = new Set(operated.partners);
  for (const entry of others) {
    const isCodeshare = numberOf(entry.code) >= FIRST_CODESHARE_NUMBER;
    if (isCodeshare) partners.add(entry.code);
    else if (entry.code !== operated.code) otherFlights.push(entry);
  }
  partners.delete(operated.code);
  return [{ ...operated, partners: [...partners] }, ...otherFlights];
}

// the flight times in `CARGO_SERVICES` are too short by this much for departures from Taoyuan
const DEPARTURE_TIME_CORRECTION_S = 5 * MINUTE;

function cargoServices(date: string): Service[] {
  const weekday = String(weekdayOf(date) + 1);
  return CARGO_SERVICES.flatMap(([code, from, to, clock, flightHours, days]): Service[] => {
    const operatesToday = days === undefined || days.includes(weekday);
    if (!operatesToday) return [];
    const isDeparture = from === 'TPE';
    const flightS = flightHours * HOUR + (isDeparture ? DEPARTURE_TIME_CORRECTION_S : 0);
    const timeAtTaoyuan = momentInTrafficDay(date, secondsAfterMidnight(clock));
    const departs = isDeparture ? timeAtTaoyuan : timeAtTaoyuan - flightS;
    return [{ ...identityOf(code), partners: [], from, to, departs, arrives: departs + flightS, kind: 'cargo' }];
  });
}
