import { airportTimesOf } from '../../../data/bus/headways';
import { type BusLine, busLines } from '../../../data/bus/lines';
import { once } from '../../../data/lib/once';
import { metresBetween } from '../../../data/rail/lon-lat';
import type { LonLat } from '../../../data/rail/network';
import { serviceDaysBetween } from '../../../data/rail/timetable/timetable';
import { HOUR, midnightOf } from '../../world/taipei';
import { type Call, groupVehiclesByStop, type ServiceDay, type Vehicle } from './vehicles';

export type BusTrip = { line: BusLine };

/** `airport` is the airport at which the bus stop lies, if any. */
type BusStop = { id: string; name: string; position: LonLat; airport?: string };

// Values for estimating how long a bus drives from one stop to the next. A bus drives faster if the stops are at least
// `openRoadFromM` apart. `detour` is the length of the road relative to the straight line.
const RUNNING = { detour: 1.15, streetKmh: 28, openRoadKmh: 50, openRoadFromM: 1500, dwellS: 15 };

const stopIdOf = (position: LonLat): string => `BUS:${position}`;

/** Bus lines that can be used for planning routes: those that connect an airport with other places. */
const usableLines = once(() =>
  busLines().filter(({ stops }) => {
    const connectsAirport = stops.some(({ atAirport }) => atAirport) && stops.some(({ atAirport }) => !atAirport);
    const hasAllPositions = stops.every(({ position }) => position);
    return connectsAirport && hasAllPositions;
  }),
);

/** All stops of the usable bus lines, by id. If several lines serve a stop, it has the name that the first one uses. */
export const busStops = once(() => {
  const busStopsById = new Map<string, BusStop>();
  for (const line of usableLines()) {
    for (const { name, position, atAirport } of line.stops) {
      if (!position) continue;
      const id = stopIdOf(position);
      const busStop = busStopsById.get(id) ?? { id, name, position };
      if (atAirport) busStop.airport = line.airport;
      busStopsById.set(id, busStop);
    }
  }
  return busStopsById;
});

/**
 * Returns when a bus calls at each of its stops, in seconds relative to its arrival at the airport. Only the times at
 * the airport are published, so the others are estimated from there.
 */
function createRelativeCalls({ stops }: BusLine): Call[] {
  const positions = stops.map(({ position }) => position as LonLat);
  const arrivalsS = [0]; // in seconds after the arrival at the first stop
  for (let index = 1; index < stops.length; index++) {
    const metres = metresBetween(positions[index - 1], positions[index]) * RUNNING.detour;
    const kmh = metres > RUNNING.openRoadFromM ? RUNNING.openRoadKmh : RUNNING.streetKmh;
    const drivingS = Math.round(metres / (kmh / 3.6));
    arrivalsS.push(arrivalsS[index - 1] + RUNNING.dwellS + drivingS);
  }
  const airportArrivalS = arrivalsS[stops.findIndex(({ atAirport }) => atAirport)];
  return positions.map((position, index) => {
    const arrival = arrivalsS[index] - airportArrivalS;
    return { station: stopIdOf(position), arrival, departure: arrival + RUNNING.dwellS };
  });
}

/** Returns all buses of a line on one day. */
function createBuses(line: BusLine): Vehicle[] {
  const relativeCalls = createRelativeCalls(line);
  return airportTimesOf(line).map((airportArrivalS) => ({
    mode: 'bus',
    lineKey: `bus ${line.airport} ${line.name}`,
    stops: relativeCalls.map(({ station, arrival, departure }) => ({
      station,
      arrival: airportArrivalS + arrival,
      departure: airportArrivalS + departure,
    })),
    bus: { line },
  }));
}

const busesByStop = once(() => groupVehiclesByStop(usableLines().flatMap(createBuses)));

const MAX_TRIP_TO_AIRPORT_S = 3 * HOUR;

/**
 * Returns the days whose buses may run between two times. A bus belongs to the day on which it reaches the airport. So
 * late in the evening, the buses that reach the airport after midnight belong to the next day.
 */
export function busServiceDays(from: number, to: number): ServiceDay[] {
  const latestAirportArrival = to + MAX_TRIP_TO_AIRPORT_S;
  return serviceDaysBetween(from, latestAirportArrival).map((date) => ({
    midnight: midnightOf(date),
    vehiclesByStop: busesByStop(),
  }));
}
