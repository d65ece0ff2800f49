import type { RoadPatch, RoadSegment } from '../../app/src/scene/blocks/roads/surfaces';
import {
  createRaisedTest,
  isDepartureRoad,
  isViaduct,
  type NumberedRoad,
  PROMOTED_WAYS,
  readAirportRoads,
  readKaohsiungRoads,
} from '../airports/kaohsiung/roads';
import { splitLineAtBounds } from '../lib/core-bounds';
import { once } from '../lib/once';
import { createJunctionTest, thinBetween } from '../surroundings/roads';
import { CITY_BOUNDS, coarse, fromAirport, isInCity } from './extent';

/**
 * Maximum distance from the airport at which each class of road is drawn, metres. Classes that are not listed are drawn
 * everywhere.
 */
const SEEN_M: Record<string, number> = {
  tertiary: 15_000,
  unclassified: 3000,
  residential: 2600,
  living_street: 2000,
  service: 1200,
};

/** Returns the roads in the city's data, and small bridges between them that the page adds through its road patch. */
export const chooseCityRoads = once((): { roads: NumberedRoad[]; lesserBridges: NumberedRoad[] } => {
  const ofAirport = new Set(readAirportRoads().map(({ way }) => way));
  const all = readKaohsiungRoads().filter(
    (road) => !ofAirport.has(road.way) && !isDepartureRoad(road) && road.points.some((point) => isInCity([point])),
  );
  const isSeen = ({ highway, points, way }: NumberedRoad) =>
    PROMOTED_WAYS.includes(way) || points.some((point) => fromAirport(point) < (SEEN_M[highway] ?? Infinity));
  const seen = all.filter(isSeen);
  const nodes = new Set(seen.flatMap(({ points }) => points.map(String)));
  const joinsTwo = ({ points }: NumberedRoad) => nodes.has(String(points[0])) && nodes.has(String(points.at(-1)));
  const lesserBridges = all.filter(
    (road) => !isSeen(road) && isViaduct(road) && joinsTwo(road) && isInCity(road.points),
  );
  // Keeps even the smallest road that leads up to a viaduct. Otherwise the viaduct would end in mid-air.
  const isRaised = createRaisedTest([...seen.filter(isViaduct), ...lesserBridges]);
  return { roads: all.filter((road) => isSeen(road) || (!isViaduct(road) && isRaised(road))), lesserBridges };
});

export function planCityRoads(): RoadSegment[] {
  const { roads, lesserBridges } = chooseCityRoads();
  const isJunction = createJunctionTest([...roads, ...lesserBridges]);
  return roads.flatMap((road) =>
    splitLineAtBounds(road.points, CITY_BOUNDS).inside.map((piece, index) =>
      toSegment({ ...road, points: thinBetween(piece, isJunction) }, index),
    ),
  );
}

export function planRoadPatch(): RoadPatch {
  const { roads, lesserBridges } = chooseCityRoads();
  const bridges = [...roads.filter(isViaduct), ...lesserBridges].map(({ way }) => way);
  return {
    add: lesserBridges.map((road) => toSegment(road, 0)).sort((a, b) => (a.id! < b.id! ? -1 : 1)),
    promote: [...PROMOTED_WAYS],
    railings: [...new Set([...bridges, ...PROMOTED_WAYS])].sort((a, b) => a - b),
  };
}

function toSegment(road: NumberedRoad, piece: number): RoadSegment {
  const bridge = road.level === 'bridge' && isViaduct(road);
  return {
    id: `${road.way}:${piece}`,
    source_way: road.way,
    points: road.points.map(coarse),
    width: road.width,
    kind: road.highway,
    name: road.name ?? '',
    bridge,
    tunnel: false,
    layer: bridge ? '1' : '0',
    ...(road.oneway && { oneway: 'yes' }),
  };
}
