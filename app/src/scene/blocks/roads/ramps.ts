import type { AirportFacts } from '../../../airports/facts';
import { distance, type PlanPoint, type Polyline } from '../../../core/plan';
import { type SlicedBuild, withoutPauses } from '../geometry/sliced-build';
import type { RoadSegment } from './surfaces';

/** Heights of bridges and of other pavement above the ground, metres. */
export type RampRule = Pick<AirportFacts['roads'], 'bridgeHeight' | 'pavementHeight'>;

/**
 * A ramp descends evenly from a bridge, and would reach the ground after this length. It ends a little earlier, where
 * it meets the usual height of the pavement.
 */
const RAMP_M = 100;
const ITEMS_PER_STEP = 500;

const KEY_FACTOR = 2 ** 26; // exceeds the width of any map in centimetres, so that the keys of points are unique

type Node = { distance: number; neighbours: { node: Node; length: number }[] };

/** Returns the height of a road above the ground, by its distance from the next bridge along the road. */
export const heightOnRamp = (bridgeDistanceM: number, { bridgeHeight, pavementHeight }: RampRule): number =>
  Math.max(pavementHeight, bridgeHeight * (1 - bridgeDistanceM / RAMP_M));

/** Returns the length of a ramp, from the bridge to where the road has its usual height. */
export const rampLength = ({ bridgeHeight, pavementHeight }: RampRule): number =>
  RAMP_M * (1 - pavementHeight / bridgeHeight);

/**
 * Returns a function that looks up how far a point of a road is from the next bridge, measured along the roads in
 * metres. It returns Infinity for points beyond the ramps. `bridgeEnds` belong to bridges that are not among `roads`.
 */
export const measureFromBridges = withoutPauses(measureFromBridgesInSlices);

export function* measureFromBridgesInSlices(
  roads: readonly RoadSegment[],
  bridgeEnds: Polyline = [],
): SlicedBuild<(point: PlanPoint) => number> {
  const nodes = new Map<number, Node>();
  const getNode = (point: PlanPoint): Node => {
    const key = roadPointKey(point);
    let node = nodes.get(key);
    if (!node) {
      node = { distance: Infinity, neighbours: [] };
      nodes.set(key, node);
    }
    return node;
  };

  const queue: Node[] = [];
  const startSearchAt = (node: Node) => {
    if (node.distance === 0) return;
    node.distance = 0;
    queue.push(node);
  };
  for (const end of bridgeEnds) startSearchAt(getNode(end));
  for (const [index, { points, bridge }] of roads.entries()) {
    if (index % ITEMS_PER_STEP === 0) yield;
    let previousNode: Node | undefined;
    points.forEach((point, i) => {
      const node = getNode(point);
      if (previousNode) {
        const length = distance(points[i - 1], point);
        previousNode.neighbours.push({ node, length });
        node.neighbours.push({ node: previousNode, length });
      }
      if (bridge) startSearchAt(node);
      previousNode = node;
    });
  }

  for (let next = 0; next < queue.length; next++) {
    if (next % ITEMS_PER_STEP === 0) yield;
    const { distance, neighbours } = queue[next];
    for (const { node, length } of neighbours) {
      const totalLength = distance + length;
      if (totalLength >= RAMP_M || totalLength >= node.distance) continue;
      node.distance = totalLength;
      queue.push(node);
    }
  }
  return createLookup(
    new Map([...nodes].flatMap(([key, { distance }]) => (distance < RAMP_M ? [[key, distance]] : []))),
  );
}

/**
 * Returns a function that looks up a road point's distance from the next bridge. It is not created inside the search,
 * because its closure would keep the thousands of nodes of the search in memory.
 */
const createLookup =
  (distances: ReadonlyMap<number, number>) =>
  (point: PlanPoint): number =>
    distances.get(roadPointKey(point)) ?? Infinity;

/** Returns the key of a point. Roads are connected where their points agree to the centimetre. */
export const roadPointKey = ([x, z]: PlanPoint): number => Math.round(x * 100) * KEY_FACTOR + Math.round(z * 100);
