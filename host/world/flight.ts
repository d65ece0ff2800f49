import type { AirportCode } from '../../app/src/core/capabilities';
import { memoize, once } from '../../data/lib/once';
import { createAirTrack, createGoAroundTrack } from './movement/air-moves';
import type { RunwayEnd, Stand } from './movement/airfield';
import type { GroundMove } from './movement/ground-moves';
import { flightVariationOf } from './movement/manners';
import { durationOf, EMPTY_TRACK, joinTracks, type Track } from './movement/track';
import { PLACES } from './places';
import { seededRandom } from './random';
import type { RegionPoint } from './region';
import type { Leg } from './timetable/aircraft-links';
import type { Aircraft, AircraftSpecs } from './timetable/fleet';
import { SMALL_AIRPORT_RUNWAYS } from './timetable/small-airports';
import type { Service } from './timetable/timetable';
import { findEndAgainstWind } from './weather';

/**
 * The part of a flight that takes place at one of the simulated airports: its departure or its arrival. Times are Unix
 * seconds.
 */
export type AirportVisit = {
  airport: AirportCode;
  stand: Stand;
  runwayEnd: RunwayEnd;
  move: GroundMove;
  /** Time of lift-off or touchdown. */
  runwayTime: number;
  /** Time at which the aircraft leaves its stand, or reaches it. */
  blockTime: number;
};

export type Flight = {
  service: Service;
  aircraft: Aircraft;
  specs: AircraftSpecs;
  cancelled: boolean;
  departure?: AirportVisit;
  arrival?: AirportVisit;
  /** Times of lift-off and touchdown, also at airports that are not simulated. NaN if the flight is cancelled. */
  takeOff: number;
  landing: number;
  goAround: boolean;
  /** Times of the first and last position on the track. */
  start: number;
  end: number;
  /**
   * When the aircraft begins to transmit its position before the departure. By default, this is shortly before the
   * pushback.
   */
  transmitsFrom?: number;
  /**
   * An earlier time span in which the parked aircraft transmits, but still with the call sign of its previous flight.
   */
  previousCallsignSpan?: { from: number; to: number; callsign: string };
  /**
   * When the aircraft stops transmitting its position after the arrival. By default, this is a few minutes after
   * parking.
   */
  transmitsUntil?: number;
  track(): Track;
};

const GO_AROUND_SHARE = 0.006;
const WIND_AIRPORT = 'RCTP'; // Taiwan's smaller airports have no weather of their own, and use this airport's wind

/**
 * The part of a flight that is planned first. The rest is calculated from it. Exactly one member is set: the departure
 * or arrival at a simulated airport, or the time of the take-off if the flight has neither.
 */
type FlightPlan = { departure?: AirportVisit; arrival?: AirportVisit; takeOff?: number };

/** Creates a flight, with its movements on the ground and in the air. */
export function createFlight(leg: Leg, plan: FlightPlan): Flight {
  const { service, aircraft, specs, seed } = leg;
  const { departure, arrival } = plan;
  const plannedAt = departure?.runwayTime ?? arrival?.runwayTime ?? plan.takeOff!;
  const liftOffPlace = departure ? runwayPlaceOf(departure) : liftOffPlaceAtSmallAirport(service.from, plannedAt);
  const touchdownPlace = arrival ? runwayPlaceOf(arrival) : touchdownPlaceAtSmallAirport(service.to, plannedAt);

  const isFromAbroad = liftOffPlace === undefined;
  const goAround = arrival !== undefined && isFromAbroad && seededRandom(seed, 5) < GO_AROUND_SHARE;
  const createFlightTrack = goAround ? createGoAroundTrack : createAirTrack;
  const airTrack = createFlightTrack({
    from: PLACES.get(service.from)!,
    to: PLACES.get(service.to)!,
    takeOff: liftOffPlace,
    landing: touchdownPlace && { ...touchdownPlace, lateSpeedLossMps: flightVariationOf(leg).lateSpeedLossMps },
    specs,
  });
  const airTimeS = durationOf(airTrack);
  const takeOff = arrival ? arrival.runwayTime - airTimeS : plannedAt;
  const landing = takeOff + airTimeS;
  const trackParts = [departure?.move.track, airTrack, arrival?.move.track].filter((part) => part !== undefined);
  return {
    service,
    aircraft,
    specs,
    cancelled: false,
    ...(departure && { departure }),
    ...(arrival && { arrival }),
    takeOff,
    landing,
    goAround,
    start: departure?.blockTime ?? takeOff,
    end: arrival?.blockTime ?? landing,
    track: once(() => joinTracks(...trackParts)),
  };
}

const NEVER = Number.NaN;

export function createCancelledFlight({ service, aircraft, specs }: Leg): Flight {
  return {
    service,
    aircraft,
    specs,
    cancelled: true,
    takeOff: NEVER,
    landing: NEVER,
    goAround: false,
    start: service.departs,
    end: service.departs,
    track: () => EMPTY_TRACK,
  };
}

/** Returns the time from a flight's lift-off to its touchdown on a runway, in seconds. */
export const airTimeOf = (leg: Leg, landingEnd: RunwayEnd): number =>
  calculateAirTime({ leg, takeOff: liftOffPlaceAtSmallAirport(leg.service.from, leg.service.departs), landingEnd });

type AirTimeOptions = { leg: Leg; takeOff: RunwayPlace | undefined; landingEnd: RunwayEnd };

const calculateAirTime = memoize(
  ({ leg: { service, specs }, takeOff, landingEnd }: AirTimeOptions) => {
    const track = createAirTrack({
      from: PLACES.get(service.from)!,
      to: PLACES.get(service.to)!,
      takeOff,
      landing: { runwayEnd: landingEnd, point: landingEnd.start },
      specs,
    });
    return durationOf(track);
  },
  ({ leg: { service, aircraft }, takeOff, landingEnd }) =>
    [service.from, takeOff?.runwayEnd.name, service.to, landingEnd.name, aircraft.type].join(' '),
);

/** A runway with the point on it where an aircraft lifts off or touches down. */
type RunwayPlace = { runwayEnd: RunwayEnd; point: RegionPoint };

const runwayPlaceOf = ({ runwayEnd, move }: AirportVisit): RunwayPlace => ({ runwayEnd, point: move.runwayPoint });

/** Returns where aircraft lift off at one of Taiwan's smaller airports. Returns undefined for foreign airports. */
function liftOffPlaceAtSmallAirport(iata: string, seconds: number): RunwayPlace | undefined {
  const runwayEnd = runwayEndAtSmallAirport(iata, seconds);
  return runwayEnd && { runwayEnd, point: runwayEnd.farEnd };
}

/** Returns where aircraft touch down at one of Taiwan's smaller airports. Returns undefined for foreign airports. */
function touchdownPlaceAtSmallAirport(iata: string, seconds: number): RunwayPlace | undefined {
  const runwayEnd = runwayEndAtSmallAirport(iata, seconds);
  return runwayEnd && { runwayEnd, point: runwayEnd.start };
}

/** Returns the runway of one of Taiwan's smaller airports, in the direction against the wind. */
function runwayEndAtSmallAirport(iata: string, seconds: number): RunwayEnd | undefined {
  const ends = SMALL_AIRPORT_RUNWAYS.get(PLACES.get(iata)!.icao);
  return ends && findEndAgainstWind(ends, WIND_AIRPORT, seconds);
}
