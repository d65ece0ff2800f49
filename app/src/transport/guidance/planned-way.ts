import type { GeoPoint } from '../../core/geo-frame';
import { flatOffset, nearestToOriginOnSegment } from '../../flights/geo-helpers';

/** Where a vehicle can be on a planned ride, in metres on a flat map. */

/** `line` leads from stop to stop; between its points the vehicle's way may be `detour` times as long. */
export type PlannedRide = {
  /** Of the leg among those of the plan. */
  ride: number;
  line: readonly GeoPoint[];
  detour: number;
  seconds: number;
  isBus?: boolean;
};

export type Point = [eastM: number, northM: number];

/** `offM`: so far from any place where the vehicle can be. */
export type PlaceOnWay = { offM: number; doneM: number };

export type PlannedWay = ReturnType<typeof createPlannedWay>;

const BESIDE_M = 25; // tracks and streets are broad, and so are their maps
const VAGUE_M = 400; // of detours between two stops

export const apartM = ([east, north]: Point, [otherEast, otherNorth]: Point): number =>
  Math.hypot(otherEast - east, otherNorth - north);

/** All ways of a plan share one centre. */
export function createPlannedWay({ ride, line, detour, seconds, isBus = false }: PlannedRide, centre: GeoPoint) {
  const points = line.map((point) => flatOffset(point, centre));
  const hopsM = points.slice(1).map((point, index) => apartM(points[index]!, point));
  const lengthM = hopsM.reduce((sum, hopM) => sum + hopM, 0);

  function placeOf([east, north]: Point): PlaceOnWay {
    const place = { offM: 0, doneM: 0 };
    let nearestM = Number.POSITIVE_INFINITY;
    let passedM = 0;
    let start: Point = [points[0]![0] - east, points[0]![1] - north];
    for (const [index, hopM] of hopsM.entries()) {
      const [endEast, endNorth] = points[index + 1]!;
      const end: Point = [endEast - east, endNorth - north];
      const { distance } = nearestToOriginOnSegment(start, end);
      passedM += hopM;
      if (distance < nearestM) {
        nearestM = distance;
        const aheadM = Math.hypot(...end);
        place.offM = Math.max(0, (Math.hypot(...start) + aheadM - detour * hopM) / 2 - BESIDE_M);
        place.doneM = passedM - aheadM;
      }
      start = end;
    }
    return place;
  }

  /** Where only the ends are known, a vehicle may first drive anywhere: so far from its first stop. */
  const detourM = points.length === 2 && (detour - 1) * lengthM > VAGUE_M ? ((detour - 1) * lengthM) / 2 : 0;
  return { ride, isBus, start: points[0]!, end: points.at(-1)!, detourM, lengthM, mps: lengthM / seconds, placeOf };
}
