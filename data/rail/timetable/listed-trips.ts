import type { DayKind } from '../calendar';
import { patternOf, railNetwork } from '../network';
import { publishedTimes, railwayTrains } from './published';
import { type Call, metresOfRun, metroTrip, minRunS, patternThrough, RUNNING, type Trip, type TripStop } from './trip';

/** Taipei's lines with a timetable. */
export function taipeiTrips(day: DayKind) {
  return publishedTimes()
    .listedTrips.filter(({ days }) => days.includes(day))
    .flatMap(({ line, trips }) => {
      const patterns = railNetwork().patterns.filter((pattern) => pattern.system === 'TRTC' && pattern.line === line);
      return trips.map(({ stations, minutes }) => {
        const calls = stations.map(
          (station, at): Call => ({
            station,
            departure: at < minutes.length ? minutes[at] * 60 : null,
            basis: 'published',
          }),
        );
        return metroTrip(patternThrough(patterns, stations), calls);
      });
    });
}

/** Only the first departure is the trip's own: the times after it are those of a usual trip at noon. */
export function kaohsiungTrips(system: string, day: DayKind) {
  return publishedTimes()
    .evenTrips.filter(({ pattern, days }) => pattern.startsWith(system) && days.includes(day))
    .flatMap(({ pattern: id, offsetsS, minutes }) => {
      const pattern = patternOf(id);
      return minutes.map((minute) =>
        metroTrip(
          pattern,
          pattern.stations.map((station, at) => ({
            station,
            departure: minute * 60 + offsetsS[at],
            basis: at ? 'estimated' : 'published',
          })),
        ),
      );
    });
}

/** The railways repeat the one day that is known. */
export function railwayTrips(system: 'THSR' | 'TRA'): Trip[] {
  const { dwellS } = RUNNING[system];
  return railwayTrains()
    .filter((train) => train.system === system)
    .map(({ number, serviceClass, direction, stops: calls }) => {
      const stops: TripStop[] = [];
      for (const [at, [station, arrives, leaves]] of calls.entries()) {
        const before = stops.at(-1);
        const isEnd = at === calls.length - 1;
        const soonest = before
          ? before.departure + minRunS(system, metresOfRun(undefined, before.station, station))
          : -Infinity;
        const arrival = Math.max(isEnd ? arrives : Math.min(arrives, leaves - dwellS), soonest);
        const departure = Math.max(leaves, arrival + dwellS);
        const keepsMinute = isEnd || Math.floor(departure / 60) === Math.floor(leaves / 60);
        stops.push({ station, arrival, departure, basis: keepsMinute ? 'published' : 'estimated' });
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
