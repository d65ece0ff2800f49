import type { Object3D } from 'three';
import { atOnce, type BuildSteps } from '../../../scene/blocks/geometry/build-steps';
import type { DrivingSurface } from '../../../scene/blocks/roads/surfaces';
import type { PlanPoint } from '../../../scene/contracts/scene-data';
import { indexPavement, type Pavement } from './pavement';
import { buildRoadGraph, connect, isBetweenStackedRoads, type RoadCandidate, type RoadPoint } from './road-graph';
import { distancesAlong, poseAt, type RoadPose } from './road-pose';

/** A stretch of a route along which a whole coach stands on the road at every point. */
export type MatchedRoutePath<Route> = Route & { points: PlanPoint[]; elevations: number[]; roadMatched: true };

export type CoachRoadRouter = Pavement & {
  /** The pieces of a route, given in scene metres, that lie on connected roads. */
  routeSteps<Route extends { points: PlanPoint[] }>(route: Route): BuildSteps<MatchedRoutePath<Route>[]>;
  /** A lone position on its nearest road, facing about as `direction` does. */
  place(point: PlanPoint, direction?: PlanPoint): RoadPose | undefined;
};

const MATCH_STEP_M = 12;
const POSE_STEP_M = 1.2;
const FEWEST_POSES = 9;
const CORNER = { longestCutM: 7, leastCutM: 0.2, shareOfLeg: 0.4, steps: 8 };
const POSES_A_STEP = 50;

const apart = (a: PlanPoint, b: PlanPoint) => Math.hypot(a[0] - b[0], a[1] - b[1]);

function mix(a: RoadPoint, b: RoadPoint, share: number): RoadPoint {
  const between = (from: number, to: number) => from + (to - from) * share;
  return { point: [between(a.point[0], b.point[0]), between(a.point[1], b.point[1])], y: between(a.y, b.y) };
}

export const createCoachRoadRouter = atOnce(createCoachRoadRouterSteps);

/** Takes the list of driving surfaces from the roads' group: nobody else reads it, and it is large. */
export function* createCoachRoadRouterSteps(
  roads: Object3D,
  { anchors }: { anchors: readonly PlanPoint[] },
): BuildSteps<CoachRoadRouter> {
  const surfaces: DrivingSurface[] = roads.userData['drivingSurfaces'] ?? [];
  delete roads.userData['drivingSurfaces'];
  const pavement = yield* indexPavement(surfaces, anchors);
  const nearestEdges = yield* buildRoadGraph(surfaces, anchors);
  return createRouter(pavement, nearestEdges);
}

function createRouter(pavement: Pavement, nearestEdges: (point: PlanPoint) => RoadCandidate[]): CoachRoadRouter {
  function* followRoads(line: readonly PlanPoint[]): BuildSteps<RoadPoint[][]> {
    const pieces: RoadPoint[][] = [];
    let last: RoadCandidate | undefined;
    for (const sample of samplesOf(line)) {
      const candidates = nearestEdges(sample);
      const before = last;
      last = undefined;
      if (!before && candidates.length > 0 && !isBetweenStackedRoads(candidates)) {
        last = candidates[0];
        pieces.push([last]);
      }
      for (let i = 0; before && !last && i < candidates.length; i++) {
        const way = connect(before, candidates[i]);
        if (!way) continue;
        pieces.at(-1)!.push(...way);
        last = candidates[i];
      }
      yield;
    }
    return pieces;
  }

  function* routeSteps<Route extends { points: PlanPoint[] }>(route: Route): BuildSteps<MatchedRoutePath<Route>[]> {
    const runs: RoadPose[][] = [];
    for (const piece of yield* followRoads(route.points)) {
      const rounded = roundCorners(piece);
      const points = rounded.map(({ point }) => point);
      const elevations = rounded.map(({ y }) => y);
      const length = distancesAlong(points).at(-1)!;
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

function samplesOf(line: readonly PlanPoint[]): PlanPoint[] {
  return line.flatMap((to, index) => {
    if (index === 0) return [to];
    const [x, z] = line[index - 1];
    const steps = Math.max(1, Math.ceil(apart([x, z], to) / MATCH_STEP_M));
    return Array.from(
      { length: steps },
      (_, i): PlanPoint => [x + ((to[0] - x) * (i + 1)) / steps, z + ((to[1] - z) * (i + 1)) / steps],
    );
  });
}

function roundCorners(piece: readonly RoadPoint[]): RoadPoint[] {
  // A sample that falls on a junction would stand there twice, and keep that corner sharp.
  const line = piece.filter(({ point }, i) => i === 0 || apart(point, piece[i - 1].point) >= CORNER.leastCutM);
  return line.flatMap((corner, i) => {
    const [before, after] = [line[i - 1], line[i + 1]];
    if (!before || !after) return [corner];
    const [incoming, outgoing] = [apart(before.point, corner.point), apart(corner.point, after.point)];
    const cut = Math.min(CORNER.longestCutM, CORNER.shareOfLeg * Math.min(incoming, outgoing));
    if (cut < CORNER.leastCutM) return [corner];
    const [start, end] = [mix(corner, before, cut / incoming), mix(corner, after, cut / outgoing)];
    return Array.from({ length: CORNER.steps + 1 }, (_, step) => {
      const share = step / CORNER.steps;
      return mix(mix(start, corner, share), mix(corner, end, share), share);
    });
  });
}
