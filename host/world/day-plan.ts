import { createAgenda } from './agenda';
import { type Leg, linkAircraft, stayOf, staysAtStand, turnaroundOf } from './aircraft-links';
import { AIRPORTS, type Airfield, airfieldOf, type RunwayEnd, type Stand } from './airfield';
import { performanceOf } from './fleet';
import { airTime, cancelledFlight, type Flight, flightOf } from './flight';
import { arrivalMove, departureMove, type GroundMove } from './ground-moves';
import { chance, deviation } from './random';
import { createGroundBook, createRunwayBook, GRID_S } from './reservations';
import { createStandBook } from './stand-book';
import { HOUR, MINUTE, midnightOf } from './taipei';
import { DAY_STARTS, servicesOf } from './timetable';
import { durationOf } from './track';
import { isHeadwind, prevailingWind } from './weather';

const STAY_AFTER_ARRIVAL_S = 40 * MINUTE;
const AT_STAND_BEFORE_S = { domestic: 45 * MINUTE, international: 75 * MINUTE, cargo: 90 * MINUTE };
const TAXI_IN_S = 7 * MINUTE;
const SEARCH_S = 15;
const LATEST_SEARCH_S = 90 * MINUTE;
const QUIET_BEFORE_END_S = 14 * MINUTE;
const SHORT_FINAL_S = 42; // nobody may enter the runway when an aircraft is this near to touching down
const HEAVY_WAKE_S = 35; // the runway stays empty for longer behind a heavy aircraft
const OTHER_RUNWAY_PENALTY_S = 75;
const CANCELLED_SHARE = 0.007;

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
    const hasNoAircraft = before?.flight?.cancelled && !leg.from; // it never went there
    const flight = hasNoAircraft
      ? cancelledFlight(leg)
      : leg.from
        ? depart(leg, earliest)
        : arrive(leg, earliest, ready);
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
        const wake = performance.heavy ? HEAVY_WAKE_S : 0;
        if (!runways.isFree(runwayEnd, begin + move.runwayFrom, begin + move.runwayTo + wake)) continue;
        if (!book.isClear(move, begin, performance)) continue;
        runways.take(runwayEnd, begin + move.runwayFrom, begin + move.runwayTo + wake);
        book.take(move, begin, performance);
        stands.get(leg.from!)!.hold(stand, performance, begin + 2 * MINUTE);
        const takeOff = begin + durationOf(move.track);
        return flightOf(leg, {
          departure: { airport: leg.from!, stand, end: runwayEnd, move, runwayTime: takeOff, blockTime: begin },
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
            arrival: { airport: leg.to, stand, end: runwayEnd, move, runwayTime: touchdown, blockTime },
          });
        }
      }
    }
    return cancelledFlight(leg);
  }
}

const standTimeBefore = ({ service }: Leg): number => AT_STAND_BEFORE_S[service.kind];

/** Seconds that a flight is later than planned, before anything else holds it up. */
function delayOf({ service, seed, from }: Leg): number {
  const luck = chance(seed, 1);
  const spread = service.kind === 'domestic' ? 3 : from ? 4 : 9;
  const usual = (from ? Math.abs(deviation(seed, 1)) + 0.3 : deviation(seed, 1)) * spread * MINUTE;
  const long = luck > 0.985 ? 75 : luck > 0.95 ? 38 : luck > 0.88 ? 18 : 0;
  return usual + long * MINUTE * (0.7 + 0.6 * chance(seed, 2));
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
