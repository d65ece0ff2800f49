import {
  BoxGeometry,
  BufferAttribute,
  BufferGeometry,
  InstancedMesh,
  Matrix4,
  Mesh,
  MeshStandardMaterial,
  type Object3D,
} from 'three';
import { type Polyline, ribbonCorners } from '../../../core/plan';
import type { DistanceFlags } from '../../contracts/drawing';
import { mergeAndDispose } from '../geometry/join-geometries';
import { computeSmoothNormals } from '../geometry/surface-geometry';
import type { RoadIndex } from './road-index';
import { DEFAULT_ROAD_WIDTH_M } from './surfaces';

/** Collects the railings of a map tile until `flushBridgeRailings` turns them into meshes. */
export type BridgeRailingBatch = {
  parapets?: BufferGeometry[];
  rails?: BufferGeometry[];
  posts?: [x: number, y: number, z: number, height: number][];
};

/** Returns whether a point on the edge of a bridge lies in the lanes of a road. */
export type LaneTest = (x: number, z: number, y: number) => boolean;

/**
 * Returns a function that tests whether a point lies in the lanes of any road. Bridges get no barrier there, because it
 * would block the road. The bridge's own road is tested as well, because it can loop back beside itself.
 */
export const createLaneTest =
  <Road extends { points: Polyline }>(index: RoadIndex<Road>): LaneTest =>
  (x, z, y) =>
    index.touchesOtherRoad(undefined, x, z, y, -LANE_INSET_M, MAX_LEVEL_GAP_M);

/** Point of a cross-section, metres: `out` from the road's edge (negative is inwards), `up` from its surface. */
type SectionPoint = readonly [out: number, up: number];
type RailingKind = { barrier: readonly SectionPoint[]; wallTop: number; rails: readonly number[]; postEvery: number };

const DECK_EDGE: readonly SectionPoint[] = [
  [0, 0.02],
  [0, -0.62],
];
const SAFETY_BARRIER: readonly SectionPoint[] = [
  [-0.52, -0.02],
  [-0.28, 0.28],
  [-0.18, 0.82],
  [0.06, 0.82],
  [0.06, -0.05],
];
const RAILINGS = {
  fast: { barrier: SAFETY_BARRIER, wallTop: 0.82, rails: [], postEvery: 0 },
  foot: { barrier: createLowWallSection(0.18), wallTop: 0.18, rails: [0.53, 1.05], postEvery: 1.1 },
  other: { barrier: createLowWallSection(0.7), wallTop: 0.7, rails: [1.02], postEvery: 2 },
} satisfies Record<string, RailingKind>;
const FAST_ROAD = /^(motorway|trunk)/;
const FOOT_ROADS = new Set(['footway', 'path', 'cycleway', 'steps', 'pedestrian']);
const RAIL_INSIDE_M = 0.11;
const RAIL_HALF_WIDTH_M = 0.026;
const POST_WIDTH_M = 0.065;
const LANE_INSET_M = 0.5; // from the edge of a road to its first lane
// a road interrupts a barrier only if their heights differ by less than this
const MAX_LEVEL_GAP_M = 1.3;
const CHECK_STEP_M = 3; // length of the pieces of an edge that are checked one by one
const DRAW_DISTANCE_M = { barriers: 3000, rails: 1200, posts: 250 };

const concrete = new MeshStandardMaterial({ color: 0xabb1af, roughness: 0.92 });
const steel = new MeshStandardMaterial({ color: 0x89979a, metalness: 0.22, roughness: 0.58 });

/**
 * Adds barriers along both sides of a bridge, and rails on posts where people walk. `deckEdge` adds the sides of the
 * bridge itself. Barriers are left out where `isInLane` returns true.
 */
export function addBridgeRailings(
  batch: BridgeRailingBatch,
  points: Polyline,
  heights: readonly number[],
  { width = DEFAULT_ROAD_WIDTH_M, kind = '' }: { width?: number | readonly number[]; kind?: string },
  deckEdge = false,
  isInLane?: LaneTest,
): void {
  const { parapets, rails, posts } = Object.assign(batch, {
    parapets: batch.parapets ?? [],
    rails: batch.rails ?? [],
    posts: batch.posts ?? [],
  });
  const railing = chooseRailing(kind);
  const linesByOffset = new Map<number, Record<Side, Line>>();
  /** Returns the line `outwardM` metres beside the road's edge, on one side. */
  const getEdgeLine = (side: Side, outwardM: number): Line => {
    let lines = linesByOffset.get(outwardM);
    if (!lines) {
      const offsetWidth =
        typeof width === 'number' ? width + 2 * outwardM : width.map((metres) => metres + 2 * outwardM);
      lines = splitRibbon(ribbonCorners(points, offsetWidth, heights));
      linesByOffset.set(outwardM, lines);
    }
    return lines[side];
  };

  for (const side of [-1, 1] as const) {
    for (const stretch of findStretchesOutsideLanes(getEdgeLine(side, 0), isInLane)) {
      const buildSurface = (section: readonly SectionPoint[]) =>
        sweepSection(section, side, (out) => extractStretch(getEdgeLine(side, out), stretch));
      if (deckEdge) parapets.push(buildSurface(DECK_EDGE));
      parapets.push(buildSurface(railing.barrier));
      for (const height of railing.rails) rails.push(buildSurface(createHandrailSection(height)));
      if (railing.postEvery > 0) addPosts(posts, extractStretch(getEdgeLine(side, -RAIL_INSIDE_M), stretch), railing);
    }
  }
}

function chooseRailing(roadKind: string): RailingKind {
  if (FAST_ROAD.test(roadKind)) return RAILINGS.fast;
  return FOOT_ROADS.has(roadKind) ? RAILINGS.foot : RAILINGS.other;
}

type Side = -1 | 1;
/** Positions along a line: x, y, z, x, y, z, … */
type Line = readonly number[];
/** A position on a line, counted in vertices: 2.5 is halfway between vertices 2 and 3. */
type VertexPosition = number;
type Stretch = readonly [from: VertexPosition, to: VertexPosition];

/**
 * Returns both edges of a ribbon: the right one with the key 1, the left one with the key -1. The ribbon's vertices
 * alternate between the edges.
 */
function splitRibbon(corners: Float32Array): Record<Side, Line> {
  const right: number[] = [];
  const left: number[] = [];
  for (let at = 0; at < corners.length; at += 6) {
    right.push(corners[at], corners[at + 1], corners[at + 2]);
    left.push(corners[at + 3], corners[at + 4], corners[at + 5]);
  }
  return { 1: right, [-1]: left };
}

function findStretchesOutsideLanes(line: Line, isInLane: LaneTest | undefined): Stretch[] {
  const last = line.length / 3 - 1;
  if (!isInLane) return [[0, last]];
  const stretches: Stretch[] = [];
  let barrierStart: number | undefined;
  for (let vertex = 0; vertex < last; vertex++) {
    const at = 3 * vertex;
    const [x, y, z] = [line[at], line[at + 1], line[at + 2]];
    const [dx, dy, dz] = [line[at + 3] - x, line[at + 4] - y, line[at + 5] - z];
    const pieces = Math.max(1, Math.ceil(Math.hypot(dx, dz) / CHECK_STEP_M));
    for (let piece = 0; piece < pieces; piece++) {
      const t = (piece + 0.5) / pieces;
      const pieceStart = vertex + piece / pieces;
      if (!isInLane(x + dx * t, z + dz * t, y + dy * t)) {
        barrierStart ??= pieceStart;
      } else if (barrierStart !== undefined) {
        stretches.push([barrierStart, pieceStart]);
        barrierStart = undefined;
      }
    }
  }
  if (barrierStart !== undefined) stretches.push([barrierStart, last]);
  return stretches;
}

function extractStretch(line: Line, [from, to]: Stretch): Line {
  const stretch: number[] = [];
  const addPointAt = (position: VertexPosition) => {
    const vertex = Math.floor(position);
    const shareToNextVertex = position - vertex;
    for (let at = 3 * vertex; at < 3 * vertex + 3; at++) {
      const isAtVertex = shareToNextVertex === 0; // the last vertex has no next one
      stretch.push(isAtVertex ? line[at] : line[at] + (line[at + 3] - line[at]) * shareToNextVertex);
    }
  };
  addPointAt(from);
  for (let vertex = Math.floor(from) + 1; vertex < to; vertex++) addPointAt(vertex);
  addPointAt(to);
  return stretch;
}

/**
 * Moves a cross-section along a line and returns the surface. Each face has its own vertices, so that edges stay sharp.
 */
function sweepSection(section: readonly SectionPoint[], side: Side, lineAt: (out: number) => Line): BufferGeometry {
  const lines = section.map(([out]) => lineAt(out));
  const length = lines[0].length;
  const count = length / 3;
  const faces = section.length - 1;
  const positions = new Float32Array(2 * faces * length);
  const index = new Uint32Array(6 * faces * (count - 1));
  let positionCount = 0;
  let indexCount = 0;
  for (let face = 0; face < faces; face++) {
    for (let edge = face; edge <= face + 1; edge++) {
      const line = lines[edge];
      const up = section[edge][1];
      for (let at = 0; at < length; at++) positions[positionCount++] = at % 3 === 1 ? line[at] + up : line[at];
    }
    const start = 2 * face * count;
    for (let a = start; a + 1 < start + count; a++) {
      const b = a + count;
      const [second, third] = side === 1 ? [b, a + 1] : [a + 1, b];
      index.set([a, second, third, b + 1, third, second], indexCount);
      indexCount += 6;
    }
  }
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new BufferAttribute(positions, 3));
  geometry.setIndex(new BufferAttribute(index, 1));
  return geometry.setAttribute('normal', new BufferAttribute(computeSmoothNormals(positions, index), 3));
}

function addPosts(
  posts: NonNullable<BridgeRailingBatch['posts']>,
  line: Line,
  { wallTop, rails, postEvery }: RailingKind,
): void {
  const height = Math.max(...rails) - wallTop;
  let nextPostM = postEvery / 2; // from the segment's start
  for (let at = 0; at + 3 < line.length; at += 3) {
    const [x, y, z] = [line[at], line[at + 1], line[at + 2]];
    const [dx, dy, dz] = [line[at + 3] - x, line[at + 4] - y, line[at + 5] - z];
    const length = Math.hypot(dx, dz);
    for (; nextPostM <= length; nextPostM += postEvery) {
      const t = length > 0 ? nextPostM / length : 0;
      posts.push([x + dx * t, y + dy * t + wallTop + height / 2, z + dz * t, height]);
    }
    nextPostM -= length;
  }
}

/** Adds the meshes of a tile's railings and empties the batch. `suffix` is added to the names of the meshes. */
export function flushBridgeRailings(group: Object3D, batch: BridgeRailingBatch, suffix: string): void {
  const { parapets: barriers = [], rails = [], posts = [] } = batch;
  const addRailingMesh = (mesh: Mesh, name: string, maxCameraDistance: number) => {
    mesh.name = `${name} ${suffix}`;
    Object.assign(mesh.userData, { closeContextRoad: true, maxCameraDistance } satisfies DistanceFlags);
    group.add(mesh);
  };
  const addMerged = (parts: BufferGeometry[], material: MeshStandardMaterial, name: string, seenWithin: number) => {
    if (parts.length === 0) return;
    const mesh = new Mesh(mergeAndDispose(parts), material);
    mesh.receiveShadow = true;
    addRailingMesh(mesh, name, seenWithin);
  };
  addMerged(barriers, concrete, 'Bridge deck concrete barriers', DRAW_DISTANCE_M.barriers);
  addMerged(rails, steel, 'Bridge steel handrails', DRAW_DISTANCE_M.rails);
  if (posts.length > 0) {
    const mesh = new InstancedMesh(new BoxGeometry(POST_WIDTH_M, 1, POST_WIDTH_M), steel, posts.length);
    const matrix = new Matrix4();
    posts.forEach(([x, y, z, height], at) => {
      mesh.setMatrixAt(at, matrix.makeScale(1, height, 1).setPosition(x, y, z));
    });
    addRailingMesh(mesh, 'Bridge railing posts', DRAW_DISTANCE_M.posts);
  }
  for (const list of [barriers, rails, posts]) list.length = 0;
}

function createLowWallSection(topY: number): SectionPoint[] {
  return [
    [-0.24, -0.02],
    [-0.24, topY],
    [0.025, topY],
    [0.025, -0.05],
  ];
}

function createHandrailSection(height: number): SectionPoint[] {
  const [inner, outer] = [-RAIL_INSIDE_M - RAIL_HALF_WIDTH_M, -RAIL_INSIDE_M + RAIL_HALF_WIDTH_M];
  const [low, high] = [height - RAIL_HALF_WIDTH_M, height + RAIL_HALF_WIDTH_M];
  return [
    [inner, low],
    [inner, high],
    [outer, high],
    [outer, low],
    [inner, low],
  ];
}
