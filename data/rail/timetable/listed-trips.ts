/*
 * Turns published times into trips, with one builder for each form in which the times are
 * recorded. The two metro builders first select the records for the kind of day, convert minutes
 * to seconds and leave the rest to `createMetroTrip`. The railway builder has no day to select and
 * makes its stops itself, moving times where the published ones leave too little time to run or to
 * stop.
 */
import type { DayKind } from '../calendar';
import { patternOf, railNetwork } from '../network';
import { publishedTimes, railwayTrains } from './published';
import {
  type Call,
  createMetroTrip,
  findPattern,
  minRunS,
  RUNNING,
  runLengthM,
  type Trip,
  type TripStop,
} from './trip';

/** Trips of the Taipei Metro's lines that have a timetable. */
export function taipeiTrips(day: DayKind) {
  return publishedTimes()
    .listedTrips.filter(({ days }) => days.includes(day))
    .flatMap(({ line, trips }) => {
      const patterns = railNetwork().patterns.filter((pattern) => pattern.system === 'TRTC' && pattern.line === line);
      return trips.map(({ stations, minutes }) => {
        // `minutes` is shorter than `stations`, because the terminus has no departure. Its call
        // gets null instead of NaN.
        const calls = stations.map(
          (station, index): Call => ({
            station,
            departure: index < minutes.length ? minutes[index] * 60 : null,
            basis: 'published',
          }),
        );
        return createMetroTrip(findPattern(patterns, stations), calls);
      });
    });
}

/**
 * Trips of Kaohsiung's metro and light rail. Only their departures from the first station are published. The others are
 * estimated from the running times of a typical trip at noon.
 */
export function kaohsiungTrips(system: string, day: DayKind) {
  return publishedTimes()
    .fixedDurationTrips.filter(({ pattern, days }) => pattern.startsWith(system) && days.includes(day))
    .flatMap(({ pattern: id, offsetsS, minutes }) => {
      const pattern = patternOf(id);
      return minutes.map((minute) => {
        // A departure at minute 360 with an offset of 90 s gives 360 * 60 + 90 = 21690 s.
        const calls = pattern.stations.map(
          (station, index): Call => ({
            station,
            departure: minute * 60 + offsetsS[index],
            basis: index === 0 ? 'published' : 'estimated',
          }),
        );
        return createMetroTrip(pattern, calls);
      });
    });
}

/** Trips of a railway. The records hold a single day, which is used for every date. */
export function railwayTrips(system: 'THSR' | 'TRA'): Trip[] {
  const { dwellS } = RUNNING[system];
  return railwayTrains()
    .filter((train) => train.system === system)
    .map(({ number, serviceClass, direction, stops: calls }) => {
      const stops: TripStop[] = [];
      for (const [index, [station, publishedArrival, publishedDeparture]] of calls.entries()) {
        const previous = stops.at(-1);
        const isEnd = index === calls.length - 1;
        // Measured from the previous stop's adjusted departure, not its published one, so a delay
        // carries on down the trip until the timetable has enough slack to absorb it. The first
        // stop has no lower limit.
        const earliestArrival = previous
          ? previous.departure + minRunS(system, runLengthM(undefined, previous.station, station))
          : -Infinity;
        // Arrival moves forward to leave room for the dwell before the published departure, but
        // never to before the train can get here. With a dwell of 30 s and both times published as
        // 36000, it becomes 35970.
        const arrival = Math.max(
          isEnd ? publishedArrival : Math.min(publishedArrival, publishedDeparture - dwellS),
          earliestArrival,
        );
        // If the earliest arrival were 36050 instead, the train would leave at 36080. That is
        // minute 601 rather than the published 600, so the stop would count as estimated.
        const departure = Math.max(publishedDeparture, arrival + dwellS);
        const isInPublishedMinute = isEnd || Math.floor(departure / 60) === Math.floor(publishedDeparture / 60);
        stops.push({ station, arrival, departure, basis: isInPublishedMinute ? 'published' : 'estimated' });
      }
      return {
        id: `${system}-${number}`,
        system,
        line: system,
        service: 'railway',
        number,
        serviceClass,
        direction,
        stops,
      };
    });
}
