import type { AirportCode } from '../../app/src/core/capabilities';
import { airMove, airMoveWithGoAround } from './movement/air-moves';
import type { RunwayEnd, Stand } from './movement/airfield';
import type { GroundMove } from './movement/ground-moves';
import { mannerOf } from './movement/manners';
import { durationOf, joinTracks, type Track } from './movement/track';
import { PLACES } from './places';
import { chance } from './random';
import type { Leg } from './timetable/aircraft-links';
import type { Aircraft, Performance } from './timetable/fleet';
import { MINOR_RUNWAYS } from './timetable/minor-airports';
import type { Service } from './timetable/timetable';
import { isHeadwind, prevailingWind } from './weather';

/** What happens at one of the four airports. Unix seconds. */
export type AirportCall = {
  airport: AirportCode;
  stand: Stand;
  end: RunwayEnd;
  move: GroundMove;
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
  /** Since when and until when it is heard at its stands, if that is longer than usual. */
  sendsFrom?: number;
  /** When it was heard there before, without its crew. */
  stood?: { from: number; to: number; callsign: string };
  sendsUntil?: number;
  track(): Track;
};

const GO_AROUND_SHARE = 0.006;

/** The whole flight, once it is settled when and where it uses the airports that have stands. */
export function flightOf(
  leg: Leg,
  known: { departure?: AirportCall; arrival?: AirportCall; takeOff?: number },
): Flight {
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
    ...(to && { landing: { ...to, slowsLateMps: mannerOf(leg).slowsLateMps } }),
    ...(!from && { abroad: PLACES.get(service.from)! }),
    ...(!to && { abroad: PLACES.get(service.to)! }),
    performance,
  });
  const flying = durationOf(air);
  const takeOff = departure?.runwayTime ?? (arrival ? arrival.runwayTime - flying : known.takeOff!);
  const start = departure?.blockTime ?? takeOff;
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

export function cancelledFlight({ service, aircraft, performance }: Leg): Flight {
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

/** How long a domestic flight is in the air, as far as that is known before its runway is. */
export function airTime({ service, performance, aircraft }: Leg, end: RunwayEnd): number {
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

const airTimes = new Map<string, number>();

function minorEnd(iata: string, seconds: number): RunwayEnd | undefined {
  const ends = MINOR_RUNWAYS.get(PLACES.get(iata)?.icao ?? '');
  return ends?.find(({ course }) => isHeadwind(course, prevailingWind('RCTP', seconds))) ?? ends?.[0];
}

function minorPoint(iata: string, seconds: number, side: 'from' | 'to') {
  const end = minorEnd(iata, seconds);
  return end && { end, point: end[side] };
}
