import type { RoadSegment } from '../../../app/src/scene/blocks/roads/surfaces';
import type { PlanPoint } from '../../../app/src/scene/contracts/scene-data';
import { type CityRoad, readCityRoads } from '../../lib/city-map';
import type { PlanRectangle } from '../../lib/core-bounds';
import { once } from '../../lib/once';
import { lineLength } from '../../lib/plan';
import { classifyRoad } from '../../lib/road-classes';

/** What the airport's own model covers. */
export const MODEL_WINDOW: [number, number, number, number] = [-2950, 2782, -1650, 1459];

/** The departure road and the two pieces of its exit; they are a feature, and no roads. */
export const ELEVATED_WAYS = { ramp: 119613284, exit: 119613275, exitFoot: 119613300 };

/** Before the terminals, up to the far side of the road along the airport. */
const LANDSIDE: PlanRectangle = [-1420, -200, 585, 845];
const PUBLIC_LANDSIDE_ROAD = /^(中山四路|飛機路)/;
const CROSSWALK_WAY = 119613283;
// Metres, from the air.
const LANDSIDE_WIDTHS = { aisle: 6, kerbside: 10, oneWay: 7, primary: 10.5 };
/** A shorter bridge crosses a ditch, level with its road. */
const SHORTEST_VIADUCT_M = 70;

export type NumberedRoad = CityRoad & { way: number; highway: string; width: number };

/** Every mapped road of the city that is not under the ground. */
export const readKaohsiungRoads = once((): NumberedRoad[] =>
  readCityRoads('RCKH').flatMap((road) => {
    const known = classifyRoad(road);
    if (!known || !road.id || road.level === 'tunnel') return [];
    return { ...road, way: Number(road.id.slice(1)), highway: known.kind, width: known.width };
  }),
);

export const isWithin = ([x, z]: PlanPoint, [minX, maxX, minZ, maxZ]: PlanRectangle): boolean =>
  x >= minX && x <= maxX && z >= minZ && z <= maxZ;

export const isDepartureRoad = ({ way }: NumberedRoad): boolean => Object.values(ELEVATED_WAYS).includes(way);

export function isViaduct(road: NumberedRoad): boolean {
  const isFast = /^(motorway|trunk)/.test(road.highway);
  return road.level === 'bridge' && !isDepartureRoad(road) && (isFast || lineLength(road.points) >= SHORTEST_VIADUCT_M);
}

export function isLandside({ points, name = '', highway, restricted }: NumberedRoad): boolean {
  const isBefore = (point: PlanPoint) => isWithin(point, LANDSIDE);
  if (PUBLIC_LANDSIDE_ROAD.test(name)) return points.some(isBefore);
  return highway === 'service' && !restricted && points.every(isBefore);
}

/**
 * The roads that the airport's model draws, flat on the ground: whole ways inside its window. Viaducts and the roads
 * that climb to them are left to the city, which knows how to raise them.
 */
export const readAirportRoads = once((): NumberedRoad[] => {
  const all = readKaohsiungRoads();
  const onViaducts = new Set(all.filter(isViaduct).flatMap(({ points }) => points.map(String)));
  return all
    .filter((road) => !isDepartureRoad(road) && road.points.every((point) => isWithin(point, MODEL_WINDOW)))
    .filter((road) => isLandside(road) || !road.points.some((point) => onViaducts.has(String(point))))
    .map((road) => (isLandside(road) ? { ...road, width: landsideWidth(road) } : road));
});

function landsideWidth({ way, service, highway, oneway, name, width }: NumberedRoad): number {
  if (service === 'parking_aisle') return LANDSIDE_WIDTHS.aisle;
  if (way === CROSSWALK_WAY) return LANDSIDE_WIDTHS.kerbside;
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
