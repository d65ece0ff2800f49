/*
 * Builds the solid parts around a road from its course: deck, parapets and piers where it is
 * raised, walls where it is sunken, and a roof with portals where it is buried. The heights and
 * flags of the road decide which builders run, and each builder then tests the road piece by
 * piece, so one road can be raised in one place and sunken in another. The grid tells where other
 * roads interrupt a structure. Flat faces and ribbons go to the merged shapes in `decks` and
 * `walls`, while piers and portals are boxes under `parent`.
 */
import type { Material, Object3D } from 'three';
import { buildRibbonGeometry, type PlanPoint, type Polyline } from '../../scene/blocks/surface-geometry';
import type { BuildOperations } from './build-operations';
import type { MergedShapes } from './merged-shapes';
import { pointInPolygon } from './plan-functions';
import type { RoadGrid } from './road-grid';
import { between, pointBetween, type RoadCourse, roadWidth } from './road-lines';
import { freeStretches } from './road-paint';
import { freeSunkenIntervals, type Interval, overlapOf, SUNKEN_BELOW_M } from './underpasses';

/** In front of Terminal 2: the ramps and the deck at the departures kerb. */
export const t2ForecourtRoadIds: ReadonlySet<string> = new Set(['562650027', '1138236934', '1138236935']);
/** Roads under the airfield whose roofs open where another cutting crosses them. */
export const underpassRoadIds: ReadonlySet<string> = new Set(['895288469', '895288471', '1328358799', '1328354203']);

const DECK_M = 0.7;
const RAISED_ABOVE_M = 0.15;
const KERB_M = 0.08; // how far a deck's sides stand above its road
/**
 * `leastRise` is a road height, while `foot` and `top` are measured from the road's surface: on a
 * road at 5 m the parapet runs from 5.1 to 6.
 */
const PARAPET = { leastRise: 1.2, inset: 0.15, foot: 0.1, top: 1, longestPiece: 1.5 };
const PIER = { width: 1.15, every: 24, leastRise: 2 };
/**
 * `below` is measured down from the road, but the two tops are fixed scene heights. Under a roof
 * the walls end at −0.6, just above the roof's −0.65, so that no slit stays open between them.
 */
const CUTTING = { below: 0.3, top: 0.1, topUnderRoof: -0.6 };
const ROOF = { overhang: 1.2, y: -0.65 };
const PORTAL = { length: 1.2, height: 0.9, overhang: 2.2, y: -0.45 };
/**
 * Stands for an uninterrupted piece, in shares of its length.
 */
const WHOLE: readonly Interval[] = [[0, 1]];

export type RoadStructureTools = {
  parent: Object3D;
  material: Material;
  decks: MergedShapes;
  walls: MergedShapes;
  /** No pier stands inside it. */
  podium: Polyline | undefined;
} & Pick<BuildOperations, 'box' | 'batchBox'>;

/** What carries a raised road, holds the ground beside a sunken one, and covers one that runs under ground. */
export function buildRoadStructures(course: RoadCourse, grid: RoadGrid, tools: RoadStructureTools): void {
  const { road, points, elevations } = course;
  // One point is enough here; the builders leave out the pieces that don't qualify.
  const isRaised = elevations.some((y) => y > RAISED_ABOVE_M);
  const isSunken = elevations.some((y) => y < SUNKEN_BELOW_M);
  if (isRaised || isSunken) {
    // The deck's sides and the cutting walls stand on the same two edges, which bend with the
    // road's surface.
    const edges = [course.line(-0.5), course.line(0.5)];
    if (isRaised) {
      buildDeck(course, edges, tools);
      buildParapets(course, grid, tools);
      buildPiers(course, grid, tools);
    }
    if (isSunken) buildCuttingWalls(course, edges, grid, tools);
  }
  if (road.circulation) {
    const underside = buildRibbonGeometry(
      points,
      course.width,
      elevations.map((y) => y - DECK_M),
    );
    tools.decks.add(underside, tools.material);
  }
  if (road.buried) buildUndergroundRoof(course, grid, tools);
}

function buildDeck(
  { road, elevations }: RoadCourse,
  edges: Polyline[],
  { decks, walls, material }: RoadStructureTools,
): void {
  const [left, right] = edges;
  for (let i = 1; i < elevations.length; i++) {
    const [ya, yb] = [elevations[i - 1], elevations[i]];
    // The higher end decides, so a ramp that starts at ground level has a deck from its first
    // piece on. With ends at 0 and 2 m, the sides run from −0.7 to 0.08 at one end and from 1.3 to
    // 2.08 at the other.
    if (Math.max(ya, yb) <= RAISED_ABOVE_M) continue;
    for (const edge of edges) {
      buildFace(walls, material, edge[i - 1], edge[i], [ya - DECK_M, yb - DECK_M], [ya + KERB_M, yb + KERB_M]);
    }
    if (road.circulation) continue; // has one underside for its whole length
    // corner to corner with the sides, so that no gap opens in a bend
    const under = ([x, z]: PlanPoint, y: number) => [x, y - DECK_M, z] as const;
    decks.quad(under(left[i - 1], ya), under(left[i], yb), under(right[i], yb), under(right[i - 1], ya), material);
  }
}

function buildParapets(
  { road, elevations, line }: RoadCourse,
  grid: RoadGrid,
  { walls, material }: RoadStructureTools,
): void {
  if (road.frontage) return;
  for (const side of [-1, 1]) {
    // The minus sign moves the line inwards on both sides: on a straight road 8 m wide it lies
    // 3.85 m from the middle.
    const parapet = line(side / 2, -side * PARAPET.inset);
    for (let i = 1; i < parapet.length; i++) {
      const [a, b] = [parapet[i - 1], parapet[i]];
      const [ya, yb] = [elevations[i - 1], elevations[i]];
      // Here the lower end decides, unlike in `buildDeck`, so a parapet starts only once a whole
      // piece is above 1.2 m.
      if (Math.min(ya, yb) <= PARAPET.leastRise) continue;
      // A 4 m edge gives 3 pieces, tested at their middles. If another road covers only the last,
      // one face from 0 to 2/3 remains. The minimum of 1 keeps an edge without length from giving
      // zero pieces.
      const pieces = Math.max(1, Math.ceil(Math.hypot(b[0] - a[0], b[1] - a[1]) / PARAPET.longestPiece));
      const isFree = (t: number) =>
        !grid.coveredByOtherRoad(road, between(a[0], b[0], t), between(a[1], b[1], t), between(ya, yb, t));
      for (const [from, to] of freeStretches(pieces, isFree)) {
        const [y0, y1] = [between(ya, yb, from), between(ya, yb, to)];
        const ends = [pointBetween(a, b, from), pointBetween(a, b, to)] as const;
        buildFace(
          walls,
          material,
          ...ends,
          [y0 + PARAPET.foot, y1 + PARAPET.foot],
          [y0 + PARAPET.top, y1 + PARAPET.top],
        );
      }
    }
  }
}

/**
 * Puts at most one pier on each piece of road, at its middle, so long pieces are not subdivided.
 * With points every 10 m, the first pier stands at 5 m and sets `next` to 24; the pieces starting
 * at 10 and 20 are passed over and the one starting at 30 gets the second. A rejected place leaves
 * `next` as it was, so the following piece is tried at once.
 */
function buildPiers(
  course: RoadCourse,
  grid: RoadGrid,
  { parent, material, podium, batchBox }: RoadStructureTools,
): void {
  const { road, points, elevations, distances } = course;
  if (road.frontage || road.onPodium) return;
  const avoidsRoads = road.circulation !== undefined || t2ForecourtRoadIds.has(String(road.id));
  let next = 0;
  for (let i = 1; i < points.length; i++) {
    const low = Math.min(elevations[i - 1], elevations[i]);
    if (distances[i - 1] < next || low <= PIER.leastRise) continue;
    const [x, z] = pointBetween(points[i - 1], points[i], 0.5);
    if (podium && pointInPolygon(podium, x, z)) continue;
    if (avoidsRoads && grid.roadPassesBelow(road, x, z, low)) continue;
    // The pier reaches from height 0 to the deck's underside: ends at 6 and 7 m give 6.5 − 0.7 =
    // 5.8, with the centre at 2.9.
    const height = (elevations[i - 1] + elevations[i]) / 2 - DECK_M;
    batchBox(parent, PIER.width, height, PIER.width, material, x, height / 2, z);
    next = distances[i - 1] + PIER.every;
  }
}

/** Walls beside a sunken road, open where another road joins it. */
function buildCuttingWalls(
  { road, elevations }: RoadCourse,
  edges: Polyline[],
  grid: RoadGrid,
  { walls, material }: RoadStructureTools,
): void {
  if (road.frontage === 'T1-B1-coaches' || road.earthwork === 'T1-B1-grass-bank') return;
  const top = road.buried ? CUTTING.topUnderRoof : CUTTING.top;
  for (const edge of edges) {
    for (let i = 1; i < edge.length; i++) {
      const [a, b] = [edge[i - 1], edge[i]];
      const [ya, yb] = [elevations[i - 1], elevations[i]];
      // One sunken end is enough for a piece to be considered; the intervals below then narrow it
      // down.
      if (Math.min(ya, yb) >= SUNKEN_BELOW_M) continue;
      const free = freeSunkenIntervals(a, b, ya, yb, grid.otherSpansAlong(road, a, b));
      // A wall stands only where both conditions hold: the free sunken intervals, and no sunken
      // crossing on the listed underpass roads.
      for (const [from, to] of overlapOf(free, uncrossedStretches(road, grid, a, b))) {
        // Feet follow the slope while the top stays level. Halfway between −4 and −6 the foot is
        // at −5.3.
        const feet = [between(ya, yb, from) - CUTTING.below, between(ya, yb, to) - CUTTING.below] as const;
        buildFace(walls, material, pointBetween(a, b, from), pointBetween(a, b, to), feet, [top, top]);
      }
    }
  }
}

function buildUndergroundRoof(course: RoadCourse, grid: RoadGrid, tools: RoadStructureTools): void {
  const { road, points } = course;
  const width = roadWidth(road);
  const last = points.length - 1;
  // Listed underpasses are roofed piece by piece so that crossings can leave openings. Other roads
  // get one ribbon over all their points, which stays joined in the bends.
  if (underpassRoadIds.has(String(road.id))) {
    for (let i = 1; i <= last; i++) {
      for (const [from, to] of grid.clearOfSunkenCrossings(road, points[i - 1], points[i])) {
        const ends = [pointBetween(points[i - 1], points[i], from), pointBetween(points[i - 1], points[i], to)];
        tools.decks.add(buildRibbonGeometry(ends, width + ROOF.overhang, ROOF.y), tools.material);
      }
    }
  } else {
    tools.decks.add(buildRibbonGeometry(points, width + ROOF.overhang, ROOF.y), tools.material);
  }
  // Pairs each end with the point next to it inside the road, which gives the portal its
  // direction.
  for (const [end, neighbour] of [
    [points[0], points[1]],
    [points[last], points[last - 1]],
  ]) {
    // The stretch from a point to itself asks whether the end lies in a crossing. Roads that are
    // not listed get `WHOLE` and so keep both portals.
    if (uncrossedStretches(road, grid, end, end).length === 0) continue;
    // A positive turn about the y axis takes +x towards −z, hence the minus: a neighbour straight
    // towards +z gives −90°.
    const yaw = -Math.atan2(neighbour[1] - end[1], neighbour[0] - end[0]);
    const { length, height, overhang, y } = PORTAL;
    tools.box(tools.parent, length, height, width + overhang, tools.material, end[0], y, end[1], yaw);
  }
}

function uncrossedStretches(road: RoadCourse['road'], grid: RoadGrid, a: PlanPoint, b: PlanPoint): readonly Interval[] {
  return underpassRoadIds.has(String(road.id)) ? grid.clearOfSunkenCrossings(road, a, b) : WHOLE;
}

/** An upright face over a line; heights are those of its two ends. */
function buildFace(
  shapes: MergedShapes,
  material: Material,
  a: PlanPoint,
  b: PlanPoint,
  feet: readonly [number, number],
  tops: readonly [number, number],
): void {
  // The corners run around the face, along the feet and back along the tops; another order would
  // make the quad cross itself.
  shapes.quad([a[0], feet[0], a[1]], [b[0], feet[1], b[1]], [b[0], tops[1], b[1]], [a[0], tops[0], a[1]], material);
}
