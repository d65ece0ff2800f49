import type { Object3D } from 'three';
import { distance, type PlanPoint, type Polyline, polylineLength } from '../../../core/plan';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import type { DrivingSurface } from '../../../scene/blocks/roads/surfaces';
import { indexPavementInSlices, type Pavement } from './pavement';
import {
  createRoadFinderInSlices,
  findRoadPath,
  isRoadLevelAmbiguous,
  type RoadCandidate,
  type RoadPoint,
} from './road-graph';
import { cachedDistances, poseAt, type RoadPose } from './road-pose';

/** A part of a route along which the road is wide enough for a coach at every point. */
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

/** Builds the router from the driving surfaces of the scene's roads. `anchors` are the airport's bus stops. */
export function* createCoachRoadRouterInSlices(
  roads: Object3D,
  { anchors: airportStops }: { anchors: Polyline },
): SlicedBuild<CoachRoadRouter> {
  const surfaces = takeDrivingSurfaces(roads);
  const pavement = yield* indexPavementInSlices(surfaces, airportStops);
  const findNearbyRoads = yield* createRoadFinderInSlices(surfaces, airportStops);
  return createRouter(pavement, findNearbyRoads);
}

/** Returns the driving surfaces, and removes them from the roads, because the list is large and has no other reader. */
function takeDrivingSurfaces({ userData }: Object3D): DrivingSurface[] {
  const surfaces: DrivingSurface[] = userData['drivingSurfaces'] ?? [];
  delete userData['drivingSurfaces'];
  return surfaces;
}

function createRouter(pavement: Pavement, findNearbyRoads: (point: PlanPoint) => RoadCandidate[]): CoachRoadRouter {
  /**
   * Follows the roads along a line, and returns each connected part. Near a fork, the nearest road is often the wrong
   * one for a few metres, and from there no road leads back to the line. So all nearby roads are followed, and at the
   * end of a part, the path that stayed closest to the line wins.
   */
  function* followRoadsInSlices(line: Polyline): SlicedBuild<RoadPoint[][]> {
    const finishedPaths: RoadPoint[][] = [];
    /** Possible paths up to the point of the line that was handled last, the cheapest first. */
    let pathsByCost: PossiblePath[] = [];
    function finishCheapestPath(): void {
      const [cheapestPath] = pathsByCost;
      if (cheapestPath) finishedPaths.push(collectRoadPoints(cheapestPath));
    }
    for (const linePoint of resampleLine(line)) {
      const nearbyRoads = findNearbyRoads(linePoint);
      const longerPaths =
        pathsByCost.length > 0 ? extendPaths(pathsByCost, nearbyRoads) : createInitialPaths(nearbyRoads);
      const hasRoadEnded = longerPaths.length === 0;
      if (hasRoadEnded) finishCheapestPath();
      pathsByCost = longerPaths;
      yield;
    }
    finishCheapestPath();
    return finishedPaths;
  }

  /** Returns the stretches of a road that are wide enough for a coach at every point. */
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

  function findRoadPose(point: PlanPoint, direction?: PlanPoint): RoadPose | undefined {
    const candidates = findNearbyRoads(point);
    if (isRoadLevelAmbiguous(candidates)) return undefined;
    return candidates
      .map(({ point: [x, z], y, edge: { from, to, length } }): RoadPose => {
        const dx = (to.point[0] - from.point[0]) / length;
        const dz = (to.point[1] - from.point[1]) / length;
        const sign = direction && direction[0] * dx + direction[1] * dz < 0 ? -1 : 1;
        return { x, z, y, dx: sign * dx, dz: sign * dz, slope: (sign * (to.y - from.y)) / length };
      })
      .find(pavement.supports);
  }

  return { ...pavement, matchRouteToRoadsInSlices, place: findRoadPose };
}

/**
 * Roads that a bus route may follow, up to the point `end`. `section` is the part that was added last. `cost` adds up
 * how far the route's points are from these roads.
 */
type PossiblePath = { end: RoadCandidate; section: RoadPoint[]; cost: number; previous?: PossiblePath };

/**
 * Starts a path on each nearby road. Returns none where roads lie above each other, because any may be the right one.
 */
const createInitialPaths = (nearbyRoads: readonly RoadCandidate[]): PossiblePath[] =>
  isRoadLevelAmbiguous(nearbyRoads) ? [] : nearbyRoads.map((end) => ({ end, section: [end], cost: end.distance }));

/** For each nearby road, extends the cheapest path from which it can be reached. Returns the cheapest result first. */
const extendPaths = (pathsByCost: readonly PossiblePath[], nearbyRoads: readonly RoadCandidate[]): PossiblePath[] =>
  nearbyRoads.flatMap((road) => extendCheapestPath(pathsByCost, road) ?? []).sort((a, b) => a.cost - b.cost);

function extendCheapestPath(pathsByCost: readonly PossiblePath[], end: RoadCandidate): PossiblePath | undefined {
  for (const previous of pathsByCost) {
    const section = findRoadPath(previous.end, end);
    if (section) return { end, section, cost: previous.cost + end.distance, previous };
  }
  return undefined;
}

function collectRoadPoints(path: PossiblePath): RoadPoint[] {
  const sections: RoadPoint[][] = [];
  for (let part: PossiblePath | undefined = path; part; part = part.previous) sections.push(part.section);
  return withoutShortSpurs(keepRoadVerticesAndTurns(sections.reverse().flat()));
}

/**
 * Keeps the road's own points, and drops those of the route that were projected onto the road. Corners are rounded
 * later, which needs long segments on both sides, and the projected points would split these segments. The end stays,
 * and so do points at which the route turns back.
 */
function keepRoadVerticesAndTurns(line: readonly RoadPoint[]): RoadPoint[] {
  const keptPoints = [line[0]];
  const end = line[line.length - 1];
  for (let i = 1; i < line.length - 1; i++) {
    const roadPoint = line[i];
    const lastKept = keptPoints.at(-1)!.point;
    const segmentM = distance(lastKept, roadPoint.point);
    const isTurningPoint = segmentM > MIN_SPUR_M && turnsBack(lastKept, roadPoint.point, line[i + 1].point);
    const shouldKeep = isTurningPoint || isRoadVertex(roadPoint);
    if (shouldKeep && segmentM > MIN_SEGMENT_M) keptPoints.push(roadPoint);
  }
  if (distance(keptPoints.at(-1)!.point, end.point) > 0) keptPoints.push(end);
  return keptPoints;
}

/**
 * Whether a point is a vertex of the road. The others were projected from the route onto the road, and have an `edge`.
 */
const isRoadVertex = (point: RoadPoint): boolean => !('edge' in point);

const turnsBack = (from: PlanPoint, corner: PlanPoint, to: PlanPoint): boolean =>
  (corner[0] - from[0]) * (to[0] - corner[0]) + (corner[1] - from[1]) * (to[1] - corner[1]) < 0;

/** Removes short detours into a side road, which are recognised by the same points on the way in and back. */
function withoutShortSpurs(points: readonly RoadPoint[]): RoadPoint[] {
  const line = [...points];
  for (let tip = 1; tip < line.length - 1; tip++) {
    const retracedCount = countRetracedPoints(line, tip);
    if (retracedCount === 0) continue;
    const start = tip - retracedCount;
    const lengthM = polylineLength(line.slice(start, tip + 1).map(({ point }) => point));
    if (lengthM > MIN_SPUR_M) continue;
    line.splice(start, 2 * retracedCount);
    tip = start;
  }
  return line;
}

/** Counts the points after `tip` that repeat those before it in reverse order, because the line turns back there. */
function countRetracedPoints(line: readonly RoadPoint[], tip: number): number {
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
