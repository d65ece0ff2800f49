import { type PlanPoint, pointInPolygon } from '../../core/plan';
import type { AirportSceneData, BridgeLine, SceneFeature } from '../../scene/contracts/scene-data';
import { type Footprint, type FootprintPart, footprintPart, type PlanBox } from './footprints';
import { bridgePointsOrdered, rctpGatePlanFor } from './taoyuan-gate-plans';

const BUILDING_KINDS = ['terminal', 'observation', 'concourse', 'connector', 'building', 'hangar', 'tower'];
const BRIDGE_FLOOR_M = { aboveGiven: 1.3, T3: 11, others: 7.5 };
/** Cross-section of a boarding bridge. Heights are relative to its floor. */
const TUNNEL_SIZE_M = { halfWidth: 2.35, below: 1.6, above: 2.2 };
const CABIN_SIZE_M = { radius: 3.05, below: 1.8, above: 2.2 }; // also for the rotunda at the terminal
const COLUMN_RADIUS_M = 0.55;
const CIRCLE_CORNERS = 16;

const CELL_M = 100;
const COLUMN_FACTOR = 4096; // multiplies the column in a cell's key; no airport has as many rows

type Obstacle = { part: FootprintPart; lastCheck: number };
type Site = Pick<AirportSceneData, 'meta' | 'features' | 'bridges'>;

/**
 * Returns a function that tells whether a footprint is clear of all buildings and boarding bridges of an airport. It is
 * fast enough for every step of a route search.
 */
export function createObstacleTest(data: Site): (footprint: Footprint) => boolean {
  const cells = new Map<number, Obstacle[]>();
  for (const part of [...buildingObstacles(data), ...data.bridges.flatMap((bridge) => bridgeObstacles(data, bridge))]) {
    const obstacle = { part, lastCheck: 0 };
    const { minX, maxX, minZ, maxZ } = part.bounds;
    for (let column = cellIndex(minX); column <= cellIndex(maxX); column++) {
      for (let row = cellIndex(minZ); row <= cellIndex(maxZ); row++) {
        const key = column * COLUMN_FACTOR + row;
        const cell = cells.get(key);
        if (cell) cell.push(obstacle);
        else cells.set(key, [obstacle]);
      }
    }
  }

  let checkNumber = 0;
  /** Returns true if the footprint touches nothing. Allocates nothing. */
  return (footprint) => {
    const { bounds } = footprint; // `parts` is read only if something is near, because a footprint computes them then
    checkNumber++;
    const lastColumn = cellIndex(bounds.maxX);
    const lastRow = cellIndex(bounds.maxZ);
    for (let column = cellIndex(bounds.minX); column <= lastColumn; column++) {
      for (let row = cellIndex(bounds.minZ); row <= lastRow; row++) {
        const cell = cells.get(column * COLUMN_FACTOR + row);
        if (!cell) continue;
        for (const obstacle of cell) {
          if (obstacle.lastCheck === checkNumber) continue;
          obstacle.lastCheck = checkNumber;
          if (boxesOverlap(bounds, obstacle.part.bounds) && overlapsPart(footprint.parts, obstacle.part)) return false;
        }
      }
    }
    return true;
  };
}

const cellIndex = (metres: number): number => Math.floor(metres / CELL_M);

/** Returns whether two footprints overlap, also in height. Allocates nothing. */
export function footprintsOverlap(one: Footprint, other: Footprint): boolean {
  if (!boxesOverlap(one.bounds, other.bounds)) return false;
  for (const part of other.parts) if (overlapsPart(one.parts, part)) return true;
  return false;
}

function overlapsPart(parts: readonly FootprintPart[], other: FootprintPart): boolean {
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
  // `other` comes first, because it may be a long building: `haveCrossingEdges` skips those edges of its first argument
  // that lie outside the bounds of the second.
  return hasCornerIn(one, other) || hasCornerIn(other, one) || haveCrossingEdges(other, one);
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

function haveCrossingEdges(
  one: FootprintPart,
  { polygon: ring, bounds: { minX, maxX, minZ, maxZ } }: FootprintPart,
): boolean {
  const corners = one.polygon;
  for (let i = 0, previousCorner = corners.length - 1; i < corners.length; previousCorner = i++) {
    const a = corners[previousCorner];
    const b = corners[i];
    if ((a[0] < minX && b[0] < minX) || (a[0] > maxX && b[0] > maxX)) continue;
    if ((a[1] < minZ && b[1] < minZ) || (a[1] > maxZ && b[1] > maxZ)) continue;
    for (let j = 0, previousRingCorner = ring.length - 1; j < ring.length; previousRingCorner = j++) {
      const c = ring[previousRingCorner];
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

function buildingObstacles({ features }: Site): FootprintPart[] {
  return features.flatMap((feature) => {
    if (!feature.points || !BUILDING_KINDS.includes(feature.kind)) return [];
    const { points, base_height, height } = feature;
    const blocks = feature.parts ?? [{ points, base_height, height }];
    return blocks.map(({ points, base_height: minY = 0, height = 0 }) =>
      footprintPart(points, { minY, maxY: minY + height }),
    );
  });
}

/**
 * Returns the tunnel, cabins and columns of a boarding bridge as obstacles. Leaves out its end if that can swing to the
 * aircraft.
 */
function bridgeObstacles(data: Site, bridge: BridgeLine): FootprintPart[] {
  const gate = data.features.find(({ id }) => id === bridge.gate_id);
  const floorY = bridgeFloorY(bridge, gate);
  const orderedPoints = bridgePointsOrdered(data, bridge);
  const taoyuanGatePlan = gate ? rctpGatePlanFor(data, gate) : null;
  const canEndSwingToAircraft = taoyuanGatePlan !== null;
  const points = canEndSwingToAircraft ? orderedPoints.slice(0, -1) : orderedPoints;

  const tunnel = { minY: floorY - TUNNEL_SIZE_M.below, maxY: floorY + TUNNEL_SIZE_M.above };
  const cabin = { minY: floorY - CABIN_SIZE_M.below, maxY: floorY + CABIN_SIZE_M.above };
  const column = { minY: 0, maxY: floorY - CABIN_SIZE_M.below };
  return [
    ...points
      .slice(1)
      .map((to, index) => footprintPart(rectangleAlong(points[index], to, TUNNEL_SIZE_M.halfWidth), tunnel)),
    ...points.flatMap((point) => [
      footprintPart(circleOutline(point, CABIN_SIZE_M.radius), cabin),
      footprintPart(circleOutline(point, COLUMN_RADIUS_M), column),
    ]),
  ];
}

function bridgeFloorY({ floor_height }: BridgeLine, gate: SceneFeature | undefined): number {
  if (floor_height !== undefined) return floor_height + BRIDGE_FLOOR_M.aboveGiven;
  return gate?.terminal?.startsWith('T3') ? BRIDGE_FLOOR_M.T3 : BRIDGE_FLOOR_M.others;
}

/** Returns the corners of a rectangle around a line. The rectangle does not extend beyond the ends of the line. */
export function rectangleAlong([ax, az]: PlanPoint, [bx, bz]: PlanPoint, halfWidth: number): PlanPoint[] {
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

function circleOutline([x, z]: PlanPoint, radius: number): PlanPoint[] {
  return Array.from({ length: CIRCLE_CORNERS }, (_, corner) => {
    const angle = (corner / CIRCLE_CORNERS) * 2 * Math.PI;
    return [x + radius * Math.cos(angle), z + radius * Math.sin(angle)];
  });
}
