import { offsetPoint, type PlanPoint } from '../../app/src/core/plan';
import type { Address } from '../lib/city-map';
import { createStreetDirectionLookup, type HousePlan } from '../surroundings/houses';
import { indexRings } from '../surroundings/land-use';
import { createObstacleMap, createOccupiedLots, type Lot } from '../surroundings/obstacles';

export type Block = { lot: Lot; addresses: Address[] };

// All in metres.
const SEED_SIZE = 10;
const GROWTH_STEP = 7;
const MAX_SIZE = { along: 110, back: 66 };
const ADDRESS_MARGIN = 5; // addresses this close to a block belong to it
const BLOCK_GAP = 2.5; // minimum gap between two blocks
const SEED_SETBACKS = [4, 9];

/** The sides of a block, in metres from its first address: along the street, and away from it. */
type Extent = [left: number, right: number, front: number, back: number];
const OUTWARD = [-1, 1, -1, 1] as const;

/**
 * Joins the houses between two streets into blocks, because from afar they look like one building. Each block starts as
 * a small square at an address, and extends on all four sides as long as it reaches further addresses and no obstacles.
 */
export function planBlocks(
  { addresses, streets, obstacles }: HousePlan,
  minAreaAt: (point: PlanPoint) => number,
): Block[] {
  const obstacleMap = createObstacleMap(obstacles);
  const occupied = createOccupiedLots(BLOCK_GAP);
  const addressSearch = indexRings(addresses.map(({ point }) => [point]));
  const hasBlock = new Uint8Array(addresses.length);
  const streetDirectionAt = createStreetDirectionLookup(streets);
  const isFree = (lot: Lot) => occupied.isFree(lot) && obstacleMap.isFree(lot);

  function findAddressesIn({ center: [x, z], along: [ux, uz], width, depth }: Lot): number[] {
    const [halfWidth, halfDepth] = [width / 2 + ADDRESS_MARGIN, depth / 2 + ADDRESS_MARGIN];
    const reachX = Math.abs(ux) * halfWidth + Math.abs(uz) * halfDepth;
    const reachZ = Math.abs(uz) * halfWidth + Math.abs(ux) * halfDepth;
    return addressSearch.search(x - reachX, z - reachZ, x + reachX, z + reachZ, (addressIndex) => {
      const [dx, dz] = [addresses[addressIndex].point[0] - x, addresses[addressIndex].point[1] - z];
      return Math.abs(dx * ux + dz * uz) < halfWidth && Math.abs(dz * ux - dx * uz) < halfDepth;
    });
  }

  function growBlock(address: PlanPoint): Lot | undefined {
    const along = streetDirectionAt(address);
    const toLot = ([left, right, front, back]: Extent): Lot => {
      const [offsetAlong, offsetBack] = [(left + right) / 2, (front + back) / 2];
      return {
        center: offsetPoint(address, along, offsetAlong, offsetBack),
        along,
        width: right - left,
        depth: back - front,
      };
    };
    const seeds = SEED_SETBACKS.map(
      (back): Extent => [-SEED_SIZE / 2, SEED_SIZE / 2, back - SEED_SIZE / 2, back + SEED_SIZE / 2],
    );
    const extent = seeds.find((seed) => isFree(toLot(seed)));
    if (!extent) return undefined;
    // Sides 3 and 2, the back and the front, grow first, so that a block fills the whole depth between two streets.
    const growingSides = new Set([3, 2, 1, 0]);
    while (growingSides.size > 0) {
      for (const side of growingSides) {
        const strip: Extent = [...extent];
        const opposite = side ^ 1;
        strip[opposite] = extent[side];
        strip[side] += OUTWARD[side] * GROWTH_STEP;
        const fits = Math.abs(strip[side] - extent[opposite]) <= (side < 2 ? MAX_SIZE.along : MAX_SIZE.back);
        if (fits && findAddressesIn(toLot(strip)).length > 0 && isFree(toLot(strip))) extent[side] = strip[side];
        else growingSides.delete(side);
      }
    }
    return toLot(extent);
  }

  const blocks: Block[] = [];
  for (const [addressIndex, { point }] of addresses.entries()) {
    const lot = hasBlock[addressIndex] ? undefined : growBlock(point);
    if (!lot) continue;
    const blockAddresses = findAddressesIn(lot);
    for (const index of blockAddresses) hasBlock[index] = 1;
    if (lot.width * lot.depth < minAreaAt(point)) continue;
    occupied.add(lot);
    blocks.push({ lot, addresses: blockAddresses.map((index) => addresses[index]) });
  }
  return blocks;
}
