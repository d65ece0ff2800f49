import { distance, type PlanPoint, type Polyline, pointInPolygon } from '../../../app/src/core/plan';
import type { RoadSegment } from '../../../app/src/scene/blocks/roads/surfaces';
import { type CityRoad, readCityRoads } from '../../lib/city-map';
import { splitLineAtBounds } from '../../lib/core-bounds';
import { classifyRoad } from '../../lib/road-classes';
import { isInTownArea, NEAR_BOUNDS, wayNumberOf } from './extent';

export type MappedRoad = RoadSegment & { id: string; width: number; kind: string };

const MAIN_ROADS = ['motorway', 'trunk', 'primary'];
const SERVICE_ROADS = { middle: [0, 0] as PlanPoint, radiusM: 3600 };

/**
 * Returns all roads near the airfield, the streets of the towns, and only main roads elsewhere. Tunnels under the
 * airfield are left out, because they would be drawn on the ground.
 */
export function readSurroundingRoads(grounds: Polyline): MappedRoad[] {
  const pieces = new Map<number, number>();
  return readCityRoads('RCMQ').flatMap((road) => {
    const roadClass = classifyRoad(road);
    const way = wayNumberOf(road.id);
    if (!roadClass || !way || !shouldDraw(road)) return [];
    if (road.level === 'tunnel' && road.points.some((point) => pointInPolygon(grounds, ...point))) return [];
    return splitLineAtBounds(road.points, NEAR_BOUNDS).inside.map((points) => {
      const piece = pieces.get(way) ?? 0;
      pieces.set(way, piece + 1);
      return {
        id: `${way}:${piece}`,
        source_way: way,
        points,
        width: roadClass.width,
        kind: roadClass.kind,
        ...(road.name && { name: road.name }),
        ...(road.level === 'bridge' && { bridge: true, layer: '1' }),
        ...(road.level === 'tunnel' && { tunnel: true, layer: '-1' }),
        ...(road.oneway && { oneway: 'yes' }),
        ...(road.service && { service: road.service }),
      };
    });
  });
}

function shouldDraw({ kind, points }: CityRoad): boolean {
  if (kind === 'service') return points.some((point) => distance(point, SERVICE_ROADS.middle) < SERVICE_ROADS.radiusM);
  return MAIN_ROADS.includes(kind) || points.some(isInTownArea);
}
