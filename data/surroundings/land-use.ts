import Flatbush from 'flatbush';
import type { AirportCode } from '../../app/src/core/capabilities';
import type { PlanPoint, Polyline } from '../../app/src/core/plan';
import { readNearLand } from '../lib/airport-map';
import type { CityLand } from '../lib/city-map';
import { ringsOf } from '../lib/packing';
import { insideRing, ringArea } from '../lib/plan';

/** A piece of land with one use: the outline first, its holes after it. */
export type LandPatch = { use: string; detail: string; rings: readonly Polyline[]; area: number };

export function readLand(icao: AirportCode): LandPatch[] {
  return readNearLand(icao).map(toLandPatch);
}

export function toLandPatch(land: CityLand): LandPatch {
  return { use: land.use, detail: land.detail ?? '', rings: ringsOf(land), area: Math.abs(ringArea(land.points)) };
}

/** Answers what the land at a place is used for: the smallest patch there, since patches lie on one another. */
export function createLandLookup(patches: readonly LandPatch[]): (point: PlanPoint) => string {
  const index = indexRings(patches.map(({ rings }) => rings[0]));
  return (point) => {
    let found: LandPatch | undefined;
    for (const candidate of index.search(point[0], point[1], point[0], point[1])) {
      const patch = patches[candidate];
      if ((found && found.area <= patch.area) || !insidePolygon(point, patch.rings)) continue;
      found = patch;
    }
    return found?.use ?? '';
  };
}

export function insidePolygon(point: readonly number[], [outline, ...holes]: readonly Polyline[]): boolean {
  return insideRing(point, outline) && !holes.some((hole) => insideRing(point, hole));
}

/** Finds rings (or lines) by their bounding boxes. */
export function indexRings(rings: readonly Polyline[]): Flatbush {
  const index = new Flatbush(Math.max(rings.length, 1));
  for (const ring of rings) {
    const box = boxOf(ring);
    index.add(box[0], box[2], box[1], box[3]);
  }
  if (!rings.length) index.add(Infinity, Infinity, Infinity, Infinity);
  index.finish();
  return index;
}

/** [minX, maxX, minZ, maxZ] */
export function boxOf(points: Polyline): [number, number, number, number] {
  const box: [number, number, number, number] = [Infinity, -Infinity, Infinity, -Infinity];
  for (const [x, z] of points) {
    box[0] = Math.min(box[0], x);
    box[1] = Math.max(box[1], x);
    box[2] = Math.min(box[2], z);
    box[3] = Math.max(box[3], z);
  }
  return box;
}
