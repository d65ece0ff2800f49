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

type Station = { point: PlanPoint; yaw: number; distance: number; blockers: Footprint[] };

const CELL_M = 100;
const MARGIN_M = 2;

/**
 * Finds where a route is blocked. Only its points near other aircraft are tested, and most routes have no such points.
 */
export function createRouteBlockScanner(
  route: MotionRoute,
  { locate, clear, radius }: RouteBlockScannerOptions,
): RouteBlockScanner {
  const cell = (metres: number) => Math.floor(metres / CELL_M);
  const keyOf = (column: number, row: number) => column * 100_003 + row;
  const cells = new Map<number, Station[]>();
  const lastMetre = Math.ceil(route.length);
  let nextMetre = 0;
  /** Adds stations while the aircraft advances. All stations of a long route at once would delay a frame. */
  function addStationsUpTo(end: number): void {
    for (; nextMetre <= Math.min(end, lastMetre); nextMetre++) {
      const distance = Math.min(nextMetre, route.length);
      const { point, yaw } = locate(route, distance);
      const key = keyOf(cell(point[0]), cell(point[1]));
      const station: Station = { point, yaw, distance, blockers: [] };
      const listed = cells.get(key);
      if (listed) listed.push(station);
      else cells.set(key, [station]);
    }
  }

  const searchRadius = radius + MARGIN_M;
  const nearbyStations: Station[] = [];
  return (from, to, occupants) => {
    nearbyStations.length = 0;
    addStationsUpTo(to + 1);
    for (const occupant of occupants) {
      const { minX, maxX, minZ, maxZ } = occupant.bounds;
      for (let column = cell(minX - searchRadius); column <= cell(maxX + searchRadius); column++) {
        for (let row = cell(minZ - searchRadius); row <= cell(maxZ + searchRadius); row++) {
          for (const station of cells.get(keyOf(column, row)) ?? []) {
            const { point, distance, blockers } = station;
            if (distance < from - 1 || distance > to + 1) continue;
            if (point[0] < minX - searchRadius || point[0] > maxX + searchRadius) continue;
            if (point[1] < minZ - searchRadius || point[1] > maxZ + searchRadius) continue;
            if (!blockers.length) nearbyStations.push(station);
            blockers.push(occupant);
          }
        }
      }
    }
    nearbyStations.sort((left, right) => left.distance - right.distance);
    const first = nearbyStations.find(
      ({ point, yaw, blockers, distance }) => !clear(route.model ?? '', point, yaw, blockers, distance),
    );
    for (const { blockers } of nearbyStations) blockers.length = 0;
    return first ? Math.max(from, first.distance - 1) : null;
  };
}
