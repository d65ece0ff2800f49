/*
 * Turns the planner's steps into the legs of a route response: rides on a train, and walks between
 * two stations. A rail leg combines what the search decided, namely the train and its times, with
 * what the pattern knows, namely stops and track, and adds the next trains from the boarding
 * station. Station ids stay in the rail network's form for lookups and are converted just as they
 * enter the response.
 */
import type { LegGeometry, TransitLeg } from '../../../app/src/journeys/transit/responses';
import type { RailPattern } from '../../../data/rail/network';
import { codeOf, shortNameOf } from '../../../data/rail/network';
import { destinationOf } from '../../../data/rail/timetable/timetable';
import { DAY, MINUTE } from '../../world/taipei';
import { placeOf, platformOf, trackBetween } from '../planner/places';
import { stationIndexesOf } from '../planner/routes';
import type { Ride, Step } from '../planner/search';
import type { Transfer } from '../planner/transfers';
import { patternFieldsOf, toIdInApp } from './catalog';
import { describeNextTrains } from './departures';

/**
 * A leg by train, as in the response. The app's type has no `estimated_departure_at`, because the app does not read it.
 */
export type RailLeg = TransitLeg & { estimated_departure_at?: number | undefined };

const stationFieldsOf = (from: string, to: string) => ({
  boarding_station: toIdInApp(from),
  alighting_station: toIdInApp(to),
  boarding_name: shortNameOf(from),
  alighting_name: shortNameOf(to),
});

/**
 * Creates the part of a route that is travelled by one train. `readyAt` is the time at which the passenger is on the
 * platform.
 */
export function createRailLeg({ departure, arrival }: Step, ride: Ride, readyAt: number, now: number): RailLeg {
  // A ride refers to a vehicle that need not have a metro pattern. Stops, track and next trains
  // below all depend on it, so a ride without one throws.
  const { train } = ride.vehicle;
  if (!train?.pattern) throw new Error('these routes must only use metros');
  const { pattern } = train;
  // These are positions in the pattern's list of stations, and `slice` excludes its end, hence the
  // + 1. Indexes 2 and 5 give four stations and three remaining stops.
  const { boardingIndex, alightingIndex } = stationIndexesOf(pattern, ride);
  const stations = pattern.stations.slice(boardingIndex, alightingIndex + 1);
  const boarding = stations[0];
  const alighting = stations[stations.length - 1];
  // The order matters: `destination` follows the pattern's fields to replace the pattern's last
  // station with the last station of this very train.
  return {
    id: `${toIdInApp(pattern.id)}:${codeOf(boarding)}-${codeOf(alighting)}`,
    mode: 'rail',
    ...stationFieldsOf(boarding, alighting),
    ...patternFieldsOf(pattern),
    destination: shortNameOf(destinationOf(train)),
    stations: stations.map(toIdInApp),
    stops: stations.map((id, index) => ({
      id: toIdInApp(id),
      name: shortNameOf(id),
      ...platformOf(pattern, boardingIndex + index),
    })),
    remaining_stops: stations.length - 1,
    travel_seconds: arrival - departure,
    estimated_departure_at: departure,
    estimated_arrival_at: arrival,
    geometry: createGeometry(pattern, boardingIndex, alightingIndex, now),
    ...describeNextTrains({ pattern, station: boarding, alighting, readyAt, now }),
  };
}

/** Returns the track between two stations of a pattern, which are given by their indexes. */
function createGeometry(pattern: RailPattern, boardingIndex: number, alightingIndex: number, now: number): LegGeometry {
  // Distances count from the boarding station. With 1200 m there and 5000 m at the alighting
  // station, the leg is 3800 m long.
  const metresTo = (stationIndex: number) => pattern.metres[stationIndex] - pattern.metres[boardingIndex];
  return {
    id: toIdInApp(pattern.id),
    crs: 'WGS84',
    axis_order: 'latitude,longitude',
    coordinates: trackBetween(pattern, boardingIndex, alightingIndex),
    stop_distances: pattern.stations
      .slice(boardingIndex, alightingIndex + 1)
      .map((station, index) => ({ station: toIdInApp(station), distance_m: metresTo(boardingIndex + index) })),
    length_m: metresTo(alightingIndex),
    boarding_distance_m: 0,
    gps_eligible: true,
    verified: true,
    valid_until: now + DAY,
  };
}

export function createTransferLeg({ from, to, seconds, official }: Transfer): TransitLeg {
  // Only the text is rounded: 200 s reads as 4 minutes, while `travel_seconds` stays 200.
  const minutes = Math.ceil(seconds / MINUTE); // rounded up, as on the app's pages
  const goal = `${codeOf(to)} ${shortNameOf(to)}`;
  return {
    id: `walk:${toIdInApp(from)}-${toIdInApp(to)}`,
    mode: 'transfer',
    ...stationFieldsOf(from, to),
    stops: [from, to].map((id) => ({ id: toIdInApp(id), ...placeOf(id) })),
    travel_seconds: seconds,
    description: official
      ? `依站內指標轉乘至 ${goal}，約 ${minutes} 分鐘。`
      : `出站步行至 ${goal}，含樓梯與閘門約 ${minutes} 分鐘（估計）。`,
  };
}
