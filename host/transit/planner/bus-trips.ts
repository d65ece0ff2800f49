import { airportTimesOf } from '../../../data/bus/headways';
import { type BusLine, busLines } from '../../../data/bus/lines';
import { once } from '../../../data/lib/once';
import { metresBetween } from '../../../data/rail/lon-lat';
import type { LonLat } from '../../../data/rail/network';
import { serviceDaysRunningBetween } from '../../../data/rail/timetable/timetable';
import { HOUR, midnightOf } from '../../world/taipei';
import { groupVehiclesByStop, type ServiceDay, type Vehicle, type VehicleStop } from './vehicles';

export type BusTrip = { line: BusLine };

/** `airport` is the airport at which the bus stop lies, if any. */
type BusStop = { id: string; name: string; position: LonLat; airport?: string };

// Values for estimating how long a bus drives from one stop to the next. A bus drives faster if the stops are at least
// `openRoadFromM` apart. `detour` is the length of the road relative to the straight line.
const BUS_DRIVE = { detour: 1.15, streetKmh: 28, openRoadKmh: 50, openRoadFromM: 1500, dwellS: 15 };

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
 * Returns the stops of a bus. Their times are in seconds after the arrival at the airport, and negative before it. Only
 * the times at the airport are published, so the others are estimated from there.
 */
function createStopsTimedFromAirport({ stops }: BusLine): VehicleStop[] {
  const positions = stops.map(({ position }) => position as LonLat);
  const sinceFirstStopS = [0];
  for (let index = 1; index < stops.length; index++) {
    const metres = metresBetween(positions[index - 1], positions[index]) * BUS_DRIVE.detour;
    const kmh = metres > BUS_DRIVE.openRoadFromM ? BUS_DRIVE.openRoadKmh : BUS_DRIVE.streetKmh;
    const drivingS = Math.round(metres / (kmh / 3.6));
    sinceFirstStopS.push(sinceFirstStopS[index - 1] + BUS_DRIVE.dwellS + drivingS);
  }
  const airportIndex = stops.findIndex(({ atAirport }) => atAirport);
  return positions.map((position, index) => {
    const arrival = sinceFirstStopS[index] - sinceFirstStopS[airportIndex];
    return { station: stopIdOf(position), arrival, departure: arrival + BUS_DRIVE.dwellS };
  });
}

/** Returns all buses of a line on one day. */
function createBuses(line: BusLine): Vehicle[] {
  const stopsTimedFromAirport = createStopsTimedFromAirport(line);
  return airportTimesOf(line).map((airportArrival) => ({
    mode: 'bus',
    lineKey: `bus ${line.airport} ${line.name}`,
    stops: stopsTimedFromAirport.map(({ station, arrival, departure }) => ({
      station,
      arrival: airportArrival + arrival,
      departure: airportArrival + departure,
    })),
    bus: { line },
  }));
}

const busesByStop = once(() => groupVehiclesByStop(usableLines().flatMap(createBuses)));

const MAX_TRIP_TO_AIRPORT_S = 3 * HOUR;

/**
 * Returns the days whose buses may run between two times. A bus belongs to the day on which it reaches the airport,
 * which can be the day after its departure.
 */
export function busServiceDays(startTime: number, endTime: number): ServiceDay[] {
  const latestAirportArrival = endTime + MAX_TRIP_TO_AIRPORT_S;
  return serviceDaysRunningBetween(startTime, latestAirportArrival).map((date) => ({
    midnight: midnightOf(date),
    vehiclesByStop: busesByStop(),
  }));
}
