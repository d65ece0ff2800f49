import { readInternationalWeek } from '../../../data/lib/flight-tables';
import { AIRLINES, instantIn, PLACES } from '../places';
import { clockSeconds, DAY, dateAt, HOUR, MINUTE, midnightOf, nextDate, weekdayOf } from '../taipei';
import { CARGO_SERVICES } from './cargo-services';
import { domesticServices } from './domestic-services';
import { cargoServicesAddedSinceTimetable, servicesAddedSinceTimetable } from './newer-services';
import { passengerServices } from './recorded-boards';
import { isTaiwan } from './round-trips';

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

/**
 * Seconds after midnight at which a traffic day begins. No aircraft moves on a runway at that time of the night, so
 * each day can be planned without the others.
 */
export const DAY_STARTS = 3.5 * HOUR;

/** Returns the date of the traffic day to which a time (Unix seconds) belongs. */
export const trafficDateAt = (seconds: number): string => dateAt(seconds - DAY_STARTS);

const MAX_FLIGHT_S = 20 * HOUR;

/** Returns all scheduled flights of a traffic day from, to or within Taiwan, in the order of their times in Taiwan. */
export function servicesOf(date: string): readonly Service[] {
  let services = timetables.get(date);
  if (!services) {
    services = [
      ...passengerServices(
        [...internationalServices(date), ...servicesAddedSinceTimetable(date, DAY_STARTS)],
        date,
        DAY_STARTS,
      ),
      ...cargoServicesAddedSinceTimetable(date, DAY_STARTS),
      ...domesticServices(date),
      ...cargoServices(date),
    ].sort((left, right) => timeInTaiwan(left) - timeInTaiwan(right) || (left.code < right.code ? -1 : 1));
    timetables.set(date, services);
    for (const old of timetables.keys()) if (timetables.size > KEPT_DAYS) timetables.delete(old);
  }
  return services;
}

const KEPT_DAYS = 20;
const timetables = new Map<string, readonly Service[]>();

/** Returns when a flight departs in Taiwan. If it comes from abroad, returns when it arrives in Taiwan. */
const timeInTaiwan = (service: Service): number => (isTaiwan(service.from) ? service.departs : service.arrives);

type Entry = {
  code: string;
  from: string;
  to: string;
  departure: number;
  /** Local time of the arrival at the destination, in seconds after midnight of the day of departure. */
  arrival: number;
  days: string;
  terminal?: string;
  partners: string[];
};

const entries: readonly Entry[] = readInternationalWeek()
  .filter(({ from, to }) => PLACES.has(from) && PLACES.has(to))
  .map((row) => ({
    ...row,
    departure: clockSeconds(row.departure),
    arrival: clockSeconds(row.arrival) + (row.arrival.endsWith('+1') ? DAY : 0),
    partners: row.partners ?? [],
  }));

function internationalServices(date: string): Service[] {
  const found: Service[] = [];
  const start = midnightOf(date) + DAY_STARTS;
  // a flight that lands today may have departed up to two dates earlier, because of the time zones
  for (const day of [-2, -1, 0, 1].map((offset) => nextDate(date, offset))) {
    const weekday = weekdayOf(day);
    const flying = entries.filter(({ days }) => days[weekday] !== '.');
    for (const entry of mergeCodeshares(flying)) {
      let departs = instantIn(PLACES.get(entry.from)!.zone, day, entry.departure);
      let arrives = instantIn(PLACES.get(entry.to)!.zone, day, entry.arrival);
      const outbound = isTaiwan(entry.from);
      const local = outbound ? departs : arrives;
      // A few entries of the timetable lack the mark for an arrival on the next day, or have it by mistake. This
      // corrects the time at the foreign airport.
      const missingDayS = arrives < departs ? -DAY : arrives > departs + MAX_FLIGHT_S ? DAY : 0;
      if (outbound) arrives -= missingDayS;
      else departs += missingDayS;
      const airline = AIRLINES.get(entry.code.slice(0, 2));
      if (!airline || local < start || local >= start + DAY) continue;
      found.push({
        code: entry.code,
        airline: airline.iata,
        callsign: `${airline.icao}${Number.parseInt(entry.code.slice(2), 10)}`,
        partners: entry.partners,
        from: entry.from,
        to: entry.to,
        departs,
        arrives,
        ...(entry.terminal && { terminal: entry.terminal }),
        kind: 'international',
      });
    }
  }
  return found;
}

const OWN_FLIGHTS_BELOW = 1000; // higher flight numbers are mostly used to sell flights of other airlines

/**
 * Merges codeshares: the timetable lists a flight once for each airline that sells it. Entries with the same route and
 * times are one flight, operated by the airline with the lowest number. But two numbers below `OWN_FLIGHTS_BELOW` are
 * two different flights.
 */
function mergeCodeshares(entries: readonly Entry[]): Entry[] {
  const groups = new Map<string, Entry[]>();
  for (const entry of entries) {
    const key = [entry.from, entry.to, entry.departure, entry.arrival].join(' ');
    const group = groups.get(key);
    if (group) group.push(entry);
    else groups.set(key, [entry]);
  }
  return [...groups.values()].flatMap((group) => {
    const [first, ...others] = group.sort((left, right) => numberOf(left.code) - numberOf(right.code));
    const ownFlights = others.filter(({ code }) => numberOf(code) < OWN_FLIGHTS_BELOW && code !== first.code);
    const soldCodes = others.filter((entry) => !ownFlights.includes(entry)).map(({ code }) => code);
    const partners = [...new Set([...first.partners, ...soldCodes])].filter((code) => code !== first.code);
    return [{ ...first, partners }, ...ownFlights];
  });
}

const numberOf = (code: string): number => Number.parseInt(code.slice(2), 10);

function cargoServices(date: string): Service[] {
  const weekday = weekdayOf(date);
  return CARGO_SERVICES.flatMap(([code, from, to, clock, hours, days]) => {
    if (days && !days.includes(String(weekday + 1))) return [];
    const airline = AIRLINES.get(code.slice(0, 2))!;
    const seconds = clockSeconds(clock);
    const local = midnightOf(date) + seconds + (seconds < DAY_STARTS ? DAY : 0);
    const inbound = to === 'TPE';
    return [
      {
        code,
        airline: airline.iata,
        callsign: `${airline.icao}${numberOf(code)}`,
        partners: [],
        from,
        to,
        departs: inbound ? local - hours * HOUR : local,
        arrives: inbound ? local : local + hours * HOUR + 5 * MINUTE,
        kind: 'cargo',
      } satisfies Service,
    ];
  });
}
