import { MathUtils } from 'three';
import { distance, type PlanPoint, type Polyline } from '../../../core/plan';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import { type OutlineEdge, outlineEdges } from './outline-walls';
import { sceneToTerminal } from './terminal-frames';

type CandidateEdge = OutlineEdge & {
  /** Whether the edge is short and on the outer side of a Terminal 1 concourse, where the waiting rooms project. */
  canBeWaitingRoom: boolean;
  /** Whether the edge and its two neighbours form a curve like the round wall of a waiting room. */
  isRound: boolean;
};
export type ConcourseEdge = CandidateEdge & {
  /** Whether the edge belongs to the wall of a round waiting room. */
  isWaitingRoom: boolean;
};

const CONCOURSES_WITH_WAITING_ROOMS = new Set(['A', 'B']);
const FAR_SHARE = 0.4;
const MAX_WAITING_ROOM_EDGE_M = 18;
const BEND_RADIUS_M = { min: 14, max: 45 };
const WAITING_ROOM = { minEdges: 4, minRound: 2 };

/** Returns the edges of a concourse's outline, and for each whether it belongs to a round waiting room. */
export function classifyConcourseEdges({ id, points = [] }: SceneFeature): ConcourseEdge[] {
  const hasWaitingRooms = CONCOURSES_WITH_WAITING_ROOMS.has(id);
  const isOnFarSide = createFarSideTest(points);
  const edges = outlineEdges(points).map(
    (edge, i): CandidateEdge => ({
      ...edge,
      canBeWaitingRoom: hasWaitingRooms && edge.length < MAX_WAITING_ROOM_EDGE_M && isOnFarSide(edge),
      isRound: isRoundEdge(points, i),
    }),
  );
  // The round wall of a waiting room consists of short edges. Some of them are almost in line with their neighbours,
  // and so not recognised as round. They belong to the wall, too, if enough edges of the same run are round.
  const waitingRoomRuns = findCandidateRuns(edges).filter((run) => {
    const roundCount = run.filter(({ isRound }) => isRound).length;
    return run.length >= WAITING_ROOM.minEdges && roundCount >= WAITING_ROOM.minRound;
  });
  const edgesOfWaitingRooms = new Set(waitingRoomRuns.flat());
  return edges.map((edge) => ({
    ...edge,
    isWaitingRoom: edgesOfWaitingRooms.has(edge) || (edge.canBeWaitingRoom && edge.isRound),
  }));
}

/**
 * Whether an edge and its two neighbours form a curve like the round wall of a waiting room. `start` is the index of
 * the edge's first point.
 */
function isRoundEdge(outline: Polyline, start: number): boolean {
  const pointAt = (i: number) => outline[(i + outline.length) % outline.length];
  const [before, from, to, after] = [-1, 0, 1, 2].map((step) => pointAt(start + step));
  const bendRadius = Math.min(circumradius(before, from, to), circumradius(from, to, after));
  return bendRadius > BEND_RADIUS_M.min && bendRadius < BEND_RADIUS_M.max;
}

/** Returns a test for edges on the side that faces away from Terminal 1. The waiting rooms project from there. */
function createFarSideTest(outline: Polyline): (edge: OutlineEdge) => boolean {
  const distanceFromT1 = ([x, z]: PlanPoint) => Math.abs(sceneToTerminal('T1', x, z)[1]);
  const distances = outline.map(distanceFromT1);
  const minDistance = MathUtils.lerp(Math.min(...distances), Math.max(...distances), FAR_SHARE);
  return ({ from, to }) => (distanceFromT1(from) + distanceFromT1(to)) / 2 > minDistance;
}

/**
 * Returns the runs of consecutive edges that can be the wall of a waiting room. A run may wrap from the last edge to
 * the first.
 */
function findCandidateRuns(edges: readonly CandidateEdge[]): CandidateEdge[][] {
  const runs: CandidateEdge[][] = [];
  edges.forEach((edge, first) => {
    const isStartOfRun = edge.canBeWaitingRoom && !edges.at(first - 1)!.canBeWaitingRoom;
    if (!isStartOfRun) return;
    const edgesFromHere = [...edges.slice(first), ...edges.slice(0, first)];
    const runLength = edgesFromHere.findIndex(({ canBeWaitingRoom }) => !canBeWaitingRoom);
    runs.push(edgesFromHere.slice(0, runLength));
  });
  return runs;
}

/** Returns the radius of the circle through three points. */
function circumradius(p: PlanPoint, q: PlanPoint, r: PlanPoint): number {
  const cross = (q[0] - p[0]) * (r[1] - p[1]) - (q[1] - p[1]) * (r[0] - p[0]);
  return (distance(p, q) * distance(q, r) * distance(p, r)) / Math.max(1e-6, 2 * Math.abs(cross));
}
