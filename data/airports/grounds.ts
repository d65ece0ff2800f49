import type { AirportCode } from '../../app/src/core/capabilities';
import type { Polyline } from '../../app/src/core/plan';
import { readAirfield } from '../lib/airport-map';
import { ringArea } from '../lib/plan';

/** The outline of an airport's grounds in its scene. */
export function readGrounds(icao: AirportCode): Polyline {
  return readAirfield(icao)
    .areas.filter(({ kind }) => kind === 'aerodrome')
    .map(({ points }) => points)
    .reduce((largest, ring) => (Math.abs(ringArea(ring)) > Math.abs(ringArea(largest)) ? ring : largest));
}
