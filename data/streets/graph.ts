import Flatbush from 'flatbush';
import { nearestPointOnPolyline, type PlanPoint } from '../../app/src/core/plan';

/**
 * Streets and paths in an airport's frame, as straight edges between nodes. Each edge is two arcs, one for each
 * direction: arc 2e runs from the first end of edge e to the second, and arc 2e + 1 back.
 */
export type StreetGraph = {
  /** x and z of node n, at 2n and 2n + 1. */
  coordinates: Float32Array;
  /** Start node of each arc. */
  startNodes: Uint32Array;
  /** Kind of each edge, as an index into `STREET_KINDS`. */
  kinds: Uint8Array;
  /**
   * How each arc may be used: `ON_FOOT`, `BY_CAR` or both. Set only within the largest connected part of the network.
   */
  allowedModes: Uint8Array;
};

/** Returns the arc of the same edge in the other direction. */
export const reverseOf = (arc: number): number => arc ^ 1;
/** Returns the edge that an arc belongs to. */
export const edgeOf = (arc: number): number => arc >> 1;

export const ON_FOOT = 1;
export const BY_CAR = 2;

export const STREET_KINDS = [
  'motorway',
  'trunk',
  'ramp',
  'primary',
  'secondary',
  'tertiary',
  'street',
  'service',
  'lane',
  'path',
  'steps',
] as const;
export type StreetKind = (typeof STREET_KINDS)[number];

export function packGraph({ coordinates, startNodes, kinds, allowedModes }: StreetGraph): Buffer {
  const lists = [Uint32Array.of(coordinates.length, kinds.length), coordinates, startNodes, kinds, allowedModes];
  return Buffer.concat(lists.map((list) => Buffer.from(list.buffer, list.byteOffset, list.byteLength)));
}

export function unpackGraph(file: Uint8Array): StreetGraph {
  const { buffer } = new Uint8Array(file); // copied, because typed arrays need aligned data
  const [coordinateCount, edgeCount] = new Uint32Array(buffer, 0, 2);
  const coordinates = new Float32Array(buffer, 8, coordinateCount);
  const startNodes = new Uint32Array(buffer, coordinates.byteOffset + coordinates.byteLength, 2 * edgeCount);
  const kinds = new Uint8Array(buffer, startNodes.byteOffset + startNodes.byteLength, edgeCount);
  return {
    coordinates,
    startNodes,
    kinds,
    allowedModes: new Uint8Array(buffer, kinds.byteOffset + edgeCount, 2 * edgeCount),
  };
}

/** Groups the arcs by start node: those from node n are `arcs[arcOffsets[n]]` to `arcs[arcOffsets[n + 1] - 1]`. */
export function arcsByNode({ coordinates, startNodes }: StreetGraph) {
  const nodeCount = coordinates.length / 2;
  const arcCounts = new Uint32Array(nodeCount);
  for (const node of startNodes) arcCounts[node]++;
  const arcOffsets = new Uint32Array(nodeCount + 1);
  for (let node = 0; node < nodeCount; node++) arcOffsets[node + 1] = arcOffsets[node] + arcCounts[node];

  const nextFreeIndices = arcOffsets.slice();
  const arcs = new Uint32Array(startNodes.length);
  startNodes.forEach((node, arc) => {
    arcs[nextFreeIndices[node]] = arc;
    nextFreeIndices[node]++;
  });
  return { arcOffsets, arcs };
}

/**
 * A position on an arc near a requested point. `share` is how far along the arc the position is, from 0 to 1.
 * `awayM` is its distance from the requested point.
 */
export type StreetPosition = { arc: number; share: number; point: PlanPoint; awayM: number };

export type Streets = ReturnType<typeof indexStreets>;

/** Prepares a graph for searches: adds lengths, headings and a spatial index. */
export function indexStreets(graph: StreetGraph) {
  const { coordinates, startNodes, kinds, allowedModes } = graph;
  const pointOf = (node: number): PlanPoint => [coordinates[2 * node], coordinates[2 * node + 1]];
  const edgeCount = kinds.length;
  const lengths = new Float32Array(edgeCount);
  const headings = new Float32Array(startNodes.length);
  const index = new Flatbush(edgeCount);
  for (let edge = 0; edge < edgeCount; edge++) {
    const [ax, az] = pointOf(startNodes[2 * edge]);
    const [bx, bz] = pointOf(startNodes[2 * edge + 1]);
    lengths[edge] = Math.hypot(bx - ax, bz - az);
    headings[2 * edge] = Math.atan2(bz - az, bx - ax);
    headings[2 * edge + 1] = Math.atan2(az - bz, ax - bx);
    index.add(Math.min(ax, bx), Math.min(az, bz), Math.max(ax, bx), Math.max(az, bz));
  }
  index.finish();

  /**
   * Returns the positions within `reachM` of a point, the nearest first. They are on arcs for which `isUsable` returns
   * true.
   */
  function findPositionsNear([x, z]: PlanPoint, reachM: number, isUsable: (arc: number) => boolean): StreetPosition[] {
    return index
      .search(x - reachM, z - reachM, x + reachM, z + reachM)
      .flatMap((edge) => [2 * edge, 2 * edge + 1])
      .filter(isUsable)
      .map((arc) => {
        const { point, along, distance } = nearestPointOnPolyline(
          [pointOf(startNodes[arc]), pointOf(startNodes[reverseOf(arc)])],
          [x, z],
        );
        return { arc, share: Math.min(along / lengths[edgeOf(arc)], 1), point, awayM: distance };
      })
      .filter(({ awayM }) => awayM <= reachM)
      .sort((left, right) => left.awayM - right.awayM || left.arc - right.arc);
  }

  return {
    startNodes,
    kinds,
    allowedModes,
    coordinates,
    lengths,
    headings,
    ...arcsByNode(graph),
    pointOf,
    findPositionsNear,
  };
}
