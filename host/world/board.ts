/*
 * Builds the rows of one airport's board for a calendar date, as they read at a given instant.
 * Each flight of the day yields an entry for every end that lies at the airport; entries scheduled
 * on another date are dropped, and the rest are sorted and turned into rows. Nothing is remembered
 * between calls: remark, estimate, gate and belt are worked out anew from the flight's planned
 * times and the instant. All times are in Unix seconds until they are written out.
 */
import type { ScheduleKind, ScheduleRow } from '../../app/src/flights/schedule-payload';
import type { Flight } from './day-plan';
import { AIRLINES, PLACES, placeByIcao } from './places';
import { chance, seedOf } from './random';
import { dateAt, HOUR, isoMinute, MINUTE } from './taipei';
import type { Service } from './timetable';
import { flightsOnDate } from './world';

/** A flight as one airport's board sees it. */
type BoardFlight = { service: Service; kind: ScheduleKind; flight?: Flight; scheduled: number; seed: number };

type BoardState = Pick<ScheduleRow, 'remark' | 'estimated' | 'actual' | 'completed' | 'cancelled' | 'status_code'>;

/**
 * Smaller delays still move the estimated time, but leave the remark alone.
 */
const DELAY_SHOWN_S = 15 * MINUTE;
const SEEN_AFTER_S = 25; // a board learns this late that an aircraft has left or landed

/** Seconds before the pushback, by kind of route. */
const BOARDING = {
  domestic: { checkIn: 1.5 * HOUR, opens: 22 * MINUTE, lastCall: 8 * MINUTE, closes: 2 * MINUTE },
  international: { checkIn: 3 * HOUR, opens: 38 * MINUTE, lastCall: 13 * MINUTE, closes: 4 * MINUTE },
  cargo: { checkIn: 0, opens: 0, lastCall: 0, closes: 0 },
};

/** The rows of an airport's board for a calendar date, as they read at an instant (Unix seconds). */
export function boardRowsAt(icao: string, date: string, now: number): ScheduleRow[] {
  const place = placeByIcao.get(icao)!;
  // The date is tested per entry, not per flight: one that leaves at 23:30 and lands at 01:00 has
  // its two ends on different dates, and only the matching end may stay.
  return flightsOnDate(date)
    .flatMap((flight) => boardFlights(flight.service, place.iata, flight))
    .filter(({ scheduled }) => dateAt(scheduled) === date)
    .sort((left, right) => left.scheduled - right.scheduled)
    .map((entry) => rowOf(entry, icao, now));
}

/**
 * Without a flight, the entry stands for the bare timetable. The seed depends on the service
 * alone, so counter and belt come out the same whether or not a flight is given.
 */
export function boardFlights(service: Service, iata: string, flight?: Flight): BoardFlight[] {
  const seed = seedOf(service.code, service.from, service.departs);
  const rest = { service, seed, ...(flight && { flight }) };
  return [
    ...(service.from === iata ? [{ ...rest, kind: 'departure' as const, scheduled: service.departs }] : []),
    ...(service.to === iata ? [{ ...rest, kind: 'arrival' as const, scheduled: service.arrives }] : []),
  ];
}

export function rowOf({ service, kind, flight, scheduled, seed }: BoardFlight, icao: string, now: number): ScheduleRow {
  const airline = AIRLINES.get(service.airline)!;
  const other = PLACES.get(kind === 'departure' ? service.to : service.from)!;
  const domestic = service.kind === 'domestic';
  const date = dateAt(scheduled);
  // The date is the scheduled one, so a delay past midnight does not change the id.
  const id = `${icao}-${date}-${kind}-${service.code}-${other.iata}`;
  // The first two characters of a partner's code name its airline. If that airline is unknown, the
  // codeshare keeps its code but carries no names.
  const codeshares = service.partners.flatMap((code) => {
    const partner = AIRLINES.get(code.slice(0, 2));
    return partner
      ? [{ code, airline: partner.name, airline_en: partner.nameEn, airline_code: partner.iata }]
      : [{ code, airline_code: code.slice(0, 2) }];
  });
  // Optional fields are spread in, so they are absent rather than undefined when they don't apply.
  // The arrival time at the destination is the timetable's and ignores delays.
  return {
    service_id: id,
    id,
    airport: icao,
    kind,
    date,
    code: service.code,
    operating_code: service.code,
    aliases: [service.code, ...service.partners],
    codeshares,
    airline: airline.name,
    airline_zh: airline.name,
    airline_en: airline.nameEn,
    airline_code: airline.iata,
    airline_icao: airline.icao,
    operator_iata: airline.iata,
    scheduled: isoMinute(scheduled),
    ...stateAt(kind, scheduled, service, flight, now),
    is_cargo: service.kind === 'cargo',
    other: other.iata,
    other_name: other.name,
    route_place: { airport_name: other.name, iata: other.iata },
    destination_en: other.city,
    route_type: domestic ? 'domestic' : 'international',
    source_feed: `${domestic ? 'DOM' : 'INT'}${kind === 'departure' ? 'DEP' : 'ARR'}`,
    ...placesAt(kind, service, flight, icao, seed, now),
    ...(flight && { model: flight.aircraft.type, models: [flight.aircraft.type] }),
    ...(kind === 'departure' && {
      destination_arrival_verified: true,
      destination_scheduled_arrival: isoMinute(service.arrives),
      destination_time_zone: other.zone,
    }),
  };
}

/** Gate, counter and belt, each from when airports announce it. */
function placesAt(
  kind: ScheduleKind,
  service: Service,
  flight: Flight | undefined,
  icao: string,
  seed: number,
  now: number,
) {
  const call = flight?.[kind];
  // The flight's stand counts only if that end of the flight is at this airport.
  const stand = call?.airport === icao ? call.stand : undefined;
  // The service's own terminal wins over that of the stand; the kind of route is the last resort.
  const terminal = service.terminal ?? stand?.terminal ?? (service.kind === 'domestic' ? 'DOM' : 'INT');
  if (service.kind === 'cargo') return {};
  // A draw of 0.6 gives belt 1 + floor(4.8) = 5 at RCTP and 1 + floor(2.4) = 3 elsewhere.
  const belt = { baggage_claim: String(1 + Math.floor(chance(seed, 21) * (icao === 'RCTP' ? 8 : 4))) };
  if (kind === 'arrival')
    return { terminal: boardTerminal(icao, terminal), ...(flight && flight.landing - now < HOUR / 2 && belt) };
  // The counter is shown at once, but the gate only within five hours of the scheduled departure,
  // even if the flight is late. A stand without a gate sends passengers to the waiting area
  // instead.
  return {
    terminal: boardTerminal(icao, terminal),
    check_in_counter: String(1 + Math.floor(chance(seed, 22) * (icao === 'RCTP' ? 24 : 9))),
    ...(stand && service.departs - now < 5 * HOUR
      ? stand.gate
        ? { gate: stand.gate, boarding_location_type: 'gate' as const }
        : { boarding_location_type: 'lounge' as const, lounge: '候機室', lounge_en: 'waiting area' }
      : {}),
  };
}

/**
 * Two airports show their terminals as they are; at the others, each terminal is reduced to
 * domestic or international.
 */
const boardTerminal = (icao: string, terminal: string): string =>
  icao === 'RCTP' || icao === 'RCSS' ? terminal : /國內|DOM/.test(terminal) ? 'DOM' : 'INT';

function stateAt(
  kind: ScheduleKind,
  scheduled: number,
  service: Service,
  flight: Flight | undefined,
  now: number,
): BoardState {
  if (!flight) return { remark: '依班表SCHEDULED' };
  // This comes before the departure and arrival states, so a cancelled flight never boards or
  // lands on the board. One scheduled for 12:00 reads as on time until 08:00.
  if (flight.cancelled) {
    const known = scheduled - 4 * HOUR;
    return now < known
      ? { remark: '準時ON TIME' }
      : { remark: '取消CANCELLED', cancelled: true, status_code: 'cancelled' };
  }
  return kind === 'departure' ? departureState(scheduled, service, flight, now) : arrivalState(scheduled, flight, now);
}

/**
 * Tests the stages from the latest to the earliest and returns the first that fits, so the order
 * of the conditions is part of the logic. Boarding stages count back from the expected pushback,
 * not from the scheduled time, and thus shift with a delay.
 */
function departureState(scheduled: number, service: Service, flight: Flight, now: number): BoardState {
  // A flight without departure details is taken to leave its stand six minutes before take-off.
  const leaves = flight.departure?.blockTime ?? flight.takeOff - 6 * MINUTE;
  const late = leaves - scheduled;
  const before = leaves - now;
  const { checkIn, opens, lastCall, closes } = BOARDING[service.kind];
  // Take-off ends the departure, not the pushback: a passenger flight that is still taxiing reads
  // as boarding closed.
  if (now >= flight.takeOff + SEEN_AFTER_S)
    return {
      remark: '已飛DEPARTED',
      estimated: isoMinute(leaves),
      actual: isoMinute(flight.takeOff),
      completed: true,
      status_code: 'departed',
    };
  // an airline admits a delay an hour ahead, and first in round minutes
  const known = scheduled - now < HOUR;
  // With more than 25 minutes left, a pushback at 10:43 is announced as 10:45; after that the
  // exact minute is shown.
  const estimate = before > 25 * MINUTE ? Math.round(leaves / (5 * MINUTE)) * 5 * MINUTE : leaves;
  // Rounding may go below the scheduled time: 10:02:20 becomes 10:00, which the maximum lifts back
  // to a schedule of 10:01.
  const estimated = isoMinute(known && late > MINUTE ? Math.max(estimate, scheduled) : scheduled);
  if (before <= closes && service.kind !== 'cargo')
    return { remark: '登機結束BOARDING CLOSED', estimated, status_code: 'boarding_closed' };
  if (before <= lastCall) return { remark: '最後召集FINAL CALL', estimated };
  if (before <= opens) return { remark: '登機中BOARDING', estimated };
  // Boarding takes precedence over the delay. A domestic flight planned for 10:00 that leaves at
  // 10:30 reads as delayed at 10:05, but as boarding from 10:08, 22 minutes before it goes.
  if (known && late >= DELAY_SHOWN_S) return { remark: '延誤DELAYED', estimated };
  if (before <= checkIn) return { remark: '報到CHECK-IN', estimated };
  return { remark: '準時ON TIME', estimated };
}

function arrivalState(scheduled: number, flight: Flight, now: number): BoardState {
  const { landing, takeOff } = flight;
  if (now >= landing + SEEN_AFTER_S)
    return {
      remark: '已到ARRIVED',
      estimated: isoMinute(landing),
      actual: isoMinute(landing),
      completed: true,
      status_code: 'arrived',
    };
  // once it flies, its landing can be reckoned; from afar only to five minutes
  const known = now > takeOff - HOUR;
  // Until an hour before take-off from its origin, even a flight that will be late reads as on
  // time.
  if (!known) return { remark: '準時ON TIME', estimated: isoMinute(scheduled) };
  // Seen at 13:50, a landing at 14:33 is shown as 14:35; from 14:03 on, as 14:33. The remark below
  // uses the unrounded time, so rounding cannot make a flight delayed.
  const estimate = landing - now > HOUR / 2 ? Math.round(landing / (5 * MINUTE)) * 5 * MINUTE : landing;
  return {
    remark: landing - scheduled >= DELAY_SHOWN_S ? '延誤DELAYED' : '準時ON TIME',
    estimated: isoMinute(estimate),
  };
}
