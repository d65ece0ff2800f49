import {
  distance,
  type PlanBounds,
  type PlanPoint,
  type PolygonSet,
  type Polyline,
  signedArea,
} from '../../app/src/core/plan';
import { type LandmarkOutline, readLandmarkOutlines } from '../lib/city-map';
import { intersectPolygons, offsetPolygons } from '../lib/offset';
import { once } from '../lib/once';
import { roundPoint, simplifyRing } from '../lib/plan';
import { rectangle } from '../surroundings/land-and-water';

/** Area around Songshan Airport in which the city is drawn. */
export const CITY_BOUNDS: [number, number, number, number] = [-6000, 4200, -5400, 5700];

const AIRPORT_CENTRE: PlanPoint = [0, 260];
/** Distance from the centre of the airport. The larger it is, the less detailed is the city. */
export const distanceFromAirport = (point: PlanPoint): number => distance(point, AIRPORT_CENTRE);

/** The number in a map id: "123" for "w123". */
export const osmNumberOf = (id = ''): string => id.slice(1);

const landmarkOutlines = once(() => readLandmarkOutlines('RCSS'));

/** The mapped outlines of a landmark, the main one first. */
export function outlinesOf(site: string): LandmarkOutline[] {
  const outlines = landmarkOutlines().filter((outline) => outline.site === site);
  if (outlines.length === 0) throw new Error(`The record of Taipei's landmarks has lost the site ${site}`);
  return outlines;
}

export const osmNumbersOf = (outlines: readonly LandmarkOutline[]): string[] => [
  ...new Set(outlines.flatMap(({ id }) => (id ? [osmNumberOf(id)] : []))),
];

/** Removes points that hardly change the ring's shape, and orders the others so that `signedArea` is positive. */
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

export const clipToBox = (ring: Polyline, box: PlanBounds): Polyline =>
  largestOutline(intersectPolygons([[ring]], rectangle(box)));

const INSET_TOLERANCE_M = 0.7;

/** Returns the ring that lies `metres` inside another one. */
export const insetRing = (ring: Polyline, metres: number): Polyline =>
  tidyRing(largestOutline(offsetPolygons([[ring]], -metres)), INSET_TOLERANCE_M);

/** Returns the same ring with another first point. */
export const startRingAt = (ring: Polyline, firstIndex: number): PlanPoint[] => [
  ...ring.slice(firstIndex),
  ...ring.slice(0, firstIndex),
];
