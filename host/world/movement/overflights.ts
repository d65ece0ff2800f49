import { pick, seededRandom, seedOf } from '../random';
import { courseBetween, offsetPoint, type RegionPoint, toRegion } from '../region';
import { DAY, HOUR, MINUTE } from '../taipei';
import { performanceOf } from '../timetable/fleet';
import { servicesOf, trafficDateAt } from '../timetable/timetable';
import type { Transponder } from './reports';
import { createTrackWriter, lineLength, resampleEvenly, roundCorners, type Track } from './track';

type Airway = {
  points: readonly RegionPoint[];
  /** Number of flights per hour in the busiest hours. */
  perHour: number;
  airlines: readonly string[];
  types: readonly string[];
};

const toPolyline = (...places: [latitude: number, longitude: number][]) =>
  places.map(([north, east]) => toRegion(north, east));
const JAPAN = ['CPA', 'JAL', 'ANA', 'HKE', 'APJ', 'CSN'];
const SOUTH = ['SIA', 'PAL', 'THA', 'HVN', 'KAL', 'AAR', 'CEB', 'TGW'];
const WIDE = ['A333', 'A359', 'B77W', 'B789', 'A321'];
const NARROW = ['A321', 'A320', 'B738'];

// Airways on which aircraft fly past Taiwan without landing. Their courses and traffic are estimates from public
// charts.
const AIRWAYS: readonly Airway[] = [
  {
    points: toPolyline([21.9, 117.3], [22.4, 119.4], [22.6, 121.3], [24.4, 124.1]),
    perHour: 7,
    airlines: JAPAN,
    types: WIDE,
  },
  {
    points: toPolyline([24.1, 124.1], [22.3, 121.6], [22.1, 119.4], [21.6, 117.3]),
    perHour: 7,
    airlines: JAPAN,
    types: WIDE,
  },
  {
    points: toPolyline([20.8, 121.4], [22.4, 121.9], [24.9, 122.5], [27.1, 123.1]),
    perHour: 6,
    airlines: SOUTH,
    types: WIDE,
  },
  {
    points: toPolyline([27.1, 122.6], [24.8, 122.1], [22.4, 121.5], [20.8, 120.9]),
    perHour: 6,
    airlines: SOUTH,
    types: WIDE,
  },
  {
    points: toPolyline([27.1, 121.2], [25.2, 119.9], [23.2, 118.4], [22, 117.3]),
    perHour: 9,
    airlines: ['CES', 'CSN', 'CXA', 'CHH', 'CSZ'],
    types: NARROW,
  },
  {
    points: toPolyline([22.3, 117.3], [23.5, 118.1], [25.5, 119.5], [27.1, 120.7]),
    perHour: 9,
    airlines: ['CES', 'CSN', 'CXA', 'CDG', 'CPA'],
    types: NARROW,
  },
  {
    points: toPolyline([20.8, 118.4], [22.7, 119.9], [24.1, 120.2], [27.1, 121.9]),
    perHour: 3,
    airlines: ['KAL', 'AAR', 'JNA', 'TWB'],
    types: NARROW,
  },
];
const LANE_M = 5000;
const SLOT_S = 5 * MINUTE;
/**
 * Numbers in the call signs of aircraft that fly past Taiwan. `count` is a prime number, so that all numbers are used
 * before one is repeated. This takes ten hours.
 */
const NUMBERS = { first: 100, count: 877, stride: 389 };

/** Returns how much traffic there is at a time of day, as a share of the traffic in the busiest hours. */
const trafficShareAt = (seconds: number): number => {
  const hour = ((seconds + 8 * HOUR) % DAY) / HOUR;
  return hour < 1.5 ? 0.4 : hour < 6 ? 0.15 : hour < 8 ? 0.6 : hour < 22 ? 1 : 0.6;
};

const tracks = new Map<string, Track>();

/**
 * Returns the aircraft that are flying past Taiwan at a time. On each airway, at most one aircraft starts every five
 * minutes.
 */
export function overflightsAt(now: number): Transponder[] {
  const found: Transponder[] = [];
  for (const [airway, { points, perHour, airlines, types }] of AIRWAYS.entries()) {
    for (let slot = Math.floor(now / SLOT_S); slot * SLOT_S > now - 1.2 * HOUR; slot--) {
      const seed = seedOf('passing', airway, slot);
      if (seededRandom(seed) > ((perHour * SLOT_S) / HOUR) * trafficShareAt(slot * SLOT_S)) continue;
      const trackStartsAt = slot * SLOT_S + Math.floor(seededRandom(seed, 1) * 60);
      const type = pick(types, seed, 2);
      const lane = Math.floor(seededRandom(seed, 3) * 3);
      const track = createOverflightTrack(airway, points, type, lane, Math.floor(seededRandom(seed, 4) * 4));
      const end = trackStartsAt + track.times[track.times.length - 1];
      if (trackStartsAt > now || end < now - SLOT_S) continue;
      const number = NUMBERS.first + (((slot * AIRWAYS.length + airway) * NUMBERS.stride) % NUMBERS.count);
      const callsign = pick(airlines, seed, 5) + number;
      if (servicesOf(trafficDateAt(trackStartsAt)).some((service) => service.callsign === callsign)) continue;
      found.push({
        // flights to or from Taiwan never have addresses in this range
        address: (0x600000 + (seed % 0xfffff)).toString(16),
        callsign,
        type,
        trackStartsAt,
        track: () => track,
        transmitsFrom: trackStartsAt,
        transmitsUntil: end,
        takeOff: trackStartsAt - 1,
        landing: end + 1,
      });
    }
  }
  return found;
}

function createOverflightTrack(
  airway: number,
  points: readonly RegionPoint[],
  type: string,
  lane: number,
  levelsBelowCruise: number,
): Track {
  const key = [airway, type, lane, levelsBelowCruise].join(' ');
  let track = tracks.get(key);
  if (!track) {
    const shiftedPoints = points.map((point, index) => {
      const course = courseBetween(points[Math.max(0, index - 1)], points[Math.min(points.length - 1, index + 1)]);
      return offsetPoint(point, course + 90, lane * LANE_M);
    });
    const line = resampleEvenly(
      roundCorners(shiftedPoints, () => 25_000, 2000),
      4000,
    );
    const { cruiseSpeed, cruiseHeight } = performanceOf(type);
    const step = lineLength(line) / (line.length - 1);
    const writer = createTrackWriter();
    for (const [index, point] of line.entries()) {
      const ahead = courseBetween(line[Math.max(0, index - 1)], line[Math.min(line.length - 1, index + 1)]);
      writer.add((index * step) / cruiseSpeed, point, cruiseHeight - 600 * levelsBelowCruise, ahead);
    }
    tracks.set(key, (track = writer.finish()));
  }
  return track;
}
