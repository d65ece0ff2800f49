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
  const homeAirport = config.airports[flight.airport];
  if (!homeAirport) return null;
  const ownAirport = { lat: homeAirport.lat, lon: homeAirport.lon, iata: homeAirport.iata, country: 'TW' };
  const iata = [flight.route_place?.iata, flight.other].find((code) => code && Object.hasOwn(airports, code));
  const otherAirport = iata ? { ...airports[iata], iata } : undefined;
  return flight.kind === 'arrival' ? { from: otherAirport, to: ownAirport } : { from: ownAirport, to: otherAirport };
}

export function greatCirclePoints(from: Place, to: Place): Place[] {
  const [a, b] = [from, to].map(({ lat, lon }) => [
    Math.cos(lat * RADIANS) * Math.cos(lon * RADIANS),
    Math.cos(lat * RADIANS) * Math.sin(lon * RADIANS),
    Math.sin(lat * RADIANS),
  ]);
  const angle = Math.acos(Math.min(Math.max(a[0] * b[0] + a[1] * b[1] + a[2] * b[2], -1), 1));
  const sine = Math.sin(angle);
  const weight = (share: number) => (sine < 1e-6 ? share : Math.sin(share * angle) / sine);
  return Array.from({ length: STEPS + 1 }, (_, step) => {
    const share = step / STEPS;
    const [x, y, z] = a.map((part, axis) => part * weight(1 - share) + b[axis] * weight(share));
    return { lat: Math.atan2(z, Math.hypot(x, y)) / RADIANS, lon: Math.atan2(y, x) / RADIANS };
  });
}
