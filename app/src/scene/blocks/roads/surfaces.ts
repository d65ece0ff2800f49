import {
  BoxGeometry,
  BufferGeometry,
  Float32BufferAttribute,
  InstancedMesh,
  Matrix4,
  Mesh,
  MeshStandardMaterial,
  type Object3D,
  type TypedArray,
} from 'three';
import { mergeGeometries } from 'three/addons/utils/BufferGeometryUtils.js';
import type { PlanPoint, Polyline } from '../../../core/plan';
import type { DistanceFlags } from '../../render/distance-culling';
import { buildRibbonGeometry } from '../geometry/surface-geometry';

/** One mapped piece of road. Surroundings name its class `kind`, the airport's own roads `highway`. */
export type RoadSegment = {
  id?: string | number;
  source_way?: number;
  points: Polyline;
  width?: number;
  kind?: string;
  highway?: string;
  name?: string;
  bridge?: boolean;
  tunnel?: boolean | 'yes' | 'no';
  layer?: string | number;
  oneway?: string | boolean;
  service?: string;
  elevations?: number[];
  height?: number;
  buried?: boolean;
  covered?: boolean;
  /** The map does not show it: it was laid by rule. */
  estimated?: boolean;
  /** Read by the builder of the airport alone. */
  widths?: number[];
  frontage?: string;
  onPodium?: boolean;
  circulation?: string;
  clearParking?: boolean;
  laneChangeNeighbors?: string[];
  planned?: boolean;
  earthwork?: string;
  parkingSurface?: boolean;
  pavementOnly?: boolean;
  lanes?: number;
  laneMerge?: unknown;
};

/** The middle line of a road that can be driven, with its height at each point. */
export type RoadProfile = {
  points: Polyline;
  elevations: number[];
  width: number;
  oneway: RoadSegment['oneway'];
  id: RoadSegment['id'];
};

/** Where coaches can drive, as the road group's user data lists it in `drivingSurfaces`. */
export type DrivingSurface = {
  /** x, y, z of each corner in scene metres: the storage of the drawn geometry, not a copy. */
  positions: TypedArray;
  /** Absent where every three corners in a row are a triangle. */
  index?: TypedArray;
  profile: RoadProfile | null;
};

/** What a surface says of its road; a middle line of its own takes the place of the one read off the ribbon. */
export type DrivingSurfaceRoad = Pick<RoadSegment, 'width' | 'oneway' | 'id'> & {
  profilePoints?: readonly Readonly<PlanPoint>[];
  profileElevations?: readonly number[];
};

/** What the map lacks round an airport. Roads are named by `source_way`. */
export type RoadPatch = {
  add: RoadSegment[];
  /** Bridges that the map takes for ordinary roads. */
  promote: number[];
  /** Bridges with railings. */
  railings: number[];
};

/** The railings of a map tile; whatever record holds the tile's other parts can take them. */
export type BridgeRailingBatch = {
  parapets?: BufferGeometry[];
  rails?: BufferGeometry[];
  posts?: [x: number, y: number, z: number, height: number][];
};

/** Metres: `out` from the edge of the road (inward below zero), `up` from its surface. */
type SectionPoint = readonly [out: number, up: number];
type RailingKind = { barrier: readonly SectionPoint[]; wallTop: number; rails: readonly number[]; postEvery: number };

export const USUAL_ROAD_WIDTH_M = 8;
const NARROWEST_DRIVABLE_M = 3.5;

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
  foot: { barrier: lowWall(0.18), wallTop: 0.18, rails: [0.53, 1.05], postEvery: 1.1 },
  other: { barrier: lowWall(0.7), wallTop: 0.7, rails: [1.02], postEvery: 2 },
} satisfies Record<string, RailingKind>;
const FAST_ROAD = /^(motorway|trunk)/;
const FOOT_ROADS = new Set(['footway', 'path', 'cycleway', 'steps', 'pedestrian']);
const RAIL_INSIDE_M = 0.11;
const RAIL_HALF_M = 0.026;
const POST_M = 0.065;
const SEEN_M = { barriers: 3000, rails: 1200, posts: 250 };

const concrete = new MeshStandardMaterial({ color: 0xabb1af, roughness: 0.92 });
const steel = new MeshStandardMaterial({ color: 0x89979a, metalness: 0.22, roughness: 0.58 });

/**
 * Remembers in the road group's user data where coaches can drive. The geometry must stand untransformed in the scene;
 * `road` adds the middle line, which is read off a ribbon unless it is given.
 */
export function registerDrivingSurface(group: Object3D, geometry: BufferGeometry, road?: DrivingSurfaceRoad): void {
  const position = geometry.getAttribute('position');
  if (!position) return;
  const surface: DrivingSurface = { positions: position.array, profile: road ? profileOf(road, position.array) : null };
  if (geometry.index) surface.index = geometry.index.array;
  const surfaces: DrivingSurface[] = (group.userData['drivingSurfaces'] ??= []);
  surfaces.push(surface);
}

function profileOf(road: DrivingSurfaceRoad, ribbon: TypedArray): RoadProfile | null {
  const { width = USUAL_ROAD_WIDTH_M, oneway, id, profilePoints, profileElevations = [] } = road;
  if (width < NARROWEST_DRIVABLE_M) return null;
  const points: PlanPoint[] = [];
  const elevations: number[] = [];
  if (profilePoints) {
    for (const [x, z] of profilePoints) points.push([x, z]);
    elevations.push(...profileElevations);
  } else {
    for (let left = 0; left + 5 < ribbon.length; left += 6) {
      points.push([(ribbon[left] + ribbon[left + 3]) / 2, (ribbon[left + 2] + ribbon[left + 5]) / 2]);
      elevations.push((ribbon[left + 1] + ribbon[left + 4]) / 2);
    }
  }
  return points.length < 2 ? null : { points, elevations, width, oneway, id };
}

/** The segments with the patch's bridges among them and its own segments behind them. */
export function applyRoadPatch(
  segments: readonly RoadSegment[],
  { promote, add }: Pick<RoadPatch, 'promote' | 'add'>,
): RoadSegment[] {
  const bridges = new Set(promote);
  const isPromoted = ({ source_way: way }: RoadSegment) => way !== undefined && bridges.has(way);
  return [...segments.map((road) => (isPromoted(road) ? { ...road, bridge: true } : road)), ...add];
}

/** Barriers along both sides of a bridge, with rails on posts where people walk; `deckEdge` adds the deck's side. */
export function addBridgeRailings(
  batch: BridgeRailingBatch,
  points: Polyline,
  heights: readonly number[],
  { width = USUAL_ROAD_WIDTH_M, kind = '' }: Pick<RoadSegment, 'width' | 'kind'>,
  deckEdge = false,
): void {
  const { parapets, rails, posts } = Object.assign(batch, {
    parapets: batch.parapets ?? [],
    rails: batch.rails ?? [],
    posts: batch.posts ?? [],
  });
  const railing: RailingKind = FAST_ROAD.test(kind)
    ? RAILINGS.fast
    : FOOT_ROADS.has(kind)
      ? RAILINGS.foot
      : RAILINGS.other;
  const ribbons = new Map<number, TypedArray>();
  /** The line `out` metres beside the edge, on one side of the road. */
  const lineAt = (side: Side, out: number): Line => {
    const ribbon =
      ribbons.get(out) ?? buildRibbonGeometry(points, width + 2 * out, heights).getAttribute('position').array;
    ribbons.set(out, ribbon);
    return { ribbon, first: side === 1 ? 0 : 3 };
  };

  for (const side of [-1, 1] as const) {
    const sweep = (section: readonly SectionPoint[]) => sweepSection(section, side, lineAt);
    if (deckEdge) parapets.push(sweep(DECK_EDGE));
    parapets.push(sweep(railing.barrier));
    for (const height of railing.rails) rails.push(sweep(squareTube(height)));
    if (railing.postEvery > 0) addPosts(posts, lineAt(side, -RAIL_INSIDE_M), railing);
  }
}

type Side = -1 | 1;
/** One edge of a ribbon, whose corners lie in pairs across the road. */
type Line = { ribbon: TypedArray; first: 0 | 3 };

/** Each face of the section has its own corners, so that its edges stay sharp. */
function sweepSection(
  section: readonly SectionPoint[],
  side: Side,
  lineAt: (side: Side, out: number) => Line,
): BufferGeometry {
  const positions: number[] = [];
  const index: number[] = [];
  for (let face = 1; face < section.length; face++) {
    const start = positions.length / 3;
    for (const [out, up] of [section[face - 1], section[face]]) {
      const { ribbon, first } = lineAt(side, out);
      for (let at = first; at < ribbon.length; at += 6) positions.push(ribbon[at], ribbon[at + 1] + up, ribbon[at + 2]);
    }
    const count = (positions.length / 3 - start) / 2;
    for (let a = start; a + 1 < start + count; a++) {
      const b = a + count;
      if (side === 1) index.push(a, b, a + 1, a + 1, b, b + 1);
      else index.push(a, a + 1, b, a + 1, b + 1, b);
    }
  }
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new Float32BufferAttribute(positions, 3));
  geometry.setIndex(index);
  geometry.computeVertexNormals();
  return geometry;
}

function addPosts(
  posts: NonNullable<BridgeRailingBatch['posts']>,
  { ribbon, first }: Line,
  { wallTop, rails, postEvery }: RailingKind,
): void {
  const height = Math.max(...rails) - wallTop;
  let ahead = postEvery / 2; // metres from the line's corner to the next post
  for (let at = first; at + 6 < ribbon.length; at += 6) {
    const [x, y, z] = [ribbon[at], ribbon[at + 1], ribbon[at + 2]];
    const [dx, dy, dz] = [ribbon[at + 6] - x, ribbon[at + 7] - y, ribbon[at + 8] - z];
    const length = Math.hypot(dx, dz);
    for (; ahead <= length; ahead += postEvery) {
      const t = length > 0 ? ahead / length : 0;
      posts.push([x + dx * t, y + dy * t + wallTop + height / 2, z + dz * t, height]);
    }
    ahead -= length;
  }
}

/** Draws a tile's railings, with the tile's name behind theirs, and empties the batch. */
export function flushBridgeRailings(group: Object3D, batch: BridgeRailingBatch, suffix: string): void {
  const { parapets = [], rails = [], posts = [] } = batch;
  const add = (mesh: Mesh, name: string, seenWithin: number) => {
    mesh.name = `${name} ${suffix}`;
    Object.assign(mesh.userData, { closeContextRoad: true, seenWithin } satisfies DistanceFlags);
    group.add(mesh);
  };
  const addMerged = (parts: BufferGeometry[], material: MeshStandardMaterial, name: string, seenWithin: number) => {
    if (parts.length === 0) return;
    const mesh = new Mesh(mergeGeometries(parts), material);
    mesh.receiveShadow = true;
    for (const part of parts) part.dispose();
    add(mesh, name, seenWithin);
  };
  addMerged(parapets, concrete, 'Bridge deck concrete barriers', SEEN_M.barriers);
  addMerged(rails, steel, 'Bridge steel handrails', SEEN_M.rails);
  if (posts.length > 0) {
    const mesh = new InstancedMesh(new BoxGeometry(POST_M, 1, POST_M), steel, posts.length);
    const matrix = new Matrix4();
    posts.forEach(([x, y, z, height], at) => {
      mesh.setMatrixAt(at, matrix.makeScale(1, height, 1).setPosition(x, y, z));
    });
    add(mesh, 'Bridge railing posts', SEEN_M.posts);
  }
  parapets.length = rails.length = posts.length = 0;
}

function lowWall(top: number): SectionPoint[] {
  return [
    [-0.24, -0.02],
    [-0.24, top],
    [0.025, top],
    [0.025, -0.05],
  ];
}

function squareTube(height: number): SectionPoint[] {
  const [inner, outer] = [-RAIL_INSIDE_M - RAIL_HALF_M, -RAIL_INSIDE_M + RAIL_HALF_M];
  const [low, high] = [height - RAIL_HALF_M, height + RAIL_HALF_M];
  return [
    [inner, low],
    [inner, high],
    [outer, high],
    [outer, low],
    [inner, low],
  ];
}
