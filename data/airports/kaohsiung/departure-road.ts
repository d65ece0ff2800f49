import { correctRampElevations } from '../../../app/src/airports/kaohsiung/landside/ramp-profile';
import type { ElevatedRoadPath, KaohsiungFeature } from '../../../app/src/airports/kaohsiung/scene-data';
import { nearestPointOnPolyline, type Polyline, polylineLength } from '../../../app/src/core/plan';
import { cityRecordPath, readCityPaths } from '../../lib/city-map';
import { round2 } from '../../lib/plan';
import { HALL, inTerminalFrame } from './international-terminal';
import { ELEVATED_WAYS, readKaohsiungRoads, roadId } from './roads';

// Heights in metres, estimated from the floors that the roads serve. The map only says that they are bridges.
const LEVELS = { ground: 0.08, domestic: 4, departures: 12, landing: 12.08 };

/**
 * Height of the deck at some points of a way, or of several consecutive ways. Between these points it changes evenly.
 */
type Profile = {
  ways: [number, ...number[]];
  width: number;
  pointCount: number;
  levels: [point: number, height: number][];
};

// biome-ignore format: one road a line
const PROFILES: readonly Profile[] = [
  { ways: [ELEVATED_WAYS.ramp], width: 12, pointCount: 20, levels: [[0, LEVELS.ground], [1, LEVELS.domestic], [3, LEVELS.domestic], [15, LEVELS.departures], [17, LEVELS.departures], [19, LEVELS.ground]] },
  { ways: [ELEVATED_WAYS.exit, ELEVATED_WAYS.exitFoot], width: 6, pointCount: 4, levels: [[0, LEVELS.domestic], [2, LEVELS.domestic], [3, LEVELS.ground]] },
];

const LINK_WAY = 'w119613288';
const LINK_BEHIND_FRONT_M = 4; // the map ends the footbridge at the very corner of the hall

export const createDeparturePaths = (): ElevatedRoadPath[] => PROFILES.map(createElevatedPath);

export function createDepartureRoad(): KaohsiungFeature {
  return {
    id: 'DEPARTURE-ROAD',
    kind: 'road',
    name: '國際航廈出境高架道路',
    center: [-1010, 656],
    height: LEVELS.departures,
    accuracy: '位置依開放地圖；尺寸與高度為估計',
    paths: createDeparturePaths(),
  };
}

function createElevatedPath({ ways, width, pointCount: count, levels }: Profile): ElevatedRoadPath {
  const [way] = ways;
  const points = ways.flatMap((part, i) => {
    const mapped = readKaohsiungRoads().find((road) => road.way === part)?.points ?? [];
    return mapped.slice(Math.min(i, 1)); // each way starts with the last point of the previous one
  });
  if (points.length !== count) throw new Error(`${cityRecordPath('RCKH', 'roads.pack')} has another way ${ways}`);
  const distanceTo = (point: number) => polylineLength(points.slice(0, point + 1));
  const distances = levels.map(([point]) => distanceTo(point));
  const heights = levels.map(([, height]) => height);
  return {
    id: roadId({ way }),
    points,
    width,
    oneway: 'yes',
    elevations_m: points.map((_, point) => interpolateHeight(distances, heights, distanceTo(point))),
    height_status: 'visual-estimate',
    source: { type: 'OSM', way },
  };
}

function interpolateHeight(distances: readonly number[], heights: readonly number[], along: number): number {
  const next = distances.findIndex((distance, i) => i > 0 && distance >= along);
  const share = (along - distances[next - 1]) / (distances[next] - distances[next - 1]);
  return round2(heights[next - 1] + (heights[next] - heights[next - 1]) * share);
}

/**
 * Returns the mapped footbridge from the domestic terminal to the international one. Its floor rises with the road
 * beside it.
 */
export function planFootbridge(): { linkPoints: Polyline; linkHeights: number[] } {
  const mapped = readCityPaths('RCKH').find(({ id }) => id === LINK_WAY);
  if (!mapped) throw new Error(`${cityRecordPath('RCKH', 'paths.pack')} has lost the footbridge ${LINK_WAY}`);
  const { points, elevations_m: heights } = correctRampElevations(createElevatedPath(PROFILES[0]));
  const distances = points.map((_, point) => polylineLength(points.slice(0, point + 1)));
  const pointsBesideRoad = mapped.points.slice(0, -1);
  return {
    linkPoints: [...pointsBesideRoad, inTerminalFrame(HALL.toU, HALL.toV - LINK_BEHIND_FRONT_M)],
    linkHeights: [
      ...pointsBesideRoad.map((point) =>
        interpolateHeight(distances, heights, nearestPointOnPolyline(points, point).along),
      ),
      LEVELS.landing,
    ],
  };
}
