import type { AirportCode } from '../../../app/src/core/capabilities';
import { parseTaipeiTime, taipeiTimeFormat } from '../../../app/src/core/taipei-time';
import type { ScheduleKind, ScheduleRow } from '../../../app/src/flights/schedule-payload';
import type { Flight } from '../flight';
import { airfieldOf, type Stand } from '../movement/airfield';
import { AIRLINES, PLACES, placeByIcao } from '../places';
import { pick, seededRandom, seedOf } from '../random';
import { dateAt, HOUR, isoMinute, MINUTE } from '../taipei';
import type { Service } from '../timetable/timetable';
import { flightsOnCalendarDate } from '../world';

/** A flight on the board of one airport: as a departure or as an arrival. */
type BoardEntry = {
  service: Service;
  kind: ScheduleKind;
  flight?: Flight;
  /** Scheduled time at this airport, Unix seconds. */
  scheduled: number;
  seed: number;
  /** The fields of the flight's row that stay the same all day. */
  constantFields: ScheduleRow;
};

type BoardStatus = Pick<ScheduleRow, 'remark' | 'estimated' | 'actual' | 'completed' | 'cancelled' | 'status_code'>;

const DELAY_SHOWN_S = 15 * MINUTE;
const SEEN_AFTER_S = 25; // the board shows a take-off or landing this long after it happened
const KEPT_BOARDS = 24;

/** Times of check-in and boarding, in seconds before the aircraft leaves its stand. */
const BOARDING = {
  domestic: { checkIn: 1.5 * HOUR, opens: 22 * MINUTE, lastCall: 8 * MINUTE, closes: 2 * MINUTE },
  international: { checkIn: 3 * HOUR, opens: 38 * MINUTE, lastCall: 13 * MINUTE, closes: 4 * MINUTE },
  cargo: { checkIn: 0, opens: 0, lastCall: 0, closes: 0 },
};

/** Returns all rows of an airport's board for a date, as the board looks at the time `now` (Unix seconds). */
export const boardRowsAt = (icao: string, date: string, now: number): ScheduleRow[] =>
  boardOf(icao, date).map((entry) => rowAt(entry, now));

const boards = new Map<string, BoardEntry[]>();
function boardOf(icao: string, date: string): readonly BoardEntry[] {
  const key = `${icao} ${date}`;
  let board = boards.get(key);
  if (!board) {
    board = flightsOnCalendarDate(date)
      .flatMap((flight) => boardEntries(icao, flight.service, flight))
      .filter(({ constantFields }) => constantFields.date === date)
      .sort((left, right) => left.scheduled - right.scheduled);
    boards.set(key, board);
    for (const old of boards.keys()) if (boards.size > KEPT_BOARDS) boards.delete(old);
  }
  return board;
}

/**
 * Returns the entries for a flight on an airport's board. There are two if the flight departs and lands at this
 * airport, and none if it does neither.
 */
export function boardEntries(icao: string, service: Service, flight?: Flight): BoardEntry[] {
  const { iata } = placeByIcao.get(icao)!;
  const kinds = [
    ...(service.from === iata ? ['departure' as const] : []),
    ...(service.to === iata ? ['arrival' as const] : []),
  ];
  return kinds.map((kind) => {
    const scheduled = kind === 'departure' ? service.departs : service.arrives;
    const seed = seedOf(service.code, service.from, service.departs);
    const constantFields = createConstantFields(icao, service, kind, scheduled, flight);
    return { service, kind, scheduled, seed, constantFields, ...(flight && { flight }) };
  });
}

type ChangingFields = Partial<ScheduleRow>;
const lastRows = new WeakMap<BoardEntry, { changing: ChangingFields; row: ScheduleRow }>();

/**
 * Returns an entry's row on the board at the time `now`. Returns the same object as before until a field changes, which
 * can take hours.
 */
export function rowAt(entry: BoardEntry, now: number): ScheduleRow {
  const changing: ChangingFields = { ...statusAt(entry, now), ...gateFieldsAt(entry, now) };
  const last = lastRows.get(entry);
  if (last && hasSameFields(last.changing, changing)) return last.row;
  const row = { ...entry.constantFields, ...changing };
  if (row.airport === 'RCKH') Object.assign(row, clocksOf(row));
  lastRows.set(entry, { changing, row });
  return row;
}

/** Returns the additional time fields that only Kaohsiung's board has: the same times as clock times in Taipei. */
function clocksOf({ scheduled, estimated }: ScheduleRow): Pick<ScheduleRow, 'scheduled_clock' | 'estimated_clock'> {
  const clock = (time?: string) => taipeiTimeFormat.format(parseTaipeiTime(time) * 1000);
  return { scheduled_clock: clock(scheduled), ...(estimated && { estimated_clock: clock(estimated) }) };
}

function hasSameFields(one: ChangingFields, other: ChangingFields): boolean {
  const names = Object.keys(one) as (keyof ChangingFields)[];
  return names.length === Object.keys(other).length && names.every((name) => one[name] === other[name]);
}

function createConstantFields(
  icao: string,
  service: Service,
  kind: ScheduleKind,
  scheduled: number,
  flight?: Flight,
): ScheduleRow {
  const airline = AIRLINES.get(service.airline)!;
  const other = PLACES.get(kind === 'departure' ? service.to : service.from)!;
  const domestic = service.kind === 'domestic';
  const date = dateAt(scheduled);
  const id = [icao, date, kind, service.code, other.iata].join('-');
  return {
    service_id: id,
    id,
    airport: icao,
    kind,
    date,
    code: service.code,
    operating_code: service.code,
    aliases: [service.code, ...service.partners],
    codeshares: service.partners.map((code) => {
      const partner = AIRLINES.get(code.slice(0, 2));
      return { code, ...(partner && { airline: partner.name }), airline_code: code.slice(0, 2) };
    }),
    airline: airline.name,
    airline_en: airline.nameEn,
    airline_code: airline.iata,
    airline_icao: airline.icao,
    operator_iata: airline.iata,
    scheduled: isoMinute(scheduled),
    is_cargo: service.kind === 'cargo',
    other: other.iata,
    other_name: other.name,
    route_type: domestic ? 'domestic' : 'international',
    source_feed: `${domestic ? 'DOM' : 'INT'}${kind === 'departure' ? 'DEP' : 'ARR'}`,
    ...(flight && { model: flight.aircraft.type }),
    ...(kind === 'departure' && {
      destination_en: other.city,
      destination_arrival_verified: true,
      destination_scheduled_arrival: isoMinute(service.arrives),
      destination_time_zone: other.zone,
    }),
  };
}

/**
 * Returns the gate, check-in counter and baggage belt of a flight. Leaves out what the airport has not announced yet at
 * the time `now`.
 */
function gateFieldsAt({ service, kind, flight, seed, constantFields }: BoardEntry, now: number): Partial<ScheduleRow> {
  if (service.kind === 'cargo') return {};
  const icao = constantFields.airport!;
  const visit = flight?.[kind];
  const stand = visit?.airport === icao ? visit.stand : undefined;
  const terminal = terminalAt(icao, service, stand?.terminal);
  const isLargeAirport = icao === 'RCTP';
  if (kind === 'arrival') {
    const isLandingSoon = flight && flight.landing - now < HOUR / 2;
    if (!isLandingSoon) return { terminal };
    const baggageBelt = String(1 + Math.floor(seededRandom(seed, 21) * (isLargeAirport ? 8 : 4)));
    return { terminal, baggage_claim: baggageBelt, ...(stand?.gate && { gate: stand.gate, parking_stand: stand.ref }) };
  }
  return {
    terminal,
    check_in_counter: String(1 + Math.floor(seededRandom(seed, 22) * (isLargeAirport ? 24 : 9))),
    ...(stand &&
      service.departs - now < GATE_KNOWN_S &&
      (gateBeforeChange(service, stand, icao, seed, now) ?? gateFieldsOf(stand, terminal))),
  };
}

const GATE_KNOWN_S = 5 * HOUR;
const GATE_CHANGE = { share: 0.03, latest: 80 * MINUTE, earliest: 50 * MINUTE, shown: 15 * MINUTE };

/**
 * Returns the time at which a flight's gate changes, Unix seconds. Returns undefined for most flights, which keep their
 * gate.
 */
const gateChangeTime = ({ departs }: Service, seed: number): number | undefined =>
  seededRandom(seed, 31) < GATE_CHANGE.share
    ? departs - GATE_CHANGE.earliest - seededRandom(seed, 32) * (GATE_CHANGE.latest - GATE_CHANGE.earliest)
    : undefined;

/**
 * Returns the gate that the board shows before a gate change: another gate in the same terminal. Returns undefined if
 * the gate does not change, or has already changed.
 */
function gateBeforeChange(service: Service, { gate, terminal }: Stand, icao: string, seed: number, now: number) {
  const changesAt = gate && gateChangeTime(service, seed);
  if (!changesAt || now >= changesAt) return undefined;
  const others = airfieldOf(icao as AirportCode).stands.filter(
    (one) => one.gate && one.gate !== gate && one.terminal === terminal,
  );
  return others.length ? { gate: pick(others, seed, 33).gate!, boarding_location_type: 'gate' as const } : undefined;
}

function gateFieldsOf(
  { ref, gate, lounges }: Stand,
  terminal: string,
): Partial<ScheduleRow> & { parking_stand: string } {
  if (gate) return { parking_stand: ref, gate, boarding_location_type: 'gate' };
  const lounge = lounges?.[terminal];
  return {
    parking_stand: ref,
    boarding_location_type: 'lounge',
    ...(lounge
      ? { gate: lounge, lounge, lounge_en: `waiting area ${lounge}` }
      : { lounge: '候機室', lounge_en: 'waiting area' }),
  };
}

function terminalAt(icao: string, { terminal, kind }: Service, atStand = ''): string {
  if (icao === 'RCTP') return terminal ?? (/^T\d$/.test(atStand) ? atStand : 'T1');
  if (icao === 'RCSS') return kind === 'domestic' ? 'T2' : 'T1';
  return kind === 'domestic' ? 'DOM' : 'INT';
}

function statusAt({ service, kind, flight, scheduled, seed }: BoardEntry, now: number): BoardStatus {
  if (!flight) return { remark: '依班表SCHEDULED' };
  if (flight.cancelled) {
    const announcedAt = scheduled - 4 * HOUR;
    return now < announcedAt
      ? { remark: '準時ON TIME' }
      : { remark: '取消CANCELLED', cancelled: true, status_code: 'cancelled' };
  }
  if (kind === 'arrival') return arrivalStatus(scheduled, flight, now);
  const state = departureStatus(scheduled, service, flight, now);
  const gateChangesAt = flight.departure?.stand.gate && gateChangeTime(service, seed);
  const showsGateChange =
    gateChangesAt &&
    now >= gateChangesAt &&
    now < gateChangesAt + GATE_CHANGE.shown &&
    state.remark!.startsWith('報到');
  return showsGateChange ? { ...state, remark: '登機門變更GATE CHANGE' } : state;
}

function departureStatus(scheduled: number, service: Service, flight: Flight, now: number): BoardStatus {
  const leavesAt = flight.departure?.blockTime ?? flight.takeOff - 6 * MINUTE;
  const delayS = leavesAt - scheduled;
  const remainingS = leavesAt - now;
  const { checkIn, opens, lastCall, closes } = BOARDING[service.kind];
  if (now >= flight.takeOff + SEEN_AFTER_S)
    return {
      remark: '已飛DEPARTED',
      estimated: isoMinute(leavesAt),
      actual: isoMinute(flight.takeOff),
      completed: true,
      status_code: 'departed',
    };
  // A delay appears on the board an hour before the departure. At first, the new time is rounded to five minutes.
  const showsDelay = scheduled - now < HOUR;
  const estimate = remainingS > 25 * MINUTE ? Math.round(leavesAt / (5 * MINUTE)) * 5 * MINUTE : leavesAt;
  const estimated = isoMinute(showsDelay && delayS > MINUTE ? Math.max(estimate, scheduled) : scheduled);
  if (remainingS <= closes && service.kind !== 'cargo')
    return { remark: '登機結束BOARDING CLOSED', estimated, status_code: 'boarding_closed' };
  if (remainingS <= lastCall) return { remark: '最後召集FINAL CALL', estimated };
  if (remainingS <= opens) return { remark: '登機中BOARDING', estimated };
  if (showsDelay && delayS >= DELAY_SHOWN_S) return { remark: '延誤DELAYED', estimated };
  if (remainingS <= checkIn) return { remark: '報到CHECK-IN', estimated };
  return { remark: '準時ON TIME', estimated };
}

function arrivalStatus(scheduled: number, flight: Flight, now: number): BoardStatus {
  const { landing, takeOff } = flight;
  if (now >= landing + SEEN_AFTER_S)
    return {
      remark: '已到ARRIVED',
      estimated: isoMinute(landing),
      actual: isoMinute(landing),
      completed: true,
      status_code: 'arrived',
    };
  // The board shows an estimated landing time from an hour before take-off. At first, it is rounded to five minutes.
  const isEstimated = now > takeOff - HOUR;
  if (!isEstimated) return { remark: '準時ON TIME', estimated: isoMinute(scheduled) };
  const estimate = landing - now > HOUR / 2 ? Math.round(landing / (5 * MINUTE)) * 5 * MINUTE : landing;
  return {
    remark: landing - scheduled >= DELAY_SHOWN_S ? '延誤DELAYED' : '準時ON TIME',
    estimated: isoMinute(estimate),
  };
}
