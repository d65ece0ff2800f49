import { type PlanPoint, type Polyline, resample } from '../../../app/src/core/plan';
import { readCityWaterAreas, readCityWaterLines } from '../../lib/city-map';
import { intersectPolygons } from '../../lib/offset';
import { once } from '../../lib/once';
import { rectangle } from '../../surroundings/land-and-water';
import { createObstacleMap, type Obstacle } from '../../surroundings/obstacles';
import { readRivers } from '../rivers';
import { MODEL_WINDOW } from './extent';

const STREAM_WIDTHS_M: Record<string, number> = { river: 24, canal: 10 }; // estimates

/** Returns the water within the area of the airport's model. The rest belongs to the city's data. */
export const readAirportWater = once(() => intersectPolygons(readRivers('RCKH'), rectangle(MODEL_WINDOW)));

/** Returns the centre lines of all open streams. */
export const readStreams = once(() =>
  readCityWaterLines('RCKH')
    .filter(({ kind, level }) => STREAM_WIDTHS_M[kind] && !level)
    .map(({ kind, points }) => ({ points, width: STREAM_WIDTHS_M[kind] })),
);

const mappedWater = once(() =>
  createObstacleMap([
    ...readCityWaterAreas('RCKH').map(({ points }): Obstacle => ({ points, clearance: 0, closed: true })),
    ...readStreams().map(({ points, width }): Obstacle => ({ points, clearance: width / 2, closed: false })),
  ]),
);

/** Returns how many metres of a line are above water. */
export function metresOverWater(line: Polyline): number {
  const isOnLand = (point: PlanPoint) => mappedWater().isFree({ center: point, along: [1, 0], width: 0, depth: 0 });
  return resample(line, 1).filter((point) => !isOnLand(point)).length;
}
