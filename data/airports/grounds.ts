import type { AirportCode } from '../../app/src/core/capabilities';
import { type Polyline, signedArea } from '../../app/src/core/plan';
import { readAirfield } from '../lib/airport-map';

/** Returns the boundary of an airport's grounds in its scene. */
export function readGrounds(icao: AirportCode): Polyline {
  return readAirfield(icao)
    .areas.filter(({ kind }) => kind === 'aerodrome')
    .map(({ points }) => points)
    .reduce((largest, ring) => (Math.abs(signedArea(ring)) > Math.abs(signedArea(largest)) ? ring : largest));
}
