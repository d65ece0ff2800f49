import type { AirportCode } from '../../app/src/core/capabilities';
import type { RoadSegment } from '../../app/src/scene/blocks/roads/surfaces';
import { projectorOf } from '../frames';
import { type PlanRectangle, splitLine } from '../lib/core-bounds';
import { mapId } from '../lib/map-ids';
import { roundPoint } from '../lib/plan';
import { classifyRoad, type MappedRoad } from '../lib/road-classes';
import { readMap } from '../lib/sources';
import { createJunctionTest, thinBetween } from '../surroundings/roads';

export function roadFile(icao: AirportCode): string {
  return `osm/${icao.toLowerCase()}-roads.geojson.gz`;
}

/** The roads inside a rectangle, flat; levels are given to them later. */
export function readRoads(icao: AirportCode, bounds: PlanRectangle): RoadSegment[] {
  const project = projectorOf(icao);
  const roads: RoadSegment[] = [];
  for (const { properties, geometry } of readMap<MappedRoad>(roadFile(icao))) {
    const road = classifyRoad(properties);
    if (!road) continue;
    const lines =
      geometry.type === 'LineString'
        ? [geometry.coordinates]
        : geometry.type === 'MultiLineString'
          ? geometry.coordinates
          : [];
    for (const line of lines) {
      const points = line.map((position) => roundPoint(project(position)));
      splitLine(points, bounds).inside.forEach((piece, index) => {
        roads.push({
          id: index ? `${mapId(line)}:${index}` : mapId(line),
          points: piece,
          highway: road.kind,
          width: road.width,
          ...(road.lanes > 1 && { lanes: road.lanes }),
          ...(properties.name && { name: properties.name }),
          ...(Number(properties.oneway) && { oneway: Number(properties.oneway) === -1 ? '-1' : 'yes' }),
          ...(properties.service && { service: properties.service }),
          ...(properties.brunnel === 'bridge' && { bridge: true, layer: '1' }),
          ...(properties.brunnel === 'tunnel' && { tunnel: true, layer: '-1' }),
        });
      });
    }
  }
  return roads;
}

/** Drops the points that a road does not need; those where roads meet stay. */
export function thinRoads(roads: readonly RoadSegment[]): RoadSegment[] {
  const isJunction = createJunctionTest(roads);
  return roads.map((road) => ({ ...road, points: thinBetween(road.points, isJunction) }));
}
