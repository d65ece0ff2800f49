import {
  distance,
  type PlanBounds,
  type PlanPoint,
  type PolygonSet,
  type Polyline,
  signedArea,
} from '../../app/src/core/plan';
import { type Landmark, readLandmarks } from '../lib/city-map';
import { intersectPolygons, offsetPolygons } from '../lib/offset';
import { once } from '../lib/once';
import { roundPoint, simplifyRing } from '../lib/plan';
import { rectangle } from '../surroundings/land-and-water';

/** The city that is drawn round Songshan. */
export const CITY_BOUNDS: [number, number, number, number] = [-6000, 4200, -5400, 5700];

/** How far a place lies from the middle of the airport: the city is drawn ever thinner from there. */
export const fromAirport = (point: PlanPoint): number => distance(point, [0, 260]);

/** "w123" as "123". */
export const bareNumber = (id = ''): string => id.slice(1);

const landmarks = once(() => readLandmarks('RCSS'));

/** The mapped outlines of a site, the main one first. */
export function outlinesOf(site: string): Landmark[] {
  const outlines = landmarks().filter((outline) => outline.site === site);
  if (outlines.length === 0) throw new Error(`The record of Taipei's landmarks has lost the site ${site}`);
  return outlines;
}

export const numbersOf = (outlines: readonly Landmark[]): string[] => [
  ...new Set(outlines.flatMap(({ id }) => (id ? [bareNumber(id)] : []))),
];

/** With a positive area, and without the points that add nothing. */
export function tidyRing(ring: Polyline, toleranceM = 0.15): Polyline {
  const points = (simplifyRing(ring, toleranceM) ?? [...ring]).map(roundPoint);
  return signedArea(points) > 0 ? points : points.reverse();
}

export function largestOutline(polygons: PolygonSet): Polyline {
  const outlines = polygons.map(([outline]) => outline);
  return outlines.reduce((largest, ring) =>
    Math.abs(signedArea(ring)) > Math.abs(signedArea(largest)) ? ring : largest,
  );
}

export const partInside = (ring: Polyline, box: PlanBounds): Polyline =>
  largestOutline(intersectPolygons([[ring]], rectangle(box)));

export const setBack = (ring: Polyline, metres: number): Polyline =>
  tidyRing(metres > 0 ? largestOutline(offsetPolygons([[ring]], -metres)) : ring, metres > 0 ? 0.7 : undefined);
