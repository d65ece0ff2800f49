import type { Object3D } from 'three';
import {
  boundsOf,
  distance,
  type PlanBounds,
  type PlanPoint,
  type Polyline,
  pointInPolygon,
  projectOntoSegment,
} from '../../../core/plan';
import type { GroundHeight } from '../../contracts/scene-model';
import type { SlicedBuild } from '../geometry/sliced-build';
import type { DrivingSurface, RoadProfile, RoadSegment } from '../roads/surfaces';
import { ARM_REACH_M } from './road-lamp-parts';

/** A lamp that looks for its place. */
export type LampPlace = {
  /** Where it may stand, the best place first. */
  feet: readonly PlanPoint[];
  /** The middle of the road that it lights, at whose height it then stands, and that road. */
  middle?: PlanPoint;
  road?: RoadSegment['id'];
  /** Of the ground or the road, as near as it is known. */
  y: number;
  /** Of the lamp. */
  height: number;
  /** The first place is a median, from which arms reach over both carriageways. */
  onMedian?: boolean;
};
export type LampStand = { foot: PlanPoint; y: number /** Metres that the road rises on each metre. */; slope: number };

export type LampSurroundings = {
  /** The group that remembers where coaches can drive. */
  roads: Object3D;
  houses?: readonly Polyline[];
  /** With it, a lamp stands on level ground, on a deck or fixed to its side, and not in the air or a slope beyond. */
  groundAt?: GroundHeight;
};

const BESIDE_LANES_M = 0.5; // from a road's edge to where its lanes begin
const ON_MIDDLE_M = 0.5; // the drawn line is as good as the mapped one
const MEDIAN_M = 1; // on each side of the middle of a road, or of where two carriageways overlap
const DECK_M = 0.8; // from a raised road's surface to its underside
const BRACKET_M = 1.2;
const FOOTING_M = 0.5; // how much lower or higher the ground may lie, or a deck
const APART_M = 1; // a road that lies so much lower passes under the lamp's foot
const CELL_M = 32;
const CELL_ROW = 2 ** 20; // more cells than any map is wide
const LAMPS_PER_STEP = 1000;
const ROADS_PER_STEP = 500;
const HOUSES_PER_STEP = 2000;

/** A road that passes a spot: how high, how far within its edge the spot lies, and from where to its middle line. */
type Crossing = { y: number; slope: number; depth: number; dx: number; dz: number; isOwn: boolean; isOneWay: boolean };
type Spot = { at: PlanPoint; isInHouse: boolean };
/** For each cell that holds a spot the stretches of road near it, two numbers each: that of the road and its own. */
type NearbyRoads = ReadonlyMap<number, number[]>;

/** Both kerbs of a road, that of the foot first. */
export const bothKerbs = (foot: PlanPoint, [x, z]: PlanPoint): PlanPoint[] => [
  foot,
  [2 * x - foot[0], 2 * z - foot[1]],
];

/**
 * The one rule of where lamps stand: at the height of their road as it is drawn, and neither in a lane nor in a house
 * nor up through or over a deck. A lamp takes the first of its places that is free; without one it is left out.
 */
export function* placeLampsInSlices(
  places: readonly LampPlace[],
  { roads, houses = [], groundAt }: LampSurroundings,
): SlicedBuild<(LampStand | undefined)[]> {
  const cells = new Map<number, Spot[]>();
  const nearby = new Map<number, number[]>();
  const addSpot = (at: PlanPoint): Spot => {
    const spot = { at, isInHouse: false };
    const key = cellOf(at);
    const cell = cells.get(key);
    if (cell) cell.push(spot);
    else {
      cells.set(key, [spot]);
      nearby.set(key, []);
    }
    return spot;
  };
  const spots: Spot[][] = [];
  for (const { feet, middle } of places) {
    if (spots.length % LAMPS_PER_STEP === 0) yield;
    spots.push(feet.map(addSpot));
    if (middle) addSpot(middle);
  }
  yield;
  const surfaces: readonly DrivingSurface[] = roads.userData['drivingSurfaces'] ?? [];
  for (const [i, { profile }] of surfaces.entries()) {
    if (i % ROADS_PER_STEP === 0) yield;
    if (profile) noteStretches(profile, i, nearby);
  }
  for (const [i, ring] of houses.entries()) {
    if (i % HOUSES_PER_STEP === 0) yield;
    visitSpots(cells, boundsOf(ring), (spot) => {
      spot.isInHouse ||= pointInPolygon(ring, ...spot.at);
    });
  }
  const stands: (LampStand | undefined)[] = [];
  for (const [i, place] of places.entries()) {
    if (i % LAMPS_PER_STEP === 0) yield;
    const { middle, road } = place;
    const own = middle && ownRoad(crossingsAt(middle, nearby, surfaces, road), place.y);
    const y = own?.y ?? place.y;
    const free = spots[i].findIndex(({ at, isInHouse }, rank) => {
      if (isInHouse) return false;
      const crossings = crossingsAt(at, nearby, surfaces);
      if (isBlocked(crossings, y, place.height, rank === 0 && place.onMedian)) return false;
      return !groundAt || Math.abs(y - groundAt(...at)) < FOOTING_M || isHeld(crossings, y);
    });
    stands.push(free < 0 ? undefined : { foot: place.feet[free], y, slope: own?.slope ?? 0 });
  }
  return stands;
}

const isHeld = (crossings: readonly Crossing[], foot: number): boolean =>
  crossings.some(({ y, depth }) => Math.abs(y - foot) < FOOTING_M && depth > -BRACKET_M);

function isBlocked(crossings: readonly Crossing[], foot: number, height: number, onMedian = false): boolean {
  const top = foot + height + DECK_M; // every crossing lies within reach of the lamp's arms
  if (crossings.some(({ y }) => y >= foot + APART_M && y <= top)) return true;
  const lanes = crossings.filter(({ y, depth }) => Math.abs(y - foot) < APART_M && depth > BESIDE_LANES_M);
  if (!onMedian) return lanes.length > 0;
  // A median is the middle of a two-way road, or that between two carriageways that overlap.
  return lanes.some(({ depth, dx, dz, isOneWay }) => {
    if (!isOneWay && Math.hypot(dx, dz) < MEDIAN_M) return false;
    return lanes.every((other) => other.dx * dx + other.dz * dz >= 0 || Math.abs(other.depth - depth) > MEDIAN_M);
  });
}

/** The road of that name, or else the one that lies nearest to the known height. */
function ownRoad(crossings: readonly Crossing[], knownY: number): Crossing | undefined {
  const here = crossings.filter(({ dx, dz }) => Math.hypot(dx, dz) < ON_MIDDLE_M);
  const named = here.filter(({ isOwn }) => isOwn);
  const away = ({ y }: Crossing) => Math.abs(y - knownY);
  return (named.length > 0 ? named : here).reduce<Crossing | undefined>(
    (best, crossing) => (best && away(best) <= away(crossing) ? best : crossing),
    undefined,
  );
}

const reachOf = ({ width }: RoadProfile): number => width / 2 + ARM_REACH_M;

function noteStretches(profile: RoadProfile, surface: number, nearby: NearbyRoads): void {
  const { points } = profile;
  const reach = reachOf(profile);
  for (let i = 1; i < points.length; i++)
    visitCells(boundsOf([points[i - 1], points[i]], reach), (key) => nearby.get(key)?.push(surface, i));
}

/** The roads that pass a spot. They are worked out when they are needed: those of all spots would fill the memory. */
function crossingsAt(
  at: PlanPoint,
  nearby: NearbyRoads,
  surfaces: readonly DrivingSurface[],
  road?: RoadSegment['id'],
): Crossing[] {
  const [x, z] = at;
  const crossings: Crossing[] = [];
  const stretches = nearby.get(cellOf(at))!;
  for (let next = 0; next < stretches.length; next += 2) {
    const profile = surfaces[stretches[next]].profile!;
    const i = stretches[next + 1];
    const { points, elevations, width, id, oneway } = profile;
    const a = points[i - 1];
    const b = points[i];
    const reach = reachOf(profile);
    if (Math.abs(2 * x - a[0] - b[0]) > Math.abs(a[0] - b[0]) + 2 * reach) continue; // most of them
    if (Math.abs(2 * z - a[1] - b[1]) > Math.abs(a[1] - b[1]) + 2 * reach) continue;
    const t = projectOntoSegment(a, b, x, z);
    const dx = a[0] + (b[0] - a[0]) * t - x;
    const dz = a[1] + (b[1] - a[1]) * t - z;
    const squared = dx * dx + dz * dz;
    if (squared > reach * reach) continue;
    const rise = elevations[i] - elevations[i - 1];
    crossings.push({
      y: elevations[i - 1] + rise * t,
      slope: rise / (distance(a, b) || 1),
      depth: width / 2 - Math.sqrt(squared),
      dx,
      dz,
      isOwn: id !== undefined && id === road,
      isOneWay: oneway === 'yes' || oneway === true || oneway === '-1',
    });
  }
  return crossings;
}

function visitSpots(cells: ReadonlyMap<number, Spot[]>, bounds: PlanBounds, visit: (spot: Spot) => void): void {
  const [minX, maxX, minZ, maxZ] = bounds;
  visitCells(bounds, (key) => {
    for (const spot of cells.get(key) ?? NONE) {
      const [x, z] = spot.at;
      if (x >= minX && x <= maxX && z >= minZ && z <= maxZ) visit(spot);
    }
  });
}

function visitCells([minX, maxX, minZ, maxZ]: PlanBounds, visit: (key: number) => void): void {
  for (let column = Math.floor(minX / CELL_M); column <= Math.floor(maxX / CELL_M); column++)
    for (let row = Math.floor(minZ / CELL_M); row <= Math.floor(maxZ / CELL_M); row++) visit(cellKey(column, row));
}

const NONE: readonly Spot[] = [];
const cellKey = (column: number, row: number): number => column * CELL_ROW + row;
const cellOf = ([x, z]: PlanPoint): number => cellKey(Math.floor(x / CELL_M), Math.floor(z / CELL_M));
