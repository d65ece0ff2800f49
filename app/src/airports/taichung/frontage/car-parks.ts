/*
 * Lays a grid of stalls over the rectangle of each parking area, keeps the stalls whose corners
 * all lie on the area's polygons and clear of the elevated roads, and outlines them in paint. The
 * lines are pushed to the shared `street.paint`, so the caller must run this before it merges that
 * list into a mesh. Cars are only collected on the way and added in one call at the end.
 */
import { type PlanPoint, pointInPolygonSet, range, segmentsOf } from '../../../core/plan';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { addParkedCars, type ParkedCarSpot } from '../../../scene/blocks/roads/parked-cars';
import { createRectangleCoordinates } from '../rectangle-frame';
import type { TaichungLandsideRecord } from '../surroundings/data';
import { drapeRibbon } from '../surroundings/draping';
import { STREET_Y, type Street } from './street';

/**
 * `max` limits the stalls of all car parks together.
 */
const STALL = { width: 2.5, depth: 5, rowSpacingM: 11, marginM: 1, lineM: 0.1, max: 900 };
/** `liftM` is negative, because the car's shape starts above its origin. */
const CARS = { stallInterval: 12, liftM: -0.15 };

/**
 * Draws rows of stalls along the length of each car park, with a car in every twelfth. Returns the number of stalls.
 */
export function* markCarParksInSlices(
  street: Street,
  areas: TaichungLandsideRecord['parking_areas'],
): SlicedBuild<number> {
  const { width: stallWidth, depth: stallDepth, rowSpacingM, marginM, lineM, max } = STALL;
  const cars: ParkedCarSpot[] = [];
  let stalls = 0;
  for (const { rectangle, polygons } of areas) {
    const { length, width, yaw, pointAt } = createRectangleCoordinates(rectangle);
    const isFree = (corner: PlanPoint) => pointInPolygonSet(polygons, ...corner) && !street.isUnderDeck(corner);
    // A row starts `marginM` from the edge and must leave room for its depth. A width of 30 gives
    // rows at -14, -3 and 8, each 5 m deep, with aisles of 6 m between them.
    for (const row of range(marginM - width / 2, width / 2 - stallDepth, rowSpacingM)) {
      yield;
      for (const along of range(marginM - length / 2, length / 2 - stallWidth, stallWidth)) {
        const outline = [
          pointAt(along, row),
          pointAt(along, row + stallDepth),
          pointAt(along + stallWidth, row + stallDepth),
          pointAt(along + stallWidth, row),
        ];
        // Only the four corners are tested.
        if (stalls >= max || !outline.every(isFree)) continue;
        for (const points of segmentsOf(outline)) {
          street.paint.push(drapeRibbon({ points, width: lineM }, street.heightAt, STREET_Y.stallPaint));
        }
        // Tested before the count rises, so stalls 0, 12, 24 and so on get a car. The count runs
        // on from one car park to the next.
        const hasCar = stalls % CARS.stallInterval === 0;
        stalls++;
        if (!hasCar) continue;
        const [x, z] = pointAt(along + stallWidth / 2, row + stallDepth / 2);
        cars.push({ x, y: street.heightAt(x, z) + CARS.liftM, z, angle: yaw });
      }
    }
  }
  yield;
  addParkedCars(street.root, cars);
  return stalls;
}
