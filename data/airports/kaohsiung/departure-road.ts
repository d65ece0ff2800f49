import { correctRampElevations } from '../../../app/src/airports/kaohsiung/landside/ramp-profile';
import type { ElevatedRoadPath, KaohsiungFeature } from '../../../app/src/airports/kaohsiung/scene-data';
import {
  distancesAlong,
  nearestPointOnPolyline,
  type PlanPoint,
  type Polyline,
  segmentsOf,
} from '../../../app/src/core/plan';
import { cityRecordPath, readCityPaths } from '../../lib/city-map';
import { round2 } from '../../lib/plan';
import { HALL, terminalToScene } from './international-terminal';
import { DEPARTURE_ROAD_WAYS, readKaohsiungRoads, roadId } from './roads';

// Heights in metres, estimated from the floors that the roads serve. The map only says that they are bridges.
const LEVELS = { ground: 0.08, domestic: 4, departures: 12, landing: 12.08 };

/** A road on a deck, which follows one or several consecutive ways of the map. */
type ElevatedRoad = {
  ways: [number, ...number[]];
  width: number;
  /**
   * Expected number of mapped points. `heights` refers to points by their index, so it is only valid for this number.
   */
  pointCount: number;
  /** Heights of the deck at some of the points. Between them it changes evenly. */
  heights: [pointIndex: number, height: number][];
};

const DEPARTURE_ROAD: ElevatedRoad = {
  ways: [DEPARTURE_ROAD_WAYS.ramp],
  width: 12,
  pointCount: 20,
  heights: [
    [0, LEVELS.ground],
    [1, LEVELS.domestic],
    [3, LEVELS.domestic],
    [15, LEVELS.departures],
    [17, LEVELS.departures],
    [19, LEVELS.ground],
  ],
};
const DOMESTIC_EXIT: ElevatedRoad = {
  ways: [DEPARTURE_ROAD_WAYS.exit, DEPARTURE_ROAD_WAYS.exitFoot],
  width: 6,
  pointCount: 4,
  heights: [
    [0, LEVELS.domestic],
    [2, LEVELS.domestic],
    [3, LEVELS.ground],
  ],
};

const FOOTBRIDGE_WAY = 'w119613288';
// The map ends the footbridge exactly at the hall's front corner, so its end is moved this far along the side wall.
const FOOTBRIDGE_END_FROM_CORNER_M = 4;

/** Returns the elevated road to the departures level, and its exit to the domestic terminal. */
export const createDepartureRoadPaths = (): ElevatedRoadPath[] =>
  [DEPARTURE_ROAD, DOMESTIC_EXIT].map(createElevatedPath);

export function createDepartureRoadFeature(): KaohsiungFeature {
  return {
    id: 'DEPARTURE-ROAD',
    kind: 'road',
    name: '國際航廈出境高架道路',
    center: [-1010, 656],
    height: LEVELS.departures,
    accuracy: '位置依開放地圖；尺寸與高度為估計',
    paths: createDepartureRoadPaths(),
  };
}

function createElevatedPath({ ways, width, pointCount, heights }: ElevatedRoad): ElevatedRoadPath {
  const [way] = ways;
  const points = joinWays(ways);
  if (points.length !== pointCount)
    throw new Error(
      `${cityRecordPath('RCKH', 'roads.pack')} has changed: ways ${ways} have ${points.length} points, not ${pointCount}`,
    );
  const distances = distancesAlong(points);
  const knownHeights = heights.map(([pointIndex, height]): KnownHeight => ({ along: distances[pointIndex], height }));
  return {
    id: roadId({ way }),
    points,
    width,
    oneway: 'yes',
    elevations_m: distances.map((along) => interpolateHeight(knownHeights, along)),
    height_status: 'visual-estimate',
    source: { type: 'OSM', way },
  };
}

/** Joins mapped ways. Each one starts with the last point of the previous one. */
function joinWays(ways: readonly number[]): Polyline {
  return ways.flatMap((way, index) => {
    const points = readKaohsiungRoads().find((road) => road.way === way)?.points ?? [];
    return index === 0 ? points : points.slice(1);
  });
}

type KnownHeight = { along: number; height: number };

function interpolateHeight(knownHeights: readonly KnownHeight[], along: number): number {
  const [from, to] = segmentsOf(knownHeights).find(([, end]) => end.along >= along)!;
  const share = (along - from.along) / (to.along - from.along);
  return round2(from.height + (to.height - from.height) * share);
}

/**
 * Returns the mapped footbridge from the domestic terminal to the international one, which the data calls "link". Its
 * floor rises with the road beside it.
 */
export function planFootbridge(): { linkPoints: Polyline; linkHeights: number[] } {
  const footbridge = readCityPaths('RCKH').find(({ id }) => id === FOOTBRIDGE_WAY);
  if (!footbridge) throw new Error(`${cityRecordPath('RCKH', 'paths.pack')} has lost the footbridge ${FOOTBRIDGE_WAY}`);
  const road = correctRampElevations(createElevatedPath(DEPARTURE_ROAD));
  const distances = distancesAlong(road.points);
  const roadHeights = road.elevations_m.map((height, index): KnownHeight => ({ along: distances[index], height }));
  const heightBesideRoad = (point: PlanPoint) =>
    interpolateHeight(roadHeights, nearestPointOnPolyline(road.points, point).along);

  const pointsBesideRoad = footbridge.points.slice(0, -1); // without the end at the hall's corner
  const endInHall = terminalToScene(HALL.maxU, HALL.maxV - FOOTBRIDGE_END_FROM_CORNER_M);
  return {
    linkPoints: [...pointsBesideRoad, endInHall],
    linkHeights: [...pointsBesideRoad.map(heightBesideRoad), LEVELS.landing],
  };
}
