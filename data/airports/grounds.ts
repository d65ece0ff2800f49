import type { AirportCode } from '../../app/src/core/capabilities';
import type { PlanPoint } from '../../app/src/scene/contracts/scene-data';
import { projectorOf } from '../frames';
import { openRing, ringArea, roundPoint } from '../lib/plan';
import { brokenSource, readMap } from '../lib/sources';

export type AirfieldProperties = { class: string; ref?: string };

export function airfieldFile(icao: AirportCode): string {
  return `osm/${icao.toLowerCase()}-aeroway.geojson.gz`;
}

/** The outline of an airport's grounds in its scene. */
export function readGrounds(icao: AirportCode): PlanPoint[] {
  const project = projectorOf(icao);
  const file = airfieldFile(icao);
  const outlines = readMap<AirfieldProperties>(file).flatMap(({ properties, geometry }) =>
    properties.class === 'aerodrome' && geometry.type === 'Polygon'
      ? [openRing(geometry.coordinates[0].map((position) => roundPoint(project(position))))]
      : [],
  );
  if (!outlines.length) throw brokenSource(file, 'has no outline of the airport');
  return outlines.reduce((largest, ring) => (Math.abs(ringArea(ring)) > Math.abs(ringArea(largest)) ? ring : largest));
}
