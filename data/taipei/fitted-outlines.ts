// Some landmark models put doors, windows and whole storeys at fixed places of their frames. Where the mapped outline
// would bury these in a wall or leave them in the air, it is redrawn here, by eye, in the frame of the mapped one.

import {
  chamferedRing,
  ellipseRing,
  type FootprintFrame,
  fitFootprintFrame,
  pointToWorld,
  type Ring,
  rectRing,
  ringToFrame,
  shiftRing,
} from '../../app/src/airports/songshan/landmarks/kit';
import type { ModelledLandmarkId } from '../../app/src/airports/songshan/landmarks/site-ids';
import type { PlanPoint, Polyline } from '../../app/src/core/plan';
import { subtractPolygons, unionPolygons } from '../lib/offset';
import { largestOutline } from './outlines';

/** Takes and gives the rings of a site, all in the frame of its first mapped one. */
type Fit = (rings: Ring[], frame: FootprintFrame) => Ring[];

const copy = (ring: Ring): Polyline => ring.map(([x, z]) => [x, z]);
const joined = (...rings: Ring[]): Ring => largestOutline(unionPolygons(rings.map((ring) => [copy(ring)])));
/** Cuts the front back to `z` over so wide a stretch. */
const recessed = (ring: Ring, width: number, z: number, x = 0): Ring =>
  largestOutline(subtractPolygons([[copy(ring)]], [[copy(rectRing(width, 200, x, z + 100))]]));
/** Squares a ring off, and cuts its front back by shares of its size. */
function withDoorway(ring: Ring, width: number, z: number, x = 0): Ring {
  const own = fitFootprintFrame(ring);
  return recessed(rectRing(own.width, own.depth), width * own.width, z * own.depth, x * own.width).map((point) =>
    pointToWorld(own, point),
  );
}

const hallWithSteps: Fit = (_, { width, depth }) => [recessed(rectRing(width, depth), 0.8 * width, 0.43 * depth)];

// biome-ignore format: outlines
const EXHIBITION_HALL: Ring[] = [
  [[-11, -95.5], [104, -95.5], [104, -45], [101, -45], [101, -21], [104, -21], [104, 22], [103, 22], [103, 72], [96, 72],
    [96, 95.5], [89, 95.5], [89, 85.2], [32.4, 85.2], [32.4, 89.3], [1.4, 89.3], [1.4, 85.2], [-57, 85.2], [-57, 95.5],
    [-64, 95.5], [-64, 72], [-68, 72], [-68, 0], [-86, -5], [-69, -46], [-104, -66], [-100, -74], [-53, -50]],
  [[-66, -2], [-83, -7], [-66, -47], [-101, -67], [-99, -71], [-56, -49], [-56, -2]],
];
const CITY_HALL_WINGS_X = [-38.5, 34];

const FITS: Partial<Record<ModelledLandmarkId, Fit>> = {
  'ximen-red-house': () => [
    chamferedRing(23.6, 23.6, 6.9),
    joined(rectRing(9.4, 67.4, 0, -45.3), rectRing(48, 9.4, 1, -57.3)),
  ],
  'nishi-honganji-belfry': () => [rectRing(7.5, 7.5)], // the map has its whole mound
  'national-theater': hallWithSteps,
  'concert-hall': hallWithSteps,
  'palace-museum': (_, { width, depth }) => [recessed(rectRing(width, depth), 0.38 * width, 0.39 * depth)],
  'zhongshan-hall': ([hall], { depth }) => [
    joined(hall, rectRing(42, 50, 0, 0.37 * depth - 25), rectRing(20, 30, 0, depth / 2 - 15)),
  ],
  // Straight fronts for its rows of windows, between corner pavilions.
  'presidential-office': ([, tower], { width }) => {
    const pavilions = [-1, 1].flatMap((x) => [-1, 1].map((z) => rectRing(8, 12, x * (width / 2 - 4), z * 32)));
    return [shiftRing(joined(rectRing(width - 4, 0.955 * 76), ...pavilions), 0, -2), tower];
  },
  'city-hall': ([base]) => {
    const wings = CITY_HALL_WINGS_X.map((x) => rectRing(24, 126, x, -5));
    const withDoors = (ring: Ring) => CITY_HALL_WINGS_X.reduce((rest, x) => recessed(rest, 12, 53.1, x), ring);
    return [joined(base, ...wings), ...wings].map(withDoors);
  },
  'city-council': (_, { width, depth }) => [
    joined(
      rectRing(width, 0.7 * depth, 0, -0.15 * depth),
      shiftRing(ellipseRing(0.72 * width, 0.554 * depth, 24), 0, 0.223 * depth),
    ),
  ],
  'twtc-one': () => EXHIBITION_HALL.map((ring) => shiftRing(ring, -16, -4)),
  ticc: ([hall]) => [recessed(hall, 31, 35.2, 15.5)],
  'grand-hyatt': () => [shiftRing(joined(rectRing(115, 67, 0, -5.5), chamferedRing(76, 40, 10, 0, 19)), 0, 6)],
  'fubon-a25': ([tower, podium]) => [tower, withDoorway(podium, 0.8, 0.45)],
  'far-eastern': ([podium, ...towers]) => [joined(podium, rectRing(22, 20), ...towers), ...towers],
  // Deep enough for its lettering, which hangs to the right of the bend in the front.
  'cathay-landmark': ([, tower]) => [
    [
      [-59, -28],
      [-46, -39],
      [59, -39],
      [59, 39],
      [-12, 39],
      [-33, 38.3],
      [-44, 28],
      [-59, 20],
    ],
    tower,
  ],
  'wanhua-station': ([west, east]) => [withDoorway(west, 0.62, 0.44, 0.018), withDoorway(east, 0.47, 0.44, -0.1)],
};

/** Nothing where the mapped outlines serve as they are. */
export function fittedOutlines(id: string, rings: readonly Ring[], facing: PlanPoint): Polyline[] | undefined {
  const redraw = FITS[id as ModelledLandmarkId];
  if (!redraw) return undefined;
  const frame = fitFootprintFrame(rings[0], facing);
  const drawn = redraw(
    rings.map((ring) => ringToFrame(frame, ring)),
    frame,
  );
  return drawn.map((ring) => copy(ring.map((point) => pointToWorld(frame, point))));
}
