import { metresBetween } from '../lon-lat';
import { type RailPattern, type RailService, type RailSystem, stationOf, type TimeBasis } from '../network';

/**
 * A stop of a trip. Times are seconds after midnight of the service day, and continue after the next midnight. `basis`
 * tells whether the departure time is published or estimated.
 */
export type TripStop = { station: string; arrival: number; departure: number; basis: TimeBasis };

/** The journey of one train from its first station to its last. */
export type Trip = {
  /** Unique within a service day. */
  id: string;
  system: RailSystem;
  line: string;
  /** Only for metros. A trip may start later, end earlier or skip stations of its pattern. */
  pattern?: RailPattern;
  service: RailService | 'railway';
  /** The operator's train number. Metro trains have none, so they are numbered for each line and day. */
  number?: string;
  serviceClass?: string;
  /**
   * For metros, the direction of `pattern`. For High Speed Rail, 0 is southbound and 1 is northbound. Missing for
   * Taiwan Railway, whose trains can change direction on the way.
   */
  direction?: 0 | 1;
  stops: TripStop[];
};

/** Maximum speeds, and estimated stopping times for stations where only the departure is published. */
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

const START_AND_STOP_S = 12; // minimum time lost by accelerating and braking
// If the timetable allows more time than the run takes, a train arrives at most this much later than it could, and
// spends the rest of the time at the platform.
const MAX_SLACK_S = 60;

/** A stop of which only the departure is known, in seconds after midnight. It may be null at a trip's last station. */
export type Call = { station: string; departure: number | null; basis: TimeBasis };

/** Distance between two stations in metres: along the track if there is a pattern, and otherwise in a straight line. */
export function runLengthM(pattern: RailPattern | undefined, from: string, to: string): number {
  if (!pattern) return metresBetween(stationOf(from).position, stationOf(to).position);
  return pattern.metres[pattern.stations.lastIndexOf(to)] - pattern.metres[pattern.stations.indexOf(from)];
}

export const minRunS = (system: RailSystem, metres: number): number =>
  Math.ceil(metres / (RUNNING[system].topKmh / 3.6)) + START_AND_STOP_S;

/**
 * Adds arrival times to the stops of a metro trip. Timetables give whole minutes, so the time between two departures
 * can be too short for the train. The second departure is then later than published. If that moves it into another
 * minute, it counts as estimated.
 */
function addArrivals(pattern: RailPattern, calls: readonly Call[]): TripStop[] {
  const { dwellS } = RUNNING[pattern.system];
  const stops: TripStop[] = [];
  for (const { station, departure: publishedDeparture, basis } of calls) {
    const previous = stops.at(-1);
    if (!previous) {
      stops.push({
        station,
        arrival: Number(publishedDeparture) - dwellS,
        departure: Number(publishedDeparture),
        basis,
      });
      continue;
    }
    const hops = pattern.hops.slice(pattern.stations.indexOf(previous.station), pattern.stations.lastIndexOf(station));
    const minDurationS = minRunS(pattern.system, runLengthM(pattern, previous.station, station));
    const runS = Math.max(
      hops.reduce((sum, hop) => sum + hop.runS, 0),
      minDurationS,
    );
    if (publishedDeparture === null) {
      const arrival = previous.departure + runS;
      stops.push({ station, arrival, departure: arrival + dwellS, basis: hops[0].basis });
      continue;
    }
    const departure = Math.max(publishedDeparture, previous.departure + minDurationS + dwellS);
    // Kaohsiung's scene derives arrivals from the departures and a fixed stopping time, so the trips must do the same.
    const latestArrival = pattern.system.startsWith('K') ? Infinity : previous.departure + runS + MAX_SLACK_S;
    const isInPublishedMinute = Math.floor(departure / 60) === Math.floor(publishedDeparture / 60);
    stops.push({
      station,
      arrival: Math.min(departure - dwellS, latestArrival),
      departure,
      basis: isInPublishedMinute ? basis : 'estimated',
    });
  }
  return stops;
}

export function createMetroTrip(pattern: RailPattern, calls: readonly Call[]): Omit<Trip, 'id'> {
  const { system, line, service, direction } = pattern;
  return { system, line, pattern, service, direction, stops: addArrivals(pattern, calls) };
}

/** The pattern with the fewest stations that calls at all the given ones in their order. */
export function findPattern(patterns: readonly RailPattern[], stations: readonly string[]): RailPattern {
  const candidates = patterns.filter((pattern) => {
    let previousIndex = -1;
    for (const station of stations) {
      const index = pattern.stations.indexOf(station);
      if (index <= previousIndex) return false;
      previousIndex = index;
    }
    return true;
  });
  if (!candidates.length) throw new Error(`data/records/rail has no pattern for the trip ${stations.join(' ')}`);
  return candidates.reduce((best, pattern) => (pattern.stations.length < best.stations.length ? pattern : best));
}
