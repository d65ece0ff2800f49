import { segmentsOf } from '../../app/src/core/plan';
import type { GroundHeight } from '../../app/src/scene/contracts/scene-model';
import type { TrackPoint } from '../../app/src/transit/kit/network-data';
import { lerpPoint } from '../../app/src/transit/kit/track-path';
import type { BuiltScene, Way } from './built-scene';
import {
  boxAround,
  boxOfTriangle,
  createPlanIndex,
  type Kind,
  type Post,
  type Solid,
  type Surface,
  surfacesAt,
  takeApart,
} from './shapes';

/**
 * `size` is in metres: the length of a wall that stands in lanes, or how far an object floats, is buried or stands
 * inside a lane.
 */
export type Fault = { title: string; name: string; place: TrackPoint; size: number };

/**
 * Objects may stand this close to the edge of a road. Railings and road structures may stand further in, because the
 * decks of neighbouring roads overlap, and the railing of one then narrows the other.
 */
const INSIDE_M = { lining: 3, others: 1 };
const LINING: readonly Kind[] = ['railing', 'road structure'];
const BUMPER_M = 0.6;
/**
 * Kerbs and walkways are between `from` and `to` above the road, and extend at least `behind` beyond what stands on
 * them.
 */
const ISLAND_M = { from: 0.06, to: 0.5, behind: 0.3 };
const HANGS_M = 0.5;
const BURIED_M = 1;
const BRACKET_M = 1.2; // brackets of this length hold lamps at the side of bridges
const STEP_M = 5;
const TUNNEL_M = 1;
const ONE_PLACE_M = 6;

/**
 * Finds objects in impossible places: in a lane at the height of a bumper, on a track, in a building, in the air or in
 * the ground. Objects may stand in the middle of a two-way road, and between two overlapping carriageways.
 */
export function findFaults({ scene, model, heightAt, roads, tracks }: BuiltScene): Fault[] {
  const { solids, posts } = takeApart(scene, model.root);
  const along = [
    ...findInLanes(solids, roads),
    ...findOnTracks(solids, tracks),
    ...findCovered('road in the ground', 'road structure', solids, roads),
    ...findCovered('track in the ground', 'railway', solids, tracks),
  ];
  return [
    ...joinByPlace(along, true),
    ...joinByPlace(findHangingWalls(solids, heightAt), false),
    ...findPosts(posts, solids, roads),
  ];
}

// ── Lanes ──

/**
 * A straight piece of road. `lanes` are the strips in which nothing may stand: their left and right edges, in metres to
 * the right of the centre line.
 */
type Piece = {
  from: Readonly<TrackPoint>;
  to: Readonly<TrackPoint>;
  length: number;
  ux: number;
  uz: number;
  lanes: [number, number][];
};
type Pieces = ReturnType<typeof piecesOf>;

function piecesOf(roads: Way[], insideM: number) {
  const pieces = createPlanIndex<Piece>();
  for (const { points, width, isOneWay } of roads) {
    const edge = width / 2 - insideM;
    if (edge <= 0) continue;
    const isOneLane = isOneWay || edge < 2 * insideM;
    const lanes: Piece['lanes'] = isOneLane
      ? [[-edge, edge]]
      : [
          [-edge, -insideM],
          [insideM, edge],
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

function onPiece({ from, to, length, ux, uz }: Piece, x: number, z: number) {
  const along = (x - from[0]) * ux + (z - from[2]) * uz;
  const right = (z - from[2]) * ux - (x - from[0]) * uz;
  return { along, right, road: from[1] + ((to[1] - from[1]) * along) / length };
}

/** Returns the lane of this piece of road at a point, or within `beyond` metres of it. */
function laneAt(piece: Piece, x: number, z: number, beyond = 0): [number, number] | undefined {
  const { along, right } = onPiece(piece, x, z);
  if (along < -beyond || along > piece.length + beyond) return undefined;
  return piece.lanes.find(([from, to]) => right > from - beyond && right < to + beyond);
}

/** Finds walls in lanes. Intersects all upright triangles with a surface at bumper height above the roads. */
function findInLanes(solids: Solid[], roads: Way[]): Fault[] {
  const faults: Fault[] = [];
  const behind: TrackPoint[] = [];
  const pieces = { lining: piecesOf(roads, INSIDE_M.lining), others: piecesOf(roads, INSIDE_M.others) };
  for (const { kind, name, corners } of solids) {
    if (kind === 'ground') continue;
    const { visit } = LINING.includes(kind) ? pieces.lining : pieces.others;
    for (let at = 0; at < corners.length; at += 9) {
      if (!isUpright(corners, at)) continue;
      const low = Math.min(corners[at + 1], corners[at + 4], corners[at + 7]) - BUMPER_M;
      const high = Math.max(corners[at + 1], corners[at + 4], corners[at + 7]) - BUMPER_M;
      visit(boxOfTriangle(corners, at), (piece) => {
        if (low > Math.max(piece.from[1], piece.to[1]) || high < Math.min(piece.from[1], piece.to[1])) return;
        const cut = cutAcross(piece, corners, at);
        if (!cut) return;
        faults.push({ title: `${kind} in a lane`, name, ...cut });
        behind.push(fromMiddle(piece, cut.place));
      });
    }
  }
  const columns = surfacesAt(behind, solids);
  return faults.filter(({ place }, i) => !hasIsland(columns[i], place[1]));
}

/** Moves a point a little away from the middle of the road. */
function fromMiddle(piece: Piece, [x, y, z]: TrackPoint): TrackPoint {
  const out = Math.sign(onPiece(piece, x, z).right) * ISLAND_M.behind;
  return [x - piece.uz * out, y, z + piece.ux * out];
}

/** Whether a kerb or a walkway covers the road here. */
const hasIsland = (column: Surface[], road: number): boolean =>
  column.some(({ y, isUpward }) => isUpward && y > road + ISLAND_M.from && y < road + ISLAND_M.to);

/** Whether a triangle is steeper than any road. */
function isUpright(corners: Float32Array, at: number): boolean {
  const [ux, uy, uz] = [0, 1, 2].map((axis) => corners[at + 3 + axis] - corners[at + axis]);
  const [vx, vy, vz] = [0, 1, 2].map((axis) => corners[at + 6 + axis] - corners[at + axis]);
  return Math.abs(uz * vx - ux * vz) < Math.hypot(uy * vz - uz * vy, ux * vy - uy * vx);
}

/** Returns where a triangle stands in a lane at the height of a bumper, and its length there. */
function cutAcross(piece: Piece, corners: Float32Array, at: number): Pick<Fault, 'place' | 'size'> | undefined {
  const triangle = [at, at + 3, at + 6].map((i) => {
    const [x, y, z] = [corners[i], corners[i + 1], corners[i + 2]];
    return { x, z, above: y - onPiece(piece, x, z).road - BUMPER_M };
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
  const places = Array.from({ length: steps }, (_, i) => {
    const share = (i + 0.5) / steps;
    return { x: from.x + (to.x - from.x) * share, z: from.z + (to.z - from.z) * share };
  }).filter(({ x, z }) => laneAt(piece, x, z));
  if (places.length === 0) return undefined;
  const { x, z } = places[places.length >> 1];
  return { place: [x, onPiece(piece, x, z).road, z], size: (length * places.length) / steps };
}

// ── Lamps, masts, trees and piers ──

function findPosts(posts: Post[], solids: Solid[], roads: Way[]): Fault[] {
  const faults: Fault[] = [];
  const hanging: Fault[] = [];
  const pieces = piecesOf(roads, INSIDE_M.others);
  const feet = posts.map(({ foot }) => foot);
  surfacesAt(feet, solids).forEach((column, i) => {
    const post = posts[i];
    const { kind, name, foot, top } = post;
    const [, y] = foot;
    const add = (where: string, size: number, into = faults) =>
      into.push({ title: `${kind} ${where}`, name, place: foot, size });
    const depth = depthInLanes(post, pieces, column);
    if (depth > 0) add('in a lane', depth);
    const roof = column.find(({ solid, y: height }) => solid.kind === 'building' && height > y + 1);
    if (roof && (roof.isUpward || roof.y < top - 0.2)) add('in a building', Math.max(0, top - roof.y));
    const deck = column.find(({ solid, y: height }) => solid.kind === 'road structure' && height > y + 1);
    if (kind === 'lamp' && deck && deck.y < top - 0.2) add('through a deck', top - deck.y);
    const ground = column.findLast(({ solid }) => solid.kind === 'ground');
    const below = column.findLast(({ y: height }) => height < y + BURIED_M);
    if (ground && ground.y > y + BURIED_M) {
      if (kind === 'lamp' || kind === 'mast') add('in the ground', ground.y - y);
    } else if (below && y - below.y > HANGS_M) add('in the air', y - below.y, hanging);
  });
  return [...faults, ...withoutHeld(hanging, solids)];
}

/** Leaves out objects that stand on something, or hang on a bracket beside it. */
function withoutHeld(hanging: Fault[], solids: Solid[]): Fault[] {
  const sides = [
    [BRACKET_M, 0],
    [-BRACKET_M, 0],
    [0, BRACKET_M],
    [0, -BRACKET_M],
  ];
  const places = hanging.flatMap(({ place: [x, y, z] }) => sides.map(([dx, dz]): TrackPoint => [x + dx, y, z + dz]));
  const around = surfacesAt(places, solids);
  return hanging.filter(({ place }, i) =>
    sides.every((_, side) =>
      around[i * sides.length + side].every(({ y, isUpward }) => !isUpward || Math.abs(y - place[1]) > HANGS_M),
    ),
  );
}

/**
 * Returns how deep a post stands in the lanes, metres. Where two carriageways overlap, it may stand in the middle
 * between them.
 */
function depthInLanes({ foot: [x, y, z], top }: Post, pieces: Pieces, column: Surface[]): number {
  const found: { depth: number; road: number; aside: [number, number]; isBeside: boolean }[] = [];
  pieces.visit(boxAround([x, y, z], INSIDE_M.others), (piece) => {
    const lane = laneAt(piece, x, z, INSIDE_M.others);
    const { right, road } = onPiece(piece, x, z);
    if (!lane || road < y - 1 || road + BUMPER_M > top || hasIsland(column, road)) return;
    const depth = INSIDE_M.others + Math.min(right - lane[0], lane[1] - right);
    const isBeside = laneAt(piece, x, z) !== undefined;
    found.push({ depth, road, aside: [-piece.uz * right, piece.ux * right], isBeside });
  });
  const lanes = found.filter(({ isBeside }) => isBeside);
  const depths = lanes.map(({ depth, road, aside: [dx, dz] }) => {
    const opposite = found.filter(
      (other) => Math.abs(other.road - road) < 1 && other.aside[0] * dx + other.aside[1] * dz < 0,
    );
    return Math.min(depth, ...opposite.map((other) => Math.abs(depth - other.depth) / 2));
  });
  const depth = Math.max(0, ...depths);
  return depth > INSIDE_M.others ? depth : 0;
}

// ── Along roads and tracks ──

function placesAlong({ points }: Way): TrackPoint[] {
  return segmentsOf(points).flatMap(([from, to]) => {
    const steps = Math.ceil(Math.hypot(to[0] - from[0], to[2] - from[2]) / STEP_M);
    return Array.from({ length: steps }, (_, step) => lerpPoint(from, to, step / steps));
  });
}

/**
 * Finds tracks that run through buildings. If the first surface above a track faces upwards, it is the roof of a solid
 * building. Stations have a ceiling, which faces downwards.
 */
function findOnTracks(solids: Solid[], tracks: Way[]): Fault[] {
  const places = tracks.flatMap(placesAlong);
  return surfacesAt(places, solids).flatMap((column, i) => {
    const cover = column.find(({ y }) => y > places[i][1] + 1);
    if (!cover?.isUpward || cover.solid.kind !== 'building') return [];
    return [{ title: 'building on a track', name: cover.solid.name, place: places[i], size: STEP_M }];
  });
}

/** Finds where a road or a track dips into the ground and comes out again, but not in a tunnel. */
function findCovered(title: string, kind: Kind, solids: Solid[], ways: Way[]): Fault[] {
  const lines = ways.map(placesAlong);
  const shown = solids.filter((solid) => solid.kind === 'ground' || solid.kind === kind);
  const columns = surfacesAt(lines.flat(), shown).values();
  return lines.flatMap((places) => {
    const covers = places.map(([, y]) => {
      const column: Surface[] = columns.next().value!;
      const own = column.findLast(({ solid, y: height }) => solid.kind === kind && Math.abs(height - y) < TUNNEL_M);
      const ground = column.findLast(({ solid }) => solid.kind === 'ground');
      return { name: own?.solid.name ?? '', depth: own && ground ? ground.y - own.y : 0 };
    });
    function comesOut(at: number, step: number): boolean {
      while (covers[at]?.depth > 0 && covers[at].depth < TUNNEL_M) at += step;
      return covers[at]?.depth <= 0;
    }
    return covers.flatMap(({ name, depth }, i) =>
      depth > 0 && comesOut(i, 1) && comesOut(i, -1) ? [{ title, name, place: places[i], size: STEP_M }] : [],
    );
  });
}

// ── Buildings ──

/** The lower edge of a wall. `gap` is its height above the ground, metres. */
type WallFoot = { middle: TrackPoint; top: number; gap: number };

function wallFeetOf({ corners }: Solid, heightAt: GroundHeight): WallFoot[] {
  const feet: WallFoot[] = [];
  for (let at = 0; at < corners.length; at += 9) {
    if (!isUpright(corners, at)) continue;
    const triangle = [at, at + 3, at + 6].map((i): TrackPoint => [corners[i], corners[i + 1], corners[i + 2]]);
    const [from, to, top] = triangle.sort((a, b) => a[1] - b[1]);
    if (to[1] - from[1] > 0.05 || top[1] - from[1] < 1 || Math.hypot(to[0] - from[0], to[2] - from[2]) < 1) continue;
    const middle: TrackPoint = [(from[0] + to[0]) / 2, from[1], (from[2] + to[2]) / 2];
    feet.push({ middle, top: top[1], gap: from[1] - heightAt(middle[0], middle[2]) });
  }
  return feet;
}

function findHangingWalls(solids: Solid[], heightAt: GroundHeight): Fault[] {
  const buried: Fault[] = [];
  const hanging: Fault[] = [];
  const buildings = new Map<unknown, { name: string; feet: WallFoot[] }>();
  for (const solid of solids) {
    if (solid.kind !== 'building') continue;
    const known = buildings.get(solid.owner)?.feet ?? [];
    buildings.set(solid.owner, { name: solid.name, feet: [...known, ...wallFeetOf(solid, heightAt)] });
  }
  for (const { name, feet } of buildings.values()) {
    // A lower edge above the highest ground around the building belongs to a balcony or a roof.
    const highestGround = feet.reduce((highest, { middle, gap }) => Math.max(highest, middle[1] - gap), -Infinity);
    for (const { middle, gap } of pickByPlace(feet, 2, (a, b) => a.middle[1] < b.middle[1]))
      if (gap > HANGS_M && middle[1] < highestGround)
        hanging.push({ title: 'building in the air', name, place: middle, size: gap });
    for (const { middle, gap, top } of pickByPlace(feet, 10, (a, b) => a.top > b.top)) {
      const depth = middle[1] - gap - top;
      if (depth > BURIED_M) buried.push({ title: 'building in the ground', name, place: middle, size: depth });
    }
  }
  return [...buried, ...withoutHeld(hanging, solids)];
}

type Better = (a: WallFoot, b: WallFoot) => boolean;
function pickByPlace(feet: WallFoot[], metres: number, isBetter: Better): Iterable<WallFoot> {
  const best = new Map<string, WallFoot>();
  for (const foot of feet) {
    const key = `${Math.round(foot.middle[0] / metres)} ${Math.round(foot.middle[2] / metres)}`;
    const known = best.get(key);
    if (!known || isBetter(foot, known)) best.set(key, foot);
  }
  return best.values();
}

/**
 * Merges faults that lie close together into the worst one. If they are parts of a wall, its size becomes the whole
 * length.
 */
function joinByPlace(faults: Fault[], isWall: boolean): Fault[] {
  const index = createPlanIndex<Fault>();
  for (const fault of faults) index.add(fault, boxAround(fault.place, 0));
  const known = new Set<Fault>();
  return faults
    .sort((a, b) => b.size - a.size)
    .flatMap((worst) => {
      if (known.has(worst)) return [];
      known.add(worst);
      const members = [worst];
      let length = worst.size;
      for (const { place, size } of members) {
        length = Math.max(length, distanceBetween(place, worst.place));
        const reach = ONE_PLACE_M + (isWall ? size : 0);
        index.visit(boxAround(place, reach), (other) => {
          if (known.has(other) || other.title !== worst.title || distanceBetween(place, other.place) > reach) return;
          known.add(other);
          members.push(other);
        });
      }
      return [isWall ? { ...worst, size: length } : worst];
    });
}

const distanceBetween = (a: TrackPoint, b: TrackPoint): number => Math.hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
