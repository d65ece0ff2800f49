import { AIRPORT_CODES } from '../../../app/src/core/capabilities';
import { airTimeFromMinorAirport, createCancelledFlight, createFlight, type Flight } from '../flight';
import { airfieldOf } from '../movement/airfield';
import { groundMoveFor, parkingPoseOn, runwaysInUse } from '../movement/ground-ways';
import { variationOf } from '../movement/manners';
import { durationOf } from '../movement/track';
import { seededRandom } from '../random';
import { setTransmissionTimes, TOWED_AFTER_S } from '../responses/listening';
import { DAY, HOUR, MINUTE, midnightOf, nextDate } from '../taipei';
import { createTaskQueue } from './agenda';
import { arrivalAtSameStand, type Leg, linkAircraft, staysAtStand, turnaroundOf } from './aircraft-links';
import { delayOf } from './delays';
import { nightStopsBefore } from './night-stops';
import { createMovementReservations, createRunwayReservations, GRID_S } from './reservations';
import { createStandReservations } from './stand-book';
import { DAY_STARTS, servicesOf } from './timetable';

const AT_STAND_BEFORE_S = { domestic: 45 * MINUTE, international: 75 * MINUTE, cargo: 90 * MINUTE };
const QUIET_TIME_S = { from: 10 * HOUR, to: 17 * HOUR, before: 4 * HOUR };
const MIN_FREE_STANDS = 3; // an aircraft comes early to its stand only if at least this many stands are free
const TAXI_IN_S = 7 * MINUTE;
// if the aircraft has arrived late, it stays on its stand for at least this long before it departs again
const QUICK_BOARDING_S = 12 * MINUTE;
// a stand is planned to be free this long after the scheduled departure of its aircraft, because the flight may be
// delayed
const LATE_DEPARTURE_S = 20 * MINUTE;
const RESERVED_BEFORE_S = 30 * MINUTE;
// a stand can be reserved for an aircraft that will spend the night there; if it is not free, the aircraft waits this
// long and then takes another one
const MAX_STAND_WAIT_S = 40 * MINUTE;
const SEARCH_S = 15;
const LATEST_SEARCH_S = 90 * MINUTE;
const QUIET_BEFORE_END_S = 14 * MINUTE;
const SHORT_FINAL_S = 42; // before a landing, the runway must be free for this long
// after a heavy aircraft, the runway must stay free for this much longer, because of the turbulence behind it
const HEAVY_WAKE_S = 35;
const OTHER_RUNWAY_PENALTY_S = 75;
const CANCELLED_SHARE = 0.007;

/**
 * Plans all flights of a day: their aircraft, stands and times. No aircraft may be in the way of another. This takes
 * one or two seconds, so it is a generator that pauses after each step.
 */
export function* planDay(date: string): Generator<void, Flight[]> {
  const start = midnightOf(date) + DAY_STARTS;
  const end = start + 24 * HOUR;
  const runways = createRunwayReservations();
  const ground = new Map(AIRPORT_CODES.map((airport) => [airport, createMovementReservations()]));
  const stands = new Map(AIRPORT_CODES.map((airport) => [airport, createStandReservations(airfieldOf(airport))]));
  const legs = linkAircraft(date, servicesOf(date));
  const flights: Flight[] = [];
  const agenda = createTaskQueue();
  yield;

  const lastNight = new Map(nightStopsBefore(date).map((stop) => [stop.departure, stop]));
  yield;
  const tonight = new Map(nightStopsBefore(nextDate(date)).map((stop) => [stop.arrival, stop]));
  for (const { airport, stand, performance, arrival } of tonight.values())
    stands.get(airport)!.reserve(stand, performance, arrival.arrives - RESERVED_BEFORE_S);

  for (const leg of legs) {
    const nightStop = lastNight.get(leg.service);
    if (nightStop) {
      leg.aircraft = nightStop.aircraft;
      leg.stand = nightStop.stand;
      stands.get(leg.from!)!.occupy(nightStop.stand, leg.performance, start, Number.POSITIVE_INFINITY);
      agenda.add(desiredStartOf(leg), () => planLeg(leg));
      continue;
    }
    const isAlone = !leg.previous && !leg.next && !tonight.has(leg.service);
    if (seededRandom(leg.seed, 9) < CANCELLED_SHARE && isAlone) {
      flights.push(createCancelledFlight(leg));
      continue;
    }
    if (leg.from && !(leg.previous && staysAtStand(leg.previous, leg)))
      agenda.add(leg.service.departs - standTimeBeforeDeparture(leg), () => towToStand(leg));
    agenda.add(desiredStartOf(leg), () => planLeg(leg));
  }
  while (agenda.runNext()) yield;
  setTransmissionTimes(legs, date, tonight);
  return flights.sort((left, right) => left.start - right.start);

  function desiredStartOf(leg: Leg): number {
    const delayS = delayOf(leg);
    const planned = leg.from ? leg.service.departs : leg.service.arrives - TAXI_IN_S;
    // a delay must not move a flight into the quiet time at the end of the plan
    const latest = Math.max(planned, end - QUIET_BEFORE_END_S);
    const delayed = Math.min(planned + delayS, latest);
    return Math.max(start + 5 * MINUTE, delayed);
  }

  /**
   * Moves an aircraft to a free stand, from which it will depart. If no stand is free, `planDeparture` tries again
   * later.
   */
  function towToStand(leg: Leg, time = leg.service.departs - standTimeBeforeDeparture(leg)): void {
    const reservations = stands.get(leg.from!)!;
    const free = reservations.findFreeStands(
      leg.performance,
      leg.service,
      time,
      leg.service.departs + LATE_DEPARTURE_S,
      MIN_FREE_STANDS,
    );
    const usualTime = leg.service.departs - AT_STAND_BEFORE_S[leg.service.kind];
    const isEarly = time < usualTime;
    if (isEarly && free.length < MIN_FREE_STANDS) {
      agenda.add(usualTime, () => towToStand(leg, usualTime));
      return;
    }
    leg.stand = free[0];
    if (leg.stand)
      leg.stayBeforeDeparture = reservations.occupy(leg.stand, leg.performance, time, Number.POSITIVE_INFINITY);
  }

  function planLeg(leg: Leg, notBefore = 0): void {
    const { previous } = leg;
    const mustWaitForPrevious = previous && !previous.flight;
    if (mustWaitForPrevious) {
      (previous.dependents ??= []).push(leg);
      return;
    }
    const isDeparture = leg.from !== undefined;
    const aircraftReadyAt = previous ? previous.flight!.end + turnaroundOf(leg) : Number.NEGATIVE_INFINITY;
    const possibleFrom = Math.max(desiredStartOf(leg), isDeparture ? aircraftReadyAt : 0, notBefore);
    const earliestStart = Math.ceil(possibleFrom / GRID_S) * GRID_S;
    const isAircraftMissingAbroad = !isDeparture && previous?.flight?.cancelled;
    let flight: Flight | undefined;
    if (isAircraftMissingAbroad) flight = createCancelledFlight(leg);
    else if (isDeparture) flight = planDeparture(leg, earliestStart);
    else flight = planArrival(leg, earliestStart, aircraftReadyAt);
    if (!flight) {
      const retryAt = earliestStart + 5 * MINUTE;
      agenda.add(retryAt, () => planLeg(leg, retryAt));
      return;
    }
    leg.flight = flight;
    flights.push(flight);
    for (const waiting of leg.dependents ?? [])
      agenda.add(Math.max(desiredStartOf(waiting), flight.end), () => planLeg(waiting));
  }

  /**
   * Plans a flight's departure. Returns undefined if the aircraft has no stand yet, or if its passengers are not on
   * board yet.
   */
  function planDeparture(leg: Leg, earliest: number): Flight | undefined {
    const airfield = airfieldOf(leg.from!);
    const { performance } = leg;
    const arrivalStand = arrivalAtSameStand(leg)?.stand;
    if (!arrivalStand && !leg.stand) towToStand(leg, earliest);
    if (leg.stayBeforeDeparture && earliest < leg.stayBeforeDeparture.from + QUICK_BOARDING_S) return undefined;
    const stand = arrivalStand ?? leg.stand;
    if (!stand) {
      if (earliest > leg.service.departs + LATEST_SEARCH_S) return createCancelledFlight(leg);
      return undefined;
    }
    const reservations = ground.get(leg.from!)!;
    const options = runwaysInUse(airfield, earliest, 'departure').flatMap((runwayEnd) => {
      const move = groundMoveFor(airfield, parkingPoseOn(stand, performance), runwayEnd, 'departure', variationOf(leg));
      return move ? [{ runwayEnd, move }] : [];
    });
    for (let delayS = 0; delayS < LATEST_SEARCH_S; delayS += SEARCH_S) {
      for (const [index, { runwayEnd, move }] of options.entries()) {
        const startsAt = earliest + delayS - index * OTHER_RUNWAY_PENALTY_S;
        if (startsAt < earliest) continue;
        const wake = performance.heavy ? HEAVY_WAKE_S : 0;
        if (!runways.isFree(runwayEnd, startsAt + move.runwayFrom, startsAt + move.runwayTo + wake)) continue;
        if (!reservations.isClear(move, startsAt, performance)) continue;
        runways.take(runwayEnd, startsAt + move.runwayFrom, startsAt + move.runwayTo + wake);
        reservations.take(move, startsAt, performance);
        stands.get(leg.from!)!.endStay(stand, startsAt + 2 * MINUTE);
        const takeOff = startsAt + durationOf(move.track);
        return createFlight(leg, {
          departure: { airport: leg.from!, stand, end: runwayEnd, move, runwayTime: takeOff, blockTime: startsAt },
        });
      }
    }
    stands.get(leg.from!)!.endStay(stand, earliest);
    return createCancelledFlight(leg);
  }

  /**
   * Plans a flight's arrival. Returns undefined if no stand is free, or if the aircraft has to wait for the stand that
   * is reserved for it.
   */
  function planArrival(leg: Leg, earliest: number, aircraftReadyAt: number): Flight | undefined {
    if (!leg.to) return createFlight(leg, { takeOff: Math.max(earliest, aircraftReadyAt) });
    const airfield = airfieldOf(leg.to);
    const { performance, service } = leg;
    const airTimeS = leg.previous ? airTimeFromMinorAirport(leg, runwaysInUse(airfield, earliest, 'arrival')[0]) : 0;
    const first = Math.ceil(Math.max(earliest, aircraftReadyAt + airTimeS) / GRID_S) * GRID_S;
    const reservations = ground.get(leg.to)!;
    const standBook = stands.get(leg.to)!;
    const next = leg.next && staysAtStand(leg, leg.next) ? leg.next : undefined;
    const reservedStand = tonight.get(service)?.stand;
    const hasReservedStand =
      reservedStand !== undefined && standBook.claimReserved(reservedStand, performance, first + 2 * MINUTE);
    if (reservedStand && !hasReservedStand) {
      if (earliest < desiredStartOf(leg) + MAX_STAND_WAIT_S) return undefined;
      standBook.cancelReservation(reservedStand);
    }
    for (let delayS = 0; delayS < LATEST_SEARCH_S; delayS += SEARCH_S) {
      const touchdown = first + delayS;
      const from = touchdown + 2 * MINUTE;
      const until = next ? next.service.departs + LATE_DEPARTURE_S : from + TOWED_AFTER_S;
      for (const stand of hasReservedStand
        ? [reservedStand]
        : standBook.findFreeStands(performance, service, from, until, 4, next?.service)) {
        for (const runwayEnd of runwaysInUse(airfield, touchdown, 'arrival')) {
          const move = groundMoveFor(
            airfield,
            parkingPoseOn(stand, performance),
            runwayEnd,
            'arrival',
            variationOf(leg),
          );
          if (!move || !runways.isFree(runwayEnd, touchdown - SHORT_FINAL_S, touchdown + move.runwayTo)) continue;
          if (!reservations.isClear(move, touchdown, performance)) continue;
          runways.take(runwayEnd, touchdown - SHORT_FINAL_S, touchdown + move.runwayTo);
          reservations.take(move, touchdown, performance);
          const blockTime = touchdown + durationOf(move.track);
          const leavesAt = next || hasReservedStand ? Number.POSITIVE_INFINITY : blockTime + TOWED_AFTER_S;
          leg.stayAfterArrival = standBook.occupy(stand, performance, touchdown, leavesAt);
          return createFlight(leg, {
            arrival: { airport: leg.to, stand, end: runwayEnd, move, runwayTime: touchdown, blockTime },
          });
        }
      }
    }
    return earliest < desiredStartOf(leg) + LATEST_SEARCH_S ? undefined : createCancelledFlight(leg);
  }
}

/**
 * Returns how long before its departure an aircraft comes to its stand. Between the morning and the evening rush there
 * is more room, so some aircraft come hours earlier.
 */
function standTimeBeforeDeparture({ previous, service: { kind, departs } }: Leg): number {
  const clock = (departs + 8 * HOUR) % DAY;
  const isQuiet = kind === 'international' && !previous && clock > QUIET_TIME_S.from && clock < QUIET_TIME_S.to;
  return isQuiet ? QUIET_TIME_S.before : AT_STAND_BEFORE_S[kind];
}
