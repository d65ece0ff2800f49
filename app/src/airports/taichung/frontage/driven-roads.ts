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
  detailRoads: readonly RoadSegment[];
  roadLine(road: RoadSegment): Polyline;
};

/** Maximum distance from the end of a side road, which is at the street's kerb, to the street's centre line. */
const MAX_MOUTH_M = 14;

/** Registers the street as a driving surface for coaches, with connections to its side roads. */
export function* registerCarriagewayInSlices(
  { heightAt }: Pick<Street, 'heightAt'>,
  { carriageways, roads, detailRoads, roadLine }: DrivenRoads,
  parent: Object3D,
): SlicedBuild<void> {
  const register = (road: Partial<RoadSegment>, profilePoints: PlanPoint[]) => {
    const profileElevations = profilePoints.map(([x, z]) => heightAt(x, z) + STREET_Y.pavement);
    registerDrivingSurface(parent, carriageways, { ...road, profilePoints, profileElevations });
  };
  const junctionPosition = createJunctionLookup(detailRoads, roadLine);
  const streetPoints: PlanPoint[] = [];
  for (const road of detailRoads) {
    const line = [
      junctionPosition(road.points[0]),
      ...roadLine(road).slice(1, -1),
      junctionPosition(road.points.at(-1)!),
    ];
    streetPoints.push(...line);
    register(road, line);
  }
  const [minX, maxX, minZ, maxZ] = boundsOf(streetPoints, MAX_MOUTH_M);
  const isNearStreet = ([x, z]: PlanPoint) => x > minX && x < maxX && z > minZ && z < maxZ;
  for (const road of roads) {
    if (detailRoads.includes(road)) continue;
    yield;
    const { points, width = DEFAULT_ROAD_WIDTH_M } = road;
    for (const end of [points[0], points.at(-1)!].filter(isNearStreet)) {
      const corner = findNearestPoint(streetPoints, end);
      if (distance(corner, end) < MAX_MOUTH_M) register({ width }, [end, corner]);
    }
  }
}

/**
 * Returns a function that moves a mapped junction to the smoothed roads. Smoothing has moved the roads a little, so
 * that they would no longer meet there.
 */
function createJunctionLookup(roads: readonly RoadSegment[], roadLine: DrivenRoads['roadLine']) {
  const smoothedEnds = new Map<number, PlanPoint[]>();
  for (const road of roads) {
    for (const end of [0, -1]) {
      const junction = roadPointKey(road.points.at(end)!);
      smoothedEnds.set(junction, [...(smoothedEnds.get(junction) ?? []), roadLine(road).at(end)!]);
    }
  }
  const positionsOnPassingRoads = new Map<number, PlanPoint>();
  for (const road of roads) {
    for (const mappedPoint of road.points.slice(1, -1)) {
      const junction = roadPointKey(mappedPoint);
      if (!smoothedEnds.has(junction)) continue;
      positionsOnPassingRoads.set(junction, findNearestPoint(roadLine(road), mappedPoint));
    }
  }
  return (mappedPoint: PlanPoint): PlanPoint => {
    const junction = roadPointKey(mappedPoint);
    return positionsOnPassingRoads.get(junction) ?? meanPoint(smoothedEnds.get(junction)!);
  };
}

const findNearestPoint = (line: Polyline, point: PlanPoint): PlanPoint =>
  line.reduce((nearest, corner) => (distance(corner, point) < distance(nearest, point) ? corner : nearest));
