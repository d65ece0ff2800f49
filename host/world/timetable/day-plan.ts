import type { AirportCode } from '../../../app/src/core/capabilities';
import { airTimeOf, createCancelledFlight, createFlight, type Flight } from '../flight';
import type { Stand } from '../movement/airfield';
import { runwaysInUse } from '../movement/ground-ways';
import { seededRandom } from '../random';
import { setTransponderTimes, TOWED_AFTER_S } from '../responses/transponder-times';
import { clockSecondsAt, DAY, HOUR, MINUTE, nextDate } from '../taipei';
import { createTaskQueue } from './agenda';
import { type Leg, linkAircraft, staysAtStand, turnaroundOf } from './aircraft-links';
import { type AirportPlan, createAirportPlan, POSTPONEMENT, reserveArrival, reserveDeparture } from './airport-plan';
import { delayOf } from './delays';
import { nightStopsBefore } from './night-stops';
import { POSE_INTERVAL_S } from './reservations';
import { servicesOf } from './timetable';
import { trafficDayStart } from './traffic-day';

/** How long before its scheduled departure an aircraft is towed to its stand. */
const AT_STAND_BEFORE_S = { domestic: 45 * MINUTE, international: 75 * MINUTE, cargo: 90 * MINUTE };
/**
 * There is more room between the morning and the evening rush. International flights that depart in these hours get
 * their aircraft `EARLY_AT_STAND_S` before the departure, if at least `WANTED_FREE_STANDS` are free then.
 */
const QUIET_HOURS = { from: 10 * HOUR, to: 17 * HOUR };
const EARLY_AT_STAND_S = 4 * HOUR;
const WANTED_FREE_STANDS = 3;
const MAX_ARRIVAL_STANDS = 4; // for an arriving aircraft, the taxi routes to at most this many free stands are tried
const USUAL_TAXI_IN_S = 7 * MINUTE;
const MIN_TAXI_IN_S = 2 * MINUTE;
const PUSHBACK_S = 2 * MINUTE; // after this time, the stand is free for the next aircraft
// an aircraft stays on its stand for at least this long, even if it has come late
const QUICK_BOARDING_S = 12 * MINUTE;
// a stand stays reserved for its aircraft until this long after the scheduled departure, because the flight may be late
const LATE_DEPARTURE_S = 20 * MINUTE;
const RESERVED_BEFORE_S = 30 * MINUTE;
// a stand can be reserved for an aircraft that will spend the night there; if it is not free, the aircraft waits this
// long and then takes another one
const MAX_STAND_WAIT_S = 40 * MINUTE;
// no flight starts in the first 5 minutes of a traffic day, nor in the last 14 minutes because of a delay
const FIRST_START_S = 5 * MINUTE;
const LAST_START_BEFORE_END_S = 14 * MINUTE;
const RETRY_AFTER_S = 5 * MINUTE;
/** This `share` of all flights is cancelled. `randomIndex` is the index of the random number that decides this. */
const CANCELLED = { share: 0.007, randomIndex: 9 };

/**
 * Plans all flights of a day: their aircraft, stands and times. No aircraft may be in the way of another. This takes
 * one or two seconds, so it is a generator that pauses after each step.
 */
export function* planDay(date: string): Generator<void, Flight[]> {
  const dayStart = trafficDayStart(date);
  const dayEnd = dayStart + DAY;
  const airports: Record<AirportCode, AirportPlan> = {
    RCTP: createAirportPlan('RCTP'),
    RCSS: createAirportPlan('RCSS'),
    RCKH: createAirportPlan('RCKH'),
    RCMQ: createAirportPlan('RCMQ'),
  };
  const legs = linkAircraft(date, servicesOf(date));
  const flights: Flight[] = [];
  const tasks = createTaskQueue();
  yield;

  // the aircraft that stayed at the airports last night; the key is their first flight today
  const nightStopsByDeparture = new Map(nightStopsBefore(date).map((stop) => [stop.departure, stop]));
  yield;
  // the aircraft that will stay at the airports tonight; the key is their last flight today
  const nightStopsByArrival = new Map(nightStopsBefore(nextDate(date)).map((stop) => [stop.arrival, stop]));
  for (const { airport, stand, specs, arrival } of nightStopsByArrival.values())
    airports[airport].stands.reserve(stand, specs, arrival.arrives - RESERVED_BEFORE_S);

  for (const leg of legs) {
    const nightStop = nightStopsByDeparture.get(leg.service);
    const isOnlyFlight = !nightStop && !leg.previous && !leg.next && !nightStopsByArrival.has(leg.service);
    if (isOnlyFlight && seededRandom(leg.seed, CANCELLED.randomIndex) < CANCELLED.share) {
      flights.push(createCancelledFlight(leg));
      continue;
    }
    const staysSincePreviousFlight = leg.previous !== undefined && staysAtStand(leg.previous, leg);
    if (nightStop) {
      leg.aircraft = nightStop.aircraft;
      leg.stand = nightStop.stand;
      airports[nightStop.airport].stands.occupy(leg.stand, leg.specs, dayStart, Number.POSITIVE_INFINITY);
    } else if (leg.simulatedOrigin && !staysSincePreviousFlight) {
      scheduleTow(leg, airports[leg.simulatedOrigin]);
    }
    tasks.add(plannedMovementStart(leg), () => planLeg(leg));
  }
  while (tasks.runNext()) yield;
  setTransponderTimes(legs, date, nightStopsByArrival);
  return flights.sort((left, right) => left.start - right.start);

  /**
   * Returns when the first planned movement of a flight should start, with the flight's delay. A departure from a
   * simulated airport starts when it leaves its stand. Other flights start when they touch down.
   */
  function plannedMovementStart(leg: Leg): number {
    const { departs, arrives } = leg.service;
    const startsAtStand = leg.simulatedOrigin !== undefined;
    const scheduledStart = startsAtStand ? departs : arrives - USUAL_TAXI_IN_S;
    const delayedStart = scheduledStart + delayOf(leg, startsAtStand ? 'departure' : 'arrival');
    const latestStart = Math.max(scheduledStart, dayEnd - LAST_START_BEFORE_END_S);
    return Math.max(dayStart + FIRST_START_S, Math.min(delayedStart, latestStart));
  }

  function scheduleTow(leg: Leg, airport: AirportPlan): void {
    const { departs, kind } = leg.service;
    const usualTime = departs - AT_STAND_BEFORE_S[kind];
    const towAtUsualTime = () => tasks.add(usualTime, () => towToStand(leg, airport, usualTime));
    if (!canAircraftBeTowedEarly(leg)) {
      towAtUsualTime();
      return;
    }
    const earlyTime = departs - EARLY_AT_STAND_S;
    tasks.add(earlyTime, () => {
      const hasEnoughStands = findDepartureStands(leg, airport, earlyTime).length >= WANTED_FREE_STANDS;
      if (hasEnoughStands) towToStand(leg, airport, earlyTime);
      else towAtUsualTime();
    });
  }

  /** Plans a flight that starts at `notBefore` or later. If this is not possible yet, tries again later. */
  function planLeg(leg: Leg, notBefore = plannedMovementStart(leg)): void {
    const { previous, next } = leg;
    if (previous && !previous.flight) {
      leg.isWaitingForPrevious = true;
      return;
    }
    const startsAtStand = leg.simulatedOrigin !== undefined; // other flights start with the touchdown
    const earliest = roundUpToPoseTime(startsAtStand ? Math.max(notBefore, aircraftReadyAt(leg)) : notBefore);
    const flight = tryToPlanFlight(leg, earliest);
    if (flight === 'try later') {
      const retryAt = earliest + RETRY_AFTER_S;
      tasks.add(retryAt, () => planLeg(leg, retryAt));
      return;
    }
    leg.flight = flight;
    flights.push(flight);
    if (next?.isWaitingForPrevious) tasks.add(Math.max(plannedMovementStart(next), flight.end), () => planLeg(next));
  }

  /** Creates a flight with its exact times. Returns 'try later' if it has to wait, for example for a free stand. */
  function tryToPlanFlight(leg: Leg, earliest: number): Flight | 'try later' {
    const { simulatedOrigin, simulatedDestination, previous } = leg;
    // if the previous flight was cancelled, another aircraft is towed to the stand
    if (simulatedOrigin) return tryToPlanDeparture(leg, airports[simulatedOrigin], earliest);
    const isAircraftElsewhere = previous?.flight?.cancelled;
    if (isAircraftElsewhere) return createCancelledFlight(leg);
    if (simulatedDestination) return tryToPlanArrival(leg, airports[simulatedDestination], earliest);
    return createFlight(leg, { takeOff: Math.max(earliest, aircraftReadyAt(leg)) });
  }

  /**
   * Plans a departure from a simulated airport. Returns 'try later' if the aircraft has no stand yet, or if its
   * passengers are not on board yet.
   */
  function tryToPlanDeparture(leg: Leg, airport: AirportPlan, earliest: number): Flight | 'try later' {
    const stand = leg.stand ?? towToStand(leg, airport, earliest);
    if (!stand) {
      const isTooLate = earliest > leg.service.departs + POSTPONEMENT.maxS;
      return isTooLate ? createCancelledFlight(leg) : 'try later';
    }
    const isBoarding = leg.stayBeforeDeparture && earliest < leg.stayBeforeDeparture.from + QUICK_BOARDING_S;
    if (isBoarding) return 'try later';

    const departure = reserveDeparture(airport, leg, stand, earliest);
    if (!departure) {
      airport.stands.endStay(stand, earliest);
      return createCancelledFlight(leg);
    }
    airport.stands.endStay(stand, departure.blockTime + PUSHBACK_S);
    return createFlight(leg, { departure });
  }

  /**
   * Plans an arrival at a simulated airport. Returns 'try later' if no stand is free, or if the aircraft has to wait
   * for the stand that is reserved for it.
   */
  function tryToPlanArrival(leg: Leg, airport: AirportPlan, earliest: number): Flight | 'try later' {
    const { specs, service } = leg;
    const { stands } = airport;
    const postponedS = earliest - plannedMovementStart(leg);
    const firstTouchdown = earliestTouchdownOf(leg, airport, earliest);

    const reservedStand = nightStopsByArrival.get(service)?.stand;
    const isReservedStandFree =
      reservedStand !== undefined && stands.claimReserved(reservedStand, specs, firstTouchdown + MIN_TAXI_IN_S);
    if (reservedStand && !isReservedStandFree) {
      if (postponedS < MAX_STAND_WAIT_S) return 'try later';
      stands.cancelReservation(reservedStand);
    }
    const nightStand = isReservedStandFree ? reservedStand : undefined;
    const nextLeg = leg.next && staysAtStand(leg, leg.next) ? leg.next : undefined;
    const findStands = (touchdown: number): readonly Stand[] => {
      if (nightStand) return [nightStand];
      const from = touchdown + MIN_TAXI_IN_S;
      const until = nextLeg ? nextLeg.service.departs + LATE_DEPARTURE_S : from + TOWED_AFTER_S;
      return stands.findFreeStands(specs, service, from, until, MAX_ARRIVAL_STANDS, nextLeg?.service);
    };
    const arrival = reserveArrival(airport, leg, findStands, firstTouchdown);
    if (!arrival) return postponedS < POSTPONEMENT.maxS ? 'try later' : createCancelledFlight(leg);

    if (nextLeg) nextLeg.stand = arrival.stand;
    const staysForNextFlight = nextLeg !== undefined || nightStand !== undefined;
    const leavesAt = staysForNextFlight ? Number.POSITIVE_INFINITY : arrival.blockTime + TOWED_AFTER_S;
    leg.stayAfterArrival = stands.occupy(arrival.stand, specs, arrival.runwayTime, leavesAt);
    return createFlight(leg, { arrival });
  }
}

const roundUpToPoseTime = (seconds: number): number => Math.ceil(seconds / POSE_INTERVAL_S) * POSE_INTERVAL_S;

/** Whether an aircraft may be towed to its stand hours before its departure. */
function canAircraftBeTowedEarly({ previous, service: { kind, departs } }: Leg): boolean {
  const clockS = clockSecondsAt(departs);
  const departsInQuietHours = clockS > QUIET_HOURS.from && clockS < QUIET_HOURS.to;
  return kind === 'international' && !previous && departsInQuietHours;
}

/** Returns the best stands that are free from a time until the aircraft's departure, at most `WANTED_FREE_STANDS`. */
function findDepartureStands({ specs, service }: Leg, { stands }: AirportPlan, from: number): Stand[] {
  return stands.findFreeStands(specs, service, from, service.departs + LATE_DEPARTURE_S, WANTED_FREE_STANDS);
}

/** Moves an aircraft to a free stand, from which it will depart. Returns undefined if no stand is free. */
function towToStand(leg: Leg, airport: AirportPlan, time: number): Stand | undefined {
  const [stand] = findDepartureStands(leg, airport, time);
  if (!stand) return undefined;
  leg.stand = stand;
  leg.stayBeforeDeparture = airport.stands.occupy(stand, leg.specs, time, Number.POSITIVE_INFINITY);
  return stand;
}

/** Returns when an aircraft can depart after its previous flight. Returns -Infinity if it had none on this day. */
function aircraftReadyAt({ previous, specs }: Leg): number {
  return previous?.flight ? previous.flight.end + turnaroundOf(specs) : Number.NEGATIVE_INFINITY;
}

/**
 * Returns the first time at which a flight can land: at or after `notBefore`, and late enough for its aircraft to
 * complete its previous flight and fly to this airport.
 */
function earliestTouchdownOf(leg: Leg, { airfield }: AirportPlan, notBefore: number): number {
  if (!leg.previous) return notBefore;
  const [runwayEnd] = runwaysInUse(airfield, notBefore, 'arrival');
  const aircraftArrivesAt = aircraftReadyAt(leg) + airTimeOf(leg, runwayEnd);
  return roundUpToPoseTime(Math.max(notBefore, aircraftArrivesAt));
}
