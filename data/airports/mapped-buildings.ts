import type { AirportCode } from '../../app/src/core/capabilities';
import { centroid, type PlanPoint, type Polyline, signedArea } from '../../app/src/core/plan';
import { type NearBuilding, readNearBuildings } from '../lib/airport-map';
import { roundPoint } from '../lib/plan';

export type MappedBuilding = {
  /** OpenStreetMap id, or an id from `idFromCentre` if the map record has none. */
  id: string;
  name: string;
  /** Mapped height in metres. Most buildings have none. */
  height: number | null;
  points: Polyline;
  center: PlanPoint;
  area: number;
};

/** Returns the outer outlines of all mapped buildings near an airport. Courtyards are not cut out of them. */
export function readBuildings(icao: AirportCode): MappedBuilding[] {
  return measureBuildings(readNearBuildings(icao));
}

/** Adds centre and area, and leaves out shapes that are too small for buildings. */
export function measureBuildings(shapes: readonly NearBuilding[]): MappedBuilding[] {
  return shapes
    .map(({ id, name = '', height, points }) => ({
      id,
      name,
      height: height || null,
      points,
      center: roundPoint(centroid(points)),
      area: Math.abs(signedArea(points)),
    }))
    .filter((building) => building.points.length > 2 && building.area > 4);
}
