import { memoize } from '../../../data/lib/once';
import { pick, seededRandom, seedOf } from '../random';
import { offsetPoint, type RegionPoint, toRegion } from '../region';
import { clockSecondsAt, HOUR, MINUTE } from '../taipei';
import { aircraftSpecsOf } from '../timetable/fleet';
import { servicesOf, trafficDateAt } from '../timetable/timetable';
import type { Transponder } from './reports';
import {
  courseAlong,
  createTrackWriter,
  durationOf,
  lineLength,
  resampleEvenly,
  roundCorners,
  type Track,
} from './track';

type Airway = {
  points: readonly RegionPoint[];
  /** Number of flights per hour in the busiest hours. */
  perHour: number;
  airlines: readonly string[];
  types: readonly string[];
};

const toPolyline = (...places: [latitude: number, longitude: number][]) =>
  places.map(([latitude, longitude]) => toRegion(latitude, longitude));
const AIRLINES_TO_JAPAN = ['CPA', 'JAL', 'ANA', 'HKE', 'APJ', 'CSN'];
const AIRLINES_TO_SOUTH = ['SIA', 'PAL', 'THA', 'HVN', 'KAL', 'AAR', 'CEB', 'TGW'];
const LONG_HAUL_TYPES = ['A333', 'A359', 'B77W', 'B789', 'A321'];
const SHORT_HAUL_TYPES = ['A321', 'A320', 'B738'];

// Airways on which aircraft fly past Taiwan without landing. Their courses and traffic are estimates from public
// charts.
const AIRWAYS: readonly Airway[] = [
  {
    points: toPolyline([21.9, 117.3], [22.4, 119.4], [22.6, 121.3], [24.4, 124.1]),
    perHour: 7,
    airlines: AIRLINES_TO_JAPAN,
    types: LONG_HAUL_TYPES,
  },
  {
    points: toPolyline([24.1, 124.1], [22.3, 121.6], [22.1, 119.4], [21.6, 117.3]),
    perHour: 7,
    airlines: AIRLINES_TO_JAPAN,
    types: LONG_HAUL_TYPES,
  },
  {
    points: toPolyline([20.8, 121.4], [22.4, 121.9], [24.9, 122.5], [27.1, 123.1]),
    perHour: 6,
    airlines: AIRLINES_TO_SOUTH,
    types: LONG_HAUL_TYPES,
  },
  {
    points: toPolyline([27.1, 122.6], [24.8, 122.1], [22.4, 121.5], [20.8, 120.9]),
    perHour: 6,
    airlines: AIRLINES_TO_SOUTH,
    types: LONG_HAUL_TYPES,
  },
  {
    points: toPolyline([27.1, 121.2], [25.2, 119.9], [23.2, 118.4], [22, 117.3]),
    perHour: 9,
    airlines: ['CES', 'CSN', 'CXA', 'CHH', 'CSZ'],
    types: SHORT_HAUL_TYPES,
  },
  {
    points: toPolyline([22.3, 117.3], [23.5, 118.1], [25.5, 119.5], [27.1, 120.7]),
    perHour: 9,
    airlines: ['CES', 'CSN', 'CXA', 'CDG', 'CPA'],
    types: SHORT_HAUL_TYPES,
  },
  {
    points: toPolyline([20.8, 118.4], [22.7, 119.9], [24.1, 120.2], [27.1, 121.9]),
    perHour: 3,
    airlines: ['KAL', 'AAR', 'JNA', 'TWB'],
    types: SHORT_HAUL_TYPES,
  },
];
const LANE_M = 5000; // distance between the parallel lanes of an airway
const LEVEL_M = 600; // vertical distance between the heights at which aircraft fly
const SLOT_S = 5 * MINUTE;
const MAX_FLIGHT_S = 1.2 * HOUR; // the longest airway takes less than this
/**
 * Numbers in the call signs of aircraft that fly past Taiwan. `count` is a prime number, so that all numbers are used
 * before one is repeated. This takes ten hours.
 */
const NUMBERS = { first: 100, count: 877, stride: 389 };

/** How much traffic there is until an hour of the day, as a share of the traffic in the busiest hours. */
const TRAFFIC_SHARES = [
  { untilHour: 1.5, share: 0.4 },
  { untilHour: 6, share: 0.15 },
  { untilHour: 8, share: 0.6 },
  { untilHour: 22, share: 1 },
  { untilHour: 24, share: 0.6 },
];

function trafficShareAt(seconds: number): number {
  const hour = clockSecondsAt(seconds) / HOUR;
  return TRAFFIC_SHARES.find(({ untilHour }) => hour < untilHour)!.share;
}

/**
 * Returns the aircraft that are flying past Taiwan at a time, and those that have left the area within the last few
 * minutes.
 */
export function overflightsAt(now: number): Transponder[] {
  const found: Transponder[] = [];
  for (const airwayIndex of AIRWAYS.keys()) {
    for (let slot = Math.floor(now / SLOT_S); slot * SLOT_S > now - MAX_FLIGHT_S; slot--) {
      const aircraft = overflightIn(slot, airwayIndex, now);
      if (aircraft) found.push(aircraft);
    }
  }
  return found;
}

/**
 * Returns the aircraft that enters an airway within a slot of five minutes. Returns undefined if there is none, or if
 * it is not near Taiwan at the time `now`.
 */
function overflightIn(slot: number, airwayIndex: number, now: number): Transponder | undefined {
  const { perHour, airlines, types } = AIRWAYS[airwayIndex];
  const seed = seedOf('passing', airwayIndex, slot);
  const aircraftPerSlot = ((perHour * SLOT_S) / HOUR) * trafficShareAt(slot * SLOT_S);
  const hasAircraft = seededRandom(seed) <= aircraftPerSlot;
  if (!hasAircraft) return undefined;

  const type = pick(types, seed, 2);
  const lane = Math.floor(seededRandom(seed, 3) * 3);
  const levelsBelowCruise = Math.floor(seededRandom(seed, 4) * 4);
  const track = createOverflightTrack({ airwayIndex, type, lane, levelsBelowCruise });
  const start = slot * SLOT_S + Math.floor(seededRandom(seed, 1) * 60);
  const end = start + durationOf(track);
  const hasLeftRecently = end < now && end >= now - SLOT_S;
  const isFlying = start <= now && end >= now;
  if (!isFlying && !hasLeftRecently) return undefined;

  const callsign = `${pick(airlines, seed, 5)}${flightNumberIn(slot, airwayIndex)}`;
  const isUsedByOtherFlight = servicesOf(trafficDateAt(start)).some((service) => service.callsign === callsign);
  if (isUsedByOtherFlight) return undefined;
  return {
    // flights to or from Taiwan never have addresses in this range
    address: (0x600000 + (seed % 0xfffff)).toString(16),
    callsign,
    type,
    trackStartsAt: start,
    track: () => track,
    transmitsFrom: start,
    transmitsUntil: end,
    // the aircraft is in the air for the whole track
    takeOff: start - 1,
    landing: end + 1,
  };
}

function flightNumberIn(slot: number, airwayIndex: number): number {
  const flightIndex = slot * AIRWAYS.length + airwayIndex;
  return NUMBERS.first + ((flightIndex * NUMBERS.stride) % NUMBERS.count);
}

type OverflightRoute = { airwayIndex: number; type: string; lane: number; levelsBelowCruise: number };

const createOverflightTrack = memoize(
  ({ airwayIndex, type, lane, levelsBelowCruise }: OverflightRoute): Track => {
    const { points } = AIRWAYS[airwayIndex];
    const lanePoints = points.map((point, index) => offsetPoint(point, courseAlong(points, index) + 90, lane * LANE_M));
    const curvedLine = roundCorners(lanePoints, () => 25_000, 2000);
    const line = resampleEvenly(curvedLine, 4000);
    const spacingM = lineLength(line) / (line.length - 1);
    const { cruiseSpeed, cruiseHeight } = aircraftSpecsOf(type);
    const height = cruiseHeight - LEVEL_M * levelsBelowCruise;
    const writer = createTrackWriter();
    for (const [index, point] of line.entries())
      writer.add((index * spacingM) / cruiseSpeed, point, height, courseAlong(line, index));
    return writer.finish();
  },
  ({ airwayIndex, type, lane, levelsBelowCruise }) => [airwayIndex, type, lane, levelsBelowCruise].join(' '),
);
