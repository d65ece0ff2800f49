import type { AirportFacts } from '../../../airports/facts';
import { distance, type PlanPoint } from '../../../core/plan';
import { type SlicedBuild, withoutPauses } from '../geometry/sliced-build';
import type { RoadSegment } from './surfaces';

/** Metres above the ground. */
export type RampRule = Pick<AirportFacts['roads'], 'bridge' | 'pavement'>;

/** A ramp falls evenly, and would reach the ground itself after so many metres of road. */
const RAMP_M = 100;
const ITEMS_PER_STEP = 500;

const KEY_ROW = 2 ** 26; // more centimetres than any map is wide

type Node = { distance: number; neighbours: { node: Node; length: number }[] };

/** How high above the ground a road lies, so many metres of road from the next bridge. */
export const liftOnRamp = (fromBridge: number, { bridge, pavement }: RampRule): number =>
  Math.max(pavement, bridge * (1 - fromBridge / RAMP_M));

/** Metres of road from a bridge to where its ramp has come down to the usual pavement. */
export const rampLength = ({ bridge, pavement }: RampRule): number => RAMP_M * (1 - pavement / bridge);

/** Tells the metres of road from a point of one of the roads to the next bridge, Infinity where none is near. */
export const measureFromBridges = withoutPauses(measureFromBridgesInSlices);

export function* measureFromBridgesInSlices(roads: readonly RoadSegment[]): SlicedBuild<(point: PlanPoint) => number> {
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
        const length = distance(points[i - 1], point);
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
      if (reached >= RAMP_M || reached >= node.distance) continue;
      node.distance = reached;
      queue.push(node);
    }
  }
  return lookUp(new Map([...nodes].flatMap(([key, { distance }]) => (distance < RAMP_M ? [[key, distance]] : []))));
}

/** Apart from the search, whose thousands of nodes would stay as long as the answer does. */
const lookUp =
  (distances: ReadonlyMap<number, number>) =>
  (point: PlanPoint): number =>
    distances.get(roadPointKey(point)) ?? Infinity;

/** Roads meet where their points agree to the centimetre. */
export const roadPointKey = ([x, z]: PlanPoint): number => Math.round(x * 100) * KEY_ROW + Math.round(z * 100);
