import { type PlanPoint, segmentsOf } from '../../app/src/core/plan';
import type { GroundHeight } from '../../app/src/scene/contracts/scene-model';
import type { TrackPoint } from '../../app/src/transit/kit/network-data';
import { lerpPoint } from '../../app/src/transit/kit/track-path';
import type { BuiltScene, CentreLine } from './built-scene';
import {
  boxAround,
  boxOfTriangle,
  collectShapes,
  createPlanIndex,
  type Kind,
  type Post,
  type Solid,
  type Surface,
  surfacesAt,
} from './shapes';

/**
 * Something in an impossible place. `size` is in metres: the length of the wall that stands in a lane, or how far the
 * object floats, is buried or reaches into a lane.
 */
export type Fault = { title: string; name: string; position: TrackPoint; size: number };

/**
 * Width of the strips along both edges of a road in which objects may stand, metres. They are wider for railings and
 * road structures, because the decks of neighbouring roads overlap, and the railing of one then narrows the other.
 */
const EDGE_MARGIN_M = { barriers: 3, others: 1 };
const BARRIERS: readonly Kind[] = ['railing', 'road structure'];
const BUMPER_HEIGHT_M = 0.6;
/**
 * Kerbs and walkways are `from` to `to` higher than the road. A wall may stand on one that continues at least
 * `minWidth` behind the wall. All in metres.
 */
const KERB_M = { from: 0.06, to: 0.5, minWidth: 0.3 };
const MIN_FLOATING_M = 0.5;
const MIN_BURIED_M = 1;
const BRACKET_LENGTH_M = 1.2; // brackets of this length hold lamps at the side of bridges
const SAMPLE_SPACING_M = 5;
const MIN_TUNNEL_DEPTH_M = 1;
const MERGE_DISTANCE_M = 6;

/**
 * Finds objects in impossible places: in a lane at the height of a bumper, on a track, in a building, in the air or in
 * the ground. Objects may stand in the middle of a two-way road, and between two overlapping carriageways.
 */
export function findFaults({ scene, model, heightAt, roads, tracks }: BuiltScene): Fault[] {
  const { solids, posts } = collectShapes(scene, model.root);
  const faultsAlongWays = [
    ...findWallsInLanes(solids, roads),
    ...findBuildingsOnTracks(solids, tracks),
    ...findBuriedWays('road in the ground', 'road structure', solids, roads),
    ...findBuriedWays('track in the ground', 'railway', solids, tracks),
  ];
  return [
    ...mergeNearbyFaults(faultsAlongWays, true),
    ...mergeNearbyFaults(findMisplacedBuildings(solids, heightAt), false),
    ...findMisplacedPosts(posts, solids, roads),
  ];
}

// ── Lanes ──

/**
 * A straight piece of road. `lanes` are the strips in which nothing may stand: their left and right edges, in metres to
 * the right of the centre line.
 */
type RoadPiece = {
  from: Readonly<TrackPoint>;
  to: Readonly<TrackPoint>;
  length: number;
  ux: number;
  uz: number;
  lanes: [number, number][];
};
type RoadPieceIndex = ReturnType<typeof indexRoadPieces>;

function indexRoadPieces(roads: CentreLine[], marginM: number) {
  const pieces = createPlanIndex<RoadPiece>();
  for (const { points, width, isOneWay } of roads) {
    const edge = width / 2 - marginM;
    if (edge <= 0) continue;
    const isOneLane = isOneWay || edge < 2 * marginM;
    const lanes: RoadPiece['lanes'] = isOneLane
      ? [[-edge, edge]]
      : [
          [-edge, -marginM],
          [marginM, edge],
        ];
    for (const [from, to] of segmentsOf(points)) {
      const [dx, dz] = [to[0] - from[0], to[2] - from[2]];
      const length = Math.hypot(dx, dz);
      if (length < 0.1) continue;
      pieces.add({ from, to, length, ux: dx / length, uz: dz / length, lanes }, [
        Math.min(from[0], to[0]) - edge,
        Math.max(from[0], to[0]) + edge,
        Math.min(from[2], to[2]) - edge,
        Math.max(from[2], to[2]) + edge,
      ]);
    }
  }
  return pieces;
}

function locateOnPiece({ from, to, length, ux, uz }: RoadPiece, x: number, z: number) {
  const along = (x - from[0]) * ux + (z - from[2]) * uz;
  const right = (z - from[2]) * ux - (x - from[0]) * uz;
  return { along, right, roadHeight: from[1] + ((to[1] - from[1]) * along) / length };
}

/** Returns the lane of this piece of road at a point, or within `toleranceM` metres of it. */
function findLane(piece: RoadPiece, x: number, z: number, toleranceM = 0): [number, number] | undefined {
  const { along, right } = locateOnPiece(piece, x, z);
  if (along < -toleranceM || along > piece.length + toleranceM) return undefined;
  return piece.lanes.find(([from, to]) => right > from - toleranceM && right < to + toleranceM);
}

/** Finds walls that stand in a lane: upright triangles that reach through the height of a bumper above the road. */
function findWallsInLanes(solids: Solid[], roads: CentreLine[]): Fault[] {
  const faults: Fault[] = [];
  const pointsBehindWalls: TrackPoint[] = [];
  const pieces = {
    barriers: indexRoadPieces(roads, EDGE_MARGIN_M.barriers),
    others: indexRoadPieces(roads, EDGE_MARGIN_M.others),
  };
  for (const { kind, name, corners } of solids) {
    if (kind === 'ground') continue;
    const { visit } = BARRIERS.includes(kind) ? pieces.barriers : pieces.others;
    for (let offset = 0; offset < corners.length; offset += 9) {
      if (!isUpright(corners, offset)) continue;
      const lowestCorner = Math.min(corners[offset + 1], corners[offset + 4], corners[offset + 7]);
      const highestCorner = Math.max(corners[offset + 1], corners[offset + 4], corners[offset + 7]);
      visit(boxOfTriangle(corners, offset), (piece) => {
        const isAboveBumper = lowestCorner - BUMPER_HEIGHT_M > Math.max(piece.from[1], piece.to[1]);
        const isBelowBumper = highestCorner - BUMPER_HEIGHT_M < Math.min(piece.from[1], piece.to[1]);
        if (isAboveBumper || isBelowBumper) return;
        const wallInLane = intersectLane(piece, corners, offset);
        if (!wallInLane) return;
        faults.push({ title: `${kind} in a lane`, name, ...wallInLane });
        pointsBehindWalls.push(moveOutwards(piece, wallInLane.position));
      });
    }
  }
  const surfacesByPoint = surfacesAt(pointsBehindWalls, solids);
  return faults.filter(({ position }, i) => !hasKerb(surfacesByPoint[i], position[1]));
}

/** Moves a point a little away from the middle of the road. */
function moveOutwards(piece: RoadPiece, [x, y, z]: TrackPoint): TrackPoint {
  const outwardsM = Math.sign(locateOnPiece(piece, x, z).right) * KERB_M.minWidth;
  return [x - piece.uz * outwardsM, y, z + piece.ux * outwardsM];
}

/** Whether a kerb or a walkway covers the road here. */
const hasKerb = (surfaces: Surface[], roadHeight: number): boolean =>
  surfaces.some(({ y, isUpward }) => isUpward && y > roadHeight + KERB_M.from && y < roadHeight + KERB_M.to);

/** Whether a triangle is steeper than any road. */
function isUpright(corners: Float32Array, offset: number): boolean {
  const [ux, uy, uz] = [0, 1, 2].map((axis) => corners[offset + 3 + axis] - corners[offset + axis]);
  const [vx, vy, vz] = [0, 1, 2].map((axis) => corners[offset + 6 + axis] - corners[offset + axis]);
  const [normalX, normalY, normalZ] = [uy * vz - uz * vy, uz * vx - ux * vz, ux * vy - uy * vx];
  return Math.abs(normalY) < Math.hypot(normalX, normalZ);
}

/** Returns where a triangle stands in a lane at the height of a bumper, and how long it is there. */
function intersectLane(
  piece: RoadPiece,
  corners: Float32Array,
  offset: number,
): Pick<Fault, 'position' | 'size'> | undefined {
  const triangle = [offset, offset + 3, offset + 6].map((i) => {
    const [x, y, z] = [corners[i], corners[i + 1], corners[i + 2]];
    return { x, z, above: y - locateOnPiece(piece, x, z).roadHeight - BUMPER_HEIGHT_M };
  });
  const ends = triangle.flatMap((a, i) => {
    const b = triangle[(i + 1) % 3];
    if (a.above >= 0 === b.above >= 0) return [];
    const share = a.above / (a.above - b.above);
    return [{ x: a.x + (b.x - a.x) * share, z: a.z + (b.z - a.z) * share }];
  });
  if (ends.length < 2) return undefined;
  const [from, to] = ends;
  const length = Math.hypot(to.x - from.x, to.z - from.z);
  const steps = Math.ceil(length) || 1;
  const points = Array.from({ length: steps }, (_, i) => {
    const share = (i + 0.5) / steps;
    return { x: from.x + (to.x - from.x) * share, z: from.z + (to.z - from.z) * share };
  }).filter(({ x, z }) => findLane(piece, x, z));
  if (points.length === 0) return undefined;
  const { x, z } = points[points.length >> 1];
  return { position: [x, locateOnPiece(piece, x, z).roadHeight, z], size: (length * points.length) / steps };
}

// ── Lamps, masts, trees and piers ──

function findMisplacedPosts(posts: Post[], solids: Solid[], roads: CentreLine[]): Fault[] {
  const faults: Fault[] = [];
  const floating: Fault[] = [];
  const pieces = indexRoadPieces(roads, EDGE_MARGIN_M.others);
  const feet = posts.map(({ foot }) => foot);
  surfacesAt(feet, solids).forEach((surfaces, i) => {
    const { kind, name, foot, top } = posts[i];
    const footHeight = foot[1];
    const createFault = (where: string, size: number): Fault => ({
      title: `${kind} ${where}`,
      name,
      position: foot,
      size,
    });
    const findSurfaceAbove = (solidKind: Kind) =>
      surfaces.find(({ solid, y }) => solid.kind === solidKind && y > footHeight + 1);

    const depthInLanes = measureDepthInLanes(posts[i], pieces, surfaces);
    if (depthInLanes > 0) faults.push(createFault('in a lane', depthInLanes));
    const roof = findSurfaceAbove('building');
    if (roof && (roof.isUpward || roof.y < top - 0.2))
      faults.push(createFault('in a building', Math.max(0, top - roof.y)));
    const deck = findSurfaceAbove('road structure');
    if (kind === 'lamp' && deck && deck.y < top - 0.2) faults.push(createFault('through a deck', top - deck.y));

    const ground = surfaces.findLast(({ solid }) => solid.kind === 'ground');
    const surfaceBelow = surfaces.findLast(({ y }) => y < footHeight + MIN_BURIED_M);
    if (ground && ground.y > footHeight + MIN_BURIED_M) {
      if (kind === 'lamp' || kind === 'mast') faults.push(createFault('in the ground', ground.y - footHeight));
    } else if (surfaceBelow && footHeight - surfaceBelow.y > MIN_FLOATING_M)
      floating.push(createFault('in the air', footHeight - surfaceBelow.y));
  });
  return [...faults, ...excludeSupportedAtSide(floating, solids)];
}

/** Leaves out objects that another object beside them holds at this height, such as lamps on brackets. */
function excludeSupportedAtSide(floating: Fault[], solids: Solid[]): Fault[] {
  const sides = [
    [BRACKET_LENGTH_M, 0],
    [-BRACKET_LENGTH_M, 0],
    [0, BRACKET_LENGTH_M],
    [0, -BRACKET_LENGTH_M],
  ];
  const points = floating.flatMap(({ position: [x, y, z] }) =>
    sides.map(([dx, dz]): TrackPoint => [x + dx, y, z + dz]),
  );
  const surfacesByPoint = surfacesAt(points, solids);
  return floating.filter(({ position: [, height] }, i) => {
    const surfacesAround = surfacesByPoint.slice(i * sides.length, (i + 1) * sides.length).flat();
    const isSupported = surfacesAround.some(({ y, isUpward }) => isUpward && Math.abs(y - height) <= MIN_FLOATING_M);
    return !isSupported;
  });
}

/**
 * A lane near a post. `depth` is how far the post stands in the lane and its margin, metres. `centreToPost` leads from
 * the road's centre line to the post.
 */
type LaneNearPost = { depth: number; roadHeight: number; centreToPost: PlanPoint; containsPost: boolean };

/**
 * Returns how deep a post stands in the lanes, metres. Where two carriageways overlap, it may stand in the middle
 * between them.
 */
function measureDepthInLanes(post: Post, pieces: RoadPieceIndex, surfaces: Surface[]): number {
  const nearbyLanes = findLanesNearPost(post, pieces, surfaces);
  const depths = nearbyLanes
    .filter(({ containsPost }) => containsPost)
    .map((lane) => Math.min(lane.depth, distanceFromMedian(lane, nearbyLanes)));
  const maxDepth = Math.max(0, ...depths);
  const isInMargin = maxDepth <= EDGE_MARGIN_M.others;
  return isInMargin ? 0 : maxDepth;
}

/**
 * Returns how far the post is from the middle between this lane and the lanes on its other side, metres. Infinity if
 * there are none.
 */
function distanceFromMedian(lane: LaneNearPost, nearbyLanes: readonly LaneNearPost[]): number {
  const [dx, dz] = lane.centreToPost;
  const lanesBeyondPost = nearbyLanes.filter(({ roadHeight, centreToPost }) => {
    const isBeyondPost = centreToPost[0] * dx + centreToPost[1] * dz < 0;
    return isBeyondPost && Math.abs(roadHeight - lane.roadHeight) < 1;
  });
  return Math.min(...lanesBeyondPost.map(({ depth }) => Math.abs(lane.depth - depth) / 2));
}

function findLanesNearPost({ foot: [x, y, z], top }: Post, pieces: RoadPieceIndex, surfaces: Surface[]) {
  const nearbyLanes: LaneNearPost[] = [];
  pieces.visit(boxAround([x, y, z], EDGE_MARGIN_M.others), (piece) => {
    const lane = findLane(piece, x, z, EDGE_MARGIN_M.others);
    const { right, roadHeight } = locateOnPiece(piece, x, z);
    if (!lane || roadHeight < y - 1 || roadHeight + BUMPER_HEIGHT_M > top || hasKerb(surfaces, roadHeight)) return;
    const depth = EDGE_MARGIN_M.others + Math.min(right - lane[0], lane[1] - right);
    const containsPost = findLane(piece, x, z) !== undefined;
    nearbyLanes.push({ depth, roadHeight, centreToPost: [-piece.uz * right, piece.ux * right], containsPost });
  });
  return nearbyLanes;
}

// ── Along roads and tracks ──

function samplePoints({ points }: CentreLine): TrackPoint[] {
  return segmentsOf(points).flatMap(([from, to]) => {
    const steps = Math.ceil(Math.hypot(to[0] - from[0], to[2] - from[2]) / SAMPLE_SPACING_M);
    return Array.from({ length: steps }, (_, step) => lerpPoint(from, to, step / steps));
  });
}

/**
 * Finds tracks that run through buildings. If the first surface above a track faces upwards, it is the roof of a solid
 * building. Stations have a ceiling, which faces downwards.
 */
function findBuildingsOnTracks(solids: Solid[], tracks: CentreLine[]): Fault[] {
  const trackPoints = tracks.flatMap(samplePoints);
  return surfacesAt(trackPoints, solids).flatMap((surfaces, i) => {
    const position = trackPoints[i];
    const [, trackHeight] = position;
    const surfaceAbove = surfaces.find(({ y }) => y > trackHeight + 1);
    if (surfaceAbove?.solid.kind !== 'building') return [];
    const isStationCeiling = !surfaceAbove.isUpward;
    if (isStationCeiling) return [];
    return [{ title: 'building on a track', name: surfaceAbove.solid.name, position, size: SAMPLE_SPACING_M }];
  });
}

/** Finds roads or tracks that run slightly below the ground for a short way. Those that lie deeper are in tunnels. */
function findBuriedWays(title: string, kind: Kind, solids: Solid[], ways: CentreLine[]): Fault[] {
  const pointsByWay = ways.map(samplePoints);
  const points = pointsByWay.flat();
  const relevantSolids = solids.filter((solid) => solid.kind === 'ground' || solid.kind === kind);
  const surfacesByPoint = new Map(surfacesAt(points, relevantSolids).map((surfaces, i) => [points[i], surfaces]));

  return pointsByWay.flatMap((wayPoints) => {
    const samples = wayPoints.map((position) => {
      const surfaces = surfacesByPoint.get(position)!;
      const waySurface = surfaces.findLast(
        ({ solid, y }) => solid.kind === kind && Math.abs(y - position[1]) < MIN_TUNNEL_DEPTH_M,
      );
      const ground = surfaces.findLast(({ solid }) => solid.kind === 'ground');
      const depth = waySurface && ground ? ground.y - waySurface.y : 0;
      return { name: waySurface?.solid.name ?? '', position, depth };
    });
    /** Whether the way comes to the surface again in this direction (1 or -1), before it is as deep as a tunnel. */
    function resurfaces(start: number, direction: number): boolean {
      let i = start;
      while (samples[i]?.depth > 0 && samples[i].depth < MIN_TUNNEL_DEPTH_M) i += direction;
      return samples[i]?.depth <= 0;
    }
    return samples
      .filter(({ depth }, i) => depth > 0 && resurfaces(i, 1) && resurfaces(i, -1))
      .map(({ name, position }) => ({ title, name, position, size: SAMPLE_SPACING_M }));
  });
}

// ── Buildings ──

/** The lower edge of a wall, and the heights of the wall's top and of the ground below it. */
type WallEdge = { middle: TrackPoint; top: number; groundHeight: number };

function findLowerWallEdges({ corners }: Solid, heightAt: GroundHeight): WallEdge[] {
  const edges: WallEdge[] = [];
  for (let offset = 0; offset < corners.length; offset += 9) {
    if (!isUpright(corners, offset)) continue;
    const triangle = [offset, offset + 3, offset + 6].map(
      (i): TrackPoint => [corners[i], corners[i + 1], corners[i + 2]],
    );
    const [from, to, top] = triangle.sort((a, b) => a[1] - b[1]);
    const isLevel = to[1] - from[1] <= 0.05;
    const wallHeight = top[1] - from[1];
    const edgeLength = Math.hypot(to[0] - from[0], to[2] - from[2]);
    if (!isLevel || wallHeight < 1 || edgeLength < 1) continue;
    const middle: TrackPoint = [(from[0] + to[0]) / 2, from[1], (from[2] + to[2]) / 2];
    edges.push({ middle, top: top[1], groundHeight: heightAt(middle[0], middle[2]) });
  }
  return edges;
}

function findMisplacedBuildings(solids: Solid[], heightAt: GroundHeight): Fault[] {
  const buried: Fault[] = [];
  const floating: Fault[] = [];
  const buildings = new Map<unknown, { name: string; edges: WallEdge[] }>();
  for (const solid of solids) {
    if (solid.kind !== 'building') continue;
    const otherEdges = buildings.get(solid.owner)?.edges ?? [];
    buildings.set(solid.owner, { name: solid.name, edges: [...otherEdges, ...findLowerWallEdges(solid, heightAt)] });
  }
  for (const { name, edges } of buildings.values()) {
    // A lower edge above the highest ground around the building belongs to a balcony or a roof.
    const highestGround = edges.reduce((highest, { groundHeight }) => Math.max(highest, groundHeight), -Infinity);
    for (const { middle, groundHeight } of pickBestInCells(edges, 2, isLower)) {
      const gap = middle[1] - groundHeight;
      if (gap > MIN_FLOATING_M && middle[1] < highestGround)
        floating.push({ title: 'building in the air', name, position: middle, size: gap });
    }
    for (const { middle, groundHeight, top } of pickBestInCells(edges, 10, reachesHigher)) {
      const depth = groundHeight - top;
      if (depth > MIN_BURIED_M) buried.push({ title: 'building in the ground', name, position: middle, size: depth });
    }
  }
  return [...buried, ...excludeSupportedAtSide(floating, solids)];
}

const isLower = (a: WallEdge, b: WallEdge) => a.middle[1] < b.middle[1];
const reachesHigher = (a: WallEdge, b: WallEdge) => a.top > b.top;

/** Divides the plan into square cells with sides of `cellM` metres, and returns the best edge in each cell. */
function pickBestInCells(edges: WallEdge[], cellM: number, isBetter: typeof isLower): Iterable<WallEdge> {
  const bestByCell = new Map<string, WallEdge>();
  for (const edge of edges) {
    const [x, , z] = edge.middle;
    const cell = `${Math.round(x / cellM)} ${Math.round(z / cellM)}`;
    const best = bestByCell.get(cell);
    if (!best || isBetter(edge, best)) bestByCell.set(cell, edge);
  }
  return bestByCell.values();
}

/**
 * Merges faults that lie close together into the worst one. If their sizes are lengths along a wall, track or road, the
 * merged fault gets the length of them all.
 */
function mergeNearbyFaults(faults: Fault[], areSizesLengths: boolean): Fault[] {
  const index = createPlanIndex<Fault>();
  for (const fault of faults) index.add(fault, boxAround(fault.position, 0));
  const merged = new Set<Fault>();
  const worstFaults: Fault[] = [];
  for (const worst of faults.sort((a, b) => b.size - a.size)) {
    if (merged.has(worst)) continue;
    merged.add(worst);
    let totalLength = worst.size;
    const queue = [worst];
    while (queue.length) {
      const { position, size } = queue.pop()!;
      totalLength = Math.max(totalLength, distanceBetween(position, worst.position));
      const maxDistance = MERGE_DISTANCE_M + (areSizesLengths ? size : 0);
      index.visit(boxAround(position, maxDistance), (neighbour) => {
        if (merged.has(neighbour) || neighbour.title !== worst.title) return;
        if (distanceBetween(position, neighbour.position) > maxDistance) return;
        merged.add(neighbour);
        queue.push(neighbour);
      });
    }
    worstFaults.push(areSizesLengths ? { ...worst, size: totalLength } : worst);
  }
  return worstFaults;
}

const distanceBetween = (a: TrackPoint, b: TrackPoint): number => Math.hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
