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

/** Metres from the airport up to which a class is drawn; one that is not listed is drawn everywhere. */
const SEEN_M: Record<string, number> = {
  tertiary: 15_000,
  unclassified: 3000,
  residential: 2600,
  living_street: 2000,
  service: 1200,
};

/** The roads that the city draws, and the lesser bridges between them that its patch adds. */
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
  // However small a road is that climbs to a viaduct, without it the viaduct would end in the air.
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
