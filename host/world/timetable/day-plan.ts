import { AIRPORT_CODES } from '../../../app/src/core/capabilities';
import { airTime, cancelledFlight, type Flight, flightOf } from '../flight';
import { airfieldOf } from '../movement/airfield';
import { moveFor, placeOn, runwayOptions } from '../movement/ground-ways';
import { mannerOf } from '../movement/manners';
import { durationOf } from '../movement/track';
import { chance } from '../random';
import { listenTo, TOWED_AFTER_S } from '../responses/listening';
import { DAY, HOUR, MINUTE, midnightOf, nextDate } from '../taipei';
import { createAgenda } from './agenda';
import { type Leg, linkAircraft, stayOf, staysAtStand, turnaroundOf } from './aircraft-links';
import { delayOf } from './delays';
import { nightStopsBefore } from './night-stops';
import { createGroundBook, createRunwayBook, GRID_S } from './reservations';
import { createStandBook } from './stand-book';
import { DAY_STARTS, servicesOf } from './timetable';

const AT_STAND_BEFORE_S = { domestic: 45 * MINUTE, international: 75 * MINUTE, cargo: 90 * MINUTE };
const QUIET_TIME_S = { from: 10 * HOUR, to: 17 * HOUR, before: 4 * HOUR };
const FREE_TO_WAIT = 3; // with fewer free stands nobody waits at one for longer than usual
const TAXI_IN_S = 7 * MINUTE;
const QUICK_BOARDING_S = 12 * MINUTE; // of a late flight
const LATE_OUT_S = 20 * MINUTE; // a stand is given away again this long after the next departure
const KEPT_BEFORE_S = 30 * MINUTE;
const PATIENCE_S = 40 * MINUTE; // then an aircraft takes another stand for the night
const SEARCH_S = 15;
const LATEST_SEARCH_S = 90 * MINUTE;
const QUIET_BEFORE_END_S = 14 * MINUTE;
const SHORT_FINAL_S = 42; // nobody may enter the runway when an aircraft is this near to touching down
const HEAVY_WAKE_S = 35; // the runway stays empty for longer behind a heavy aircraft
const OTHER_RUNWAY_PENALTY_S = 75;
const CANCELLED_SHARE = 0.007;

/**
 * Works out a whole traffic day: which aircraft, which stand, when it moves, so that none is in another's way.
 * It takes a second or two, so it can be left after each step and taken up again.
 */
export function* planDay(date: string): Generator<void, Flight[]> {
  const start = midnightOf(date) + DAY_STARTS;
  const end = start + 24 * HOUR;
  const runways = createRunwayBook();
  const ground = new Map(AIRPORT_CODES.map((airport) => [airport, createGroundBook()]));
  const stands = new Map(AIRPORT_CODES.map((airport) => [airport, createStandBook(airfieldOf(airport))]));
  const legs = linkAircraft(date, servicesOf(date));
  const flights: Flight[] = [];
  const agenda = createAgenda();
  yield;

  const lastNight = new Map(nightStopsBefore(date).map((stop) => [stop.departure, stop]));
  yield;
  const tonight = new Map(nightStopsBefore(nextDate(date)).map((stop) => [stop.arrival, stop]));
  for (const { airport, stand, performance, arrival } of tonight.values())
    stands.get(airport)!.keep(stand, performance, arrival.arrives - KEPT_BEFORE_S);

  for (const leg of legs) {
    const slept = lastNight.get(leg.service);
    if (slept) {
      leg.aircraft = slept.aircraft;
      leg.stand = slept.stand;
      leg.lastNight = slept.arrival;
      stands.get(leg.from!)!.hold(slept.stand, leg.performance, start, Number.POSITIVE_INFINITY);
      agenda.add(wantedTime(leg), () => settle(leg));
      continue;
    }
    const isAlone = !leg.before && !leg.next && !tonight.has(leg.service);
    if (chance(leg.seed, 9) < CANCELLED_SHARE && isAlone) {
      flights.push(cancelledFlight(leg));
      continue;
    }
    if (leg.from && !(leg.before && staysAtStand(leg.before, leg)))
      agenda.add(leg.service.departs - standTimeBefore(leg), () => bringToStand(leg));
    agenda.add(wantedTime(leg), () => settle(leg));
  }
  while (agenda.next()) yield;
  listenTo(legs, date, tonight);
  return flights.sort((left, right) => left.start - right.start);

  function wantedTime(leg: Leg): number {
    const late = delayOf(leg);
    const planned = leg.from ? leg.service.departs : leg.service.arrives - TAXI_IN_S;
    return Math.max(start + 5 * MINUTE, Math.min(planned + late, Math.max(planned, end - QUIET_BEFORE_END_S)));
  }

  /** Tows an aircraft to a free stand; when there is none it waits elsewhere and is tried again before it leaves. */
  function bringToStand(leg: Leg, time = leg.service.departs - standTimeBefore(leg)): void {
    const book = stands.get(leg.from!)!;
    const free = book.free(leg.performance, leg.service, time, leg.service.departs + LATE_OUT_S, FREE_TO_WAIT);
    const usual = leg.service.departs - AT_STAND_BEFORE_S[leg.service.kind];
    if (time < usual && free.length < FREE_TO_WAIT) {
      agenda.add(usual, () => bringToStand(leg, usual));
      return;
    }
    [leg.stand] = free;
    if (leg.stand) leg.wait = book.hold(leg.stand, leg.performance, time, Number.POSITIVE_INFINITY);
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

  /** Nothing when the aircraft still waits for a stand, or for its passengers there. */
  function depart(leg: Leg, earliest: number): Flight | undefined {
    const airfield = airfieldOf(leg.from!);
    const { performance } = leg;
    const stay = stayOf(leg)?.stand;
    if (!stay && !leg.stand) bringToStand(leg, earliest);
    if (leg.wait && earliest < leg.wait.from + QUICK_BOARDING_S) return undefined;
    const stand = stay ?? leg.stand;
    if (!stand) {
      if (earliest > leg.service.departs + LATEST_SEARCH_S) return cancelledFlight(leg);
      return undefined;
    }
    const book = ground.get(leg.from!)!;
    const options = runwayOptions(airfield, earliest, 'departure').flatMap((runwayEnd) => {
      const move = moveFor(airfield, placeOn(stand, performance), runwayEnd, 'departure', mannerOf(leg));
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
        stands.get(leg.from!)!.leave(stand, begin + 2 * MINUTE);
        const takeOff = begin + durationOf(move.track);
        return flightOf(leg, {
          departure: { airport: leg.from!, stand, end: runwayEnd, move, runwayTime: takeOff, blockTime: begin },
        });
      }
    }
    stands.get(leg.from!)!.leave(stand, earliest);
    return cancelledFlight(leg);
  }

  /** Nothing when all stands are taken, or when somebody else still has the one on which it is to spend the night. */
  function arrive(leg: Leg, earliest: number, ready: number): Flight | undefined {
    if (!leg.to) return flightOf(leg, { takeOff: Math.max(earliest, ready) });
    const airfield = airfieldOf(leg.to);
    const { performance, service } = leg;
    const flying = leg.before ? airTime(leg, runwayOptions(airfield, earliest, 'arrival')[0]) : 0;
    const first = Math.ceil(Math.max(earliest, ready + flying) / GRID_S) * GRID_S;
    const book = ground.get(leg.to)!;
    const standBook = stands.get(leg.to)!;
    const next = leg.next && staysAtStand(leg, leg.next) ? leg.next : undefined;
    const own = tonight.get(service)?.stand;
    const hasOwn = own !== undefined && standBook.takeKept(own, performance, first + 2 * MINUTE);
    if (own && !hasOwn) {
      if (earliest < wantedTime(leg) + PATIENCE_S) return undefined;
      standBook.giveUp(own);
    }
    for (let late = 0; late < LATEST_SEARCH_S; late += SEARCH_S) {
      const touchdown = first + late;
      const from = touchdown + 2 * MINUTE;
      const until = next ? next.service.departs + LATE_OUT_S : from + TOWED_AFTER_S;
      for (const stand of hasOwn ? [own] : standBook.free(performance, service, from, until, 4, next?.service)) {
        for (const runwayEnd of runwayOptions(airfield, touchdown, 'arrival')) {
          const move = moveFor(airfield, placeOn(stand, performance), runwayEnd, 'arrival', mannerOf(leg));
          if (!move || !runways.isFree(runwayEnd, touchdown - SHORT_FINAL_S, touchdown + move.runwayTo)) continue;
          if (!book.isClear(move, touchdown, performance)) continue;
          runways.take(runwayEnd, touchdown - SHORT_FINAL_S, touchdown + move.runwayTo);
          book.take(move, touchdown, performance);
          const blockTime = touchdown + durationOf(move.track);
          const leaves = next || hasOwn ? Number.POSITIVE_INFINITY : blockTime + TOWED_AFTER_S;
          leg.stay = standBook.hold(stand, performance, touchdown, leaves);
          return flightOf(leg, {
            arrival: { airport: leg.to, stand, end: runwayEnd, move, runwayTime: touchdown, blockTime },
          });
        }
      }
    }
    return earliest < wantedTime(leg) + LATEST_SEARCH_S ? undefined : cancelledFlight(leg);
  }
}

/** Between the waves of the morning and the evening there is room to wait at a gate. */
function standTimeBefore({ before, service: { kind, departs } }: Leg): number {
  const clock = (departs + 8 * HOUR) % DAY;
  const isQuiet = kind === 'international' && !before && clock > QUIET_TIME_S.from && clock < QUIET_TIME_S.to;
  return isQuiet ? QUIET_TIME_S.before : AT_STAND_BEFORE_S[kind];
}
