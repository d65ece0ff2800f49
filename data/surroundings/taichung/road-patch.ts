import type { Polyline } from '../../../app/src/core/plan';
import type { RoadPatch, RoadSegment } from '../../../app/src/scene/blocks/roads/surfaces';

/** Bridges that the map has as ordinary roads. */
const PROMOTED = [
  104117211, 104117231, 232252054, 232252057, 232638920, 232638921, 232638923, 232643502, 232643503, 260721937,
  260721943, 307161625, 307161626, 747488107, 747488109,
];

const createFootbridge = (way: number, name: string, ...points: Polyline): RoadSegment => ({
  id: `${way}:0`,
  source_way: way,
  points,
  width: 2,
  kind: 'path',
  name,
  bridge: true,
  layer: '1',
  tunnel: false,
});
const ADDED = [
  createFootbridge(24887334, '峰湳橋', [-1213.93, 4081.5], [-1188.63, 4116.42]),
  createFootbridge(30488815, '', [-7474.21, 1105.04], [-7459.35, 1122.64]),
  createFootbridge(860585873, '大沙橋', [2460.72, 6685.78], [2437.38, 6716.41]),
];

/** Returns the scene's corrections to the mapped roads. All bridges get railings. */
export function patchRoads(roads: readonly RoadSegment[]): RoadPatch {
  const bridges = [...roads, ...ADDED].filter(({ bridge }) => bridge).map((road) => road.source_way!);
  return { add: ADDED, promote: PROMOTED, railings: [...new Set([...bridges, ...PROMOTED])].sort((a, b) => a - b) };
}
