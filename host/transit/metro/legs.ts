import type { LegGeometry, TransitLeg } from '../../../app/src/journeys/transit/responses';
import type { RailPattern } from '../../../data/rail/network';
import { codeOf, shortNameOf } from '../../../data/rail/network';
import { destinationOf } from '../../../data/rail/timetable/timetable';
import { DAY, MINUTE } from '../../world/taipei';
import type { Change } from '../planner/changes';
import { placeOf, platformOf, trackBetween } from '../planner/places';
import { patternRangeOf } from '../planner/routes';
import type { Ride, Step } from '../planner/search';
import { describeService, toPublicId } from './catalog';
import { findNextTrains } from './departures';

const stationFieldsOf = (from: string, to: string) => ({
  boarding_station: toPublicId(from),
  alighting_station: toPublicId(to),
  boarding_name: shortNameOf(from),
  alighting_name: shortNameOf(to),
});

/**
 * Creates the part of a route that is travelled by one train. `readyAt` is the time at which the passenger is on the
 * platform.
 */
export function createRailLeg({ departure, arrival }: Step, ride: Ride, readyAt: number, seconds: number): TransitLeg {
  const { train } = ride.vehicle;
  if (!train?.pattern) throw new Error('a plan rides only the metros');
  const { pattern } = train;
  const [first, last] = patternRangeOf(pattern, ride);
  const stations = pattern.stations.slice(first, last + 1);
  const [from, to] = [stations[0], stations[stations.length - 1]];
  const leg = {
    id: `${toPublicId(pattern.id)}:${codeOf(from)}-${codeOf(to)}`,
    mode: 'rail' as const,
    ...stationFieldsOf(from, to),
    ...describeService(pattern),
    destination: shortNameOf(destinationOf(train)),
    stations: stations.map(toPublicId),
    stops: stations.map((id, index) => ({
      id: toPublicId(id),
      name: shortNameOf(id),
      ...platformOf(pattern, first + index),
    })),
    remaining_stops: stations.length - 1,
    travel_seconds: arrival - departure,
    estimated_departure_at: departure,
    estimated_arrival_at: arrival,
    geometry: createGeometry(pattern, first, last, seconds),
    ...findNextTrains(pattern, from, to, readyAt, seconds),
  };
  return leg;
}

function createGeometry(pattern: RailPattern, from: number, to: number, seconds: number): LegGeometry {
  const metresTo = (at: number) => pattern.metres[at] - pattern.metres[from];
  return {
    id: toPublicId(pattern.id),
    crs: 'WGS84',
    axis_order: 'latitude,longitude',
    coordinates: trackBetween(pattern, from, to),
    stop_distances: pattern.stations
      .slice(from, to + 1)
      .map((station, index) => ({ station: toPublicId(station), distance_m: metresTo(from + index) })),
    length_m: metresTo(to),
    boarding_distance_m: 0,
    gps_eligible: true,
    verified: true,
    valid_until: seconds + DAY,
  };
}

export function createTransferLeg({ from, to, seconds, official }: Change): TransitLeg {
  const minutes = Math.ceil(seconds / MINUTE); // rounded up, as on the app's pages
  const goal = `${codeOf(to)} ${shortNameOf(to)}`;
  return {
    id: `walk:${toPublicId(from)}-${toPublicId(to)}`,
    mode: 'transfer',
    ...stationFieldsOf(from, to),
    stops: [from, to].map((id) => ({ id: toPublicId(id), ...placeOf(id) })),
    travel_seconds: seconds,
    description: official
      ? `依站內指標轉乘至 ${goal}，約 ${minutes} 分鐘。`
      : `出站步行至 ${goal}，含樓梯與閘門約 ${minutes} 分鐘（估計）。`,
  };
}
