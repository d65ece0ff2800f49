import { type PlanPoint, pointInPolygon } from '../../core/plan';
import type { AirportSceneData, BridgeLine } from '../../scene/contracts/scene-data';
import { type Footprint, type FootprintPart, footprintPart, type PlanBox } from './footprints';
import { bridgePointsOrdered, rctpGatePlanFor } from './taoyuan-gate-plans';

const BUILDING_KINDS = ['terminal', 'observation', 'concourse', 'connector', 'building', 'hangar', 'tower'];
const FLOOR_M = { aboveGiven: 1.3, T3: 11, others: 7.5 };
/** Cross-section of a boarding bridge. Heights are relative to its floor. */
const TUNNEL_M = { halfWidth: 2.35, below: 1.6, above: 2.2 };
const CABIN_M = { radius: 3.05, below: 1.8, above: 2.2 }; // also for the rotunda at the terminal
const COLUMN_RADIUS_M = 0.55;
const CIRCLE_CORNERS = 16;

const CELL_M = 100;
const CELL_ROW = 4096; // multiplies the column in a cell's key; no airport has as many rows

type Obstacle = { part: FootprintPart; checked: number };
type Site = Pick<AirportSceneData, 'meta' | 'features' | 'bridges'>;

/**
 * Returns a function that tells whether a footprint is clear of all buildings and boarding bridges of an airport. It is
 * fast enough for every step of a route search.
 */
export function createObstacleTest(data: Site): (footprint: Footprint) => boolean {
  const cells = new Map<number, Obstacle[]>();
  for (const part of [...buildingObstacles(data), ...data.bridges.flatMap((bridge) => bridgeObstacles(data, bridge))]) {
    const obstacle = { part, checked: 0 };
    const { minX, maxX, minZ, maxZ } = part.bounds;
    for (let column = cellOf(minX); column <= cellOf(maxX); column++) {
      for (let row = cellOf(minZ); row <= cellOf(maxZ); row++) {
        const key = column * CELL_ROW + row;
        const cell = cells.get(key);
        if (cell) cell.push(obstacle);
        else cells.set(key, [obstacle]);
      }
    }
  }

  let check = 0;
  /** Returns true if the footprint touches nothing. Allocates nothing. */
  return (footprint) => {
    const { bounds } = footprint; // `parts` is read only if something is near, because a footprint computes them then
    check++;
    const lastColumn = cellOf(bounds.maxX);
    const lastRow = cellOf(bounds.maxZ);
    for (let column = cellOf(bounds.minX); column <= lastColumn; column++) {
      for (let row = cellOf(bounds.minZ); row <= lastRow; row++) {
        const cell = cells.get(column * CELL_ROW + row);
        if (!cell) continue;
        for (const obstacle of cell) {
          if (obstacle.checked === check) continue;
          obstacle.checked = check;
          if (boxesOverlap(bounds, obstacle.part.bounds) && touchesPart(footprint.parts, obstacle.part)) return false;
        }
      }
    }
    return true;
  };
}

const cellOf = (metres: number): number => Math.floor(metres / CELL_M);

/** Returns whether two footprints overlap, also in height. Allocates nothing. */
export function footprintsTouch(one: Footprint, other: Footprint): boolean {
  if (!boxesOverlap(one.bounds, other.bounds)) return false;
  for (const part of other.parts) if (touchesPart(one.parts, part)) return true;
  return false;
}

function touchesPart(parts: readonly FootprintPart[], other: FootprintPart): boolean {
  for (const part of parts) {
    if (part.minY >= other.maxY || part.maxY <= other.minY) continue; // one passes below the other
    if (boxesOverlap(part.bounds, other.bounds) && partsOverlap(part, other)) return true;
  }
  return false;
}

export function boxesOverlap(one: PlanBox, other: PlanBox): boolean {
  return one.minX < other.maxX && one.maxX > other.minX && one.minZ < other.maxZ && one.maxZ > other.minZ;
}

function partsOverlap(one: FootprintPart, other: FootprintPart): boolean {
  // `edgesCross` skips the edges of its first part that lie outside the bounds of the second: most edges of a long
  // building.
  return hasCornerIn(one, other) || hasCornerIn(other, one) || edgesCross(other, one);
}

function hasCornerIn({ polygon }: FootprintPart, other: FootprintPart): boolean {
  const { minX, maxX, minZ, maxZ } = other.bounds;
  for (const corner of polygon) {
    const x = corner[0];
    const z = corner[1];
    if (x >= minX && x <= maxX && z >= minZ && z <= maxZ && pointInPolygon(other.polygon, x, z)) return true;
  }
  return false;
}

function edgesCross(one: FootprintPart, { polygon: ring, bounds: { minX, maxX, minZ, maxZ } }: FootprintPart): boolean {
  const corners = one.polygon;
  for (let i = 0, before = corners.length - 1; i < corners.length; before = i++) {
    const a = corners[before];
    const b = corners[i];
    if ((a[0] < minX && b[0] < minX) || (a[0] > maxX && b[0] > maxX)) continue;
    if ((a[1] < minZ && b[1] < minZ) || (a[1] > maxZ && b[1] > maxZ)) continue;
    for (let j = 0, previous = ring.length - 1; j < ring.length; previous = j++) {
      const c = ring[previous];
      const d = ring[j];
      if (sideOf(a, b, c) * sideOf(a, b, d) < -1e-8 && sideOf(c, d, a) * sideOf(c, d, b) < -1e-8) return true;
    }
  }
  return false;
}

/** Returns a positive value for points on one side of the line from a to b, and a negative one on the other side. */
function sideOf(a: PlanPoint, b: PlanPoint, point: PlanPoint): number {
  return (b[0] - a[0]) * (point[1] - a[1]) - (b[1] - a[1]) * (point[0] - a[0]);
}

// ── Buildings and boarding bridges ──

const inPlace = (point: PlanPoint): PlanPoint => point;

function buildingObstacles({ features }: Site): FootprintPart[] {
  return features.flatMap((feature) => {
    if (!feature.points || !BUILDING_KINDS.includes(feature.kind)) return [];
    const { points, base_height, height } = feature;
    const blocks = feature.parts ?? [{ points, base_height, height }];
    return blocks.map(({ points, base_height: minY = 0, height = 0 }) =>
      footprintPart(points, { minY, maxY: minY + height }, inPlace),
    );
  });
}

/** Returns the tunnel, cabins and columns of a boarding bridge, without the end that swings to the aircraft. */
function bridgeObstacles(data: Site, bridge: BridgeLine): FootprintPart[] {
  const gate = data.features.find(({ id }) => id === bridge.gate_id);
  const inT3 = gate?.terminal?.startsWith('T3') ?? false;
  const floor =
    bridge.floor_height === undefined ? (inT3 ? FLOOR_M.T3 : FLOOR_M.others) : bridge.floor_height + FLOOR_M.aboveGiven;
  const ordered = bridgePointsOrdered(data, bridge);
  const points = gate && rctpGatePlanFor(data, gate) ? ordered.slice(0, -1) : ordered;

  const tunnel = { minY: floor - TUNNEL_M.below, maxY: floor + TUNNEL_M.above };
  const cabin = { minY: floor - CABIN_M.below, maxY: floor + CABIN_M.above };
  const column = { minY: 0, maxY: floor - CABIN_M.below };
  return [
    ...points.slice(1).map((to, index) => footprintPart(strip(points[index], to, TUNNEL_M.halfWidth), tunnel, inPlace)),
    ...points.flatMap((point) => [
      footprintPart(circle(point, CABIN_M.radius), cabin, inPlace),
      footprintPart(circle(point, COLUMN_RADIUS_M), column, inPlace),
    ]),
  ];
}

/** Returns the rectangle along a line, which ends where the line ends. */
export function strip([ax, az]: PlanPoint, [bx, bz]: PlanPoint, halfWidth: number): PlanPoint[] {
  const length = Math.hypot(bx - ax, bz - az) || 1;
  const x = (-(bz - az) / length) * halfWidth;
  const z = ((bx - ax) / length) * halfWidth;
  return [
    [ax + x, az + z],
    [bx + x, bz + z],
    [bx - x, bz - z],
    [ax - x, az - z],
  ];
}

function circle([x, z]: PlanPoint, radius: number): PlanPoint[] {
  return Array.from({ length: CIRCLE_CORNERS }, (_, corner) => {
    const angle = (corner / CIRCLE_CORNERS) * 2 * Math.PI;
    return [x + radius * Math.cos(angle), z + radius * Math.sin(angle)];
  });
}
