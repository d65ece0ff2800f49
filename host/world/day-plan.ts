import type { AirportCode } from '../../app/src/scene/capabilities';
import { airMove, airMoveWithGoAround } from './air-moves';
import { AIRPORTS, type Airfield, airfieldOf, type RunwayEnd, type Stand } from './airfield';
import { type Aircraft, createFleet, type Performance, performanceOf, typeFor } from './fleet';
import { arrivalMove, departureMove, type GroundMove } from './ground-moves';
import { MINOR_RUNWAYS } from './minor-airports';
import { PLACES } from './places';
import { chance, deviation, seedOf } from './random';
import { createGroundBook, createRunwayBook, GRID_S } from './reservations';
import { createStandBook } from './stand-book';
import { HOUR, MINUTE, midnightOf } from './taipei';
import { DAY_STARTS, type Service, servicesOf } from './timetable';
import { durationOf, joinTracks, type Track } from './track';
import { isHeadwind, prevailingWind } from './weather';

/** What happens at one of the four airports. Unix seconds. */
export type AirportCall = {
  airport: AirportCode;
  stand: Stand;
  end: RunwayEnd;
  move: GroundMove;
  /** When the move starts: the pushback, or the touchdown. */
  start: number;
  /** Lift-off or touchdown. */
  runwayTime: number;
  /** Off the stand or on it. */
  blockTime: number;
};

export type Flight = {
  service: Service;
  aircraft: Aircraft;
  performance: Performance;
  cancelled: boolean;
  departure?: AirportCall;
  arrival?: AirportCall;
  /** Lift-off and touchdown, also at other airports; none for a cancelled flight. */
  takeOff: number;
  landing: number;
  goAround: boolean;
  /** When its track begins and ends. */
  start: number;
  end: number;
  track(): Track;
};

const TURNAROUND_S = { turboprop: 25 * MINUTE, narrow: 45 * MINUTE, heavy: 65 * MINUTE };
const LONGEST_STAY_S = 3 * HOUR; // an aircraft that stays longer is towed away and back
const STAY_AFTER_ARRIVAL_S = 40 * MINUTE;
const AT_STAND_BEFORE_S = { domestic: 45 * MINUTE, international: 75 * MINUTE, cargo: 90 * MINUTE };
const TAXI_IN_S = 7 * MINUTE;
const SEARCH_S = 15;
const LATEST_SEARCH_S = 90 * MINUTE;
const QUIET_BEFORE_END_S = 14 * MINUTE;
const SHORT_FINAL_S = 42; // nobody may enter the runway when an aircraft is this near to touching down
const OTHER_RUNWAY_PENALTY_S = 75;
const CANCELLED_SHARE = 0.007;
const GO_AROUND_SHARE = 0.006;

const airportOf = (iata: string): AirportCode | undefined => {
  const icao = PLACES.get(iata)?.icao;
  return AIRPORTS.find((airport) => airport === icao);
};

type Leg = {
  service: Service;
  aircraft: Aircraft;
  performance: Performance;
  seed: number;
  from?: AirportCode;
  to?: AirportCode;
  /** The flight that brings its aircraft, and the one that its aircraft makes next. */
  before?: Leg;
  next?: Leg;
  flight?: Flight;
  waiting?: Leg[];
  stand?: Stand;
};

/** Works out a whole traffic day: which aircraft, which stand, when it moves, so that none is in another's way. */
export function planDay(date: string): Flight[] {
  const start = midnightOf(date) + DAY_STARTS;
  const end = start + 24 * HOUR;
  const runways = createRunwayBook();
  const ground = new Map(AIRPORTS.map((airport) => [airport, createGroundBook()]));
  const stands = new Map(AIRPORTS.map((airport) => [airport, createStandBook(airfieldOf(airport).stands)]));
  const legs = linkAircraft(date, servicesOf(date));
  const flights: Flight[] = [];
  const agenda = createAgenda();

  for (const leg of legs) {
    if (chance(leg.seed, 9) < CANCELLED_SHARE && !leg.before && !leg.next) {
      flights.push(cancelledFlight(leg));
      continue;
    }
    if (leg.from && !(leg.before && staysAtStand(leg.before, leg)))
      agenda.add(leg.service.departs - standTimeBefore(leg), () => bringToStand(leg));
    agenda.add(wantedTime(leg), () => settle(leg));
  }
  agenda.run();
  return flights.sort((left, right) => left.start - right.start);

  function wantedTime(leg: Leg): number {
    const late = delayOf(leg);
    const planned = leg.from ? leg.service.departs : leg.service.arrives - TAXI_IN_S;
    return Math.max(start + 5 * MINUTE, Math.min(planned + late, Math.max(planned, end - QUIET_BEFORE_END_S)));
  }

  /** Tows an aircraft to a free stand; when there is none it waits elsewhere and is tried again before it leaves. */
  function bringToStand(leg: Leg, time = leg.service.departs - standTimeBefore(leg)): void {
    const book = stands.get(leg.from!)!;
    [leg.stand] = book.free(leg.performance, leg.service, time);
    if (leg.stand) book.hold(leg.stand, leg.performance, Number.POSITIVE_INFINITY);
  }

  function settle(leg: Leg, notBefore = 0): void {
    const { before } = leg;
    if (before && !before.flight) {
      (before.waiting ??= []).push(leg);
      return;
    }
    const ready = before ? before.flight!.end + turnaroundOf(leg) : Number.NEGATIVE_INFINITY;
    const earliest = Math.ceil(Math.max(wantedTime(leg), leg.from ? ready : 0, notBefore) / GRID_S) * GRID_S;
    const flight = leg.from ? depart(leg, earliest) : arrive(leg, earliest, ready);
    if (!flight) {
      agenda.add(earliest + 5 * MINUTE, () => settle(leg, earliest + 5 * MINUTE));
      return;
    }
    leg.flight = flight;
    flights.push(flight);
    for (const waiting of leg.waiting ?? [])
      agenda.add(Math.max(wantedTime(waiting), flight.end), () => settle(waiting));
  }

  /** Nothing when the aircraft still waits for a stand. */
  function depart(leg: Leg, earliest: number): Flight | undefined {
    const airfield = airfieldOf(leg.from!);
    const { performance } = leg;
    const stay = stayOf(leg)?.stand;
    if (!stay && !leg.stand) bringToStand(leg, earliest);
    const stand = stay ?? leg.stand;
    if (!stand) {
      if (earliest > leg.service.departs + LATEST_SEARCH_S) return cancelledFlight(leg);
      return undefined;
    }
    const book = ground.get(leg.from!)!;
    const options = runwayOptions(airfield, earliest, 'departure').flatMap((runwayEnd) => {
      const move = moveFor(airfield, stand, runwayEnd, leg.aircraft.type, 'departure');
      return move ? [{ runwayEnd, move }] : [];
    });
    for (let late = 0; late < LATEST_SEARCH_S; late += SEARCH_S) {
      for (const [index, { runwayEnd, move }] of options.entries()) {
        const begin = earliest + late - index * OTHER_RUNWAY_PENALTY_S;
        if (begin < earliest) continue;
        const wake = performance.heavy ? 35 : 0;
        if (!runways.isFree(runwayEnd, begin + move.runwayFrom, begin + move.runwayTo + wake)) continue;
        if (!book.isClear(move, begin, performance)) continue;
        runways.take(runwayEnd, begin + move.runwayFrom, begin + move.runwayTo + wake);
        book.take(move, begin, performance);
        stands.get(leg.from!)!.hold(stand, performance, begin + 2 * MINUTE);
        const takeOff = begin + durationOf(move.track);
        return flightOf(leg, {
          departure: {
            airport: leg.from!,
            stand,
            end: runwayEnd,
            move,
            start: begin,
            runwayTime: takeOff,
            blockTime: begin,
          },
        });
      }
    }
    stands.get(leg.from!)!.hold(stand, performance, earliest);
    return cancelledFlight(leg);
  }

  function arrive(leg: Leg, earliest: number, ready: number): Flight {
    if (!leg.to) return flightOf(leg, { takeOff: Math.max(earliest, ready) });
    const airfield = airfieldOf(leg.to);
    const { performance } = leg;
    const flying = leg.before ? airTime(leg, runwayOptions(airfield, earliest, 'arrival')[0]) : 0;
    const first = Math.ceil(Math.max(earliest, ready + flying) / GRID_S) * GRID_S;
    const book = ground.get(leg.to)!;
    const standBook = stands.get(leg.to)!;
    for (let late = 0; late < LATEST_SEARCH_S; late += SEARCH_S) {
      const touchdown = first + late;
      const stay = leg.next && staysAtStand(leg, leg.next) ? Number.POSITIVE_INFINITY : STAY_AFTER_ARRIVAL_S;
      for (const stand of standBook.free(performance, leg.service, touchdown + 2 * MINUTE).slice(0, 4)) {
        for (const runwayEnd of runwayOptions(airfield, touchdown, 'arrival')) {
          const move = moveFor(airfield, stand, runwayEnd, leg.aircraft.type, 'arrival');
          if (!move || !runways.isFree(runwayEnd, touchdown - SHORT_FINAL_S, touchdown + move.runwayTo)) continue;
          if (!book.isClear(move, touchdown, performance)) continue;
          runways.take(runwayEnd, touchdown - SHORT_FINAL_S, touchdown + move.runwayTo);
          book.take(move, touchdown, performance);
          const blockTime = touchdown + durationOf(move.track);
          standBook.hold(stand, performance, blockTime + stay);
          return flightOf(leg, {
            arrival: {
              airport: leg.to,
              stand,
              end: runwayEnd,
              move,
              start: touchdown,
              runwayTime: touchdown,
              blockTime,
            },
          });
        }
      }
    }
    return cancelledFlight(leg);
  }
}

/** Things to do in the order of their times; doing one may add others. */
function createAgenda() {
  const items: { time: number; order: number; act: () => void }[] = [];
  let order = 0;
  return {
    add(time: number, act: () => void): void {
      const item = { time, order: order++, act };
      let low = 0;
      let high = items.length;
      while (low < high) {
        const middle = (low + high) >> 1;
        // the last item is the next to do
        if (items[middle].time > time || (items[middle].time === time && items[middle].order < item.order))
          low = middle + 1;
        else high = middle;
      }
      items.splice(low, 0, item);
    },
    run(): void {
      for (let item = items.pop(); item; item = items.pop()) item.act();
    },
  };
}

const moves = new Map<string, GroundMove | null>();
function moveFor(airfield: Airfield, stand: Stand, end: RunwayEnd, type: string, kind: 'arrival' | 'departure') {
  const key = [airfield.icao, stand.ref, end.name, type, kind].join(' ');
  let move = moves.get(key);
  if (move === undefined) {
    move = (kind === 'arrival' ? arrivalMove : departureMove)(airfield, stand, end, performanceOf(type)) ?? null;
    moves.set(key, move);
  }
  return move;
}

/** The runway ends that face the wind; where there are two, arrivals and departures each prefer their own. */
function runwayOptions({ icao, runways }: Airfield, seconds: number, kind: 'arrival' | 'departure'): RunwayEnd[] {
  const wind = prevailingWind(icao, seconds);
  const facing = runways.map((ends) => ends.find(({ course }) => isHeadwind(course, wind)) ?? ends[0]);
  return kind === 'arrival' ? facing : facing.reverse();
}

function minorEnd(iata: string, seconds: number): RunwayEnd | undefined {
  const ends = MINOR_RUNWAYS.get(PLACES.get(iata)?.icao ?? '');
  return ends?.find(({ course }) => isHeadwind(course, prevailingWind('RCTP', seconds))) ?? ends?.[0];
}

function linkAircraft(date: string, services: readonly Service[]): Leg[] {
  const newAircraft = createFleet(date);
  const waiting = new Map<string, Leg[]>();
  const legs: Leg[] = [];
  const timeOf = (service: Service) => (isTaiwan(service.from) ? service.departs : service.arrives);
  for (const service of services) {
    const from = airportOf(service.from);
    const to = airportOf(service.to);
    const type = typeFor(service, date, (wanted) =>
      [from, to].every((airport) => !airport || fits(airport, service, wanted)),
    );
    const performance = performanceOf(type);
    const seed = seedOf(date, service.code, service.from);
    const leg: Leg = {
      service,
      performance,
      seed,
      aircraft: undefined as never,
      ...(from && { from }),
      ...(to && { to }),
    };
    if (isTaiwan(service.from)) {
      const pool = waiting.get(`${service.from} ${service.airline} ${type}`) ?? [];
      const index = pool.findIndex(
        (other) => other.service.arrives + turnaroundOf(leg) <= service.departs + 5 * MINUTE,
      );
      if (index >= 0) {
        const [before] = pool.splice(index, 1);
        leg.before = before;
        before.next = leg;
      }
    }
    leg.aircraft = leg.before?.aircraft ?? newAircraft(service.airline, type);
    legs.push(leg);
    if (isTaiwan(service.to)) {
      const key = `${service.to} ${service.airline} ${type}`;
      const pool = waiting.get(key);
      if (pool) pool.push(leg);
      else waiting.set(key, [leg]);
    }
  }
  return legs.sort((left, right) => timeOf(left.service) - timeOf(right.service));
}

const isTaiwan = (iata: string): boolean => PLACES.get(iata)?.zone === 'Asia/Taipei';

function fits(airport: AirportCode, { kind }: Service, type: string): boolean {
  const { length, span } = performanceOf(type);
  return airfieldOf(airport).stands.some(
    (stand) =>
      stand.length >= length - 0.01 &&
      stand.span >= span - 0.01 &&
      stand.freight === (kind === 'cargo') &&
      (kind === 'cargo' || stand.routes.includes(kind)),
  );
}

const turnaroundOf = ({ performance }: Leg): number =>
  performance.turboprop ? TURNAROUND_S.turboprop : performance.heavy ? TURNAROUND_S.heavy : TURNAROUND_S.narrow;

const standTimeBefore = ({ service }: Leg): number => AT_STAND_BEFORE_S[service.kind];

/** Whether an aircraft waits at its stand for its next flight instead of being towed away. */
const staysAtStand = (before: Leg, next: Leg): boolean =>
  before.to !== undefined && next.service.departs - before.service.arrives < LONGEST_STAY_S;

/** The arrival from which a departure still has its stand. */
function stayOf(leg: Leg): AirportCall | undefined {
  return leg.before && staysAtStand(leg.before, leg) ? leg.before.flight?.arrival : undefined;
}

/** Seconds that a flight is later than planned, before anything else holds it up. */
function delayOf({ service, seed, from }: Leg): number {
  const luck = chance(seed, 1);
  const spread = service.kind === 'domestic' ? 3 : from ? 4 : 9;
  const usual = (from ? Math.abs(deviation(seed, 1)) + 0.3 : deviation(seed, 1)) * spread * MINUTE;
  const long = luck > 0.985 ? 75 : luck > 0.95 ? 38 : luck > 0.88 ? 18 : 0;
  return usual + long * MINUTE * (0.7 + 0.6 * chance(seed, 2));
}

const airTimes = new Map<string, number>();
function airTime({ service, performance, aircraft }: Leg, end: RunwayEnd): number {
  const key = [service.from, service.to, end.name, aircraft.type].join(' ');
  let seconds = airTimes.get(key);
  if (seconds === undefined) {
    const from = minorEnd(service.from, service.departs)!;
    seconds = durationOf(
      airMove({ takeOff: { end: from, point: from.to }, landing: { end, point: end.from }, performance }),
    );
    airTimes.set(key, seconds);
  }
  return seconds;
}

function cancelledFlight({ service, aircraft, performance }: Leg): Flight {
  return {
    service,
    aircraft,
    performance,
    cancelled: true,
    takeOff: Number.NaN,
    landing: Number.NaN,
    goAround: false,
    start: service.departs,
    end: service.departs,
    track: () => ({ times: new Float64Array([0]), values: new Float64Array(4) }),
  };
}

function flightOf(leg: Leg, known: { departure?: AirportCall; arrival?: AirportCall; takeOff?: number }): Flight {
  const { service, aircraft, performance, seed } = leg;
  const { departure, arrival } = known;
  const at = arrival?.runwayTime ?? departure?.runwayTime ?? known.takeOff!;
  const from = departure
    ? { end: departure.end, point: departure.move.runwayPoint }
    : minorPoint(service.from, at, 'to');
  const to = arrival ? { end: arrival.end, point: arrival.move.runwayPoint } : minorPoint(service.to, at, 'from');
  const goAround = arrival !== undefined && !from && chance(seed, 5) < GO_AROUND_SHARE;
  const air = (goAround ? airMoveWithGoAround : airMove)({
    ...(from && { takeOff: from }),
    ...(to && { landing: to }),
    ...(!from && { abroad: PLACES.get(service.from)! }),
    ...(!to && { abroad: PLACES.get(service.to)! }),
    performance,
  });
  const flying = durationOf(air);
  const takeOff = departure?.runwayTime ?? (arrival ? arrival.runwayTime - flying : known.takeOff!);
  const start = departure?.start ?? takeOff;
  const landing = takeOff + flying;
  let track: Track | undefined;
  return {
    service,
    aircraft,
    performance,
    cancelled: false,
    ...(departure && { departure }),
    ...(arrival && { arrival }),
    takeOff,
    landing,
    goAround,
    start,
    end: arrival?.blockTime ?? landing,
    track: () =>
      (track ??= joinTracks(...[departure?.move.track, air, arrival?.move.track].filter((part) => part !== undefined))),
  };
}

function minorPoint(iata: string, seconds: number, side: 'from' | 'to') {
  const end = minorEnd(iata, seconds);
  return end && { end, point: end[side] };
}
