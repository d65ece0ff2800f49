import type { ContextBuilding } from '../../app/src/scene/blocks/buildings/classes';
import type { PlanPoint } from '../../app/src/scene/contracts/scene-data';
import { roundPoint, simplifyLine } from '../lib/plan';
import { heightByRule } from './context-buildings';
import { chance } from './hash';
import { createObstacles, createTakenLots, type Lot, lotCorners, type Obstacle } from './obstacles';

export type Street = { points: PlanPoint[]; width: number; kind: string };

export type HousePlan = {
  /** Streets along which people live. */
  streets: readonly Street[];
  /** Everything that a house must not stand on, the streets themselves included. */
  obstacles: readonly Obstacle[];
  landAt(point: PlanPoint): string;
};

// Streets on which houses stand wall to wall, and those with single houses between fields.
const LIVED_ON = new Set(['residential', 'living_street', 'unclassified', 'tertiary']);
const FREE_LAND = new Set(['', 'residential', 'farmland']);
const CELL_M = 250; // squares in which the length of streets tells a town from the country
const TOWN_STREETS_M = 1500; // metres of residential street in such a square and its neighbours' share
const FRONT_M = 2.5; // from the carriageway to the front
const STRAIGHT_M = 1.2; // bends flatter than this are built over

type HouseKind = {
  type: 'house' | 'apartments';
  width: [number, number];
  depth: [number, number];
  gap: [number, number];
};
// Rows of narrow town houses, blocks of flats, farm houses with their yards: sizes in metres, by eye from the air.
const ROW: HouseKind = { type: 'house', width: [14, 34], depth: [12, 16], gap: [1.5, 5] };
const FLATS: HouseKind = { type: 'apartments', width: [20, 30], depth: [16, 20], gap: [5, 12] };
const FARM: HouseKind = { type: 'house', width: [10, 18], depth: [9, 13], gap: [12, 70] };

/** Houses where the map knows only the streets: rows along both sides, the same ones on every run. */
export function placeHouses({ streets, obstacles, landAt }: HousePlan): ContextBuilding[] {
  const fixed = createObstacles(obstacles);
  const taken = createTakenLots(1);
  const townAt = measureTowns(streets);
  const houses: ContextBuilding[] = [];

  for (const street of streets) {
    if (!LIVED_ON.has(street.kind)) continue;
    const line = simplifyLine(street.points, STRAIGHT_M);
    for (let index = 1; index < line.length; index++) {
      for (const side of [-1, 1]) lineWithHouses(line[index - 1], line[index], side, street);
    }
  }
  return houses;

  function lineWithHouses(from: PlanPoint, to: PlanPoint, side: number, street: Street): void {
    const length = Math.hypot(to[0] - from[0], to[1] - from[1]);
    const along: PlanPoint = [(to[0] - from[0]) / length, (to[1] - from[1]) / length];
    let place = 3;
    while (place < length - 8) {
      const seed = `${Math.round(from[0] + along[0] * place)},${Math.round(from[1] + along[1] * place)},${side}`;
      const spot: PlanPoint = [from[0] + along[0] * place, from[1] + along[1] * place];
      const land = landAt([spot[0] - side * along[1] * 14, spot[1] + side * along[0] * 14]);
      const town = land === 'residential' ? 1 : townAt(spot);
      const kind = town < 0.35 ? FARM : chance(`${seed} kind`) < 0.07 * town ? FLATS : ROW;
      const width = Math.min(between(kind.width, chance(`${seed} width`)), length - place);
      const depth = between(kind.depth, chance(`${seed} depth`));
      const middle = place + width / 2;
      const away = side * (street.width / 2 + FRONT_M + depth / 2);
      const lot: Lot = {
        center: [from[0] + along[0] * middle - along[1] * away, from[1] + along[1] * middle + along[0] * away],
        along,
        width,
        depth,
      };
      const wanted = kind === FARM ? 0.3 + town : 0.94;
      if (
        width < 8 ||
        !FREE_LAND.has(land) ||
        chance(`${seed} built`) > wanted ||
        !taken.isFree(lot) ||
        !fixed.isFree(lot)
      ) {
        place += kind === FARM ? 25 : 6;
        continue;
      }
      taken.take(lot);
      houses.push(toBuilding(lot, kind.type));
      place += width + between(kind.gap, chance(`${seed} gap`));
    }
  }
}

function toBuilding(lot: Lot, type: 'house' | 'apartments'): ContextBuilding {
  const center = roundPoint(lot.center);
  const id = `estimate-${Math.round(center[0])}_${Math.round(center[1])}`;
  return {
    id,
    points: lotCorners(lot).map(roundPoint),
    center,
    height: Math.round(heightByRule(type, type === 'house' ? 60 : lot.width * lot.depth, id) * 10) / 10,
    tags: { building: type, source: 'illustrative' },
  };
}

/** How much of a town a place is, 0 to 1, by the length of residential streets around it. */
function measureTowns(streets: readonly Street[]): (point: PlanPoint) => number {
  const lengths = new Map<string, number>();
  const keyOf = (column: number, row: number) => `${column},${row}`;
  for (const { kind, points } of streets) {
    if (kind !== 'residential' && kind !== 'living_street') continue;
    for (let index = 1; index < points.length; index++) {
      const [ax, az] = points[index - 1];
      const [bx, bz] = points[index];
      const key = keyOf(Math.floor((ax + bx) / 2 / CELL_M), Math.floor((az + bz) / 2 / CELL_M));
      lengths.set(key, (lengths.get(key) ?? 0) + Math.hypot(bx - ax, bz - az));
    }
  }
  return ([x, z]) => {
    const column = Math.floor(x / CELL_M);
    const row = Math.floor(z / CELL_M);
    let length = 0;
    for (let across = -1; across <= 1; across++) {
      for (let down = -1; down <= 1; down++) {
        length += (lengths.get(keyOf(column + across, row + down)) ?? 0) * (across || down ? 0.25 : 1);
      }
    }
    return Math.min(length / TOWN_STREETS_M, 1);
  };
}

function between([least, most]: readonly [number, number], share: number): number {
  return least + (most - least) * share;
}
