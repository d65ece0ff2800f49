import type { Object3D } from 'three';
import { distance, type PlanPoint, type Polyline } from '../../../core/plan';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import type { DrivingSurface } from '../../../scene/blocks/roads/surfaces';
import { indexPavement, type Pavement } from './pavement';
import { buildRoadGraph, connect, isBetweenStackedRoads, type RoadCandidate, type RoadPoint } from './road-graph';
import { distancesOf, poseAt, type RoadPose } from './road-pose';

/** A stretch of a route along which a whole coach stands on the road at every point. */
export type MatchedRoutePath<Route> = Route & { points: Polyline; elevations: number[]; roadMatched: true };

export type CoachRoadRouter = Pavement & {
  /** The pieces of a route, given in scene metres, that lie on connected roads. */
  routeSteps<Route extends { points: Polyline }>(route: Route): SlicedBuild<MatchedRoutePath<Route>[]>;
  /** A lone position on its nearest road, facing about as `direction` does. */
  place(point: PlanPoint, direction?: PlanPoint): RoadPose | undefined;
};

const MATCH_STEP_M = 12;
/** A shorter way into a side road and back is only the shape's error. */
const MIN_SPUR_M = 24;
/** A corner beside a shorter leg could not be rounded. */
const MIN_LEG_M = 1.5;
const POSE_STEP_M = 1.2;
const FEWEST_POSES = 9;
const CORNER = { maxCutM: 7, minCutM: 0.2, shareOfLeg: 0.4, steps: 8 };
const POSES_A_STEP = 50;

function mix(a: RoadPoint, b: RoadPoint, share: number): RoadPoint {
  const between = (from: number, to: number) => from + (to - from) * share;
  return { point: [between(a.point[0], b.point[0]), between(a.point[1], b.point[1])], y: between(a.y, b.y) };
}

/** Takes the list of driving surfaces from the roads' group: nobody else reads it, and it is large. */
export function* createCoachRoadRouterInSlices(
  roads: Object3D,
  { anchors }: { anchors: Polyline },
): SlicedBuild<CoachRoadRouter> {
  const surfaces: DrivingSurface[] = roads.userData['drivingSurfaces'] ?? [];
  delete roads.userData['drivingSurfaces'];
  const pavement = yield* indexPavement(surfaces, anchors);
  const nearestEdges = yield* buildRoadGraph(surfaces, anchors);
  return createRouter(pavement, nearestEdges);
}

function createRouter(pavement: Pavement, nearestEdges: (point: PlanPoint) => RoadCandidate[]): CoachRoadRouter {
  /**
   * At a fork the nearest road is often the wrong one for a few metres, and a route that took it would never find back.
   * So every nearby road is followed, and the way that has kept closest to the shape wins where the piece ends.
   */
  function* followRoads(line: Polyline): SlicedBuild<RoadPoint[][]> {
    const pieces: RoadPoint[][] = [];
    let trails: Trail[] = [];
    for (const sample of samplesOf(line)) {
      const candidates = nearestEdges(sample);
      const before = trails;
      if (before.length > 0) trails = candidates.flatMap((at) => extend(before, at)).sort((a, b) => a.cost - b.cost);
      else if (!isBetweenStackedRoads(candidates))
        trails = candidates.map((at) => ({ at, way: [at], cost: at.distance }));
      if (before.length > 0 && trails.length === 0) pieces.push(wholeWay(before[0]));
      yield;
    }
    return trails.length > 0 ? [...pieces, wholeWay(trails[0])] : pieces;
  }

  function* routeSteps<Route extends { points: Polyline }>(route: Route): SlicedBuild<MatchedRoutePath<Route>[]> {
    const runs: RoadPose[][] = [];
    for (const piece of yield* followRoads(route.points)) {
      const rounded = roundCorners(piece);
      const points = rounded.map(({ point }) => point);
      const elevations = rounded.map(({ y }) => y);
      const length = distancesOf(points).at(-1)!;
      runs.push([]);
      for (let i = 0; i * POSE_STEP_M <= length; i++) {
        const pose = poseAt(points, elevations, i * POSE_STEP_M);
        if (pose && pavement.supports(pose)) runs.at(-1)!.push(pose);
        else runs.push([]);
        if (i % POSES_A_STEP === 0) yield;
      }
    }
    return runs
      .filter((run) => run.length >= FEWEST_POSES)
      .map((run) => ({
        ...route,
        points: run.map(({ x, z }): PlanPoint => [x, z]),
        elevations: run.map(({ y }) => y),
        roadMatched: true,
      }));
  }

  function place(point: PlanPoint, direction?: PlanPoint): RoadPose | undefined {
    const candidates = nearestEdges(point);
    if (isBetweenStackedRoads(candidates)) return undefined;
    return candidates
      .map(({ point: [x, z], y, edge: { from, to, length } }): RoadPose => {
        const [dx, dz] = [(to.point[0] - from.point[0]) / length, (to.point[1] - from.point[1]) / length];
        const sign = direction && direction[0] * dx + direction[1] * dz < 0 ? -1 : 1;
        return { x, z, y, dx: sign * dx, dz: sign * dz, slope: (sign * (to.y - from.y)) / length };
      })
      .find(pavement.supports);
  }

  return { ...pavement, routeSteps, place };
}

/** A way by road to `at`: its last stretch, and the sum of its distances from the route's shape. */
type Trail = { at: RoadCandidate; way: RoadPoint[]; cost: number; before?: Trail };

/** The best of the trails that leads on to a place, if any does. */
function extend(trails: readonly Trail[], at: RoadCandidate): Trail[] {
  for (const before of trails) {
    const way = connect(before.at, at);
    if (way) return [{ at, way, cost: before.cost + at.distance, before }];
  }
  return [];
}

function wholeWay(last: Trail): RoadPoint[] {
  const ways: RoadPoint[][] = [];
  for (let trail: Trail | undefined = last; trail; trail = trail.before) ways.push(trail.way);
  const line = ways.reverse().flat();
  // The samples between a road's own points would shorten the legs of its corners, and keep those sharp.
  const kept = [line[0]];
  for (let i = 1; i < line.length; i++) {
    const [from, at, to] = [kept.at(-1)!.point, line[i].point, line[i + 1]?.point];
    const turnsBack = to && (at[0] - from[0]) * (to[0] - at[0]) + (at[1] - from[1]) * (to[1] - at[1]) < 0;
    const matters = !to || !('edge' in line[i]) || (turnsBack && distance(from, at) > MIN_SPUR_M);
    if (matters && distance(from, at) > (to ? MIN_LEG_M : 0)) kept.push(line[i]);
  }
  cutShortSpurs(kept);
  return kept;
}

/** A side road's own points are the same on the way in and back. */
function cutShortSpurs(line: RoadPoint[]): void {
  for (let tip = 1; tip < line.length - 1; tip++) {
    let points = 0;
    let lengthM = 0;
    while (line[tip - points - 1] && line[tip - points - 1] === line[tip + points + 1]) {
      lengthM += distance(line[tip - points].point, line[tip - points - 1].point);
      points++;
    }
    if (points === 0 || lengthM > MIN_SPUR_M) continue;
    line.splice(tip - points, 2 * points);
    tip -= points;
  }
}

function samplesOf(line: Polyline): PlanPoint[] {
  return line.flatMap((to, index) => {
    if (index === 0) return [to];
    const [x, z] = line[index - 1];
    const steps = Math.max(1, Math.ceil(distance([x, z], to) / MATCH_STEP_M));
    return Array.from(
      { length: steps },
      (_, i): PlanPoint => [x + ((to[0] - x) * (i + 1)) / steps, z + ((to[1] - z) * (i + 1)) / steps],
    );
  });
}

function roundCorners(line: readonly RoadPoint[]): RoadPoint[] {
  return line.flatMap((corner, i) => {
    const [before, after] = [line[i - 1], line[i + 1]];
    if (!before || !after) return [corner];
    const [incoming, outgoing] = [distance(before.point, corner.point), distance(corner.point, after.point)];
    const cut = Math.min(CORNER.maxCutM, CORNER.shareOfLeg * Math.min(incoming, outgoing));
    if (cut < CORNER.minCutM) return [corner];
    const [start, end] = [mix(corner, before, cut / incoming), mix(corner, after, cut / outgoing)];
    return Array.from({ length: CORNER.steps + 1 }, (_, step) => {
      const share = step / CORNER.steps;
      return mix(mix(start, corner, share), mix(corner, end, share), share);
    });
  });
}
