import { MathUtils } from 'three';
import { distance, type PlanPoint, type Polyline } from '../../../core/plan';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import { type OutlineEdge, outlineEdges } from './outline-walls';
import { sceneToTerminal } from './terminal-frames';

export type ConcourseEdge = OutlineEdge & {
  /** Whether this is a short edge on the outer side of Terminal 1's concourses, where the waiting rooms project. */
  isOnWaitingRoomSide: boolean;
  isWaitingRoom: boolean;
};

const CONCOURSES_WITH_WAITING_ROOMS = new Set(['A', 'B']);
const FAR_SHARE = 0.4;
const MAX_WAITING_ROOM_EDGE_M = 18;
const BEND_RADIUS_M = { min: 14, max: 45 };
const WAITING_ROOM = { minEdges: 4, minRound: 2 };

/** Finds the round waiting rooms of a concourse. Returns one record for each edge of its outline, in order. */
export function classifyConcourseEdges({ id, points = [] }: SceneFeature): ConcourseEdge[] {
  const isOnFarSide = createFarSideTest(points);
  const isRound = ({ from, to }: OutlineEdge, i: number) => {
    const [before, after] = [points.at(i - 1)!, points[(i + 2) % points.length]];
    const bendRadius = Math.min(circumradius(before, from, to), circumradius(from, to, after));
    return bendRadius > BEND_RADIUS_M.min && bendRadius < BEND_RADIUS_M.max;
  };
  const edges = outlineEdges(points).map((edge, i): ConcourseEdge => {
    const isOnWaitingRoomSide =
      CONCOURSES_WITH_WAITING_ROOMS.has(id) && edge.length < MAX_WAITING_ROOM_EDGE_M && isOnFarSide(edge);
    return { ...edge, isOnWaitingRoomSide, isWaitingRoom: isOnWaitingRoomSide && isRound(edge, i) };
  });
  // Some edges of a waiting room bend only slightly. If enough edges of a row are round, the whole row is one.
  for (const row of findRowsOnWaitingRoomSide(edges)) {
    const roundCount = row.filter(({ isWaitingRoom }) => isWaitingRoom).length;
    if (row.length < WAITING_ROOM.minEdges || roundCount < WAITING_ROOM.minRound) continue;
    for (const edge of row) edge.isWaitingRoom = true;
  }
  return edges;
}

/** Returns a test for edges on the side that faces away from Terminal 1. The waiting rooms project from there. */
function createFarSideTest(outline: Polyline): (edge: OutlineEdge) => boolean {
  const distanceFromT1 = ([x, z]: PlanPoint) => Math.abs(sceneToTerminal('T1', x, z)[1]);
  const distances = outline.map(distanceFromT1);
  const minDistance = MathUtils.lerp(Math.min(...distances), Math.max(...distances), FAR_SHARE);
  return ({ from, to }) => (distanceFromT1(from) + distanceFromT1(to)) / 2 > minDistance;
}

/** Returns the rows of consecutive edges on the waiting rooms' side. A row may continue after the last edge. */
function findRowsOnWaitingRoomSide(edges: readonly ConcourseEdge[]): ConcourseEdge[][] {
  const rows: ConcourseEdge[][] = [];
  edges.forEach((edge, first) => {
    const isStartOfRow = edge.isOnWaitingRoomSide && !edges.at(first - 1)!.isOnWaitingRoomSide;
    if (!isStartOfRow) return;
    const edgesFromHere = [...edges.slice(first), ...edges.slice(0, first)];
    const rowLength = edgesFromHere.findIndex(({ isOnWaitingRoomSide }) => !isOnWaitingRoomSide);
    rows.push(edgesFromHere.slice(0, rowLength));
  });
  return rows;
}

/** Returns the radius of the circle through three points. */
function circumradius(p: PlanPoint, q: PlanPoint, r: PlanPoint): number {
  const cross = (q[0] - p[0]) * (r[1] - p[1]) - (q[1] - p[1]) * (r[0] - p[0]);
  return (distance(p, q) * distance(q, r) * distance(p, r)) / Math.max(1e-6, 2 * Math.abs(cross));
}
