import type { Object3D } from 'three';
import { distance, type PlanPoint, type Polyline, polylineLength } from '../../../core/plan';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import type { DrivingSurface } from '../../../scene/blocks/roads/surfaces';
import { indexPavementInSlices, type Pavement } from './pavement';
import {
  buildRoadGraphInSlices,
  findRoadPath,
  isBetweenStackedRoads,
  type RoadCandidate,
  type RoadPoint,
} from './road-graph';
import { cachedDistances, poseAt, type RoadPose } from './road-pose';

/** A part of a route on which a whole coach fits on the road everywhere. */
export type MatchedRoutePath<Route> = Route & { points: Polyline; elevations: number[]; roadMatched: true };

export type CoachRoadRouter = Pavement & {
  /**
   * Matches a route to the roads, and returns the parts that lie on connected roads. The points of `route` are scene
   * coordinates.
   */
  matchRouteToRoadsInSlices<Route extends { points: Polyline }>(route: Route): SlicedBuild<MatchedRoutePath<Route>[]>;
  /**
   * Returns the pose on the road that is nearest to a single position. `direction` decides in which of the road's two
   * directions the coach faces.
   */
  place(point: PlanPoint, direction?: PlanPoint): RoadPose | undefined;
};

const MATCH_STEP_M = 12;
/** Shorter detours into a side road and back are errors of the route's shape, and are removed. */
const MIN_SPUR_M = 24;
/** Shorter segments are removed, because the corners next to them could not be rounded. */
const MIN_SEGMENT_M = 1.5;
const POSE_STEP_M = 1.2;
const MIN_POSES = 9;
const CORNER = { maxCutM: 7, minCutM: 0.2, shareOfLeg: 0.4, steps: 8 };
const POSES_PER_SLICE = 50;

function interpolate(a: RoadPoint, b: RoadPoint, share: number): RoadPoint {
  const between = (from: number, to: number) => from + (to - from) * share;
  return { point: [between(a.point[0], b.point[0]), between(a.point[1], b.point[1])], y: between(a.y, b.y) };
}

/**
 * Builds the router from the driving surfaces in the roads' userData. Then removes them there, because the list is
 * large and has no other reader.
 */
export function* createCoachRoadRouterInSlices(
  roads: Object3D,
  { anchors }: { anchors: Polyline },
): SlicedBuild<CoachRoadRouter> {
  const surfaces: DrivingSurface[] = roads.userData['drivingSurfaces'] ?? [];
  delete roads.userData['drivingSurfaces'];
  const pavement = yield* indexPavementInSlices(surfaces, anchors);
  const nearestEdges = yield* buildRoadGraphInSlices(surfaces, anchors);
  return createRouter(pavement, nearestEdges);
}

function createRouter(pavement: Pavement, nearestEdges: (point: PlanPoint) => RoadCandidate[]): CoachRoadRouter {
  /**
   * Follows the roads along a line, and returns each connected part. Near a fork, the nearest road is often the wrong
   * one for a few metres, and from there no road leads back to the line. So all nearby roads are followed, and at the
   * end of a part, the path that stayed closest to the line wins.
   */
  function* followRoadsInSlices(line: Polyline): SlicedBuild<RoadPoint[][]> {
    const finishedPaths: RoadPoint[][] = [];
    /** Possible paths up to the last point of the line, the best first. */
    let paths: PossiblePath[] = [];
    for (const linePoint of resampleLine(line)) {
      const nearbyRoads = nearestEdges(linePoint);
      const longerPaths = paths.length > 0 ? extendPaths(paths, nearbyRoads) : startPaths(nearbyRoads);
      const hasRoadEnded = paths.length > 0 && longerPaths.length === 0;
      if (hasRoadEnded) finishedPaths.push(collectRoadPoints(paths[0]));
      paths = longerPaths;
      yield;
    }
    if (paths.length > 0) finishedPaths.push(collectRoadPoints(paths[0]));
    return finishedPaths;
  }

  /** Returns the stretches of a road on which a whole coach fits on the pavement everywhere. */
  function* findDrivableStretchesInSlices(road: readonly RoadPoint[]): SlicedBuild<RoadPose[][]> {
    const points = road.map(({ point }) => point);
    const elevations = road.map(({ y }) => y);
    const roadLength = cachedDistances(points).at(-1)!;
    const stretches: RoadPose[][] = [[]];
    for (let i = 0; i * POSE_STEP_M <= roadLength; i++) {
      const pose = poseAt(points, elevations, i * POSE_STEP_M);
      if (pose && pavement.supports(pose)) stretches.at(-1)!.push(pose);
      else stretches.push([]);
      if (i % POSES_PER_SLICE === 0) yield;
    }
    return stretches.filter((poses) => poses.length >= MIN_POSES);
  }

  function* matchRouteToRoadsInSlices<Route extends { points: Polyline }>(
    route: Route,
  ): SlicedBuild<MatchedRoutePath<Route>[]> {
    const matchedPaths: MatchedRoutePath<Route>[] = [];
    for (const road of yield* followRoadsInSlices(route.points)) {
      for (const poses of yield* findDrivableStretchesInSlices(roundCorners(road))) {
        const points = poses.map(({ x, z }): PlanPoint => [x, z]);
        matchedPaths.push({ ...route, points, elevations: poses.map(({ y }) => y), roadMatched: true });
      }
    }
    return matchedPaths;
  }

  function place(point: PlanPoint, direction?: PlanPoint): RoadPose | undefined {
    const candidates = nearestEdges(point);
    if (isBetweenStackedRoads(candidates)) return undefined;
    return candidates
      .map(({ point: [x, z], y, edge: { from, to, length } }): RoadPose => {
        const dx = (to.point[0] - from.point[0]) / length;
        const dz = (to.point[1] - from.point[1]) / length;
        const sign = direction && direction[0] * dx + direction[1] * dz < 0 ? -1 : 1;
        return { x, z, y, dx: sign * dx, dz: sign * dz, slope: (sign * (to.y - from.y)) / length };
      })
      .find(pavement.supports);
  }

  return { ...pavement, matchRouteToRoadsInSlices, place };
}

/**
 * A path by road to `at`. `section` is its last section, `cost` the sum of the distances between the points of the
 * route and the road.
 */
type PossiblePath = { at: RoadCandidate; section: RoadPoint[]; cost: number; previous?: PossiblePath };

/**
 * Starts a path on each nearby road. Returns none where roads lie above each other, because any may be the right one.
 */
const startPaths = (nearbyRoads: readonly RoadCandidate[]): PossiblePath[] =>
  isBetweenStackedRoads(nearbyRoads) ? [] : nearbyRoads.map((at) => ({ at, section: [at], cost: at.distance }));

/** Continues paths to each nearby road, from the best path that is connected to it. Returns the best result first. */
const extendPaths = (paths: readonly PossiblePath[], nearbyRoads: readonly RoadCandidate[]): PossiblePath[] =>
  nearbyRoads.flatMap((at) => extendBestPath(paths, at) ?? []).sort((a, b) => a.cost - b.cost);

function extendBestPath(paths: readonly PossiblePath[], at: RoadCandidate): PossiblePath | undefined {
  for (const previous of paths) {
    const section = findRoadPath(previous.at, at);
    if (section) return { at, section, cost: previous.cost + at.distance, previous };
  }
  return undefined;
}

function collectRoadPoints(path: PossiblePath): RoadPoint[] {
  const sections: RoadPoint[][] = [];
  for (let part: PossiblePath | undefined = path; part; part = part.previous) sections.push(part.section);
  const points = dropMatchedPoints(sections.reverse().flat());
  removeShortSpurs(points);
  return points;
}

/**
 * Drops the points at which the route was matched, and keeps the road's own points. The dropped ones would shorten the
 * segments at corners, and corners next to short segments stay sharp. The end stays, and so do points at which the
 * route turns back.
 */
function dropMatchedPoints(line: readonly RoadPoint[]): RoadPoint[] {
  const keptPoints = [line[0]];
  const end = line[line.length - 1];
  for (let i = 1; i < line.length - 1; i++) {
    const roadPoint = line[i];
    const lastKept = keptPoints.at(-1)!.point;
    const segmentM = distance(lastKept, roadPoint.point);
    const isTurningPoint = segmentM > MIN_SPUR_M && turnsBack(lastKept, roadPoint.point, line[i + 1].point);
    const shouldKeep = isTurningPoint || !isMatchedPoint(roadPoint);
    if (shouldKeep && segmentM > MIN_SEGMENT_M) keptPoints.push(roadPoint);
  }
  if (distance(keptPoints.at(-1)!.point, end.point) > 0) keptPoints.push(end);
  return keptPoints;
}

/** Whether a point is one at which the route was matched to the road. Such a point knows its edge of the road graph. */
const isMatchedPoint = (point: RoadPoint): boolean => 'edge' in point;

const turnsBack = (from: PlanPoint, corner: PlanPoint, to: PlanPoint): boolean =>
  (corner[0] - from[0]) * (to[0] - corner[0]) + (corner[1] - from[1]) * (to[1] - corner[1]) < 0;

/** Removes short detours into a side road, which are recognised by the same points on the way in and back. */
function removeShortSpurs(line: RoadPoint[]): void {
  for (let tip = 1; tip < line.length - 1; tip++) {
    const pointsEachWay = countPointsBackTheSameWay(line, tip);
    if (pointsEachWay === 0) continue;
    const start = tip - pointsEachWay;
    const lengthM = polylineLength(line.slice(start, tip + 1).map(({ point }) => point));
    if (lengthM > MIN_SPUR_M) continue;
    line.splice(start, 2 * pointsEachWay);
    tip = start;
  }
}

/** Returns for how many points a line goes back from `tip` along the road on which it came. */
function countPointsBackTheSameWay(line: readonly RoadPoint[], tip: number): number {
  let count = 0;
  while (tip - count > 0 && line[tip - count - 1] === line[tip + count + 1]) count++;
  return count;
}

function resampleLine(line: Polyline): PlanPoint[] {
  return line.flatMap((to, index) => {
    if (index === 0) return [to];
    const [x, z] = line[index - 1];
    const steps = Math.max(1, Math.ceil(distance([x, z], to) / MATCH_STEP_M));
    return Array.from({ length: steps }, (_, i): PlanPoint => {
      const share = (i + 1) / steps;
      return [x + (to[0] - x) * share, z + (to[1] - z) * share];
    });
  });
}

function roundCorners(line: readonly RoadPoint[]): RoadPoint[] {
  return line.flatMap((corner, i) => {
    const before = line[i - 1];
    const after = line[i + 1];
    if (!before || !after) return [corner];
    const incoming = distance(before.point, corner.point);
    const outgoing = distance(corner.point, after.point);
    const cut = Math.min(CORNER.maxCutM, CORNER.shareOfLeg * Math.min(incoming, outgoing));
    if (cut < CORNER.minCutM) return [corner];
    const start = interpolate(corner, before, cut / incoming);
    const end = interpolate(corner, after, cut / outgoing);
    return Array.from({ length: CORNER.steps + 1 }, (_, step) => {
      const share = step / CORNER.steps;
      return interpolate(interpolate(start, corner, share), interpolate(corner, end, share), share);
    });
  });
}
