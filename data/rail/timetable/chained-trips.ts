import type { DayKind } from '../calendar';
import { type RailPattern, railNetwork } from '../network';
import { publishedTimes, type StationTimes } from './published';
import { type Call, createMetroTrip, findPattern } from './trip';

// A departure can belong to a train from the previous station if it is at most this much earlier or later than the
// running time predicts. Local trains can be late, because they let express trains pass.
const MAX_EARLY_MIN = 1;
const MAX_LATE_MIN = 8;
const MAX_SKIPPED_STATIONS = 4; // maximum number of stations that a rush-hour train skips in a row
const SAVED_PER_SKIPPED_STOP_MIN = 2;

/** One train's departures so far: index of the station in the pattern, and minute of the day. */
type TrainDepartures = { stationIndex: number; minute: number }[];

/**
 * Builds the Airport MRT's trips. The operator publishes only the departures of each station, so each train is followed
 * from station to station by its running times.
 */
export function buildAirportMrtTrips(day: DayKind) {
  const patterns = railNetwork().patterns.filter(({ system }) => system === 'TYMC');
  const groups = new Map<string, StationTimes[]>();
  for (const times of publishedTimes().stationTimes.filter(({ days }) => days.includes(day))) {
    const key = `${times.direction} ${times.service} ${times.to}`;
    groups.set(key, [...(groups.get(key) ?? []), times]);
  }
  return [...groups.values()].flatMap((group) => {
    const { direction, service, to } = group[0];
    const candidates = patterns.filter((pattern) => pattern.direction === direction && pattern.service === service);
    const longest = candidates.reduce((best, pattern) =>
      pattern.stations.length > best.stations.length ? pattern : best,
    );
    // Some expresses are listed with the line's terminus as destination, but turn back one station earlier.
    const end = longest.stations.includes(to) ? to : longest.stations[longest.stations.length - 1];
    return groupDeparturesByTrain(longest, group).map((train) => {
      const calls: Call[] = train.map(({ stationIndex, minute }) => ({
        station: longest.stations[stationIndex],
        departure: minute * 60,
        basis: 'published',
      }));
      // The train ends at the station after its last published departure.
      const last = longest.stations[Math.min(train[train.length - 1].stationIndex + 1, longest.stations.indexOf(end))];
      calls.push({ station: last, departure: null, basis: 'published' });
      return createMetroTrip(
        findPattern(
          candidates,
          calls.map(({ station }) => station),
        ),
        calls,
      );
    });
  });
}

/**
 * Follows each train from station to station, and returns the departures of each. A departure that fits no earlier
 * train begins a new one.
 */
function groupDeparturesByTrain(pattern: RailPattern, group: readonly StationTimes[]): TrainDepartures[] {
  const trains: TrainDepartures[] = [];
  pattern.stations.forEach((station, stationIndex) => {
    const minutes = group.filter((times) => times.station === station).flatMap((times) => times.minutes);
    const candidates = trains.flatMap((train) => findNextDepartures(pattern, train, stationIndex, minutes));
    const trainsByDepartureIndex = assignTrainsToDepartures(candidates);
    for (const [departureIndex, minute] of minutes.entries()) {
      const train = trainsByDepartureIndex.get(departureIndex);
      if (train) train.push({ stationIndex, minute });
      else trains.push([{ stationIndex, minute }]);
    }
  });
  return trains;
}

/** A departure that can belong to a train. `deviation` is from the expected time, in minutes. */
type Candidate = { train: TrainDepartures; departureIndex: number; skipsStations: boolean; deviation: number };

/** Assigns each departure to at most one train, and each train to at most one departure. */
function assignTrainsToDepartures(candidates: readonly Candidate[]): Map<number, TrainDepartures> {
  // Trains that called at the previous station are matched first, then those with the smallest deviation.
  const bestFirst = candidates.toSorted(
    (a, b) => Number(a.skipsStations) - Number(b.skipsStations) || a.deviation - b.deviation,
  );
  const trainsByDepartureIndex = new Map<number, TrainDepartures>();
  const assignedTrains = new Set<TrainDepartures>();
  for (const { train, departureIndex } of bestFirst) {
    if (assignedTrains.has(train) || trainsByDepartureIndex.has(departureIndex)) continue;
    trainsByDepartureIndex.set(departureIndex, train);
    assignedTrains.add(train);
  }
  return trainsByDepartureIndex;
}

/** Finds the published departures from a station that could be those of the given train. */
function findNextDepartures(
  pattern: RailPattern,
  train: TrainDepartures,
  stationIndex: number,
  minutes: readonly number[],
): Candidate[] {
  const previous = train[train.length - 1];
  const skippedStations = stationIndex - previous.stationIndex - 1;
  if (skippedStations > MAX_SKIPPED_STATIONS) return [];
  const runS = pattern.hops.slice(previous.stationIndex, stationIndex).reduce((sum, hop) => sum + hop.runS, 0);
  const expectedMinute = previous.minute + runS / 60;
  const maxEarlyMin = MAX_EARLY_MIN + skippedStations * SAVED_PER_SKIPPED_STOP_MIN;
  const firstMinute = Math.max(expectedMinute - maxEarlyMin, previous.minute + 1);
  const lastMinute = expectedMinute + MAX_LATE_MIN;
  return minutes
    .map((minute, departureIndex) => ({ minute, departureIndex }))
    .filter(({ minute }) => minute >= firstMinute && minute <= lastMinute)
    .map(({ minute, departureIndex }) => {
      const deviation = Math.abs(minute - expectedMinute);
      return { train, departureIndex, skipsStations: skippedStations > 0, deviation };
    });
}
