import type { PlanPoint } from '../../../core/plan';
import { atOnce, type BuildSteps } from '../geometry/build-steps';
import type { RoadSegment } from './surfaces';

// By eye: a bridge clears a lorry on the road below, and its ramps are as steep as motorway ramps get.
const BRIDGE_M = 8;
const FALL_PER_M = 0.08;
const PAVEMENT_M = 0.1;
const LONGEST_RAMP_M = 100;
const ITEMS_PER_STEP = 500;
/** Metres of road from a bridge to the foot of its ramp. */
export const RAMP_M = (BRIDGE_M - PAVEMENT_M) / FALL_PER_M;

const KEY_ROW = 2 ** 26; // more centimetres than any map is wide

type Node = { distance: number; neighbours: { node: Node; length: number }[] };

/**
 * Tells how high above the ground a road lies at each of its points. Bridges stand high, and the roads that lead to them
 * fall with every metre of road, also around corners and over junctions.
 */
export function planRoadRamps(roads: readonly RoadSegment[]): (road: RoadSegment) => number[] {
  const distanceAt = measureFromBridges(roads);
  return ({ points }) => points.map((point) => Math.max(PAVEMENT_M, BRIDGE_M - FALL_PER_M * distanceAt(point)));
}

/** Tells the metres of road from a point of one of the roads to the next bridge, Infinity where none is near. */
export const measureFromBridges = atOnce(measureFromBridgesSteps);

export function* measureFromBridgesSteps(roads: readonly RoadSegment[]): BuildSteps<(point: PlanPoint) => number> {
  const nodes = new Map<number, Node>();
  const nodeAt = (point: PlanPoint): Node => {
    const key = roadPointKey(point);
    let node = nodes.get(key);
    if (!node) {
      node = { distance: Infinity, neighbours: [] };
      nodes.set(key, node);
    }
    return node;
  };

  const queue: Node[] = [];
  for (const [index, { points, bridge }] of roads.entries()) {
    if (index % ITEMS_PER_STEP === 0) yield;
    let before: Node | undefined;
    points.forEach((point, i) => {
      const node = nodeAt(point);
      if (before) {
        const [x, z] = points[i - 1];
        const length = Math.hypot(point[0] - x, point[1] - z);
        before.neighbours.push({ node, length });
        node.neighbours.push({ node: before, length });
      }
      if (bridge && node.distance > 0) {
        node.distance = 0;
        queue.push(node);
      }
      before = node;
    });
  }

  for (let next = 0; next < queue.length; next++) {
    if (next % ITEMS_PER_STEP === 0) yield;
    const { distance, neighbours } = queue[next];
    for (const { node, length } of neighbours) {
      const reached = distance + length;
      if (reached >= LONGEST_RAMP_M || reached >= node.distance) continue;
      node.distance = reached;
      queue.push(node);
    }
  }
  return (point) => nodes.get(roadPointKey(point))?.distance ?? Infinity;
}

/** Roads meet where their points agree to the centimetre. */
export const roadPointKey = ([x, z]: PlanPoint): number => Math.round(x * 100) * KEY_ROW + Math.round(z * 100);
