import { distance, nearestPointOnPolyline, offsetPoint, type PlanPoint, type Polyline } from '../../app/src/core/plan';
import type { ContextBuilding } from '../../app/src/scene/blocks/buildings/classes';
import type { Door } from '../lib/city-map';
import { roundPoint } from '../lib/plan';
import { heightByRule } from './context-buildings';
import { indexRings } from './land-use';
import { createObstacles, createTakenLots, type Lot, lotCorners, type Obstacle } from './obstacles';

export type HousePlan = {
  doors: readonly Door[];
  /** The streets that houses can face. */
  streets: readonly Polyline[];
  /** Everything that houses must not overlap, including streets and mapped buildings. */
  obstacles: readonly Obstacle[];
  /** Returns the land use at a point. Doors on industrial land become factory halls. */
  landAt?(point: PlanPoint): string;
};

type HouseKind = { type: string; margin: number; narrowest: number; depth: number };

// In metres, estimated from aerial photographs. `margin` is the distance from the outermost door to the side wall.
const TERRACE: HouseKind = { type: 'house', margin: 2.6, narrowest: 9, depth: 14 };
const FLATS: HouseKind = { type: 'apartments', margin: 7, narrowest: 20, depth: 20 };
const WORKS: HouseKind = { type: 'industrial', margin: 12, narrowest: 34, depth: 40 };
const FLATS_FROM_FLOORS = 6;
const FLOOR_M = 3.3;
const ROW = { longest: 70, widestGap: 11, stagger: 5 };
const STREET_REACH_M = 250;
const OWN_GROUND_M = 2.5; // doors this close to a house belong to it
// Alternatives for a house that does not fit: additional distance from the street, and reduced depth.
const SETBACKS_M = [0, 2, 4, 7, -2];
const DEPTH_SHARES = [1, 0.7, 0.45];

/** Places estimated houses where the map has only house numbers. Neighbouring doors along a street share one house. */
export function housesAtDoors({ doors, streets, obstacles, landAt = () => '' }: HousePlan): ContextBuilding[] {
  const fixed = createObstacles(obstacles);
  const outlines = createObstacles(
    obstacles.filter(({ closed }) => closed).map((area) => ({ ...area, clearance: OWN_GROUND_M })),
  );
  // Tall houses are placed first.
  const open = doors
    .filter(({ point }) => outlines.isFree({ center: point, along: [1, 0], width: 0, depth: 0 }))
    .sort((left, right) => (right.floors ?? 0) - (left.floors ?? 0));
  const index = indexRings(open.map(({ point }) => [point]));
  const housed = new Uint8Array(open.length);
  const frontAt = createFrontFinder(streets);
  const taken = createTakenLots(0.3);
  const houses: ContextBuilding[] = [];

  for (const [first, door] of open.entries()) {
    if (housed[first]) continue;
    const kind = kindOf(door, landAt(door.point));
    const along = frontAt(door.point);
    const row = findRow(door, along);
    const lot = findLot(door.point, along, row, kind) ?? findLot(door.point, along, [0, 0], kind);
    if (!lot) continue;
    taken.take(lot);
    for (const { at, side, back } of around(lot.center, along, Math.hypot(lot.width, lot.depth) / 2 + OWN_GROUND_M)) {
      const isOwn = Math.abs(side) < lot.width / 2 + 1 && Math.abs(back) < lot.depth / 2 + OWN_GROUND_M;
      if (isOwn) housed[at] = 1;
    }
    houses.push(toBuilding(lot, kind, door.floors));
  }
  return houses;

  /**
   * Returns the doors without a house near a point: `side` is their distance along the street, and `back` away from it.
   */
  function around([x, z]: PlanPoint, [ux, uz]: PlanPoint, reach: number) {
    return index
      .search(x - reach, z - reach, x + reach, z + reach, (at) => !housed[at])
      .map((at) => {
        const [dx, dz] = [open[at].point[0] - x, open[at].point[1] - z];
        return { at, side: dx * ux + dz * uz, back: dz * ux - dx * uz };
      });
  }

  /** Returns how far the row of houses with a door extends along the street, in metres on both sides of the door. */
  function findRow(door: Door, along: PlanPoint): [number, number] {
    const sides = around(door.point, along, ROW.longest)
      .filter(({ at, back }) => Math.abs(back) < ROW.stagger && isTall(open[at]) === isTall(door))
      .map(({ side }) => side)
      .sort((left, right) => Math.abs(left) - Math.abs(right));
    let [from, to] = [0, 0];
    for (const side of sides) {
      if (side > to && side - to < ROW.widestGap && side - from < ROW.longest) to = side;
      if (side < from && from - side < ROW.widestGap && to - side < ROW.longest) from = side;
    }
    return [from, to];
  }

  function findLot(door: PlanPoint, along: PlanPoint, [from, to]: number[], kind: HouseKind): Lot | undefined {
    const middle = (from + to) / 2;
    for (const share of DEPTH_SHARES) {
      const width = Math.max(to - from + 2 * kind.margin * share, kind.narrowest * share);
      const depth = kind.depth * share;
      for (const setback of SETBACKS_M) {
        const back = depth / 4 + setback; // house numbers are in the front half of a house
        const lot: Lot = { center: offsetPoint(door, along, middle, back), along, width, depth };
        if (taken.isFree(lot) && fixed.isFree(lot)) return lot;
      }
    }
    return undefined;
  }
}

const isTall = ({ floors = 0 }: Door) => floors >= FLATS_FROM_FLOORS;

function kindOf(door: Door, land: string): HouseKind {
  if (isTall(door)) return FLATS;
  return land === 'industrial' ? WORKS : TERRACE;
}

/**
 * Returns a function for the direction of the nearest street, oriented so that the back of a lot points away from the
 * street.
 */
export function createFrontFinder(streets: HousePlan['streets']): (point: PlanPoint) => PlanPoint {
  const pieces = streets
    .flatMap((line) => line.slice(1).map((point, index) => [line[index], point]))
    .filter(([from, to]) => distance(from, to) > 0);
  const index = indexRings(pieces);
  return (point) => {
    let nearest = { away: Infinity, along: [1, 0] as PlanPoint };
    for (const at of index.neighbors(point[0], point[1], 6, STREET_REACH_M)) {
      const away = nearestPointOnPolyline(pieces[at], point).distance;
      if (away >= nearest.away) continue;
      const [[ax, az], [bx, bz]] = pieces[at];
      const side = (point[1] - az) * (bx - ax) - (point[0] - ax) * (bz - az) < 0 ? -1 : 1;
      const length = Math.hypot(bx - ax, bz - az) * side;
      nearest = { away, along: [(bx - ax) / length, (bz - az) / length] };
    }
    return nearest.along;
  };
}

function toBuilding(lot: Lot, { type }: HouseKind, floors: number | undefined): ContextBuilding {
  const center = roundPoint(lot.center);
  const id = `estimate-${Math.round(center[0])}_${Math.round(center[1])}`;
  // The floor in an address is only a lower limit for the number of floors.
  const height =
    type === FLATS.type ? floors! * FLOOR_M : Math.max(heightByRule(type, 60, id), (floors ?? 0) * FLOOR_M);
  return {
    id,
    points: lotCorners(lot).map(roundPoint),
    center,
    height: Math.round(height * 10) / 10,
    tags: { building: type, source: 'illustrative' },
  };
}
