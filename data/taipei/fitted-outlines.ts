// Some landmark models have doors, windows and whole storeys at fixed positions within their frames. With the mapped
// outline these would be hidden in a wall or float in the air, so the outlines are redrawn here by eye.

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

/** Redraws a landmark's outlines. All coordinates are relative to `frame`, around its first mapped outline. */
type RedrawRings = (rings: Ring[], frame: FootprintFrame) => Ring[];

const copyRing = (ring: Ring): Polyline => ring.map(([x, z]) => [x, z]);
const joinRings = (...rings: Ring[]): Ring => largestOutline(unionPolygons(rings.map((ring) => [copyRing(ring)])));

// length of the rectangle that is cut off, which reaches beyond the front of every building
const CUTTER_LENGTH_M = 200;

/** Cuts back the front of a ring to `wallZ`, over the given width around `centreX`. */
function recessFront(ring: Ring, width: number, wallZ: number, centreX = 0): Ring {
  const recess = rectRing(width, CUTTER_LENGTH_M, centreX, wallZ + CUTTER_LENGTH_M / 2);
  return largestOutline(subtractPolygons([[copyRing(ring)]], [[copyRing(recess)]]));
}

/** A doorway in the front of a rectangle. All values are shares of the rectangle's width or depth. */
type Doorway = { widthShare: number; wallZShare: number; centreXShare?: number };

/** Replaces a ring by its bounding rectangle with a recessed doorway. */
function toRectangleWithDoorway(ring: Ring, { widthShare, wallZShare, centreXShare = 0 }: Doorway): Ring {
  const frame = fitFootprintFrame(ring);
  const { width, depth } = frame;
  const rectangle = recessFront(rectRing(width, depth), widthShare * width, wallZShare * depth, centreXShare * width);
  return rectangle.map((point) => pointToWorld(frame, point));
}

const hallWithSteps: RedrawRings = (_, { width, depth }) => [
  recessFront(rectRing(width, depth), 0.8 * width, 0.43 * depth),
];

// biome-ignore format: outlines
const EXHIBITION_HALL: Ring[] = [
  [[-11, -95.5], [104, -95.5], [104, -45], [101, -45], [101, -21], [104, -21], [104, 22], [103, 22], [103, 72], [96, 72],
    [96, 95.5], [89, 95.5], [89, 85.2], [32.4, 85.2], [32.4, 89.3], [1.4, 89.3], [1.4, 85.2], [-57, 85.2], [-57, 95.5],
    [-64, 95.5], [-64, 72], [-68, 72], [-68, 0], [-86, -5], [-69, -46], [-104, -66], [-100, -74], [-53, -50]],
  [[-66, -2], [-83, -7], [-66, -47], [-101, -67], [-99, -71], [-56, -49], [-56, -2]]
];
const CITY_HALL_WINGS_X = [-38.5, 34];

const REDRAW_BY_LANDMARK: Partial<Record<ModelledLandmarkId, RedrawRings>> = {
  'ximen-red-house': () => [
    chamferedRing(23.6, 23.6, 6.9),
    joinRings(rectRing(9.4, 67.4, 0, -45.3), rectRing(48, 9.4, 1, -57.3)),
  ],
  'nishi-honganji-belfry': () => [rectRing(7.5, 7.5)], // the map shows the whole mound on which it stands
  'national-theater': hallWithSteps,
  'concert-hall': hallWithSteps,
  'palace-museum': (_, { width, depth }) => [recessFront(rectRing(width, depth), 0.38 * width, 0.39 * depth)],
  'zhongshan-hall': ([hall], { depth }) => [
    joinRings(hall, rectRing(42, 50, 0, 0.37 * depth - 25), rectRing(20, 30, 0, depth / 2 - 15)),
  ],
  // The main walls are straight, because the model has rows of windows on them. A pavilion stands at each corner.
  'presidential-office': ([, tower], { width }) => {
    const pavilions = [-1, 1].flatMap((x) => [-1, 1].map((z) => rectRing(8, 12, x * (width / 2 - 4), z * 32)));
    return [shiftRing(joinRings(rectRing(width - 4, 0.955 * 76), ...pavilions), 0, -2), tower];
  },
  'city-hall': ([base]) => {
    const wings = CITY_HALL_WINGS_X.map((x) => rectRing(24, 126, x, -5));
    const addDoors = (ring: Ring) => CITY_HALL_WINGS_X.reduce((rest, x) => recessFront(rest, 12, 53.1, x), ring);
    return [joinRings(base, ...wings), ...wings].map(addDoors);
  },
  'city-council': (_, { width, depth }) => [
    joinRings(
      rectRing(width, 0.7 * depth, 0, -0.15 * depth),
      shiftRing(ellipseRing(0.72 * width, 0.554 * depth, 24), 0, 0.223 * depth),
    ),
  ],
  'twtc-one': () => EXHIBITION_HALL.map((ring) => shiftRing(ring, -16, -4)),
  ticc: ([hall]) => [recessFront(hall, 31, 35.2, 15.5)],
  'grand-hyatt': () => [shiftRing(joinRings(rectRing(115, 67, 0, -5.5), chamferedRing(76, 40, 10, 0, 19)), 0, 6)],
  'fubon-a25': ([tower, podium]) => [tower, toRectangleWithDoorway(podium, { widthShare: 0.8, wallZShare: 0.45 })],
  'far-eastern': ([podium, ...towers]) => [joinRings(podium, rectRing(22, 20), ...towers), ...towers],
  // The model has letters at a fixed position, to the right of the bend in the facade. The outline must have a wall
  // there, or the letters would float.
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
  'wanhua-station': ([west, east]) => [
    toRectangleWithDoorway(west, { widthShare: 0.62, wallZShare: 0.44, centreXShare: 0.018 }),
    toRectangleWithDoorway(east, { widthShare: 0.47, wallZShare: 0.44, centreXShare: -0.1 }),
  ],
};

/** Returns the redrawn rings of a landmark, or undefined if its mapped outlines fit the model. */
export function redrawOutlines(id: string, rings: readonly Ring[], facing: PlanPoint): Polyline[] | undefined {
  const redraw = REDRAW_BY_LANDMARK[id as ModelledLandmarkId];
  if (!redraw) return undefined;
  const frame = fitFootprintFrame(rings[0], facing);
  const redrawn = redraw(
    rings.map((ring) => ringToFrame(frame, ring)),
    frame,
  );
  return redrawn.map((ring) => copyRing(ring.map((point) => pointToWorld(frame, point))));
}
