import { clamp } from '../../core/clamp';
import type { AppConfig } from '../../runtime/app-config';
import type { JourneyFlight } from '../journey-state';
import type { WorldAirports } from './world';

export type Place = { lat: number; lon: number };
export type RouteEnd = Place & { iata: string; country: string };
export type RouteEndpoints = { from: RouteEnd | undefined; to: RouteEnd | undefined };

const STEPS = 64;
const RADIANS = Math.PI / 180;

export const wrapLongitude = (degrees: number): number => ((((degrees + 180) % 360) + 360) % 360) - 180;

export function flightRouteEndpoints(
  flight: JourneyFlight,
  config: Pick<AppConfig, 'airports'>,
  { airports }: WorldAirports,
): RouteEndpoints | null {
  const taiwanAirport = config.airports[flight.airport];
  if (!taiwanAirport) return null;
  const { lat, lon, iata } = taiwanAirport;
  const taiwanEnd = { lat, lon, iata, country: 'TW' };
  const otherIata = [flight.route_place?.iata, flight.other].find((code) => code && Object.hasOwn(airports, code));
  const otherEnd = otherIata ? { ...airports[otherIata], iata: otherIata } : undefined;
  return flight.kind === 'arrival' ? { from: otherEnd, to: taiwanEnd } : { from: taiwanEnd, to: otherEnd };
}

/** Returns the vector of length 1 from the centre of the Earth towards a place. */
const toVector = ({ lat, lon }: Place): [x: number, y: number, z: number] => [
  Math.cos(lat * RADIANS) * Math.cos(lon * RADIANS),
  Math.cos(lat * RADIANS) * Math.sin(lon * RADIANS),
  Math.sin(lat * RADIANS),
];

const toPlace = ([x, y, z]: readonly number[]): Place => ({
  lat: Math.atan2(z, Math.hypot(x, y)) / RADIANS,
  lon: Math.atan2(y, x) / RADIANS,
});

/** Returns evenly spaced points of the shortest way around the Earth, by spherical interpolation (slerp). */
export function greatCirclePoints(from: Place, to: Place): Place[] {
  const startVector = toVector(from);
  const endVector = toVector(to);
  const cosineOfAngle = startVector[0] * endVector[0] + startVector[1] * endVector[1] + startVector[2] * endVector[2];
  const angle = Math.acos(clamp(cosineOfAngle, -1, 1));
  const sineOfAngle = Math.sin(angle);
  const isAlmostSamePlace = sineOfAngle < 1e-6;
  const weightOf = (share: number) => (isAlmostSamePlace ? share : Math.sin(share * angle) / sineOfAngle);
  return Array.from({ length: STEPS + 1 }, (_, step) => {
    const share = step / STEPS;
    const startWeight = weightOf(1 - share);
    const endWeight = weightOf(share);
    return toPlace(startVector.map((value, axis) => value * startWeight + endVector[axis] * endWeight));
  });
}
