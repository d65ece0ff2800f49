import { AIRPORT_CODES, type AirportCode } from '../../../app/src/core/capabilities';
import type { Flight } from '../flight';
import { airfieldOf, type Stand } from '../movement/airfield';
import { PLACES } from '../places';
import { seedOf } from '../random';
import { HOUR, MINUTE } from '../taipei';
import { type Aircraft, type AircraftSpecs, aircraftSpecsOf, chooseAircraftType, createFleet } from './fleet';
import { isTaiwan } from './round-trips';
import { acceptsService, fitsOn, type Stay } from './stand-book';
import type { Service } from './timetable';

const TURNAROUND_S = { turboprop: 25 * MINUTE, narrow: 45 * MINUTE, heavy: 65 * MINUTE };
const MAX_STAY_S = 3 * HOUR; // aircraft that stay longer are towed away, and back to a stand before their next flight
const MAX_LATE_S = 5 * MINUTE; // an aircraft can be ready this long after the scheduled departure of its next flight

/**
 * A flight in the timetable, with the aircraft that was chosen for it. Its exact times and stands are planned later.
 */
export type Leg = {
  service: Service;
  aircraft: Aircraft;
  specs: AircraftSpecs;
  seed: number;
  /** The airports of the flight. Undefined for those at which aircraft are not simulated on the ground. */
  simulatedOrigin: AirportCode | undefined;
  simulatedDestination: AirportCode | undefined;
  /** The flights of the same aircraft before and after this one. */
  previous: Leg | undefined;
  next?: Leg;
  flight?: Flight;
  /** Whether this flight will be planned as soon as the previous one has been planned. */
  isWaitingForPrevious?: boolean;
  /** The stand from which the aircraft departs. Undefined until the aircraft is there. */
  stand?: Stand;
  /**
   * The time on the stand before the departure, if the aircraft was towed there. Otherwise it is still on the stand of
   * its previous flight, and that flight has `stayAfterArrival`.
   */
  stayBeforeDeparture?: Stay;
  stayAfterArrival?: Stay;
};

/**
 * Chooses an aircraft for each flight. This is an aircraft of the same airline that has arrived early enough, or
 * otherwise a new one from the airline's fleet. The flights must be in the order of their times.
 */
export function linkAircraft(date: string, services: readonly Service[]): Leg[] {
  const takeFromFleet = createFleet(date);
  const servicesAfterStopover = findServicesAfterStopover(services);
  // Some flights stop in Taiwan and continue. The key is the second part, and the value the leg of the first.
  const legsBeforeStopover = new Map<Service, Leg>();
  const unusedArrivals: Leg[] = []; // the last flights of aircraft that have no next flight yet
  const legs: Leg[] = [];
  for (const service of services) {
    const legBeforeStopover = legsBeforeStopover.get(service);
    const serviceAfterStopover = servicesAfterStopover.get(service);
    const simulatedOrigin = simulatedAirportOf(service.from);
    const simulatedDestination = simulatedAirportOf(service.to);
    const airports = [simulatedOrigin, simulatedDestination].filter((airport) => airport !== undefined);
    const hasStands = (type: string) => airports.every((airport) => hasStandFor(airport, service, type));
    const longestService = longerService(service, serviceAfterStopover);
    const type = legBeforeStopover?.aircraft.type ?? chooseAircraftType(longestService, date, hasStands);
    const previous = legBeforeStopover ?? takeArrival(unusedArrivals, service, type);
    const aircraft = previous?.aircraft ?? takeFromFleet(service.airline, type);
    const leg: Leg = {
      service,
      aircraft,
      specs: aircraftSpecsOf(type),
      seed: legSeed(date, service),
      simulatedOrigin,
      simulatedDestination,
      previous,
    };
    legs.push(leg);
    if (previous) previous.next = leg;
    if (serviceAfterStopover) legsBeforeStopover.set(serviceAfterStopover, leg);
    else if (isTaiwan(service.to)) unusedArrivals.push(leg);
  }
  return legs;
}

/**
 * Finds flights that stop in Taiwan and continue under the same number with the same aircraft, such as Osaka - Taipei -
 * Bangkok. Returns the second part of each flight by its first part.
 */
function findServicesAfterStopover(services: readonly Service[]): Map<Service, Service> {
  const arrivalsFromAbroad = new Map<string, Service>();
  const servicesAfterStopover = new Map<Service, Service>();
  for (const service of services) {
    const arrival = arrivalsFromAbroad.get(service.code);
    if (arrival?.to === service.from) servicesAfterStopover.set(arrival, service);
    if (!isTaiwan(service.from)) arrivalsFromAbroad.set(service.code, service);
  }
  return servicesAfterStopover;
}

/** Returns the longer part of a flight that may have a stopover. Its aircraft is chosen to suit this part. */
function longerService(service: Service, serviceAfterStopover: Service | undefined): Service {
  if (!serviceAfterStopover) return service;
  const isSecondPartLonger =
    serviceAfterStopover.arrives - serviceAfterStopover.departs > service.arrives - service.departs;
  return isSecondPartLonger ? serviceAfterStopover : service;
}

/**
 * Finds an arrival whose aircraft can be used for a flight: of the same airline and type, and early enough. Removes it
 * from the list.
 */
function takeArrival(unusedArrivals: Leg[], service: Service, type: string): Leg | undefined {
  const turnaroundS = turnaroundOf(aircraftSpecsOf(type));
  const index = unusedArrivals.findIndex(
    (arrival) =>
      arrival.service.to === service.from &&
      arrival.service.airline === service.airline &&
      arrival.aircraft.type === type &&
      arrival.service.arrives + turnaroundS <= service.departs + MAX_LATE_S,
  );
  if (index < 0) return undefined;
  const [arrival] = unusedArrivals.splice(index, 1);
  return arrival;
}

/** Returns a number for a flight on a day. All random properties of the flight are calculated from it. */
export const legSeed = (date: string, { code, from }: Service): number => seedOf(date, code, from);

function hasStandFor(airport: AirportCode, service: Service, type: string): boolean {
  const specs = aircraftSpecsOf(type);
  return airfieldOf(airport).stands.some((stand) => fitsOn(stand, specs, service) && acceptsService(stand, service));
}

/** Returns the minimum time between the arrival of an aircraft and its next departure, in seconds. */
export function turnaroundOf({ turboprop, heavy }: AircraftSpecs): number {
  if (turboprop) return TURNAROUND_S.turboprop;
  return heavy ? TURNAROUND_S.heavy : TURNAROUND_S.narrow;
}

/** Whether an aircraft stays on its stand between two flights. If the time is too long, it is towed away. */
export function staysAtStand(previous: Leg, next: Leg): boolean {
  const arrivesAtStand = previous.simulatedDestination !== undefined;
  return arrivesAtStand && next.service.departs - previous.service.arrives < MAX_STAY_S;
}

const simulatedAirportOf = (iata: string): AirportCode | undefined => {
  const icao = PLACES.get(iata)?.icao;
  return AIRPORT_CODES.find((airport) => airport === icao);
};
