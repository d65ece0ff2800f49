import type { AirportCode } from '../../app/src/core/capabilities';
import {
  type PlanBounds,
  type PlanPoint,
  type PolygonSet,
  pointInPolygonSet,
  polylineLength,
} from '../../app/src/core/plan';
import type { RoadSegment } from '../../app/src/scene/blocks/roads/surfaces';
import { readNearRoads } from '../lib/airport-map';
import { splitLineAtBounds } from '../lib/core-bounds';
import { uncoveredPieces } from '../lib/lines';
import { offsetPolygons } from '../lib/offset';
import { classifyRoad } from '../lib/road-classes';
import { indexRings } from '../surroundings/land-use';
import { createJunctionTest, simplifyBetween } from '../surroundings/roads';

const FROM_WALL_M = 1; // driveways end this far before a wall
const MIN_DRIVEWAY_M = 12; // where a building cuts a driveway into pieces, shorter pieces are removed

/** Returns the roads within a rectangle, without elevations. */
export function readRoads(icao: AirportCode, bounds: PlanBounds): RoadSegment[] {
  return readNearRoads(icao).flatMap((mapped) => {
    const road = classifyRoad(mapped)!;
    return splitLineAtBounds(mapped.points, bounds).inside.map((piece, index) => ({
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

/** Ends driveways at the walls of buildings, because the map continues some of them through the building. */
export function endAtWalls(roads: readonly RoadSegment[], buildings: PolygonSet): RoadSegment[] {
  const outlines = offsetPolygons(buildings, FROM_WALL_M);
  const outlineIndex = indexRings(outlines.map(([ring]) => ring));
  const isInBuilding = ([x, z]: PlanPoint) =>
    outlineIndex.search(x, z, x, z).some((found) => pointInPolygonSet([outlines[found]], x, z));
  return roads.flatMap((road) => {
    if (road.highway !== 'service' || road.elevations) return [road];
    const pieces = uncoveredPieces(road.points, isInBuilding);
    if (pieces.length === 1 && pieces[0].length === road.points.length) return [{ ...road, points: pieces[0] }];
    return pieces
      .filter((points) => polylineLength(points) > MIN_DRIVEWAY_M)
      .map((points, index) => ({ ...road, id: index ? `${road.id}:${index}` : road.id, points }));
  });
}

/** Simplifies roads, but keeps the points where they meet. */
export function simplifyRoads(roads: readonly RoadSegment[]): RoadSegment[] {
  const isJunction = createJunctionTest(roads);
  return roads.map((road) => ({ ...road, points: simplifyBetween(road.points, isJunction) }));
}
