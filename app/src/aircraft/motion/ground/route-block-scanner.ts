import type { PlanPoint } from '../../../core/plan';
import type { Footprint } from '../../placement/footprints';
import type { LocatedStation, MotionRoute } from './taxi-motion';

/** Returns the first distance between `from` and `to` at which something blocks the route, or null. */
export type RouteBlockScanner = (from: number, to: number, occupants: readonly Footprint[]) => number | null;

type RouteBlockScannerOptions = {
  locate(route: MotionRoute, distance: number): LocatedStation;
  clear(model: string, point: PlanPoint, yaw: number, occupants: readonly Footprint[], distance: number): boolean;
  /** Radius around the aircraft's centre that contains all of it, metres. */
  radius: number;
};

type Station = { point: PlanPoint; yaw: number; distance: number; inWay: Footprint[] };

const CELL_M = 100;
const MARGIN_M = 2;

/** Finds what blocks a route. Only the stations near other aircraft are tested, and most routes have none. */
export function createRouteBlockScanner(
  route: MotionRoute,
  { locate, clear, radius }: RouteBlockScannerOptions,
): RouteBlockScanner {
  const cell = (metres: number) => Math.floor(metres / CELL_M);
  const keyOf = (column: number, row: number) => column * 100_003 + row;
  const cells = new Map<number, Station[]>();
  const last = Math.ceil(route.length);
  let metre = 0;
  /** Adds stations while the aircraft advances. All stations of a long route at once would delay a frame. */
  function listUpTo(end: number): void {
    for (; metre <= Math.min(end, last); metre++) {
      const distance = Math.min(metre, route.length);
      const { point, yaw } = locate(route, distance);
      const key = keyOf(cell(point[0]), cell(point[1]));
      const station: Station = { point, yaw, distance, inWay: [] };
      const listed = cells.get(key);
      if (listed) listed.push(station);
      else cells.set(key, [station]);
    }
  }

  const reach = radius + MARGIN_M;
  const near: Station[] = [];
  return (from, to, occupants) => {
    near.length = 0;
    listUpTo(to + 1);
    for (const occupant of occupants) {
      const { minX, maxX, minZ, maxZ } = occupant.bounds;
      for (let column = cell(minX - reach); column <= cell(maxX + reach); column++) {
        for (let row = cell(minZ - reach); row <= cell(maxZ + reach); row++) {
          for (const station of cells.get(keyOf(column, row)) ?? []) {
            const { point, distance, inWay } = station;
            if (distance < from - 1 || distance > to + 1) continue;
            if (point[0] < minX - reach || point[0] > maxX + reach) continue;
            if (point[1] < minZ - reach || point[1] > maxZ + reach) continue;
            if (!inWay.length) near.push(station);
            inWay.push(occupant);
          }
        }
      }
    }
    near.sort((left, right) => left.distance - right.distance);
    const first = near.find(
      ({ point, yaw, inWay, distance }) => !clear(route.model ?? '', point, yaw, inWay, distance),
    );
    for (const { inWay } of near) inWay.length = 0;
    return first ? Math.max(from, first.distance - 1) : null;
  };
}
