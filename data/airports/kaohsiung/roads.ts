import { type PlanBounds, type PlanPoint, polylineLength } from '../../../app/src/core/plan';
import type { RoadSegment } from '../../../app/src/scene/blocks/roads/surfaces';
import { type CityRoad, readCityRoads } from '../../lib/city-map';
import { isWithin } from '../../lib/core-bounds';
import { neighboursByPoint } from '../../lib/lines';
import { once } from '../../lib/once';
import { classifyRoad } from '../../lib/road-classes';
import { measureRoadDistances } from '../road-distances';
import { MODEL_WINDOW } from './extent';
import { metresOverWater } from './water';

/**
 * OpenStreetMap ways of the elevated departure road (`ramp`) and of the two parts of its exit. The scene data has them
 * as a feature, so they are left out of its list of roads.
 */
export const DEPARTURE_ROAD_WAYS = { ramp: 119613284, exit: 119613275, exitFoot: 119613300 };

/** The area in front of the terminals, up to the far side of the road along the airport. */
const LANDSIDE: PlanBounds = [-1420, -200, 585, 845];
const PUBLIC_LANDSIDE_ROAD = /^(中山四路|飛機路)/;
/**
 * Two service roads end at the terminal's corners. On the map they continue along its wall, where the model has
 * annexes.
 */
const TERMINAL_ENDS: Record<number, { first?: PlanPoint; last?: PlanPoint }> = {
  367302578: { last: [-1166, 587.93] },
  367302580: { first: [-859, 599.13] },
};
const KERBSIDE_WAY = 119613283; // in front of the domestic terminal
// In metres, estimated from aerial photographs.
const LANDSIDE_WIDTHS = { aisle: 6, kerbside: 10, oneWay: 7, primary: 10.5 };
/**
 * Minimum length of viaducts. Shorter bridges cross ditches at road level, unless more than `RIVER_M` of them is above
 * water.
 */
const MIN_VIADUCT_M = 70;
const RIVER_M = 20;
/** Roads of the city rise towards a viaduct within this distance. */
const RAMP_M = 100;

/** Viaducts that the map has as ordinary roads. */
// biome-ignore format: way numbers
export const VIADUCTS_MAPPED_AS_ROADS: readonly number[] = [
  199588380, 199588382, 199588779, 199588783, 205869344, 218267469, 359253227, 403203762, 772387319, 913343431, 913343432,
];

export type NumberedRoad = CityRoad & { way: number; highway: string; width: number };

/** Returns all mapped roads of the city except tunnels. */
export const readKaohsiungRoads = once((): NumberedRoad[] =>
  readCityRoads('RCKH').flatMap((road) => {
    const roadClass = classifyRoad(road);
    if (!roadClass || !road.id || road.level === 'tunnel') return [];
    return { ...road, way: Number(road.id.slice(1)), highway: roadClass.kind, width: roadClass.width };
  }),
);

export const isDepartureRoad = ({ way }: NumberedRoad): boolean => Object.values(DEPARTURE_ROAD_WAYS).includes(way);

const viaductWays = once(() => {
  const countsAsViaduct = ({ highway, points }: NumberedRoad) =>
    /^(motorway|trunk)/.test(highway) || polylineLength(points) >= MIN_VIADUCT_M || metresOverWater(points) > RIVER_M;
  const bridges = readKaohsiungRoads().filter((road) => road.level === 'bridge' && !isDepartureRoad(road));
  return new Set([...VIADUCTS_MAPPED_AS_ROADS, ...bridges.filter(countsAsViaduct).map(({ way }) => way)]);
});

export const isViaduct = ({ way }: NumberedRoad): boolean => viaductWays().has(way);

/** Returns the roads that are above ground level anywhere: the given viaducts, and all roads that rise to them. */
export function findRaisedRoads(viaducts: readonly NumberedRoad[]): Set<NumberedRoad> {
  const roads = readKaohsiungRoads();
  const viaductPoints = viaducts.flatMap(({ points }) => points);
  const raisedPoints = measureRoadDistances(neighboursByPoint(roads), viaductPoints, RAMP_M);
  return new Set(roads.filter(({ points }) => points.some((point) => raisedPoints.has(String(point)))));
}

export function isLandside({ points, name = '', highway, restricted }: NumberedRoad): boolean {
  const isInLandsideArea = (point: PlanPoint) => isWithin(point, LANDSIDE);
  if (PUBLIC_LANDSIDE_ROAD.test(name)) return points.some(isInLandsideArea);
  return highway === 'service' && !restricted && points.every(isInLandsideArea);
}

/**
 * Returns the roads that the airport's model draws flat on the ground: those that are completely within its area.
 * Viaducts and the roads that rise to them are drawn with the city, which can raise them.
 */
export const readAirportRoads = once((): NumberedRoad[] => {
  const all = readKaohsiungRoads();
  const isNear = ({ points }: NumberedRoad) => points.some((point) => isWithin(point, MODEL_WINDOW));
  const raisedRoads = findRaisedRoads(all.filter((road) => isViaduct(road) && isNear(road)));
  return all
    .filter((road) => !isDepartureRoad(road) && road.points.every((point) => isWithin(point, MODEL_WINDOW)))
    .filter((road) => isLandside(road) || !raisedRoads.has(road))
    .map((road) => (isLandside(road) ? { ...road, width: landsideWidth(road) } : trimAtTerminal(road)));
});

function trimAtTerminal(road: NumberedRoad): NumberedRoad {
  const { first = road.points[0], last = road.points.at(-1)! } = TERMINAL_ENDS[road.way] ?? {};
  return { ...road, points: [first, ...road.points.slice(1, -1), last] };
}

function landsideWidth({ way, service, highway, oneway, name, width }: NumberedRoad): number {
  if (service === 'parking_aisle') return LANDSIDE_WIDTHS.aisle;
  if (way === KERBSIDE_WAY) return LANDSIDE_WIDTHS.kerbside;
  if (highway === 'primary') return LANDSIDE_WIDTHS.primary;
  return highway === 'service' && oneway && !name ? LANDSIDE_WIDTHS.oneWay : width;
}

export const roadId = ({ way }: Pick<NumberedRoad, 'way'>): string => `ROAD-OSM-${way}-0`;

export function toSceneRoad(road: NumberedRoad): RoadSegment {
  const { way, points, highway, width, name, oneway, service } = road;
  return {
    id: roadId(road),
    source_way: way,
    points,
    highway,
    width,
    ...(name && { name }),
    ...(oneway && { oneway: 'yes' }),
    ...(service && { service }),
  };
}
