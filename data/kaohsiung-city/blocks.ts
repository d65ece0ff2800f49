import { offsetPoint, type PlanPoint } from '../../app/src/core/plan';
import type { Door } from '../lib/city-map';
import { createFrontFinder, type HousePlan } from '../surroundings/houses';
import { indexRings } from '../surroundings/land-use';
import { createObstacles, createTakenLots, type Lot } from '../surroundings/obstacles';

export type Block = { lot: Lot; doors: Door[] };

// All in metres.
const SEED = 10;
const STEP = 7;
const LONGEST = { along: 110, back: 66 };
const OWN_GROUND = 5; // doors this close to a block belong to it
const ALLEY = 2.5; // minimum gap between two blocks
const SEED_SETBACKS = [4, 9];

/** The sides of a block, in metres from its first door: along the street, and away from it. */
type Reach = [left: number, right: number, front: number, back: number];
const OUTWARD = [-1, 1, -1, 1] as const;

/**
 * Joins the houses between two streets into blocks, because from afar they look like one building. Each block starts as
 * a small square at a door, and extends on all four sides as long as it reaches further doors and no obstacles.
 */
export function blocksAtDoors(
  { doors, streets, obstacles }: HousePlan,
  smallestM2: (at: PlanPoint) => number,
): Block[] {
  const fixed = createObstacles(obstacles);
  const taken = createTakenLots(ALLEY);
  const index = indexRings(doors.map(({ point }) => [point]));
  const housed = new Uint8Array(doors.length);
  const frontAt = createFrontFinder(streets);
  const isFree = (lot: Lot) => taken.isFree(lot) && fixed.isFree(lot);

  function doorsAt({ center: [x, z], along: [ux, uz], width, depth }: Lot): number[] {
    const [halfWidth, halfDepth] = [width / 2 + OWN_GROUND, depth / 2 + OWN_GROUND];
    const reachX = Math.abs(ux) * halfWidth + Math.abs(uz) * halfDepth;
    const reachZ = Math.abs(uz) * halfWidth + Math.abs(ux) * halfDepth;
    return index.search(x - reachX, z - reachZ, x + reachX, z + reachZ, (at) => {
      const [dx, dz] = [doors[at].point[0] - x, doors[at].point[1] - z];
      return Math.abs(dx * ux + dz * uz) < halfWidth && Math.abs(dz * ux - dx * uz) < halfDepth;
    });
  }

  function grow(door: PlanPoint): Lot | undefined {
    const along = frontAt(door);
    const lotOf = ([left, right, front, back]: Reach): Lot => {
      const [aside, behind] = [(left + right) / 2, (front + back) / 2];
      return { center: offsetPoint(door, along, aside, behind), along, width: right - left, depth: back - front };
    };
    const seeds = SEED_SETBACKS.map((back): Reach => [-SEED / 2, SEED / 2, back - SEED / 2, back + SEED / 2]);
    const reach = seeds.find((seed) => isFree(lotOf(seed)));
    if (!reach) return undefined;
    const open = new Set([3, 2, 1, 0]); // depth first, so that blocks fill the space between their streets
    while (open.size > 0) {
      for (const side of open) {
        const strip: Reach = [...reach];
        const opposite = side ^ 1;
        strip[opposite] = reach[side];
        strip[side] += OUTWARD[side] * STEP;
        const fits = Math.abs(strip[side] - reach[opposite]) <= (side < 2 ? LONGEST.along : LONGEST.back);
        if (fits && doorsAt(lotOf(strip)).length > 0 && isFree(lotOf(strip))) reach[side] = strip[side];
        else open.delete(side);
      }
    }
    return lotOf(reach);
  }

  const blocks: Block[] = [];
  for (const [at, { point }] of doors.entries()) {
    const lot = housed[at] ? undefined : grow(point);
    if (!lot) continue;
    const own = doorsAt(lot);
    for (const door of own) housed[door] = 1;
    if (lot.width * lot.depth < smallestM2(point)) continue;
    taken.take(lot);
    blocks.push({ lot, doors: own.map((door) => doors[door]) });
  }
  return blocks;
}
