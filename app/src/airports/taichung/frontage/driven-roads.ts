import type { BufferGeometry, Object3D } from 'three';
import { boundsOf, distance, meanPoint, type PlanPoint, type Polyline } from '../../../core/plan';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { roadPointKey } from '../../../scene/blocks/roads/ramps';
import { DEFAULT_ROAD_WIDTH_M, type RoadSegment, registerDrivingSurface } from '../../../scene/blocks/roads/surfaces';
import { STREET_Y, type Street } from './street';

type DrivenRoads = {
  /** The drawn surface of the street. */
  carriageways: BufferGeometry;
  roads: readonly RoadSegment[];
  /** The roads that make up the street itself. */
  streetRoads: readonly RoadSegment[];
  smoothedLineOf(road: RoadSegment): Polyline;
};

/** Maximum distance from the end of a side road, which is at the street's kerb, to the street's centre line. */
const MAX_GAP_TO_STREET_M = 14;

/** Registers the street as a driving surface for coaches, with connections to its side roads. */
export function* registerCarriagewayInSlices(
  { heightAt }: Pick<Street, 'heightAt'>,
  { carriageways, roads, streetRoads, smoothedLineOf }: DrivenRoads,
  parent: Object3D,
): SlicedBuild<void> {
  const registerDrivingLine = (road: Partial<RoadSegment>, profilePoints: PlanPoint[]) => {
    const profileElevations = profilePoints.map(([x, z]) => heightAt(x, z) + STREET_Y.pavement);
    registerDrivingSurface(parent, carriageways, { ...road, profilePoints, profileElevations });
  };
  const streetPoints: PlanPoint[] = [];
  for (const road of streetRoads) {
    const [start, end] = [road.points[0], road.points.at(-1)!].map((mappedEnd) =>
      findSmoothedJunction(mappedEnd, streetRoads, smoothedLineOf),
    );
    const line = [start, ...smoothedLineOf(road).slice(1, -1), end];
    streetPoints.push(...line);
    registerDrivingLine(road, line);
  }
  const [minX, maxX, minZ, maxZ] = boundsOf(streetPoints, MAX_GAP_TO_STREET_M);
  const isNearStreet = ([x, z]: PlanPoint) => x > minX && x < maxX && z > minZ && z < maxZ;
  for (const road of roads) {
    if (streetRoads.includes(road)) continue;
    yield;
    const { points, width = DEFAULT_ROAD_WIDTH_M } = road;
    for (const end of [points[0], points.at(-1)!].filter(isNearStreet)) {
      const streetPoint = findNearestPoint(streetPoints, end);
      if (distance(streetPoint, end) < MAX_GAP_TO_STREET_M) registerDrivingLine({ width }, [end, streetPoint]);
    }
  }
}

/**
 * Returns the point at which the smoothed roads meet, which is a little away from the mapped junction. If a road passes
 * through the junction, the point lies on that road. Otherwise it is the mean of the road ends that meet there.
 */
function findSmoothedJunction(
  mappedJunction: PlanPoint,
  roads: readonly RoadSegment[],
  smoothedLineOf: DrivenRoads['smoothedLineOf'],
): PlanPoint {
  const junctionKey = roadPointKey(mappedJunction);
  const isJunction = (mappedPoint: PlanPoint) => roadPointKey(mappedPoint) === junctionKey;
  const passingRoad = roads.findLast(({ points }) => points.slice(1, -1).some(isJunction));
  if (passingRoad) return findNearestPoint(smoothedLineOf(passingRoad), mappedJunction);

  const smoothedEnds: PlanPoint[] = [];
  for (const road of roads) {
    if (isJunction(road.points[0])) smoothedEnds.push(smoothedLineOf(road)[0]);
    if (isJunction(road.points.at(-1)!)) smoothedEnds.push(smoothedLineOf(road).at(-1)!);
  }
  return meanPoint(smoothedEnds);
}

const findNearestPoint = (line: Polyline, point: PlanPoint): PlanPoint =>
  line.reduce((nearest, corner) => (distance(corner, point) < distance(nearest, point) ? corner : nearest));
