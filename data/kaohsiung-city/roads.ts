import type { RoadPatch, RoadSegment } from '../../app/src/scene/blocks/roads/surfaces';
import {
  findRaisedRoads,
  isDepartureRoad,
  isViaduct,
  type NumberedRoad,
  readAirportRoads,
  readKaohsiungRoads,
  VIADUCTS_MAPPED_AS_ROADS,
} from '../airports/kaohsiung/roads';
import { splitLineAtBounds } from '../lib/core-bounds';
import { once } from '../lib/once';
import { createJunctionTest, simplifyBetween } from '../surroundings/roads';
import { CITY_BOUNDS, distanceFromRunway, isInCity, roundToDecimetres } from './extent';

/**
 * Maximum distance from the airport, in metres, at which each class of road is drawn. Classes that are not listed are
 * drawn everywhere.
 */
const MAX_DISTANCE_M: Record<string, number> = {
  tertiary: 15_000,
  unclassified: 3000,
  residential: 2600,
  living_street: 2000,
  service: 1200,
};

/**
 * Chooses the roads for the city's data file. The small bridges between them are returned separately, because the page
 * adds them from the table that `planRoadPatch` returns.
 */
export const chooseCityRoads = once((): { roads: NumberedRoad[]; smallBridges: NumberedRoad[] } => {
  const airportWays = new Set(readAirportRoads().map(({ way }) => way));
  const all = readKaohsiungRoads().filter(
    (road) => !airportWays.has(road.way) && !isDepartureRoad(road) && road.points.some((point) => isInCity([point])),
  );
  const shouldDraw = ({ highway, points, way }: NumberedRoad) =>
    VIADUCTS_MAPPED_AS_ROADS.includes(way) ||
    points.some((point) => distanceFromRunway(point) < (MAX_DISTANCE_M[highway] ?? Infinity));
  const drawnRoads = all.filter(shouldDraw);
  const nodes = new Set(drawnRoads.flatMap(({ points }) => points.map(String)));
  const connectsRoads = ({ points }: NumberedRoad) => nodes.has(String(points[0])) && nodes.has(String(points.at(-1)));
  const smallBridges = all.filter(
    (road) => !shouldDraw(road) && isViaduct(road) && connectsRoads(road) && isInCity(road.points),
  );
  // Keeps even the smallest road that leads up to a viaduct. Otherwise the viaduct would end in mid-air.
  const raisedRoads = findRaisedRoads([...drawnRoads.filter(isViaduct), ...smallBridges]);
  return { roads: all.filter((road) => shouldDraw(road) || (!isViaduct(road) && raisedRoads.has(road))), smallBridges };
});

export function planCityRoads(): RoadSegment[] {
  const { roads, smallBridges } = chooseCityRoads();
  const isJunction = createJunctionTest([...roads, ...smallBridges]);
  return roads.flatMap((road) =>
    splitLineAtBounds(road.points, CITY_BOUNDS).inside.map((piece, index) =>
      toSegment({ ...road, points: simplifyBetween(piece, isJunction) }, index),
    ),
  );
}

/**
 * Returns the corrections that the page applies to the city's roads: it adds the small bridges, raises the viaducts
 * that the map has as ordinary roads, and draws railings on all bridges.
 */
export function planRoadPatch(): RoadPatch {
  const { roads, smallBridges } = chooseCityRoads();
  const bridgeWays = [...roads.filter(isViaduct), ...smallBridges].map(({ way }) => way);
  return {
    add: smallBridges.map((road) => toSegment(road, 0)).sort((a, b) => (a.id! < b.id! ? -1 : 1)),
    promote: [...VIADUCTS_MAPPED_AS_ROADS],
    railings: [...new Set([...bridgeWays, ...VIADUCTS_MAPPED_AS_ROADS])].sort((a, b) => a - b),
  };
}

function toSegment(road: NumberedRoad, piece: number): RoadSegment {
  const bridge = road.level === 'bridge' && isViaduct(road);
  return {
    id: `${road.way}:${piece}`,
    source_way: road.way,
    points: road.points.map(roundToDecimetres),
    width: road.width,
    kind: road.highway,
    name: road.name ?? '',
    bridge,
    tunnel: false,
    layer: bridge ? '1' : '0',
    ...(road.oneway && { oneway: 'yes' }),
  };
}
