import type { AirportCode } from '../../app/src/core/capabilities';
import { centroid, type PlanPoint, type Polyline, signedArea } from '../../app/src/core/plan';
import { type NearBuilding, readNearBuildings } from '../lib/airport-map';
import { roundPoint } from '../lib/plan';

export type MappedBuilding = {
  /** See `mapId`. */
  id: string;
  name: string;
  /** As mapped; most buildings have none. */
  height: number | null;
  points: Polyline;
  center: PlanPoint;
  area: number;
};

/** Every mapped building near an airport, outlines without their courtyards. */
export function readBuildings(icao: AirportCode): MappedBuilding[] {
  return measureBuildings(readNearBuildings(icao));
}

/** Adds middle and area, and leaves out what is too small to be a building. */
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
