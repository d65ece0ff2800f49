import type { AirportCode } from '../../app/src/core/capabilities';
import type { PlanBounds } from '../../app/src/core/plan';
import type { RoadSegment } from '../../app/src/scene/blocks/roads/surfaces';
import { readNearRoads } from '../lib/airport-map';
import { splitLine } from '../lib/core-bounds';
import { classifyRoad } from '../lib/road-classes';
import { createJunctionTest, thinBetween } from '../surroundings/roads';

/** The roads inside a rectangle, flat; levels are given to them later. */
export function readRoads(icao: AirportCode, bounds: PlanBounds): RoadSegment[] {
  return readNearRoads(icao).flatMap((mapped) => {
    const road = classifyRoad(mapped)!;
    return splitLine(mapped.points, bounds).inside.map((piece, index) => ({
      id: index ? `${mapped.id}:${index}` : mapped.id,
      points: piece,
      highway: road.kind,
      width: road.width,
      ...(road.lanes > 1 && { lanes: road.lanes }),
      ...(mapped.name && { name: mapped.name }),
      ...(mapped.oneway && { oneway: 'yes' }),
      ...(mapped.service && { service: mapped.service }),
      ...(mapped.level === 'bridge' && { bridge: true, layer: '1' }),
      ...(mapped.level === 'tunnel' && { tunnel: true, layer: '-1' }),
    }));
  });
}

/** Drops the points that a road does not need; those where roads meet stay. */
export function thinRoads(roads: readonly RoadSegment[]): RoadSegment[] {
  const isJunction = createJunctionTest(roads);
  return roads.map((road) => ({ ...road, points: thinBetween(road.points, isJunction) }));
}
