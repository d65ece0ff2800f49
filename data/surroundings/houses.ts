import { distance, nearestPointOnPolyline, offsetPoint, type PlanPoint, type Polyline } from '../../app/src/core/plan';
import type { ContextBuilding } from '../../app/src/scene/blocks/buildings/classes';
import type { Address } from '../lib/city-map';
import { roundPoint } from '../lib/plan';
import { estimateHeightByType } from './context-buildings';
import { indexRings } from './land-use';
import { createObstacleMap, createOccupiedLots, type Lot, lotCorners, type Obstacle } from './obstacles';

export type HousePlan = {
  addresses: readonly Address[];
  /** The streets that houses can face. */
  streets: readonly Polyline[];
  /** Everything that houses must not overlap, including streets and mapped buildings. */
  obstacles: readonly Obstacle[];
  /** Returns the land use at a point. Addresses on industrial land get factory halls instead of houses. */
  landUseAt?(point: PlanPoint): string;
};

type HouseKind = { type: string; sideMargin: number; minWidth: number; depth: number };

// In metres, estimated from aerial photographs. `sideMargin` is the distance from the outermost address to the side
// wall.
const TERRACE: HouseKind = { type: 'house', sideMargin: 2.6, minWidth: 9, depth: 14 };
const FLATS: HouseKind = { type: 'apartments', sideMargin: 7, minWidth: 20, depth: 20 };
const FACTORY: HouseKind = { type: 'industrial', sideMargin: 12, minWidth: 34, depth: 40 };
const MIN_FLATS_FLOORS = 6;
const FLOOR_M = 3.3;
const HOUSE_M2 = 60; // typical footprint; heights are estimated as if every house had it
const ROW = { maxLength: 70, maxGap: 11, maxStagger: 5 };
const STREET_REACH_M = 250;
const ADDRESS_MARGIN_M = 2.5; // addresses this close to a house belong to it
// Alternatives for a house that does not fit: additional distance from the street, and reduced width and depth.
const SETBACKS_M = [0, 2, 4, 7, -2];
const SIZE_FACTORS = [1, 0.7, 0.45];
/**
 * The map has a house number between the front and the middle of its house. This is the distance to the middle as a
 * share of the house's depth.
 */
const ADDRESS_TO_MIDDLE_SHARE = 1 / 4;

/**
 * Places estimated houses where the map has only house numbers. Neighbouring addresses along a street share one house.
 */
export function planHouses({ addresses, streets, obstacles, landUseAt = () => '' }: HousePlan): ContextBuilding[] {
  const obstacleMap = createObstacleMap(obstacles);
  const outlines = createObstacleMap(
    obstacles.filter(({ closed }) => closed).map((area) => ({ ...area, clearance: ADDRESS_MARGIN_M })),
  );
  // Tall houses are placed first, so that low ones do not take their ground.
  const freeAddresses = addresses
    .filter(({ point }) => outlines.isFree({ center: point, along: [1, 0], width: 0, depth: 0 }))
    .sort((left, right) => (right.floors ?? 0) - (left.floors ?? 0));
  const index = indexRings(freeAddresses.map(({ point }) => [point]));
  const hasHouse = new Uint8Array(freeAddresses.length);
  const streetDirectionAt = createStreetDirectionLookup(streets);
  const occupied = createOccupiedLots(0.3);
  const houses: ContextBuilding[] = [];

  for (const [first, address] of freeAddresses.entries()) {
    if (hasHouse[first]) continue;
    const kind = kindOf(address, landUseAt(address.point));
    const streetDirection = streetDirectionAt(address.point);
    const row = findRowExtent(address, streetDirection);
    const lot =
      findLot(address.point, streetDirection, row, kind) ?? findLot(address.point, streetDirection, [0, 0], kind);
    if (!lot) continue;
    occupied.add(lot);
    for (const { addressIndex, alongStreet, awayFromStreet } of findAddressesWithoutHouse(
      lot.center,
      streetDirection,
      Math.hypot(lot.width, lot.depth) / 2 + ADDRESS_MARGIN_M,
    )) {
      const isOwn =
        Math.abs(alongStreet) < lot.width / 2 + 1 && Math.abs(awayFromStreet) < lot.depth / 2 + ADDRESS_MARGIN_M;
      if (isOwn) hasHouse[addressIndex] = 1;
    }
    houses.push(toBuilding(lot, kind, address.floors));
  }
  return houses;

  /**
   * Returns the addresses near a point for which no house has been placed yet, with their distances from the point
   * along the street and away from it.
   */
  function findAddressesWithoutHouse([x, z]: PlanPoint, [ux, uz]: PlanPoint, radius: number) {
    return index
      .search(x - radius, z - radius, x + radius, z + radius, (addressIndex) => !hasHouse[addressIndex])
      .map((addressIndex) => {
        const [dx, dz] = [freeAddresses[addressIndex].point[0] - x, freeAddresses[addressIndex].point[1] - z];
        return { addressIndex, alongStreet: dx * ux + dz * uz, awayFromStreet: dz * ux - dx * uz };
      });
  }

  /**
   * Returns how far the row of neighbouring addresses around this one extends along the street, in metres to both
   * sides.
   */
  function findRowExtent(address: Address, streetDirection: PlanPoint): [number, number] {
    const positionsNearestFirst = findAddressesWithoutHouse(address.point, streetDirection, ROW.maxLength)
      .filter(
        ({ addressIndex, awayFromStreet }) =>
          Math.abs(awayFromStreet) < ROW.maxStagger &&
          isInTallBuilding(freeAddresses[addressIndex]) === isInTallBuilding(address),
      )
      .map(({ alongStreet }) => alongStreet)
      .sort((left, right) => Math.abs(left) - Math.abs(right));
    let [rowStart, rowEnd] = [0, 0];
    for (const alongStreet of positionsNearestFirst) {
      const gapM = Math.max(alongStreet - rowEnd, rowStart - alongStreet);
      const [extendedStart, extendedEnd] = [Math.min(rowStart, alongStreet), Math.max(rowEnd, alongStreet)];
      const belongsToRow = gapM < ROW.maxGap && extendedEnd - extendedStart < ROW.maxLength;
      if (belongsToRow) [rowStart, rowEnd] = [extendedStart, extendedEnd];
    }
    return [rowStart, rowEnd];
  }

  /**
   * Finds free ground for one house that stands for a row of neighbouring addresses. The row extends from
   * `rowStart` to `rowEnd`, in metres along the street from `address`.
   */
  function findLot(
    address: PlanPoint,
    streetDirection: PlanPoint,
    [rowStart, rowEnd]: number[],
    kind: HouseKind,
  ): Lot | undefined {
    const middle = (rowStart + rowEnd) / 2;
    for (const sizeFactor of SIZE_FACTORS) {
      const width = Math.max(rowEnd - rowStart + 2 * kind.sideMargin * sizeFactor, kind.minWidth * sizeFactor);
      const depth = kind.depth * sizeFactor;
      for (const setback of SETBACKS_M) {
        const addressToMiddle = ADDRESS_TO_MIDDLE_SHARE * depth + setback;
        const lot: Lot = {
          center: offsetPoint(address, streetDirection, middle, addressToMiddle),
          along: streetDirection,
          width,
          depth,
        };
        if (occupied.isFree(lot) && obstacleMap.isFree(lot)) return lot;
      }
    }
    return undefined;
  }
}

const isInTallBuilding = ({ floors = 0 }: Address) => floors >= MIN_FLATS_FLOORS;

function kindOf(address: Address, land: string): HouseKind {
  if (isInTallBuilding(address)) return FLATS;
  return land === 'industrial' ? FACTORY : TERRACE;
}

/**
 * Returns a function that finds the direction of the street nearest to a point. Of the street's two directions, it
 * returns the one that has the point on its right.
 */
export function createStreetDirectionLookup(streets: HousePlan['streets']): (point: PlanPoint) => PlanPoint {
  const segments = streets
    .flatMap((line) => line.slice(1).map((point, index) => [line[index], point]))
    .filter(([from, to]) => distance(from, to) > 0);
  const index = indexRings(segments);
  return (point) => {
    let nearestM = Infinity;
    let direction: PlanPoint = [1, 0];
    for (const found of index.neighbors(point[0], point[1], 6, STREET_REACH_M)) {
      const distanceM = nearestPointOnPolyline(segments[found], point).distance;
      if (distanceM >= nearestM) continue;
      nearestM = distanceM;
      const [from, to] = segments[found];
      const [dx, dz] = [to[0] - from[0], to[1] - from[1]];
      const length = Math.hypot(dx, dz);
      const isOnLeft = (point[1] - from[1]) * dx - (point[0] - from[0]) * dz < 0;
      direction = isOnLeft ? [-dx / length, -dz / length] : [dx / length, dz / length];
    }
    return direction;
  };
}

function toBuilding(lot: Lot, { type }: HouseKind, floors: number | undefined): ContextBuilding {
  const center = roundPoint(lot.center);
  const id = `estimate-${Math.round(center[0])}_${Math.round(center[1])}`;
  // The floor in an address is only a lower limit for the number of floors.
  const minHeight = (floors ?? 0) * FLOOR_M;
  const height = type === FLATS.type ? minHeight : Math.max(estimateHeightByType(type, HOUSE_M2, id), minHeight);
  return {
    id,
    points: lotCorners(lot).map(roundPoint),
    center,
    height: Math.round(height * 10) / 10,
    tags: { building: type, source: 'illustrative' },
  };
}
