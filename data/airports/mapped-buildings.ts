import type { AirportCode } from '../../app/src/core/capabilities';
import type { PlanPoint } from '../../app/src/scene/contracts/scene-data';
import { projectorOf } from '../frames';
import { mapId } from '../lib/map-ids';
import { openRing, ringArea, ringCentre, roundPoint } from '../lib/plan';
import { readMap } from '../lib/sources';

export type MappedBuilding = {
  /** See `mapId`. */
  id: string;
  name: string;
  /** As mapped; most buildings have none. */
  height: number | null;
  points: PlanPoint[];
  center: PlanPoint;
  area: number;
};

type BuildingProperties = { name?: string; height?: number; min_height?: number };

export function buildingFile(icao: AirportCode): string {
  return `osm/${icao.toLowerCase()}-buildings.geojson.gz`;
}

/** Every mapped building near an airport, outlines without their courtyards. */
export function readBuildings(icao: AirportCode): MappedBuilding[] {
  const project = projectorOf(icao);
  const buildings = readMap<BuildingProperties>(buildingFile(icao)).flatMap(({ properties, geometry }) => {
    const outlines =
      geometry.type === 'Polygon'
        ? [geometry.coordinates[0]]
        : geometry.type === 'MultiPolygon'
          ? geometry.coordinates.map((polygon) => polygon[0])
          : [];
    return outlines.map((outline) => {
      const points = openRing(outline.map((position) => roundPoint(project(position))));
      return {
        id: mapId(outline),
        name: properties.name ?? '',
        height: Number(properties.height) || null,
        points,
        center: roundPoint(ringCentre(points)),
        area: Math.abs(ringArea(points)),
      };
    });
  });
  return buildings.filter((building) => building.points.length > 2 && building.area > 4);
}
