import Flatbush from 'flatbush';
import {
  boundsOf,
  nearestPointOnPolyline,
  type PlanBounds,
  type PlanPoint,
  type Polyline,
  polylineLength,
  resample,
} from '../../app/src/core/plan';
import { projectorOf } from '../frames';
import { isWithin } from '../lib/core-bounds';
import { readMainRoads } from '../lib/island-map';
import { roundPoint } from '../lib/plan';
import { classifyRoad } from '../lib/road-classes';
import type { MappedRoadLine } from './roads';

const SAME_ROAD_M = 130; // the island's map is coarser than the airport's, so the same road can lie this far away in it
const STEP_M = 60;
const MIN_LENGTH_M = 400;
// The far roads come from a coarse map of Taiwan without OpenStreetMap ids. They are numbered from here, which is
// higher than any id of a detailed road.
const FIRST_NUMBER = 1e12;

/** Returns the main roads beyond the detailed map, so that no motorway ends in a field. */
export function readFarRoads(detailed: readonly MappedRoadLine[], bounds: PlanBounds): MappedRoadLine[] {
  const project = projectorOf('RCTP');
  const mainRoads = detailed.filter(({ kind }) => /^(motorway|trunk|primary)/.test(kind));
  const mainRoadIndex = new Flatbush(mainRoads.length);
  for (const { points } of mainRoads) {
    const [minX, maxX, minZ, maxZ] = boundsOf(points);
    mainRoadIndex.add(minX, minZ, maxX, maxZ);
  }
  mainRoadIndex.finish();
  /**
   * Returns the nearest point on the main roads of the detailed map, or null if none is close enough to be on the same
   * road.
   */
  const findPointOnMainRoad = ([x, z]: PlanPoint): PlanPoint | null => {
    let best = { distance: SAME_ROAD_M, point: null as PlanPoint | null };
    for (const road of mainRoadIndex.search(x - SAME_ROAD_M, z - SAME_ROAD_M, x + SAME_ROAD_M, z + SAME_ROAD_M)) {
      const near = nearestPointOnPolyline(mainRoads[road].points, [x, z]);
      if (near.distance < best.distance) best = near;
    }
    return best.point;
  };

  let number = FIRST_NUMBER;
  return readMainRoads().flatMap(({ kind, points: line }) => {
    const road = { kind, ...(kind === 'motorway' && { oneway: true as const }) };
    const { width } = classifyRoad(road)!;
    const stretches = findStretchesOffMainRoads(line.map(project), (point) =>
      isWithin(point, bounds) ? findPointOnMainRoad(point) : point,
    );
    return stretches.map((points) => ({ road, kind, width, wayNumber: ++number, points: points.map(roundPoint) }));
  });
}

/**
 * Returns the parts of a line for which `findPointOnMainRoad` returns null. Each is extended to the known points
 * before and after it.
 */
function findStretchesOffMainRoads(
  line: Polyline,
  findPointOnMainRoad: (point: PlanPoint) => PlanPoint | null,
): Polyline[] {
  const stretches: Polyline[] = [];
  let stretch: PlanPoint[] | null = null;
  let previousPointOnMainRoad: PlanPoint | null = null;
  for (const point of resample(line, STEP_M)) {
    const pointOnMainRoad = findPointOnMainRoad(point);
    if (pointOnMainRoad) {
      stretch?.push(pointOnMainRoad);
      stretch = null;
    } else if (stretch) {
      stretch.push(point);
    } else {
      stretch = previousPointOnMainRoad ? [previousPointOnMainRoad, point] : [point];
      stretches.push(stretch);
    }
    previousPointOnMainRoad = pointOnMainRoad;
  }
  return stretches.filter((stretch) => polylineLength(stretch) > MIN_LENGTH_M);
}
