import { airportTimesOf } from '../../../data/bus/headways';
import { type BusLine, busLines } from '../../../data/bus/lines';
import { once } from '../../../data/lib/once';
import { metresBetween } from '../../../data/rail/lon-lat';
import type { LonLat } from '../../../data/rail/network';
import { serviceDaysBetween } from '../../../data/rail/timetable/timetable';
import { HOUR, midnightOf } from '../../world/taipei';
import { type Call, groupServicesByStop, type ServiceDay } from './services';

export type BusTrip = { line: BusLine };

/** `airport` is the airport at which the bus stop lies, if any. */
type BusStop = { id: string; name: string; position: LonLat; airport?: string };

// Values for estimating how long a bus drives from one stop to the next. A bus drives faster if the stops are at least
// `openRoadFromM` apart. `detour` is the length of the road relative to the straight line.
const RUNNING = { detour: 1.15, streetKmh: 28, openRoadKmh: 50, openRoadFromM: 1500, dwellS: 15 };

const stopIdOf = (position: LonLat): string => `BUS:${position}`;

/** Bus lines that can be used for planning routes. They need a position for every stop. */
const linesWithPositions = once(() =>
  busLines().filter(
    ({ stops }) =>
      stops.some(({ atAirport }) => atAirport) &&
      stops.some(({ atAirport }) => !atAirport) &&
      stops.every(({ position }) => position),
  ),
);

export const busStops = once(() => {
  const stops = new Map<string, BusStop>();
  for (const { airport, stops: own } of linesWithPositions()) {
    for (const { name, position, atAirport } of own) {
      if (!position) continue;
      const id = stopIdOf(position);
      stops.set(id, { name, ...stops.get(id), id, position, ...(atAirport && { airport }) });
    }
  }
  return stops;
});

/**
 * Returns when a bus calls at each of its stops, in seconds relative to its arrival at the airport. Only the times at
 * the airport are published, so the others are estimated from there.
 */
function createCalls({ stops }: BusLine): Call[] {
  const positions = stops.map(({ position }) => position as LonLat);
  const arrivals = [0];
  for (let at = 1; at < stops.length; at++) {
    const metres = metresBetween(positions[at - 1], positions[at]) * RUNNING.detour;
    const kmh = metres > RUNNING.openRoadFromM ? RUNNING.openRoadKmh : RUNNING.streetKmh;
    arrivals.push(arrivals[at - 1] + RUNNING.dwellS + Math.round(metres / (kmh / 3.6)));
  }
  const airportArrival = arrivals[stops.findIndex(({ atAirport }) => atAirport)];
  return positions.map((position, at) => {
    const arrival = arrivals[at] - airportArrival;
    return { station: stopIdOf(position), arrival, departure: arrival + RUNNING.dwellS };
  });
}

const busServicesByStop = once(() =>
  groupServicesByStop(
    linesWithPositions().flatMap((line) => {
      const calls = createCalls(line);
      return airportTimesOf(line).map((seconds) => ({
        bus: { line },
        calls: calls.map(({ station, arrival, departure }) => ({
          station,
          arrival: arrival + seconds,
          departure: departure + seconds,
        })),
      }));
    }),
    ({ bus }) => ({ family: `bus ${bus?.line.airport} ${bus?.line.name}`, mode: 'bus' }),
  ),
);

const MAX_TRIP_TO_AIRPORT_S = 3 * HOUR;

/**
 * Returns the days whose buses may run between two times. Late in the evening this includes the next day, because buses
 * that reach the airport soon after midnight depart on the evening before.
 */
export const busServiceDays = (from: number, to: number): ServiceDay[] =>
  serviceDaysBetween(from, to + MAX_TRIP_TO_AIRPORT_S).map((date) => ({
    midnight: midnightOf(date),
    servicesByStop: busServicesByStop(),
  }));
