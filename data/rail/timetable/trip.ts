import { metresBetween } from '../lon-lat';
import { type RailPattern, type RailService, type RailSystem, stationOf, type TimeBasis } from '../network';

/** Seconds after the service day's midnight; they go on past the next one. `basis` is that of the departure. */
export type TripStop = { station: string; arrival: number; departure: number; basis: TimeBasis };

/** One train from its first station to its last. */
export type Trip = {
  /** Unique within a service day. */
  id: string;
  system: RailSystem;
  line: string;
  /** Metros only. A trip may begin late, end early or pass some of the pattern's stations. */
  pattern?: RailPattern;
  service: RailService | 'railway';
  /** A railway's train number; on a metro our own count. */
  number?: string;
  serviceClass?: string;
  /** That of the pattern; on the high-speed line 1 is northbound. Taiwan Railway's changes along the way. */
  direction?: 0 | 1;
  stops: TripStop[];
};

/** Top speeds, and how long a train stands where only its departure is published (estimates). */
export const RUNNING = {
  TYMC: { topKmh: 100, dwellS: 40 },
  TRTC: { topKmh: 80, dwellS: 25 },
  KRTC: { topKmh: 80, dwellS: 20 },
  KLRT: { topKmh: 50, dwellS: 20 },
  TMRT: { topKmh: 70, dwellS: 25 },
  NTMC: { topKmh: 70, dwellS: 25 },
  THSR: { topKmh: 300, dwellS: 60 },
  TRA: { topKmh: 130, dwellS: 30 },
} satisfies Record<RailSystem, { topKmh: number; dwellS: number }>;

const START_AND_STOP_S = 12; // what speeding up and braking cost at the least
const MAX_SLACK_S = 60; // a train that has more time than this to spare waits at the platform

/** A departure as it is known; the last station of a trip may have none. */
export type Call = { station: string; departure: number | null; basis: TimeBasis };

/** Metres between two stations: along the track where the pattern has both, else straight. */
export function metresOfRun(pattern: RailPattern | undefined, from: string, to: string): number {
  if (!pattern) return metresBetween(stationOf(from).position, stationOf(to).position);
  return pattern.metres[pattern.stations.lastIndexOf(to)] - pattern.metres[pattern.stations.indexOf(from)];
}

export const minRunS = (system: RailSystem, metres: number): number =>
  Math.ceil(metres / (RUNNING[system].topKmh / 3.6)) + START_AND_STOP_S;

/**
 * Gives a metro trip its arrivals. Timetables name whole minutes, so two departures can lie closer than a train can
 * manage: the second then moves on within its minute, and counts as an estimate if it has to leave that.
 */
function settleStops(pattern: RailPattern, calls: readonly Call[]): TripStop[] {
  const { dwellS } = RUNNING[pattern.system];
  const stops: TripStop[] = [];
  for (const { station, departure: named, basis } of calls) {
    const before = stops.at(-1);
    if (!before) {
      stops.push({ station, arrival: Number(named) - dwellS, departure: Number(named), basis });
      continue;
    }
    const hops = pattern.hops.slice(pattern.stations.indexOf(before.station), pattern.stations.lastIndexOf(station));
    const minDurationS = minRunS(pattern.system, metresOfRun(pattern, before.station, station));
    const runS = Math.max(
      hops.reduce((sum, hop) => sum + hop.runS, 0),
      minDurationS,
    );
    if (named === null) {
      const arrival = before.departure + runS;
      stops.push({ station, arrival, departure: arrival + dwellS, basis: hops[0].basis });
      continue;
    }
    const departure = Math.max(named, before.departure + minDurationS + dwellS);
    // Kaohsiung's scene knows only departures and the one dwell, so there the arrival follows from them alone.
    const latest = pattern.system.startsWith('K') ? Infinity : before.departure + runS + MAX_SLACK_S;
    const keepsMinute = Math.floor(departure / 60) === Math.floor(named / 60);
    stops.push({
      station,
      arrival: Math.min(departure - dwellS, latest),
      departure,
      basis: keepsMinute ? basis : 'estimated',
    });
  }
  return stops;
}

export function metroTrip(pattern: RailPattern, calls: readonly Call[]): Omit<Trip, 'id'> {
  const { system, line, service, direction } = pattern;
  return { system, line, pattern, service, direction, stops: settleStops(pattern, calls) };
}

/** The shortest of the patterns that call at all the stations, in their order. */
export function patternThrough(patterns: readonly RailPattern[], stations: readonly string[]): RailPattern {
  const fitting = patterns.filter((pattern) => {
    const places = stations.map((station) => pattern.stations.indexOf(station));
    return places.every((place, index) => place > (index ? places[index - 1] : -1));
  });
  if (!fitting.length) throw new Error(`data/records/rail has no pattern for the trip ${stations.join(' ')}`);
  return fitting.reduce((best, pattern) => (pattern.stations.length < best.stations.length ? pattern : best));
}
