import type { AirportCode } from '../../app/src/core/capabilities';
import { createAirTrack, createGoAroundTrack } from './movement/air-moves';
import type { RunwayEnd, Stand } from './movement/airfield';
import type { GroundMove } from './movement/ground-moves';
import { variationOf } from './movement/manners';
import { durationOf, joinTracks, type Track } from './movement/track';
import { PLACES } from './places';
import { seededRandom } from './random';
import type { Leg } from './timetable/aircraft-links';
import type { Aircraft, Performance } from './timetable/fleet';
import { MINOR_RUNWAYS } from './timetable/minor-airports';
import type { Service } from './timetable/timetable';
import { isHeadwind, prevailingWindDirection } from './weather';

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
  performance: Performance;
  cancelled: boolean;
  departure?: AirportVisit;
  arrival?: AirportVisit;
  /** Times of lift-off and touchdown, at any airport. NaN if the flight is cancelled. */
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

/**
 * Creates a flight. If it departs from or arrives at one of the simulated airports, its times and runway there must
 * already be planned.
 */
export function createFlight(
  leg: Leg,
  plannedTimes: { departure?: AirportVisit; arrival?: AirportVisit; takeOff?: number },
): Flight {
  const { service, aircraft, performance, seed } = leg;
  const { departure, arrival } = plannedTimes;
  const runwayTime = arrival?.runwayTime ?? departure?.runwayTime ?? plannedTimes.takeOff!;
  const takeOffRunway = departure
    ? { end: departure.runwayEnd, point: departure.move.runwayPoint }
    : minorRunwayPoint(service.from, runwayTime, 'to');
  const landingRunway = arrival
    ? { end: arrival.runwayEnd, point: arrival.move.runwayPoint }
    : minorRunwayPoint(service.to, runwayTime, 'from');
  const goAround = arrival !== undefined && !takeOffRunway && seededRandom(seed, 5) < GO_AROUND_SHARE;
  const airTrack = (goAround ? createGoAroundTrack : createAirTrack)({
    ...(takeOffRunway && { takeOff: takeOffRunway }),
    ...(landingRunway && { landing: { ...landingRunway, excessSpeedMps: variationOf(leg).excessSpeedMps } }),
    ...(!takeOffRunway && { abroad: PLACES.get(service.from)! }),
    ...(!landingRunway && { abroad: PLACES.get(service.to)! }),
    performance,
  });
  const airTimeS = durationOf(airTrack);
  const takeOff = departure?.runwayTime ?? (arrival ? arrival.runwayTime - airTimeS : plannedTimes.takeOff!);
  const start = departure?.blockTime ?? takeOff;
  const landing = takeOff + airTimeS;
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
      (track ??= joinTracks(
        ...[departure?.move.track, airTrack, arrival?.move.track].filter((part) => part !== undefined),
      )),
  };
}

export function createCancelledFlight({ service, aircraft, performance }: Leg): Flight {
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

/** Returns the flight time from one of Taiwan's smaller airports to a runway, in seconds. */
export function airTimeFromMinorAirport({ service, performance, aircraft }: Leg, end: RunwayEnd): number {
  const key = [service.from, service.to, end.name, aircraft.type].join(' ');
  let seconds = airTimes.get(key);
  if (seconds === undefined) {
    const from = minorRunwayEnd(service.from, service.departs)!;
    seconds = durationOf(
      createAirTrack({ takeOff: { end: from, point: from.farEnd }, landing: { end, point: end.start }, performance }),
    );
    airTimes.set(key, seconds);
  }
  return seconds;
}

const airTimes = new Map<string, number>();

function minorRunwayEnd(iata: string, seconds: number): RunwayEnd | undefined {
  const ends = MINOR_RUNWAYS.get(PLACES.get(iata)?.icao ?? '');
  return ends?.find(({ course }) => isHeadwind(course, prevailingWindDirection('RCTP', seconds))) ?? ends?.[0];
}

function minorRunwayPoint(iata: string, seconds: number, side: 'from' | 'to') {
  const end = minorRunwayEnd(iata, seconds);
  return end && { end, point: side === 'from' ? end.start : end.farEnd };
}
