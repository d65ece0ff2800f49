import { type PlanPoint, segmentsOf } from '../../app/src/core/plan';
import type { GroundHeight } from '../../app/src/scene/contracts/scene-model';
import type { TrackPoint } from '../../app/src/transit/kit/network-data';
import { lerpPoint } from '../../app/src/transit/kit/track-path';
import type { BuiltScene, CentreLine } from './built-scene';
import {
  boxAround,
  boxOfTriangle,
  collectShapes,
  createSpatialIndex,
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

/** Width of the strips along both edges of a road in which objects may stand. */
const EDGE_MARGIN_M = 1;
/**
 * The same for `BARRIERS`. It is wider, because the decks of neighbouring roads overlap, and the railing of one then
 * narrows the other.
 */
const BARRIER_MARGIN_M = 3;
const BARRIERS: readonly Kind[] = ['railing', 'road structure'];
const BUMPER_HEIGHT_M = 0.6;
/**
 * A surface that is `from` to `to` metres above the road is a kerb or a walkway. A wall may stand on a kerb that
 * continues for at least `minWidth` metres behind the wall.
 */
const KERB_M = { from: 0.06, to: 0.5, minWidth: 0.3 };
const MIN_FLOATING_M = 0.5;
const MIN_BURIED_M = 1;
const BRACKET_LENGTH_M = 1.2; // brackets of this length hold lamps at the side of bridges
const SAMPLE_SPACING_M = 5;
const MIN_TUNNEL_DEPTH_M = 1;
const MERGE_DISTANCE_M = 6;
// Of the faults of a building, only one is reported in each square with sides of this length, metres.
const BURIED_WALLS_CELL_M = 10;
const FLOATING_WALLS_CELL_M = 2;

/**
 * Finds objects in impossible places: in a lane at the height of a bumper, on a track, in a building, in the air or in
 * the ground. Objects may stand in the middle of a two-way road, and between two overlapping carriageways.
 */
export function findFaults({ scene, model, heightAt, roads, tracks }: BuiltScene): Fault[] {
  const { solids, posts } = collectShapes(scene, model.root);
  const faultyStretches = [
    ...findWallsInLanes(solids, roads),
    ...findBuildingsOnTracks(solids, tracks),
    ...findBuriedStretches('road in the ground', 'road structure', solids, roads),
    ...findBuriedStretches('track in the ground', 'railway', solids, tracks),
  ];
  return [
    ...joinStretches(faultyStretches),
    ...mergeNearbyFaults(findMisplacedBuildings(solids, heightAt)),
    ...findMisplacedPosts(posts, solids, roads),
  ];
}

// ── Lanes ──

/**
 * A strip of road in which nothing may stand. `left` and `right` are the distances of its edges from the road's centre
 * line in metres, negative on the left.
 */
type Lane = { left: number; right: number };
/** A straight piece of road. */
type RoadPiece = {
  from: Readonly<TrackPoint>;
  to: Readonly<TrackPoint>;
  length: number;
  ux: number;
  uz: number;
  lanes: readonly Lane[];
};
type RoadPieceIndex = ReturnType<typeof indexRoadPieces>;

function indexRoadPieces(roads: CentreLine[], marginM: number) {
  const pieces = createSpatialIndex<RoadPiece>();
  for (const { points, width, isOneWay } of roads) {
    const outerEdge = width / 2 - marginM;
    if (outerEdge <= 0) continue;
    const isTooNarrowForTwoLanes = outerEdge < 2 * marginM;
    const lanes =
      isOneWay || isTooNarrowForTwoLanes
        ? [{ left: -outerEdge, right: outerEdge }]
        : [
            { left: -outerEdge, right: -marginM },
            { left: marginM, right: outerEdge },
          ];
    for (const [from, to] of segmentsOf(points)) {
      const [dx, dz] = [to[0] - from[0], to[2] - from[2]];
      const length = Math.hypot(dx, dz);
      if (length < 0.1) continue;
      pieces.add({ from, to, length, ux: dx / length, uz: dz / length, lanes }, [
        Math.min(from[0], to[0]) - outerEdge,
        Math.max(from[0], to[0]) + outerEdge,
        Math.min(from[2], to[2]) - outerEdge,
        Math.max(from[2], to[2]) + outerEdge,
      ]);
    }
  }
  return pieces;
}

function locateOnPiece({ from, to, length, ux, uz }: RoadPiece, x: number, z: number) {
  const along = (x - from[0]) * ux + (z - from[2]) * uz;
  const across = (z - from[2]) * ux - (x - from[0]) * uz;
  return { along, across, roadHeight: from[1] + ((to[1] - from[1]) * along) / length };
}

/** Returns the lane of this piece of road at a point, or within `toleranceM` metres of it. */
function findLane(piece: RoadPiece, x: number, z: number, toleranceM = 0): Lane | undefined {
  const { along, across } = locateOnPiece(piece, x, z);
  if (along < -toleranceM || along > piece.length + toleranceM) return undefined;
  return piece.lanes.find(({ left, right }) => across > left - toleranceM && across < right + toleranceM);
}

/** Finds walls that stand in a lane: steep triangles that the bumper of a passing car would hit. */
function findWallsInLanes(solids: Solid[], roads: CentreLine[]): Fault[] {
  const faults: Fault[] = [];
  const pointsBehindWalls: TrackPoint[] = [];
  const pieces = {
    barriers: indexRoadPieces(roads, BARRIER_MARGIN_M),
    others: indexRoadPieces(roads, EDGE_MARGIN_M),
  };
  for (const { kind, name, corners } of solids) {
    if (kind === 'ground') continue;
    const { visitNearby } = BARRIERS.includes(kind) ? pieces.barriers : pieces.others;
    for (let offset = 0; offset < corners.length; offset += 9) {
      if (!isUpright(corners, offset)) continue;
      const lowestCorner = Math.min(corners[offset + 1], corners[offset + 4], corners[offset + 7]);
      const highestCorner = Math.max(corners[offset + 1], corners[offset + 4], corners[offset + 7]);
      visitNearby(boxOfTriangle(corners, offset), (piece) => {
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
  const outwardsM = Math.sign(locateOnPiece(piece, x, z).across) * KERB_M.minWidth;
  return [x - piece.uz * outwardsM, y, z + piece.ux * outwardsM];
}

/** Whether a kerb or a walkway covers the road here. */
const hasKerb = (surfaces: Surface[], roadHeight: number): boolean =>
  surfaces.some(({ y, isUpward }) => isUpward && y > roadHeight + KERB_M.from && y < roadHeight + KERB_M.to);

/** Whether a triangle is steeper than 45 degrees. No road is that steep. */
function isUpright(corners: Float32Array, offset: number): boolean {
  // the sides from corner A to B, and from A to C
  const [abX, abY, abZ] = [0, 1, 2].map((axis) => corners[offset + 3 + axis] - corners[offset + axis]);
  const [acX, acY, acZ] = [0, 1, 2].map((axis) => corners[offset + 6 + axis] - corners[offset + axis]);
  const normalX = abY * acZ - abZ * acY;
  const normalY = abZ * acX - abX * acZ;
  const normalZ = abX * acY - abY * acX;
  return Math.abs(normalY) < Math.hypot(normalX, normalZ);
}

/** Returns where a triangle reaches into a lane at the height of a bumper, and the length of that part in metres. */
function intersectLane(
  piece: RoadPiece,
  corners: Float32Array,
  offset: number,
): Pick<Fault, 'position' | 'size'> | undefined {
  const triangle = [offset, offset + 3, offset + 6].map((i) => {
    const [x, y, z] = [corners[i], corners[i + 1], corners[i + 2]];
    return { x, z, aboveBumper: y - locateOnPiece(piece, x, z).roadHeight - BUMPER_HEIGHT_M };
  });
  // Two sides of the triangle cross the height of the bumper, or none.
  const crossings = triangle.flatMap((a, i) => {
    const b = triangle[(i + 1) % 3];
    if (a.aboveBumper >= 0 === b.aboveBumper >= 0) return [];
    const share = a.aboveBumper / (a.aboveBumper - b.aboveBumper);
    return [{ x: a.x + (b.x - a.x) * share, z: a.z + (b.z - a.z) * share }];
  });
  if (crossings.length < 2) return undefined;
  const [from, to] = crossings;
  const length = Math.hypot(to.x - from.x, to.z - from.z);
  const steps = Math.ceil(length) || 1;
  const points = Array.from({ length: steps }, (_, i) => {
    const share = (i + 0.5) / steps;
    return { x: from.x + (to.x - from.x) * share, z: from.z + (to.z - from.z) * share };
  });
  const pointsInLane = points.filter(({ x, z }) => findLane(piece, x, z));
  if (pointsInLane.length === 0) return undefined;
  const { x, z } = pointsInLane[Math.floor(pointsInLane.length / 2)];
  return { position: [x, locateOnPiece(piece, x, z).roadHeight, z], size: (length * pointsInLane.length) / steps };
}

// ── Lamps, masts, trees and piers ──

function findMisplacedPosts(posts: Post[], solids: Solid[], roads: CentreLine[]): Fault[] {
  const faults: Fault[] = [];
  const floating: Fault[] = [];
  const pieces = indexRoadPieces(roads, EDGE_MARGIN_M);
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

    const depthInLane = measureDepthInLane(posts[i], pieces, surfaces);
    if (depthInLane > 0) faults.push(createFault('in a lane', depthInLane));
    const buildingPart = findSurfaceAbove('building');
    // Inside the solid model of a building, the next surface above is the roof, which faces upwards. Below an overhang,
    // the next surface faces downwards.
    const isInsideBuilding = buildingPart?.isUpward;
    if (buildingPart && (isInsideBuilding || buildingPart.y < top - 0.2))
      faults.push(createFault('in a building', Math.max(0, top - buildingPart.y)));
    const deck = findSurfaceAbove('road structure');
    if (kind === 'lamp' && deck && deck.y < top - 0.2) faults.push(createFault('through a deck', top - deck.y));

    const ground = surfaces.findLast(({ solid }) => solid.kind === 'ground');
    const surfaceBelow = surfaces.findLast(({ y }) => y < footHeight + MIN_BURIED_M);
    const buriedM = ground ? ground.y - footHeight : 0;
    const floatingM = surfaceBelow ? footHeight - surfaceBelow.y : 0;
    const mayBeBuried = kind === 'tree' || kind === 'pier';
    if (buriedM > MIN_BURIED_M) {
      if (!mayBeBuried) faults.push(createFault('in the ground', buriedM));
    } else if (floatingM > MIN_FLOATING_M) floating.push(createFault('in the air', floatingM));
  });
  return [...faults, ...excludeFixedToNeighbours(floating, solids)];
}

/** Leaves out floating objects that are fixed to another object beside them, such as lamps on brackets. */
function excludeFixedToNeighbours(floating: Fault[], solids: Solid[]): Fault[] {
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
 * A lane near a post. `toEdgeM` is the distance from the post to the nearest edge of the lane with its margin.
 * `centreToPost` is the vector from the road's centre line to the post.
 */
type LaneNearPost = { toEdgeM: number; roadHeight: number; centreToPost: PlanPoint; containsPost: boolean };

/**
 * Returns how many metres a post intrudes into a lane. Returns 0 if it may stand there: near the edge of the lane, or
 * midway between two carriageways that overlap.
 */
function measureDepthInLane(post: Post, pieces: RoadPieceIndex, surfaces: Surface[]): number {
  const nearbyLanes = findLanesNearPost(post, pieces, surfaces);
  const depths = nearbyLanes
    .filter(({ containsPost }) => containsPost)
    .map((lane) => Math.min(lane.toEdgeM, distanceToMiddleOfOverlap(lane, nearbyLanes)));
  const maxDepth = Math.max(0, ...depths);
  return maxDepth > EDGE_MARGIN_M ? maxDepth : 0;
}

/**
 * A post may stand where two carriageways overlap, if their centre lines are on opposite sides of it. Returns its
 * distance from the middle of that overlap in metres, or Infinity if no lane overlaps this one there.
 */
function distanceToMiddleOfOverlap(lane: LaneNearPost, nearbyLanes: readonly LaneNearPost[]): number {
  const [dx, dz] = lane.centreToPost;
  const lanesFromOtherSide = nearbyLanes.filter(({ roadHeight, centreToPost }) => {
    const isOnOtherSide = centreToPost[0] * dx + centreToPost[1] * dz < 0;
    return isOnOtherSide && Math.abs(roadHeight - lane.roadHeight) < 1;
  });
  // The edges of the overlap are `lane.toEdgeM` and `other.toEdgeM` away from the post, in opposite directions. So half
  // of the difference is the distance from the middle.
  const distances = lanesFromOtherSide.map((other) => Math.abs(lane.toEdgeM - other.toEdgeM) / 2);
  return Math.min(...distances);
}

function findLanesNearPost({ foot: [x, y, z], top }: Post, pieces: RoadPieceIndex, surfaces: Surface[]) {
  const nearbyLanes: LaneNearPost[] = [];
  pieces.visitNearby(boxAround([x, y, z], EDGE_MARGIN_M), (piece) => {
    const lane = findLane(piece, x, z, EDGE_MARGIN_M);
    if (!lane) return;
    const { across, roadHeight } = locateOnPiece(piece, x, z);
    const isRoadBelowPost = roadHeight < y - 1;
    const isRoadAbovePost = roadHeight + BUMPER_HEIGHT_M > top;
    if (isRoadBelowPost || isRoadAbovePost || hasKerb(surfaces, roadHeight)) return;
    nearbyLanes.push({
      toEdgeM: EDGE_MARGIN_M + Math.min(across - lane.left, lane.right - across),
      roadHeight,
      centreToPost: [-piece.uz * across, piece.ux * across],
      containsPost: findLane(piece, x, z) !== undefined,
    });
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

/** Finds where roads or tracks run slightly below the ground. Those that lie deeper are in tunnels. */
function findBuriedStretches(title: string, kind: Kind, solids: Solid[], centreLines: CentreLine[]): Fault[] {
  const pointsByLine = centreLines.map(samplePoints);
  const points = pointsByLine.flat();
  const relevantSolids = solids.filter((solid) => solid.kind === 'ground' || solid.kind === kind);
  const surfacesByPoint = new Map(surfacesAt(points, relevantSolids).map((surfaces, i) => [points[i], surfaces]));

  return pointsByLine.flatMap((linePoints) => {
    const samples = linePoints.map((position) => {
      const surfaces = surfacesByPoint.get(position)!;
      const surface = surfaces.findLast(
        ({ solid, y }) => solid.kind === kind && Math.abs(y - position[1]) < MIN_TUNNEL_DEPTH_M,
      );
      const ground = surfaces.findLast(({ solid }) => solid.kind === 'ground');
      const depth = surface && ground ? ground.y - surface.y : 0;
      return { name: surface?.solid.name ?? '', position, depth };
    });
    /**
     * Whether the road or track comes out of the ground in this direction (1 or -1), before it is as deep as a tunnel.
     */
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

type BuildingWalls = { name: string; edges: WallEdge[] };

function findMisplacedBuildings(solids: Solid[], heightAt: GroundHeight): Fault[] {
  const buildingsByObject = new Map<unknown, BuildingWalls>();
  for (const solid of solids) {
    if (solid.kind !== 'building') continue;
    const otherEdges = buildingsByObject.get(solid.wholeObject)?.edges ?? [];
    const edges = [...otherEdges, ...findLowerWallEdges(solid, heightAt)];
    buildingsByObject.set(solid.wholeObject, { name: solid.name, edges });
  }
  const buildings = [...buildingsByObject.values()];
  return [
    ...buildings.flatMap(findBuriedWalls),
    ...excludeFixedToNeighbours(buildings.flatMap(findFloatingWalls), solids),
  ];
}

function findBuriedWalls({ name, edges }: BuildingWalls): Fault[] {
  const highestWalls = pickOnePerCell(edges, BURIED_WALLS_CELL_M, (a, b) => a.top > b.top);
  return highestWalls.flatMap(({ middle, groundHeight, top }) => {
    const depth = groundHeight - top;
    if (depth <= MIN_BURIED_M) return [];
    return [{ title: 'building in the ground', name, position: middle, size: depth }];
  });
}

function findFloatingWalls({ name, edges }: BuildingWalls): Fault[] {
  const highestGround = edges.reduce((highest, { groundHeight }) => Math.max(highest, groundHeight), -Infinity);
  const lowestWalls = pickOnePerCell(edges, FLOATING_WALLS_CELL_M, (a, b) => a.middle[1] < b.middle[1]);
  return lowestWalls.flatMap(({ middle, groundHeight }) => {
    const [, height] = middle;
    const gap = height - groundHeight;
    // Walls that begin above all the ground around the building belong to balconies and roofs. Only lower ones should
    // reach the ground.
    const isBalconyOrRoof = height >= highestGround;
    if (isBalconyOrRoof || gap <= MIN_FLOATING_M) return [];
    return [{ title: 'building in the air', name, position: middle, size: gap }];
  });
}

/** Divides the ground into square cells with sides of `cellM` metres. Returns the preferred edge in each cell. */
function pickOnePerCell(
  edges: WallEdge[],
  cellM: number,
  isPreferred: (edge: WallEdge, other: WallEdge) => boolean,
): WallEdge[] {
  const edgeByCell = new Map<string, WallEdge>();
  for (const edge of edges) {
    const [x, , z] = edge.middle;
    const cell = `${Math.round(x / cellM)} ${Math.round(z / cellM)}`;
    const other = edgeByCell.get(cell);
    if (!other || isPreferred(edge, other)) edgeByCell.set(cell, edge);
  }
  return [...edgeByCell.values()];
}

/** Returns only the largest of the faults that lie close together. */
const mergeNearbyFaults = (faults: Fault[]): Fault[] =>
  groupNearbyFaults(faults, () => MERGE_DISTANCE_M).map(([largest]) => largest);

/**
 * Joins faulty stretches of walls, tracks or roads that lie close together. The joined one gets the position of the
 * longest, and reaches to the farthest of the others.
 */
function joinStretches(stretches: Fault[]): Fault[] {
  return groupNearbyFaults(stretches, ({ size: length }) => MERGE_DISTANCE_M + length).map((group) => {
    const [longest] = group; // groups begin with their largest fault
    const distances = group.map(({ position }) => distanceBetween(position, longest.position));
    return { ...longest, size: Math.max(longest.size, ...distances) };
  });
}

/**
 * Groups faults of the same kind. Each is within the maximum distance of another one in its group. A group begins with
 * its largest fault.
 */
function groupNearbyFaults(faults: Fault[], maxDistanceFrom: (fault: Fault) => number): Fault[][] {
  const index = createSpatialIndex<Fault>();
  for (const fault of faults) index.add(fault, boxAround(fault.position, 0));
  const grouped = new Set<Fault>();
  const groups: Fault[][] = [];
  for (const largest of faults.sort((a, b) => b.size - a.size)) {
    if (grouped.has(largest)) continue;
    grouped.add(largest);
    const group = [largest];
    groups.push(group);
    // The loop also visits the neighbours that it adds.
    for (const fault of group) {
      const maxDistance = maxDistanceFrom(fault);
      index.visitNearby(boxAround(fault.position, maxDistance), (neighbour) => {
        if (grouped.has(neighbour) || neighbour.title !== largest.title) return;
        if (distanceBetween(fault.position, neighbour.position) > maxDistance) return;
        grouped.add(neighbour);
        group.push(neighbour);
      });
    }
  }
  return groups;
}

const distanceBetween = (a: TrackPoint, b: TrackPoint): number => Math.hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
