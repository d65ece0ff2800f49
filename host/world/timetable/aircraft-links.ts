import { AIRPORT_CODES, type AirportCode } from '../../../app/src/core/capabilities';
import type { AirportVisit, Flight } from '../flight';
import { airfieldOf, type Stand } from '../movement/airfield';
import { PLACES } from '../places';
import { seedOf } from '../random';
import { HOUR, MINUTE } from '../taipei';
import { type Aircraft, chooseType, createFleet, type Performance, performanceOf } from './fleet';
import { isTaiwan } from './round-trips';
import { acceptsService, fitsOn, type Stay } from './stand-book';
import type { Service } from './timetable';

const TURNAROUND_S = { turboprop: 25 * MINUTE, narrow: 45 * MINUTE, heavy: 65 * MINUTE };
const MAX_STAY_S = 3 * HOUR; // aircraft that stay longer are towed away, and back to a stand before their next flight

/**
 * A flight in the timetable, with the aircraft that was chosen for it. Its exact times and stands are planned later.
 */
export type Leg = {
  service: Service;
  aircraft: Aircraft;
  performance: Performance;
  seed: number;
  from?: AirportCode;
  to?: AirportCode;
  /** The flights of the same aircraft before and after this one. */
  previous?: Leg;
  next?: Leg;
  flight?: Flight;
  /** Later flights of the same aircraft. They can only be planned when this one has been planned. */
  dependents?: Leg[];
  /**
   * The stand from which the aircraft departs. Only set if the aircraft was towed there, or has spent the night there.
   */
  stand?: Stand;
  /** The times for which the aircraft is on its stand: before the departure, and after the arrival. */
  stayBeforeDeparture?: Stay;
  stayAfterArrival?: Stay;
};

/**
 * Chooses an aircraft for each flight. This is an aircraft of the same airline that has arrived early enough, or
 * otherwise a new one from the airline's fleet.
 */
export function linkAircraft(date: string, services: readonly Service[]): Leg[] {
  const newAircraft = createFleet(date);
  const waiting = new Map<string, Leg[]>();
  const legs: Leg[] = [];
  const timeOf = (service: Service) => (isTaiwan(service.from) ? service.departs : service.arrives);
  const onwardFlights = findOnwardFlights(services);
  const stopping = new Map<Service, Leg>();
  for (const service of services) {
    const from = airportOf(service.from);
    const to = airportOf(service.to);
    const goesOn = onwardFlights.get(service);
    const type =
      stopping.get(service)?.aircraft.type ??
      chooseType(longerService(service, goesOn), date, (wanted) =>
        [from, to].every((airport) => !airport || hasStandFor(airport, service, wanted)),
      );
    const performance = performanceOf(type);
    const seed = legSeed(date, service);
    const leg: Leg = {
      service,
      performance,
      seed,
      aircraft: undefined as never,
      ...(from && { from }),
      ...(to && { to }),
    };
    const before =
      stopping.get(service) ?? takeWaitingAircraft(leg, waiting.get(`${service.from} ${service.airline} ${type}`));
    if (before) {
      leg.previous = before;
      before.next = leg;
    }
    leg.aircraft = leg.previous?.aircraft ?? newAircraft(service.airline, type);
    legs.push(leg);
    if (goesOn) stopping.set(goesOn, leg);
    else if (isTaiwan(service.to)) {
      const key = `${service.to} ${service.airline} ${type}`;
      const pool = waiting.get(key);
      if (pool) pool.push(leg);
      else waiting.set(key, [leg]);
    }
  }
  return legs.sort((left, right) => timeOf(left.service) - timeOf(right.service));
}

/**
 * Finds flights that stop in Taiwan and continue under the same number with the same aircraft. Returns the second part
 * of each flight by its first part.
 */
function findOnwardFlights(services: readonly Service[]): Map<Service, Service> {
  const inbound = new Map<string, Service>();
  const onwardFlights = new Map<Service, Service>();
  for (const service of services) {
    const arrival = inbound.get(service.code);
    if (arrival?.to === service.from) onwardFlights.set(arrival, service);
    if (!isTaiwan(service.from)) inbound.set(service.code, service);
  }
  return onwardFlights;
}

const longerService = (one: Service, other = one): Service =>
  other.arrives - other.departs > one.arrives - one.departs ? other : one;

/**
 * Finds an aircraft that has arrived early enough for a flight. Removes it from `pool`, the aircraft that are waiting.
 */
function takeWaitingAircraft(leg: Leg, pool: Leg[] = []): Leg | undefined {
  const index = pool.findIndex(
    ({ service }) => service.arrives + turnaroundOf(leg) <= leg.service.departs + 5 * MINUTE,
  );
  return index < 0 ? undefined : pool.splice(index, 1)[0];
}

/** Returns a number for a flight on a day. All random properties of the flight are calculated from it. */
export const legSeed = (date: string, { code, from }: Service): number => seedOf(date, code, from);

function hasStandFor(airport: AirportCode, service: Service, type: string): boolean {
  const performance = performanceOf(type);
  return airfieldOf(airport).stands.some(
    (stand) => fitsOn(stand, performance, service) && acceptsService(stand, service),
  );
}

export const turnaroundOf = ({ performance }: Leg): number =>
  performance.turboprop ? TURNAROUND_S.turboprop : performance.heavy ? TURNAROUND_S.heavy : TURNAROUND_S.narrow;

/** Whether an aircraft stays on its stand between two flights. If the time is too long, it is towed away. */
export const staysAtStand = (before: Leg, next: Leg): boolean =>
  before.to !== undefined && next.service.departs - before.service.arrives < MAX_STAY_S;

/** Returns the aircraft's arrival before a departure, if it has stayed on the same stand since then. */
export function arrivalAtSameStand(leg: Leg): AirportVisit | undefined {
  return leg.previous && staysAtStand(leg.previous, leg) ? leg.previous.flight?.arrival : undefined;
}

const airportOf = (iata: string): AirportCode | undefined => {
  const icao = PLACES.get(iata)?.icao;
  return AIRPORT_CODES.find((airport) => airport === icao);
};
