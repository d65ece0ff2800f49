/*
 * Turns the city map's water areas into river polygons for the ground, and picks the paths along
 * one bank. The merged rivers are the shared starting point: `isOnRiver` tests a point against all
 * of them, while the other functions first clip them to a rectangle of their own. The eastern
 * outline also relies on fixed border points that must keep matching the map.
 */
import type { WaterfrontPath } from '../../app/src/airports/songshan/scene-data';
import {
  distance,
  type PlanBounds,
  type PlanPoint,
  type PolygonSet,
  type Polyline,
  pointInPolygonSet,
  signedArea,
} from '../../app/src/core/plan';
import { readCityPaths, readCityWaterAreas } from '../lib/city-map';
import { isWithin } from '../lib/core-bounds';
import { intersectPolygons, offsetPolygons, unionPolygons } from '../lib/offset';
import { once } from '../lib/once';
import { ringsOf } from '../lib/packing';
import { simplifyLine } from '../lib/plan';
import { rectangle } from '../surroundings/land-and-water';
import { CITY_BOUNDS, largestOutline, startRingAt, tidyRing } from './outlines';

const BANK_TOLERANCE_M = 1.5;
const MIN_AREA_M2 = 2000;

/** All rivers of the Taipei basin, merged. */
const mappedRivers = once(() =>
  unionPolygons(
    readCityWaterAreas('RCSS')
      .filter(({ kind }) => kind === 'river')
      .map(ringsOf),
  ),
);

export const isOnRiver = (point: PlanPoint): boolean => pointInPolygonSet(mappedRivers(), ...point);

/**
 * The area test runs twice. A polygon with a small outline goes entirely, and then small holes go
 * from those that stay, so an island of 1500 m² becomes water. The absolute value makes the test
 * independent of a ring's direction.
 */
export function cityRivers(): PolygonSet {
  const isLarge = (ring: Polyline) => Math.abs(signedArea(ring)) > MIN_AREA_M2;
  return intersectPolygons(mappedRivers(), rectangle(CITY_BOUNDS))
    .filter(([outline]) => isLarge(outline))
    .map((rings) => rings.filter(isLarge).map((ring) => tidyRing(ring, BANK_TOLERANCE_M)));
}

const EAST_RIVER_BOUNDS: PlanBounds = [4200, 7200, 500, 1700];
/**
 * Points of `eastRiverOutline` at the city's border, where the outline meets the rivers of `cityRivers`. The outline
 * starts with `outlineStart`, follows the mapped river banks, and ends with `outlineEnd`.
 */
// biome-ignore format: points
const EAST_RIVER_AT_CITY_BORDER = {
  outlineEnd: [[4200, 1030.23], [4200, 1135.35], [4266.65, 1122.9]],
  outlineStart: [[4344.25, 1125.53], [4454.44, 1162.52], [4586.7, 1225.31]]
} satisfies Record<string, PlanPoint[]>;

/** The Keelung River east of the city's bounds, clockwise. */
export function eastRiverOutline(): PolygonSet {
  const ring = tidyRing(largestOutline(intersectPolygons(mappedRivers(), rectangle(EAST_RIVER_BOUNDS)))).toReversed();
  const { outlineStart, outlineEnd } = EAST_RIVER_AT_CITY_BORDER;
  const bankStart = outlineStart[outlineStart.length - 1];
  // The mapped bank has to pass within 3 m of [4586.7, 1225.31], the last fixed start point, or
  // the two parts would not join.
  const startIndex = ring.findIndex((point) => distance(point, bankStart) < 3);
  if (startIndex < 0) throw new Error("The record of Taipei's waters has lost the Keelung's bank east of the city");
  const ringFromStart = startRingAt(ring, startIndex);
  const [westernBorderX] = EAST_RIVER_BOUNDS;
  // Clipping leaves points exactly on the western side, so x can be compared with 4200 without a
  // tolerance.
  const endIndex = ringFromStart.findIndex(([x]) => x === westernBorderX);
  const banks = simplifyLine(ringFromStart.slice(0, endIndex + 1), 3);
  // The first and last bank points are dropped because the fixed points already cover both joints.
  return [[[...outlineStart, ...banks.slice(1, -1), ...outlineEnd]]];
}

const DADAOCHENG: PlanBounds = [-5000, -4200, 720, 2200];
const WATERFRONT_M = 110;
const PATH_WIDTHS_M: Record<string, number | undefined> = { cycleway: 4, pedestrian: 5, footway: 3, path: 3 };

/** Footpaths and cycle paths on the eastern bank of the Tamsui. */
export function dadaochengPaths(): WaterfrontPath[] {
  // The grown shape also spreads past the rectangle, which is why `isWaterfront` checks the bounds
  // again.
  const shore = offsetPolygons(intersectPolygons(mappedRivers(), rectangle(DADAOCHENG)), WATERFRONT_M);
  const isWaterfront = (point: PlanPoint) => isWithin(point, DADAOCHENG) && pointInPolygonSet(shore, ...point);
  return readCityPaths('RCSS').flatMap(({ kind, level, points }) => {
    const width = PATH_WIDTHS_M[kind];
    // Exactly half is not enough: of four points, three must be on the waterfront.
    const isMostlyOnWaterfront = points.filter(isWaterfront).length > points.length / 2;
    return width && !level && isMostlyOnWaterfront ? [{ points, width }] : [];
  });
}
