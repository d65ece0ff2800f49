import { STREET_NAME } from '../../../app/src/airports/taichung/frontage/street';
import {
  distance,
  edgesOf,
  lerpPlanPoint,
  nearestPointOnPolyline,
  type PlanPoint,
  type Polyline,
  polylineLength,
  resample,
} from '../../../app/src/core/plan';
import { isOnTerminalSite, TERMINALS_FRAME } from '../../airports/taichung/terminal-appearance';
import { readCityBuildings } from '../../lib/city-map';
import { isWithin } from '../../lib/core-bounds';
import { roundPoint } from '../../lib/plan';
import { fitStreetsBetweenHouses } from '../street-room';
import { CORE_BOUNDS } from './extent';
import type { MappedRoad } from './roads';

/** Width of two lanes. The mapped carriageways are too close together for more. */
const CARRIAGEWAY_M = 7;
/** Wider roads are not side roads, but continue the street at its ends. */
const MAX_SIDE_ROAD_WIDTH_M = 8;
const AISLES_WITHIN_M = 200;
const CROSSOVER_M = 15;
/** Maximum distance by which each carriageway is moved outwards, to make room for the median. */
const MAX_SHIFT_M = 1.2;
/**
 * Positions along the street, as x in the terminals' own coordinates. Between the first two, the carriageways move
 * apart. Between the last two, they come together again.
 */
const SHIFT_X = [-460, -400, 370, 430];

/** Houses may overlap the street's edge by this much, because the map is no more precise. */
const HOUSE_OVERLAP_M = 1;
const MAX_HOUSE_LENGTH_M = 200;

export const isTerminalStreet = ({ name }: MappedRoad): boolean => name === STREET_NAME;
export const isAisle = ({ service }: MappedRoad): boolean => service === 'parking_aisle';

/** Returns how many metres to the right of its mapped line a carriageway is drawn at a point. */
export function carriagewayShiftAt(point: PlanPoint): number {
  const [x] = TERMINALS_FRAME.toTerminal(point);
  const [start, fullShiftStart, fullShiftEnd, end] = SHIFT_X;
  return (
    MAX_SHIFT_M * Math.max(0, Math.min(1, (x - start) / (fullShiftStart - start), (end - x) / (end - fullShiftEnd)))
  );
}

/**
 * Removes driveways that no longer exist, and halves the longest mapped line of the street in front of the terminals.
 * Separates the roads that `planFrontage` draws there (`detailedRoads`) from all others (`simpleRoads`).
 */
export function prepareStreet(mapped: readonly MappedRoad[]) {
  const existing = mapped.filter(({ kind, points }) => kind !== 'service' || !isOnTerminalSite(points));
  const houses = readHousesClearOf(existing.filter(isTerminalStreet));
  const remaining = [
    ...existing.filter((road) => !isAisle(road)),
    ...fitStreetsBetweenHouses(existing.filter(isAisle), houses),
  ];
  const ways = remaining
    .filter(isTerminalStreet)
    .map((road) => (road.oneway ? { ...road, width: CARRIAGEWAY_M } : road));
  const longest = ways.reduce((best, road) =>
    polylineLength(road.points) > polylineLength(best.points) ? road : best,
  );
  const street = ways.flatMap((road) => (road === longest ? splitInHalf(road) : road));

  const distanceToStreet = (point: PlanPoint) =>
    Math.min(...street.map(({ points }) => nearestPointOnPolyline(points, point).distance));
  const isAisleNearStreet = (road: MappedRoad) =>
    isAisle(road) &&
    road.points.every((point) => isWithin(point, CORE_BOUNDS) && distanceToStreet(point) < AISLES_WITHIN_M);
  /** Whether a road only connects the two carriageways. */
  const isCrossover = (road: MappedRoad) =>
    !isAisle(road) &&
    polylineLength(road.points) < CROSSOVER_M &&
    road.points.every((point) => distanceToStreet(point) < 0.01);
  const others = remaining.filter((road) => !isTerminalStreet(road));
  const detailedRoads = [...street, ...others.filter((road) => isAisleNearStreet(road) || isCrossover(road))];

  const streetAt = new Map(street.flatMap((road) => road.points.map((point) => [`${point}`, road])));
  const sideRoads = others.filter((road) => !detailedRoads.includes(road)).map((road) => splitAtKerbs(road, streetAt));
  const simpleRoads = sideRoads.map(({ road }) => road);
  const junctionPieces = sideRoads.flatMap((sideRoad) => sideRoad.junctionPieces);
  return { roads: [...detailedRoads, ...simpleRoads], detailedRoads, simpleRoads, junctionPieces, houses };
}
export type StreetRoads = ReturnType<typeof prepareStreet>;

/**
 * Ends a side road at the kerbs of the street. Otherwise it would cover the street, because side roads are drawn
 * slightly higher. Returns the parts that were cut off as `junctionPieces`, which `planFrontage` adds to the street's
 * pavement. `streetAt` maps each point of the street to the mapped road there.
 */
function splitAtKerbs(road: MappedRoad, streetAt: ReadonlyMap<string, MappedRoad>) {
  const { width } = road;
  const start = splitAtKerb(road.points, width, streetAt.get(`${road.points[0]}`));
  const fromEnd = start.remaining.toReversed();
  const end = splitAtKerb(fromEnd, width, streetAt.get(`${fromEnd[0]}`));
  const junctionPieces = [start.junctionPiece, end.junctionPiece].filter((points) => points !== undefined);
  return {
    road: { ...road, points: end.remaining.toReversed() },
    junctionPieces: junctionPieces.map((points) => ({ points, width })),
  };
}

/** Cuts off the first part of a side road at the kerb if it starts on the street's centre line. */
function splitAtKerb(
  points: Polyline,
  sideRoadWidth: number,
  joinedStreet: MappedRoad | undefined,
): { remaining: Polyline; junctionPiece?: Polyline } {
  if (!joinedStreet || sideRoadWidth > MAX_SIDE_ROAD_WIDTH_M) return { remaining: points };
  const kerbDistance = joinedStreet.width / 2 + MAX_SHIFT_M + sideRoadWidth / 2;
  const beyond = points.findIndex((point) => distance(point, points[0]) > kerbDistance);
  if (beyond < 0) return { remaining: points };
  const [from, to] = [points[beyond - 1], points[beyond]];
  const share = Math.min(0.95, (kerbDistance - distance(from, points[0])) / distance(from, to));
  const kerb = roundPoint(lerpPlanPoint(from, to, share));
  return { remaining: [kerb, ...points.slice(beyond)], junctionPiece: [...points.slice(0, beyond), kerb] };
}

/** Returns the mapped houses, except those on the site of the terminals and in the lanes of the street. */
function readHousesClearOf(street: readonly MappedRoad[]) {
  const overlapsRoadway = (outline: Polyline) =>
    street.some(({ points, width }) => {
      const distanceToStreet = (point: PlanPoint) => nearestPointOnPolyline(points, point).distance;
      if (distanceToStreet(outline[0]) > MAX_HOUSE_LENGTH_M) return false;
      return edgesOf(outline).some((edge) =>
        resample(edge, 1).some((point) => distanceToStreet(point) < width / 2 - HOUSE_OVERLAP_M),
      );
    });
  return readCityBuildings('RCMQ').filter(({ points }) => !isOnTerminalSite(points) && !overlapsRoadway(points));
}

function splitInHalf(road: MappedRoad): MappedRoad[] {
  const middle = Math.floor(road.points.length / 2);
  return [road.points.slice(0, middle + 1), road.points.slice(middle)].map((points, piece) => ({
    ...road,
    id: `${road.source_way}:${piece}`,
    points,
  }));
}
